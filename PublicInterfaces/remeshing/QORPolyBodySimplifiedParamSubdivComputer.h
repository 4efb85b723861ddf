#pragma once

#include <memory>
#include <vector>

#include "PolyMap.h"
#include "QORIPolyBodiesPositionMapping.h"
#include "QORPolyBodyMeshLoopSubdivision.h"
#include "QORPolyMeshPointDef.h"

class QORPolyBodyCopierIndicesObserver;

/// Places the vertices that the subdivision of a simplified body makes on the surface that was simplified.
/// The result has the regular triangles of a subdivision and the shape of the input:
///
///     zul::SharedPtr<QORPolyBody> copy;
///     QORMapOfPtrToPtr cells;
///     using Computer = QORPolyBodySimplifiedParamSubdivComputer;
///     const auto computer = Computer::Create(&mapping, &evaluation, copy, cells);
///     using Input = QORPolyBodySurfaceSubdivision::SubdivInput<0>;
///     QORPolyBodySurfaceSubdivision(Input{3, computer.get()}).Run(*copy);
///
/// It serves one subdivision. Normals and texture coordinates are interpolated.
class QOR_EXPORT QORPolyBodySimplifiedParamSubdivComputer
    : public QORPolyBodyMeshLoopSubdivision::SubdivMeshLayerComputer {
 public:
  /// Copies the source of the mapping, for the caller to subdivide; `origins` gets the cell of the source for
  /// each cell of the copy. The evaluation body has the triangles of the mapping's target, and the shape that
  /// is wanted. Returns null, and no copy, when something is missing.
  static zul::SharedPtr<QORPolyBodySimplifiedParamSubdivComputer> Create(
      const QORIPolyBodiesPositionMapping* mapping, const QORPolyBody* evaluation,
      zul::SharedPtr<QORPolyBody>& copy, QORMapOfPtrToPtr& origins);

  /// For a copy of the mapping's source that was made with this observer. When something is missing, every
  /// computation answers E_FAIL.
  QORPolyBodySimplifiedParamSubdivComputer(const QORPolyBody* copy, const QORPolyBody* evaluation,
                                           std::unique_ptr<QORPolyBodyCopierIndicesObserver> numbers,
                                           const QORIPolyBodiesPositionMapping* mapping);
  ~QORPolyBodySimplifiedParamSubdivComputer() override;

  void BeginFaceSubdivision(const QORPolyFace* face) override;
  void EndFaceSubdivision(const QORPolyFace* face) override;
  /// Vertices of faces and edges that are not those of the copy stay where they are.
  HRESULT ComputePosition(int a, int x, int b, double t, const QORPolyFace* face,
                          QORIPolySurfaceVertexPositionLayer& layer) override;
  HRESULT ComputePosition(int curveA, int curveX, int curveB, int a, int x, int b, double t,
                          const QORPolyEdge* edge, const QORPolyFace* face,
                          QORIPolySurfaceVertexPositionLayer& layer) override;

 private:
  /// What is known of one edge.
  struct Edge {
    QORMapOfIntToInt bars;  ///< for each curve vertex of the copy, the bar of the source that starts there
    std::vector<QORMathPoint> points;  ///< of the evaluation body; of a closed edge the first once more
  };

  HRESULT InitPolyBodyCellMapping();
  HRESULT AddSubdivVertex(int a, int x, int b, double t);
  HRESULT GetSimplPointInfo(const QORPolyMeshPointDef& place,
                            QORIPolyBodiesPositionMapping::PolyMeshPoint& point) const;

  zul::SharedPtr<const QORPolyBody> _copy, _evaluation;
  std::unique_ptr<QORPolyBodyCopierIndicesObserver> _numbers;
  zul::SharedPtr<const QORIPolyBodiesPositionMapping> _mapping;
  /// Of each face and edge of the copy: that of its origin in the source's list.
  QORMapOfPtrToInt _positions;
  std::vector<Edge> _edges;
  HRESULT _status;

  int _face = 0;                             ///< the position of the one that is being refined; 0 between two
  std::vector<QORPolyMeshPointDef> _places;  ///< of its vertices, by number, on the source
};
