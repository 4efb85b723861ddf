/*
 * Tests bodies made of faces, edges, vertices and volumes, whose faces lie on meshes, and the code
 * that walks, copies, moves, edits, checks and converts them. Most bodies are built from a
 * triangle soup and a face number for each triangle, and their answers are compared with the soup,
 * with positions or with counts known from the shape. Check looks for broken rules after a change,
 * and Describe turns a body into numbers so that two bodies, or two states of one, can be
 * compared. Soup indices start at 0, numbers of cells, vertices and triangles at 1.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <map>
#include <numeric>
#include <set>

#include "Bodies.h"
#include "BodyRules.h"
#include "Measures.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBodyBoundingEdgesChecker.h"
#include "QORPolyBodyChecker.h"
#include "QORPolyBodyCopier.h"
#include "QORPolyBodyDiagnosis.h"
#include "QORPolyBodyEdits.h"
#include "QORPolyBodyGeoServicesHelper.h"
#include "QORPolyBodyIsClosed.h"
#include "QORPolyBodyIsGeometricallyClosed.h"
#include "QORPolyBodyNativeAttributes.h"
#include "QORPolyBodyNormalComputerImpl.h"
#include "QORPolyBodyQueries.h"
#include "QORPolyBodyToPolyMeshConverter.h"
#include "QORPolyCellEdgeIterator.h"
#include "QORPolyCellQueries.h"
#include "QORPolyCurveFromBarsConcatenator.h"
#include "QORPolyCurvesFromBarsBuilder.h"
#include "QORPolyEdgeFaceIterator.h"
#include "QORPolyEdgeOrbitCurveIterator.h"
#include "QORPolyFaceOrbitEdgeIterator.h"
#include "QORPolyFaceVolumeIterator.h"
#include "QORPolyLine.h"
#include "QORPolyMathSurfaceBVComputeVisitor.h"
#include "QORPolyMathSurfaceSupport.h"
#include "QORPolySubMesh.h"
#include "QORPolySurfaceQueries.h"
#include "QORPolySurfaceVertex.h"
#include "QORPolySurfaceVertexLine.h"
#include "QORPolyVertexArrayLayer.h"
#include "QORPolyVertexEdgeIterator.h"
#include "QORPolyVertexFaceIterator.h"
#include "QORPolyVertexOrbitPointIterator.h"
#include "QORPolyVolumeOrbitCellIterator.h"

namespace {

using test::RandomFaces;

// The assertion leaves only this function, so a test that calls Check goes on after a failure.
void Check(const QORPolyBody& body) { ASSERT_EQ(test::FindBrokenRule(body), ""); }

/// Everything that can be read off a body, in one list.
std::vector<double> Describe(const QORPolyBody& body) {
  std::vector<double> all;
  const auto add = [&](auto... values) { (all.push_back(static_cast<double>(values)), ...); };
  // Cells are compared by index, since a copy has other pointers; 0 stands for a missing cell,
  // such as an edge without a start vertex.
  const auto index = [](const QORPolyCell* cell) { return cell ? cell->GetIndex() : 0; };
  for (const QORPolyFace* const face : body.GetFaces()) {
    add(face->GetTag(), face->GetFlags(), face->GetEdges().size());
    for (const int v : QORIPolySurfaceVertexIterator(face->GetMesh())) {
      QORMathPoint p;
      face->GetMesh()->GetVertexPosition(v, p);
      add(v, p.x, p.y, p.z);
    }
    for (const int t : QORIPolyMeshTriangleIterator(face->GetMesh())) {
      int a, b, c;
      face->GetMesh()->GetTriangle(t, a, b, c);
      add(t, a, b, c);
    }
  }
  for (const QORPolyEdge* const edge : body.GetEdges()) {
    add(edge->GetTag(), index(edge->GetStartVertex()), index(edge->GetEndVertex()));
    for (const auto& use : edge->GetUses()) {
      add(index(use.face), use.side, use.orbit);
      for (const int row : QORPolyCurveVertexIterator(*use.curve)) {
        // A curve that does not run on the vertices of a surface fails the cast, and 0 is listed
        // in place of the surface vertex.
        const auto* const line = QORPolySurfaceVertexLine::Cast(use.curve.get());
        add(row, line ? line->GetSurfaceVertex(row) : 0);
      }
    }
  }
  for (const QORPolyVertex* const vertex : body.GetVertices()) {
    add(vertex->GetTag());
    for (const auto& use : vertex->GetPointUses()) add(index(use.face));
  }
  for (const QORPolyVolume* const volume : body.GetVolumes())
    for (const auto& use : volume->GetFaceUses()) add(index(use.face), use.orientation, use.qualifier);
  return all;
}

template <class Iterator>
std::vector<QORPolyFace*> Faces(Iterator walk) {
  std::vector<QORPolyFace*> faces;
  for (walk.Begin(); !walk.End(); ++walk) faces.push_back(walk.GetFace());
  return faces;
}

TEST(Body, BoxHasItsCells) {
  const test::Soup box = test::Box({0, 0, 0}, {1, 2, 3});
  const auto body = test::MakeBody(box, test::SidesOfBox(box), true);
  EXPECT_EQ(body->GetNbFaces(), 6);
  EXPECT_EQ(body->GetNbEdges(), 12);
  EXPECT_EQ(body->GetNbVertices(), 8);
  Check(*body);
  for (const QORPolyVertex* const vertex : body->GetVertices()) {
    EXPECT_EQ(Poly::GetValence(vertex), 3);
    EXPECT_EQ(vertex->GetPointUses().size(), 3u);
  }
  for (const QORPolyEdge* const edge : body->GetEdges()) {
    // One face has the edge on its right, the other on its left.
    int sum = 0, count = 0;
    // The orientations are not zero and cancel out, so the two faces run along the edge in
    // opposite directions, as neighbours on a closed surface do.
    for (QORPolyEdgeOrbitCurveIterator curve(edge); !curve.End(); ++curve, ++count) {
      const int orientation =
          Poly::GetRelativeOrientation(*QORIPolySurfaceVertexLine::Cast(curve.GetCurve()));
      EXPECT_NE(orientation, 0);
      sum += orientation;
      EXPECT_EQ(curve.GetOrbit(), 1);
      EXPECT_NE(Poly::GetAdjacentFace(edge, curve.GetFace()), curve.GetFace());
    }
    EXPECT_EQ(sum, 0);
    EXPECT_EQ(count, 2);
  }
  int nbBorders = 0;
  for (QORPolyFace* const face : body->GetFaces())
    for (QORPolyCellEdgeIterator edge(face); !edge.End(); ++edge) ++nbBorders;
  // Six sides with four edges each give 24, so the 12 edges are met twice.
  EXPECT_EQ(nbBorders, 24);
  // The edges are reached from a face, not directly from a volume, for which this iterator is at
  // its end at once.
  EXPECT_TRUE(QORPolyCellEdgeIterator(body->GetVolume(1)).End());
  EXPECT_EQ(QORPolyIsSolidBody(*body), S_OK);
  QORMathBox bounds;
  ASSERT_EQ(QORPolyGetBoundingBox(*body, nullptr, bounds), S_OK);
  EXPECT_EQ(bounds.GetDiagonal(), QORMathVector(1, 2, 3));
}

/// The wall shares the points of the sides, and fills the hole for which the lid is there.
TEST(Body, IsClosedByItsLidAlsoWhereAWallBeginsAtTheRim) {
  // The first three triangles are a tetrahedron without its base 0, 1, 2. The other three rise
  // from the same rim to the inner point 4, so their bars would close the rim if only directions
  // counted.
  const std::vector<QORMathPoint> points = {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {0.2, 0.2, 0.2}};
  const auto mesh =
      test::MakeMesh({points, {{0, 1, 3}, {1, 2, 3}, {2, 0, 3}, {0, 2, 4}, {2, 1, 4}, {1, 0, 4}}});
  const auto body = QORPolyBody::NewNative(true);
  QORPolyVolume* const volume = body->MakeVolume();
  for (const int first : {1, 4}) {
    const auto part = zul::SharedPtr<QORPolySubMesh>::Attach(QORPolySubMesh::New(mesh.get()));
    for (const int i : {0, 1, 2}) part->AddParentTriangle(first + i);
    // The wall gets orientation 0 and the outer sides 1. This is all that keeps the wall from
    // passing for the missing base.
    body->VolumeAddFace(volume, body->MakeFace(part.get()), first == 1 ? 1 : 0);
  }
  EXPECT_EQ(QORPolyBodyIsGeometricallyClosed::IsBodyClosed(*body), S_FALSE);
  // The lid has a mesh of its own, so it can fit the rim only by the positions of its points, not
  // by their numbers.
  body->VolumeAddFace(volume, body->MakeFace(test::MakeMesh({points, {{0, 2, 1}}}).get()), 1);
  EXPECT_EQ(QORPolyBodyIsGeometricallyClosed::IsBodyClosed(*body), S_OK);
}

/// Random solids cut into random faces: rules, closedness, copies and conversion.
TEST(Body, RandomSolidsAreCopiedMovedAndConverted) {
  test::Random random(4);
  for (int round = 0; round < test::Cases(100); ++round) {
    const test::Soup soup = round % 2 ? test::RandomPolyhedron(random, 4) : test::Torus({}, 2, 0.5, 12, 6);
    const auto body =
        test::MakeBody(soup, RandomFaces(soup, test::UniformInt(random, 1, 12), random), round % 3 == 0);
    Check(*body);
    EXPECT_EQ(QORPolyBodyIsClosed::IsBodyClosed(*body), S_OK);
    EXPECT_EQ(QORPolyBodyIsGeometricallyClosed::IsBodyClosed(*body), S_OK);
    EXPECT_EQ(Poly::GetNbFacets(*body), static_cast<int>(soup.triangles.size()));

    if (round % 4 == 0)
      for (QORPolyFace* const face : body->GetFaces())
        static_cast<QORPolyMeshImpl*>(face->GetMesh())->Freeze();
    const auto copy =
        QORPolyBodyCopier(round % 5 ? QORPolyBodyCopier::Shared : QORPolyBodyCopier::Editable).DoCopy(*body);
    ASSERT_TRUE(copy);
    EXPECT_EQ(Describe(*copy), Describe(*body));
    // A mesh is shared only if it is frozen and the copier may share. Round 4 meets both
    // conditions; round 20 is frozen but asks for an editable copy, and round 3 shares nothing
    // because its meshes can still change.
    EXPECT_EQ(copy->GetFace(1)->GetMesh() == body->GetFace(1)->GetMesh(), round % 4 == 0 && round % 5 != 0);

    // The determinant is -2: the volume doubles, and the triangles have to be turned round, or the
    // volume computed below would be negative.
    const QORMathTransformation mirror(QORMath3x3Matrix(-1, 0, 0, 0, 2, 0, 0, 0, 1), {1, 2, 3});
    const auto moved = QORPolyBodyCopier().DoCopy(*body, &mirror);
    Check(*moved);
    EXPECT_NEAR(test::Volume(test::ToSoup(*moved)), 2 * test::Volume(soup), 1e-9);

    const auto mesh = zul::SharedPtr<QORPolyMeshImpl>::Attach(QORPolyMeshImpl::New());
    ASSERT_EQ(QORPolyBodyToPolyMeshConverter().Run(*moved, *mesh), S_OK);
    const test::Soup whole = test::ToSoup(*mesh);
    EXPECT_TRUE(test::IsManifold(whole));
    // Faces repeat the points along their borders. Equal numbers of points show that the
    // conversion joined them again, and the Euler number shows that it joined no others.
    EXPECT_EQ(whole.points.size(), soup.points.size());
    EXPECT_EQ(test::EulerNumber(whole), test::EulerNumber(soup));

    // One triangle less opens it, and so does one face.
    auto* const editable = static_cast<QORPolyMeshImpl*>(moved->GetFace(1)->GetMesh());
    // The source was frozen in every fourth round; those rounds leave out the removal of a
    // triangle.
    if (round % 4) {
      editable->RemoveTriangle(1);
      EXPECT_EQ(QORPolyBodyIsClosed::IsBodyClosed(*moved), S_FALSE);
      EXPECT_EQ(QORPolyBodyIsGeometricallyClosed::IsBodyClosed(*moved), S_FALSE);
    }
    QORPolyFace* face = copy->GetFace(1);
    copy->DeleteFace(face);
    EXPECT_EQ(face, nullptr);
    Check(*copy);
    EXPECT_EQ(QORPolyIsSolidBody(*copy), S_FALSE);
    // The solid may have been cut into a single face, and then nothing is left that could be a
    // skin.
    EXPECT_EQ(QORPolyIsSkinBody(*copy), copy->GetNbFaces() ? S_OK : S_FALSE);
  }
}

/// Along the borders of connected faces of a ball, each with its holes.
TEST(Body, FacesAreWalkedAlongTheirBorders) {
  test::Random random(9);
  for (int round = 0; round < test::Cases(100); ++round) {
    const test::Soup soup = test::RandomPolyhedron(random, 4);
    const auto body = test::MakeBody(soup, RandomFaces(soup, test::UniformInt(random, 1, 30), random), true);
    for (const QORPolyFace* const face : body->GetFaces()) {
      const QORIPolyMesh& mesh = *face->GetMesh();
      // Vertices, bars and triangles of a disk with n holes sum up to 1 - n, when a vertex counts once for
      // each of its fans.
      std::map<std::pair<int, int>, int> bars;
      std::map<int, int> borderBarsAt;
      for (const int t : QORIPolyMeshTriangleIterator(face->GetMesh())) {
        int v[3];
        mesh.GetTriangle(t, v);
        // Ordering the two ends makes both triangles at a bar count for the same key, although
        // they run along it in opposite directions. A count of 1 then marks the border.
        for (int i = 0; i < 3; ++i) ++bars[std::minmax(v[i], v[(i + 1) % 3])];
      }
      int nbBorderBars = 0;
      for (const auto& [bar, nbTriangles] : bars) {
        for (const int v : {bar.first, bar.second}) borderBarsAt[v] += nbTriangles == 1;
        nbBorderBars += nbTriangles == 1;
      }
      // Two border bars belong to each fan at a vertex, and a vertex without any counts once. For
      // a single triangle this gives 1 - 3 + 3 = 1, which fits a disk without holes.
      int sum = mesh.GetNbTriangles() - static_cast<int>(bars.size());
      for (const auto& [v, count] : borderBarsAt) sum += std::max(1, count / 2);

      int nbOrbits = 0, first = 0, at = 0;
      for (QORPolyFaceOrbitEdgeIterator step(face); !step.End(); ++step) {
        std::vector<int> way;
        for (const int row : QORPolyCurveVertexIterator(*step.GetCurve()))
          way.push_back(QORIPolySurfaceVertexLine::Cast(step.GetCurve())->GetSurfaceVertex(row));
        if (step.GetOrientation() < 0) std::reverse(way.begin(), way.end());
        // A new orbit may begin only when the last one has come back to its first vertex. Before
        // the first orbit both are 0, so the check holds there too.
        if (step.GetOrbit() != nbOrbits) {
          EXPECT_EQ(at, first);
          EXPECT_EQ(step.GetOrbit(), ++nbOrbits);
          at = first = way.front();
        }
        EXPECT_EQ(way.front(), at);
        at = way.back();
        // A curve with four vertices covers three bars. The remainder has to reach exactly 0, so
        // no border bar is left out or walked twice.
        nbBorderBars -= static_cast<int>(way.size()) - 1;
        EXPECT_EQ(Poly::GetCurve(step.GetEdge(), face), step.GetCurve());
      }
      EXPECT_EQ(at, first);
      EXPECT_EQ(nbBorderBars, 0);
      // A disk with n holes has n + 1 orbits, and 2 - (n + 1) is the sum 1 - n from above.
      EXPECT_EQ(2 - nbOrbits, sum);

      QORPolyFaceVolumeIterator volume(face);
      EXPECT_EQ(volume.GetVolume(), body->GetVolume(1));
      EXPECT_EQ(volume.GetFaceOrientation(), 1);
      EXPECT_TRUE((++volume).End());
    }
  }
}

/// From each kind of cell to the others, against what positions tell: a cell lies on the faces that have all
/// of its points.
TEST(Body, CellsAreWalkedUpAndDown) {
  test::Random random(11);
  for (int round = 0; round < test::Cases(40); ++round) {
    const test::Soup soup = test::RandomPolyhedron(random, 3);
    const QORMathTransformation motion = test::RandomMotion(random);
    const auto body =
        QORPolyBodyCopier().DoCopy(*test::MakeBody(soup, RandomFaces(soup, 12, random), true), &motion);
    const auto facesWith = [&](const QORMathPoint& p, const QORMathPoint& q) {
      std::vector<QORPolyFace*> faces;
      for (QORPolyFace* const face : body->GetFaces()) {
        const test::Soup own = test::ToSoup(*face->GetMesh());
        bool hasBoth = false;
        // Both points have to be corners of the same triangle, so that two points of the face
        // without a bar between them do not count. Exact comparison works because the motion gives
        // equal points equal results in all meshes.
        for (std::size_t t = 0; t < own.triangles.size(); ++t)
          hasBoth |= std::ranges::count(test::GetTriangle(own, t), p) &&
                     std::ranges::count(test::GetTriangle(own, t), q);
        if (hasBoth) faces.push_back(face);
      }
      return faces;
    };
    for (QORPolyEdge* const edge : body->GetEdges()) {
      QORMathPoint p, q;
      // The first two points of the curve are enough: the faces at this one bar are the faces at
      // the whole edge.
      Poly::GetCurve(edge)->GetVertexPosition(1, p), Poly::GetCurve(edge)->GetVertexPosition(2, q);
      const auto faces = Faces(QORPolyEdgeFaceIterator(edge));
      EXPECT_TRUE(std::ranges::is_permutation(faces, facesWith(p, q)));
      for (const QORPolyFace* const face : faces) EXPECT_EQ(std::ranges::count(face->GetEdges(), edge), 1);
    }
    for (QORPolyVertex* const vertex : body->GetVertices()) {
      QORMathPoint p;
      Poly::GetPosition(vertex, p);
      const auto faces = Faces(QORPolyVertexFaceIterator(vertex));
      EXPECT_TRUE(std::ranges::is_permutation(faces, facesWith(p, p)));
      for (const QORPolyFace* const face : faces)
        EXPECT_EQ(std::ranges::count(face->GetVertices(), vertex), 1);
      std::vector<QORPolyEdge*> edges, expected;
      for (QORPolyVertexEdgeIterator edge(vertex); !edge.End(); ++edge) edges.push_back(edge.GetEdge());
      for (QORPolyEdge* const edge : body->GetEdges())
        if (edge->GetStartVertex() == vertex || edge->GetEndVertex() == vertex) expected.push_back(edge);
      // The order matters here: the iterator is expected to give the edges in the order in which
      // the body has them.
      EXPECT_EQ(edges, expected);
      for (QORPolyVertexOrbitPointIterator point(vertex); !point.End(); ++point)
        EXPECT_EQ(point.GetOrbit(), 1);
    }
  }
}

/// A block with a cavity, and a second block that touches it at a corner.
TEST(Body, ShellsOfVolumesAndOrbitsOfVertices) {
  const std::vector<test::Soup> shells{test::Box({0, 0, 0}, {3, 3, 3}),
                                       test::Reversed(test::Box({1, 1, 1}, {2, 2, 2})),
                                       test::Box({3, 3, 3}, {4, 4, 4})};
  std::vector<int> sides;
  for (int shell = 0; shell < 3; ++shell)
    for (const int side : test::SidesOfBox(shells[shell])) sides.push_back(6 * shell + side);
  const auto body = test::MakeBody(test::Welded(test::Together(shells)), sides, true);
  QORPolyVolume* all = body->GetVolume(1);
  // The volume that came with the body holds all faces. It has to go before they are divided
  // between two new ones.
  body->DeleteVolume(all);
  QORPolyVolume *const hollow = body->MakeVolume(), *const other = body->MakeVolume();
  const auto faces = body->GetFaces();
  // Faces 0 to 5 are the outside of the block, 6 to 11 its cavity and 12 to 17 the second block.
  // Only the cavity goes into the inner orbit.
  for (int i = 0; i < 18; ++i)
    body->VolumeAddFace(i < 12 ? hollow : other, faces[i], 1,
                        i / 6 == 1 ? Poly::InnerOrbit : Poly::OuterOrbit);
  EXPECT_TRUE(
      std::ranges::equal(Faces(QORPolyVolumeOrbitCellIterator(hollow, Poly::OuterOrbit)), faces.first(6)));
  EXPECT_TRUE(std::ranges::equal(Faces(QORPolyVolumeOrbitCellIterator(hollow, Poly::InnerOrbit)),
                                 faces.subspan(6, 6)));
  EXPECT_TRUE(QORPolyVolumeOrbitCellIterator(other, Poly::InnerOrbit).End());

  int touching = 0;
  for (const QORPolyVertex* const vertex : body->GetVertices()) {
    std::vector<int> orbits;
    std::set<std::pair<int, QORPolyVolume*>> volumes;
    for (QORPolyVertexOrbitPointIterator point(vertex); !point.End(); ++point) {
      orbits.push_back(point.GetOrbit());
      volumes.insert({point.GetOrbit(), QORPolyFaceVolumeIterator(point.GetFace()).GetVolume()});
    }
    // At (3, 3, 3) three sides of each block meet and form two orbits; all other corners have the
    // single orbit 1, 1, 1.
    touching += orbits == std::vector{1, 1, 1, 2, 2, 2};
    // The set holds pairs of orbit and volume, so its size equals the number of orbits only if no
    // orbit mixes two volumes.
    EXPECT_EQ(volumes.size(), orbits.back());
  }
  EXPECT_EQ(touching, 1);
}

/// Two boxes that share an edge, and two cavities that do, without volumes. Between the cavities the material
/// of two opposite quarters ends at the edge.
TEST(Body, FacesWithoutAVolumeAreInOneOrbitWhenTheyBoundTheSameMaterial) {
  const test::Soup boxes = test::Together({test::Box({0, 0, 0}, {1, 1, 1}), test::Box({1, 1, 0}, {2, 2, 1})});
  test::Random random(4);
  // The twelve sides get shuffled face numbers, so that orbits cannot come out right merely
  // through the order of the faces.
  std::vector<int> places(12);
  std::iota(places.begin(), places.end(), 0);
  for (int round = 0; round < 20; ++round) {
    std::ranges::shuffle(places, random);
    const bool isReversed = round % 2 == 1;
    const test::Soup soup = test::Welded(isReversed ? test::Reversed(boxes) : boxes);
    std::vector<int> faces = test::SidesOfBox(test::Box({0, 0, 0}, {1, 1, 1}));
    for (int t = 0; t < 12; ++t) faces.push_back(6 + faces[t]);
    for (int& face : faces) face = places[face];
    const auto body = test::MakeBody(soup, faces);
    // Goes back from a face to its box: the place of the face in the body is looked up in places,
    // and that index, divided by 6, is 0 for the first box and 1 for the second.
    const auto getBox = [&](const QORPolyEdge::Use& use) {
      const auto position = std::ranges::find(body->GetFaces(), use.face) - body->GetFaces().begin();
      return (std::ranges::find(places, position) - places.begin()) / 6;
    };
    for (const QORPolyEdge* const edge : body->GetEdges()) {
      const auto uses = edge->GetUses();
      EXPECT_EQ(edge->GetNbOrbits(), uses.size() / 2);
      if (uses.size() != 4) continue;
      // Uses of one orbit stand next to each other. Around two boxes such a pair belongs to the
      // same box; between two cavities each quarter of material is bounded by one side from
      // either, so the boxes differ.
      for (int i = 0; i < 4; i += 2) {
        EXPECT_EQ(uses[i].orbit, uses[i + 1].orbit);
        EXPECT_EQ(getBox(uses[i]) == getBox(uses[i + 1]), !isReversed);
      }
    }
  }
}

TEST(Body, SplitBarsLeaveNoCrack) {
  test::Random random(12);
  for (int round = 0; round < test::Cases(100) && !HasFailure(); ++round) {
    const test::Soup soup = round % 2 ? test::RandomPolyhedron(random, 2) : test::Torus({}, 2, 0.5, 6, 4);
    auto body = test::MakeBody(soup, RandomFaces(soup, test::UniformInt(random, 2, 12), random), true);
    for (int split = 1; split <= 60; ++split) {
      QORIPolyMesh& mesh = *body->GetFace(test::UniformInt(random, 1, body->GetNbFaces()))->GetMesh();
      int v[3], middle;
      while (FAILED(mesh.GetTriangle(test::UniformInt(random, 1, mesh.GetMaxTriangleIndex()), v))) continue;
      ASSERT_EQ(mesh.SplitBar(v[split % 3], v[(split + 1) % 3], middle), S_OK);
      // The second half of the splits works on a copy, which shows that a copy's meshes are tied
      // along their edges like those of the source.
      if (split == 30) body = QORPolyBodyCopier().DoCopy(*body);
    }
    Check(*body);
    EXPECT_EQ(QORPolyBodyIsClosed::IsBodyClosed(*body), S_OK);
    EXPECT_EQ(QORPolyBodyBoundingEdgesChecker::Check(*body), S_OK);
    const test::Soup whole = test::Welded(test::ToSoup(*body));
    EXPECT_TRUE(test::IsManifold(whole));
    // On a closed surface each split divides the two triangles at the bar and so adds two, also
    // when they belong to different faces.
    EXPECT_EQ(whole.triangles.size(), soup.triangles.size() + 2 * 60);
    EXPECT_NEAR(test::Volume(whole), test::Volume(soup), 1e-12);
  }
}

/// A disk whose border is one edge without a vertex: closed, or with its first point again at its end.
TEST(Body, RingsWithoutVertexHaveAllTheirBars) {
  for (const bool isClosed : {false, true}) {
    const auto mesh = test::MakeMesh({{{0, 0, 0}, {1, 0, 0}, {0, 1, 0}}, {{0, 1, 2}}});
    const auto body = QORPolyBody::New();
    const auto line =
        zul::SharedPtr<QORPolySurfaceVertexLine>::Attach(QORPolySurfaceVertexLine::New(mesh.get()));
    // The closed line lists 1, 2, 3 and its last bar is implied; the open one lists 1, 2, 3, 1.
    for (int i = 0; i < (isClosed ? 3 : 4); ++i) line->AppendSurfaceVertex(i % 3 + 1);
    line->SetClosed(isClosed);
    ASSERT_TRUE(body->MakeFaceEdge(body->MakeFace(mesh.get()), nullptr, nullptr, line.get()));
    int middle;
    // The bar from 3 to 1 is the one that the closed line only implies. Both splits fall on it,
    // and each must add one vertex to the line: 3 becomes 5, and 4 becomes 6.
    ASSERT_EQ(mesh->SplitBar(1, 3, middle), S_OK);
    ASSERT_EQ(mesh->SplitBar(middle, 3, middle), S_OK);
    EXPECT_EQ(line->GetNbVertices(), isClosed ? 5 : 6);
    EXPECT_EQ(QORPolyBodyBoundingEdgesChecker::Check(*body->GetFace(1)), S_OK);
  }
}

TEST(Body, WhatWouldBreakItIsRefused) {
  const test::Soup box = test::Box({0, 0, 0}, {1, 2, 3});
  auto body = test::MakeBody(box, test::SidesOfBox(box), true);
  const std::vector<double> before = Describe(*body);
  const auto uses = body->GetEdge(1)->GetUses();
  QORPolyFace* const face = uses[0].face;
  // The mesh is held on its own, because it is used again after the body has been given up.
  const zul::SharedPtr<QORIPolyMesh> mesh = face->GetMesh();
  const auto* const line = QORPolySurfaceVertexLine::Cast(uses[0].curve.get());
  const int a = line->GetSurfaceVertex(1), b = line->GetSurfaceVertex(2);
  // The bar from a to b lies on the border of both faces. A change on one side needs the same
  // change on the other, and that mesh is now frozen, so the split has to fail as a whole.
  static_cast<QORPolyMeshImpl*>(uses[1].face->GetMesh())->Freeze();
  int middle;
  EXPECT_EQ(mesh->SplitBar(a, b, middle), E_FAIL);
  EXPECT_EQ(mesh->MergeVertices(a, b), E_FAIL);
  EXPECT_EQ(mesh->RemoveVertex(a), E_FAIL);
  EXPECT_EQ(mesh->Compact(), E_FAIL);
  // An empty mesh has none of the vertices that the borders of the face run through.
  EXPECT_EQ(body->ReplaceSurface(face, test::MakeMesh({}).get()), E_INVALIDARG);
  const auto beyond = zul::SharedPtr<QORPolySurfaceVertex>::Attach(QORPolySurfaceVertex::New(mesh.get(), 99));
  EXPECT_EQ(body->MakeFaceVertex(face, beyond.get()), nullptr);
  const QORMathTransformation nowhere(QORMathVector(NAN, 0, 0));
  EXPECT_EQ(QORPolyBodyCopier().DoCopy(*body, &nowhere), nullptr);
  EXPECT_EQ(Describe(*body), before);
  // While the body exists, its edges refer to vertices by number, and renumbering the mesh is
  // refused. Without the body nothing stands against it.
  body.Reset();
  EXPECT_EQ(mesh->Compact(), S_OK) << "the mesh is free again";
}

TEST(Body, SagAndAnalyticSurfacesGoWithACopy) {
  const auto body = QORPolyBody::NewNative();
  body->GetAttributes()->sag = 0.5;
  const auto support = zul::MakeShared<QORPolyMathSurfaceSupport>();
  support->surface = zul::MakeShared<QORPolyMathSurface>();
  support->surface->kind = QORPolyMathSurface::Sphere, support->surface->radius = 2;
  body->MakeFace(test::MakeMesh(test::Sphere({}, 2, 2)).get())->GetSurface()->AddLayer(support.get());

  // Scaling comes first, then the move: the centre at the origin lands on (1, 2, 3), and the sag
  // and the radius grow from 0.5 to 1.5 and from 2 to 6.
  const QORMathTransformation grow =
      QORMathTransformation(QORMathVector(1, 2, 3)) * QORMathTransformation::Scaling(3);
  const auto grown = QORPolyBodyCopier().DoCopy(*body, &grow);
  EXPECT_EQ(QORPolyGetSag(*grown), 1.5);
  const auto sphere = QORPolyGetMathSurface(*grown->GetFace(1)->GetSurface());
  EXPECT_EQ(sphere->origin, QORMathPoint(1, 2, 3));
  EXPECT_EQ(sphere->radius, 6);
  // The surface of the source must not grow along with that of the copy.
  EXPECT_EQ(support->surface->radius, 2);
  // Halving one axis makes a sphere an ellipsoid, which this kind of surface cannot express, so
  // the copy has none.
  const QORMathTransformation squeeze(QORMath3x3Matrix(1, 0, 0, 0, 1, 0, 0, 0, 0.5), {});
  EXPECT_EQ(QORPolyGetMathSurface(*QORPolyBodyCopier().DoCopy(*body, &squeeze)->GetFace(1)->GetSurface()),
            nullptr);
}

TEST(AnalyticSurface, LiesInItsBox) {
  constexpr double Far = QORPolyMathSurfaceBVComputeVisitor::Unbounded;
  // The reach is half the size of the box along each axis. The tilted torus has the unit axis (0,
  // 0.6, 0.8), so its ring of radius 3 reaches 3 * 0.8 in y and 3 * 0.6 in z, plus 1 for the tube.
  // A cylinder is bounded only across its axis.
  const struct {
    QORPolyMathSurface::Kind kind;
    QORMathVector direction, reach;
  } cases[] = {{QORPolyMathSurface::Sphere, {0, 0, 1}, {3, 3, 3}},
               {QORPolyMathSurface::Torus, {0, 0, 1}, {4, 4, 1}},
               {QORPolyMathSurface::Torus, {0, 3, 4}, {4, 3 * 0.8 + 1, 3 * 0.6 + 1}},
               {QORPolyMathSurface::Cylinder, {0, 0, -1}, {3, 3, Far}},
               {QORPolyMathSurface::Cylinder, {0, 3, 4}, {3, Far, Far}},
               {QORPolyMathSurface::Cone, {0, 0, 1}, {Far, Far, Far}},
               {QORPolyMathSurface::Plane, {0, 0, 1}, {Far, Far, Far}}};
  const QORMathPoint origin(5, 6, 7);
  QORMathBox box;
  for (const auto& [kind, direction, reach] : cases) {
    const auto surface = zul::MakeShared<QORPolyMathSurface>();
    surface->kind = kind;
    surface->origin = origin;
    surface->direction = direction;
    surface->radius = 3, surface->second = 1;
    ASSERT_EQ(QORPolyMathSurfaceBVComputeVisitor(0.0).ComputeAABB(surface.get(), box), S_OK);
    for (int axis = 0; axis < 3; ++axis) {
      // An unbounded side is expected to be Far itself, not moved by the origin.
      EXPECT_DOUBLE_EQ(box.GetLow()[axis], reach[axis] == Far ? -Far : origin[axis] - reach[axis]) << kind;
      EXPECT_DOUBLE_EQ(box.GetHigh()[axis], reach[axis] == Far ? Far : origin[axis] + reach[axis]) << kind;
    }
  }
  EXPECT_EQ(QORPolyMathSurfaceBVComputeVisitor(0.0).ComputeAABB(nullptr, box), E_FAIL);
}

/// A tube wall on one face: the border bars of the seam have two vertices of the same mesh for each point.
TEST(Body, TubeWithSeam) {
  const int n = 7;
  const auto mesh = zul::SharedPtr<QORPolyMeshImpl>::Attach(QORPolyMeshImpl::New());
  int number;
  for (int i = 0; i <= n; ++i)
    for (int z = 0; z < 3; ++z) {
      // The remainder makes the last column use the very angle of the first, so that the points on
      // both sides of the seam are equal to the last bit.
      const double angle = 2 * M_PI * (i % n) / n;
      mesh->AddVertex({std::cos(angle), std::sin(angle), double(z)}, number);
    }
  for (int i = 0; i < n; ++i)
    for (int z = 1; z < 3; ++z) {
      // Column i has the vertices 3i + 1 to 3i + 3 from bottom to top, so a + 3 is the neighbour
      // of a in the next column and a + 1 the vertex above it.
      const int a = 3 * i + z;
      mesh->AddTriangle(a, a + 3, a + 4, number);
      mesh->AddTriangle(a, a + 4, a + 1, number);
    }
  const auto body = QORPolyBody::New();
  QORPolyFace* const face = body->MakeFace(mesh.get());
  const auto point = [&](int v) {
    return zul::SharedPtr<QORPolySurfaceVertex>::Attach(QORPolySurfaceVertex::New(mesh.get(), v));
  };
  const auto line = [&](std::vector<int> vertices) {
    auto made = zul::SharedPtr<QORPolySurfaceVertexLine>::Attach(QORPolySurfaceVertexLine::New(mesh.get()));
    for (const int v : vertices) made->AppendSurfaceVertex(v);
    return made;
  };
  QORPolyVertex* const low = body->MakeFaceVertex(face, point(1).get());
  QORPolyVertex* const high = body->MakeFaceVertex(face, point(3).get());
  QORPolyEdge* const seam = body->MakeFaceEdge(face, low, high, line({1, 2, 3}).get());
  // Both sides of an edge need the same number of points, since its bars are matched one by one;
  // two points cannot stand for three.
  EXPECT_TRUE(FAILED(body->FaceAddEdge(face, seam, line({3 * n + 1, 3 * n + 3}).get())));  // other length
  // Column 7 has the vertices 22, 23 and 24, which stand where 1, 2 and 3 do. The edge now has two
  // uses in the same face.
  ASSERT_EQ(body->FaceAddEdge(face, seam, line({3 * n + 1, 3 * n + 2, 3 * n + 3}).get()), S_OK);
  std::vector<int> ring(n + 1);
  for (int i = 0; i <= n; ++i) ring[i] = 3 * i + 1;
  ASSERT_TRUE(body->MakeFaceEdge(face, low, low, line(ring).get()));
  Check(*body);
  // Only point 1 was given for this vertex; vertex 22 joined it together with the second side of
  // the seam.
  EXPECT_EQ(low->GetPointUses().size(), 2u);
  // The ring begins and ends here and counts twice, the seam once.
  EXPECT_EQ(Poly::GetValence(low), 3);
  EXPECT_EQ(Poly::GetAdjacentFace(seam, face), face);
  EXPECT_EQ(face->GetEdges().size(), 2u);
  // Up one side of the seam, where the upper ring has no edge; down the other and along the lower ring.
  std::string walk;
  for (QORPolyFaceOrbitEdgeIterator step(face); !step.End(); ++step)
    walk += std::to_string(step.GetOrbit()) + (step.GetEdge() == seam ? " seam " : " ring ") +
            (step.GetOrientation() > 0 ? "up, " : "down, ");
  EXPECT_EQ(walk, "1 seam down, 1 ring up, 1 seam up, ");
  const auto copy = QORPolyBodyCopier().DoCopy(*body);
  EXPECT_EQ(Describe(*copy), Describe(*body));
  // A bar of the seam is split on both of its sides.
  ASSERT_EQ(copy->GetFace(1)->GetMesh()->SplitBar(2, 3, number), S_OK);
  // The seam is on the border of the mesh, so the split divides one triangle on either side of it
  // and adds two in all.
  EXPECT_EQ(Poly::GetNbFacets(*copy), 4 * n + 2);
  Check(*copy);
  EXPECT_EQ(Faces(QORPolyEdgeFaceIterator(seam)), std::vector{face});
  EXPECT_EQ(Faces(QORPolyVertexFaceIterator(low)), std::vector{face});
  EXPECT_TRUE((++ ++QORPolyVertexEdgeIterator(low)).End()) << "the seam and the ring";

  const auto whole = zul::SharedPtr<QORPolyMeshImpl>::Attach(QORPolyMeshImpl::New());
  ASSERT_EQ(QORPolyBodyToPolyMeshConverter().Run(*body, *whole), S_OK);
  // The 24 vertices in 8 columns become 21, because the two columns at the seam are joined. The
  // Euler number of an open tube is 0.
  EXPECT_EQ(whole->GetNbVertices(), 3 * n);
  EXPECT_EQ(test::EulerNumber(test::ToSoup(*whole)), 0);
  EXPECT_EQ(QORPolyBodyIsClosed::IsBodyClosed(*body), S_FALSE);

  // Taking the seam apart leaves the rings' places alone.
  QORPolyEdge* edge = seam;
  // Naming a curve takes away only this side of the seam. The edge lives on through its other use,
  // so the pointer is kept; it becomes null when the last use goes.
  EXPECT_EQ(body->DeleteFaceEdge(face, edge, seam->GetUses()[0].curve.get()), S_OK);
  ASSERT_EQ(edge, seam);
  EXPECT_EQ(body->DeleteFaceEdge(face, edge, nullptr), S_OK);
  EXPECT_EQ(edge, nullptr);
  EXPECT_EQ(body->GetNbEdges(), 1);
  // Without the seam only the two ends of the ring are left at this vertex.
  EXPECT_EQ(Poly::GetValence(low), 2);
  Check(*body);
  // The upper vertex goes with the last of its two points.
  QORPolyVertex* vertex = high;
  EXPECT_EQ(body->DeleteFaceVertex(face, vertex, nullptr), S_OK);
  ASSERT_EQ(vertex, high);
  // The vertex was on two points of the mesh, one for each side of the former seam, so only this
  // second call removes it.
  EXPECT_EQ(body->DeleteFaceVertex(face, vertex, nullptr), S_OK);
  EXPECT_EQ(vertex, nullptr);
  EXPECT_EQ(body->GetNbVertices(), 1);
}

/// Two boxes that share an edge, or a wall, in one body.
TEST(Body, OrbitsFollowTheVolumes) {
  const test::Soup left = test::Box({0, 0, 0}, {1, 1, 1}), right = test::Box({1, 1, 0}, {2, 2, 1});
  const test::Soup both = test::Welded(test::Together({left, right}));
  std::vector<int> faces = test::SidesOfBox(left);
  for (const int side : test::SidesOfBox(right)) faces.push_back(6 + side);
  const auto body = test::MakeBody(both, faces);
  EXPECT_EQ(body->MakeVolume(), nullptr);
  // Two boxes have 24 edges, and the shared one counts once.
  EXPECT_EQ(body->GetNbEdges(), 23);
  EXPECT_EQ(QORPolyBodyIsClosed::IsBodyClosed(*body), S_OK);
  for (const bool together : {false, true}) {
    const auto solid = test::MakeBody(both, faces, true);
    QORPolyVolume* inside = solid->GetVolume(1);
    // The two boxes are put into volumes of their own, faces 1 to 6 and 7 to 12. Otherwise one
    // volume holds all twelve, and the shared edge is expected to have a single orbit.
    if (!together) {
      solid->DeleteVolume(inside);
      for (int i = 0; i < 2; ++i) {
        QORPolyVolume* const volume = solid->MakeVolume();
        for (int face = 1; face <= 6; ++face) solid->VolumeAddFace(volume, solid->GetFace(6 * i + face), 1);
      }
    }
    int shared = 0;
    for (const QORPolyEdge* const edge : solid->GetEdges()) {
      if (edge->GetUses().size() == 2) {
        EXPECT_EQ(edge->GetNbOrbits(), 1);
        continue;
      }
      ++shared;
      EXPECT_EQ(edge->GetNbOrbits(), together ? 1 : 2);
      QORPolyEdgeCurveIterator curve(edge);
      // Walking the orbits one after the other must give the curves in the order of the plain
      // walk. When there is one orbit, the second walk is empty and the first has to cover all
      // four curves.
      for (int orbit = 1; orbit <= 2; ++orbit)
        for (QORPolyEdgeOrbitCurveIterator own(edge, orbit); !own.End(); ++own, ++curve) {
          EXPECT_EQ(own.GetOrbit(), orbit);
          EXPECT_EQ(own.GetCurve(), curve.GetCurve());
        }
      EXPECT_TRUE(curve.End());
      if (!together) {  // the faces of one solid follow each other
        for (int i = 0; i < 4; i += 2)
          EXPECT_EQ(edge->GetUses()[i].face->GetVolumeUses()[0].volume,
                    edge->GetUses()[i + 1].face->GetVolumeUses()[0].volume);
      }
    }
    EXPECT_EQ(shared, 1);
  }
}

/// Parts of one mesh as faces, without edges. Some normals are the mesh's, others those of a part alone.
TEST(Body, FacesOnPartsOfOneMesh) {
  const test::Soup soup = test::Sphere({}, 1, 5);
  const auto mesh = test::MakeMesh(soup, true);
  const auto setNormals = [&](QORIPolyVertexLayer<QORMathVector>& normals) {
    // On a unit sphere around the origin the normal at a point equals its position, which makes
    // the check at the end possible after a turn.
    for (std::size_t i = 0; i < soup.points.size(); ++i)
      normals.Set(static_cast<int>(i) + 1, soup.points[i].ToVector());
  };
  setNormals(*mesh->GetVertexNormalLayer());
  const auto body = QORPolyBody::NewNative(true);
  for (int start = 1; start <= 3; ++start) {
    const auto part = zul::SharedPtr<QORPolySubMesh>::Attach(QORPolySubMesh::New(mesh.get()));
    // Each part takes every third triangle, so its triangles are scattered over the sphere and the
    // parts meet nearly everywhere.
    for (int t = start; t <= mesh->GetMaxTriangleIndex(); t += 3) part->AddParentTriangle(t);
    body->MakeFace(part.get());
    // Only the first part gets a normal layer of its own; the other two have to find their normals
    // in the mesh.
    if (start > 1) continue;
    const auto own = zul::MakeShared<QORPolyVertexArrayLayer<QORMathVector>>(Poly::LayerClass::VertexNormal);
    setNormals(*own);
    part->AddLayer(own.get());
  }
  EXPECT_EQ(QORPolyBodyIsClosed::IsBodyClosed(*body), S_OK);
  const auto copy = QORPolyBodyCopier(QORPolyBodyCopier::Editable).DoCopy(*body);
  EXPECT_EQ(Describe(*copy), Describe(*body));
  // An editable copy must not refer to the old mesh, not even through the parent of its parts.
  EXPECT_NE(QORPolySubMesh::Cast(copy->GetFace(1)->GetSurface())->GetParent(), mesh.get());

  const QORMathTransformation turn(1, QORMathLine(QORMathPoint(), QORMathVector(1, 2, 3)));
  const auto turned = QORPolyBodyCopier().DoCopy(*body, &turn);
  for (QORPolyFace* const face : turned->GetFaces()) {
    ASSERT_EQ(Poly::SubstituteWithEditableGeometry(*turned, *face), S_OK);
    for (const int vertex : QORIPolySurfaceVertexIterator(face->GetMesh())) {
      QORMathPoint position;
      QORMathVector normal;
      face->GetMesh()->GetVertexPosition(vertex, position);
      ASSERT_TRUE(face->GetMesh()->GetVertexNormalLayer());
      face->GetMesh()->GetVertexNormalLayer()->Get(vertex, normal);
      // Positions and normals have to be turned alike, whichever layer the normals came from. The
      // axis passes through the origin, so that position and normal stay equal.
      EXPECT_LT((normal - position.ToVector()).Norm(), 1e-14);
    }
  }
}

/// Faces are joined one after the other until one is left; frozen meshes and the source stay as they are.
TEST(Body, FacesAreMerged) {
  test::Random random(5);
  for (int round = 0; round < test::Cases(60); ++round) {
    const test::Soup soup = test::RandomPolyhedron(random, 3);
    const auto source = test::MakeBody(soup, RandomFaces(soup, 8, random), true);
    // The copy below may share frozen meshes, so a merge has to put a new mesh in their place
    // instead of writing into them.
    for (QORPolyFace* const face : source->GetFaces())
      static_cast<QORPolyMeshImpl*>(face->GetMesh())->Freeze();
    const auto before = Describe(*source);
    const auto body = QORPolyBodyCopier().DoCopy(*source);
    while (body->GetNbEdges()) {
      const QORPolyEdge* const edge = body->GetEdge(test::UniformInt(random, 1, body->GetNbEdges()));
      // Both faces are taken from the same edge, so they are neighbours. The merge is expected to
      // delete the second one and to set its pointer to null.
      QORPolyFace* const kept = edge->GetUses()[0].face;
      QORPolyFace* merged = Poly::GetAdjacentFace(edge, kept);
      const int nbFaces = body->GetNbFaces();
      ASSERT_EQ(Poly::MergeFaces(*body, *kept, merged), S_OK);
      ASSERT_EQ(merged, nullptr);
      ASSERT_EQ(body->GetNbFaces(), nbFaces - 1);
      Check(*body);
      ASSERT_EQ(QORPolyBodyIsClosed::IsBodyClosed(*body), S_OK);
      ASSERT_EQ(QORPolyBodyChecker::FullCheck(*body), S_OK);
      ASSERT_EQ(QORPolyBodyBoundingEdgesChecker::Check(*body), S_OK);
    }
    // On a connected closed surface two faces would still have an edge between them, so no edges
    // means one face, without any border or vertex.
    ASSERT_EQ(body->GetNbFaces(), 1);
    EXPECT_EQ(body->GetNbVertices(), 0);
    EXPECT_TRUE(test::IsManifold(test::ToSoup(*body)));
    EXPECT_NEAR(test::Volume(test::ToSoup(*body)), test::Volume(soup), 1e-12);
    EXPECT_EQ(Describe(*source), before);
  }
}

TEST(Body, ChecksFindWhatIsMissing) {
  const test::Soup box = test::Box({0, 0, 0}, {1, 1, 1});
  const auto codes = [](QORPolyBody& body) {
    std::vector<int> found;
    for (const auto& error : Poly::GetDiagnosis(body)->GetErrors()) found.push_back(error.code);
    return found;
  };
  auto body = test::MakeBody(box, test::SidesOfBox(box));
  EXPECT_EQ(QORPolyBodyChecker::FullCheck(*body), S_OK);
  int number;
  // No triangle uses the new vertex, and this alone must make the check fail.
  body->GetFace(2)->GetMesh()->AddVertex({}, number);
  EXPECT_EQ(QORPolyBodyChecker::FullCheck(*body), S_FALSE);
  EXPECT_EQ(codes(*body), (std::vector<int>{QORPolyBodyChecker::VerticesWithoutTriangle}));
  // The error names its cell by a tag. Looked up as a cell of dimension 2, it has to lead back to
  // the face that got the vertex.
  EXPECT_EQ(body->FindCell(2, Poly::GetDiagnosis(*body)->GetErrors()[0].tags[0]), body->GetFace(2));

  body = test::MakeBody(box, test::SidesOfBox(box));
  QORPolyEdge* edge = body->GetEdge(5);
  body->DeleteEdge(edge);
  EXPECT_EQ(QORPolyBodyChecker::FullCheck(*body), S_FALSE);
  // The edge was the border of two faces, and either of them reports it.
  EXPECT_EQ(codes(*body), (std::vector<int>(2, QORPolyBodyChecker::BorderWithoutEdge)));
  EXPECT_EQ(QORPolyBodyBoundingEdgesChecker::Check(*body), S_FALSE);

  // An outcome is remembered only while nothing can change.
  bool needsCheck;
  // The body still lacks an edge, so no certificate can be given.
  EXPECT_EQ(QORPolyBodyGeoServicesHelper::UpdateOrPutCertificate(*body, true, 0.1), S_FALSE);
  body = test::MakeBody(box);
  EXPECT_EQ(QORPolyBodyGeoServicesHelper::UpdateOrPutCertificate(*body, true, 0.1), S_OK);
  // The outcome was stored for 0.1 and is found when asked with -1, whereas 0.2 asks for a new
  // check.
  EXPECT_EQ(QORPolyBodyGeoServicesHelper::IsGeoValid(*body, -1, needsCheck), S_OK);
  EXPECT_FALSE(needsCheck);
  QORPolyBodyGeoServicesHelper::IsGeoValid(*body, 0.2, needsCheck);
  EXPECT_TRUE(needsCheck);
  // One more face changes the body, and the stored outcome no longer counts.
  body->MakeFace(body->GetFace(1)->GetSurface());
  QORPolyBodyGeoServicesHelper::IsGeoValid(*body, -1, needsCheck);
  EXPECT_TRUE(needsCheck);

  // A line from corner to corner through the box.
  body = test::MakeBody(box);
  const auto diagonal = zul::SharedPtr<QORPolySurfaceVertexLine>::Attach(
      QORPolySurfaceVertexLine::New(body->GetFace(1)->GetSurface()));
  for (const int corner : {1, 7}) diagonal->AppendSurfaceVertex(corner);
  // The ends of the line are vertices of the mesh, but no triangle has a bar between them, and
  // that is what the check reports.
  body->MakeFaceEdge(body->GetFace(1), body->MakeVertex(), body->MakeVertex(), diagonal.get());
  EXPECT_EQ(QORPolyBodyChecker::FullCheck(*body), S_FALSE);
  EXPECT_EQ(codes(*body), (std::vector<int>{QORPolyBodyChecker::EdgeBesideTriangles}));
}

/// A box with each side on its own mesh: flat sides, or round corners when the limit is above a right angle.
TEST(Body, VertexNormals) {
  const test::Soup box = test::Box({-1, -1, -1}, {1, 1, 1});
  for (const double sharp : {-1.0, 1.0, 2.0}) {
    const auto body = test::MakeBody(box, test::SidesOfBox(box));
    ASSERT_EQ(QORPolyBodyNormalComputerImpl::ComputeVertexNormals(*body, sharp), S_OK);
    for (int side = 0; side < 6; ++side) {
      const QORIPolyMesh& mesh = *body->GetFace(side + 1)->GetMesh();
      for (const int vertex : QORIPolySurfaceVertexIterator(mesh)) {
        QORMathPoint p;
        QORMathVector normal, expected;
        mesh.GetVertexPosition(vertex, p);
        mesh.GetVertexNormalLayer()->Get(vertex, normal);
        // Sides are numbered by axis, the negative one first: side 3 has axis 1 and points towards
        // +y.
        expected[side / 2] = side % 2 ? 1 : -1;
        // The corner of three sides lies in the direction of the sum of their normals, so its own
        // position gives the rounded normal. A right angle is about 1.57, hence the limit between
        // 1.0 and 2.0.
        if (sharp > 1.6) expected = p.ToVector().Normalized();
        EXPECT_LT((normal - expected).Norm(), 1e-14);
      }
    }
  }
}

/// Random closed and open polylines, cut into segments that come in any order and direction, with copies.
TEST(Curves, SegmentsAreJoined) {
  test::Random random(6);
  for (int round = 0; round < test::Cases(200); ++round) {
    // Odd rounds move the ends of segments a little; in even rounds equal points have to be found
    // with a tolerance of 0.
    const double noise = round % 2 ? 1e-7 : 0;
    std::vector<std::pair<QORMathPoint, QORMathPoint>> segments;
    std::multiset<std::pair<bool, int>> expected, found;
    for (int curve = 0; curve < 6; ++curve) {
      const int count = test::UniformInt(random, 3, 9);
      const bool closed = test::UniformInt(random, 0, 1);
      std::vector<QORMathPoint> points;
      for (int i = 0; i < count; ++i)
        points.push_back({double(curve), double(i), test::Uniform(random, 0, 1)});
      expected.insert({closed, count});
      // A closed curve of 5 points has 5 segments, the last one back to the first point; an open
      // one has 4.
      for (int i = 0; i + !closed < count; ++i) segments.push_back({points[i], points[(i + 1) % count]});
    }
    // A segment that comes twice must not lengthen a curve or make it branch.
    segments.push_back(segments.front());
    std::shuffle(segments.begin(), segments.end(), random);
    // Two copies of a point are each moved by at most the noise and so are up to twice that apart;
    // the tolerance leaves room beyond this.
    QORPolyCurveFromBarsConcatenator concatenator(4 * noise);
    for (auto [p, q] : segments) {
      if (test::UniformInt(random, 0, 1)) std::swap(p, q);
      for (QORMathPoint* const point : {&p, &q}) point->x += test::Uniform(random, -noise, noise);
      concatenator.AddBar(p, q);
      // A bar without length has to be left out, or the numbers of vertices below would not fit.
      concatenator.AddBar(p, p);
    }
    for (const auto curves = concatenator.GetCurveFactory(); !curves->End(); ++*curves) {
      const QORIPolyCurve& curve = *curves->Get();
      found.insert({curve.IsClosed(), curve.GetNbVertices()});
      QORMathPoint before, here;
      for (const int vertex : QORPolyCurveVertexIterator(curve)) {
        curve.GetVertexPosition(vertex, here);
        if (vertex != curve.GetFirstVertex()) {
          EXPECT_NEAR(before.x, here.x, 4 * noise);
          const double step = std::abs(before.y - here.y);
          // Along an open curve y changes by 1 from point to point. A closed one also has the step
          // between its last and first point, which can be larger.
          EXPECT_TRUE(step == 1 || curve.IsClosed());
        }
        before = here;
      }
    }
    ASSERT_EQ(found, expected);
  }
}

/// The bars between the sides of a box, one of them marked as another wire.
TEST(Curves, BarsOfABoxMakeItsEdges) {
  const test::Soup box = test::Box({0, 0, 0}, {1, 1, 1});
  const auto mesh = test::MakeMesh(box);
  const std::vector<int> sides = test::SidesOfBox(box);
  QORPolySurfaceFacetSupportLayer faces;
  QORPolyBarsBarSupportLayer supports;
  QORPolyBars bars;
  int number, middle;
  // The split puts vertex 9 on an edge of the box, so that one of the twelve curves has to be
  // joined from two bars.
  mesh->SplitBar(1, 2, middle);
  for (int t = 1; t <= 12; ++t) faces.Set(t, sides[t - 1] + 1);
  // The split's new triangles are not in the list of sides. They lie in the plane of a side, so
  // the one axis in which their normal is not 0 tells the side, with the same numbers as above.
  for (int t = 13; t <= mesh->GetMaxTriangleIndex(); ++t) {
    QORMathPoint a, b, c;
    mesh->GetTrianglePoints(t, a, b, c);
    const QORMathVector normal = (b - a) ^ (c - a);
    for (int axis = 0; axis < 3; ++axis)
      if (normal[axis] != 0) faces.Set(t, 2 * axis + (normal[axis] > 0) + 1);
  }
  // The new vertex has the highest number, so all pairs are tried. Pairs without a bar fail in the
  // query, and bars between triangles of one side are left out.
  for (int a = 1; a <= middle; ++a)
    for (int b = a + 1; b <= middle; ++b) {
      int t1, t2;
      if (SUCCEEDED(mesh->GetTriangleNeighborsOfBar(a, b, t1, t2)) && faces.Get(t1) != faces.Get(t2))
        bars.AddBar(b, a, number);
    }
  std::vector<QORPolyCurvesFromBarsBuilder::Curve> curves;
  ASSERT_EQ(QORPolyCurvesFromBarsBuilder::Build(*mesh, faces, bars, supports, curves), S_OK);
  EXPECT_EQ(curves.size(), 12u);
  // One half of the split edge now has another support. It must no longer be joined with the other
  // half, which makes 13 curves out of 12.
  supports.Set(bars.FindBar(1, middle), 7);
  curves.clear();
  QORPolyCurvesFromBarsBuilder::Build(*mesh, faces, bars, supports, curves);
  EXPECT_EQ(curves.size(), 13u);
  EXPECT_EQ(std::count_if(curves.begin(), curves.end(), [](const auto& curve) { return curve.support == 7; }),
            1);
}

TEST(Body, WiresAndPoints) {
  const auto body = QORPolyBody::New();
  QORPolyVertex* const vertex = body->MakeVertex();
  EXPECT_EQ(QORPolyIsPointBody(*body), S_OK);
  const auto line = zul::SharedPtr<QORPolyLine>::Attach(QORPolyLine::New());
  for (const double x : {3.0, 4.0, 6.0}) line->AppendVertex({x, 0, 0});
  // Only the end of the line gets a vertex, so the edge counts once there.
  QORPolyEdge* const edge = body->MakeEdge(line.get(), nullptr, vertex);
  ASSERT_TRUE(edge);
  EXPECT_EQ(QORPolyIsWireBody(*body), S_OK);
  EXPECT_EQ(Poly::GetValence(vertex), 1);
  const QORMathTransformation up(QORMathVector(0, 0, 1));
  // The vertex has no position of its own and takes it from the end of its edge, here the last
  // point x = 6, moved up by 1.
  const auto copy = QORPolyBodyCopier().DoCopy(*body, &up);
  QORMathPoint position;
  EXPECT_EQ(Poly::GetPosition(copy->GetVertex(1), position), S_OK);
  EXPECT_EQ(position, QORMathPoint(6, 0, 1));
  QORMathBox box;
  EXPECT_EQ(QORPolyGetBoundingBox(*copy, nullptr, box), S_OK);
  EXPECT_EQ(box.GetLow(), QORMathPoint(3, 0, 1));

  // Cells of another body and missing geometry are refused.
  EXPECT_EQ(copy->MakeEdge(line.get(), vertex), nullptr);
  EXPECT_EQ(copy->MakeEdge(nullptr), nullptr);
  EXPECT_EQ(copy->MakeFace(nullptr), nullptr);
  EXPECT_EQ(copy->MakeFaceEdge(nullptr, nullptr, nullptr, line.get()), nullptr);
  EXPECT_EQ(QORPolyGetBoundingBox(*QORPolyBody::New(), nullptr, box), E_FAIL);

  // So is a map that lacks vertices of the border.
  const test::Soup soup = test::Box({0, 0, 0}, {1, 1, 1});
  const auto solid = test::MakeBody(soup, test::SidesOfBox(soup));
  const auto before = Describe(*solid);
  // The empty map names no vertex, so both calls have to refuse before they change anything; the
  // comparison at the end shows that the body stayed as it was.
  const QORRawCollint nothing;
  EXPECT_EQ(solid->ReplaceSurface(solid->GetFace(1), solid->GetFace(2)->GetSurface(), &nothing),
            E_INVALIDARG);
  EXPECT_EQ(solid->MoveFaceCells(solid->GetFace(1), solid->GetFace(2), &nothing), E_INVALIDARG);
  EXPECT_EQ(Describe(*solid), before);
}

}  // namespace
