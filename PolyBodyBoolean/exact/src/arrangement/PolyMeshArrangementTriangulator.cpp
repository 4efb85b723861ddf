// A triangle is drawn into a planar graph: its outline first, then a bar for each segment along which another
// triangle meets it. A plane sweep (Bentley and Ottmann) finds where the bars cross and which faces lie
// between them, and each face is triangulated. The vertices have no coordinates, only keys that say which
// input elements meet there; `_coordinates` answers all questions about them exactly. For n bars with k
// crossings that takes (n + k) log n steps.
//
// Triangles that overlap in one plane can be drawn into one graph, as a *group*. They may turn either way,
// which `turn` tells: +1 or -1. The `multiplicity` of a bar says by how much the winding numbers of the two
// operands change across it, so that the faces end up with their sums. `cover` does the same for the number
// of overlapping triangles, of which only one may keep a face: faces that another one covers are left out as
// holes.

#include "PolyMeshArrangementTriangulator.h"

#include <algorithm>

#include "PolyExceptionHR.h"
#include "QORPolyBooleanOper2D.h"
#include "QORPolyFaceIter2D.h"
#include "QORPolyFaceLoopIter2D.h"
#include "QORPolyLoopBarIter2D.h"
#include "QORPolyPolygonTools2D.h"
#include "QORPolyTriangulateOper2D.h"
#include "QORPolyVertexBarIter2D.h"

