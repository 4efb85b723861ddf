#pragma once

#include "CheckedEditorImpl.h"

namespace Poly::CheckedEditor {

/// The back-end over a copy of one mesh, which is the only face of the body. Handles are the mesh's numbers.
class MeshImpl final : public Editor {
 public:
  MeshImpl(const QORIPolyMesh& mesh, const QORTolerance& tolerance, QORPolyExactArithmetic::Mode mode);

  Place GetFaceAndIndex(Triangle triangle) const override;
  Triangle GetTriangle(const Place& place) const override { return std::max(place.index, 0); }
  void GetPointPlaces(Point point, std::vector<Place>& places) const override;
  Point GetFacePoint(const Place& place) const override { return std::max(place.index, 0); }
  Point GetPoint(QORPolyCell&, int index) const override { return std::max(index, 0); }
  HRESULT GetCellAndIndex(Point point, QORPolyCell*& cell, int& index) const override;
  IteratorPtr<Point> GetPointIterator() const override;
  IteratorPtr<Triangle> GetTriangleIterator() const override;

 private:
  QORPolyFace* _face = nullptr;  ///< null when the mesh could not be copied
};

}  // namespace Poly::CheckedEditor
