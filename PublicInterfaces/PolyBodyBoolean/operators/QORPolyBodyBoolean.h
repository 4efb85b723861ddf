#pragma once

#include <functional>
#include <memory>

#include "QORPolyBody.h"
#include "QORPolyBodyBooleanOptions.h"
#include "QORPolyBoolean.h"

class QORMathTransformation;
class QORPolyBodyBooleanImpl;
class QORPolyBodyBooleanObserver;
class QORPolyBodyNaryObserver;
class QORProgressCallback;

/// Union, intersection and subtraction of two bodies that keep their faces, edges and vertices.
///
///     QORPolyBodyBooleanOptions options;
///     options.SetSoftwareConfiguration(zul::MakeShared<QORSoftwareConfiguration>().get());  // latest level
///     options.SetDoTolerant(true);  // only if gaps are to close; it takes both lines
///     options.SetOverlayingTolerance(0.01);
///     QORPolyBody* result = nullptr;  // counted already, so `Attach` it
///     QORPolyBodyBoolean(&options).Run(a, nullptr, b, &placement, QORPolyBoolean::eBooleanUnion, result);
///
/// Both operands are solids, or the first is a surface of which the part inside (intersection) or outside
/// (subtraction) of the second is wanted. They are never changed. Each connected piece of an operand's face
/// that is left becomes a face of the result, with edges and vertices where faces meet. The result has
/// volumes if an operand can have some. It stands in the frame of the first operand, and an empty result is a
/// success with a null body. An observer hears from which cells of the operands each cell comes.
///
/// Operands should not cross themselves. Where one does, a place is inside when it is enclosed at least once,
/// but the crossing may stay in the result as it is.
///
/// The forms of `Run` without an operation serve several calls of `GetResult`. **They only begin the work:**
/// - Without a tolerance, `Run` just looks at plain solids. Each `GetResult` is a boolean of its own, so a
///   second result costs as much as the first.
/// - With a tolerance, `Run` cuts the operands, and a further result costs little at the latest level. Below
///   level 200 the cut is made anew for each.
/// - Whether the cut is good enough shows only in a result. So `GetResult` may make further attempts, and may
///   fail although `Run` did not.
///
/// Operands cannot be taken away, so make one object for each pair. An object is used by one thread at a
/// time; its result does not depend on how many threads work for it.
///
/// An attempt that fails is followed by others, unless the progress callback stopped it (E_ABORT). Without a
/// tolerance, the first is the exact boolean of the triangles. If it refuses, these follow:
/// 1. with exact points, which are rounded to doubles only in the result. That is for sheets, cells
///    or points to be kept and editable results, and where faces lie on each other or an operand has several
///    volumes, since an observer would not hear of all origins otherwise;
/// 2. where faces lie in one plane but for rounding: in passes that take for equal what differs by that only;
/// 3. the exact boolean again, or exact points with each operand cut along itself, too. This one takes what
///    comes, but fails if the rounding of exact points would make the result cross itself.
///
/// With a tolerance, after the first attempt in passes, which below level 200 follows one that cuts in one
/// run:
/// 1. if a thin wall of an operand has closed, so that the result would have a hole: with this wall cut only
///    where the other operand truly crosses it;
/// 2. with faces that are near each other joined only at corners.
///
/// Options that ask for the grid, or for no filtering with a tolerance, leave it at one attempt. With the
/// environment variable DebugQORPolyBodyOverlay=1 each attempt prints why it was refused, or what it has
/// made. An observer gets `Begins` and `Ends` from every attempt that comes as far as building a body, and
/// must forget at `Begins` what it has heard before; `Result` comes at most once.
class QOR_EXPORT QORPolyBodyBoolean {
 public:
  /// The default options, tolerant if this overlaying tolerance is above 0. They have no configuration, and
  /// without one a tolerant result has no volumes.
  explicit QORPolyBodyBoolean(double tolerance);
  /// The options are copied; null stands for the defaults.
  explicit QORPolyBodyBoolean(const QORPolyBodyBooleanOptions* options = nullptr);
  ~QORPolyBodyBoolean();
  QORPolyBodyBoolean(const QORPolyBodyBoolean&) = delete;
  QORPolyBodyBoolean& operator=(const QORPolyBodyBoolean&) = delete;

  /// Discards what `Run` has computed. Options without an overlaying tolerance get that of the constructor,
  /// but it counts only if they are tolerant.
  void SetOptions(const QORPolyBodyBooleanOptions& options);
  /// The callback is counted and may be null.
  void SetProgressCallback(QORProgressCallback* progress);

  // ---- operands: the body is counted and the transformation copied, so the caller need keep neither ----

  /// The tag names the operand to the observer; the two tags must differ.
  void AddOperand(const QORPolyBody& body, const QORMathTransformation* transformation, int tag);
  /// The tag is the operand's position, counted from 0.
  void AddOperand(const QORPolyBody& body, const QORMathTransformation* transformation = nullptr,
                  int* tag = nullptr);

  // ---- one result; the caller releases it ----

  HRESULT Run(const QORPolyBody& first, const QORMathTransformation* firstTransformation,
              const QORPolyBody& second, const QORMathTransformation* secondTransformation,
              QORPolyBoolean::BooleanOperation operation, QORPolyBody*& result,
              QORPolyBodyNaryObserver* observer = nullptr);
  /// The same on the operands that were added. Only these two forms can take the mesh route of the options,
  /// or the way without an overlay that the environment variable SwitchOffQORPolyBodyOverlay asks for.
  HRESULT Run(QORPolyBoolean::BooleanOperation operation, QORPolyBody*& result,
              QORPolyBodyNaryObserver* observer = nullptr);

  // ---- several results of the same operands: see above what each costs ----

  HRESULT Run(const QORPolyBody& first, const QORMathTransformation* firstTransformation, int firstTag,
              const QORPolyBody& second, const QORMathTransformation* secondTransformation, int secondTag);
  HRESULT Run(const QORPolyBody& first, const QORMathTransformation* firstTransformation,
              const QORPolyBody& second, const QORMathTransformation* secondTransformation);
  /// E_FAIL unless exactly two operands were added.
  HRESULT Run();

  /// The caller releases the result. E_FAIL for other operations than union, intersection and subtraction.
  HRESULT GetResult(QORPolyBody*& result, QORPolyBodyNaryObserver* observer,
                    QORPolyBoolean::BooleanOperation operation);
  /// Null after a failure, and for an empty result.
  zul::SharedPtr<QORPolyBody> GetResult(QORPolyBodyNaryObserver* observer,
                                        QORPolyBoolean::BooleanOperation operation);

  // ---- for a recorder of runs ----

  /// The operator owns the observer, and deletes it before its next attempt.
  void SetCaptureObserver(QORPolyBodyBooleanObserver* observer) { _captureObserver = observer; }
  QORPolyBodyBooleanObserver* GetCaptureObserver() const { return _captureObserver; }

 private:
  /// Makes the attempts that are left, until one cuts the operands and `finish` succeeds, too. `finish` may
  /// be empty. Answers `code` if none is left.
  HRESULT MakeAttempts(HRESULT code, const std::function<HRESULT()>& finish);
  HRESULT RunWithoutOverlay(QORPolyBoolean::BooleanOperation operation, QORPolyBody*& result,
                            QORPolyBodyNaryObserver* observer);
  void RestartCapture();
  void CloseCapture();

  std::unique_ptr<QORPolyBodyBooleanImpl> _implementation;
  QORPolyBodyBooleanObserver* _captureObserver = nullptr;
  double _tolerance = 0;  ///< that of the constructor
};
