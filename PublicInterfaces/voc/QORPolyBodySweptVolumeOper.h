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
/// come the *elbows*, triangles of the mesh at the ends of the way and where it bends; then the
/// *interpolations*, two triangles for each step of a bar of the silhouette or of the border. A closed mesh
/// whose triangles face inwards is taken turned over. As long as a closed mesh does not turn, the result is
/// closed, too, and an exact boolean takes it. After any motion,
/// `QORPolyExactBoolean3D::RunEnvelopComputation` takes the outer surface of the result.
class QOR_EXPORT QORPolyBodySweptVolumeOper : public QORPolyBodyVOCOper {
 public:
  /// Each tells where all vertices of the mesh lie at one position.
  using PositionLayers = std::vector<zul::SharedPtr<const QORIPolyVertexPositionConstLayer>>;

  /// Of the tolerances, the length epsilon says which moves are none. A triangle counts as turning only if
  /// the cosines between its normal and the motions of its corners go beyond the resolution, or 0.001 if that
  /// is less, to both sides of 0.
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

  /// The mesh is a sheet, not the skin of a solid: all of it stands at both ends. So it is with every mesh
  /// that is not closed.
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
  /// Of all vertices at one position, by their number.
  using Points = std::vector<QORMathPoint>;
  /// How a triangle goes from one position to the next: to its back or nowhere, to its front, or one corner
  /// to its front and another one to its back.
  enum class Way : char { Behind, Ahead, Turning };
  /// A triangle at one of its bars.
  struct Side {
    std::pair<int, int> bar;  ///< the vertex with the lower number comes first
    int triangle;
    bool isForward;  ///< the triangle passes the first vertex before the second
    auto operator<=>(const Side&) const = default;
  };

  HRESULT Sweep();
  void ReleasePositions();
  void InitUseFlippedTriangles();
  void ComputeElbows();
  HRESULT ComputeInterpolations();
  void AddQuad(const QORMathPoint& start, const QORMathPoint& end, const QORMathPoint& movedStart,
               const QORMathPoint& movedEnd);
  /// Tells the callback about fifty times for each of the two stages.
  void Report(std::int64_t done);

  Corners GetTriangleVertices(int triangle) const;
  Points GetPoints(int position) const;
  QORMathVector GetNormal(int triangle, const Points& points) const;
  Way GetWay(int triangle, const Points& from, const Points& to) const;
  /// By the number of the triangle.
  std::vector<Way> GetWays(const Points& from, const Points& to) const;
  /// For each vertex the one that stands for all at its place: triangles may have corners of their own.
  std::vector<int> GetFirstAtEachPlace() const;
  /// Those of one bar stand together.
  std::vector<Side> GetSides() const;

  double _degeneracyTolerance, _angularTolerance;
  std::vector<QORMathTransformation> _placements;
  PositionLayers _layers;  ///< one of the two is empty
  bool _asSurfaces = false;
  zul::SharedPtr<QORProgressCallback> _callback;

  // Of one run.
  std::int64_t _progressTotal = 0, _nextReport = 0;
  bool _flipped = false;
  bool _isSheet = false;  ///< encloses nothing by itself, so that all of it has to stand at both ends
};
