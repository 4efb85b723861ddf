/*
 * Checks the bookkeeping between edges, vertices and faces of a body, and makes bodies to try it
 * on. The check runs from two ends. `CheckLine` and `CheckVertex` start at the edges and vertices,
 * compare their lines and points with the cell layer of the face, and note in one shared `Placed`
 * set which surface vertices are taken. `FindBrokenRule` then goes over the surface vertices and
 * compares the layer with that set, which has to be full by then. The first fault ends the check
 * and travels up as text.
 */
#include "BodyRules.h"

#include <cmath>
#include <map>
#include <numbers>
#include <set>

#include "Measures.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBodyBoundingEdgesChecker.h"
#include "QORPolyCellQueries.h"
#include "QORPolySurfaceVertex.h"
#include "QORPolySurfaceVertexLine.h"

namespace test {
namespace {

using Placed = std::set<std::pair<const QORPolyFace*, int>>;

std::string CheckLine(const QORPolyEdge& edge, const QORPolyEdge::Use& use, Placed& placed) {
  const auto* const line = QORPolySurfaceVertexLine::Cast(use.curve.get());
  if (!line || line->GetSurface() != use.face->GetSurface()) return "a line is not on its face";
  if (std::ranges::count(use.face->GetEdges(), &edge) != 1) return "a face does not list its edge once";
  const QORIPolyCurve& first = *edge.GetUses().front().curve;
  // Rows are matched by number further down, so the lengths have to agree first.
  if (first.GetNbVertices() != line->GetNbVertices()) return "the lines of an edge differ in length";
  const auto places = use.face->GetSurfaceVertexCellLayer();
  // Row 0 stands for no row yet: the bar test below is skipped as long as the surface vertex read
  // there is 0.
  int before = 0;
  for (const int row : QORPolyCurveVertexIterator(*line)) {
    QORMathPoint here, there;
    if (FAILED(line->GetVertexPosition(row, here)) || FAILED(first.GetVertexPosition(row, there)) ||
        here != there)
      return "a curve vertex is not the same point in all faces";
    const int vertex = line->GetSurfaceVertex(row);
    // The ends of a line belong to the vertices of the edge, the rows between them to the edge
    // itself. An end without a vertex gives null and is held to the rule for inner rows.
    const QORPolyCell* const end = row == line->GetFirstVertex()  ? edge.GetStartVertex()
                                   : row == line->GetLastVertex() ? edge.GetEndVertex()
                                                                  : nullptr;
    QORPolyCell* cell;
    int number;
    places->GetCell(vertex, cell, number);
    if (end ? cell != end : cell != &edge || number != row) return "a vertex of a line has the wrong place";
    placed.emplace(use.face, vertex);
    // Each bar is looked up in both directions, and the rows must come back in the order asked:
    // between rows 3 and 4 first a = 3, b = 4, then a = 4, b = 3.
    if (const int previous = line->GetSurfaceVertex(before)) {
      QORPolyEdge* found;
      int a, b;
      if (!Poly::IsBarOnAnEdge(*places, previous, vertex, found, a, b) || found != &edge || a != before ||
          b != row || !Poly::IsBarOnAnEdge(*places, vertex, previous, found, a, b) || found != &edge ||
          a != row || b != before)
        return "a bar of a line is not found on its edge";
    }
    before = row;
  }
  return "";
}

std::string CheckVertex(const QORPolyVertex& vertex, Placed& placed) {
  QORMathPoint position, other;
  if (FAILED(Poly::GetPosition(&vertex, position))) return "a vertex lies nowhere";
  for (const QORPolyVertex::PointUse& use : vertex.GetPointUses()) {
    if (FAILED(use.point->GetPosition(other)) || other != position) return "the points of a vertex differ";
    if (!use.face) continue;
    if (std::ranges::count(use.face->GetVertices(), &vertex) != 1)
      return "a face does not list its vertex once";
    placed.emplace(use.face, QORPolySurfaceVertex::Cast(use.point.get())->GetSurfaceVertex());
  }
  // An edge must be listed once for each of its ends here: a loop twice (1 + 1), an open edge
  // once. An edge that ends elsewhere gives 0 and fails.
  for (const QORPolyEdge* const edge : vertex.GetEdges())
    if (std::ranges::count(vertex.GetEdges(), edge) !=
        (edge->GetStartVertex() == &vertex) + (edge->GetEndVertex() == &vertex))
      return "a vertex lists an edge that does not end there";
  return "";
}

}  // namespace

// Grows the faces from `count` seeds over common bars, so each face hangs together. A part of the
// soup without a seed keeps -1. `count` must not exceed the number of triangles, or the search for
// a free seed would not end.
std::vector<int> RandomFaces(const Soup& soup, int count, Random& random) {
  std::map<std::pair<int, int>, std::vector<int>> onBar;
  for (int t = 0; t < static_cast<int>(soup.triangles.size()); ++t)
    for (int i = 0; i < 3; ++i)
      onBar[std::minmax(soup.triangles[t][i], soup.triangles[t][(i + 1) % 3])].push_back(t);
  std::vector<int> faces(soup.triangles.size(), -1), front;
  for (int face = 0; face < count; ++face) {
    int t;
    do t = UniformInt(random, 0, static_cast<int>(faces.size()) - 1);
    while (faces[t] >= 0);
    faces[t] = face;
    front.push_back(t);
  }
  while (!front.empty()) {
    std::swap(front[UniformInt(random, 0, static_cast<int>(front.size()) - 1)], front.back());
    const int t = front.back();
    front.pop_back();
    for (int i = 0; i < 3; ++i)
      for (const int next : onBar[std::minmax(soup.triangles[t][i], soup.triangles[t][(i + 1) % 3])])
        if (faces[next] < 0) {
          // Numbering before the push keeps a triangle from entering the front twice.
          faces[next] = faces[t];
          front.push_back(next);
        }
  }
  return faces;
}

// Lays a grid of meridians and parallels over the ball, fills it with triangles and then turns
// grid lines into edges. With caps it takes at least 3 parallels, or no row is left for the main
// face.
zul::SharedPtr<QORPolyBody> MakeBallWithSeam(int meridians, int parallels, bool caps) {
  const auto body = QORPolyBody::NewNative();
  const auto newFace = [&] {
    return body->MakeFace(
        zul::SharedPtr<QORPolyMeshImpl>::Attach(QORPolyMeshImpl::New(1, false, true)).get());
  };
  QORPolyFace* const side = newFace();
  QORPolyFace *const south = caps ? newFace() : side, *const north = caps ? newFace() : side;

  std::map<std::tuple<const QORPolyFace*, int, int>, int> vertices;
  const auto at = [&](QORPolyFace* face, int meridian, int parallel) {
    const bool isPole = parallel % parallels == 0;
    // Columns 0 and `meridians` are the same place. The main face keeps a vertex for each, one on
    // either side of the seam, while caps and poles fold them into one.
    if (isPole || (face != side && meridian == meridians)) meridian = 0;
    int& vertex = vertices[{face, meridian, parallel}];
    if (vertex) return vertex;
    // The remainder gives both sides of the seam exactly the same angle. With 2 pi on one side and
    // 0 on the other the sines would differ by rounding, and `CheckLine` compares positions
    // without tolerance.
    const double around = 2 * std::numbers::pi * (meridian % meridians) / meridians;
    const double up = std::numbers::pi * parallel / parallels;
    face->GetMesh()->AddVertex(
        {std::sin(up) * std::cos(around), std::sin(up) * std::sin(around), -std::cos(up)}, vertex);
    face->GetMesh()->GetVertexUVLayer()->Set(vertex,
                                             {1.0 * meridian / meridians, 1.0 * parallel / parallels});
    return vertex;
  };
  for (int m = 0; m < meridians; ++m)
    for (int p = 0; p < parallels; ++p) {
      QORPolyFace* const face = p == 0 ? south : p == parallels - 1 ? north : side;
      // In the first row corners 0 and 1 are both the pole, so the first triangle falls away; in
      // the last row corners 2 and 3 are, so the second does.
      const int corners[] = {at(face, m, p), at(face, m + 1, p), at(face, m + 1, p + 1), at(face, m, p + 1)};
      int triangle;
      face->GetMesh()->AddTriangle(corners[0], corners[1], corners[2],
                                   triangle);  // at a pole, one is refused
      face->GetMesh()->AddTriangle(corners[0], corners[2], corners[3], triangle);
    }

  // One of the two ranges has to hold a single value, so that the loops follow one meridian or one
  // parallel. Numbers rise along the line, which makes row k the same place in both lines of an
  // edge.
  const auto line = [&](QORPolyFace* face, int meridian, int parallel, int lastMeridian, int lastParallel) {
    const auto made =
        zul::SharedPtr<QORPolySurfaceVertexLine>::Attach(QORPolySurfaceVertexLine::New(face->GetSurface()));
    for (int m = meridian; m <= lastMeridian; ++m)
      for (int p = parallel; p <= lastParallel; ++p) made->AppendSurfaceVertex(at(face, m, p));
    return made;
  };
  // `caps` counts as 0 or 1: with 6 parallels the seam runs from 0 to 6 without caps and from 1 to
  // 5 with them.
  const int low = caps, high = parallels - caps;
  QORPolyVertex *const start = body->MakeVertex(), *const end = body->MakeVertex();
  QORPolyEdge* const seam = body->MakeFaceEdge(side, start, end, line(side, 0, low, 0, high).get());
  body->FaceAddEdge(side, seam, line(side, meridians, low, meridians, high).get());
  if (!caps) return body;
  // A rim starts and ends at the same vertex. Its line on the main face ends on two different
  // surface vertices, its line on the cap on one and the same.
  body->FaceAddEdge(south, body->MakeFaceEdge(side, start, start, line(side, 0, low, meridians, low).get()),
                    line(south, 0, low, meridians, low).get());
  body->FaceAddEdge(north, body->MakeFaceEdge(side, end, end, line(side, 0, high, meridians, high).get()),
                    line(north, 0, high, meridians, high).get());
  return body;
}

std::string FindBrokenRule(const QORPolyBody& body) {
  Placed placed;
  for (const QORPolyEdge* const edge : body.GetEdges())
    for (const QORPolyEdge::Use& use : edge->GetUses())
      if (std::string fault = use.face ? CheckLine(*edge, use, placed) : ""; !fault.empty()) return fault;
  for (const QORPolyVertex* const vertex : body.GetVertices())
    if (std::string fault = CheckVertex(*vertex, placed); !fault.empty()) return fault;
  for (const QORPolyFace* const face : body.GetFaces())
    for (int vertex = 1; vertex <= face->GetMesh()->GetMaxVertexIndex(); ++vertex) {
      QORPolyCell* cell;
      int number;
      face->GetSurfaceVertexCellLayer()->GetCell(vertex, cell, number);
      // Fails in both directions: when the layer names an edge or vertex where no line or point
      // lies, and when it names the face where one does.
      if ((cell != face) != placed.contains({face, vertex}))
        return "a place has no line or point, or the other way round";
    }
  return "";
}

std::string FindBrokenRuleOfSolid(const QORPolyBody& body, int eulerNumber) {
  if (std::string fault = FindBrokenRule(body); !fault.empty()) return fault;
  // The faces bring points of their own, so only welding shows whether they fit together.
  const Soup apart = ToSoup(body), welded = Welded(apart);
  if (welded.triangles.size() != apart.triangles.size()) return "a triangle has two equal corners";
  // An open surface is not manifold either, so cracks are asked for before pinches to get the
  // right message.
  if (!IsClosed(welded)) return "the body is cracked";
  if (!IsManifold(welded)) return "the body is pinched";
  if (EulerNumber(welded) != eulerNumber) return "the Euler number has changed";
  return QORPolyBodyBoundingEdgesChecker::Check(body) == S_OK ? "" : "a border has no edge";
}

}  // namespace test
