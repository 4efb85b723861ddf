#pragma once

#include "QORPolyBodyBooleanOptions.h"
#include "QORPolyBoolean.h"
#include "QORResult.h"

class QORBVHNodeConst;
class QORBVHTree;
class QORMathTransformation;
class QORPolyBodyBinaryObserver;

/// The boolean of each body of one tree with each body of another. No body is handed out: the observer gets
/// `Begins`, the cells, `Result` unless that is empty, and `Ends` for each pair. An intersection leaves out
/// the pairs whose boxes do not meet.
///
/// A pair is cut in one descent of its trees. Where its faces lie on each other, or that attempt fails, it
/// goes to `QORPolyBodyBoolean`; so the observer must forget at `Begins` what it has heard since the last
/// `Result`.
class QOR_EXPORT QORPolyBVHBooleanOperator : public QORPolyBodyBooleanOptions {
 public:
  /// The options are copied; null stands for the defaults.
  explicit QORPolyBVHBooleanOperator(const QORPolyBodyBooleanOptions* options = nullptr);

  void SetOptions(const QORPolyBodyBooleanOptions& options) { QORPolyBodyBooleanOptions::operator=(options); }
  /// The nodes are only stored.
  void SetNodes(const QORBVHNodeConst* first, const QORBVHNodeConst* second) {
    _firstNode = first;
    _secondNode = second;
  }

  /// Transformations may be null. S_FALSE when a tree is empty. The first pair that fails ends the run. With
  /// the environment variable SwitchOffQORPolyBodyOverlay, the boolean of bodies runs on each pair.
  HRESULT Run(const QORBVHTree& first, const QORMathTransformation* firstTransformation,
              const QORBVHTree& second, const QORMathTransformation* secondTransformation,
              QORPolyBoolean::BooleanOperation operation, QORPolyBodyBinaryObserver& observer) const;

 private:
  HRESULT RunWithOverlay(const QORBVHTree& first, const QORMathTransformation* firstTransformation,
                         const QORBVHTree& second, const QORMathTransformation* secondTransformation,
                         QORPolyBoolean::BooleanOperation operation,
                         QORPolyBodyBinaryObserver& observer) const;
  HRESULT DescendAndRunWithPolyBodyOperator(const QORBVHTree& first,
                                            const QORMathTransformation* firstTransformation,
                                            const QORBVHTree& second,
                                            const QORMathTransformation* secondTransformation,
                                            QORPolyBoolean::BooleanOperation operation,
                                            QORPolyBodyBinaryObserver& observer) const;

  const QORBVHNodeConst* _firstNode = nullptr;
  const QORBVHNodeConst* _secondNode = nullptr;
};
