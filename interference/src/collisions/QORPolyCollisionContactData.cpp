/*
 * Copies one crossed surface into plain arrays for the contact collector and then finds the way
 * out of the body for a point. The constructor fills the vertices first, then the cut edges, which
 * look up positions by vertex index, and last the triangles with a box tree over them. One query
 * follows a given direction, the other looks for the closest triangle that faces against the
 * normal of the vertex. Both return a pointer into the triangle array, so an exit must not outlive
 * this object.
 */
#include "QORPolyCollisionContactData.h"

#include <algorithm>
#include <numbers>

#include "NormalClusters.h"
#include "QORPolyBVHRay.h"
#include "QORPolySurfaceQueries.h"

using namespace Poly::Interferences;

namespace {

int GetFaceNumber(const QORPolyInterferenceDecoratedMesh& mesh, bool isFirst) {
  unsigned id = 0;
  // The ID of the surface is used for the first body alone; the second body, or a surface without
  // an ID, goes by the index of its face.
  if (isFirst && QORPolyGetID(*mesh.GetFace()->GetSurface(), id) == S_OK) return static_cast<int>(id);
  return mesh.GetFace()->GetIndex();
}

/// The normal of the face along one edge of one of its triangles.
QORMathVector GetNormalAlong(const QORPolyInterfDecoratedTriangle& triangle, int edge) {
  // Without a normal layer the flat normal of the triangle serves. Otherwise the result is a sum
  // of two normals and not of unit length, so the caller has to normalize it.
  if (!triangle.mesh->HasNormalLayer()) return GetUnitNormal(triangle.mesh->GetCorners(triangle).data());
  QORMathVector start, end;
  triangle.mesh->GetVertexNormal(triangle.vertices[edge], start);
  triangle.mesh->GetVertexNormal(triangle.vertices[(edge + 1) % 3], end);
  return start + end;
}

}  // namespace

QORPolyCollisionContactData::QORPolyCollisionContactData(const CrossedSurface& surface, bool isFirst,
                                                         bool withNormals) {
  for (unsigned i = 0; i < surface.GetVertices().Size(); ++i) {
    const CrossedSurface::Vertex& vertex = surface.GetVertices().GetValue(i);
    const Vertex::State state = vertex.side == CrossedSurface::Inside    ? Vertex::Inside
                                : vertex.side == CrossedSurface::Outside ? Vertex::Outside
                                                                         : Vertex::Undecided;
    QORMathVector normal;
    // Normals serve FindNearest, which the collector asks for inside vertices alone.
    if (withNormals && state == Vertex::Inside) {
      vertex.mesh->GetVertexInterfNormal(vertex.index, normal);
      if (normal == QORMathVector()) vertex.mesh->GetVertexNormal(vertex.index, normal);
    }
    vertices.push_back(
        {surface.GetVertices().GetKey(i), normal.Normalized(), state, GetFaceNumber(*vertex.mesh, isFirst)});
  }
  AddEdges(surface);

  std::vector<QORBVHItem> items;
  for (const auto* const set : {&surface.GetInnerTriangles(), &surface.GetCrossingTriangles()})
    for (const QORPolyInterfDecoratedTriangle* const triangle : *set) {
      // The item carries the place of its triangle in the array, so the order of the items in the
      // tree does not matter.
      items.push_back({triangle->box, static_cast<int>(_triangles.size())});
      _triangles.push_back(
          {QORPolyMathGeoDistanceUtil::TriangleData(triangle->mesh->GetCorners(*triangle).data()),
           GetFaceNumber(*triangle->mesh, isFirst)});
    }
  constexpr int LeafSize = 8;
  _tree = zul::SharedPtr<QORBVHTree>::Attach(
      QORBVHTree::New(std::move(items), LeafSize, 0.0, Poly::CallingThread));
  // A tree without a root is dropped, so the queries need to test the pointer alone.
  if (_tree && !_tree->GetRoot()) _tree.Reset();
}

void QORPolyCollisionContactData::AddEdges(const CrossedSurface& surface) {
  // Directions up to 45 degrees beyond the normals of its faces belong to an edge.
  constexpr double Cosine45 = std::numbers::sqrt2 / 2;
  Poly::Map<std::pair<unsigned, unsigned>, std::size_t> known;
  for (const CrossedSurface::CutEdge& cut : surface.GetCutEdges()) {
    const unsigned a = surface.FindVertex(*cut.triangle, cut.edge);
    const unsigned b = surface.FindVertex(*cut.triangle, (cut.edge + 1) % 3);
    const QORMathVector way = vertices[b].position - vertices[a].position, along = way.Normalized();
    const QORMathVector ofFace = GetNormalAlong(*cut.triangle, cut.edge);
    // Without its share along the edge the normal is square to it, so the normals of two faces
    // differ only by the turn around the edge.
    const QORMathVector normal = (ofFace - along * (along * ofFace)).Normalized();
    const std::pair<unsigned, unsigned> key = std::minmax(a, b);
    // The smaller index comes first in the key, so 7-3 and 3-7 are the same edge.
    if (known.Insert(key, edges.size()) == S_OK) {
      edges.push_back({{a, b}, way, normal, Cosine45});
      continue;
    }
    Edge& edge = edges[*known.Find(key)];
    // An equal normal leaves the edge open for a different one later; once two have been blended,
    // further faces are ignored.
    if (edge.isBlended || edge.normal == normal) continue;
    const double cosine = std::clamp(edge.normal * normal, -1.0, 1.0);
    // This is the cosine of half the angle between the normals plus 45 degrees. Faces at a right
    // angle have cosine 0 and get (1 - 1) / 2 = 0, so directions up to 90 degrees from the blended
    // normal belong to the edge. Equal normals would give the 45 degrees of a single face. The
    // clamp above keeps rounding from putting a negative number under a root.
    edge.threshold = (std::sqrt(1 + cosine) - std::sqrt(1 - cosine)) / 2;
    edge.normal = (edge.normal + normal).Normalized();
    edge.isBlended = true;
  }
}

