#pragma once

#include <array>
#include <vector>

#include "QORPolyExactArithmetic.h"
#include "QORResult.h"

namespace PolyOverlay {

/// Triangles that bulge like a convex hull, but may have a border. A new point takes away the faces that see
/// it, by exact signs, and is joined to the edges around them; the border stays as it is.
class OpenQuickHull3D {
 public:
  using Triangle = std::array<int, 3>;  ///< indices of points, from 0
  struct Face {
    int identifier;  ///< from 1, never given twice
    Triangle vertices;
    QORMathVector normal;
  };

  class Observer {
   public:
    virtual ~Observer() = default;
    /// While the face can still be read.
    virtual void FaceRemoved(int identifier) = 0;
    virtual void FaceAdded(int identifier) = 0;
  };

  /// New points are appended to the caller's.
  OpenQuickHull3D(std::vector<QORMathPoint>& points, const std::vector<Triangle>& triangles);

  void SetObserver(Observer* observer) { _observer = observer; }
  void ClearObserver() { _observer = nullptr; }

  /// S_FALSE when no face sees the point; it is appended all the same.
  HRESULT AddPoint(const QORMathPoint& point);
  /// Leads the border edge between a and b over these points, from a to b. Each of them replaces the face on
  /// that edge, also if it lies in its plane or below.
  void AddPoints(const std::vector<QORMathPoint>& points, int a, int b);

  const QORMathPoint& GetPoint(int index) const { return _points[index]; }
  /// Throws `ExceptionHR` when there is no such face.
  const Face& GetFace(int identifier) const;
  /// By their identifiers.
  const std::vector<Face>& GetFaces() const { return _faces; }

 private:
  using Edge = std::pair<int, int>;

  void AddFace(const Triangle& vertices);
  /// `border` is the edge, with the smaller index first, that is to go over the point; (-1, -1): none.
  bool Insert(const QORMathPoint& point, Edge border);

  const QORPolyExactArithmetic _exact{QORPolyExactArithmetic::Floating};
  std::vector<QORMathPoint>& _points;
  std::vector<Face> _faces;
  int _nextIdentifier = 1;
  Observer* _observer = nullptr;
};

}  // namespace PolyOverlay