namespace Poly::MeshArrangement {

namespace {

/// Returns +1 if the bar starts at this vertex, else -1.
int DirectionFrom(const QORPolyVertex2D* vertex, const QORPolyBar2D* bar) {
  return StartVertex(bar) == vertex ? 1 : -1;
}

/// Calls `visit(bar, direction, other)` for each bar around a face. The direction is +1 if the bar has the
/// face on its left, else -1; `other` is the face beyond the bar.
template <class Visit>
void ForEachNeighbour(const QORPolyFace2D* face, const Visit& visit) {
  for (QORPolyFaceLoopIter2D loop(face); !loop.End(); ++loop)
    for (QORPolyLoopBarIter2D bar(*loop); !bar.End(); ++bar) {
      const int direction = DirectionFrom(bar.GetVertex(), *bar);
      visit(*bar, direction,
            QORPolyPolygonTools2D::GetFace(direction > 0 ? EndVertex(*bar) : StartVertex(*bar), *bar));
    }
}

/// Returns the vertices of a triangular face, counter-clockwise.
std::array<int, 3> CornersOf(const QORPolyFace2D& face) {
  std::array<int, 3> corners;
  QORPolyLoopBarIter2D bar(*QORPolyFaceLoopIter2D(&face));
  for (int& corner : corners) corner = bar.GetVertex()->index, ++bar;
  return corners;
}

}  // namespace

Triangulator::Triangulator(const MeshAccess& mesh, const ContactGraph& contacts, const Seams& seams)
    : _mesh(mesh),
      _contacts(contacts),
      _seams(seams),
      _coordinates(_polygon, mesh),
      _observer(_coordinates),
      _arithmetic(QORPolyExactArithmetic::Floating),
      _options(_arithmetic) {
  _options.SetBentleyOttmann(&_coordinates);
  _polygon.RegisterObserver(&_observer);
}

void Triangulator::TriangulateTriangle(int triangle, std::span<const Contact> contacts) {
  Start({&triangle, 1});
  for (const Contact& contact : contacts) AddConstraints(triangle, contact);
  AddKnotsOfSeams(triangle);
  FindFaces();
}

void Triangulator::TriangulateGroup(std::span<const int> members) {
  Start(members);
  for (int member : members) {
    for (int number : _contacts.GetContacts(member)) AddConstraints(member, _contacts[number]);
    AddKnotsOfSeams(member);
  }
  FindFaces();
}

void Triangulator::Start(std::span<const int> members) {
  _polygon.Clear();
  _coordinates.Reset(members[0]);
  _vertices.RemoveAll();
  _outlines.clear();
  _observer.Reset();
  _faces.clear();
  for (int member : members) AddOutline(member);
}

void Triangulator::FindFaces() {
  QORPolyBooleanOper2D overlay(_options);
  ThrowIfFailed(overlay.Set(_polygon));
  ThrowIfFailed(overlay.Run(QORPolyBooleanOper2D::Overlay));
  MarkHoles();
  const HRESULT code = QORPolyTriangulateOper2D(_options).Run(_polygon, nullptr, nullptr, &_faces);
  if (code != S_OK) ThrowExceptionHR(FAILED(code) ? code : E_FAIL);
  _ids.assign(_polygon.GetMaxVertexIndex() + 1, -1);
}

// ---- drawing ----

QORPolyVertex2D* Triangulator::AddKeyVertex(const VertexKey& key) {
  QORPolyVertex2D* vertex = nullptr;
  if (_vertices.Locate(key, vertex)) return vertex;
  ThrowIfFailed(_polygon.AddVertex(QORMathPoint2D(), vertex));
  _coordinates.Define(key);
  ThrowIfFailed(_vertices.Insert(key, vertex));
  return vertex;
}

void Triangulator::AddBar(QORPolyVertex2D* from, QORPolyVertex2D* to, BarSupport support,
                          WindingPair multiplicity, int cover) {
  QORPolyBar2D* bar = QORPolyPolygonTools2D::GetBar(from, to);
  if (!bar) {
    ThrowIfFailed(_polygon.AddBar(from, to, bar));
    bar->word = support.ToWord();
  }
  _coordinates.PutOn(from->index, support);
  _coordinates.PutOn(to->index, support);
  const int direction = DirectionFrom(from, bar);
  bar->multiplicity[0] += direction * multiplicity.first;
  bar->multiplicity[1] += direction * multiplicity.second;
  if (cover) _observer.CoverOf(bar) += direction * cover;
}

void Triangulator::AddOutline(int triangle) {
  QORPolyVertex2D* corners[3];
  for (int k = 0; k < 3; ++k) corners[k] = AddKeyVertex(VertexKey::OfInput(_mesh.corners[triangle][k]));
  const int turn = _coordinates.GetTurn(triangle);
  for (int k = 0; k < 3; ++k)
    AddBar(corners[k], corners[(k + 1) % 3], _mesh.GetEdge(triangle, k),
           _mesh.multiplicities[triangle] * turn);
  _outlines.push_back({triangle, {corners[0]->index, corners[1]->index, corners[2]->index}, turn});
}

void Triangulator::AddConstraints(int triangle, const Contact& contact) {
  const int side = contact.GetSide(triangle), other = contact.GetOther(triangle);
  QORPolyVertex2D* vertices[6];
  for (int i = 0; i < contact.count; ++i) {
    vertices[i] = _seams.IsIdle(contact, i) ? nullptr : AddKeyVertex(contact.MakePointKey(_mesh, i));
    if (vertices[i] && contact.points[i].GetKind(side) == QORPolyIntersectionPoint::Edge)
      _coordinates.PutOn(vertices[i]->index, _mesh.GetEdge(triangle, contact.points[i].GetNumber(side)));
  }
  if (contact.IsOverlap()) {
    AddOverlap(triangle, contact, {vertices, contact.count});
  } else if (contact.count == 2 && contact.GetCommonEdge(side, 0, 1) < 0) {  // else the outline has it
    const int k = contact.GetCommonEdge(1 - side, 0, 1);
    AddBar(vertices[0], vertices[1], k >= 0 ? _mesh.GetEdge(other, k) : BarSupport::OfTriangle(other));
  }
}

/// Draws the outline of an overlap, without what the overlap next to it would draw the other way round: the
/// sides along seams of the other triangle, and the corners where seams cross, which are null.
void Triangulator::AddOverlap(int triangle, const Contact& contact,
                              std::span<QORPolyVertex2D* const> corners) {
  const int side = contact.GetSide(triangle), other = contact.GetOther(triangle);
  const int way = _coordinates.GetTurn(contact);
  const WindingPair multiplicity =
      _mesh.multiplicities[other] * (_coordinates.GetTurn(other) * _outlines[0].turn * way);
  const int cover = _seams.Owns(other, triangle) ? way : 0;
  for (int i = 0; i < contact.count; ++i) {
    const int j = (i + 1) % contact.count;
    if (const int mine = contact.GetCommonEdge(side, i, j); mine >= 0) {
      // Any point of the edge can stand in for a crossing, if it does so for both overlaps that meet there.
      QORPolyVertex2D* const standIn = _polygon.GetVertex(_outlines[0].corners[mine]);
      QORPolyVertex2D *const from = corners[i] ? corners[i] : standIn, *const to =
                                                                           corners[j] ? corners[j] : standIn;
      if (from != to) AddBar(from, to, _mesh.GetEdge(triangle, mine), multiplicity, cover);
    } else if (const int theirs = contact.GetCommonEdge(1 - side, i, j); _seams.IsSeam(other, theirs)) {
      _seamsMet.push_back({other, theirs});
    } else {
      AddBar(corners[i], corners[j], _mesh.GetEdge(other, theirs), multiplicity, cover);
    }
  }
}

void Triangulator::AddKnotsOfSeams(int triangle) {
  for (const auto& [other, k] : _seamsMet) AddKnots(triangle, _seams.GetKnots(other, k));
  _seamsMet.clear();
}

void Triangulator::AddKnots(int triangle, std::span<const Seams::Knot> knots) {
  const QORMathBox around(_mesh.Corner(triangle, 0), _mesh.Corner(triangle, 1), _mesh.Corner(triangle, 2));
  for (const Seams::Knot& knot : knots) {
    QORPolyVertex2D* known;
    if (around.IsIntersecting(knot.box) && !_vertices.Locate(knot.key, known) &&
        _coordinates.IsOnTriangle(VertexPoint(_mesh, knot.key), triangle))
      AddKeyVertex(knot.key);
  }
}

// ---- faces ----

void Triangulator::MarkHoles() {
  for (QORPolyFaceIter2D face(_polygon); !face.End(); ++face) {
    const bool isCancelled = (*face)->winding[0] == 0 && (*face)->winding[1] == 0;
    (*face)->isHole = (*face)->isUnbounded || (isCancelled && !_mesh.keepsCancelled);
  }
  if (_observer.HasCovers()) MarkCoveredFaces();
}

void Triangulator::MarkCoveredFaces() {
  // From outside inwards. The word of a face that was reached is 1 + the number of triangles that cover it.
  _faces.push_back(_polygon.GetOuterHoleFace());
  _faces.back()->word = 1;
  while (!_faces.empty()) {
    const QORPolyFace2D* face = _faces.back();
    _faces.pop_back();
    ForEachNeighbour(face, [&](const QORPolyBar2D* bar, int direction, QORPolyFace2D* other) {
      if (other->word != 0) return;
      other->word = face->word - direction * _observer.CoverOf(bar);
      other->isHole |= other->word > 1;
      _faces.push_back(other);
    });
  }
}

Piece Triangulator::MakePiece(const QORPolyFace2D& face, const Outline& outline) {
  Piece piece{CornersOf(face), {face.winding[0], face.winding[1]}, outline.triangle};
  if (outline.turn < 0) std::swap(piece.corners[1], piece.corners[2]);
  return piece;
}

int Triangulator::VertexIdOf(int vertex, std::vector<VertexKey>& keys) {
  if (_ids[vertex] < 0) {
    _ids[vertex] = static_cast<int>(keys.size());
    keys.push_back(_coordinates.GetKey(vertex));
  }
  return _ids[vertex];
}

void Triangulator::Collect(std::vector<Piece>& pieces, std::vector<VertexKey>& keys) {
  for (const QORPolyFace2D* face : _faces) {
    pieces.push_back(MakePiece(*face, _outlines[0]));
    for (int& corner : pieces.back().corners) {
      const VertexKey& key = _coordinates.GetKey(corner);
      corner = key.kind == VertexKey::Input ? key.elements[0] : ~VertexIdOf(corner, keys);
    }
  }
}

// ---- what lies on the members of a group ----

/// Finds the faces and vertices on one member after the other, from a corner outwards. The member's edges are
/// bars of the graph, so a face lies on it when its three vertices do.
class Triangulator::MemberWalk {
 public:
  MemberWalk(const QORPolyPolygon2D& polygon, const CoordinateInterface& coordinates)
      : _polygon(polygon),
        _coordinates(coordinates),
        _marks(polygon.GetMaxVertexIndex() + 1),
        _reachedBy(polygon.GetMaxFaceIndex() + 1, -1) {}

