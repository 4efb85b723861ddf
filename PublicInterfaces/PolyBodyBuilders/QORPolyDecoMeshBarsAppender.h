#pragma once

#include "QORIPolySurfaceVertexLine.h"
#include "QORPolyDecoMeshBars.h"

class QORMathTransformation;

/// Copies the meshes and curves of bodies into a decorated mesh. E_FAIL without an initialised one.
class QOR_EXPORT QORPolyDecoMeshBarsAppender {
 public:
  /// The decorated mesh begins anew, with a mesh of its own.
  explicit QORPolyDecoMeshBarsAppender(QORPolyDecoMeshBars* decorated);
  virtual ~QORPolyDecoMeshBarsAppender() = default;

  /// All vertices and triangles, as that face and moved if told so; a mirror turns the triangles over. Entry
  /// i of a map is then the number of the copy of i.
  HRESULT AppendMesh(const QORIPolyMesh& mesh, const QORMathTransformation* transformation, int face,
                     QORRawCollint* vertexMap = nullptr, QORRawCollint* triangleMap = nullptr);
  /// Bars along the copies of the line's vertices, up to the first that the map does not know.
  HRESULT AppendLine(const QORIPolySurfaceVertexLine& line, int support, const QORRawCollint& vertexMap);
  /// A copy of the curve among the wires, moved if told so.
  HRESULT AppendWire(const QORIPolyCurve& curve, const QORMathTransformation* transformation);

 private:
  QORPolyDecoMeshBars* _decorated;
};
