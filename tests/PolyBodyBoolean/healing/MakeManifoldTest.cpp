/*
 * Cuts surfaces apart where they touch themselves along bars or at points, and checks that the
 * result is closed without having moved. Triangles on lattices, random tetrahedra and rings become
 * bodies, which are run through the manifold maker. ConnectedSoup then reads the result back by
 * its cells, not by position, so two corners at one place count as one just where a vertex or an
 * edge ties them. On that soup, IsManifold and HasOnlyFans look for what is still pinched, while
 * GetShape compares the triangles with the input whatever their numbers. The last two tests look
 * into the overlay itself, at its edges, vertices and contacts.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <map>
#include <vector>

#include "Bodies.h"
#include "LatticeBoxes.h"
#include "Measures.h"
#include "Overlays.h"
#include "PolyDisjointSets.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORMathConstants.h"
#include "QORPolyBodyMakeManifold.h"
#include "QORPolyBodyQueries.h"
#include "QORPolyLine.h"
#include "QORPolyOverlayEdge.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayMakeManifold.h"
#include "QORPolyOverlayVertex.h"
#include "QORPolySurfaceVertex.h"
#include "QORPolySurfaceVertexLine.h"
#include "RandomCases.h"
#include "Soup.h"

namespace {

using namespace test;
using BodyPtr = zul::SharedPtr<QORPolyBody>;

/// The triangles on points that are only shared where the cells say so.
Soup ConnectedSoup(const QORPolyBody& body) {
  // Each face numbers its mesh vertices by itself, so an offset for each face makes the numbers
  // unique in the body.
  std::map<const QORPolyFace*, int> firstOfFace;
  int nbVertices = 0;
  for (const QORPolyFace* const face : body.GetFaces()) {
    firstOfFace[face] = nbVertices;
    nbVertices += face->GetMesh()->GetMaxVertexIndex();
  }
  Poly::DisjointSets places(nbVertices + 1);
  // Places count from 1, which leaves 0 to mean that nothing has been met yet. The first place is
  // then united with itself, which changes nothing.
  const auto unite = [&](int& first, const QORPolyFace* face, int vertex) {
    const int place = firstOfFace.at(face) + vertex;
    if (first == 0) first = place;
    places.Unite(first, place);
  };
  // A vertex ties one mesh vertex of each face that uses it. Point uses without a face have no
  // mesh vertex to tie.
  for (const QORPolyVertex* const vertex : body.GetVertices()) {
    int first = 0;
    for (const QORPolyVertex::PointUse& use : vertex->GetPointUses())
      if (use.face) unite(first, use.face, QORPolySurfaceVertex::Cast(use.point.get())->GetSurfaceVertex());
  }
  // The curves of all uses of an edge are walked in step, and the vertices in the same row are
  // tied. This needs curves that run the same way with equally many vertices.
  for (const QORPolyEdge* const edge : body.GetEdges()) {
    std::vector<int> firsts;
    for (const QORPolyEdge::Use& use : edge->GetUses()) {
      const QORPolySurfaceVertexLine* const line = QORPolySurfaceVertexLine::Cast(use.curve.get());
      std::size_t i = 0;
      for (const int row : QORPolyCurveVertexIterator(*line)) {
        if (i == firsts.size()) firsts.push_back(0);
        unite(firsts[i++], use.face, line->GetSurfaceVertex(row));
      }
    }
  }
  Soup soup;
  // Places that were united into another keep a default point that no triangle refers to.
  soup.points.resize(nbVertices + 1);
  for (const QORPolyFace* const face : body.GetFaces())
    for (const int triangle : QORIPolyMeshTriangleIterator(*face->GetMesh())) {
      int corners[3];
      face->GetMesh()->GetTriangle(triangle, corners);
      for (int& corner : corners) {
        const int place = places.Find(firstOfFace.at(face) + corner);
        // Tied corners write to the same place and the last one stays. If cells tied corners at
        // different positions, a triangle would change and GetShape would tell.
        face->GetMesh()->GetVertexPosition(corner, soup.points[place]);
        corner = place;
      }
      soup.triangles.push_back({corners[0], corners[1], corners[2]});
    }
  return soup;
}

/// Returns true if the triangles around each point make one closed fan.
bool HasOnlyFans(const Soup& soup) {
  // For each point, maps the second corner of a triangle there to its third, so that following the
  // map goes from triangle to triangle around the point.
  std::map<int, std::map<int, int>> around;
  for (const auto& corners : soup.triangles)
    for (int i = 0; i < 3; ++i) around[corners[i]][corners[(i + 1) % 3]] = corners[(i + 2) % 3];
  return std::ranges::all_of(around, [](const auto& entry) {
    const std::map<int, int>& next = entry.second;
    std::size_t count = 1;
    // Where two fans of three triangles meet in a point, the walk comes back after 3 of 6 entries,
    // and the counts differ. The limit on the count ends walks that run into a circle without
    // their start.
    for (int at = next.begin()->second;
         at != next.begin()->first && next.contains(at) && count <= next.size(); at = next.at(at))
      ++count;
    return count == next.size();
  });
}

/// The corners of all triangles, in an order that does not depend on numbers.
std::vector<std::array<double, 9>> GetShape(const Soup& soup) {
  std::vector<std::array<double, 9>> shape;
  for (std::size_t t = 0; t < soup.triangles.size(); ++t) {
    std::array<std::array<double, 3>, 3> corners;
    for (int i = 0; i < 3; ++i) corners[i] = {soup.Corner(t, i).x, soup.Corner(t, i).y, soup.Corner(t, i).z};
    // Rotating, unlike sorting, keeps the sense of the corners, so a triangle that was turned over
    // does not compare equal.
    std::rotate(corners.begin(), std::ranges::min_element(corners), corners.end());
    std::ranges::copy(std::span(&corners[0][0], 9), shape.emplace_back().begin());
  }
  std::ranges::sort(shape);
  return shape;
}

// Coordinates are compared exactly, so parting may copy points but not shift them. A failed ASSERT
// leaves just this function, which is why long loops ask HasFailure themselves.
void ExpectMadeManifold(const BodyPtr& body, const Soup& soup) {
  QORPolyBody* result = nullptr;
  ASSERT_EQ(QORPolyBodyMakeManifold().Run(*body, result), S_OK);
  const BodyPtr solid = BodyPtr::Attach(result);
  EXPECT_EQ(QORPolyIsSolidBody(*solid), S_OK);
  const Soup made = ConnectedSoup(*solid);
  EXPECT_TRUE(IsManifold(made));
  EXPECT_TRUE(HasOnlyFans(made));
  EXPECT_EQ(GetShape(made), GetShape(soup));
}

// Needs soups that list the two triangles of a square one after the other: triangles 0 and 1 get
// face 0, 2 and 3 get face 1.
std::vector<int> FacesBySquare(const Soup& lattice) {
  std::vector<int> faces;
  for (int t = 0; t < std::ssize(lattice.triangles); ++t) faces.push_back(t / 2);
  return faces;
}

/// Turned, as one face, with one for each direction and with one for each square.
void ExpectMadeManifold(const Soup& lattice, Random& random) {
  // Faces are told on the lattice before it is turned. They fit the turned soup as long as the
  // triangles keep their order.
  const Soup soup = Moved(lattice, RandomMotion(random));
  ExpectMadeManifold(MakeBody(soup), soup);
  for (const std::vector<int>& faces : {FacesByDirection(lattice), FacesBySquare(lattice)})
    ExpectMadeManifold(MakeBody(soup, faces), soup);
}

TEST(MakeManifold, EverySolidOfEightCubesIsPinchedNowhere) {
  Random random(1);
  // Each bit is a cube, at x + 2y + 4z. So 9 has the cubes (0,0,0) and (1,1,0), which share a bar,
  // and 129 has (0,0,0) and (1,1,1), which share a corner. 0 would be empty.
  for (int solid = 1; solid < 256; ++solid) {
    SCOPED_TRACE(solid);
    const Soup soup = LatticeSolid(
        2, [&](const LatticePoint& cube) { return solid >> (cube[0] + 2 * cube[1] + 4 * cube[2]) & 1; });
    ExpectMadeManifold(solid % 2 ? soup : Reversed(soup), random);
  }
}

TEST(MakeManifold, SolidsThatMeetThemselvesAlongManyBarsStayClosed) {
  Random random(2);
  for (const auto& [size, count] : {std::pair(3, 40), std::pair(4, 10)})
    for (int i = 0; i < Cases(count); ++i) {
      SCOPED_TRACE(testing::Message() << size << " " << i);
      const double share = Uniform(random, 0.2, 0.8);
      // Remembers what was drawn, because a cube must get the same answer whenever it is asked
      // for, or its neighbours would disagree about the side between them.
      std::map<LatticePoint, bool> cubes;
      const Soup soup = LatticeSolid(size, [&](const LatticePoint& cube) {
        const auto [known, isNew] = cubes.emplace(cube, false);
        if (isNew) known->second = Uniform(random, 0, 1) < share;
        return known->second;
      });
      if (soup.triangles.empty()) continue;
      for (const Soup& surface : {soup, Reversed(soup)}) ExpectMadeManifold(surface, random);
      if (HasFailure()) return;
    }
}

/// The surface of random tetrahedra. Each cube of a lattice is cut into six of them around its diagonal, so
/// up to six triangles meet at a bar.
Soup RandomTetrahedra(int size, double share, Random& random) {
  Soup soup;
  const int stride = size + 1;
  // Point x + y * stride + z * stride² lies at (x, y, z), so adding 1, stride or stride² goes one
  // step along an axis. With size 3, point 21 is (1,1,1).
  for (int i = 0; i < stride * stride * stride; ++i)
    soup.points.emplace_back(i % stride, i / stride % stride, i / stride / stride);
  std::map<std::array<int, 3>, std::array<int, 3>> surface;  // by the sorted corners
  for (int cube = 0; cube < std::ssize(soup.points); ++cube) {
    // Points at the upper ends begin no cube, since a step from there would leave the lattice.
    if (soup.points[cube].x == size || soup.points[cube].y == size || soup.points[cube].z == size) continue;
    // The steps start sorted, so next_permutation yields all six orders. Each order is a path
    // along three bars from a to the opposite corner d, and its four points are a tetrahedron.
    std::array<int, 3> steps{1, stride, stride * stride};
    do {
      // In this kind of loop, continue still evaluates the condition, so the next order follows.
      if (Uniform(random, 0, 1) > share) continue;
      const int a = cube, b = a + steps[0], c = b + steps[1], d = c + steps[2];
      // True for the three even orders of the axes. The odd ones give mirrored tetrahedra, whose
      // sides are swapped below to look outwards as well.
      const bool isLeft = steps[1] == steps[0] * stride || steps[0] == steps[2] * stride;
      for (std::array<int, 3> side : {std::array{a, c, b}, {a, b, d}, {b, c, d}, {a, d, c}}) {
        if (!isLeft) std::swap(side[0], side[1]);
        std::array<int, 3> key = side;
        std::ranges::sort(key);
        // A side that comes a second time lies between two tetrahedra, so both copies go. What
        // remains is the surface.
        if (!surface.erase(key)) surface[key] = side;
      }
    } while (std::next_permutation(steps.begin(), steps.end()));
  }
  for (const auto& [key, triangle] : surface) soup.triangles.push_back(triangle);
  return soup;
}

/// By bar, how many triangles run along it in its direction, and how many against it.
std::map<std::array<int, 2>, std::array<int, 2>> CountAlongBars(const Soup& soup) {
  std::map<std::array<int, 2>, std::array<int, 2>> counts;
  for (const auto& corners : soup.triangles)
    for (int i = 0; i < 3; ++i) {
      const auto [a, b] = std::minmax(corners[i], corners[(i + 1) % 3]);
      // Index 1 counts triangles that run from the smaller number to the larger, index 0 those
      // that run back.
      ++counts[{a, b}][a == corners[i]];
    }
  return counts;
}

TEST(MakeManifold, OnlyTrianglesWithoutACounterpartBecomeABorder) {
  Random random(3);
  for (int i = 0; i < Cases(80); ++i) {
    SCOPED_TRACE(i);
    Soup soup = RandomTetrahedra(3, Uniform(random, 0.2, 0.8), random);
    if (i % 2) std::erase_if(soup.triangles, [&](const auto&) { return Uniform(random, 0, 1) < 0.1; });
    soup = Welded(soup);
    int nbLeft = 0, nbOpen = 0;
    // A bar with three triangles one way and one the other leaves two without a counterpart. The
    // result should have one closed bar and two open ones there, so nbOpen must equal nbLeft.
    for (const auto& [bar, count] : CountAlongBars(soup)) nbLeft += std::abs(count[0] - count[1]);
    ASSERT_EQ(nbLeft == 0, i % 2 == 0);
    std::vector<int> faces;
    // Neighbouring triangles mostly land in different faces, so edges between faces have to carry
    // the connections.
    for (int t = 0; t < std::ssize(soup.triangles); ++t) faces.push_back(t % 7);
    for (const BodyPtr& body : {MakeBody(soup), MakeBody(soup, faces)}) {
      QORPolyBody* result = nullptr;
      ASSERT_EQ(QORPolyBodyMakeManifold().Run(*body, result), S_OK);
      const Soup made = ConnectedSoup(*BodyPtr::Attach(result));
      EXPECT_EQ(GetShape(made), GetShape(soup));
      nbOpen = 0;
      for (const auto& [bar, count] : CountAlongBars(made)) {
        EXPECT_LE(std::max(count[0], count[1]), 1);
        nbOpen += count[0] != count[1];
      }
      EXPECT_EQ(nbOpen, nbLeft);
    }
    if (HasFailure()) return;
  }
}

/// A ring about the z axis with a square profile, and its four sides as faces.
Soup Ring(double radius, double z, std::vector<int>& faces) {
  constexpr int NbSectors = 12;
  Soup ring;
  for (int i = 0; i < 4 * NbSectors; ++i) {
    // The corners 0 to 3 of the profile are inner low, outer low, outer high and inner high.
    const double r = radius + (i % 4 == 1 || i % 4 == 2), angle = QOR2PI * (i / 4) / NbSectors;
    ring.points.emplace_back(r * std::cos(angle), r * std::sin(angle), z + (i % 4 >= 2));
  }
  // The last entry is the highest face so far, so a second ring goes on from there.
  const int firstFace = faces.empty() ? 0 : faces.back() + 1;
  for (int i = 0; i < 4 * NbSectors; ++i) {
    // Both wrap around: next from corner 3 to corner 0 of the same profile, and the modulus from
    // the last sector to the first.
    const int next = i / 4 * 4 + (i + 1) % 4, ahead = 4 * NbSectors;
    ring.triangles.push_back({i, (i + 4) % ahead, next});
    ring.triangles.push_back({next, (i + 4) % ahead, (next + 4) % ahead});
    faces.insert(faces.end(), 2, firstFace + i % 4);
  }
  return ring;
}

/// Puts closed curves in the place of edges that end where they begin, and takes their vertices out.
void CloseLoops(QORPolyBody& body) {
  // A copy, since deleting and making edges changes the list of the body.
  const std::vector<QORPolyEdge*> edges(body.GetEdges().begin(), body.GetEdges().end());
  for (QORPolyEdge* edge : edges) {
    ASSERT_EQ(edge->GetStartVertex(), edge->GetEndVertex());
    std::vector<std::pair<QORPolyFace*, zul::SharedPtr<QORPolySurfaceVertexLine>>> lines;
    for (const QORPolyEdge::Use& use : edge->GetUses()) {
      const QORPolySurfaceVertexLine& old = *QORPolySurfaceVertexLine::Cast(use.curve.get());
      lines.emplace_back(use.face, zul::SharedPtr<QORPolySurfaceVertexLine>::Attach(
                                       QORPolySurfaceVertexLine::New(use.face->GetSurface())));
      // The last row repeats the first vertex, which a closed curve must not list twice.
      for (const int row : QORPolyCurveVertexIterator(old))
        if (row != old.GetLastVertex()) lines.back().second->AppendSurfaceVertex(old.GetSurfaceVertex(row));
      lines.back().second->SetClosed(true);
    }
    QORPolyVertex* vertex = edge->GetStartVertex();
    body.DeleteEdge(edge);
    body.DeleteVertex(vertex);
    // The first line makes the new edge and the others join it. This relies on DeleteEdge having
    // set the pointer to null.
    for (const auto& [face, line] : lines)
      if (edge)
        body.FaceAddEdge(face, edge, line.get());
      else
        edge = body.MakeFaceEdge(face, nullptr, nullptr, line.get());
  }
}

/// The edge between them is a circle, with one vertex or without any.
TEST(MakeManifold, RingsThatShareACircleGetOneEach) {
  std::vector<int> faces;
  const Soup inner = Ring(1, 1, faces), outer = Ring(2, 0, faces);
  const Soup rings = Welded(Together({inner, outer}));
  // The inner ring's outer low corners and the outer ring's inner high corners are both at radius
  // 2 and height 1, one for each of the 12 sectors.
  ASSERT_EQ(rings.points.size(), inner.points.size() + outer.points.size() - 12);
  ExpectMadeManifold(MakeBody(rings), rings);
  const BodyPtr body = MakeBody(rings, faces);
  ExpectMadeManifold(body, rings);
  // Changes the body in place, so the check with vertices has to come first.
  CloseLoops(*body);
  ASSERT_EQ(body->GetNbVertices(), 0);
  ExpectMadeManifold(body, rings);
}

/// The two cubes share a bar and, at one end of it, a wire.
TEST(MakeManifold, AWireKeepsItsEnds) {
  const Soup cubes = Welded(Together({Box({0, 0, 0}, {1, 1, 1}), Box({1, 1, 0}, {2, 2, 1})}));
  const BodyPtr body = MakeBody(cubes, FacesBySquare(cubes));
  const auto vertex = std::ranges::find_if(body->GetVertices(), [](const QORPolyVertex* other) {
    QORMathPoint position;
    return SUCCEEDED(Poly::GetPosition(other, position)) && position == QORMathPoint(1, 1, 1);
  });
  const auto line = zul::SharedPtr<QORPolyLine>::Attach(QORPolyLine::New());
  for (const double z : {1, 2}) line->AppendVertex({1, 1, z});
  // The wire starts at the vertex that both cubes share, which parting must split, and has no
  // vertex at its other end.
  ASSERT_TRUE(body->MakeEdge(line.get(), *vertex, nullptr));

  const OverlayPtr overlay = MakeOverlay({body});
  const QORPolyOverlayOperand& operand = *overlay->GetOperand(0);
  ASSERT_EQ(QORPolyOverlayMakeManifold(*overlay).Run(), S_OK);
  int nbWires = 0;
  for (const QORPolyOverlayEdge* const edge : operand.edges) {
    // Four squares met at the shared bar. Once parted, each copy of it has two, and the wire still
    // has its single use.
    EXPECT_EQ(edge->GetPolyEdge()->GetUses().size(), edge->IsWire() ? 1u : 2u);
    if (!edge->IsWire()) continue;
    ++nbWires;
    ASSERT_TRUE(edge->GetStartVertexCell());
    EXPECT_EQ(edge->GetStartVertexCell()->position, QORMathPoint(1, 1, 1));
    EXPECT_FALSE(edge->GetEndVertexCell());
  }
  EXPECT_EQ(nbWires, 1);
}

/// Contacts tie what is parted, here the two ends of the bar.
TEST(MakeManifold, FacesAloneStayTied) {
  const Soup cubes = Welded(Together({Box({0, 0, 0}, {1, 1, 1}), Box({1, 1, 0}, {2, 2, 1})}));
  const OverlayPtr overlay = MakeOverlay({MakeBody(cubes)});
  ASSERT_EQ(QORPolyOverlayMakeManifold(*overlay->GetOperand(0)).RunFaces(/*repairFlag=*/true), S_OK);
  // The cubes have 16 corners, of which welding left 14. Parting doubles the two ends of the bar
  // again, and each pair is tied by a point of the overlay.
  EXPECT_EQ(overlay->GetNbPoints(), 2u);
  const Soup parted = ToSoup(*overlay->GetOperand(0)->faces.front()->mesh);
  EXPECT_EQ(parted.points.size(), 16u);
  EXPECT_TRUE(IsManifold(parted));
}

}  // namespace
