#pragma once

#include <memory>

#include "PolyOverlayForward.h"
#include "QORPolyBVHAttribute.h"

namespace PolyOverlay {

/// Leads from a node of a tree over overlay cells back to its cell. The node of the cell has one, and so has
/// each leaf below it; the items of a face are the numbers of its triangles.
class CellBVHAttribute final : public QORPolyBVHAttribute {
 public:
  using Volume = std::shared_ptr<const QORPolyBoundingVolume>;

  explicit CellBVHAttribute(QORPolyOverlayCell* cell, Volume volume = nullptr,
                            std::span<const QORBVHItem> items = {})
      : _cell(cell), _volume(std::move(volume)), _items(items) {}

  /// Null for a node that stands for several cells, and in trees over other things.
  static const CellBVHAttribute* Get(const QORBVHNodeConst& node) {
    return dynamic_cast<const CellBVHAttribute*>(node.GetAttribute());
  }
  /// The face that a node of a tree over overlay cells stands for or lies in, or null.
  static QORPolyOverlayFace* GetOverlayFace(const QORBVHNodeConst& node);

  QORPolyOverlayCell* GetOverlayCell() const { return _cell; }
  /// What encloses the whole cell besides the node's box; null when the tree was built without.
  const QORPolyBoundingVolume* GetVolume() const { return _volume.get(); }

  /// The caller's cell.
  QORPolyCell* GetCell() const override;
  /// The cell of the working body, since the items are numbered as in its mesh.
  QORPolyCell* GetOwnerCell() const override;
  /// The whole mesh of the face as it is now, also on a leaf.
  QORIPolySurface* GetSurface(bool whole = false) const override;
  std::span<const QORBVHItem> GetItems() const override { return _items; }
  std::unique_ptr<QORBVHAttribute> NewLeaf(std::span<const QORBVHItem> items) const override {
    return std::make_unique<CellBVHAttribute>(_cell, _volume, items);
  }

 private:
  QORPolyOverlayCell* _cell;
  Volume _volume;
  std::span<const QORBVHItem> _items;
};

}  // namespace PolyOverlay
