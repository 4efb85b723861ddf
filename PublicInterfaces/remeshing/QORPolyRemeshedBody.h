#pragma once

#include <memory>

#include "PolyMap.h"
#include "QORPolyBody.h"

/// What the operators that give the faces of a body new meshes hand out: a new body with the faces, edges and
/// vertices of the input, in their order, and without volumes.
class QORPolyRemeshedBody {
 public:
  /// Gives the body of the last run, null when that failed, and a map from each of its faces to that of the
  /// input.
  void GetBodyResult(zul::SharedPtr<QORPolyBody>& body, std::unique_ptr<QORMapOfPtrToPtr>& faces) const {
    body = GetBodyResult(faces);
  }
  zul::SharedPtr<QORPolyBody> GetBodyResult(std::unique_ptr<QORMapOfPtrToPtr>& faces) const {
    faces = std::make_unique<QORMapOfPtrToPtr>(_origins);
    return _result;
  }

 protected:
  void ForgetResult() { *this = {}; }

  zul::SharedPtr<QORPolyBody> _result;
  QORMapOfPtrToPtr _origins;
};
