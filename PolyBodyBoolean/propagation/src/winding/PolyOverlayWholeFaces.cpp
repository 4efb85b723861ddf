/*
 * Writes values either for a whole face or for one triangle, where triangle 0 means the face. The
 * first write to a single triangle turns an untouched face into a touched one: SpreadOverTriangles
 * copies the values of the face to all its triangles, and then the one triangle is changed.
 */
#include "PolyOverlayWholeFaces.h"

#include "PolyOverlayTrianglePairTable.h"
#include "PolyOverlayTriangleState.h"
#include "PolyOverlayTriangleStateTable.h"

namespace PolyOverlay {

namespace {

/// Returns true if the face-wide value is meant; otherwise the face is a touched one afterwards.
bool WritesWholeFace(QORPolyOverlayFace* face, int triangle) {
  if (triangle != 0) SpreadOverTriangles(face);
  return triangle == 0;
}

}  // namespace

// Does nothing on a face that is touched already, so it may be called before any write to a
// triangle.
void SpreadOverTriangles(QORPolyOverlayFace* face) {
  if (!face->IsUntouched()) return;
  // This must come before the loop. StoreDisabled and StoreSideVolumes below call this function
  // again for a nonzero triangle, and return from it at once only because the face is touched by
  // then.
  face->MarkTouched();
  TriangleStateTable& table = *face->GetTriangleStateTable();
  for (const int triangle : QORIPolyMeshTriangleIterator(*face->mesh)) {
    table.SetAllWN(triangle, face->jump);
    for (int operand = 0; operand < std::ssize(face->side); ++operand) {
      const SideRecord& side = face->side[operand];
      // An operand without a fixed number passes on just its jump.
      if (!side.fixed) continue;
      table.UpdateWN(triangle, operand, side.back);
      table.SetSecondSideExcluded(triangle, operand, side.backExcluded);
      table.SetFirstSideExcluded(triangle, operand, side.frontExcluded);
    }
    if (face->reversed) table.SetInverted(triangle, -1);
    if (face->kept) table.SetForced(triangle, true);
    if (face->flags & QORPolyOverlayFace::Flag1) table.SetMarked(triangle);
    if (!face->enabled) StoreDisabled(face, triangle, face->resultSide);
    // Volume 0 means that none is known, as after ClearVolume. Skipping it also avoids making a
    // pair table for nothing.
    if (face->back != 0) StoreSideVolumes(face, triangle, face->back, face->front);
  }
  // Nobody may take the numbers of the face for those of its triangles from here on.
  face->side.assign(face->side.size(), {});
}

void StoreJump(QORPolyOverlayFace* face, int triangle, int operand, int jump) {
  if (WritesWholeFace(face, triangle))
    face->jump[operand] = jump;
  else
    SetTriangleFirstWN(face, triangle, jump, operand);
}

// With replace the former number is forgotten first, so that the new one does not meet it.
void StoreBackWN(QORPolyOverlayFace* face, int triangle, int operand, int back, bool replace) {
  if (WritesWholeFace(face, triangle)) {
    if (replace) face->side[operand] = {};
    face->SetBackWN(back, operand);
  } else {
    if (replace && GetTriangleSideFlag(face, triangle, operand))
      ClearTriangleSideFlag(face, triangle, operand);
    UpdateTriangleWN(face, triangle, back, operand);
  }
}

void StoreOrientation(QORPolyOverlayFace* face, int triangle, int sign) {
  if (WritesWholeFace(face, triangle))
    face->reversed = sign < 0;
  else
    SetTriangleOrientation(face, triangle, sign);
}

void StoreSideVolumes(QORPolyOverlayFace* face, int triangle, unsigned back, unsigned front) {
  if (WritesWholeFace(face, triangle)) {
    face->SetBackVolume(back);
    face->SetFrontVolume(front);
    return;
  }
  // The table of pairs is made on the first write, and ClearVolume frees it again.
  TrianglePairTable* const pairs =
      face->volumePairs ? face->volumePairs.get() : face->CreateVolumePairTable();
  pairs->SetFirst(triangle, back);
  pairs->SetSecond(triangle, front);
}

// A side other than 0 is recorded along with the disabling. With 0, a side stored earlier at the
// face stays as it is.
void StoreDisabled(QORPolyOverlayFace* face, int triangle, int side) {
  if (WritesWholeFace(face, triangle)) {
    face->enabled = false;
    if (side != 0) face->resultSide = side;
  } else if (side != 0) {
    SetTriangleResultSide(face, triangle, side);
  } else {
    SetTriangleEnabled(face, triangle, false);
  }
}

}  // namespace PolyOverlay
