#pragma once

#include <vector>

#include "QORIPolyBodyRayFaceIntersectionIterator.h"

class QORPolyInterfDecoratedPolyBody;

/// Gives QORPolyBodyInclusion the triangles of a decorated body that a ray may cross, leaf by leaf. Rays are
/// in the body's own frame.
class QOR_EXPORT QORBVHAcceleratedPBRayFaceIntersectIterator
    : public QORIPolyBodyRayFaceIntersectionIterator {
 public:
  /// The body is not owned.
  void SetPolyBodyAdditionalInfo(const QORPolyInterfDecoratedPolyBody& body) { _body = &body; }

  /// The last argument is not read.
  void Begin(const QORMathPoint& origin, const QORMathDirection& direction, const QORPolyBody* body) override;
  QORIPolyBodyRayFaceIntersectionIterator& operator++() override {
    ++_index;
    return *this;
  }
  bool End() override { return _index >= _candidates.size(); }
  const QORIPolyMesh* GetCandidate() override { return _candidates[_index]; }

  /// The first ray points away from the centre of the body's box, which tends to be the short way out. E_FAIL
  /// for that one without a decorated body.
  HRESULT GetRayDirection(const QORMathPoint& point, const QORPolyBody* body, int index,
                          QORMathDirection& direction) override;

 private:
  const QORPolyInterfDecoratedPolyBody* _body = nullptr;
  std::vector<const QORIPolyMesh*> _candidates;
  std::size_t _index = 0;
};
