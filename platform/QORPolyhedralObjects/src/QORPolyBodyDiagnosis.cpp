/*
 * Keeps the errors found in a body as layers of that body. Two diagnoses of one class can stand
 * side by side, told apart by their class ids. Poly::IsValid only reads the first of them and runs
 * no check.
 */
#include "QORPolyBodyDiagnosis.h"

#include <algorithm>

void QORPolyBodyDiagnosis::LogError(int code, const QORPolyCell* first, const QORPolyCell* second) {
  Error error{code, 0, {}, {}};
  for (const QORPolyCell* const cell : {first, second}) {
    // A null cell leaves no gap: if only the second is given, it takes the first place.
    if (!cell) continue;
    error.dimensions[error.nbCells] = cell->GetDimension();
    error.tags[error.nbCells++] = cell->GetTag();
  }
  _errors.push_back(error);
}

bool QORPolyBodyDiagnosis::HasFatalErrors() const {
  // Odd codes are fatal: 5 is, 6 is not.
  return std::any_of(_errors.begin(), _errors.end(), [](const Error& error) { return error.code & 1; });
}

namespace {

constexpr QORPolyClassId DiagnosisId{"5B0C1A52-7E0F-4C5A-9A51-2A0B6D1E0007"};
constexpr QORPolyClassId GeoDiagnosisId{"5B0C1A52-7E0F-4C5A-9A51-2A0B6D1E0008"};

QORPolyBodyDiagnosis* Find(const QORPolyBody& body, const QORPolyClassId& id) {
  return dynamic_cast<QORPolyBodyDiagnosis*>(body.GetLayers().Find(id).get());
}

QORPolyBodyDiagnosis* FindOrMake(QORPolyBody& body, const QORPolyClassId& id) {
  if (auto* const held = Find(body, id)) return held;
  const auto made = zul::MakeShared<QORPolyBodyDiagnosis>(id);
  // The body's layers must hold the new diagnosis, since the local pointer ends with this function
  // and the caller gets a bare one.
  body.GetLayers().Add(made.get());
  return made.get();
}

}  // namespace

QORPolyBodyDiagnosis* Poly::GetDiagnosis(QORPolyBody& body) { return FindOrMake(body, DiagnosisId); }
QORPolyBodyGeoDiagnosis* Poly::GetGeoDiagnosis(QORPolyBody& body) { return FindOrMake(body, GeoDiagnosisId); }
QORPolyBodyGeoDiagnosis* Poly::FindGeoDiagnosis(const QORPolyBody& body) {
  return Find(body, GeoDiagnosisId);
}

HRESULT Poly::IsValid(const QORPolyBody& body) {
  const QORPolyBodyDiagnosis* const diagnosis = Find(body, DiagnosisId);
  // A body that was never diagnosed counts as valid.
  if (!diagnosis) return S_OK;
  if (diagnosis->HasFatalErrors()) return E_FAIL;
  // All codes of `QORPolyBodyChecker` have it. The others tell what a sound body is not fit for.
  constexpr int Anomaly = 2;
  const auto isAnomaly = [](const QORPolyBodyDiagnosis::Error& error) { return error.code & Anomaly; };
  // The second bit decides: code 6 gives S_FALSE, while code 4 still gives S_OK.
  return std::ranges::any_of(diagnosis->GetErrors(), isAnomaly) ? S_FALSE : S_OK;
}
