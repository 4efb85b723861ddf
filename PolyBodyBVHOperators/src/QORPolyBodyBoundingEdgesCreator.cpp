/*
 * Gives the free borders of faces their edges. For each border loop of a face, Run first settles
 * where vertices of the body are, some of them chosen by a VertexCreator, then turns the loop so
 * that it begins with one, and lets Border make an edge of each piece between two vertices. Pieces
 * that already have an edge are left alone. Vertices and edges that are made are reported to the
 * observer, if there is one. The creators for angles and lengths are shared by all callers with
 * the same threshold.
 */
#include "QORPolyBodyBoundingEdgesCreator.h"

#include <algorithm>
#include <bit>
#include <map>
#include <mutex>

#include "QORPolyBodyUnaryObserver.h"
#include "QORPolyCellQueries.h"
#include "QORPolySurfaceBorderLoopsExtractor.h"
#include "QORPolySurfaceVertex.h"
#include "QORPolySurfaceVertexLine.h"

namespace {

/// Makes the edges along the border of one face.
class Border {
 public:
  Border(QORPolyBody& body, QORPolyFace& face, QORPolyBodyUnaryObserver* observer)
      : _body(body), _face(face), _places(face.GetSurfaceVertexCellLayer()), _observer(observer) {}

  // A position that cannot be read counts as no length, so the way along the border goes on
  // without it.
  double GetLength(int a, int b) const {
    QORMathPoint p, q;
    const QORIPolyMesh& mesh = *_face.GetMesh();
    return SUCCEEDED(mesh.GetVertexPosition(a, p)) && SUCCEEDED(mesh.GetVertexPosition(b, q))
               ? p.DistanceTo(q)
               : 0.0;
  }

  QORPolyVertex* FindVertex(int surfaceVertex) const {
    QORPolyCell* const cell = GetCell(surfaceVertex);
    return cell ? cell->CastToVertex() : nullptr;
  }
  /// Returns the vertex of the body at a vertex of the surface, which is made if need be; null inside an
  /// existing edge.
  QORPolyVertex* FindOrMakeVertex(int surfaceVertex) {
    // An existing vertex is reused and not reported again. Only where there is neither an edge nor
    // a vertex is a new one made.
    QORPolyCell* const cell = GetCell(surfaceVertex);
    if (cell && cell->CastToEdge()) return nullptr;
    if (cell && cell->CastToVertex()) return cell->CastToVertex();
    const auto point = zul::SharedPtr<QORPolySurfaceVertex>::Attach(
        QORPolySurfaceVertex::New(_face.GetSurface(), surfaceVertex));
    QORPolyVertex* const vertex = _body.MakeFaceVertex(&_face, point.get());
    if (vertex) Report(*vertex, surfaceVertex);
    return vertex;
  }

  /// Makes edges of the pieces of a loop that begins with a vertex of the body.
  HRESULT MakeEdges(const std::vector<int>& loop) {
    HRESULT result = S_OK;
    std::vector<int> piece;
    // The bar from the last vertex back to the first belongs to the loop. With the loop 7 8 9 10
    // and vertices of the body at 7 and 9, the pieces are 7 8 9 and 9 10 7. With a vertex at 7
    // alone there is one piece, 7 8 9 10 7, which MakeTwoEdges divides.
    for (std::size_t i = 0; i < loop.size(); ++i) {
      const int from = loop[i], to = loop[(i + 1) % loop.size()];
      QORPolyEdge* edge;
      int atFrom, atTo;
      if (Poly::IsBarOnAnEdge(*_places, from, to, edge, atFrom, atTo)) {
        piece.clear();
        continue;
      }
      // A piece that begins or ends inside an existing edge stays without one.
      if (piece.empty() && !FindVertex(from)) continue;
      if (piece.empty()) piece.push_back(from);
      piece.push_back(to);
      if (!FindVertex(to)) continue;
      // The ends are compared as vertices of the body, not by their numbers in the surface. After
      // a failure the other pieces still get their edges.
      result = FirstFailure(
          result, FindVertex(piece.front()) == FindVertex(to) ? MakeTwoEdges(piece) : MakeEdge(piece));
      piece.clear();
    }
    return result;
  }

