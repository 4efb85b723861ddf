#include "PolyOverlayWNSnapshots.h"

#include "PolyOverlayTriangleState.h"
#include "PolyOverlayWholeFaces.h"

namespace PolyOverlay {

namespace {

/// `read(face, triangle, operand)` returns the value that is to be saved.
template <class Info, class Read>
void Retrieve(const QORPolyBodyOverlay& overlay, std::map<QORPolyOverlayFace*, Info>& saved, Read read) {
  for (QORPolyOverlayFace* face : CollectFaceCells(overlay)) {
    Info& info = saved[face] = {};
    for (int operand = 0; operand < overlay.GetNbOperands(); ++operand) {
      if (face->IsUntouched()) {
        info.ofFace.push_back(read(face, 0, operand));
        continue;
      }
      auto& values = info.ofTriangles.emplace_back(face->mesh->GetMaxTriangleIndex() + 1);
      for (const int triangle : QORIPolyMeshTriangleIterator(*face->mesh))
        values[triangle] = read(face, triangle, operand);
    }
  }
}

void RestoreJumps(QORPolyOverlayFace* face, const FaceMultInfo& info, int operand) {
  const bool wasWhole = operand < std::ssize(info.ofFace);
  if (!wasWhole && (face->IsUntouched() || operand >= std::ssize(info.ofTriangles))) return;
  ForEachTriangleOrWhole(face, [&](QORPolyOverlayFace*, int triangle) {
    if (wasWhole)
      StoreJump(face, triangle, operand, info.ofFace[operand]);
    else if (triangle < std::ssize(info.ofTriangles[operand]))
      StoreJump(face, triangle, operand, info.ofTriangles[operand][triangle]);
    return S_OK;
  });
  if (wasWhole) face->jump[operand] = info.ofFace[operand];
}

}  // namespace

void RetrieveWNInfo(const QORPolyBodyOverlay& overlay, std::map<QORPolyOverlayFace*, FaceWNInfo>& saved) {
  Retrieve(overlay, saved, [](const QORPolyOverlayFace* face, int triangle, int operand) {
    std::pair<int, int> sides;
    GetTriangleSecondAndTotalWN(face, triangle, operand, sides.first, sides.second);
    return sides;
  });
}

void RetrieveMultInfo(const QORPolyBodyOverlay& overlay, std::map<QORPolyOverlayFace*, FaceMultInfo>& saved) {
  Retrieve(overlay, saved, GetTriangleFirstWN);
}

void RestoreWNInfo(QORPolyBodyOverlay& overlay, const std::map<QORPolyOverlayFace*, FaceMultInfo>& saved,
                   const std::function<bool(int operand)>& filter) {
  for (const auto& [face, info] : saved)
    for (int operand = 0; operand < overlay.GetNbOperands(); ++operand)
      if (!filter || filter(operand)) RestoreJumps(face, info, operand);
}

void ResetKeptInResult(QORPolyBodyOverlay& overlay) {
  for (QORPolyOverlayFace* face : CollectFaceCells(overlay)) {
    face->enabled = true;
    face->resultSide = 0;
    if (face->IsUntouched()) continue;
    for (const int triangle : QORIPolyMeshTriangleIterator(*face->mesh))
      SetTriangleEnabled(face, triangle, true);
  }
}

}  // namespace PolyOverlay
