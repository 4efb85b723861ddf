/*
 * Finds where the triangles of one operand meet or come too close to each other. The tree yields
 * couples of leaves, the caller's filter thins them out, and the checker reports what it finds in
 * the rest to an observer, which is flushed at the end. The mode decides both how far apart leaves
 * may lie and what the checker looks for, so the two have to agree.
 */
#include "PolyOverlaySelfIntersections.h"

#include "PolyHWOSelfIntersectionObserver.h"
#include "QORPolyBVHDescentSelf.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyIntersectionChecker.h"
#include "QORPolyOverlayDebug.h"

using namespace Poly::Overlay::Debug;

namespace PolyOverlay {

namespace {

using Observer = Poly::HWO::SelfIntersectionObserver;
using Checker = QORPolyIntersectionChecker;

HRESULT Check(const QORPolyBodyOverlay& overlay, std::vector<Checker::Couple> couples, Observer& observer,
              unsigned mode, QORProgressCallback* progress) {
  const QORPolyBodyOverlayOptions& options = overlay.GetOptions();
  Checker checker(std::move(couples),
                  options.GetGMTolerance() ? *options.GetGMTolerance() : QORGetDefaultTolerance());
  checker.ForceNumberOfThreads(overlay.GetThreadMode() == Poly::CallingThread ? 1 : 0);
  checker.SetProgressCallback(progress);
  checker.RegisterObserver(&observer);
  if (mode & Observer::Clearances) {
    checker.SetClearance(options.GetOverlayingTolerance());
    checker.SetCheckerOptions(Checker::Clearance | Checker::Outlines);
  } else {
    checker.SetCheckerOptions(Checker::AllIntersections | Checker::Outlines);
  }
  // Only an abort stops the caller. Other codes of the checker become S_OK, so what the observer
  // has received is still flushed.
  return checker.Check() == E_ABORT ? E_ABORT : S_OK;
}

}  // namespace

HRESULT CollectSelfIntersections(QORPolyBodyOverlay& overlay, unsigned operandIndex, const QORBVHTree& tree,
                                 NodePairFilter accept, unsigned mode, QORProgressCallback* progress,
                                 QORPolyOverlayDebug* debug) {
  // Leaving before the debug stage begins keeps its begin and end in pairs.
  if (!tree.GetRoot()) return S_FALSE;
  if (debug) debug->BeginStage(eOverlay, eIntersect);
  // What the checker calls too close may lie in leaves that do not touch.
  const double reach = mode & Observer::Clearances ? overlay.GetOptions().GetOverlayingTolerance() : 0;
  std::vector<Checker::Couple> couples =
      QORPolyBVHDescentSelf(tree, QORPolyBVHDescentSelf::InsideFaces, reach)
          .FindCouples(overlay.GetThreadMode());
  // Refused couples are dropped before the checker takes over the list, so they cost no
  // intersection tests.
  std::erase_if(couples,
                [&](const Checker::Couple& couple) { return !accept(*couple.first, *couple.second); });

  const auto observer = zul::MakeShared<Observer>(overlay, operandIndex, mode);
  HRESULT code = Check(overlay, std::move(couples), *observer, mode, progress);
  // After an abort the observer is not flushed, but the debug stage is still closed with the code.
  if (SUCCEEDED(code)) code = observer->Flush();
  if (debug) debug->EndStage(eOverlay, eIntersect, &overlay, code);
  return code;
}

}  // namespace PolyOverlay
