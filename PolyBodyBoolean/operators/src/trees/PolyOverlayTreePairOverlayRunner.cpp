/*
 * Walks two trees down to pairs of bodies and runs an operation on the overlay of each pair.
 * ForEachBodyPair keeps the open pairs on a stack, and TreePairOverlayRunner gives it an action
 * that reuses one builder. The first failure that a retry does not mend ends the walk.
 */
#include "PolyOverlayTreePairOverlayRunner.h"

#include <algorithm>
#include <array>
#include <vector>

#include "QORBVHNodePairDescent.h"
#include "QORPolyBVHAttribute.h"
#include "QORPolyBodyOverlayBuilder.h"
#include "QORPolyBodyOverlayOptions.h"

namespace PolyOverlay {

HRESULT ForEachBodyPair(const QORBVHNodeConst& first, const QORBVHNodeConst& second,
                        const QORBVHNodePairDescent& descent, bool allPairs, const BodyPairAction& action) {
  const auto isBody = [](const QORBVHNodeConst* node) {
    return QORPolyBVHAttribute::Get(*node) && QORPolyBVHAttribute::Get(*node)->GetPolyBody();
  };
  for (std::vector<std::array<const QORBVHNodeConst*, 2>> pending{{&first, &second}}; !pending.empty();) {
    std::array<const QORBVHNodeConst*, 2> pair = pending.back();
    pending.pop_back();
    if (isBody(pair[0]) && isBody(pair[1])) {
      if (const HRESULT code = action(*pair[0], *pair[1]); FAILED(code)) return code;
      continue;
    }
    // Opens the first node until it is a body (split = 0), then the second (split = 1). A node
    // with neither body nor children drops its pair.
    const int split = isBody(pair[0]);
    const std::span<const QORBVHNodeConst> children = pair[split]->GetChildren();
    // Pushed backwards, so that the first child is on top and is visited first.
    for (auto child = children.rbegin(); child != children.rend(); ++child) {
      pair[split] = &*child;
      if (allPairs || descent.Clash(*pair[0], *pair[1])) pending.push_back(pair);
    }
  }
  return S_OK;
}

HRESULT TreePairOverlayRunner::Run(const QORBVHNodeConst& first,
                                   const QORMathTransformation* firstTransformation,
                                   const QORBVHNodeConst& second,
                                   const QORMathTransformation* secondTransformation,
                                   OverlayOperation& operation, QORPolyOverlayDebug* debug) const {
  const double reach = std::max(options.GetReclassificationTolerance(),
                                options.DoTolerant() ? options.GetOverlayingTolerance() : 0);
  const QORBVHNodePairDescent descent(firstTransformation, secondTransformation, reach);
  // The descent tests children only, so the roots are tested here.
  if (!allPairs && !descent.Clash(first, second)) return S_OK;
  QORPolyBodyOverlayBuilder builder(options, debug);
  return ForEachBodyPair(
      first, second, descent, allPairs, [&](const QORBVHNodeConst& a, const QORBVHNodeConst& b) {
        HRESULT code =
            builder.RunOnTrees(a, b, firstTransformation, secondTransformation, /*postProcess=*/false);
        if (SUCCEEDED(code)) code = operation.Run(*builder.GetOverlay(), builder.GetTransformation(), debug);
        builder.Reset();
        // The builder is already reset when the retry starts, and the retry's code replaces the
        // failure.
        if (FAILED(code) && retry) code = retry(a, b);
        return FAILED(code) ? E_FAIL : S_OK;
      });
}

}  // namespace PolyOverlay
