#pragma once

#include <gtest/gtest.h>

#include <set>

#include "Bodies.h"
#include "Measures.h"
#include "Overlays.h"
#include "PolyOverlayConsistency.h"
#include "PolyOverlayCreation.h"
#include "PolyOverlayIterators.h"
#include "PolyOverlayKeyQueries.h"
#include "PolyOverlayTriangleState.h"
#include "QORPolyBodyGeoChecker.h"
#include "QORPolyBodyOperandInfo.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayIterativeBuilder.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyOverlayOperand.h"

namespace test {

/// An overlay of solids, and the judge of what cutting has made of them. It knows nothing of winding numbers.
class CutSolids {
 public:
  /// With `withEdges` each solid has up to six faces, by the directions in which its triangles look; else
  /// one.
  explicit CutSolids(std::vector<Soup> solids, bool withEdges = false,
                     const QORPolyBodyOverlayOptions& options = {})
      : _solids(std::move(solids)) {
    std::vector<QORPolyBodyOperandInfo> operands;
    for (const Soup& solid : _solids) {
      _bodies.push_back(withEdges ? MakeBody(solid, FacesByDirection(solid), true) : MakeBody(solid));
      operands.push_back({_bodies.back().get(), nullptr, static_cast<int>(operands.size())});
    }
    const QORMathTransformation* frame = nullptr;
    EXPECT_EQ(PolyOverlay::ComputeOverlayRange(std::make_shared<QORPolyBodyOverlayOptions>(options), operands,
                                               overlay, frame, nullptr),
              S_OK);
    PolyOverlay::InitializeMultiplicities(*overlay, false);
  }

  /// The triangles in play, each as often as it counts for this operand.
  Soup GetOperand(int index) const {
    Soup soup;
    for (const PolyOverlay::Triangle& key : PolyOverlay::OverlayFaceIterator(*overlay)) {
      if (!PolyOverlay::IsInPlay(*overlay, key)) continue;
      const int jump = PolyOverlay::GetTriangleFirstWN(overlay->GetFace(key.cellId), key.triangle, index);
      const int first = static_cast<int>(soup.points.size());
      soup.points.resize(first + 3);
      PolyOverlay::GetTrianglePositions(*overlay, key, &soup.points[first]);
      soup.triangles.insert(soup.triangles.end(), std::abs(jump),
                            {first, first + (jump > 0 ? 1 : 2), first + (jump > 0 ? 2 : 1)});
    }
    return soup;
  }

  /// The books are in order, and each operand is as closed and as large as before.
  testing::AssertionResult AreIntact(double precision = 1e-12) const {
    std::ostringstream report;
    if (!PolyOverlay::CheckBookkeeping(*overlay, report)) return testing::AssertionFailure() << report.str();
    if (overlay->GetNbImplicitTips() + overlay->GetNbImplicitBars() > 0)
      return testing::AssertionFailure() << "something is still implicit";
    const double size = overlay->GetBox().GetDiagonal().Norm();
    for (int i = 0; i < overlay->GetNbOperands(); ++i) {
      const Soup cut = GetOperand(i);
      if (!IsClosed(Welded(cut))) return testing::AssertionFailure() << "operand " << i << " is open";
      if (std::abs(Volume(cut) - Volume(_solids[i])) > precision * size * size * size)
        return testing::AssertionFailure() << "operand " << i << " has another size";
    }
    return testing::AssertionSuccess();
  }

  /// They are intact, and no two triangles meet except in common corners and edges, or as equals.
  testing::AssertionResult Agree(double precision = 1e-12) const {
    if (const testing::AssertionResult areIntact = AreIntact(precision); !areIntact) return areIntact;
    std::vector<Soup> operands;
    for (int i = 0; i < overlay->GetNbOperands(); ++i) operands.push_back(GetOperand(i));
    Soup all = Welded(Together(operands));
    std::set<std::set<int>> seen;
    std::erase_if(all.triangles, [&](const std::array<int, 3>& corners) {
      return !seen.emplace(corners.begin(), corners.end()).second;
    });
    if (QORPolyBodyGeoChecker().CheckSelfIntersecting(*MakeBody(all)) != S_OK)
      return testing::AssertionFailure() << "triangles still cross";
    return testing::AssertionSuccess();
  }

  std::shared_ptr<QORPolyBodyOverlay> overlay;

 private:
  std::vector<Soup> _solids;
  std::vector<zul::SharedPtr<QORPolyBody>> _bodies;
};

}  // namespace test
