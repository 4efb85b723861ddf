/*
 * Cuts faces of a polygon into triangles, in three stages that share the sweep memory of the
 * graph. First the wanted faces are marked, then the triangulation finds diagonals and triangles,
 * and last the writer turns these into bars, loops and faces, flips diagonals for better shape and
 * tells the observer. The polygon must be in order before that, so an unordered one is swept
 * first. Only new diagonals are flipped; the bars that were there before stay.
 */
#include "QORPolyTriangulateOper2D.h"

#include "DelaunayFlips2D.h"
#include "ExactCoordinates2D.h"
#include "PlaneSweep2D.h"
#include "QORPolyPolygon2D.h"
#include "StoredCoordinates2D.h"
#include "Triangulation2D.h"

using namespace Poly::Planar;

namespace {

/// Writes the triangles of the memory into the graph, face by face. The first triangle of a face keeps the
/// face itself, the first ones its loops; the others are new.
template <class Coordinates>
class TriangleWriter2D {
 public:
  // Must be made before any diagonal is added, since `_firstBar` is taken from the present number
  // of bars.
  TriangleWriter2D(PolygonGraph2D& graph, Coordinates& coordinates,
                   const QORPolyRegularizeOper2D* regularizer, QORPolyTriangulateOper2D::Observer* observer,
                   std::vector<QORPolyFace2D*>* made)
      : _graph(graph),
        _coordinates(coordinates),
        _memory(graph.Memory()),
        _regularizer(regularizer),
        _observer(observer),
        _made(made),
        _firstBar(graph.BarLimit() + 1) {}

  void Run() {
    _graph.SetOrdered(false);  // until all is written: an observer may throw
    // Writing adds faces behind this limit. They are finished triangles and must not be visited by
    // the loop below.
    const int faceLimit = _graph.FaceLimit();
    _memory.flipping.clear();
    for (const auto& diagonal : _memory.diagonals) {
      // A vertex that had no bar so far gets its first end here, so that its ring can be entered.
      const int bar = _graph.NewBar(diagonal.start, diagonal.end).index;
      for (const int end : {2 * bar, 2 * bar + 1})
        if (int& first = _graph.Vertex(_graph.VertexAt(end)).end; first == 0) first = end;
    }
    // Estimating places is needed only for flips, and there are none without diagonals.
    _canFlip = !_memory.diagonals.empty() && EstimatePlaces(_graph, _coordinates, _regularizer);
    for (int face = 1; face <= faceLimit; ++face)
      if (_memory.cuts[face].first) Write(face);
    // The new bars are announced last, when the graph is whole again and the flips have settled
    // which vertices they join.
    _graph.SetOrdered(true);
    _graph.SetRingsStartLow(false);
    for (int bar = _firstBar; bar <= _graph.BarLimit(); ++bar) _graph.TellAddedBar(bar);
  }

 private:
  // Replaces one face by its triangles. A face with an outer loop of 4 corners and a hole of 3
  // makes 7 triangles: the first two take over the old loops, the other five get new ones, and six
  // faces are added.
  void Write(int face) {
    if (_observer) _observer->PrepareToTriangulateFace(&_graph.Face(face));
    const int firstNew = _graph.FaceLimit() + 1;
    // The old loops are unhooked from the face and used up one by one from this chain.
    int restOfLoops = _graph.Face(face).firstLoop, target = face;
    _graph.Face(face).firstLoop = 0;
    for (int number = _memory.cuts[face].first; number;) {
      const SweepMemory2D::Triangle& triangle = _memory.triangles[number - 1];
      const int loop = restOfLoops ? restOfLoops : _graph.NewLoop().index;
      // The successor must be read now, since `nextInFace` is cleared below.
      if (restOfLoops) restOfLoops = _graph.Loop(loop).nextInFace;
      _graph.WriteTriangle(triangle.ends, loop);
      _graph.Loop(loop).face = target;
      _graph.Loop(loop).vertex = _graph.Loop(loop).nextInFace = 0;
      _graph.Face(target).firstLoop = loop;
      // Both ends of a diagonal occur, one in each neighbouring triangle. Taking only the even one
      // lists it once: of the ends 24 and 25, bar 12 is entered for 24.
      for (const int end : triangle.ends)
        if (_canFlip && end >= 2 * _firstBar && end % 2 == 0) _memory.flipping.push_back(end / 2);
      // Triangles are numbered from 1, and 0 ends the chain. A face is copied only if another
      // triangle follows, so no empty one is left behind.
      number = triangle.next;
      if (number) target = CopyFace(face);
    }
    // There may be more loops than triangles; those left over no longer belong to a face.
    for (; restOfLoops; restOfLoops = _graph.Loop(restOfLoops).nextInFace) _graph.Loop(restOfLoops).face = 0;
    // Older bars bound the face or were put there by the caller, so they stay where they are.
    const auto mayFlip = [this](int bar) { return bar >= _firstBar; };
    DelaunayFlips2D(_graph, _coordinates, mayFlip, _regularizer, false).Run(_memory.flipping);
    // Reported only after the flips, so that the observer sees the corners that these leave. The
    // triangle that kept the old face comes first.
    ReactTo(face);
    for (int triangle = firstNew; triangle <= _graph.FaceLimit(); ++triangle) ReactTo(triangle);
  }