 private:
  QORPolyCell* GetCell(int surfaceVertex) const {
    QORPolyCell* cell = nullptr;
    int number;
    return SUCCEEDED(_places->GetCell(surfaceVertex, cell, number)) ? cell : nullptr;
  }

  HRESULT MakeEdge(std::span<const int> vertices) {
    const auto line =
        zul::SharedPtr<QORPolySurfaceVertexLine>::Attach(QORPolySurfaceVertexLine::New(_face.GetSurface()));
    for (const int vertex : vertices) line->AppendSurfaceVertex(vertex);
    QORPolyEdge* const edge =
        _body.MakeFaceEdge(&_face, FindVertex(vertices.front()), FindVertex(vertices.back()), line.get());
    if (edge) Report(*edge, *line);
    return edge ? S_OK : E_FAIL;
  }

  // The forms with lists reach an observer whichever form it overrides.

  void Report(QORPolyVertex& vertex, int surfaceVertex) const {
    if (!_observer) return;
    const QORPolyCellPoint point{&_face, QORPolyMeshPointDef(surfaceVertex)};
    const QORPolyBodyOperandCell origin{&_body, &_face};
    _observer->BeginVertex({&point, 1});
    _observer->EndVertex(&vertex, {&origin, 1});
  }
  void Report(QORPolyEdge& edge, const QORPolySurfaceVertexLine& line) const {
    if (!_observer) return;
    _observer->BeginEdge();
    for (const int vertex : QORPolyCurveVertexIterator(line)) {
      // The last vertex of the line is not appended: a line over three vertices gives two calls.
      if (vertex == line.GetLastVertex()) break;
      const QORPolyCellPoint point{&_face, QORPolyMeshPointDef(line.GetSurfaceVertex(vertex))};
      _observer->AppendCurveVertex(vertex, {&point, 1});
    }
    const QORPolyBodyOperandCell origin{&_body, &_face};
    _observer->EndEdge(&edge, {&origin, 1});
  }

  /// Makes two edges of a line that ends where it began.
  HRESULT MakeTwoEdges(std::span<const int> vertices) {
    if (vertices.size() < 3) return E_FAIL;
    std::vector<double> lengths{0.0};
    for (std::size_t i = 1; i < vertices.size(); ++i)
      lengths.push_back(lengths.back() + GetLength(vertices[i - 1], vertices[i]));
    // Cuts at the first vertex at or beyond half the length. For 7 8 9 10 7 with bars of length 1
    // the lengths are 0 1 2 3 4, so the cut is at 9 and the edges are 7 8 9 and 9 10 7. The clamp
    // leaves each edge at least one bar, even if all lengths are 0.
    const std::size_t half = std::ranges::lower_bound(lengths, 0.5 * lengths.back()) - lengths.begin();
    const std::size_t middle = std::clamp<std::size_t>(half, 1, vertices.size() - 2);
    if (!FindOrMakeVertex(vertices[middle])) return E_FAIL;
    const HRESULT result = MakeEdge(vertices.first(middle + 1));
    return FirstFailure(result, MakeEdge(vertices.subspan(middle)));
  }

  QORPolyBody& _body;
  QORPolyFace& _face;
  zul::SharedPtr<QORIPolySurfaceVertexCellLayer> _places;
  QORPolyBodyUnaryObserver* _observer;
};

using VertexCreator = QORPolyBodyBoundingEdgesCreator::VertexCreator;

class QORPolyBoundingEdgesSharpAngleCreator final : public VertexCreator {
 public:
  explicit QORPolyBoundingEdgesSharpAngleCreator(double angle) : _angle(angle) {}
  unsigned char CreateVertex(QORPolyFace& face, int before, int vertex, int after, double, double) override {
    QORMathPoint a, b, c;
    const QORIPolyMesh* const mesh = face.GetMesh();
    // The angle is that between the bars before and after the vertex, so it is 0 where the border
    // goes straight on. Without all three positions no vertex is wanted.
    return mesh && SUCCEEDED(mesh->GetVertexPosition(before, a)) &&
           SUCCEEDED(mesh->GetVertexPosition(vertex, b)) && SUCCEEDED(mesh->GetVertexPosition(after, c)) &&
           (b - a).GetAngleTo(c - b) >= _angle;
  }

