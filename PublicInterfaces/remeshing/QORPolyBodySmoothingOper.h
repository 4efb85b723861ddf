#pragma once

#include "QORPolyRemeshedBody.h"

/// Makes a body with better triangles on the same surface: vertices inside the faces move to the middle of
/// their neighbours and back onto the surface, and bars between nearly flat triangles are flipped. Edges stay
/// as they are. Texture coordinates follow, normals are computed anew.
class QOR_EXPORT QORPolyBodySmoothingOper : public QORPolyRemeshedBody {
 public:
  /// The body is not owned and not changed.
  explicit QORPolyBodySmoothingOper(const QORPolyBody* body) : _body(body) {}
  virtual ~QORPolyBodySmoothingOper() = default;

  const char* GetOperatorName() const { return " QORPolyBodySmoothingOper"; }

  /// Lets the result lie on another surface. Both guides have the faces and edges of the body in the same
  /// order, and the same triangles as each other. Each vertex is found on the first guide and goes to the
  /// same place of the second; the ends of edges stay. Texture coordinates then come from the guides. They
  /// are not owned.
  HRESULT SetGuidePolyBody(const QORPolyBody* first, const QORPolyBody* second) {
    _firstGuide = first;
    _secondGuide = second;
    return S_OK;
  }
  /// 1 at first. **The last iteration only projects and flips**, so vertices move from 2 on.
  void SetNbIter(const int& count) { _nbIterations = count; }

  /// **S_FALSE is a failure**: there is no body, it has a wire or a face without triangle mesh, or the guides
  /// do not match it.
  HRESULT Run();

 private:
  const QORPolyBody* _body;
  const QORPolyBody *_firstGuide = nullptr, *_secondGuide = nullptr;
  int _nbIterations = 1;
};
