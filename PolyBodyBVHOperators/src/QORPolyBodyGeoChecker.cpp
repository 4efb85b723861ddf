/*
 * Checks the geometry of a body, writes the findings into the diagnosis that hangs on it, and
 * tells observers about them. FullCheck runs the single checks through RunAll in a fixed order and
 * ends with flags and certificates that QORPolyIsGeoValid can later answer from. The checks of the
 * body against itself are done by separate classes, whose findings come in through a bridge. All
 * checks share one diagnosis, which holds findings for one tolerance at a time. A failure or a
 * stop ends the sequence.
 */
#include "QORPolyBodyGeoChecker.h"

#include <cmath>
#include <limits>

#include "PolySet.h"
#include "QOR3DPointSetKDTree.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBodyDiagnosis.h"
#include "QORPolyBodyFlags.h"
#include "QORPolyBodyGeoServicesHelper.h"
#include "QORPolyBodyNativeAttributes.h"
#include "QORPolyBodySelfClearance.h"
#include "QORPolyBodySelfIntersector.h"
#include "QORPolyBodySurfaceNormalsChecker.h"
#include "QORPolyCellQueries.h"
#include "QORPolyMathGeoDistanceUtil.h"
#include "QORPolyMeshChecker.h"

namespace {

using Observers = QORPolyBodyGeoCheckerObserver::List;

/// Remembers the faces that are defective by themselves.
class QORPolyGeoCheckFaceRecorder final : public QORPolyBodyGeoCheckerObserver {
 public:
  bool IsDefective(const QORPolyFace* face) const { return _faces.Contains(face); }

  void AddDegenerateTriangle(QORPolyFace* face, QORIPolyMesh*, int) override { _faces.Insert(face); }
  void AddNeedle(QORPolyFace* face, QORIPolyMesh*, int) override { _faces.Insert(face); }
  void AddCap(QORPolyFace* face, QORIPolyMesh*, int) override { _faces.Insert(face); }
  // Where two different faces meet, neither is defective by itself; that concerns only the body.
  // The same holds for clearances below.
  void AddIntersection(QORPolyFace* first, QORIPolyMesh*, int, QORPolyFace* second, QORIPolyMesh*, int,
                       const QORListValQORMathPoint&) override {
    if (first == second) _faces.Insert(first);
  }
  void AddClearance(QORPolyFace* first, QORIPolyMesh*, int, const QORMathPoint&, QORPolyFace* second,
                    QORIPolyMesh*, int, const QORMathPoint&, double) override {
    if (first == second) _faces.Insert(first);
  }

 private:
  QORSetOfPtr _faces;
};

/// Passes on what the check of the body against itself finds.
class QORPolyGeoCheckSelfClearanceBridge final : public QORPolyBodySelfClearanceObserver {
 public:
  // Diagnosis and observers are only referred to, so both must outlive the bridge.
  QORPolyGeoCheckSelfClearanceBridge(QORPolyBodyGeoDiagnosis& diagnosis, const Observers& observers)
      : _diagnosis(diagnosis), _observers(observers) {}

  void AddIntersection(QORCellId* first, int firstTriangle, QORCellId* second, int secondTriangle,
                       const QORListValQORMathPoint& points) override {
    QORPolyFace *const f = first->GetCell()->CastToFace(), *const g = second->GetCell()->CastToFace();
    Log(f, g, QORPolyBodyGeoChecker::IntersectionInFace, QORPolyBodyGeoChecker::Intersection);
    _observers.Tell([&](auto& observer) {
      observer.AddIntersection(f, f->GetMesh(), firstTriangle, g, g->GetMesh(), secondTriangle, points);
    });
  }
  void AddClearance(QORCellId* first, int firstTriangle, const QORMathPoint& firstWeights, QORCellId* second,
                    int secondTriangle, const QORMathPoint& secondWeights, double distance) override {
    QORPolyFace *const f = first->GetCell()->CastToFace(), *const g = second->GetCell()->CastToFace();
    Log(f, g, QORPolyBodyGeoChecker::ContactInFace, QORPolyBodyGeoChecker::Contact);
    // The weights belong to the three corners: 0.5, 0.5 and 0 give the middle of the side between
    // the first two.
    const QORMathPoint p = GetPoint(*f->GetMesh(), firstTriangle, firstWeights);
    const QORMathPoint q = GetPoint(*g->GetMesh(), secondTriangle, secondWeights);
    _observers.Tell([&](auto& observer) {
      observer.AddClearance(f, f->GetMesh(), firstTriangle, p, g, g->GetMesh(), secondTriangle, q, distance);
    });
  }
  int Progress(int done, int total) override {
    // All observers are told, even after one of them wants to stop. A stop is remembered, so a
    // later call cannot take it back.
    _observers.Tell([&](auto& observer) { _isStopped |= observer.Progress(done, total) != 0; });
    return _isStopped;
  }
  /// Returns the code of a check, or E_ABORT after a stop: what has not been looked at is not known to be
  /// sound.
  HRESULT Judge(HRESULT result) const { return SUCCEEDED(result) && _isStopped ? E_ABORT : result; }

