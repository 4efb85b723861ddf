#pragma once

#include <memory>

#include "QORPolyBody.h"
#include "QORPolyBodyOperandInfo.h"

class QORPolyBodyNaryObserver;
class QORSoftwareConfiguration;

/// Keeps the part of a body that lies inside a solid.
///
///     QORPolyBodyClipping clipping;
///     if (SUCCEEDED(clipping.Clip({&body, nullptr, 0}, {&solid, &placement, 1})))
///       result = clipping.GetResult();
///
/// Where the body is a solid too, the result is closed by pieces of the clipping solid's faces. Faces of the
/// body that lie on the boundary of the clipping solid stay, also those that touch it from outside: these
/// become faces without a volume. Wires and points are not kept.
///
/// The bodies are cut on exact points, which are rounded only in the result. If that would make it cross
/// itself, as where turned faces lie in one plane, what differs by rounding only is taken for equal. The
/// bodies are never changed, and should not cross themselves. The result stands in the frame of the first.
/// Copies of an operator share its settings and its result, and are used by one thread at a time.
class QOR_EXPORT QORPolyBodyClipping {
 public:
  QORPolyBodyClipping();

  void Set(const zul::SharedPtr<QORSoftwareConfiguration>& configuration);
  /// All work is done on the calling thread. The result is the same.
  void SetDisableMT(bool on);
  /// The result is one face on one mesh, without edges and without the faces that only touch from outside.
  /// That is quicker, and the observer hears nothing. The mesh may be empty, and may cross itself by the
  /// rounding of its points.
  void SetOneMeshResult(bool on);
  /// Operands that `Poly::IsValid` rejects are taken all the same.
  void SetAcceptNonManifoldElement(bool on);
  /// Not owned; may be null.
  void SetObserver(QORPolyBodyNaryObserver* observer);

  /// Forgets the last result. E_FAIL when the tags are equal, the clipping body is anything but a solid, or
  /// the surface of a solid is not closed.
  HRESULT Clip(const QORPolyBodyOperandInfo& body, const QORPolyBodyOperandInfo& solid);
  /// Null when nothing lies inside. A body that lies inside without touching the boundary is not copied: it
  /// is ITSELF the result, and the observer hears nothing.
  zul::SharedPtr<QORPolyBody> GetResult() const;

 private:
  class Impl;
  std::shared_ptr<Impl> _implementation;
};
