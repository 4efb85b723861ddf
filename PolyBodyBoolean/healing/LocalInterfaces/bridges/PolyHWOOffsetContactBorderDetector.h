#pragma once

#include <array>
#include <map>
#include <memory>
#include <vector>

#include "PolyHWOShellOriginObserver.h"
#include "PolyOverlayContactRecord.h"
#include "PolyOverlayGapChains.h"
#include "QORMathBox.h"
#include "QORPolyIndexLinkedList.h"
#include "QORPolyOverlayTriangleKDTree.h"

class QORPolyOverlayClusterManager;
class QORTolerance;

namespace Poly::HWO {

/// Finds the borders of the areas where the sheets of an overlay come near each other, without tolerant
/// geometry: the operands are thickened, the shells are intersected exactly, and each closed curve of that is
/// carried back to the two sheets and cut into them. One object serves one run.
class OffsetContactBorderDetector {
 public:
  /// Each operand is made manifold, and thickened by the distance to both sides. The nodes of the curves lie
  /// on points between a tip of one sheet and one of the other, which stay in the overlay. The cluster
  /// manager serves the cut.
  HRESULT Run(QORPolyBodyOverlay& overlay, double distance, const QORTolerance& tolerance,
              std::shared_ptr<QORPolyOverlayClusterManager> clusterManager,
              std::vector<QORPolyIndexLinkedList>& curves);

 private:
  /// The triangle of an operand under a triangle of its shell, and the corner of it under each corner.
  struct ShellOrigin {
    PolyOverlay::Triangle triangle;
    std::array<int, 3> corners{};
  };

  /// A thickened operand.
  struct OffsetShell {
    /// Gets the operand that the shell is in the overlay of all shells.
    HRESULT Prepare(QORPolyOverlayOperand& operand);
    /// The triangle is null for a face that is not of the shell.
    ShellOrigin GetOrigin(const QORPolyOverlayFace& face, int triangle) const;

    QORPolyOverlayOperand* source = nullptr;
    std::unique_ptr<ShellOriginObserver> origins;
    zul::SharedPtr<QORPolyBody> body;
    std::vector<PolyOverlay::Triangle> triangles;
    QORMathBox box;
    std::unique_ptr<QORPolyOverlayTriangleKDTree> tree;
  };

  /// Tells a point of the shells' intersection: for each side the tips, ascending and filled up with null
  /// keys, of the smallest element of the shell that holds it.
  using PointId = std::array<std::array<PolyOverlay::Tip, 3>, 2>;
  /// Tips that face each other, one on each sheet.
  using TipPair = std::array<QORPolyOverlayTip*, 2>;
  class CurveTipMergeObserver;

  // PolyHWOOffsetShells.cpp
  HRESULT BuildOffsetShells(QORPolyBodyOverlay& overlay, double distance);
  HRESULT GetContacts(QORPolyBodyOverlay& shells);
  HRESULT AddShellContact(const QORPolyBodyOverlay& shells, const PolyOverlay::ContactRecord& contact,
                          const std::array<const OffsetShell*, 2>& pair);

  // PolyHWOOffsetContactBorderDetector.cpp
  std::vector<PolyOverlay::GapChain> GetClosedChains() const;
  HRESULT GetConformalCurves(QORPolyBodyOverlay& overlay, const std::vector<PolyOverlay::GapChain>& chains);
  HRESULT BuildBorderCurves(QORPolyBodyOverlay& overlay, std::vector<QORPolyIndexLinkedList>& curves);

  std::vector<OffsetShell> _shells;
  /// By start and end; each both ways and with either side first.
  std::map<PointId, std::map<PointId, PolyOverlay::GapSegment>> _segments;
  std::vector<std::vector<TipPair>> _conformalChains;
};

}  // namespace Poly::HWO
