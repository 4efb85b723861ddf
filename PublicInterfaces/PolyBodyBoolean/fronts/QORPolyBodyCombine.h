#pragma once

#include <memory>

#include "PolySet.h"
#include "QORPolyBody.h"
#include "QORPolyBodyOverlayOptions.h"

class QORMathTransformation;
class QORPolyBodyCombineImpl;
class QORPolyBodyCombineObserver;
class QORPolyBodyNaryObserver;

/// Cuts two surfaces or solids along each other and keeps of each the part on one side of the other. The
/// *right-hand side* of a face is that to which its normal points: the outside of a solid.
///
///     QORPolyBodyCombine combine;
///     if (SUCCEEDED(combine.Run(solid, nullptr, sheet, &placement)))
///       result = combine.GetResult(nullptr, QORPolyBodyCombine::eLHSLHS);
///
/// The result is a solid when both operands are, or when it takes the part of a surface that lies inside a
/// solid. A surface has to cut right through the other operand. It says nothing about the sides of what does
/// not hang together with it, so such lumps and sheets are left out, except by `eBothSides`.
///
/// The operands are never changed, and the result stands in the frame of the first. One `Run` can serve
/// several results. If it fails without a tolerance, it is made again, and takes for equal what differs by
/// rounding only, as slanted faces in one plane do.
class QOR_EXPORT QORPolyBodyCombine {
 public:
  /// Which part of the first operand stays, and which of the second.
  enum Operation : int {
    eRHSRHS = 1,  ///< for solids the union,
    eRHSLHS,      ///< the first minus the second,
    eLHSRHS,      ///< the second minus the first,
    eLHSLHS,      ///< and the intersection
    eBothSides    ///< all of both, with edges where they meet
  };

  /// The options are copied; null stands for the defaults.
  explicit QORPolyBodyCombine(const QORPolyBodyOverlayOptions* options = nullptr);
  ~QORPolyBodyCombine();

  /// They take effect with the next run.
  void SetOptions(const QORPolyBodyOverlayOptions& options);

  // ---- operands: the body is counted and the transformation copied; only the first two count ----

  /// The tag names the operand to the observer; the two tags must differ.
  void AddOperand(const QORPolyBody& body, const QORMathTransformation* transformation, int tag);
  /// The tag is the operand's position, counted from 0.
  void AddOperand(const QORPolyBody& body, const QORMathTransformation* transformation = nullptr,
                  int* tag = nullptr);

  /// E_FAIL with fewer than two operands. A wire as the second operand is laid on a surface if the options
  /// are tolerant; with any other wire the answer is S_FALSE, and there are no results.
  HRESULT Run();
  /// These add the operands first.
  HRESULT Run(const QORPolyBody& first, const QORMathTransformation* firstTransformation, int firstTag,
              const QORPolyBody& second, const QORMathTransformation* secondTransformation, int secondTag);
  HRESULT Run(const QORPolyBody& first, const QORMathTransformation* firstTransformation,
              const QORPolyBody& second, const QORMathTransformation* secondTransformation);

  /// The caller releases the result. S_FALSE with a null body before a successful run, when the result is
  /// empty, and when a surface does not part the other operand into two sides. E_FAIL for an unknown
  /// operation.
  HRESULT GetResult(QORPolyBody*& result, QORPolyBodyNaryObserver* observer, int operation);
  zul::SharedPtr<QORPolyBody> GetResult(QORPolyBodyNaryObserver* observer, int operation);
  /// The same, but pieces of faces that lie on both sides of a surface are left out instead, and the faces
  /// from which they come are added to `inconsistent`.
  HRESULT GetPartialResult(QORPolyBody*& result, int operation, Poly::Set<QORPolyCell*>& inconsistent,
                           QORPolyBodyNaryObserver* observer);

  /// For a recorder of runs. It is only stored.
  void SetCaptureObserver(QORPolyBodyCombineObserver* observer) { _captureObserver = observer; }
  QORPolyBodyCombineObserver* GetCaptureObserver() const { return _captureObserver; }

 private:
  std::unique_ptr<QORPolyBodyCombineImpl> _implementation;
  QORPolyBodyCombineObserver* _captureObserver = nullptr;
};