  void Run(const Outline& outline) {
    _outline = &outline;
    faces.clear();
    vertices.clear();
    FindFirstFace();
    for (std::size_t i = 0; i < faces.size(); ++i)
      ForEachNeighbour(faces[i],
                       [this](const QORPolyBar2D*, int, const QORPolyFace2D* other) { Reach(other); });
  }

  std::vector<const QORPolyFace2D*> faces;
  std::vector<std::pair<int, QORPolyIntersectionPoint>> vertices;

 private:
  /// Searches around all three corners in step, since one of them may be the middle of a large fan.
  void FindFirstFace() {
    const auto corner = [this](int k) {
      return _polygon.GetVertex(_coordinates.GetSurvivor(_outline->corners[k]));
    };
    const QORPolyVertex2D* corners[3] = {corner(0), corner(1), corner(2)};
    QORPolyVertexBarIter2D bars[3] = {QORPolyVertexBarIter2D(corners[0]), QORPolyVertexBarIter2D(corners[1]),
                                      QORPolyVertexBarIter2D(corners[2])};
    for (int k = 0; faces.empty(); ++bars[k], k = (k + 1) % 3) {
      if (bars[k].End()) ThrowExceptionHR(E_FAIL);
      Reach(QORPolyPolygonTools2D::GetFace(corners[k], *bars[k]));
    }
  }

