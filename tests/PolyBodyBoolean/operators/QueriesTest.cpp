// Questions about an overlay that the operators ask rarely or never, against a search by position.

#include <filesystem>
#include <map>
#include <set>

#include "CutSolids.h"
#include "PolyOverlayBodyReport.h"
#include "PolyOverlayCellQueries.h"
#include "PolyOverlayCellWalks.h"
#include "PolyOverlayConformalQueries.h"
#include "PolyOverlayContactClusters.h"
#include "PolyOverlayContactQueries.h"
#include "PolyOverlayCoordinates.h"
#include "PolyOverlayEdgeOrbit.h"
#include "PolyOverlayElementLookups.h"
#include "PolyOverlayElementParameters.h"
#include "PolyOverlayElementQueries.h"
#include "PolyOverlayFaceTrees.h"
#include "PolyOverlayKeyQueries.h"
#include "PolyOverlayMateCorrespondence.h"
#include "PolyOverlayMeshRings.h"
#include "PolyOverlayOrderings.h"
#include "PolyOverlayOverlappingTriangles.h"
#include "PolyOverlayPermanentClusterManager.h"
#include "PolyOverlayPermanentClusters.h"
#include "PolyOverlaySearchTrees.h"
#include "PolyOverlayShapes.h"
#include "PolyOverlayTipClusters.h"
#include "PolyOverlayTipConversion.h"
#include "PolyOverlayTipFaceCellIterator.h"
#include "PolyOverlayTipPoints.h"
#include "PolyOverlayTolerantPoints.h"
#include "PolyOverlayTriangleBelowPoint.h"
#include "PolyOverlayTriangleContactIterators.h"
#include "PolyOverlayTriangleListTable.h"
#include "PolyOverlayTrianglePairOperators.h"
#include "PolyOverlayTrianglePairTable.h"
#include "PolyOverlayTrianglePointTable.h"
#include "PolyOverlayTriangleQueries.h"
#include "PolyOverlayTriangleState.h"
#include "PolyOverlayTriangleStateTable.h"
#include "PolyOverlayVoxels.h"
#include "PolyOverlayWindingState.h"
#include "QORBVHTree.h"
#include "QORPolyBodyQueries.h"
#include "QORPolyOverlayClusterManager.h"
#include "QORPolyOverlayExactConformity.h"
#include "QORPolyVertexEdgeIterator.h"
#include "QORPolyVertexFaceIterator.h"

namespace test {
namespace {

using namespace PolyOverlay;
using Place = std::array<double, 3>;

// The coordinates become an array because arrays have an order and an equality, so a place can
// serve as a key in sets and maps. No tolerance is applied: two elements share a place here when
// their coordinates are equal.
Place At(const QORMathPoint& p) { return {p.x, p.y, p.z}; }

// A set forgets the order of the corners, so two triangles that lie on each other but face
// opposite ways give the same key. That is how the tests below recognise the common triangles of
// the two cubes.
std::set<Place> CornersOf(const QORPolyBodyOverlay& overlay, const PolyOverlay::Triangle& key) {
  QORMathPoint p[3];
  GetTrianglePositions(overlay, key, p);
  return {At(p[0]), At(p[1]), At(p[2])};
}

/// Two cubes side by side with all their contacts. The diagonals of their common face cross, so each cube has
/// 14 triangles now.
struct Overlay : testing::Test {
  // The cubes reach from x = 0 to 2 and from x = 2 to 4, so they meet in the square at x = 2. The
  // crossing of its diagonals at (2, 1, 1) replaces two triangles of each cube by four: 12 - 2 + 4
  // = 14.
  Overlay() : overlay(MakeOverlay({MakeSided(0), MakeSided(2)})) {
    // Elements of both operands are made in full beforehand, so the loops over tips and bars also
    // meet those far from the contact.
    for (const QORPolyOverlayOperand* operand : overlay->GetOperands()) AddAllElements(*operand);
    // This has to be an EXPECT: the ASSERT macros return from the function, which a constructor
    // does not allow.
    EXPECT_EQ(QORPolyOverlayExactConformity(*overlay, nullptr).Run(), S_OK);
    // The keys are collected after the run, since making the bodies conformal splits the triangles
    // of the common face.
    for (const PolyOverlay::Triangle& key : OverlayFaceIterator(*overlay)) triangles.push_back(key);
  }
  // It is static so that a test without this fixture can build the same cube, as the one with two
  // cubes in a single place does.
  static zul::SharedPtr<QORPolyBody> MakeSided(double x) {
    const Soup box = Box({x, 0, 0}, {x + 2, 2, 2});
    return MakeBody(box, SidesOfBox(box), true);
  }
  QORPolyOverlayFace* FaceOf(const PolyOverlay::Triangle& key) const { return overlay->GetFace(key.cellId); }

