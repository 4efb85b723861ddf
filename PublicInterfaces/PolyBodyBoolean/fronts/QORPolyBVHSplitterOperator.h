#pragma once

#include <memory>

#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyBodySplitter.h"

class QORBVHTree;
class QORMathTransformation;
class QORPolyBodyBinaryObserver;

namespace PolyOverlay {
class SplitOperationList;
}

/// Splits the bodies of two trees by each other, pair by pair where their boxes meet. Up to four requests
/// name a body of the pair, a side of the other one, and the observer that gets that part as its `Result`.
/// `eLHS` is behind a surface and inside a solid.
///
/// A single request for a solid that a surface splits gives a solid. All others give surfaces: the faces of
/// the body on that side and, where a surface splits a solid, the pieces of it that close the cut. A tool
/// that ends inside the body is refused: `QORPolyBodySplitter` takes it.
class QOR_EXPORT QORPolyBVHSplitterOperator {
 public:
  /// The options are copied; null stands for the defaults.
  explicit QORPolyBVHSplitterOperator(const QORPolyBodyOverlayOptions* options = nullptr);
  /// Options without an overlaying tolerance get this one. It counts only if they are tolerant.
  QORPolyBVHSplitterOperator(double tolerance, const QORPolyBodyOverlayOptions* options);
  /// The copy has no requests.
  QORPolyBVHSplitterOperator(const QORPolyBVHSplitterOperator& other);
  QORPolyBVHSplitterOperator& operator=(const QORPolyBVHSplitterOperator&) = delete;
  ~QORPolyBVHSplitterOperator();

  /// The operand is 0 or 1. The request stays, and its observer must live, until `FlushOperations`. E_FAIL
  /// for a fifth.
  HRESULT AddOperation(unsigned operand, QORPolyBodySplitter::Side side, QORPolyBodyBinaryObserver& observer);
  void FlushOperations();

  /// Transformations may be null. S_FALSE without a request, and when a tree is empty; E_FAIL when a pair
  /// fails.
  HRESULT Run(const QORBVHTree& first, const QORMathTransformation* firstTransformation,
              const QORBVHTree& second, const QORMathTransformation* secondTransformation);
  /// Adds a request for the bodies of the first tree, runs, and forgets all requests.
  HRESULT Run(const QORBVHTree& first, const QORMathTransformation* firstTransformation,
              const QORBVHTree& second, const QORMathTransformation* secondTransformation,
              QORPolyBodySplitter::Side side, QORPolyBodyBinaryObserver& observer);

 private:
  QORPolyBodyOverlayOptions _options;
  std::unique_ptr<PolyOverlay::SplitOperationList> _operations;
};
