/*
 * Runs a series of checks on a body, logs defects in its two diagnoses and returns the worst
 * answer. An empty body or one with more than triangles is turned away early. Otherwise curves,
 * shape, closedness and size follow in this order: a failure skips those after the curves, while
 * S_FALSE lets them go on so that more defects are found. The certificate is written even after a
 * failure, but not after a stop or an early exit.
 */
#include "QORPolyBodyToQORBodyChecker.h"

#include <algorithm>

#include "QORPolyBodyBoundingEdgesChecker.h"
#include "QORPolyBodyChecker.h"
#include "QORPolyBodyDiagnosis.h"
#include "QORPolyBodyGeoChecker.h"
#include "QORPolyBodyGeoServicesHelper.h"
#include "QORPolyBodyIsClosed.h"
#include "QORPolyBodyIsGeometricallyClosed.h"
#include "QORPolyBodyQueries.h"
#include "QORPolyCellQueries.h"

namespace {

/// The worse of two answers: a failure, else S_FALSE, else S_OK.
HRESULT Worse(HRESULT a, HRESULT b) { return FAILED(a) || (SUCCEEDED(b) && a != S_OK) ? a : b; }

/// A diagnosis that the shape's check did not renew may have it from last time.
void LogOnce(QORPolyBodyDiagnosis& diagnosis, int code) {
  const auto errors = diagnosis.GetErrors();
  if (std::ranges::find(errors, code, &QORPolyBodyDiagnosis::Error::code) == errors.end())
    diagnosis.LogError(code);
}

/// The others are found anew by each check, with its own tolerance; and thin triangles are no defect, though
/// a check before this one may have logged them.
bool IsAboutShape(const QORPolyBodyDiagnosis::Error& error) {
  return error.code != QORPolyBodyToQORBodyChecker::GeometricallyOpen &&
         error.code != QORPolyBodyToQORBodyChecker::TooLarge &&
         error.code != QORPolyBodyGeoChecker::CloseVertices &&
         error.code != QORPolyBodyGeoChecker::NeedleOrCap;
}

HRESULT CheckShape(QORPolyBody& body, const QORTolerance& tolerance, bool full,
                   QORProgressCallback* progress) {
  bool needsCheck;
  HRESULT result = QORPolyBodyGeoServicesHelper::IsGeoValid(body, -1.0, needsCheck);
  QORPolyBodyGeoChecker checker;
  // When the checker runs, its answer replaces the one from IsGeoValid.
  if (needsCheck || full) {
    checker.SetProgressCallback(progress);
    checker.SetForceCheck(full);
    checker.SetComputeCurves(false);
    result = checker.FullCheck(body, -1.0, tolerance);
    // A stop leaves at once, before the vertices are checked, and Check passes it on without
    // writing a certificate.
    if (result == E_ABORT) return result;
  }
  result = Worse(result, checker.CheckPolyVertices(body, tolerance.GetResolution()));
  // A degenerate triangle leaves the shape valid, but it cannot be converted.
  const QORPolyBodyGeoDiagnosis& diagnosis = *Poly::GetGeoDiagnosis(body);
  // The log can make the answer worse but not better. If it holds thin triangles only, this part
  // gives S_OK; one error about the shape is enough for S_FALSE.
  const auto errors = diagnosis.GetErrors();
  return Worse(result, diagnosis.HasFatalErrors()                  ? E_FAIL
                       : std::ranges::any_of(errors, IsAboutShape) ? S_FALSE
                                                                   : S_OK);
}

HRESULT CheckCurves(const QORPolyBody& body, QORPolyBodyDiagnosis& diagnosis) {
  HRESULT result = S_OK;
  // The loop does not end at the first blocking curve, so that each of them is logged with its
  // edge.
  for (QORPolyEdge* const edge : body.GetEdges()) {
    const QORIPolyCurve* const curve = Poly::GetCurve(edge);
    if (!curve || !curve->BlocksConversion()) continue;
    diagnosis.LogError(QORPolyBodyToQORBodyChecker::BlockingCurve, edge);
    result = S_FALSE;
  }
  return result;
}

HRESULT CheckClosed(QORPolyBody& body) {
  // A solid body is judged by its bounding edges alone; the two tests below are for the others.
  if (QORPolyIsSolidBody(body) == S_OK) return QORPolyBodyBoundingEdgesChecker::Check(body);
  const bool isClosed = QORPolyBodyIsClosed::IsBodyClosed(body) == S_OK;
  const bool isGeometricallyClosed = QORPolyBodyIsGeometricallyClosed::IsBodyClosed(body) == S_OK;
  // Both answers are known by now, so a body that fails both tests gets both errors.
  if (!isClosed) Poly::GetDiagnosis(body)->LogError(QORPolyBodyToQORBodyChecker::Open);
  if (!isGeometricallyClosed)
    LogOnce(*Poly::GetGeoDiagnosis(body), QORPolyBodyToQORBodyChecker::GeometricallyOpen);
  return isClosed && isGeometricallyClosed ? S_OK : S_FALSE;
}

HRESULT CheckSize(QORPolyBody& body, const QORTolerance& tolerance) {
  QORMathBox box;
  if (const HRESULT result = QORPolyGetBoundingBox(body, nullptr, box); FAILED(result)) return result;
  // The margin forgives rounding at the limit: with a largest coordinate of 1000 and an epsilon of
  // 0.001, a box reaching 1000.0005 passes and one reaching 1000.002 does not.
  const double limit = tolerance.GetLargestCoordinate() + tolerance.GetLengthEpsilon();
  const QORMathBox space({-limit, -limit, -limit}, {limit, limit, limit});
  // Two opposite corners are enough, since both boxes lie along the axes.
  if (space.IsContaining(box.GetLow()) && space.IsContaining(box.GetHigh())) return S_OK;
  LogOnce(*Poly::GetGeoDiagnosis(body), QORPolyBodyToQORBodyChecker::TooLarge);
  return S_FALSE;
}

}  // namespace