 private:
  double _angle;
};

class QORPolyBoundingEdgesLengthCreator final : public VertexCreator {
 public:
  explicit QORPolyBoundingEdgesLengthCreator(double length) : _length(length) {}
  // Pieces can become longer than the threshold, as they end only at vertices of the mesh: with
  // bars of length 1 and a threshold of 2.5, each takes three bars.
  unsigned char CreateVertex(QORPolyFace&, int, int, int, double sinceLastVertex, double) override {
    return sinceLastVertex >= _length;
  }

 private:
  double _length;
};

/// Returns the one creator of that kind with that threshold.
template <class Creator>
VertexCreator& GetCreator(double threshold) {
  static std::mutex mutex;
  // Entries are never removed, and a map does not move them, so the references handed out stay
  // valid. The bits of the threshold serve as key because a NaN would break the order of the map.
  static std::map<std::uint64_t, Creator> creators;
  const std::lock_guard lock(mutex);
  return creators.try_emplace(std::bit_cast<std::uint64_t>(threshold), threshold).first->second;
}

}  // namespace

VertexCreator& QORPolyBodyBoundingEdgesCreator::SharpAnglesVertexCreator(double angle) {
  return GetCreator<QORPolyBoundingEdgesSharpAngleCreator>(angle);
}

VertexCreator& QORPolyBodyBoundingEdgesCreator::EdgeLengthVertexCreator(double length) {
  return GetCreator<QORPolyBoundingEdgesLengthCreator>(length);
}

HRESULT QORPolyBodyBoundingEdgesCreator::Run(QORPolyBody& body, VertexCreator* creator,
                                             QORPolyBodyUnaryObserver* observer) const {
  HRESULT result = S_OK;
  for (QORPolyFace* const face : body.GetFaces())
    result = FirstFailure(result, Run(body, *face, creator, observer));
  return result;
}

HRESULT QORPolyBodyBoundingEdgesCreator::Run(QORPolyBody& body, QORPolyFace& face, VertexCreator* creator,
                                             QORPolyBodyUnaryObserver* observer) const {
  // The face must belong to this body, as the new vertices and edges are made in it.
  if (face.GetBody() != &body) return E_INVALIDARG;
  if (!face.GetMesh()) return S_OK;
  QORPolySurfaceBorderLoopsExtractor extractor(*face.GetMesh());
  if (const HRESULT result = extractor.Run(); FAILED(result)) return result;

  Border border(body, face, observer);
  HRESULT result = S_OK;
  for (const QORRawCollint& vertices : extractor.GetLoops()) {
    std::vector<int> loop(vertices.begin(), vertices.end());
    const int last = static_cast<int>(loop.size()) - 1;
    double sinceLastVertex = 0.0, sinceStart = 0.0;
    int first = -1;  // place of the first vertex of the body
    const auto choose = [&](int place, bool ask) {
      const int vertex = loop[place], before = loop[place ? place - 1 : last];
      const int after = loop[place == last ? 0 : place + 1];
      if (ask) {
        const double length = border.GetLength(before, vertex);
        sinceLastVertex += length, sinceStart += length;
      }
      // A vertex that the border passes more than once always becomes a vertex of the body, even
      // without a creator.
      const bool isWanted =
          (ask && creator &&
           creator->CreateVertex(face, before, vertex, after, sinceLastVertex, sinceStart)) ||
          extractor.GetNbPasses(vertex) > 1;
      // A vertex that is already there starts the length anew just as a new one does; inside an
      // existing edge nothing starts.
      if (!(isWanted ? border.FindOrMakeVertex(vertex) : border.FindVertex(vertex))) return;
      sinceLastVertex = 0.0;
      if (first < 0 || place == 0) first = place;
    };
    // How far the last vertex lies behind the first place is only known after the way around.
    for (int place = 0; place <= last; ++place) choose(place, place > 0);
    // The first place is now asked about with the closing bar included. In a loop of four bars of
    // length 1 with a threshold of 2, place 2 got a vertex on the way, and place 0 gets one here,
    // again after a length of 2.
    if (first != 0) choose(0, true);

    // A loop without any vertex gets one at its first place, from which two edges then go around.
    // If that place lies inside an existing edge, the loop is left as it is.
    if (first < 0 && !border.FindOrMakeVertex(loop[0])) continue;
    std::rotate(loop.begin(), loop.begin() + std::max(first, 0), loop.end());
    result = FirstFailure(result, border.MakeEdges(loop));
  }
  return result;
}
