/*
 * Takes snapshots of winding numbers and of jumps, and writes the jumps back later. A snapshot of
 * an untouched face holds one value per operand, that of a touched face holds values by triangle.
 * RestoreWNInfo needs what RetrieveMultInfo saved; the numbers from RetrieveWNInfo are not read
 * here. The saved maps are keyed by face pointers, so the faces have to outlive them.
 */
#include "PolyOverlayWNSnapshots.h"

#include "PolyOverlayTriangleState.h"
#include "PolyOverlayTriangleStateTable.h"
#include "PolyOverlayWholeFaces.h"

namespace PolyOverlay {

namespace {

using OperandFilter = std::function<bool(int operand)>;

// Jumps of 0 are left out for a touched face. RestoreTriangles therefore has to clear before it
// writes.
FaceMultInfo SaveJumps(QORPolyOverlayFace* face) {
  FaceMultInfo info;
  if (face->IsUntouched()) {
    info.ofFace = face->jump;
    return info;
  }
  const TriangleStateTable& table = *face->GetTriangleStateTable();
  info.lastTriangle = face->mesh->GetMaxTriangleIndex();
  for (const int triangle : QORIPolyMeshTriangleIterator(*face->mesh))
    table.ForEachStoredOperand(triangle, [&](int operand) {
      if (const int jump = table.GetFirstWN(triangle, operand))
        info.ofTriangles.push_back({triangle, operand, jump});
    });
  return info;
}

// The face may have been touched since the snapshot. Its triangles then each get the former jump
// of the face, and the face keeps the same value. An empty filter lets every operand through.
void RestoreWholeFace(QORPolyOverlayFace* face, const std::vector<int>& jumps, const OperandFilter& filter) {
  for (int operand = 0; operand < std::ssize(jumps); ++operand) {
    if (filter && !filter(operand)) continue;
    ForEachTriangleOrWhole(face, [&](QORPolyOverlayFace*, int triangle) {
      StoreJump(face, triangle, operand, jumps[operand]);
      return S_OK;
    });
    face->jump[operand] = jumps[operand];
  }
}

void RestoreTriangles(QORPolyOverlayFace* face, const FaceMultInfo& info, const OperandFilter& filter) {
  if (face->IsUntouched()) return;
  TriangleStateTable& table = *face->GetTriangleStateTable();
  std::vector<int> written;
  for (const int triangle : QORIPolyMeshTriangleIterator(*face->mesh)) {
    // Triangles numbered above the snapshot's last one were not part of it and keep their jumps.
    // Stopping here relies on ascending indices.
    if (triangle > info.lastTriangle) break;
    written.clear();
    table.ForEachStoredOperand(triangle, [&](int operand) {
      if (table.GetFirstWN(triangle, operand) != 0 && (!filter || filter(operand)))
        written.push_back(operand);
    });
    // The operands are gathered first and cleared afterwards, so the table does not change while
    // its stored operands are being visited.
    for (const int operand : written) table.SetFirstWN(triangle, operand, 0);
  }
  for (const FaceMultInfo::Jump& jump : info.ofTriangles)
    if (!filter || filter(jump.operand)) table.SetFirstWN(jump.triangle, jump.operand, jump.value);
}

}  // namespace

void RetrieveWNInfo(const QORPolyBodyOverlay& overlay, std::map<QORPolyOverlayFace*, FaceWNInfo>& saved) {
  for (QORPolyOverlayFace* face : CollectFaceCells(overlay)) {
    // Anything saved earlier for this face is discarded.
    FaceWNInfo& info = saved[face] = {};
    const auto read = [&](int triangle, int operand) {
      std::pair<int, int> sides;
      GetTriangleSecondAndTotalWN(face, triangle, operand, sides.first, sides.second);
      return sides;
    };
    for (int operand = 0; operand < overlay.GetNbOperands(); ++operand) {
      if (face->IsUntouched()) {
        info.ofFace.push_back(read(0, operand));
        continue;
      }
      // The outer index is the operand, the inner one the triangle. Gaps in the numbering of the
      // triangles stay at (0, 0).
      auto& values = info.ofTriangles.emplace_back(face->mesh->GetMaxTriangleIndex() + 1);
      for (const int triangle : QORIPolyMeshTriangleIterator(*face->mesh))
        values[triangle] = read(triangle, operand);
    }
  }
}

void RetrieveMultInfo(const QORPolyBodyOverlay& overlay, std::map<QORPolyOverlayFace*, FaceMultInfo>& saved) {
  for (QORPolyOverlayFace* face : CollectFaceCells(overlay)) saved[face] = SaveJumps(face);
}

void RestoreWNInfo(QORPolyBodyOverlay&, const std::map<QORPolyOverlayFace*, FaceMultInfo>& saved,
                   const OperandFilter& filter) {
  // A filled ofFace marks a face that was untouched when saved, whatever it is now.
  for (const auto& [face, info] : saved)
    if (!info.ofFace.empty())
      RestoreWholeFace(face, info.ofFace, filter);
    else
      RestoreTriangles(face, info, filter);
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
