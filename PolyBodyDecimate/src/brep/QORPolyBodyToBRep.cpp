/*
 * Rebuilds triangulated bodies so that gaps within a tolerance are stitched and borders get edges.
 * Run first works out a tolerance for each body from its thinnest triangle, rebuilds the body with
 * zero tolerance and treats its degenerate triangles. Then wires may become edges, and only after
 * that are the faces stitched with the tolerance and coincident vertices merged. Bodies,
 * tolerances and transformations are parallel lists counted from 1. A body whose preparation fails
 * becomes a null entry while the others go on.
 */
#include "QORPolyBodyToBRep.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "PolyWeldPoints.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBodyCopier.h"
#include "QORPolyBodyEdits.h"
#include "QORPolyBodyJoinDecimateBuilder.h"
#include "QORPolyBodyRemoveBestSetIntersectingTriangles.h"
#include "QORPolyCellQueries.h"
#include "QORPolyFixSmallAngleTrianglesOper.h"
#include "QORPolyMeshChecker.h"
#include "QORPolyTriangleUtil.h"
#include "QORTolerance.h"

using Body = zul::SharedPtr<QORPolyBody>;

namespace {

constexpr float NoSag = -1;
/// A tolerance that a sag asks for is cut to this share of the smallest height.
constexpr double HeightShare = 0.9;
/// At the smallest height itself, rounding would decide whether the thinnest triangle is a crack.
constexpr double JustBelow = 1 - 1e-6;

// A height of 0 gives 0. At height 1, a sag of 0.25 gives 0.5, while 0.75 would give 1.5, more
// than the thinnest triangle is high, and is cut to 0.9.
double ChooseTolerance(double height, float sag, int scaleLevel) {
  if (sag == NoSag)
    return std::min(JustBelow * height, GetIsolatedScaledQORTolerance(scaleLevel).GetResolution());
  return 2 * sag <= height ? 2 * sag : HeightShare * height;
}

HRESULT Rebuild(Body& body, double tolerance, double insideTolerance, bool boundaryEdges) {
  QORPolyBodyJoinDecimateBuilder builder;
  builder.DoStitching(true, tolerance);
  builder.DoStitchingInsideFaces(true, insideTolerance);
  builder.DoCreateBoundaryEdges(boundaryEdges);
  QORPolyBody* built = nullptr;
  HRESULT result = builder.AddPolyBody(*body);
  if (SUCCEEDED(result)) result = builder.Initialize();
  if (SUCCEEDED(result)) result = builder.BuildPolyBody(built);
  // Replaces the body even after a failure: if the builder never got to build, built is null and
  // the caller is left with an empty pointer.
  body = Body::Attach(built);
  return result;
}

/// The pairs of a vertex and the first one at its position, by their places in the body's list.
std::vector<std::pair<int, int>> FindCoincidentVertices(const QORPolyBody& body) {
  std::vector<QORMathPoint> positions;
  // Vertices without a position are skipped, so places leads from an index in positions back to
  // the body's list.
  std::vector<int> places, firsts;
  for (int place = 1; place <= body.GetNbVertices(); ++place)
    if (QORMathPoint position; SUCCEEDED(Poly::GetPosition(body.GetVertex(place), position))) {
      positions.push_back(position);
      places.push_back(place);
    }
  // The loop relies on group numbers that rise from 0 in the order of first appearance: 0, 1, 0, 2
  // for places 1 to 4 gives the single pair (3, 1).
  const std::vector<int> welded = Poly::WeldPoints(positions);
  std::vector<std::pair<int, int>> pairs;
  for (std::size_t i = 0; i < places.size(); ++i)
    if (welded[i] == static_cast<int>(firsts.size()))
      firsts.push_back(places[i]);
    else
      pairs.emplace_back(places[i], firsts[welded[i]]);
  return pairs;
}

/// Holds its bodies until somebody takes them over by emptying it.
struct PreparedBodies : QORRawCollPV {
  PreparedBodies() = default;
  // A copy would release the same bodies a second time.
  PreparedBodies(const PreparedBodies&) = delete;
  ~PreparedBodies() {
    for (void* const body : *this) Body::Attach(static_cast<QORPolyBody*>(body)).Reset();
  }
};

}  // namespace