std::optional<QORPolyCollisionContactData::Exit> QORPolyCollisionContactData::CastRay(
    const QORMathPoint& point, const QORMathVector& direction, double tolerance) const {
  std::optional<Exit> best;
  if (!_tree) return best;
  const auto cast = [&](const Triangle& triangle) {
    const QORMathPoint(&p)[3] = triangle.shape.corners;
    const QORMathVector e1 = p[1] - p[0], e2 = p[2] - p[0], w = point - p[0];
    const double determinant = (e1 ^ e2) * direction;
    // The tolerance is a length; it is compared with the height of the triangle as seen along the ray.
    if (std::abs(determinant) <= tolerance * std::max(e1.Norm(), e2.Norm()) ||
        w * triangle.shape.normal >= tolerance)
      return;
    // Here u and v are the shares of e1 and e2 at the hit. For corners (0,0,0), (1,0,0), (0,1,0),
    // a point (0.25,0.25,-2) and direction (0,0,1), the determinant is 1, u and v are 0.25 and the
    // distance is 2.
    const double u = (w ^ e2) * direction / determinant, v = (e1 ^ w) * direction / determinant;
    const double distance = -((e1 ^ e2) * w) / determinant,
                 slack = tolerance / std::max(e1.Norm(), e2.Norm());
    if (u < -slack || v < -slack || u + v > 1 + slack || distance <= -tolerance) return;
    if (!best || distance < best->distance) best = Exit{&triangle, point + direction * distance, distance};
  };
  const Poly::Rays::QORPolyBVHRay ray(point, direction, -tolerance, 2 * tolerance,
                                      _tree->GetRoot()->GetBox());
  ray.Descend(
      *_tree, [](const QORBVHNodeConst&) { return true; },
      [&](const QORBVHNodeConst& leaf) {
        for (const QORBVHItem& item : _tree->GetItems(leaf))
          if (ray.Meets(item.box)) cast(_triangles[item.number]);
        return true;
      });
  // A point on the surface may give a distance slightly below zero; it counts as depth zero, but
  // only after the hits have been compared.
  if (best) best->distance = std::max(best->distance, 0.0);
  return best;
}

std::optional<QORPolyCollisionContactData::Exit> QORPolyCollisionContactData::FindNearest(
    const Vertex& vertex, double tolerance) const {
  std::optional<Exit> best;
  if (_tree) FindNearest(*_tree->GetRoot(), vertex, tolerance, best);
  return best;
}

void QORPolyCollisionContactData::FindNearest(const QORBVHNodeConst& node, const Vertex& vertex,
                                              double tolerance, std::optional<Exit>& best) const {
  const auto getSquare = [&](const QORBVHNodeConst& each) {
    return QORMathBox(each.GetBox()).SquareDistanceTo(vertex.position);
  };
  // A box at just the same distance is still searched, because the tie rule below may prefer a
  // triangle in it.
  if (best && getSquare(node) > best->distance * best->distance) return;
  if (!node.IsLeaf()) {
    const std::span<const QORBVHNodeConst> children = node.GetChildren();
    // Going into the nearest child first gives a small distance early, which rules out more of the
    // others.
    const QORBVHNodeConst& nearest = *std::ranges::min_element(children, {}, getSquare);
    FindNearest(nearest, vertex, tolerance, best);
    for (const QORBVHNodeConst& child : children)
      if (&child != &nearest) FindNearest(child, vertex, tolerance, best);
    return;
  }
  constexpr double Facing = -0.1;  // the largest cosine between the two normals
  for (const QORBVHItem& item : _tree->GetItems(node)) {
    const Triangle& triangle = _triangles[item.number];
    const QORMathVector& normal = triangle.shape.normal;
    // Triangles that have the vertex in front of them are left out, and so are those that do not
    // face against its normal. For a vertex normal (0,0,-1), a triangle with normal (0,0,1) stays
    // and a side wall with (1,0,0) goes.
    if ((triangle.shape.corners[0] - vertex.position) * normal <= -tolerance ||
        normal * vertex.normal >= Facing)
      continue;
    const QORMathPoint point =
        QORPolyMathGeoDistanceUtil::ClosestPoint(vertex.position, triangle.shape).point;
    const double distance = point.DistanceTo(vertex.position);
    // At equal distance the triangle that comes first in the array wins, whatever the order of the
    // search.
    if (!best || distance < best->distance || (distance == best->distance && &triangle < best->triangle))
      best = Exit{&triangle, point, distance};
  }
}
