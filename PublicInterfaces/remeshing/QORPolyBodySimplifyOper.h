#pragma once

#include "QORPolyRemeshedBody.h"

/// Makes a body with as few triangles as still stand for the input, as a base for subdividing it again. Each
/// face is decimated as by QORPolyMeshRemeshOper; a vertex of an edge goes only when all faces beside it can
/// do without.
class QOR_EXPORT QORPolyBodySimplifyOper : public QORPolyRemeshedBody {
 public:
  /// The body is not owned and not changed.
  explicit QORPolyBodySimplifyOper(const QORPolyBody* body) : _body(body) {}
  virtual ~QORPolyBodySimplifyOper() = default;

  const char* GetOperatorName() const { return " QORPolyBodySimplifyOper"; }

  /// How often the result is going to be subdivided, 1 at first: its edges keep enough points for that.
  void SetTargetLevelOfSubdivision(const int& level) { _level = level; }

  /// **Anything but S_OK is a failure.** S_FALSE without a body, and when it has a wire, an edge inside a
  /// face or a face without triangle mesh; E_INVALIDARG for a level above 12.
  HRESULT Run();

  /// The triangles of the input, moved onto the result. With the duplicate, which has the same numbers, it
  /// leads from each point of the result to one of the input. Each face moves the points of its edges by
  /// itself; they lie at the mean of that, so that the body does not gape.
  void GetBodyProjection(zul::SharedPtr<QORPolyBody>& body) const { body = _projection; }
  /// The triangles of the input, with new normals.
  void GetBodyDuplicate(zul::SharedPtr<QORPolyBody>& body) const { body = _duplicate; }

 private:
  const QORPolyBody* _body;
  int _level = 1;
  zul::SharedPtr<QORPolyBody> _projection, _duplicate;
};