HRESULT QORPolyBodyToBRep::Run(const QORRawCollPV& bodies, QORListValQORMathTransformation& transformations,
                               QORRawCollPV& results, const QORRawCollint& scaleLevels,
                               const QORRawCollfloat& sags, unsigned char convertWires,
                               unsigned char deleteWires, unsigned char removeIntersectingTriangles) {
  HRESULT code = S_OK;
  PreparedBodies prepared;
  prepared.Reserve(bodies.Size());
  QORRawColldouble tolerances;
  Poly::Map<const void*, double> heights;  // by prepared body
  for (int i = 1; i <= bodies.Size(); ++i) {
    Body body = static_cast<QORPolyBody*>(bodies[i]);
    // GetMinTriangleHeightInBody gives -1 for a body without triangles, which counts as 0 here.
    const double height = body ? std::max(GetMinTriangleHeightInBody(*body), 0.0) : 0.0;
    tolerances.Append(ChooseTolerance(height, i <= sags.Size() ? sags[i] : NoSag,
                                      i <= scaleLevels.Size() ? scaleLevels[i] : 0));
    if (body) {
      HRESULT result = Rebuild(body, 0, 0, false);
      if (SUCCEEDED(result)) result = Poly::SubstituteWithEditableGeometry(*body);
      if (SUCCEEDED(result) && removeIntersectingTriangles)
        result = QORPolyBodyRemoveBestSetIntersectingTriangles(*body).Run();
      if (SUCCEEDED(result)) result = RemoveDegenerateTrianglesFromPolyBody(*body);
      // The null entry keeps the later bodies in step with their transformations and tolerances.
      if (FAILED(result)) body.Reset();
      code = FirstFailure(code, result);
    }
    // Found by pointer later, because the wire conversion can remove bodies and shift the
    // positions.
    heights.Insert(body.get(), height);
    prepared.Append(body.Detach());
  }
  if (convertWires)
    code = FirstFailure(code, RunWireConversionIntoEdges(prepared, transformations, tolerances, deleteWires));

  for (int i = 1; i <= prepared.Size(); ++i) {
    // The slot is empty while the body is in hand, so that the destructor of prepared cannot
    // release it a second time.
    Body body = Body::Attach(static_cast<QORPolyBody*>(std::exchange(prepared[i], nullptr)));
    if (body && body->GetNbFaces() > 0) {
      // The argument looks up the height before Rebuild replaces the body, whose address is the
      // key.
      code = FirstFailure(code, Rebuild(body, tolerances[i], JustBelow * *heights.Find(body.get()), true));
      if (QORPolyBody * merged; body && MergeCoincidentVertices(*body, merged)) body = Body::Attach(merged);
    }
    prepared[i] = body.Detach();
  }
  results.Append(prepared);
  // The references now belong to results; emptying the list keeps the destructor from releasing
  // them.
  prepared.RemoveAll();
  return FAILED(code) ? code : S_OK;
}

double QORPolyBodyToBRep::GetMinTriangleHeightInBody(const QORPolyBody& body) {
  // Stays -1 until the first triangle, and is returned like that if there is none.
  double least = -1;
  for (const QORPolyFace* const face : body.GetFaces())
    if (const QORIPolyMesh* const mesh = face->GetMesh())
      for (const int triangle : QORIPolyMeshTriangleIterator(*mesh)) {
        QORMathPoint a, b, c;
        double lengths[3], height, cosines[3];
        mesh->GetTrianglePoints(triangle, a, b, c);
        QORPolyTriangleUtil::GetBarLengthsAndHeightAndCosines(a, b, c, lengths, height, cosines);
        if (least < 0 || height < least) least = height;
      }
  return least;
}

HRESULT QORPolyBodyToBRep::RemoveDegenerateTrianglesFromPolyBody(QORPolyBody& body) {
  for (const QORPolyFace* const face : body.GetFaces()) {
    QORPolyMeshChecker checker{QORPolyExactArithmetic(QORPolyExactArithmetic::Floating)};
    if (!face->GetMesh()) continue;
    // Faces before a failing one may already have been changed.
    if (const HRESULT result = checker.Run(*face->GetMesh()); FAILED(result)) return result;
    QORPolyFixSmallAngleTrianglesOper(*face->GetMesh())
        .RunOnSelectedTriangles(checker.GetDegenerateTriangles());
  }
  return S_OK;
}

bool QORPolyBodyToBRep::AreSeveralVerticesCoincident(const QORPolyBody& body) {
  return !FindCoincidentVertices(body).empty();
}

bool QORPolyBodyToBRep::MergeCoincidentVertices(const QORPolyBody& body, QORPolyBody*& result) {
  result = nullptr;
  // The places come from the body but are used on its copy, so the copier has to keep the order of
  // the vertices.
  const std::vector<std::pair<int, int>> pairs = FindCoincidentVertices(body);
  Body copy = pairs.empty() ? nullptr : QORPolyBodyCopier().DoCopy(body);
  if (!copy) return false;
  // From the end, so that the places of those still to merge stay.
  for (auto pair = pairs.rbegin(); pair != pairs.rend(); ++pair)
    Poly::Merge(*copy, copy->GetVertex(pair->second), copy->GetVertex(pair->first));
  result = copy.Detach();
  return true;
}
