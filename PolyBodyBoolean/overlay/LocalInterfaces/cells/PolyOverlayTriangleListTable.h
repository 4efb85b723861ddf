#pragma once

#include <vector>

#include "PolyMap.h"
#include "PolyOverlayForward.h"
#include "PolyOverlayTriangleIndexMap.h"

namespace PolyOverlay {

/// A face that a triangle stands for. The counts are (-1, 1) when it lies there once and turns the same way,
/// (1, -1) when it turns the other way, and sums of these when it lies there more often.
struct FiliationEntry {
  QORPolyOverlayFace* face = nullptr;
  int first = 0, second = 0;
  bool operator==(const FiliationEntry&) const = default;
};
using FiliationList = std::vector<FiliationEntry>;

/// For each triangle of a face, the faces that it stands for, because it has absorbed their triangles. The
/// entry (own face, -1, 1) is implied where a list has none for the own face, so most triangles store
/// nothing.
class TriangleListTable {
 public:
  TriangleListTable(QORPolyOverlayFace* face, const TriangleIndexMap& rows) : _face(face), _rows(rows) {}

  /// The list with the implied entry. E_INVALIDARG for a triangle that is not known.
  HRESULT GetList(int triangle, FiliationList& list) const;
  /// Returns true if something is stored for the triangle.
  bool HasList(int triangle) const { return _lists.Contains(triangle); }
  /// S_FALSE for a triangle that is not known.
  HRESULT ClearList(int triangle);

  // These answer E_FAIL for a triangle that is not known.

  /// Stores the list without the entry that is implied.
  HRESULT SetList(int triangle, const FiliationList& list);
  /// Stores the list as it is.
  HRESULT SetListFrom(int triangle, FiliationList list);
  HRESULT CopyList(int target, int source);
  /// Adds `factor` times the counts of the source's list to those of the target's.
  HRESULT MergeList(int target, int source, int factor);
  /// The same with the list of a triangle of `owner`. E_INVALIDARG for a triangle that is not known.
  HRESULT AddList(int triangle, const FiliationList& list, QORPolyOverlayFace* owner, int factor);

  static bool ContainsKey(const FiliationList& list, const QORPolyOverlayFace* face);
  /// Overwrites the entry of that face or appends one.
  static void SetEntry(FiliationList& list, QORPolyOverlayFace* face, int first, int second);  // spare
  /// Adds `factor` times the counts of one list to another; nothing is implied in either.
  static void Accumulate(FiliationList& sum, const FiliationList& list, int factor);

 private:
  bool Contains(int triangle) const { return _rows.GetRow(triangle) != TriangleIndexMap::NoRow; }

  QORPolyOverlayFace* _face;
  const TriangleIndexMap& _rows;
  Poly::Map<int, FiliationList> _lists;  ///< by triangle; none of them is empty
};

}  // namespace PolyOverlay
