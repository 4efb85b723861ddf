#pragma once

#include <functional>
#include <map>
#include <utility>
#include <vector>

#include "PolyOverlayForward.h"

// Saves what the faces of an overlay know, for operators that classify one overlay several times. The faces
// must outlive the snapshots.
namespace PolyOverlay {

/// The winding numbers at the back and in front. Only one of the two members is filled.
struct FaceWNInfo {
  std::vector<std::pair<int, int>> ofFace;                    ///< by operand
  std::vector<std::vector<std::pair<int, int>>> ofTriangles;  ///< by operand and triangle number
};

/// The jumps of a face that is untouched, or else those of its triangles. Of many operands, few have one at a
/// triangle.
struct FaceMultInfo {
  struct Jump {
    int triangle, operand, value;
  };

  std::vector<int> ofFace;        ///< by operand
  std::vector<Jump> ofTriangles;  ///< those other than 0, triangle by triangle in ascending order
  int lastTriangle = 0;
};

void RetrieveWNInfo(const QORPolyBodyOverlay& overlay, std::map<QORPolyOverlayFace*, FaceWNInfo>& saved);
void RetrieveMultInfo(const QORPolyBodyOverlay& overlay, std::map<QORPolyOverlayFace*, FaceMultInfo>& saved);

/// Writes back the JUMPS of the operands that the filter accepts; an empty one accepts all. A face that has
/// been touched since gives its saved jumps to all its triangles. Newer triangles keep theirs.
void RestoreWNInfo(QORPolyBodyOverlay& overlay, const std::map<QORPolyOverlayFace*, FaceMultInfo>& saved,
                   const std::function<bool(int operand)>& filter = {});

/// Enables all triangles again, and forgets their result sides.
void ResetKeptInResult(QORPolyBodyOverlay& overlay);

}  // namespace PolyOverlay
