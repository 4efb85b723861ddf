#pragma once

#include <memory>

#include "QORPolyBody.h"
#include "QORPolyBodyOverlayOptions.h"

class QORMathTransformation;
class QORPolyBodyIntersectImpl;
class QORPolyBodyIntersectObserver;
class QORPolyBodyNaryObserver;

/// The curves along which two bodies meet, as a body of edges and vertices.
///
///     QORPolyBodyIntersect intersect;
///     QORPolyBody* curves = nullptr;
///     if (SUCCEEDED(intersect.Run(a, nullptr, b, &placement, false))) intersect.GetResult(curves, nullptr);
///
/// An edge lies on one cell of each body; a closed curve is cut into two. Between faces it runs along the
/// cross product of the first normal with the second, and along a wire as the wire does. Where faces overlap,
/// all sides of their triangles there count as curves. Single points of contact are left out, and so may be a
/// line along which the bodies only touch, unless it is an edge. A wire gives curves only with a tolerance,
/// and only where it lies on faces.
///
/// The bodies are never changed. The result stands in the frame of the first.
class QOR_EXPORT QORPolyBodyIntersect {
 public:
  /// The default options. These are not tolerant, so the tolerance changes nothing until `SetOptions` brings
  /// some that are.
  explicit QORPolyBodyIntersect(double tolerance);
  /// The options are copied; null stands for the defaults.
  explicit QORPolyBodyIntersect(const QORPolyBodyOverlayOptions* options = nullptr);
  ~QORPolyBodyIntersect();

  /// The first overlaying tolerance other than 0 that the operator has been given stays in force.
  void SetOptions(const QORPolyBodyOverlayOptions& options);

  // ---- operands: the body is counted and the transformation copied, so the caller need keep neither ----

  /// The tag names the operand to the observer; the two tags must differ.
  void AddOperand(const QORPolyBody& body, const QORMathTransformation* transformation, int tag);
  /// The tag is the operand's position, counted from 0.
  void AddOperand(const QORPolyBody& body, const QORMathTransformation* transformation = nullptr,
                  int* tag = nullptr);

  // ---- finding the contacts; with `complete` the bodies are also cut along them, which cleans the curves of
  // pieces without length ----

  HRESULT Run(const QORPolyBody& first, const QORMathTransformation* firstTransformation,
              const QORPolyBody& second, const QORMathTransformation* secondTransformation, bool complete);
  HRESULT Run(const QORPolyBody& first, const QORMathTransformation* firstTransformation, int firstTag,
              const QORPolyBody& second, const QORMathTransformation* secondTransformation, int secondTag,
              bool complete);
  /// E_FAIL unless exactly two operands were added.
  HRESULT Run(bool complete);

  /// The caller releases the result; with S_FALSE it has no cells. S_FALSE, with nothing written, also before
  /// a successful run. The observer may be null.
  HRESULT GetResult(QORPolyBody*& result, QORPolyBodyNaryObserver* observer);

  /// For a recorder of runs. It is only stored.
  void SetCaptureObserver(QORPolyBodyIntersectObserver* observer) { _captureObserver = observer; }
  QORPolyBodyIntersectObserver* GetCaptureObserver() const { return _captureObserver; }

 private:
  std::unique_ptr<QORPolyBodyIntersectImpl> _implementation;
  QORPolyBodyIntersectObserver* _captureObserver = nullptr;
};
