#pragma once

#include <optional>
#include <utility>
#include <vector>

#include "PolyOverlayComponentClassifiers.h"
#include "PolyOverlayRecords.h"

class QORBVHTree;
class QORPolyOverlayBodyBuilder;

namespace PolyOverlay {

/// The floods take an untouched face whole. This marks those that do not hang together as touched, so that
/// they are flooded triangle by triangle.
void MarkDisconnectedFaces(QORPolyOverlayOperand* operand);

/// The connected sets of triangles of one operand that no flood has reached. One face may hold several of
/// them, such as the outside of a solid and its cavities, and then cannot be decided about as a whole.
/// Needs the `FloodScope` of the floods.
class UnreachedShells {
 public:
  explicit UnreachedShells(QORPolyOverlayOperand* operand);

  /// True if a face belongs to two shells, or to a shell and to what has been reached.
  bool ShareAFace() const { return _shareAFace; }
  HRESULT AddAll(QORPolyOverlayBodyBuilder* builder, int value);
  /// Adds the shells that are no cavities, which settles them.
  HRESULT AddLumps(QORPolyOverlayBodyBuilder* builder, int value);
  /// Decides about each shell by a ray downwards. The marks of the faces do not tell, since a face may belong
  /// to several shells.
  HRESULT AddKept(QORPolyOverlayBodyBuilder* builder, const ComponentClassifier& classifier);

 private:
  struct Shell {
    enum State { Open, Waiting, Decided } state = Open;
    std::vector<std::pair<QORPolyOverlayFace*, int>> triangles;
  };
  static constexpr int NoShell = -1;

  int& ShellOf(const QORPolyOverlayFace* face, int triangle);
  void Collect(QORPolyOverlayFace* face, int triangle);
  std::optional<ComponentProbe> FindProbe(const QORBVHTree& tree, int shell);
  static HRESULT Add(Shell& shell, QORPolyOverlayBodyBuilder* builder, int value);

  QORPolyBodyOverlay& _overlay;
  std::vector<Shell> _shells;
  std::vector<std::vector<int>> _shellOf;  ///< by cell identifier and triangle
  bool _shareAFace = false;
};

}  // namespace PolyOverlay
