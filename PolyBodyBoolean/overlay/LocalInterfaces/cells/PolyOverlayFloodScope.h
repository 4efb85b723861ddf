#pragma once

#include <optional>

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

/// Clears the flood marks for a flood that may or may not run inside the scope of its caller. Without such a
/// scope it opens one.
class FreshFloodMarks {
 public:
  explicit FreshFloodMarks(QORPolyBodyOverlay& overlay);

 private:
  std::optional<FloodScope> _scope;
};

}  // namespace PolyOverlay
