#pragma once

#include <cstdint>

#include "QORMathTransformation.h"
#include "QORPolyBodyVOCOper.h"
#include "QORProgressCallback.h"
#include "QORTolerance.h"

/// Finds the boundary of the space that a mesh needs on its way through a list of positions. Between two of
/// them each vertex moves straight.
///
/// The result covers that boundary with triangles that are not sewn together and may also lie inside. First
/// come the *elbows*, triangles of the mesh at the positions where they face away from the way; then the
/// *interpolations*, two triangles for each step of a bar of the silhouette or of the border. A closed mesh
/// whose triangles face inwards is taken turned over. After a straight motion to which no triangle is
/// parallel the result is closed, and an exact boolean takes it. After any other motion,
/// `QORPolyExactBoolean3D::RunEnvelopComputation` takes the outer surface of the result.
class QOR_EXPORT QORPolyBodySweptVolumeOper : public QORPolyBodyVOCOper {
 public:
  /// Each tells where all vertices of the mesh lie at one position.
  using PositionLayers = std::vector<zul::SharedPtr<const QORIPolyVertexPositionConstLayer>>;

  /// Of the tolerances, the length epsilon says which moves are none, and the resolution, up to 0.001, is the
  /// cosine up to which a motion counts as parallel to a triangle.
  explicit QORPolyBodySweptVolumeOper(const QORTolerance* tolerance = nullptr);

  /// Positions of the mesh as a whole, which are copied. The earlier ones go, also when these are refused
  /// because there are none.
  HRESULT SetPositions(unsigned count, const QORMathTransformation* placements);
  /// The same for a mesh that changes its shape.
  HRESULT SetPositions(const PositionLayers& layers);
  /// Gives an array that the caller frees with `delete[]`. E_INVALIDARG unless the pointer is null beforehand
  /// and the positions are placements.
  HRESULT GetPositions(unsigned& count, QORMathTransformation*& placements) const;
  /// E_INVALIDARG unless the list is empty beforehand; E_FAIL without positions, S_FALSE for placements.
  HRESULT GetPositions(PositionLayers& layers) const;
  int GetNbPositions() const { return static_cast<int>(_placements.size() + _layers.size()); }

  /// The mesh is a sheet, not the skin of a solid: both of its sides count, and all of it stands at both
  /// ends.
  void SetInputAsSurfaces(bool asSurfaces) { _asSurfaces = asSurfaces; }
  bool GetInputAsSurfaces() const { return _asSurfaces; }
  void SetProgressCallback(QORProgressCallback* callback) { _callback = callback; }

  /// A guess at the size of the result. E_FAIL without triangles.
  HRESULT GetEstimatedNumberOfTrianglesAndVertices(unsigned& nbTriangles, unsigned& nbVertices) const;

  /// S_FALSE for a single position: the result is the mesh there. E_FAIL without triangles or positions,
  /// E_INVALIDARG for a point that is not finite, E_ABORT when the callback has refused.
  HRESULT Run() override;
  const char* GetOperatorName() const override { return "QORPolyBodySweptVolumeOper"; }

 private:
  using Corners = std::array<int, 3>;
  /// A triangle at one position.
  struct Placed {
    std::array<QORMathPoint, 3> points;
    QORMathVector normal;  ///< zero without an area
  };
  /// A side of a triangle on its way from one position to the next.
  struct Step;

  HRESULT Sweep();
  void ReleasePositions();
  void InitUseFlippedTriangles();
  void ComputeElbows();
  HRESULT ComputeInterpolations();
  /// The triangle before and after is null at the ends of the way.
  bool IsElbow(const Placed* before, const Placed& here, const Placed* after) const;
  void AddBorderQuad(const Step& step);
  /// The normals are those of the neighbour across the side, at both positions.
  void AddSilhouetteQuad(const Step& step, const std::array<QORMathVector, 2>& neighbor);
  bool IsSilhouette(const Step& step, const std::array<QORMathVector, 2>& neighbor, bool retreating) const;
  /// Tells the callback about fifty times for each of the two stages.
  void Report(std::int64_t done);

  Corners GetTriangleVertices(int triangle) const;
  QORMathPoint GetPosition(int vertex, int position) const;
  std::array<QORMathPoint, 3> GetTrianglePosition(const Corners& corners, int position) const;
  QORMathVector GetTriangleNormal(const Corners& corners, int position) const;
  Placed GetTrianglePositionAndNormal(const Corners& corners, int position) const;
  bool GetTriangleNeighborOfBar(int triangle, int a, int b, int& neighbor);

  double _degeneracyTolerance, _angularTolerance;
  std::vector<QORMathTransformation> _placements;
  PositionLayers _layers;  ///< one of the two is empty
  bool _asSurfaces = false;
  zul::SharedPtr<QORProgressCallback> _callback;

  // Of one run.
  std::int64_t _progressTotal = 0, _nextReport = 0;
  bool _flipped = false;
  QORRawCollint _neighbors;
};
