#pragma once

#include <array>
#include <map>

#include "PolyFunctionRef.h"
#include "PolyMap.h"
#include "PolyOverlayForward.h"

/// The propagation numbers the regions of space that the faces of an overlay bound, from 1. These functions
/// tell which number stands for regions that have been made one, and in which volumes of the operands a
/// region lies.
namespace PolyOverlay {

/// The region that reaches to infinity.
inline constexpr int OuterVolume = 1;

/// Where a triangle lies with respect to a solid.
enum TrianglePosition : int {
  Interior = 0,  ///< the solid is on both sides
  Exterior = 1,  ///< on neither
  Boundary = 2   ///< on one
};

/// The table leads each number one step closer to its representative; a number that is not in it is its own.
int FindRepresentativeId(int id, const QORMapOfIntToInt& table);
/// The smaller of the two representatives becomes that of both.
HRESULT UniteIds(int a, int b, QORMapOfIntToInt& table);

/// Judges by the winding numbers on the two sides.
constexpr TrianglePosition ClassifyWNPair(int a, int b) {
  return (a > 0) != (b > 0) ? Boundary : a > 0 ? Interior : Exterior;
}
/// Inserts the regions beside a triangle that belong to the solid: both for an interior triangle, and for one
/// on the boundary the second when the multiplicity is positive and the first when it is negative, unless
/// that is the outer one.
void CollectVolumeIdsBySide(int multiplicity, int position, int first, int second, QORSetOfInt& ids);

using OperandVolumes = Poly::Set<QORPolyOverlayVolume*>;
/// For each region that some face bounds, the volumes of the operands that contain it.
using VolumeFiliation = std::map<int, OperandVolumes>;
using VolumeFilter = Poly::FunctionRef<bool(const QORPolyOverlayVolume&)>;

HRESULT GetVolumeFiliation(const QORPolyBodyOverlay& overlay, VolumeFiliation& result);
/// Looks only at the faces of one operand; -1 stands for all.
HRESULT GetVolumeFiliation(const QORPolyBodyOverlay& overlay, int operand, VolumeFiliation& result);
/// The same with only those volumes that the filter accepts.
HRESULT ComputeVolumeFiliation(const QORPolyBodyOverlay& overlay, int operand, VolumeFilter filter,
                               VolumeFiliation& result);

/// Sorts the operand volumes that a triangle bounds, with those that coincide with it, by the sum of their
/// multiplicities: -1 for one at its back, +1 for one in front. Triangle 0 stands for an untouched face.
HRESULT GetVolumesFromFiliation(QORPolyOverlayFace* face, int triangle, OperandVolumes& minusOne,
                                OperandVolumes& plusOne, OperandVolumes& other, VolumeFilter filter);
HRESULT GetVolumesFromFiliationOfKey(const QORPolyBodyOverlay& overlay, const Triangle& triangle,
                                     OperandVolumes& minusOne, OperandVolumes& plusOne, OperandVolumes& other,
                                     VolumeFilter filter);

/// Returns true if a face that the triangle stands for bounds an accepted volume. Of coinciding triangles
/// only the reference answers true, and only when it is in play. Triangle 0 stands for an untouched face.
bool HasFilteredVolumeInFiliation(QORPolyOverlayFace* face, int triangle, VolumeFilter filter);

/// Gives the operand's volume at the back of the face (where its normal points) and the one in front, or
/// null.
HRESULT GetFaceSideVolumes(const QORPolyOverlayFace* face, std::array<QORPolyOverlayVolume*, 2>& volumes);

}  // namespace PolyOverlay