HRESULT QORPolyBodyToQORBodyChecker::Check(QORPolyBody& body, const QORTolerance& tolerance, bool full,
                                           const QORSoftwareConfiguration* configuration,
                                           QORProgressCallback* progress) {
  // Asking also reports the progress made. Without a callback the check cannot be stopped.
  const auto isStopped = [&](double done) { return progress && !progress->SetProgress(done, 100.0); };
  if (isStopped(0)) return E_ABORT;
  HRESULT result = QORPolyBodyChecker::FullCheck(body);
  if (isStopped(14) || isStopped(16)) return E_ABORT;

  QORPolyBodyDiagnosis& diagnosis = *Poly::GetDiagnosis(body);
  if (body.GetNbFaces() + body.GetNbEdges() + body.GetNbVertices() == 0) {
    diagnosis.LogError(Empty);
    return S_FALSE;
  }
  if (!Poly::WithTriMeshOnly(body)) {
    diagnosis.LogError(NotOnlyTriangles);
    return S_FALSE;
  }
  if (diagnosis.HasFatalErrors()) result = E_FAIL;
  result = Worse(result, CheckCurves(body, diagnosis));

  if (SUCCEEDED(result)) {
    // The shape check fills the span from 16 to 90, which joins up with the values reported before
    // and after it.
    QORProgressCallback share(progress, 16, 90);
    result = Worse(result, CheckShape(body, tolerance, full, &share));
    if (result == E_ABORT) return result;
  }
  if (isStopped(90)) return E_ABORT;
  // S_FALSE counts as success here, so a body with open borders still has its size checked.
  if (SUCCEEDED(result)) result = Worse(result, CheckClosed(body));
  if (SUCCEEDED(result)) result = Worse(result, CheckSize(body, tolerance));
  constexpr int CheckedForConversion = 1;
  QORPolyBodyGeoServicesHelper::UpdateOrPutCertificate(body, configuration, CheckedForConversion,
                                                       tolerance.GetScaleCategory());
  // The work is done, so a wish to stop is ignored at this point.
  if (progress) progress->SetProgress(100.0, 100.0);
  return result;
}
