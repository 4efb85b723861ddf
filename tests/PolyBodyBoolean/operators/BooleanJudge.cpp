/*
 * Cuts two operands along a chosen road and holds each result against the exact boolean of the
 * same triangles. `BooleanRun` cuts once, in its constructor, and keeps the returned code, so that
 * several operations can be asked of one cutting and a failed one answers each of them with that
 * code. `IsRight` drives such a run for all operations and hands each result to `IsResultOf`. That
 * first asks `IsSound` about the structure, since measures mean little for an open body, and then
 * compares volume, sample points, area and pieces. The first check that fails ends the judgement
 * and supplies its message.
 */
#include "BooleanJudge.h"

#include <cmath>
#include <sstream>
#include <utility>

#include "QORIPolyMeshTriangleIterator.h"
#include "QORIPolySurfaceVertexLine.h"
#include "QORMathBox.h"
#include "QORPolyBodyBooleanImpl.h"
#include "QORPolyBodyChecker.h"
#include "QORPolyBodyIsClosed.h"
#include "QORPolyCellQueries.h"
#include "QORPolyExactBoolean3D.h"
#include "QORSoftwareConfiguration.h"

namespace test {

using testing::AssertionFailure;
using testing::AssertionResult;
using testing::AssertionSuccess;

// The value of the road is the index, so the names must stand in the order of the enumerators.
// They also become parts of test names, where only letters, digits and underscores may stand.
std::string GetName(Road road) {
  return std::array{
      "Passes", "Latest", "Grid", "Between", "Exact", "Operator", "WithoutOverlay"}[static_cast<int>(road)];
}

// Three roads fix the way by themselves. The others start from what would be planned first, so
// that they take over the options of that plan too.
HRESULT Cut(QORPolyBodyBooleanImpl& boolean, Road road) {
  using Attempt = QORPolyBodyBooleanImpl::Attempt;
  Attempt attempt;
  attempt.options = boolean.GetOptions();
  if (road == Road::Between) {
    attempt.way = Attempt::BetweenOperands;
  } else if (road == Road::Exact) {
    attempt.way = Attempt::OnExactPoints;
  } else if (road == Road::WithoutOverlay) {
    attempt.way = Attempt::WithoutOverlay;
  } else {  // in passes, or in one run if the options ask for that
    attempt = *PolyOverlay::PlanAttempt(boolean.GetOptions(), {});
    // The plan may begin with some other way, such as one without an overlay. That would judge
    // another road than the one asked for, so all but a single run is turned into passes.
    if (attempt.way != Attempt::InOneRun) attempt.way = Attempt::InPasses;
    attempt.isBeforeExactPoints = false;
  }
  return boolean.Make(std::move(attempt));
}

// Just one of the two pointers is set here, and `GetResult` tells by `_operator` whom to ask. The
// options come by value, so what a road changes in them does not reach the caller.
BooleanRun::BooleanRun(Road road, const QORPolyBody& a, const QORPolyBody& b,
                       QORPolyBodyBooleanOptions options) {
  if (road == Road::Operator) {
    _operator = std::make_unique<QORPolyBodyBoolean>(&options);
    _code = _operator->Run(a, nullptr, b, nullptr);
    return;
  }
  if (road == Road::Latest)
    options.SetSoftwareConfiguration(zul::MakeShared<QORSoftwareConfiguration>().get());
  if (road == Road::Grid) options.SetDoGriddedArithmetic(true, nullptr);
  _attempt = std::make_unique<QORPolyBodyBooleanImpl>(&options);
  _attempt->AddOperand(a, nullptr, 0);
  _attempt->AddOperand(b, nullptr, 1);
  _code = Cut(*_attempt, road);
}

// It has to stand here, where the implementation class is complete. The header only declares that
// class, and a `unique_ptr` cannot delete an incomplete type.
BooleanRun::~BooleanRun() = default;

// After a failed cutting neither object is asked for a result. The result is set in any case, if
// need be to an empty body, so callers may dereference it without looking at the code.
HRESULT BooleanRun::GetResult(Operation operation, BodyPtr& result, QORPolyBodyNaryObserver* observer) {
  QORPolyBody* made = nullptr;
  HRESULT code = _code;
  if (SUCCEEDED(code))
    code = _operator ? _operator->GetResult(made, observer, operation)
                     : _attempt->GetResult(made, observer, operation);
  // Attaching takes over the reference that came with the raw pointer. Without a body, be it after
  // a failure or for an empty result, a new one without cells takes its place.
  result = made ? BodyPtr::Attach(made) : QORPolyBody::New();
  return code;
}

// A failure is recorded but does not end the test, which goes on with an empty body.
BodyPtr BooleanRun::operator()(Operation operation, QORPolyBodyNaryObserver* observer) {
  BodyPtr result;
  EXPECT_EQ(GetResult(operation, result, observer), S_OK);
  return result;
}

BodyPtr MakeSolid(const Soup& soup) {
  if (soup.triangles.empty()) return QORPolyBody::New(true);
  std::vector<int> faces;
  std::map<int, int> faceOfDirection;
  for (std::size_t t = 0; t < soup.triangles.size(); ++t) {
    // Only the largest component counts below, so the normal need not have unit length.
    const QORMathVector normal =
        (soup.Corner(t, 1) - soup.Corner(t, 0)) ^ (soup.Corner(t, 2) - soup.Corner(t, 0));
    // The place in this list is the number of the direction. A normal (0, 0, -4) has its largest
    // entry, 4, in the last place and gets direction 5. Of equal entries the first one wins, so
    // (1, 1, 0) goes to direction 0, as does a triangle without area.
    const std::array along{normal.x, -normal.x, normal.y, -normal.y, normal.z, -normal.z};
    const int direction = static_cast<int>(std::max_element(along.begin(), along.end()) - along.begin());
    // Directions get face numbers in the order in which they first occur, which leaves no gaps:
    // the directions 5, 5, 2 become the faces 0, 0, 1. For a known direction `emplace` inserts
    // nothing and returns the old entry.
    faces.push_back(faceOfDirection.emplace(direction, faceOfDirection.size()).first->second);
  }
  return MakeBody(soup, faces, true);
}

namespace {

/// All its curves have the same points, and lead from its start vertex to its end vertex.
bool IsConsistent(const QORPolyEdge& edge) {
  const auto getPoints = [](const QORIPolyCurve& curve) {
    std::vector<QORMathPoint> points;
    for (const int row : QORPolyCurveVertexIterator(curve))
      curve.GetVertexPosition(row, points.emplace_back());
    return points;
  };
  // Points are compared without a tolerance: faces that share an edge must have the very same
  // coordinates along it.
  const std::vector<QORMathPoint> points = getPoints(*Poly::GetCurve(&edge));
  for (const QORPolyEdge::Use& use : edge.GetUses())
    if (getPoints(*use.curve) != points) return false;
  QORMathPoint start, end;
  // An edge that returns to its own start vertex does not pass either.
  return edge.GetStartVertex() != edge.GetEndVertex() &&
         Poly::GetPosition(edge.GetStartVertex(), start) == S_OK &&
         Poly::GetPosition(edge.GetEndVertex(), end) == S_OK && start == points.front() &&
         end == points.back();
}

}  // namespace

AssertionResult IsSound(QORPolyBody& body) {
  // An empty result is right for some operations, such as a body minus itself, and has nothing to
  // check.
  if (body.GetNbFaces() == 0) return AssertionSuccess();
  // Welding joins the faces by position alone, so this finds cracks that the edges, which only say
  // what belongs together, would hide.
  if (!IsClosed(Welded(ToSoup(body)))) return AssertionFailure() << "open by its positions";
  if (QORPolyBodyChecker::FullCheck(body) != S_OK) return AssertionFailure() << "refused by the checker";
  if (QORPolyBodyIsClosed::IsBodyClosed(body) != S_OK) return AssertionFailure() << "open by its edges";
  for (const QORPolyEdge* edge : body.GetEdges())
    if (!IsConsistent(*edge)) return AssertionFailure() << "an edge whose curves or vertices disagree";
  for (const QORPolyVolume* volume : body.GetVolumes()) {
    std::vector<Soup> faces;
    for (const auto& use : volume->GetFaceUses()) {
      if (use.orientation != 1) return AssertionFailure() << "a face does not look out of its volume";
      faces.push_back(ToSoup(*use.face->GetMesh()));
    }
    if (!IsClosed(Welded(Together(faces)))) return AssertionFailure() << "an open volume";
  }
  // A face of two volumes would be a wall left standing inside the result. Bodies without a volume
  // list are exempt, as their faces know no volumes.
  for (const QORPolyFace* face : body.GetFaces())
    if (body.HasVolumeList() && face->GetVolumeUses().size() != 1)
      return AssertionFailure() << "a face of " << face->GetVolumeUses().size() << " volumes";
  return AssertionSuccess();
}

namespace {

bool IsInside(Operation operation, bool inA, bool inB) {
  return operation == Union ? inA || inB : operation == Intersection ? inA && inB : inA && !inB;
}

/// The lowest and the highest corner of a box around both.
std::pair<QORMathPoint, QORMathPoint> GetBounds(const Soup& a, const Soup& b) {
  // The first point replaces these infinities, and an empty soup leaves the box of the other one
  // as it is. With two empty soups the box would stay inside out, so `IsResultOf` returns before
  // it gets here.
  QORMathPoint low(HUGE_VAL, HUGE_VAL, HUGE_VAL), high(-HUGE_VAL, -HUGE_VAL, -HUGE_VAL);
  for (const Soup* soup : {&a, &b})
    for (const QORMathPoint& p : soup->points) {
      low = {std::min(low.x, p.x), std::min(low.y, p.y), std::min(low.z, p.z)};
      high = {std::max(high.x, p.x), std::max(high.y, p.y), std::max(high.z, p.z)};
    }
  return {low, high};
}

}  // namespace

AssertionResult IsResultOf(QORPolyBody& result, Operation operation, const Soup& a, const Soup& b,
                           const Demands& demands) {
  if (const AssertionResult isSound = IsSound(result); !isSound) return isSound;
  if (a.points.empty() && b.points.empty()) return AssertionResult(result.GetNbFaces() == 0);

  const BodyPtr reference =
      QORPolyExactBoolean3D().Run(operation, *MakeMesh(a), nullptr, *MakeMesh(b), nullptr);
  if (!reference) return AssertionFailure() << "the exact boolean refuses the operands";
  const Soup made = ToSoup(result), expected = ToSoup(*reference);
  const auto [low, high] = GetBounds(a, b);
  const double size = (high - low).Norm();
  // The negated comparison also fails for a volume that is not a number. For a box with a diagonal
  // of 10 and a precision of 1e-11, volumes may differ by 1e-8.
  if (!(std::abs(Volume(made) - Volume(expected)) <= demands.precision * size * size * size))
    return AssertionFailure() << "volume " << Volume(made) << " instead of " << Volume(expected);

  // Equal volumes may still lie in different places, which the probes reveal. The fixed seed gives
  // the same draws in each call, so a failure can be repeated.
  constexpr int NbProbes = 8;
  Random random(1);
  for (int i = 0; i < NbProbes; ++i) {
    const QORMathPoint p{Uniform(random, low.x, high.x), Uniform(random, low.y, high.y),
                         Uniform(random, low.z, high.z)};
    // In an operand any winding above a half counts as inside, also 2 where solids overlap. The
    // result has to wind exactly once or not at all, so a part covered twice fails.
    const bool isInside = IsInside(operation, WindingNumber(a, p) > 0.5, WindingNumber(b, p) > 0.5);
    if (std::abs(WindingNumber(made, p) - isInside) > 1e-3)
      return AssertionFailure() << "a point on the wrong side";
  }
  if (!demands.sameShape) return AssertionSuccess();

  if (!(std::abs(Area(made) - Area(expected)) <= 10 * demands.precision * size * size))
    return AssertionFailure() << "area " << Area(made) << " instead of " << Area(expected);
  int nbPieces = 0;
  // The exact boolean also lists volumes that are flagged as void. They are no pieces of the solid
  // and are left out of the count.
  for (const QORPolyVolume* volume : reference->GetVolumes())
    nbPieces += !(volume->GetFlags() & Poly::VoidVolume);
  if (result.HasVolumeList() && result.GetNbVolumes() != nbPieces)
    return AssertionFailure() << result.GetNbVolumes() << " volumes instead of " << nbPieces;
  return AssertionSuccess();
}

AssertionResult IsRight(Road road, const Soup& a, const Soup& b, const Demands& demands) {
  const bool alwaysHasVolumes =
      QORPolyBodyOverlayOptions().IsOverlayChangeActive(PolyOverlay::OverlayLevel::UseBodyWithVolumeForSolid);
  for (const bool withCells : {false, true}) {
    const auto make = [&](const Soup& soup) {
      return withCells ? MakeSolid(soup) : soup.triangles.empty() ? QORPolyBody::New() : MakeBody(soup);
    };
    const BodyPtr first = make(a), second = make(b);
    // One cutting serves all three operations, so this also shows whether asking for one result
    // spoils the next.
    BooleanRun run(road, *first, *second);
    for (const Operation operation : AllOperations) {
      BodyPtr result;
      const HRESULT code = run.GetResult(operation, result);
      AssertionResult verdict = code == S_OK ? IsResultOf(*result, operation, a, b, demands)
                                             : AssertionFailure() << "refused with " << code;
      // An empty result is exempt, as it has no faces that volumes could belong to.
      if (verdict && result->GetNbFaces() > 0 && result->HasVolumeList() != (withCells || alwaysHasVolumes))
        verdict = AssertionFailure() << "volumes do not follow the operands";
      if (!verdict)
        return verdict << " (operation " << operation << (withCells ? ", many faces)" : ", one face)");
    }
  }
  return AssertionSuccess();
}

std::string Describe(const QORPolyBody& body) {
  std::ostringstream text;
  // Hexadecimal digits give each coordinate in full, so a change in its last bit changes the text.
  text << std::hexfloat;
  const auto tag = [](const QORPolyCell* cell) { return cell ? cell->GetTag() : 0; };
  for (const QORPolyFace* face : body.GetFaces()) {
    text << "\nface " << tag(face);
    const QORIPolyMesh& mesh = *face->GetMesh();
    for (const int triangle : QORIPolyMeshTriangleIterator(mesh)) {
      int corners[3];
      mesh.GetTriangle(triangle, corners);
      text << "\n " << triangle;
      for (const int vertex : corners) {
        QORMathPoint p;
        mesh.GetVertexPosition(vertex, p);
        text << ' ' << vertex << '(' << p.x << ' ' << p.y << ' ' << p.z << ')';
      }
    }
  }
  for (const QORPolyEdge* edge : body.GetEdges()) {
    text << "\nedge " << tag(edge) << ' ' << tag(edge->GetStartVertex()) << ' ' << tag(edge->GetEndVertex());
    for (const QORPolyEdge::Use& use : edge->GetUses()) {
      text << "\n " << tag(use.face) << ':';
      // Only curves that run along vertices of a surface have numbers to list. Of others just the
      // face is written.
      if (const auto* line = QORIPolySurfaceVertexLine::Cast(use.curve.get()))
        for (const int row : QORPolyCurveVertexIterator(*line)) text << ' ' << line->GetSurfaceVertex(row);
    }
  }
  for (const QORPolyVertex* vertex : body.GetVertices()) {
    text << "\nvertex " << tag(vertex);
    for (const QORPolyVertex::PointUse& use : vertex->GetPointUses()) text << ' ' << tag(use.face);
  }
  for (const QORPolyVolume* volume : body.GetVolumes()) {
    text << "\nvolume " << tag(volume);
    for (const auto& use : volume->GetFaceUses()) text << ' ' << tag(use.face) << '/' << use.qualifier;
  }
  return text.str();
}

}  // namespace test
