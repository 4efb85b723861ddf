#pragma once

#include <cstdint>

#include "PolyOverlayLevels.h"
#include "QORPolyBodyOverlayOptions.h"

/// The options of `QORPolyBodyNaryJoin`. The overlaying tolerance is the widest gap that is closed.
class QOR_EXPORT QORPolyBodyJoinOptions : public QORPolyBodyOverlayOptions {
 public:
  QORPolyBodyJoinOptions();
  explicit QORPolyBodyJoinOptions(const QORPolyBodyOverlayOptions& options);

  static QORPolyClassId GetClassID() { return QORPolyClassId("2295382F-51EF-4037-8A8E-549091CE081E"); }
  bool IsFromClassID(const QORPolyClassId& id) const override;
  bool IsJoinChangeActive(PolyOverlay::JoinLevel change) const {
    return (_joinChanges >> static_cast<int>(change)) & 1;
  }

  // These two count only at levels at which all operands are joined at once.

  /// Edges between two faces are stitched too, not only free borders.
  bool IsWithInternalEdges() const { return _withInternalEdges; }
  void WithInternalEdges(bool on) { _withInternalEdges = on; }
  /// Triangles that the stitching has made cross others are cut along them. No level turns this on.
  bool IsWithPostHealing() const { return _withPostHealing; }
  void WithPostHealing(bool on) { _withPostHealing = on; }

 private:
  friend class QORPolyBodyNaryJoinImpl;
  void UpdateLevel() override;

  std::uint32_t _joinChanges = 0;  ///< one bit for each PolyOverlay::JoinLevel
  bool _withInternalEdges = false;
  bool _withPostHealing = false;
};