 private:
  void Log(const QORPolyFace* first, const QORPolyFace* second, int codeInFace, int codeBetween) {
    if (first == second)
      _diagnosis.LogError(codeInFace, first);
    else
      _diagnosis.LogError(codeBetween, first, second);
  }
  static QORMathPoint GetPoint(const QORIPolyMesh& mesh, int triangle, const QORMathPoint& weights) {
    QORMathPoint a, b, c;
    mesh.GetTrianglePoints(triangle, a, b, c);
    return a * weights.x + b * weights.y + c * weights.z;
  }

  QORPolyBodyGeoDiagnosis& _diagnosis;
  const Observers& _observers;
  bool _isStopped = false;
};

/// Returns the diagnosis for findings with that tolerance. Findings with another one are no longer true and
/// are dropped.
QORPolyBodyGeoDiagnosis& GetDiagnosis(QORPolyBody& body, double tolerance) {
  QORPolyBodyGeoDiagnosis& diagnosis = *Poly::GetGeoDiagnosis(body);
  // Checks run one after the other with the same tolerance add to each other's findings.
  if (diagnosis.tolerance != tolerance) diagnosis.Clear();
  diagnosis.tolerance = tolerance;
  return diagnosis;
}

// A needle has a side no longer than the tolerance: with 0.01, sides of 5, 5 and 0.01 make one.
bool IsNeedle(const QORMathPoint (&corners)[3], double tolerance) {
  for (int i = 0; i < 3; ++i)
    if (corners[i].DistanceTo(corners[(i + 1) % 3]) <= tolerance) return true;
  return false;
}

/// Returns true for a cap. The squared height is compared with the plain tolerance, so a triangle counts as
/// one long before it is that thin.
bool IsCap(const QORMathPoint (&corners)[3], double tolerance) {
  const QORPolyExactArithmetic arithmetic(QORPolyExactArithmetic::Floating);
  // With a tolerance of 0.01 a height of 0.1 is already enough. One low corner settles it, since
  // the test for corners on one line, which make no cap, gives the same answer for all three.
  for (int i = 0; i < 3; ++i)
    if (QORPolyMathGeoDistanceUtil::SqDistanceMin_PointLine(
            corners[i], {corners[(i + 1) % 3], corners[(i + 2) % 3]}) <= tolerance)
      return !arithmetic.AreColinear(corners[0], corners[1], corners[2]);
  return false;
}

}  // namespace

HRESULT QORPolyBodyGeoChecker::FullCheck(QORPolyBody& body, double tolerance,
                                         const QORTolerance& toleranceSet) const {
  // The recorder is registered with a copy, so the caller's checker keeps its own observers. The
  // copy also takes over the settings for threads, curves and progress.
  QORPolyBodyGeoChecker checker = *this;
  const auto recorder = zul::MakeShared<QORPolyGeoCheckFaceRecorder>();
  checker.RegisterObserver(recorder.get());
  QORPolyBodyGeoDiagnosis& diagnosis = *Poly::GetGeoDiagnosis(body);
  diagnosis.Clear();
  // Set before the checks begin: otherwise GetDiagnosis would see another tolerance in a later
  // check and drop the degenerate triangles logged by the first one.
  diagnosis.tolerance = tolerance;

  bool meetsItself = false;
  const HRESULT result = checker.RunAll(body, tolerance, toleranceSet, meetsItself);

  QORPolyBodyFlags& flags = *Poly::GetFlags(body);
  flags.SetCheckerVersion(2);
  if (FAILED(result)) {
    // A stop is kept apart from a real failure. Neither path touches the certificates.
    flags.SetGeoValidityFlag(result == E_ABORT ? QORPolyBodyFlags::Aborted : QORPolyBodyFlags::Failed);
    // The diagnosis that went with an earlier outcome is gone.
    if (body.GetAttributes()) body.GetAttributes()->check.reset();
    return result;
  }
  flags.SetGeoValidityFlag(result == S_OK ? QORPolyBodyFlags::Valid : QORPolyBodyFlags::Invalid);
  flags.SetSelfIntersectionsFlag(meetsItself);
  // Faces are judged by their own defects only. If two faces cross each other but are sound by
  // themselves, the body is invalid while both surfaces get a good certificate.
  for (QORPolyFace* const face : body.GetFaces())
    QORPolyBodyGeoServicesHelper::UpdateOrPutCertificate(*face->GetSurface(), !recorder->IsDefective(face));
  QORPolyBodyGeoServicesHelper::UpdateOrPutCertificate(body, result == S_OK, tolerance);
  return result;
}

