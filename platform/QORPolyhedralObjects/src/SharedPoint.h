#pragma once

#include <vector>

#include "QORPolyBody.h"

class QORPolyMeshImpl;

namespace Poly::Bodies {

/// One point of a body wherever it is stored: in the meshes of its faces, on the curves of its edges and in
/// the points of its body vertex.
class SharedPoint {
 public:
  /// `number` is a vertex of a face's mesh or of an edge's curve, and is ignored for a body vertex.
  SharedPoint(QORPolyCell& cell, int number);
  SharedPoint(QORIPolyMesh& mesh, int vertex);

  /// False when a mesh that has the point elsewhere cannot be edited.
  bool CanMoveTo(const QORMathPoint& position) const;
  /// Writes all, then tells the observers of what has moved; S_FALSE when nothing has. E_FAIL, with nothing
  /// changed, unless the point can move there.
  HRESULT MoveTo(QORMathPoint position) const;

 private:
  /// A vertex of a mesh, a curve or a cell.
  template <class Owner>
  struct Image {
    Owner* owner;
    int number;
    bool operator==(const Image&) const = default;
  };

  void Add(QORPolyCell& cell, int number);
  void Add(QORIPolyMesh* mesh, int vertex);
  void AddVertex(QORPolyVertex& vertex);
  void AddEdgeVertex(QORPolyEdge& edge, int row);
  void AddCurveVertex(QORIPolyCurve& curve, int row);

  std::vector<Image<QORPolyCell>> _cells;
  std::vector<Image<QORIPolyMesh>> _meshes;  ///< whole meshes, not their parts
  std::vector<Image<QORIPolyCurve>> _curves;
  std::vector<QORIPolyPoint*> _points;
};

}  // namespace Poly::Bodies