  void Reach(const QORPolyFace2D* face) {
    if (face->isHole || std::exchange(_reachedBy[face->index], _outline->triangle) == _outline->triangle)
      return;
    if (std::ranges::all_of(CornersOf(*face), [this](int vertex) { return IsOnMember(vertex); }))
      faces.push_back(face);
  }

  bool IsOnMember(int vertex) {
    Mark& mark = _marks[vertex];
    if (mark.member == _outline->triangle) return mark.isOn;
    mark = {_outline->triangle, false};
    QORPolyIntersectionPoint where;
    for (int k = 0; k < 3; ++k) {
      const int side =
          _coordinates.GetOrientation(_outline->corners[k], _outline->corners[(k + 1) % 3], vertex);
      if (side == -_outline->turn) return false;
      if (side == 0) where.code |= 1 << k;
    }
    vertices.push_back({vertex, where});
    return mark.isOn = true;
  }

  struct Mark {
    int member = -1;  ///< the last one for which the vertex was tested
    bool isOn = false;
  };
  const QORPolyPolygon2D& _polygon;
  const CoordinateInterface& _coordinates;
  const Outline* _outline = nullptr;
  std::vector<Mark> _marks;
  std::vector<int> _reachedBy;  ///< by face: the last member for which it was tested
};

void Triangulator::CollectWithPlaces(std::vector<Piece>& pieces, std::vector<Place>& places,
                                     std::vector<VertexKey>& keys) {
  MemberWalk walk(_polygon, _coordinates);
  for (const Outline& outline : _outlines) {
    walk.Run(outline);
    for (const auto& [vertex, where] : walk.vertices)
      places.push_back({VertexIdOf(vertex, keys), outline.triangle, where});
    for (const QORPolyFace2D* face : walk.faces) {
      pieces.push_back(MakePiece(*face, outline));
      for (int& corner : pieces.back().corners) corner = VertexIdOf(corner, keys);
    }
  }
}

}  // namespace Poly::MeshArrangement