HRESULT QORPolyBodyGeoChecker::RunAll(QORPolyBody& body, double tolerance, const QORTolerance& toleranceSet,
                                      bool& meetsItself) const {
  HRESULT result = CheckDegenerateTriangles(body);
  // S_OK never replaces an earlier outcome: if the body meets itself, S_FALSE stays although the
  // vertices are fine. A failure does replace S_FALSE, and the conditions below then skip the
  // remaining checks.
  const auto add = [&](HRESULT checked) {
    if (checked != S_OK) result = checked;
  };
  if (FAILED(result)) return result;
  // With a tolerance one run looks for both intersections and contacts; without one there is no
  // distance to check, and only intersections count.
  add(tolerance > 0 ? CheckSelfIntersectingAndContact(body, tolerance, toleranceSet)
                    : CheckSelfIntersecting(body, toleranceSet));
  // Has to be read here, because later checks can turn the result into S_FALSE for other reasons.
  meetsItself = result == S_FALSE;
  if (SUCCEEDED(result) && tolerance > 0) add(CheckNeedlesAndCaps(body, tolerance));
  if (SUCCEEDED(result) && tolerance > 0) add(CheckPolyVertices(body, tolerance));
  if (SUCCEEDED(result)) add(QORPolyBodySurfaceNormalsChecker::Check(body, _observers));
  return result;
}

HRESULT QORPolyBodyGeoChecker::CheckDegenerateTriangles(QORPolyBody& body) const {
  QORPolyMeshChecker checker{QORPolyExactArithmetic(QORPolyExactArithmetic::Floating)};
  for (QORPolyFace* const face : body.GetFaces()) {
    QORIPolyMesh* const mesh = face->GetMesh();
    // A mesh already known to be valid is not checked again.
    if (!mesh || QORPolyBodyGeoServicesHelper::IsGeoValid(*mesh) == S_OK) continue;
    const HRESULT result = checker.Run(*mesh);
    if (FAILED(result)) return result;
    for (const int triangle : checker.GetDegenerateTriangles())
      _observers.Tell([&](auto& observer) { observer.AddDegenerateTriangle(face, mesh, triangle); });
    // The diagnosis gets one entry for the face, whereas observers hear of each triangle.
    if (!checker.GetDegenerateTriangles().IsEmpty())
      Poly::GetGeoDiagnosis(body)->LogError(DegenerateTriangles, face);
  }
  return S_OK;
}

HRESULT QORPolyBodyGeoChecker::CheckNeedlesAndCaps(QORPolyBody& body, double tolerance,
                                                   const QORTolerance&) const {
  // Written this way, the test also refuses a tolerance that is not a number. It comes before
  // GetDiagnosis, so a refused call leaves earlier findings alone.
  if (!(tolerance > 0)) return E_INVALIDARG;
  QORPolyBodyGeoDiagnosis& diagnosis = GetDiagnosis(body, tolerance);
  for (QORPolyFace* const face : body.GetFaces()) {
    QORIPolyMesh* const mesh = face->GetMesh();
    if (!mesh) continue;
    for (const int triangle : QORIPolyMeshTriangleIterator(*mesh)) {
      QORMathPoint corners[3];
      if (FAILED(mesh->GetTrianglePoints(triangle, corners[0], corners[1], corners[2]))) continue;
      // The test for needles goes first, so a triangle that is both is reported as a needle only.
      const bool isNeedle = IsNeedle(corners, tolerance);
      if (!isNeedle && !IsCap(corners, tolerance)) continue;
      diagnosis.LogError(NeedleOrCap, face);
      _observers.Tell([&](auto& observer) {
        isNeedle ? observer.AddNeedle(face, mesh, triangle) : observer.AddCap(face, mesh, triangle);
      });
    }
  }
  return S_OK;
}

