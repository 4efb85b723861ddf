/*
 * Looks for clashes and contacts, and on request checks how stable the findings are. The check
 * runs the search as it is, then twice more through a fresh operator whose contact accuracies are
 * scaled by one plus and one minus a ratio. Records of the first run without a twin of the same
 * type in an offset run, and records that only an offset run has, lead to warnings in the list of
 * the first run. The contact settings extend the clash settings of the base operator.
 */
#include "QORPolyInterfClashContactOper.h"

#include <map>

#include "ClashBuilderFactories.h"
#include "QORIPolyInterfInputCoupleFilter.h"
#include "QORPolyInterfDecoratedTree.h"

using namespace Poly::Interferences;

namespace {

/// Scales what another chooser answers, or without one the sag.
class QORPolyInterfScaledAccuracyChooser final : public QORPolyInterfClashContactOper::AccuracyChooser {
 public:
  // The inner chooser is not owned and has to outlive this one. With a factor of 1.5 and no inner
  // chooser, a sag of 0.2 gives 0.3.
  QORPolyInterfScaledAccuracyChooser(double factor, AccuracyChooser* inner)
      : _factor(factor), _inner(inner) {}
  double ChooseAccuracy(double sag) override {
    return _factor * (_inner ? _inner->ChooseAccuracy(sag) : sag);
  }

 private:
  double _factor;
  AccuracyChooser* _inner;
};

std::pair<int, int> GetIds(const QORIPolyInterference& record) {
  return {record.GetFirstInterferingObjectId(), record.GetSecondInterferingObjectId()};
}

}  // namespace

HRESULT QORPolyInterfClashContactOper::Run() {
  TellRunBegin();
  return IsCheckingInterferenceStability() ? RunWithStablityCheck() : StandardRun();
}

HRESULT QORPolyInterfClashContactOper::Run(double additionalContactTolerance) {
  // The factory is a temporary that is gone after this call, which is one reason why RunBuilders
  // gives the recorder its factory anew in each run.
  return RunBuilders(QORPolyClashContactClearanceInterfBuilderFactory(GetContactSettings()),
                     GetContactAccuracyChooser(), additionalContactTolerance);
}

BuilderSettings QORPolyInterfClashContactOper::GetContactSettings() const {
  BuilderSettings settings = GetClashSettings();
  settings.kind = BuilderSettings::ClashContact;
  // Full result mode forces the meshes and whole contacts here. Refined areas and witness points
  // still need their own options.
  settings.contact = {.meshes = IsComputingContactMeshes() || GetFullResultMode(),
                      .isWhole = !IsPartialGeometricResultsEnabled() || GetFullResultMode(),
                      .refinedAreas = IsComputingRefinedContactAreas(),
                      .closestPoints = IsComputingWitnessPoints()};
  settings.clashAsContact = IsComputingClashAsContact();
  settings.topologicalContacts = IsComputingTopologicalContacts();
  return settings;
}

// Returns the largest additional tolerance among the objects of the set, each taken at its
// position, and 0 for a null set or one without objects.
double QORPolyInterfClashContactOper::GetMaxSag(const QORBVHTreeSet* set, AccuracyChooser& chooser) const {
  double largest = 0.0;
  if (!set) return largest;
  for (const int id : set->GetObjectIds())
    if (const QORBVHNodeConst* const object = set->GetObjectNode(id))
      largest = std::max(largest, QORPolyInterfDecoratedTree::GetAdditionalContactTolerance(
                                      *set->GetTree(*object), &chooser, set->GetPosition(*object)));
  return largest;
}

double QORPolyInterfClashContactOper::GetAdditionalContactTolerance() const {
  // It is not kept between runs: the chooser and the scenes can change without the operator hearing of it.
  AccuracyChooser* const chooser = GetContactAccuracyChooser();
  if (!chooser) return 0.0;
  const double first = GetMaxSag(GetFirstOperand(), *chooser);
  // Within one scene both objects of a pair come from the first operand.
  return first + (GetSecondOperand() ? GetMaxSag(GetSecondOperand(), *chooser) : first);
}

HRESULT QORPolyInterfClashContactOper::RunWithStablityCheck() {
  // Three runs, of which each is a third of the whole.
  const zul::SharedPtr<QORProgressCallback> steps[] = {GetStep(0, 100.0 / 3), GetStep(100.0 / 3, 200.0 / 3),
                                                       GetStep(200.0 / 3, 100)};
  HRESULT code;
  {
    // The first run reports to its own third through the member, so the member is swapped for a
    // while. The destructor puts the old callback back, also after an exception, and the copy in
    // value keeps that callback alive until then. The steps have to be made before the swap,
    // because GetStep builds on the same member.
    struct Restore {
      ~Restore() { place = value; }
      zul::SharedPtr<QORProgressCallback>&place, value;
    } const restore{_progress, _progress};
    _progress = steps[0];
    code = StandardRun();
  }
  if (FAILED(code)) return code;
  const zul::SharedPtr<QORPolyInterferenceList> list = GetResult();
  const zul::SharedPtr<QORPolyInterfWarningList> warnings = GetWarnings();
  // Both offset runs are compared with the first run and not with each other. A failure of the
  // first offset run leaves out the second.
  code = CompareWithOffsetList(*list, _sdUnstabilityRatio, *warnings, steps[1].get());
  return FAILED(code) ? code : CompareWithOffsetList(*list, -_sdUnstabilityRatio, *warnings, steps[2].get());
}

