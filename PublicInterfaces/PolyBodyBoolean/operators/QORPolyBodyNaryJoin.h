#pragma once

#include <memory>

#include "QORPolyBodyJoinOptions.h"
#include "QORResult.h"

class QORMathTransformation;
class QORPolyBody;
class QORPolyBodyNaryJoinImpl;
class QORPolyBodyNaryObserver;

/// Sews sheets into one body along those of their free edges that lie within a tolerance of each other.
///
///     QORPolyBodyJoinOptions options;
///     options.SetOverlayingTolerance(0.01);
///     QORPolyBodyNaryJoin join;
///     join.SetOptions(options);
///     for (const auto& part : parts) join.AddPolyBody(*part, nullptr);
///     QORPolyBody* shell = nullptr;
///     if (SUCCEEDED(join.Run())) join.GetResult(shell);
///
/// Each seam becomes one edge. One of its two borders moves onto the other, and both get the other's
/// vertices. Faces that hang together turn like the first of them. A closed shell that would look inwards is
/// turned, together with all that lies in it.
/// Borders that have no edge are not sewn. The operands are never changed, and the result stands in the frame
/// of the first.
///
/// Without a software configuration the operands are joined one after the other, each to the result so far,
/// which costs the square of their number. From the level JoinRunAllAtOnce on they are joined at once, and
/// the faces of one operand are sewn to each other too.
class QOR_EXPORT QORPolyBodyNaryJoin {
 public:
  QORPolyBodyNaryJoin();
  ~QORPolyBodyNaryJoin();

  /// The body is counted and the transformation copied, so the caller need keep neither. The tags must
  /// differ.
  void AddOperand(const QORPolyBody& body, const QORMathTransformation* transformation, int tag);
  /// The tag is the operand's position, counted from 0.
  void AddPolyBody(const QORPolyBody& body, const QORMathTransformation* transformation);

  /// The first overlaying tolerance other than 0 stays in force, whatever later options say.
  void SetOptions(const QORPolyBodyJoinOptions& options);
  void SetOptions(const QORPolyBodyOverlayOptions& options);
  /// The observer is not owned and may be null. It hears of the cells of the result in `GetResult`.
  void SetObserver(QORPolyBodyNaryObserver* observer);

  /// E_FAIL without options. S_FALSE, and no result, when there is nothing to join: no operand, or just one
  /// where they are joined one after the other.
  HRESULT Run();
  /// Returns the code of the last run, E_FAIL before the first. The caller releases the result, which may be
  /// null.
  HRESULT GetResult(QORPolyBody*& result);

 private:
  std::unique_ptr<QORPolyBodyNaryJoinImpl> _implementation;
};
