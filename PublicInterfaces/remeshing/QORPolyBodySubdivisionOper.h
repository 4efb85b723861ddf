#pragma once

#include "QORPolyRemeshedBody.h"

/// Makes a body with finer triangles and the same shape: each bar is cut into n = 2^level equal segments and
/// each triangle into n * n. Texture coordinates are interpolated, normals are computed anew.
class QOR_EXPORT QORPolyBodySubdivisionOper : public QORPolyRemeshedBody {
 public:
  /// The body is not owned and not changed. A level below 1 only copies.
  QORPolyBodySubdivisionOper(const QORPolyBody* body, const int& level) : _body(body), _level(level) {}
  virtual ~QORPolyBodySubdivisionOper() = default;

  const char* GetOperatorName() const { return " QORPolyBodySubdivisionOper"; }

  /// **Anything but S_OK is a failure.** S_FALSE without a body, and when it has a wire or a face without
  /// triangle mesh; E_INVALIDARG for a level above 12; E_OUTOFMEMORY for more than 67 million triangles.
  HRESULT Run();

  using QORPolyRemeshedBody::GetBodyResult;
  /// Leaves both arguments as they are when there is no result.
  void GetBodyResult(zul::SharedPtr<QORPolyBody>& body, std::unique_ptr<QORMapOfPtrToPtr>& faces) const {
    if (_result) body = GetBodyResult(faces);
  }

 private:
  const QORPolyBody* _body;
  int _level;
};