  // The copy takes over hole flag, windings and `word`, but no loop: the caller hooks that in.
  int CopyFace(int face) {
    QORPolyFace2D& made = _graph.NewFace();
    const QORPolyFace2D& source = _graph.Face(face);
    made.word = source.word;
    made.isHole = source.isHole;
    for (int operand : {0, 1}) made.winding[operand] = source.winding[operand];
    return made.index;
  }

  void ReactTo(int triangle) {
    // Appends to the caller's list, which is not cleared first.
    if (_made) _made->push_back(&_graph.Face(triangle));
    if (_observer) _observer->ReactToNewTriangle(&_graph.Face(triangle));
  }

  PolygonGraph2D& _graph;
  Coordinates& _coordinates;
  SweepMemory2D& _memory;
  const QORPolyRegularizeOper2D* _regularizer;
  QORPolyTriangulateOper2D::Observer* _observer;
  std::vector<QORPolyFace2D*>* _made;
  bool _canFlip = false;
  int _firstBar;  ///< the diagonals, which are new, start here
};

// Marks the faces to cut and resets the marks of an earlier run. A given list may name holes too,
// while null, unbounded faces and those of another polygon are skipped, and duplicates do no harm.
// Without a list the solid bounded faces are taken.
void ChooseFaces(const QORPolyPolygon2D& polygon, PolygonGraph2D& graph,
                 const std::vector<QORPolyFace2D*>* only) {
  std::vector<SweepMemory2D::Cut>& cuts = graph.Memory().cuts;
  cuts.assign(graph.FaceLimit() + 1, {});
  if (only) {
    for (const QORPolyFace2D* face : *only)
      if (face && polygon.GetFace(face->index) == face && !face->isUnbounded)
        cuts[face->index].isWanted = true;
  } else {
    for (int number = 1; number <= graph.FaceLimit(); ++number) {
      const QORPolyFace2D& face = graph.Face(number);
      cuts[number].isWanted = face.index && !face.isHole && !face.isUnbounded;
    }
  }
}

}  // namespace

HRESULT QORPolyTriangulateOper2D::Run(QORPolyPolygon2D& polygon, Observer* observer,
                                      const std::vector<QORPolyFace2D*>* only,
                                      std::vector<QORPolyFace2D*>* made) {
  PolygonGraph2D graph(polygon);
  // A sweep result other than S_OK, even S_FALSE, ends the run before anything is cut.
  if (!graph.IsOrdered())
    if (const HRESULT code = SweepPlane(polygon, _options, SweepMode2D::Frozen)) return code;
  graph.StartOperator();
  ChooseFaces(polygon, graph, only);
  // The writer reads what the triangulation left in the memory, so the order is fixed, and both
  // must use the same coordinates.
  const auto cut = [&](auto coordinates) {
    Triangulation2D(graph, coordinates).Run(_doIgnoreFreeVertices);
    TriangleWriter2D(graph, coordinates, _regularizer, observer, made).Run();
  };
  if (_options.GetBentleyOttmann())
    cut(ExactCoordinates2D(graph, *_options.GetBentleyOttmann()));
  else
    cut(StoredCoordinates2D(graph));
  return graph.GetOperatorCode();
}
