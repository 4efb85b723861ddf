#pragma once

#include <memory>

#include "QORPolyBody.h"
#include "QORPolyBodyOverlayOptions.h"

class QORMathTransformation;
class QORPolyBodyNaryObserver;

/// Lays the edges of the second body on the faces of the first, where they come within the overlaying
/// tolerance of them. The result is a wire body whose curves lie on the first body's meshes, with a lone
/// vertex where an edge only touches them. It stands in the frame of the first body. Neither body is changed.
/// Copies of an operator share its options.
class QOR_EXPORT QORPolyBodyEdgeOverlaying {
 public:
  /// Hears of each curve of the result, of each point that is no end of a curve, and of the cells of the two
  /// bodies from which they come.
  class QOR_EXPORT Observer {
   public:
    virtual ~Observer() = default;
    virtual void OverlayingCurve(QORIPolyCurve&, QORPolyCell* /*ofFirst*/, QORPolyEdge* /*ofSecond*/) {}
    virtual void OverlayingPoint(QORIPolyPoint&, QORPolyCell* /*ofFirst*/, QORPolyCell* /*ofSecond*/) {}
  };

  /// The options are copied and made tolerant; null stands for the defaults.
  explicit QORPolyBodyEdgeOverlaying(const QORPolyBodyOverlayOptions* options = nullptr);

  /// The caller releases the result, which is null when nothing lies on the first body. Transformations and
  /// observer may be null; the two tags must differ.
  HRESULT Run(const QORPolyBody& first, const QORMathTransformation* firstTransformation, int firstTag,
              const QORPolyBody& second, const QORMathTransformation* secondTransformation, int secondTag,
              QORPolyBody*& result, QORPolyBodyNaryObserver* observer);
  HRESULT Run(const QORPolyBody& first, const QORMathTransformation* firstTransformation,
              const QORPolyBody& second, const QORMathTransformation* secondTransformation,
              QORPolyBody*& result, QORPolyBodyNaryObserver* observer);
  /// Only the observer gets the result. S_FALSE, and nothing is done, without one.
  HRESULT Run(const QORPolyBody& first, const QORMathTransformation* firstTransformation,
              const QORPolyBody& second, const QORMathTransformation* secondTransformation,
              Observer* observer);

 private:
  std::shared_ptr<QORPolyBodyOverlayOptions> _options;
};
