/*
 * Runs the plain clash search and holds what the operators built on it share: the clash settings,
 * the messages to the observer, the handling of the recorder and the guess from free memory. A run
 * tells the observer that it begins, then RunBuilders equips the recorder with a factory and a
 * chooser, lets Descent do the search and tells the observer that it ended.
 */
#include "QORPolyInterfClashOper.h"

#include <sys/resource.h>
#include <unistd.h>

#include <algorithm>
#include <fstream>
#include <string>

#include "ClashBuilderFactories.h"
#include "QORPolyInterferenceRecorder.h"

using namespace Poly::Interferences;

BuilderSettings QORPolyInterfClashOper::GetClashSettings() const {
  BuilderSettings settings;
  settings.granularity = GetGranularityLevel();
  settings.stopsAtFirstInterference = IsStoppingAtFirstInterference();
  settings.stopsAtFirstClash = IsStoppingAtFirstClash();
  settings.fullResult = GetFullResultMode();
  settings.detectsInclusion = IsDetectingInclusion();
  settings.inclusion = {IsCheckingWaterTightness(), IsCheckingInclusionInsideOpenObjects(),
                        WarningForSurfacicInclusion(), IsComputingCompleteInclusion()};
  settings.volumes = IsComputingIntersectionVolumes();
  settings.penetration = IsComputingPenetrationVectors();
  settings.penetrationDirection = GetPenetrationVectorDirection();
  settings.penetrationGranularity = GetPenetrationVectorGranularity();
  // Penetration vectors and full results switch the curves on by themselves and want them whole,
  // even when partial results are enabled.
  const bool needsWholeCurves = settings.penetration || settings.fullResult;
  settings.curves = IsComputingIntersectionCurves() || needsWholeCurves;
  settings.areCurvesWhole = !IsPartialGeometricResultsEnabled() || needsWholeCurves;
  return settings;
}

void QORPolyInterfClashOper::TellRunBegin() {
  const auto getCheckPoint = [](const QORBVHTreeSet* set) { return set ? 0 : -1; };
  if (_observer) _observer->OnRunBegin(getCheckPoint(GetFirstOperand()), getCheckPoint(GetSecondOperand()));
}

HRESULT QORPolyInterfClashOper::RunBuilders(const QORIPolyInterfBuilderFactory& factory,
                                            AccuracyChooser* chooser, double tolerance) {
  if (!_recorder)
    _recorder = std::make_unique<QORPolyInterferenceRecorder>(GetTolerance(), _configuration.get());
  // A run that stops at its first find stays on one thread, where what comes first does not depend
  // on timing.
  _recorder->AllowMultithreading(!IsStoppingAtFirstClash() && !IsStoppingAtFirstInterference());
  // Factory and chooser are set in each run, because a recorder kept from an earlier one still
  // points to objects that may be gone.
  _recorder->SetBuilderFactory(&factory);
  _recorder->SetContactAccuracyChooser(chooser);
  const HRESULT code = Descent(*_recorder, tolerance);
  // This has to follow Descent, which takes the list and the warnings out of the recorder.
  if (_releasesRecorder) _recorder.reset();
  if (_observer) _observer->OnRunEnd();
  return code;
}

/// Returns how many bytes the system can give out, those of its file cache included, or 0 where it does not
/// say.
static double GetAvailableMemory() {
  constexpr double BytesPerKilobyte = 1024;
  std::ifstream information("/proc/meminfo");
  // Each turn reads a name and a number and drops the rest of the line with the unit. A line
  // without a number in second place ends the search with 0.
  for (std::string name, unit; information >> name;) {
    double kilobytes = 0;
    if (!(information >> kilobytes)) break;
    if (name == "MemAvailable:") return kilobytes * BytesPerKilobyte;
    std::getline(information, unit);
  }
  return 0;
}

HRESULT QORPolyInterfClashOper::Run() {
  TellRunBegin();
  return RunBuilders(QORPolyClashContactClearanceInterfBuilderFactory(GetClashSettings()), nullptr, 0.0);
}

// Compares free memory with multiples of what the process uses. With 1 GB in use, several threads
// and factors of 5 and 2, more than 5 + 1 = 6 GB gives HIGH, more than 2 + 1 = 3 GB gives LOW and
// anything less MINIMUM.
QORPolyInterferenceOper::MemoryConsumption QORPolyInterfClashOper::GuessFromFreeMemory(double forHigh,
                                                                                       double forLow) const {
  constexpr double BytesPerKilobyte = 1024;
  rusage usage{};
  getrusage(RUSAGE_SELF, &usage);
  // This is the peak of the resident memory, which Linux gives in kilobytes, so memory that was
  // given back since then still counts.
  const double used = BytesPerKilobyte * static_cast<double>(usage.ru_maxrss);
  const double unused =
      static_cast<double>(sysconf(_SC_AVPHYS_PAGES)) * static_cast<double>(sysconf(_SC_PAGESIZE));
  const double forThreads = GetRealNumberOfThreads() > 1 ? used : 0.0;
  const double enough = forHigh * used + forThreads;
  if (unused > enough) return HIGH;
  // The free pages leave out the file cache that the system could give up, so the larger figure is
  // only read when they are not enough.
  const double available = std::max(unused, GetAvailableMemory());
  if (available > enough) return HIGH;
  return available > forLow * used + forThreads ? LOW : MINIMUM;
}
