#pragma once

#include <span>
#include <vector>

#include "PolyOverlayForward.h"
#include "PolyOverlayTriangleListTable.h"
#include "QORResult.h"

// What the stages know about a triangle, wherever it is stored: an untouched face answers for all its
// triangles, a touched one from its tables. Setters always write the tables, which makes the face a touched
// one.
//
// For each operand, counted from 0, the *first* winding number is the jump across the triangle, the *second*
// the number at its back (the side to which the normal points), and the *total* the number in front.
namespace PolyOverlay {

// ---- in and out of play ----

/// Returns true if the triangle is OUT of play, whatever the name suggests: it has been absorbed by a
/// coinciding triangle, is flat, or has been forced out.
bool IsTriangleKept(const QORPolyOverlayFace* face, int triangle);
bool IsTriangleKept(const QORPolyBodyOverlay& overlay, const Triangle& key);
/// Returns true if it is in play. Also for a triangle of a face that is no longer there.
inline bool IsInPlay(const QORPolyOverlayFace* face, int triangle) { return !IsTriangleKept(face, triangle); }
inline bool IsInPlay(const QORPolyBodyOverlay& overlay, const Triangle& key) {
  return !IsTriangleKept(overlay, key);
}
/// Returns true if it is absorbed or flat.
bool IsTriangleKeptNotForced(const QORPolyOverlayFace* face, int triangle);
/// Returns true if it has been forced out of play, or has no face.
bool IsTriangleForced(const QORPolyOverlayFace* face, int triangle);
bool IsTriangleForced(const QORPolyBodyOverlay& overlay, const Triangle& key);
bool IsTriangleForced(const QORPolyOverlayTriangle* triangle);
void SetTriangleForced(QORPolyOverlayFace* face, int triangle);
void SetTriangleForced(const QORPolyOverlayTriangle* triangle);
/// Also forces out the triangles across its patches.
void SetTriangleForcedWithMates(QORPolyOverlayFace* face, int triangle);
/// Returns true if it has been marked as flat.
bool IsTriangleOneSided(const QORPolyOverlayFace* face, int triangle);
bool IsTriangleOneSided(const QORPolyBodyOverlay& overlay, const Triangle& key);
bool IsTriangleOneSided(const QORPolyOverlayTriangle* triangle);
/// Marks it as flat, so that `IsTriangleOneSided` answers true.
void SetTriangleSided(QORPolyOverlayFace* face, int triangle);

// ---- what the selection of a result decides ----

/// -1 when the triangle counts as turned over, else +1.
int GetTriangleOrientation(const QORPolyOverlayFace* face, int triangle);
int GetTriangleOrientation(const QORPolyBodyOverlay& overlay, const Triangle& key);
void SetTriangleOrientation(QORPolyOverlayFace* face, int triangle, int sign);
bool IsTriangleEnabled(const QORPolyOverlayFace* face, int triangle);
/// Enabling forgets the result side.
void SetTriangleEnabled(QORPolyOverlayFace* face, int triangle, bool on);
/// +1, -1, or 0 for none. Setting it disables the triangle.
int GetTriangleResultSide(const QORPolyOverlayFace* face, int triangle);
void SetTriangleResultSide(QORPolyOverlayFace* face, int triangle, int side);
/// A mark that filters keep from one stage to the next.
bool IsTriangleFlag1(const QORPolyOverlayFace* face, int triangle);
void UnsetAllFlag1Set(QORPolyBodyOverlay& overlay);
void ClearTriangleVisited(QORPolyBodyOverlay& overlay, const Triangle& key);

// ---- jumps ----

int GetTriangleFirstWN(const QORPolyOverlayFace* face, int triangle, int operand);
void GetTriangleFirstWNs(const QORPolyOverlayFace* face, int triangle, std::vector<int>& jumps);  // spare
int GetTriangleFirstWNOfOwnOperand(const QORPolyBodyOverlay& overlay, const Triangle& key);
/// The jump, or the orientation where the jump is 0.
int GetTriangleFirstWNOrSign(const QORPolyOverlayFace* face, int triangle, int operand);
/// The jump times the orientation.
int GetTriangleOrientedFirstWN(const QORPolyOverlayFace* face, int triangle, int operand);
HRESULT SetTriangleFirstWN(QORPolyOverlayFace* face, int triangle, int value, int operand);
HRESULT SetTriangleOrientedFirstWN(QORPolyOverlayFace* face, int triangle, int value, int operand);  // spare
/// E_FAIL unless there is one jump for each operand.
HRESULT SetTriangleFirstWNs(QORPolyOverlayFace* face, int triangle, std::span<const int> jumps);

// ---- winding numbers on the two sides ----

/// Returns true if they are known.
bool GetTriangleSideFlag(const QORPolyOverlayFace* face, int triangle, int operand);
void ClearTriangleSideFlag(QORPolyOverlayFace* face, int triangle, int operand);
/// These three answer E_FAIL for a touched face that has no table yet.
HRESULT GetTriangleSecondWN(const QORPolyOverlayFace* face, int triangle, int operand, int& back);
HRESULT GetTriangleTotalWN(const QORPolyOverlayFace* face, int triangle, int operand, int& front);
HRESULT GetTriangleSecondAndTotalWN(const QORPolyOverlayFace* face, int triangle, int operand, int& back,
                                    int& front);
/// One number for each operand, 0 where it is not known. S_FALSE, with the numbers of the whole face, for a
/// touched face that has no table yet.
HRESULT GetTriangleSecondWNs(const QORPolyOverlayFace* face, int triangle, std::vector<int>& backs);
HRESULT GetTriangleSecondWNs(const QORPolyBodyOverlay& overlay, const Triangle& key, std::vector<int>& backs);
HRESULT GetTriangleTotalWNs(const QORPolyOverlayFace* face, int triangle, std::vector<int>& fronts);
HRESULT GetTriangleTotalWNs(const QORPolyBodyOverlay& overlay, const Triangle& key, std::vector<int>& fronts);
/// Fixes the number at the back. One that is known already stays, without a word.
HRESULT UpdateTriangleWN(QORPolyOverlayFace* face, int triangle, int value, int operand);
/// The same with the number at the back of the triangle as its orientation turns it.
HRESULT UpdateTriangleOrientedWN(QORPolyOverlayFace* face, int triangle, int value, int operand);  // spare
/// The first side is the front, the second the back.
bool IsTriangleFirstSideIncluded(const QORPolyOverlayFace* face, int triangle, int operand);
bool IsTriangleSecondSideIncluded(const QORPolyOverlayFace* face, int triangle, int operand);
HRESULT SetTriangleFirstSideExcluded(QORPolyOverlayFace* face, int triangle, int operand, bool on);
HRESULT SetTriangleSecondSideExcluded(QORPolyOverlayFace* face, int triangle, int operand, bool on);

// ---- the volumes on the two sides, from 1; 0 while unknown ----

unsigned GetTriangleBackVolume(const QORPolyOverlayFace* face, int triangle);
unsigned GetTriangleBackVolume(const QORPolyBodyOverlay& overlay, const Triangle& key);
unsigned GetTriangleFrontVolume(const QORPolyOverlayFace* face, int triangle);
unsigned GetTriangleFrontVolume(const QORPolyBodyOverlay& overlay, const Triangle& key);
void GetTriangleSideVolumes(const QORPolyOverlayFace* face, int triangle, unsigned& back, unsigned& front);
/// The same, swapped when the triangle counts as turned over.
void GetTriangleOrientedSideVolumes(const QORPolyOverlayFace* face, int triangle, unsigned& first,
                                    unsigned& second);  // spare

// ---- filiation: the faces that a triangle stands for ----

/// Its own list together with those of the triangles across its patches.
HRESULT GetTriangleFiliation(QORPolyOverlayFace* face, int triangle, FiliationList& list);
HRESULT GetTriangleFiliation(const QORPolyBodyOverlay& overlay, const Triangle& key, FiliationList& list);
HRESULT GetTriangleOwnFiliation(QORPolyOverlayFace* face, int triangle, FiliationList& list);
HRESULT GetTriangleOwnFiliation(const QORPolyBodyOverlay& overlay, const Triangle& key, FiliationList& list);
/// As `GetTriangleFiliation`, ordered by the faces' ids, so that two of them can be compared.
HRESULT GetTriangleFiliationSet(QORPolyOverlayFace* face, int triangle, FiliationList& set);
/// Returns true if a list is stored for the triangle or for one across its patches.
bool HasTriangleFiliation(const QORPolyOverlayFace* face, int triangle);
/// Returns true if a list is stored for the triangle and its filiation names another face.
bool HasForeignFiliation(QORPolyOverlayFace* face, int triangle);
/// True for a negative operand; triangle 0 stands for the whole face.
bool HasOperandInFiliation(QORPolyOverlayFace* face, int triangle, int operand);
/// Returns true if a face of the filiation bounds a volume of its operand.
bool HasVolumeInFiliation(QORPolyOverlayFace* face, int triangle);

/// Calls `visit(face, first, second)` for each entry of the filiation, until it returns a failure.
template <class Visitor>
HRESULT IterateOnTriangleFiliation(QORPolyOverlayFace* face, int triangle, Visitor&& visit) {
  if (!face) return E_FAIL;
  if (!HasTriangleFiliation(face, triangle)) return visit(face, -1, 1);
  FiliationList list;
  HRESULT result = GetTriangleFiliation(face, triangle, list);
  for (std::size_t i = 0; i < list.size() && SUCCEEDED(result); ++i)
    result = visit(list[i].face, list[i].first, list[i].second);
  return result;
}

// ---- others ----

/// Adds the jumps and the filiation of one triangle to those of another of the same face. `sign` is -1 when
/// they turn different ways. The target stays absorbed only if the source is so too.
HRESULT MergeTriangleData(QORPolyOverlayFace* face, int target, int source, int sign);
/// Returns true if no triangle across its patches has a smaller key.
bool IsTriangleOwnReference(const QORPolyOverlayFace* face, int triangle);  // spare
/// The first triangle on the bar between two tips whose corners run from a to b. E_FAIL when there is none.
HRESULT GetTriangleAlongBar(QORPolyOverlayTip* a, QORPolyOverlayTip* b,
                            QORPolyOverlayTriangle*& triangle);  // spare
/// Runs `CheckFaceMesh` on all faces and returns the first failure.
HRESULT CheckAllOperandMeshes(QORPolyBodyOverlay& overlay, bool verbose);

}  // namespace PolyOverlay
