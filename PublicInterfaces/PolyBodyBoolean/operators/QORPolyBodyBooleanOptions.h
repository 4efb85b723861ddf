#pragma once

#include "QORPolyBodyOverlayOptions.h"

/// The options of `QORPolyBodyBoolean`: those of every overlay, and the choice of a route.
class QOR_EXPORT QORPolyBodyBooleanOptions : public QORPolyBodyOverlayOptions {
 public:
  QORPolyBodyBooleanOptions() = default;
  explicit QORPolyBodyBooleanOptions(const QORPolyBodyOverlayOptions& options)
      : QORPolyBodyOverlayOptions(options) {}

  /// The mesh route joins each operand into one mesh and combines these. The result has one face, without
  /// edges, vertices and volumes, and no observer is told of it.
  bool DoMeshBoolean() const { return HasFlag(MeshBooleanFlag); }
  void SetDoMeshBoolean(bool on) { SetFlag(MeshBooleanFlag, on); }

  /// Whether the overlay is used even when the environment variable SwitchOffQORPolyBodyOverlay is set.
  bool DoIgnoreLegacySwitch() const { return HasFlag(IgnoreLegacySwitchFlag); }
  void SetIgnoreLegacySwitch(bool on) { SetFlag(IgnoreLegacySwitchFlag, on); }

 private:
  static constexpr unsigned MeshBooleanFlag = 0x800, IgnoreLegacySwitchFlag = 0x1000;
};
