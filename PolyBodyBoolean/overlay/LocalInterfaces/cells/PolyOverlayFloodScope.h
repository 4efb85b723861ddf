#pragma once

#include "PolyOverlayForward.h"

namespace PolyOverlay {

/// Owns the flood marks of all faces of an overlay while it lives: they are clear when it begins and when it
/// has ended. A flood and its caller both read the marks, so the caller opens the scope. Only one may be open
/// at a time. Result faces are left alone.
class FloodScope {
 public:
  explicit FloodScope(QORPolyBodyOverlay& overlay);
  FloodScope(const FloodScope&) = delete;
  FloodScope& operator=(const FloodScope&) = delete;
  ~FloodScope();

  /// Clears all marks, for another flood in the same scope.
  void Clear();
  static bool IsOpen(const QORPolyBodyOverlay& overlay);

 private:
  QORPolyBodyOverlay& _overlay;
};

}  // namespace PolyOverlay