  OverlayPtr overlay;
  std::vector<PolyOverlay::Triangle> triangles;
};

// Elements are grouped by their coordinates alone, and each group is then expected to have a
// single representative. This checks the representatives without using the links by which the
// overlay finds them.
TEST_F(Overlay, PointsAndSegmentsOfOnePlaceHaveOneRepresentative) {
  std::set<std::pair<unsigned, unsigned>> joined;
  std::map<std::set<Place>, std::set<QORPolyOverlaySegment*>> segments;
  std::map<Place, std::set<QORPolyOverlayPoint*>> points;
  for (QORPolyOverlaySegment* const segment : overlay->Segments()) {
    // Both orders go in, because the question about neighbours is asked below for p and q as well
    // as for q and p.
    joined.insert({segment->begin->id, segment->end->id});
    joined.insert({segment->end->id, segment->begin->id});
    // The key is a set of two places, so segments that run in opposite directions between the same
    // ends fall into one entry.
    segments[{At(segment->begin->GetPosition()), At(segment->end->GetPosition())}].insert(
        GetConformalSegment(segment));
  }
  for (QORPolyOverlayPoint* const p : overlay->Points()) {
    points[At(p->GetPosition())].insert(GetRepresentativePoint(p));
    for (QORPolyOverlayPoint* const q : overlay->Points())
      EXPECT_EQ(AreNeighbourPoints(p, q), joined.contains({p->id, q->id}));
  }
  // The corners of the common face and its middle; its sides and the four halves of the diagonals.
  EXPECT_EQ(points.size(), 5u);
  // Four sides of the square and four half diagonals make 8, however many segments lie on each of
  // them.
  EXPECT_EQ(segments.size(), 8u);
  for (const auto& [place, representatives] : points) EXPECT_EQ(representatives.size(), 1u);
  for (const auto& [places, representatives] : segments) EXPECT_EQ(representatives.size(), 1u);

  for (QORPolyOverlayTip* const tip : overlay->Tips()) {
    // Tips at x = 0 and x = 4 have no contact, so there is nothing to compare them with.
    if (!points.contains(At(tip->position))) continue;
    const auto endsHere = [&](const auto& entry) { return entry.first.contains(At(tip->position)); };
    // At a corner of the square two sides and one half diagonal end, which makes 3; in the middle
    // the four half diagonals end. Several segments in one place must count once.
    EXPECT_EQ(ConformalSegmentIterator(tip).size(), std::ranges::count_if(segments, endsHere));
  }
  for (QORPolyOverlayBar* const bar : overlay->Bars()) {
    const auto found = segments.find({At(bar->end[0]), At(bar->end[1])});
    // Most bars lie away from the common face. The key ignores direction, so a bar is found
    // whichever way it runs.
    if (found == segments.end()) continue;
    QORPolyOverlaySegment* segment = nullptr;
    QORPolyOverlayPoint *begin = nullptr, *end = nullptr;
    GetConformalSegmentOfBar(bar->cell, bar->vertex[0], bar->vertex[1], segment, begin, end);
    ASSERT_TRUE(segment && begin && end);
    EXPECT_TRUE(found->second.contains(segment));
    // The point returned as the begin belongs to the begin of the segment, which need not be the
    // first end of the bar. It is therefore looked up at the place of the segment's begin.
    EXPECT_TRUE(points.at(At(segment->begin->GetPosition())).contains(begin));
  }
}

// The lists that contacts keep of each other are compared with a full search, and the directions
// and mates of the sides with plain geometry.
TEST_F(Overlay, SidesOfContactsKnowTheirMates) {
  int nbPatches = 0;
  for (QORPolyOverlaySegment* const segment : overlay->Segments()) {
    int bounded = 0, expected = 0;
    // A patch has several segments in its border and so is a member of several lists. The next
    // patch therefore depends on the segment whose list is being walked.
    for (auto* patch = segment->firstPatch; patch; patch = patch->GetNextPatch(segment)) ++bounded;
    for (const QORPolyOverlayPatch* const patch : overlay->Patches())
      expected += std::ranges::count(patch->border, segment);
    EXPECT_EQ(bounded, expected);
    nbPatches += expected;
    // The questions about mates are asked only of permanent segments that have two sides.
    if (segment->IsSingleSided() || !segment->IsPermanent()) continue;
    for (QORPolyCosegment& side : segment->side) {
      if (!side.support->IsBar()) continue;
      const QORMathVector way = side.GetEndCopoint()->GetPosition() - side.GetBeginCopoint()->GetPosition();
      const QORPolyOverlayBar& bar = *side.support->AsBar();
      // The sign of the scalar product tells whether the side runs along its bar or against it.
      // Since both have the same line, the product is not zero.
      EXPECT_EQ(CompareCosegmentAlongBar(&side), way * (bar.end[1] - bar.end[0]) > 0 ? 1 : -1);
      const QORPolyOverlayTip* const mate = GetMateTipAcrossSegment(*overlay, &side, side.GetBeginCopoint());
      ASSERT_TRUE(mate);
      EXPECT_EQ(mate->position, side.GetBeginCopoint()->GetPosition());
    }
  }
  // Four patches with three border segments each make 12. Counted by place it is the same: the
  // four outer sides bound one patch each and the four half diagonals two each, 4 + 8.
  EXPECT_EQ(nbPatches, 4 * 3);

  for (const QORPolyOverlayTip* const tip : overlay->Tips()) {
    int place = 0;
    // Positions in the list start at 1, not 0, so the counter is raised before it is compared.
    for (const QORPolyCopoint* const side : tip->Points())
      EXPECT_EQ(GetPositionInList(tip->points, side), ++place);
    // Asking for null runs through the whole list and gives its length. Another test below uses
    // this to count the points of an element.
    EXPECT_EQ(GetPositionInList(tip->points, nullptr), place);
  }
  const double p[3] = {0.5, 0.25, 0.25}, q[3] = {0.25, 0.5, 0.25};
  // A tip is a single place, so different coordinates on it still compare as equal. On a bar p
  // comes before q, and with the arguments exchanged the answer on a triangle is 1.
  EXPECT_EQ(CompareCoordinatesOnElement(*overlay->Tips().begin(), p, q), 0);
  EXPECT_EQ(CompareCoordinatesOnElement(*overlay->Bars().begin(), p, q), -1);
  EXPECT_EQ(CompareCoordinatesOnElement(*overlay->Triangles().begin(), q, p), 1);
}

// Each answer about a triangle is compared with a search through all 28 triangles that looks at
// corner places only.
TEST_F(Overlay, TrianglesAreFoundAroundTheirCornersAndSides) {
  std::map<std::set<Place>, int> nbReferences;
  for (const PolyOverlay::Triangle& key : triangles) {
    QORPolyOverlayFace* const face = FaceOf(key);
    const std::set<Place> corners = CornersOf(*overlay, key);
    // The triangles of both cubes that share a place add to one count. It must end at 1, so
    // exactly one of them is its own reference.
    nbReferences[corners] += IsTriangleOwnReference(face, key.triangle);

    const QORPolyOverlayTriangle* const triangle = face->GetOrAddTriangle(key.triangle);
    PolyOverlay::Bar bars[3];
    ASSERT_EQ(GetTriangleBarHandles(*overlay, key, bars), S_OK);
    for (int i = 0; i < 3; ++i) {
      const int next = (i + 1) % 3, last = (i + 2) % 3;
      QORMathPoint from, to;
      GetBarPositions(*overlay, bars[i], from, to);
      // Bar i starts at corner i and ends at the next one, in the order of the triangle, whatever
      // the direction of the stored bar is.
      EXPECT_TRUE(from == triangle->corner[i] && to == triangle->corner[next]);
      EXPECT_EQ(GetBarSquareLength(*overlay, bars[i]), from.SquareDistanceTo(to));

      QORPolyOverlayTip *a = nullptr, *b = nullptr;
      // The two tips come in the order of the triangle: a at the corner after i, b at the one
      // after that. The lookup along the bar from a to b needs this order.
      ASSERT_EQ(GetOtherTriangleTips(triangle, GetOrCreateTriangleTip(triangle, i), a, b), S_OK);
      EXPECT_TRUE(a->position == triangle->corner[next] && b->position == triangle->corner[last]);
      QORPolyOverlayTriangle* along = nullptr;
      ASSERT_EQ(GetTriangleAlongBar(a, b, along), S_OK);
      const int at =
          static_cast<int>(std::find(along->corner, along->corner + 3, a->position) - along->corner);
      // The triangle found is one in which b follows a. The modulo covers the case in which a is
      // its last corner and b its first.
      EXPECT_EQ(along->corner[(at + 1) % 3], b->position);

      double u = 0.2, w = 0.6;  // of the two corners, beside 0.2 of the opposite one
      // The weights are both input and output. Without the 0.2 of the opposite corner, 0.2 and 0.6
      // are scaled to 0.25 and 0.75. They are returned in the direction of the bar, so they come
      // out exchanged if it runs from b to a.
      const QORPolyOverlayBar* const opposite = GetOppositeBarAndParameters(triangle, i, u, w);
      ASSERT_TRUE(opposite);
      const QORMathPoint onBar = opposite->end[0] + (opposite->end[1] - opposite->end[0]) * w;
      // Seen from a the place is always at three quarters of the way to b, whichever end the bar
      // starts at.
      EXPECT_NEAR(onBar.DistanceTo(a->position + (b->position - a->position) * 0.75), 0, 1e-12);
      EXPECT_NEAR(u + w, 1, 1e-15);
      std::vector<BarParameters> places;
      ASSERT_EQ(
          CollectTipParametersOnBar(a, face->GetBar(triangle->vertex[next], triangle->vertex[last]), places),
          S_OK);
      // The second parameter is the weight of the bar's second end. As the tip a is an end of the
      // bar, it is 0 or 1 and the position is met exactly.
      EXPECT_EQ(opposite->end[0] + (opposite->end[1] - opposite->end[0]) * places[0][1], a->position);
    }

    // The neighbours within the face, and all that have a side in common.
    std::vector<PolyOverlay::Triangle> around, besides;
    GetTriangleKeysAroundVertex(face, triangle->vertex[0], around);
    QORRawCollint scratch;
    int expected = 0, onBar = 0, beside = 0;
    for (const PolyOverlay::Triangle& other : triangles) {
      const std::set<Place> ofOther = CornersOf(*overlay, other);
      std::vector<Place> common;
      // The intersection needs sorted input, which sets provide by iterating in order.
      std::ranges::set_intersection(corners, ofOther, std::back_inserter(common));
      const bool hasFirst = ofOther.contains(At(triangle->corner[0]));
      // The triangle itself has the corner too and is counted, as it is in the list around the
      // vertex.
      expected += other.cellId == key.cellId && hasFirst;
      onBar += other.cellId == key.cellId && hasFirst && ofOther.contains(At(triangle->corner[1]));
      // Two common corners mean a common side. The triangle itself has three in common and drops
      // out, while neighbours in other faces of the same cube count.
      beside += FaceOf(other)->operand == face->operand && common.size() == 2;
    }
    EXPECT_EQ(static_cast<int>(around.size()), expected);
    EXPECT_EQ(CountTrianglesOnBar(face, triangle->vertex[0], triangle->vertex[1], scratch), onBar);
    EXPECT_EQ(static_cast<int>(AdjacentTriangleList(triangle).size()), beside);
  }
  // The four triangles of the common face occur once in each cube but have one place, so 28
  // triangles give 24 entries.
  EXPECT_EQ(nbReferences.size(), 2 * 14u - 4);
  for (const auto& [corners, count] : nbReferences) EXPECT_EQ(count, 1);

  for (QORPolyOverlayTip* const tip : overlay->Tips()) {
    std::vector<QORPolyOverlayTriangle*> found;
    // The search crosses the contacts: for a tip at x = 2 the triangles of the other cube that
    // have a corner there are expected as well.
    ASSERT_EQ(CollectTrianglesAroundTip(tip, {}, found), S_OK);
    std::set<std::set<Place>> places, expected;
    for (const QORPolyOverlayTriangle* const triangle : found)
      places.insert(CornersOf(*overlay, PolyOverlay::Triangle(triangle)));
    for (const auto& entry : nbReferences)
      if (entry.first.contains(At(tip->position))) expected.insert(entry.first);
    EXPECT_EQ(places, expected);
  }
}

// Edges and faces answer from their own data, and the curve and the mesh of the body confirm it.
TEST_F(Overlay, CellsAnswerForTheirVerticesAndBars) {
  for (QORPolyOverlayOperand* const operand : overlay->GetOperands()) {
    for (QORPolyOverlayEdge* const edge : operand->edges) {
      const int first = edge->curve->GetFirstVertex(), last = edge->curve->GetLastVertex();
      EXPECT_EQ(edge->GetNextVertexFromFaces(first), edge->curve->GetNextVertex(first));
      int expected = 0;
      // The casts give the three pointers one type, without which no list could be deduced from
      // them. The points on both end tips and on the bar between them are summed.
      for (const QORPolyOverlayElement* element :
           {static_cast<QORPolyOverlayElement*>(edge->GetTip(first)),
            static_cast<QORPolyOverlayElement*>(edge->GetBar(first, last)),
            static_cast<QORPolyOverlayElement*>(edge->GetTip(last))})
        expected += GetPositionInList(element->points, nullptr);
      EXPECT_EQ(CountCopointsAlongEdge(edge, first, last), expected);
      int a = 0, b = 0;
      // Although the bar also lies in two faces, the answer is the edge, the smallest cell that
      // holds it.
      EXPECT_EQ(GetBodyCellOfBar(edge, first, last, a, b), edge->cell);
    }
    for (QORPolyOverlayFace* const face : operand->faces) {
      const TrianglePointTable& normals = *face->ComputeTriangleNormals();
      for (const int triangle : QORIPolyMeshTriangleIterator(*face->mesh)) {
        QORMathPoint a, b, c;
        QORMathVector normal;
        face->mesh->GetTrianglePoints(triangle, a, b, c);
        normals.GetTrianglePoint(triangle, normal);
        // The normal is the cross product of two sides, divided by its length. Sides (2, 0, 0) and
        // (0, 2, 0) give (0, 0, 4) and then (0, 0, 1); with the corners in the other order it
        // would point down.
        EXPECT_EQ(normal, ((b - a) ^ (c - a)) * (1 / ((b - a) ^ (c - a)).Norm()));
      }
    }
  }
}

// Walks from edge to face, vertex to edge and vertex to face are checked against the numbers of a
// cube and against the iterators of the body. The callbacks return S_OK to let a walk go on.
TEST_F(Overlay, CellsLeadToTheirNeighbours) {
  int nbEdges = 0;
  ForEachEdgeAll(*overlay, [&](QORPolyOverlayEdge* edge) {
    ++nbEdges;
    int nbFaces = 0;
    ForEachEdgeFace(edge, {}, [&](QORPolyOverlayFace* face) {
      ++nbFaces;
      // The face has its cell already, so the function must return that one and not make a second.
      EXPECT_EQ(GetOrCreateFaceCell(edge->operand, face->GetPolyFace()), face);
      // The order between two different cells has to be strict: exactly one of the two questions
      // is answered with yes.
      EXPECT_NE(CellLess(face, edge), CellLess(edge, face));
      const QORIPolySurfaceVertexLine* const line = face->GetEdgeLineOfEdgeCell(edge);
      EXPECT_TRUE(line && edge->IsEditable());
      return S_OK;
    });
    EXPECT_EQ(nbFaces, 2);
    return S_OK;
  });
  EXPECT_EQ(nbEdges, 2 * 12);

  for (const QORPolyOverlayOperand* const operand : overlay->GetOperands())
    for (QORPolyOverlayVertex* const vertex : operand->vertices) {
      std::set<QORPolyOverlayEdge*> edges;
      ForEachVertexEdgeCell(vertex, {}, [&](QORPolyOverlayEdge* edge) {
        edges.insert(edge);
        return S_OK;
      });
      EXPECT_EQ(edges.size(), 3u);
      for (QORPolyVertexEdgeIterator walk(vertex->GetPolyVertex()); !walk.End(); ++walk) {
        const QORPolyOverlayEdge* const edge = operand->FindEdge(walk.GetEdge());
        // A vertex of the body has a separate number on each curve that ends in it. The walk knows
        // which end it came from, and the position proves that the right number was taken.
        const int onCurve = GetCurveVertexOfWalkPoint(vertex, walk);
        QORMathPoint position;
        edge->GetVertexPosition(onCurve, position);
        EXPECT_EQ(position, vertex->position);
        int number = -1;
        // Asked on an edge, the function still leads to the vertex cell, since that is the
        // smallest cell at this place. Inside a vertex cell the number is 0.
        EXPECT_EQ(GetBodyCellOfVertex(edge, onCurve, number), vertex->cell);
        EXPECT_EQ(number, 0);
      }

      // For each face at the vertex this keeps the number that the vertex has in the mesh of that
      // face. Two other ways to get the number are compared with it.
      std::map<const QORPolyOverlayFace*, int> inFaces;
      for (QORPolyVertexFaceIterator walk(vertex->GetPolyVertex()); !walk.End(); ++walk)
        inFaces[operand->FindFace(walk.GetFace())] = GetFaceVertexOfWalkPoint(walk);
      EXPECT_EQ(inFaces.size(), 3u);
      for (TipFaceCellIterator walk(vertex->tip); !walk.IsDone(); walk.Next())
        EXPECT_EQ(inFaces.at(walk.GetFaceCell()), walk.GetVertexIndex());
      for (const QORPolyOverlayFace* const face : operand->faces) {
        const QORPolySurfaceVertex* const point = face->GetFacePointAtPolyVertex(vertex->GetPolyVertex());
        // A face that does not touch the vertex must give null, so the three remaining faces of
        // the cube are asked too.
        ASSERT_EQ(point != nullptr, inFaces.contains(face));
        if (point) {
          EXPECT_EQ(point->GetSurfaceVertex(), inFaces.at(face));
        }
      }
    }
}

// Links between tips, points and triangles are followed in both directions and compared with
// searches over all of them.
TEST_F(Overlay, TipsAndContactsNameEachOther) {
  std::set<std::set<Place>> sides;  // of the triangles
  for (const PolyOverlay::Triangle& key : triangles) {
    QORPolyOverlayTriangle* const triangle = FaceOf(key)->GetOrAddTriangle(key.triangle);
    EXPECT_EQ(GetExplicitTriangle(triangle), triangle);
    for (int i = 0; i < 3; ++i) sides.insert({At(triangle->corner[i]), At(triangle->corner[(i + 1) % 3])});
    const std::set<Place> corners = CornersOf(*overlay, key);
    // Of the tips joined in one place only the smallest one counts as the corner. The test goes by
    // place, so that tip may belong to the other cube.
    for (QORPolyOverlayTip* const tip : overlay->Tips())
      EXPECT_EQ(IsTriangleCornerTip(tip, triangle),
                GetMinTip(tip) == tip && corners.contains(At(tip->position)));
  }

  const std::vector<QORPolyOverlayPoint*> points = overlay->Points().ToVector();
  for (QORPolyOverlayTip* const tip : overlay->Tips()) {
    std::vector<QORPolyOverlayPoint*> listed;
    // The result is compared as a set, so neither its order nor a repeated point matters.
    CollectFirstLinkValues(tip, listed);
    std::set<QORPolyOverlayPoint*> expected;
    for (QORPolyOverlayPoint* const point : points)
      for (const QORPolyCopoint& side : point->side)
        if (side.support == tip) expected.insert(point);
    EXPECT_EQ(std::set(listed.begin(), listed.end()), expected);
    for (QORPolyOverlayTip* const other : overlay->Tips()) {
      // A tip must not be compared with itself: it supports a side of each of its own points, so
      // the search below would find a contact that does not exist.
      if (other == tip) continue;
      // The side returned lies on the first tip and its mate on the second. Null means that no
      // single point joins the two, even if they are connected through a third tip.
      const QORPolyCopoint* const side = GetTipContactSide(tip, other);
      EXPECT_EQ(side != nullptr, std::ranges::any_of(expected, [&](const QORPolyOverlayPoint* point) {
                  return point->side[0].support == other || point->side[1].support == other;
                }));
      if (side) {
        EXPECT_TRUE(side->support == tip && side->GetMate()->support == other);
      }
    }
  }
  for (const QORPolyOverlayPoint* const p : points) {
    const QORPolyOverlayTip* const tip = GetTipOfSide(&p->side[0]);
    ASSERT_TRUE(tip);
    for (QORPolyOverlayFace* const face : tip->GetOperand()->faces) {
      QORMathPoint position;
      // The number 0 means that the face does not contain the tip. Then the cell of the tip must
      // not be part of the face either.
      const int vertex = GetCopointVertexInFace(&p->side[0], face);
      if (vertex) face->mesh->GetVertexPosition(vertex, position);
      EXPECT_TRUE(vertex ? position == tip->position : !IsSubCellOf(tip->cell, face));
    }
    for (const QORPolyOverlayPoint* const q : points) {
      const QORPolyOverlayTip* const other = GetTipOfSide(&q->side[0]);
      // Only the tips on the first sides of the points matter. They are joined if they are
      // different tips of one operand and a triangle side runs between their places.
      EXPECT_EQ(ArePointTipsJoined(p, q), tip->GetOperand() == other->GetOperand() && tip != other &&
                                              sides.contains({At(tip->position), At(other->position)}));
    }
  }

  for (const QORPolyOverlaySegment* const a : overlay->Segments())
    for (const QORPolyOverlaySegment* const b : overlay->Segments()) {
      // Exchanging the arguments must turn the sign, and only a segment compared with itself may
      // give 0. A sort by this function would otherwise depend on the order of its input.
      EXPECT_EQ(CompareContacts(a, b), -CompareContacts(b, a));
      EXPECT_EQ(CompareContacts(a, b) == 0, a == b);
    }
}

// Conformity made only the contacts of the common face. Here others are requested by hand, then a
// point and a set of keys are derived from the new patch.
TEST_F(Overlay, ContactsBetweenOtherElementsAreMadeOnRequest) {
  // On top of the first cube, and a wall of the second one.
  std::vector<PolyOverlay::Triangle> tops, walls;
  for (const PolyOverlay::Triangle& key : triangles) {
    QORMathPoint p[3];
    GetTrianglePositions(*overlay, key, p);
    if (p[0].z == 2 && p[1].z == 2 && p[2].z == 2) tops.push_back(key);
    if (p[0].x == 4 && p[1].x == 4 && p[2].x == 4) walls.push_back(key);
  }
  // Two triangles on top of each cube make 4, and the wall at x = 4 belongs to the second cube
  // alone.
  ASSERT_TRUE(tops.size() == 4 && walls.size() == 2);
  const unsigned nbPatches = overlay->GetNbPatches();
  QORPolyOverlayPatch* patch = nullptr;
  // The top and the wall are perpendicular, so no patch can join them. The refused request must
  // leave the number of patches as it was.
  EXPECT_EQ(overlay->AddPatchBetweenTriangles(FaceOf(tops[0]), tops[0].triangle, FaceOf(walls[0]),
                                              walls[0].triangle, {}, patch),
            E_FAIL);
  EXPECT_EQ(overlay->GetNbPatches(), nbPatches);
  ASSERT_EQ(overlay->AddPatchBetweenTriangles(FaceOf(tops[0]), tops[0].triangle, FaceOf(tops[3]),
                                              tops[3].triangle, {}, patch),
            S_OK);
  // Both tops face upwards, so the patch is not marked as opposite. It becomes permanent only when
  // it is told to.
  EXPECT_FALSE(patch->flags & QORPolyOverlayPatch::Opposite || HasPermanentFlag(patch));
  patch->SetPermanent();
  EXPECT_TRUE(HasPermanentFlag(patch));
  double nearest = 100;  // from the top of the first cube to the far wall of the second
  for (const PolyOverlay::Triangle& top : tops)
    for (const PolyOverlay::Triangle& wall : walls)
      if (FaceOf(top)->operand->index == 0)
        nearest =
            std::min(nearest, GetTrianglesSquareDistance(FaceOf(top)->GetOrAddTriangle(top.triangle),
                                                         FaceOf(wall)->GetOrAddTriangle(wall.triangle)));
  // The distance is squared: from the edge at x = 2 to the wall at x = 4 it is 2, which gives 4.
  EXPECT_EQ(nearest, 4);

  // A point between two tips that remembers where two other elements met.
  QORPolyOverlayPoint source, *point = nullptr;
  const double middle[3] = {0.5, 0.25, 0.25};
  for (const int i : {0, 1}) source.side[i].SetSupportAndCoordinates(patch->GetSupport(i), middle, true);
  QORPolyOverlayTip *const a = GetTip(patch->GetSupport(0), 0), *const b = GetTip(patch->GetSupport(1), 1);
  // The new point is supported by two corner tips, but its sides keep the positions of the source
  // inside the triangles. With the weights 0.5, 0.25 and 0.25 these are not corners.
  ASSERT_EQ(AddTipTipPoint(*overlay, source, a, b, point), S_OK);
  EXPECT_TRUE(point->GetSupport(0) == a && point->GetSupport(1) == b);
  for (const int i : {0, 1}) EXPECT_EQ(point->side[i].GetPosition(), source.side[i].GetPosition());

  KeySet<PolyOverlay::Triangle> keys;
  // The steps build on each other: nothing is found in the empty set, the first insertion adds the
  // key, then it is found, and a second insertion reports S_FALSE because nothing changed.
  for (const auto& [mode, expected] :
       {std::pair(FindKeys, S_FALSE), {InsertKeys, S_OK}, {FindKeys, S_OK}, {InsertKeys, S_FALSE}})
    EXPECT_EQ(MarkFaceTrianglesOfElement(&patch->side[0], keys, mode), expected);
  EXPECT_TRUE(keys.Size() == 1 && keys[0] == tops[0]);
  EXPECT_EQ(MarkFaceTrianglesOfElement(&patch->side[0], keys, RemoveKeys), S_OK);
  EXPECT_TRUE(keys.IsEmpty());
}

// An untouched face keeps one number per operand for all its triangles, whereas a cut face keeps
// them per triangle. Both must refuse a set that is too short or contradicts the stored one.
TEST_F(Overlay, NumbersOfAFaceAreSetTogetherOrNotAtAll) {
  QORPolyOverlayFace& whole = **std::ranges::find_if(overlay->GetOperand(0)->faces,
                                                     [](const auto* face) { return face->IsUntouched(); });
  const int tooFew[1] = {3}, wns[2] = {3, 4}, others[2] = {3, 5};
  EXPECT_EQ(whole.SetAllBackWN(tooFew), E_FAIL);
  // Setting the numbers 3 and 4 again is no error but returns S_FALSE. The pair 3 and 5 agrees in
  // the first number only and is refused as a whole, so 3 and 4 remain.
  EXPECT_EQ(whole.SetAllBackWN(wns), S_OK);
  EXPECT_EQ(whole.SetAllBackWN(wns), S_FALSE);
  EXPECT_EQ(whole.SetAllBackWN(others), E_FAIL);
  EXPECT_TRUE(whole.side[0].back == 3 && whole.side[1].back == 4);
  whole.back = 7;
  whole.ResetVolumes();
  EXPECT_EQ(whole.back, 0u);

  QORPolyOverlayFace& cut = **std::ranges::find_if(overlay->GetOperand(0)->faces,
                                                   [](const auto* face) { return !face->IsUntouched(); });
  const int triangle = *QORIPolyMeshTriangleIterator(*cut.mesh).begin();
  TriangleStateTable& states = *cut.GetTriangleStateTable();
  EXPECT_EQ(states.SetAllSecondWN(triangle, tooFew), E_FAIL);
  EXPECT_EQ(states.SetAllSecondWN(triangle, wns), S_OK);
  EXPECT_EQ(states.SetAllSecondWN(triangle, others), E_FAIL);
  EXPECT_TRUE(states.GetSecondWN(triangle, 0) == 3 && states.GetSecondWN(triangle, 1) == 4);
  cut.CreateVolumePairTable()->SetFirst(triangle, 5);
  cut.volumePairs->SetSecond(triangle, 6);
  // The stored pair 5 and 6 does not change; a negative orientation only exchanges it when it is
  // read. The order of the signs matters, since the steps after the loop need the triangle turned
  // over.
  for (const int sign : {1, -1}) {
    SetTriangleOrientation(&cut, triangle, sign);
    unsigned first = 0, second = 0;
    GetTriangleOrientedSideVolumes(&cut, triangle, first, second);
    EXPECT_TRUE(first == (sign > 0 ? 5u : 6u) && second == (sign > 0 ? 6u : 5u));
  }
  cut.ResetVolumes();
  // For a face with numbers per triangle the reset removes the whole table instead of writing
  // zeros to it.
  EXPECT_FALSE(cut.volumePairs);

  // The triangle is turned over by now.
  int jumps[2] = {};
  // The number 5 is given for operand 1 as seen from the oriented side. As the triangle is turned
  // over, it is stored as -5, which the plain query then returns.
  ASSERT_EQ(SetTriangleOrientedFirstWN(&cut, triangle, 5, 1), S_OK);
  EXPECT_EQ(GetFirstWNPair(&cut, triangle, jumps), S_OK);
  EXPECT_TRUE(jumps[0] == 1 && jumps[1] == -5);
  for (QORPolyOverlayFace* const face : {&whole, &cut}) face->ResetAllWN();
  for (const int operand : {0, 1})
    EXPECT_FALSE(whole.side[operand].fixed || states.GetSideFlag(triangle, operand));
  states.SetSided(triangle, true);
  EXPECT_TRUE(states.IsKept(triangle));
  states.ClearSided(triangle);
  EXPECT_TRUE(states.GetSideCount(triangle) == 0 && !states.IsKept(triangle));
  cut.SetTriangleBarMark(triangle, 2);
  cut.ClearTriangleBarMarks(triangle);
  EXPECT_FALSE(cut.TestTriangleBarMark(triangle, 2));

  FiliationList filiation;
  // An entry is found by its face, so the second call replaces -1 and 1 by -2 and 2. The other
  // face gets an entry of its own behind it.
  for (const int count : {1, 2}) TriangleListTable::SetEntry(filiation, &cut, -count, count);
  TriangleListTable::SetEntry(filiation, &whole, 1, -1);
  EXPECT_EQ(filiation, (FiliationList{{&cut, -2, 2}, {&whole, 1, -1}}));
}

// The tips at the crossing of the diagonals lie within faces, those at (2, 2, 2) on vertices, so
// the two groups show how the kind of cell influences the position of a cluster.
TEST_F(Overlay, SizesAndMeansOfElements) {
  std::vector<QORPolyOverlayTip*> inFaces, mixed;
  for (QORPolyOverlayTip* const tip : overlay->Tips()) {
    if (tip->cell->GetDimension() == 2) inFaces.push_back(tip);
    if (tip->cell->GetDimension() == 2 || tip->position == QORMathPoint(2, 2, 2)) mixed.push_back(tip);
  }
  EXPECT_EQ(GetTipClusterPosition({}), QORMathPoint());
  EXPECT_EQ(GetTipClusterPosition(inFaces), QORMathPoint(2, 1, 1));
  // A mean would lie between the two places. The tips on vertices decide alone, because a vertex
  // of a body is more binding than a place in a face.
  EXPECT_EQ(GetTipClusterPosition(mixed), QORMathPoint(2, 2, 2));

  QORMathBox box;
  const QORPolyOverlayBar* const bar = *overlay->Bars().begin();
  int vertices[2];
  QORMathPoint ends[2];
  EXPECT_EQ(AddBarToBox(*overlay, PolyOverlay::Bar(bar), box, vertices, ends), S_OK);
  EXPECT_TRUE(ends[0] == bar->end[0] && ends[1] == bar->end[1] && vertices[0] == bar->vertex[0]);
  const double tolerance = overlay->GetOptions().GetOverlayingTolerance();
  // The box is larger than the bar by the tolerance on both sides of each axis, so its diagonal
  // grows by twice the tolerance in x, y and z.
  EXPECT_NEAR(box.GetDiagonal().Norm(),
              (QORMathBox(ends[0], ends[1]).GetDiagonal() + QORMathVector(2, 2, 2) * tolerance).Norm(),
              1e-12);
  EXPECT_EQ(AddBarToBox(*overlay, {}, box), E_FAIL);
}

// Two cubes in the same place give two triangles at each place of the top, of which the search has
// to return the one that is not absorbed.
TEST(TriangleBelow, TheOneThatHasAbsorbedATriangleStandsForIt) {
  const OverlayPtr overlay = MakeOverlay({Overlay::MakeSided(0), Overlay::MakeSided(0)});
  ASSERT_EQ(QORPolyOverlayExactConformity(*overlay, nullptr).Run(), S_OK);
  // Success is tested as not negative, since S_FALSE is also a success code.
  ASSERT_GE(Poly::Overlay::ProcessOverlappingTriangles(*overlay, /*removePatches=*/false), 0);
  ASSERT_EQ(BuildTriangleKDTree(*overlay, 0), S_OK);
  const auto isAbsorbed = [&](const PolyOverlay::Triangle& key) {
    return IsTriangleKeptNotForced(overlay->GetFace(key.cellId), key.triangle);
  };
  PolyOverlay::Triangle found;
  // The point is above both cubes at z = 5. The search may meet an absorbed triangle first and
  // uses the predicate to recognise it.
  ASSERT_EQ(FindTriangleBelowPoint(*GetTriangleKDTree(*overlay), {0.7, 1.2, 5}, found, isAbsorbed), S_OK);
  EXPECT_FALSE(isAbsorbed(found));
  // The bottom at z = 0 is below the point as well, but the top at z = 2 is nearer.
  for (const Place& corner : CornersOf(*overlay, found)) EXPECT_EQ(corner[2], 2);
}

TEST_F(Overlay, PermanentClustersMapCornersOnCorners) {
  const auto tipClusters = std::make_shared<QORPolyOverlayClusterManager>(*overlay, true);
  const Poly::Overlay::PermanentClusterManager clusters(*overlay, &tipClusters);
  int nbMapped = 0, mapping[3];
  for (const QORPolyOverlayPatch* const patch : overlay->Patches()) {
    QORPolyOverlayTriangle *const a = patch->GetSupport(0)->AsTriangle(), *const b = patch->GetSupport(1)
                                                                                         ->AsTriangle();
    ASSERT_EQ(clusters.GetMapping(a, b, mapping), S_OK);
    // Entry i of the mapping is the corner of a that lies on corner i of b. The two triangles face
    // each other, so their corners run in opposite directions and the mapping cannot be a mere
    // rotation.
    for (int i = 0; i < 3; ++i) EXPECT_EQ(b->corner[i], a->corner[mapping[i]]);
    ++nbMapped;
    FiliationList ofA, ofB;
    ASSERT_EQ(GetTriangleFiliation(*overlay, PolyOverlay::Triangle(a), ofA), S_OK);
    ASSERT_EQ(GetTriangleFiliation(*overlay, PolyOverlay::Triangle(b), ofB), S_OK);
    EXPECT_TRUE(ofA.size() == 2 && ofB.size() == 2);
  }
  EXPECT_EQ(nbMapped, 4);
  QORPolyOverlayBar *first = nullptr, *second = nullptr;
  for (const QORPolyOverlaySegment* const segment : overlay->Segments()) {
    QORPolyOverlayBar *const a = segment->GetSupport(0)->AsBar(), *const b = segment->GetSupport(1)->AsBar();
    if (!a || !b || a == b || !segment->IsPermanent()) continue;
    ASSERT_EQ(clusters.GetMapping(a, b, mapping), S_OK);
    for (int i = 0; i < 2; ++i) EXPECT_EQ(b->end[i], a->end[mapping[i]]);
    EXPECT_TRUE(CosegmentComparator::Equal(&segment->side[0], &segment->side[0]));
    EXPECT_FALSE(CosegmentComparator::Equal(&segment->side[0], &segment->side[1]));
    if (!first) first = a;
    // A bar whose first end is at neither end of the first bar cannot lie on it. Such a pair is
    // needed for the failing request at the end.
    if (b->end[0] != first->end[0] && b->end[0] != first->end[1]) second = b;
  }
  ASSERT_TRUE(first && second);
  EXPECT_EQ(clusters.GetMapping(first, second, mapping), E_FAIL);
}

// The triangles around a side are collected from a segment, from a bar handle and from a bar. They
// are compared as sets of keys, so it does not matter with which triangle an orbit begins.
TEST_F(Overlay, OrbitsOfAPlaceHoldTheSameTriangles) {
  const auto getKeys = [](const EdgeOrbit& orbit) {
    std::set<PolyOverlay::Triangle> keys;
    for (const OrientedTriangle& around : orbit) keys.insert(around.GetKey());
    return keys;
  };
  for (QORPolyOverlaySegment* const segment : overlay->Segments()) {
    const QORPolyOverlayBar* const bar = GetBarOfSide(&segment->side[0]);
    if (!bar) continue;
    const std::set<PolyOverlay::Triangle> keys = getKeys(EdgeOrbit(segment));
    EXPECT_EQ(keys.size(), 4u);  // two of each cube
    EXPECT_EQ(getKeys(EdgeOrbit(*overlay, PolyOverlay::Bar(bar))), keys);
  }
  for (QORPolyOverlayBar* const bar : overlay->Bars()) {
    const EdgeOrbit orbit(bar);
    int sign = 0;
    // Only sides without contact have two triangles around them; those on the common face have
    // four.
    if (orbit.size() != 2) continue;
    EXPECT_EQ(GetRelativeOrientation(orbit[0], orbit[1], sign), S_OK);
    // Neighbours that are oriented alike run along their common side in opposite directions, which
    // gives 1. A triangle compared with itself runs the same way and gives -1.
    EXPECT_EQ(sign, 1);
    EXPECT_EQ(GetRelativeOrientation(orbit[0], orbit[0], sign), S_OK);
    EXPECT_EQ(sign, -1);
  }

  // Between the lower and the upper side of the common face run its other two sides.
  const auto findSide = [&](double z) -> QORPolyCosegment* {
    // Both ends must have the given height. A half diagonal ends in the middle at z = 1, so only
    // the lower or the upper side of the square fits.
    for (QORPolyOverlaySegment* const segment : overlay->Segments())
      if (segment->begin->GetPosition().z == z && segment->end->GetPosition().z == z)
        return &segment->side[0];
    return nullptr;
  };
  QORPolyOverlayBar *atBegin = nullptr, *atEnd = nullptr;
  FindBarsBetweenSegmentEnds(findSide(0), findSide(2), atBegin, atEnd);
  ASSERT_TRUE(atBegin && atEnd && atBegin != atEnd);
  for (const QORPolyOverlayBar* const bar : {atBegin, atEnd})
    EXPECT_TRUE(bar->end[0].x == 2 && bar->end[1].x == 2 && std::abs(bar->end[0].z - bar->end[1].z) == 2);
}

TEST_F(Overlay, AnswersAboutWholeOperands) {
  for (const QORPolyOverlayTip* const tip : overlay->Tips()) {
    if (!tip->cell->AsVertex() || tip->position.x != 2) continue;
    KeySet<QORPolyOverlayCell*> cells, touched;
    // One vertex of each cube lies in this place, so two cells are collected.
    for (QORPolyOverlayTip* const other : overlay->Tips())
      if (other->position == tip->position) cells.Insert(other->cell);
    EXPECT_EQ(cells.Size(), 2u);
    EXPECT_TRUE(HasExactContactCells(tip, cells, touched));
    // The set must match exactly: a face that the tip has no contact with makes it one cell too
    // large.
    cells.Insert(overlay->GetOperand(0)->faces[0]);
    EXPECT_FALSE(HasExactContactCells(tip, cells, touched));
  }

  KeySet<unsigned> ids;
  // Without any cell there is no sag, which -1 expresses. The id of one edge of the second operand
  // then leads to the sag of its body.
  EXPECT_EQ(GetMaxSagOfCells(*overlay, ids), -1);
  ids.Insert(overlay->GetOperand(1)->edges[0]->id);
  EXPECT_EQ(GetMaxSagOfCells(*overlay, ids), QORPolyGetSag(*overlay->GetOperand(1)->body));
  // Earlier steps may have left the flag on some faces, so it is cleared before three faces are
  // marked and counted.
  for (QORPolyOverlayFace* const face : OperandFaceIterator(*overlay))
    face->flags &= ~QORPolyOverlayFace::Reached;
  for (const auto& [operand, face] : {std::pair(0, 1), {1, 0}, {1, 5}})
    overlay->GetOperand(operand)->faces[face]->flags |= QORPolyOverlayFace::Reached;
  EXPECT_EQ(CountProcessedFaces(*overlay), 3);
  // 0.0 and -0.0 are equal as numbers, so equal places would be lost in a hash table if their
  // hashes differed. The order of the coordinates, however, must matter.
  EXPECT_EQ(PositionHash({0.0, 1, 2}), PositionHash({-0.0, 1, 2}));
  EXPECT_NE(PositionHash({0, 1, 2}), PositionHash({0, 2, 1}));

  const std::string prefix = testing::TempDir() + "overlay-queries";
  StreamOperandBodies(prefix, *overlay);
  for (const char* const ending : {"_0.poly", "_1.poly"}) {
    // Reading the size also proves that the file exists, since this form of the call throws if it
    // does not.
    EXPECT_GT(std::filesystem::file_size(prefix + ending), 0u);
    std::filesystem::remove(prefix + ending);
  }

  // All faces of the first cube are in one leaf or in several, of which each is as large as its triangles.
  const zul::SharedPtr<QORBVHTree> tree = BuildOperandBVHTree(*overlay, 2, 0);
  ASSERT_TRUE(tree && tree->GetRoot());
  const double size = GetMeanLeafBoxSize(*tree->GetRoot());
  EXPECT_GT(size, 1);
  EXPECT_LE(size, 2 + 1e-5);
}

TEST_F(Overlay, WhatLiesOnATriangleIsListed) {
  // Two tips in the triangle with the corner (0, 0, 0) on the bottom, and a bar between them.
  const auto key = *std::ranges::find_if(triangles, [&](const PolyOverlay::Triangle& each) {
    QORMathPoint p[3];
    GetTrianglePositions(*overlay, each, p);
    // No corner is below z = 0, so the sum is 0 only if all three lie on the bottom.
    return p[0].z + p[1].z + p[2].z == 0;
  });
  QORPolyOverlayTriangle* const triangle = FaceOf(key)->GetOrAddTriangle(key.triangle);
  // The bottom has no contacts yet, so whatever the iterators list later was added by this test.
  ASSERT_TRUE(TriangleContactTipIterator(triangle).empty() && TriangleContactBarIterator(triangle).empty());
  QORPolyOverlayTip* tips[3] = {};
  const double weights[3][3] = {{0.5, 0.25, 0.25}, {0.25, 0.5, 0.25}, {0.25, 0.25, 0.5}};
  const QORMathPoint* const corner = triangle->corner;
  for (int i = 0; i < 3; ++i) {
    // The weights of a place add up to 1, so the first one is implied. With sides (2, 0, 0) and
    // (0, 2, 0) from the corner at the origin, the third row gives (0.5, 1, 0).
    const QORMathPoint place =
        corner[0] + (corner[1] - corner[0]) * weights[i][1] + (corner[2] - corner[0]) * weights[i][2];
    ASSERT_EQ(overlay->AddTip({triangle->cell, place}, tips[i]), S_OK);
    QORPolyOverlayPoint* point = nullptr;
    ASSERT_EQ(AddPointOnElement(*overlay, tips[i], triangle, /*isExplicitLink=*/true, weights[i], point),
              S_OK);
  }
  QORPolyOverlayBar* bar = nullptr;
  // The bar is linked to the triangle as well; without that link the list of bars on the triangle
  // would not show it.
  ASSERT_GE(GetOrAddBarBetweenTips(*overlay, tips[0], tips[1], bar, triangle, /*addLink=*/true), 0);
  const TriangleContactBarIterator bars(triangle);
  const TriangleContactTipIterator found(triangle);
  EXPECT_TRUE(bars.size() == 1 && bars[0] == bar);
  EXPECT_EQ(std::set(found.begin(), found.end()), std::set(tips, tips + 3));

  // A tip near the triangle is joined to the nearest place of it.
  QORPolyBodyOverlayOptions options;
  options.SetDoTolerant(true);
  options.SetOverlayingTolerance(0.1);
  QORPolyOverlayTip* near = nullptr;
  // The tip is 0.05 above the first one, between the two tolerances tried: 0.1 reaches the
  // triangle and 0.04 does not. Its cell belongs to the other operand.
  overlay->AddTip({overlay->GetOperand(1)->faces[0], tips[0]->position + QORMathVector(0, 0, 0.05)}, near);
  QORPolyOverlayPoint point;
  ASSERT_EQ(MakeTipElementPoint(MergeSettings(options), near, triangle, point), S_OK);
  // The first side of the point lies on the triangle at the foot of the perpendicular, which is
  // the place of the first tip.
  EXPECT_NEAR(point.side[0].GetPosition().DistanceTo(tips[0]->position), 0, 1e-12);
  options.SetOverlayingTolerance(0.04);
  EXPECT_EQ(MakeTipElementPoint(MergeSettings(options), near, triangle, point), S_FALSE);

  // The third tip and the one beside the triangle serve for nothing.
  const unsigned nbTips = overlay->GetNbTips();
  EXPECT_EQ(RemoveRedundantImplicitTips(*overlay), S_OK);
  // Further tips may become superfluous too, so the test asks for at least two fewer.
  EXPECT_LE(overlay->GetNbTips(), nbTips - 2);
  EXPECT_EQ(overlay->GetNbImplicitTips(), 0);
}

}  // namespace
}  // namespace test