HRESULT QORPolyInterfClashContactOper::CompareWithOffsetList(const QORPolyInterferenceList& list,
                                                             double offset,
                                                             QORPolyInterfWarningList& warnings,
                                                             QORProgressCallback* progress) {
  // Declared before the other operator, which only gets its address, so that it is still there
  // when that operator is destroyed.
  QORPolyInterfScaledAccuracyChooser chooser(1 + offset, GetContactAccuracyChooser());
  // The new operator gets the operands, filters and options copied below. The stability check is
  // not among them: with it, the run would start comparisons of its own and never come to an end.
  QORPolyInterfClashContactOper other(GetTolerance());
  other.SetProgressCallback(progress);
  other.SetContactAccuracyChooser(&chooser);
  other.StopAtFirstInterference(IsStoppingAtFirstInterference());
  other.StopAtFirstClash(IsStoppingAtFirstClash());
  other.SetGranularityLevel(GetGranularityLevel());
  other.DetectInclusion(IsDetectingInclusion());
  other.CheckWaterTightness(IsCheckingWaterTightness());
  // Only object ids and interference types are read from the records of the offset run, so their
  // geometry need not be whole.
  other.EnablePartialGeometricResults(true);
  other.SetMaximalNumberOfThreads(GetMaximalNumberOfThreads());
  other.SetFirstOperand(GetFirstOperand());
  other.SetSecondOperand(GetSecondOperand());
  QORRawCollPV filters;
  GetInputCoupleFilterList(filters);
  for (void* const filter : filters)
    other.AddInputCoupleFilter(static_cast<QORIPolyInterfInputCoupleFilter*>(filter));

  if (const HRESULT code = other.Run(); FAILED(code)) return code;
  CompareWithOffsetList(list, *other.GetResult(), warnings);
  return S_OK;
}

void QORPolyInterfClashContactOper::CompareWithOffsetList(const QORPolyInterferenceList& list,
                                                          const QORPolyInterferenceList& offsetList,
                                                          QORPolyInterfWarningList& warnings) {
  // Records of the same objects stay in their order, and each is matched once.
  std::multimap<std::pair<int, int>, QORIPolyInterference::InterferenceType> unmatched;
  for (auto record = offsetList.GetIterator(); !record.End(); ++record)
    unmatched.emplace(GetIds(**record), (*record)->GetInterferenceType());

  for (auto iterator = list.GetIterator(); !iterator.End(); ++iterator) {
    const QORIPolyInterference& record = **iterator;
    const std::pair<int, int> ids = GetIds(record);
    // Equal keys keep their order of insertion, so this is the earliest record of the pair that is
    // still unmatched. If the list has two records for objects 1 and 2 and the offset list one,
    // the first takes it and the second gets a warning.
    const auto twin = unmatched.lower_bound(ids);
    const bool isFound = twin != unmatched.end() && twin->first == ids;
    // The smaller accuracy decides: with accuracies of 0.2 and 0 the pair gets a warning even if
    // its twin has the same type.
    const bool hasAccuracies = std::min(record.GetFirstObjectAccuracy(), record.GetSecondObjectAccuracy()) >
                               GetTolerance().GetLengthEpsilon();
    if (!isFound || twin->second != record.GetInterferenceType() || !hasAccuracies)
      GenerateStabilityWarning(ids.first, ids.second, warnings);
    // The twin is used up even when its type differs. Otherwise the last loop would report the
    // same change again.
    if (isFound) unmatched.erase(twin);
  }
  for (const auto& [ids, type] : unmatched) GenerateStabilityWarning(ids.first, ids.second, warnings);
}

void QORPolyInterfClashContactOper::GenerateStabilityWarning(int firstId, int secondId,
                                                             QORPolyInterfWarningList& warnings) {
  const QORPolyInterferenceWarning warning(firstId, QORPolyInterferenceWarning::Unstable, secondId,
                                           QORPolyInterferenceWarning::Unstable);
  // Observers are told before the list turns down an equal warning, so they can hear of a pair
  // more often than the list holds it.
  NotifyObservers(&warning);
  warnings.AddWarning(warning);
}

bool QORPolyInterfClashContactOper::IsHeavy() const {
  return IsComputingContactMeshes() || IsComputingRefinedContactAreas() || IsComputingIntersectionCurves() ||
         IsComputingIntersectionVolumes();
}

HRESULT QORPolyInterfClashContactOper::GuessBestMemoryConsumptionHint(MemoryConsumption& hint) {
  constexpr double ForHigh = 5, ForLow = 2, HeavyForHigh = 1.3, HeavyForLow = 3;
  // The heavy factors come to 5 * 1.3 = 6.5 for HIGH and 2 * 3 = 6 for LOW.
  hint = IsHeavy() ? GuessFromFreeMemory(ForHigh * HeavyForHigh, ForLow * HeavyForLow)
                   : GuessFromFreeMemory(ForHigh, ForLow);
  return S_OK;
}
