#pragma once

#include <functional>
#include <map>

#include "PolyOverlayCellsToDivide.h"
#include "PolyOverlayWNSnapshots.h"

class QORPolyOverlayDebug;

namespace PolyOverlay {

/// Rewrites the jumps and winding numbers of a conformal overlay of two operands, so that a combine operator
/// cuts only the cells to divide and finds each piece of the split operand on one side of the tool.
///
/// A *partition* is a volume of the overlay. A triangle of the split operand is *actif* (its flag 1) when it
/// is to be divided or bounds a partition that is. Triangle 0 stands for an untouched face throughout.
class SplitSides {
 public:
  /// `split` is the index of the operand that is split. The debug context may be null.
  SplitSides(QORPolyBodyOverlay& overlay, int split, const CellsToDivide& cells, bool keepsUntouched,
             QORPolyOverlayDebug* debug)
      : _overlay(overlay),
        _split(split),
        _tool(1 - split),
        _cells(cells),
        _keepsUntouched(keepsUntouched),
        _debug(debug) {}

  /// Gives a solid that is split its own winding numbers and partitions. Those that are turned inside out go
  /// to a neighbour, for good.
  HRESULT ComputeSplittedOperandWNAndVolume();
  /// The side is a `QORPolyBodySplitter::Side`. E_FAIL when just one is wanted and a partition lies on both.
  HRESULT ComputeWNAndMult(int side);

 private:
  using Face = QORPolyOverlayFace;
  using Filter = std::function<bool(Face*, int triangle)>;
  struct PartitionInfo {
    int windingNumber = 0;
    std::map<unsigned, int> neighbours;  ///< how many triangles lie between the two
  };
  using Partitions = std::map<unsigned, PartitionInfo>;

  bool IsSolid(int operand) const;
  bool IsOfSplit(Face* face, int triangle) const;
  bool IsEnabledAndActif(Face* face, int triangle) const;
  /// Calls `action(face, triangle)` for all that is in play and that the filter accepts.
  void ForEach(const Filter& filter, const std::function<void(Face*, int)>& action);
  HRESULT Propagate(const Filter& filter, int operand, bool numbersVolumes);
  /// The split operand gets its winding numbers anew: only these tell shells that touch from each other.
  HRESULT NumberVolumes(const Filter& filter);

  Partitions GetIdPartitionInformation(const Filter& filter);
  /// Returns true if the split operand has another winding number than 0 somewhere.
  bool EnclosesSpace();
  /// Returns by how much the volume of the solid, by its winding numbers, differs from a former one; 0 when
  /// it is no more than rounding and the tolerance explain. The volume itself is given on request.
  double GetVolumeChange(double former, double* volume = nullptr);
  /// Returns the number of partitions that had a negative winding number.
  int RemoveTwistedSplittedOperandPartition();
  HRESULT RemoveMultOnUndividedVolumeAndFlagActif();
  void DesactivateUnusefulSplitOperand(bool checkContacts, bool keepZeroMult);
  bool HasContactWithCellToDivide(Face* face, int triangle) const;
  HRESULT RemoveSmallElements(int side, const Filter& filter);
  HRESULT UpdateMultForWNConsistency(const Filter& filter);
  void ReactivateUndividedCell(const std::map<Face*, FaceWNInfo>& saved);
  HRESULT PropagateOnConnexeVolumes(int side);

  QORPolyBodyOverlay& _overlay;
  int _split, _tool;
  const CellsToDivide& _cells;
  bool _keepsUntouched;
  double _volume = 0;  ///< of the solid that is split, once it has its own winding numbers
  QORPolyOverlayDebug* _debug;
};

}  // namespace PolyOverlay