HRESULT QORPolyBodyGeoChecker::CheckPolyVertices(QORPolyBody& body, double tolerance,
                                                 const QORTolerance&) const {
  if (!(tolerance > 0)) return E_INVALIDARG;
  std::vector<QORPolyVertex*> vertices;
  std::vector<QORMathPoint> points;
  for (QORPolyVertex* const vertex : body.GetVertices()) {
    QORMathPoint point;
    const QORIPolyPoint* const place = Poly::GetPoint(vertex);
    if (!place || FAILED(place->GetPosition(point))) continue;
    // Both lists grow together, so that a place in the tree's points is also the place of its
    // vertex, even after vertices without a position were left out.
    vertices.push_back(vertex), points.push_back(point);
  }
  const QOR3DPointSetKDTree tree(points);
  if (!tree.GetTree()) return E_FAIL;  // a position is not finite

  HRESULT result = S_OK;
  for (std::size_t i = 0; i < points.size(); ++i) {
    // One beyond the tolerance is not nearest to anything; one exactly at it still counts.
    double square =
        std::nextafter(tolerance * tolerance, std::numeric_limits<double>::infinity()) * (1 + 1e-15);
    // The vertex itself is excluded by its place and not by its position, so another vertex at the
    // same point is found. The bound is slightly wider than the tolerance and stays above zero
    // even where the square underflows; the distance itself decides afterwards.
    const int nearest = tree.FindNearest(points[i], square, [&](int other) { return other != int(i); });
    if (nearest < 0 || points[i].DistanceTo(points[nearest]) > tolerance) continue;
    result = S_FALSE;
    // Each vertex is logged with its nearest one only. For vertices at 0, 1 and 1.5 on a line and
    // a tolerance of 2, the entries are 0 with 1, 1 with 1.5, and 1.5 with 1.
    Poly::GetGeoDiagnosis(body)->LogError(CloseVertices, vertices[i], vertices[nearest]);
  }
  return result;
}

HRESULT QORPolyBodyGeoChecker::EndProgress(HRESULT result) const {
  // Reports the end of the work. A callback that refuses even this last step still turns the
  // outcome into E_ABORT, while an earlier failure is passed on without asking.
  return SUCCEEDED(result) && _progress && !_progress->SetProgress(100.0, 100.0) ? E_ABORT : result;
}

HRESULT QORPolyBodyGeoChecker::CheckSelfIntersecting(QORPolyBody& body,
                                                     const QORTolerance& toleranceSet) const {
  QORPolyBodyGeoDiagnosis& diagnosis = *Poly::GetGeoDiagnosis(body);
  const auto bridge = zul::MakeShared<QORPolyGeoCheckSelfClearanceBridge>(diagnosis, _observers);
  QORPolyBodySelfIntersector check(body, toleranceSet);
  check.ForceNumberOfThreads(_nbThreads);
  if (_computeCurves) check.ComputeCurves();
  check.OptimizeCheckWithTags(!_force);
  check.RegisterObserver(bridge.get());
  check.SetProgressCallback(_progress.get());
  unsigned char intersects = 0;
  const HRESULT result = bridge->Judge(check.Check(intersects));
  if (FAILED(result)) return result;
  // This entry names no faces and stands for the whole body; the bridge has logged the pairs of
  // faces it was told about.
  if (intersects) diagnosis.LogError(Intersection);
  return EndProgress(intersects ? S_FALSE : S_OK);
}

HRESULT QORPolyBodyGeoChecker::CheckSelfIntersectingAndContact(QORPolyBody& body, double tolerance,
                                                               const QORTolerance& toleranceSet) const {
  if (!(tolerance > 0)) return E_INVALIDARG;
  QORPolyBodyGeoDiagnosis& diagnosis = GetDiagnosis(body, tolerance);
  const auto bridge = zul::MakeShared<QORPolyGeoCheckSelfClearanceBridge>(diagnosis, _observers);
  QORPolyBodySelfClearance check(body, toleranceSet);
  check.ForceNumberOfThreads(_nbThreads);
  check.ComputeCurvesAndTriangles();
  check.RegisterObserver(bridge.get());
  check.SetProgressCallback(_progress.get());
  unsigned char findings = 0;
  const HRESULT result = bridge->Judge(check.Check(tolerance, findings));
  if (FAILED(result)) return result;
  // The findings are bits, so one run can log both an intersection and a contact. After a failure
  // or a stop neither is logged here, but what the bridge has already logged stays.
  if (findings & QORPolyIntersectionChecker::Intersection) diagnosis.LogError(Intersection);
  if (findings & QORPolyIntersectionChecker::TooClose) diagnosis.LogError(Contact);
  return EndProgress(findings ? S_FALSE : S_OK);
}

HRESULT QORPolyIsGeoValid(const QORPolyBody& body, double tolerance) {
  // Set if the records on the body do not answer for this tolerance. Then a full check with
  // default settings runs and leaves new records behind.
  bool needsCheck = false;
  const HRESULT known = QORPolyBodyGeoServicesHelper::IsGeoValid(body, tolerance, needsCheck);
  // The check changes nothing but the records of checks that hang on the body.
  return needsCheck ? QORPolyBodyGeoChecker().FullCheck(const_cast<QORPolyBody&>(body), tolerance) : known;
}
