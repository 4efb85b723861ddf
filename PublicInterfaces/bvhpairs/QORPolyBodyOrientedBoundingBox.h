#pragma once

#include <optional>
#include <span>

#include "QORMathOBB.h"
#include "QORMathTransformation.h"
#include "QORPolyBody.h"

/// A body and where it is put.
struct QORPolyBodyOrientedBoundingBoxPolyBodyTransformation {
  zul::SharedPtr<QORPolyBody> body;
  std::optional<QORMathTransformation> transformation;

  /// Null leaves the body where it is.
  QORPolyBodyOrientedBoundingBoxPolyBodyTransformation(zul::SharedPtr<QORPolyBody> body_,
                                                       const QORMathTransformation* transformation_ = nullptr)
      : body(std::move(body_)) {
    if (transformation_) transformation = *transformation_;
  }
};

/// A box, and how its computation went.
class QORPolyBodyOrientedBoundingBoxOutput : public QORMathOBB {
 public:
  QORPolyBodyOrientedBoundingBoxOutput(HRESULT result, const QORMathOBB& box)
      : QORMathOBB(box), _result(result) {}

  const QORMathOBB& GetOrientedBoundingBox() const { return *this; }
  /// S_FALSE, with an empty box, when there are no triangles; E_FAIL for coordinates that are not finite.
  HRESULT GetHRESULT() const { return _result; }

 private:
  HRESULT _result;
};

/// There is nothing to set.
struct QORPolyBodyOrientedBoundingBoxParameter {};

/// Finds a tight box that lies freely in space around the triangles of one or several bodies.
class QOR_EXPORT QORPolyBodyOrientedBoundingBox {
 public:
  QORPolyBodyOrientedBoundingBox() = default;
  explicit QORPolyBodyOrientedBoundingBox(const QORPolyBodyOrientedBoundingBoxParameter&) {}

  QORPolyBodyOrientedBoundingBoxOutput Run(
      std::span<const QORPolyBodyOrientedBoundingBoxPolyBodyTransformation> bodies) const;
  QORPolyBodyOrientedBoundingBoxOutput Run(const zul::SharedPtr<QORPolyBody>& body) const {
    const QORPolyBodyOrientedBoundingBoxPolyBodyTransformation one[] = {body};
    return Run(one);
  }
};
