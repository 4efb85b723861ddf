#pragma once

#include <functional>
#include <unordered_map>
#include <utility>
#include <vector>

#include "QORMathPoint.h"
#include "QORResult.h"

class QORIPolyHoleBoundary;
class QORIPolyMesh;
class QORProgressCallback;
class QORTolerance;

/// Fairs a patch of triangles in place, by the umbrella operator. Passes of the first order move each vertex
/// to the weighted mean of its neighbours, as a membrane would; passes of the second order even out the
/// curvature, as a thin plate would. Vertices on the border and vertices that are not manifold stay.
///
/// Whatever is handed to a setter is neither owned nor counted, and has to live until `Run` is over. Copies
/// have the same settings and boundaries.
class QOR_EXPORT QORPolyMeshOptimizer {
 public:
  /// How the neighbours of a vertex are weighted.
  enum LaplacianType : int { Uniform = 0, InverseDistance = 1, Cotangent = 2 };
  /// Gives the move that a vertex at this position should make.
  using Gradient = std::function<QORMathVector(const QORMathPoint&)>;

  class QOR_EXPORT Observer {
   public:
    virtual ~Observer() = default;
    virtual void BeginMeshOptimizer(QORIPolyMesh&) {}
    /// Comes after a failure too.
    virtual void EndMeshOptimizer() {}
    /// The mesh may have changed.
    virtual void ReactToStep() {}
  };

  /// Its length epsilon limits the weights of neighbours that nearly coincide.
  void SetTolerance(const QORTolerance& tolerance) { _tolerance = &tolerance; }
  /// Shorter moves are not made, and shorter gradients do not count. At first 0.001.
  void SetEpsChange(double length) { _epsChange = length; }
  void SetLaplacianType(LaplacianType type) { _laplacianType = type; }
  /// The most passes of each order; at first 0. They end earlier once nothing moves.
  void SetNbMaxIteFirst(int count) { _nbMaxIteFirst = count; }
  void SetNbMaxIteSecond(int count) { _nbMaxIteSecond = count; }
  void SetObserver(Observer* observer) { _observer = observer; }
  void SetProgressCallback(QORProgressCallback& callback) { _progress = &callback; }
  /// Where the gradient counts, it makes nine tenths of each move.
  void AddGrad(const Gradient* gradient) { _gradient = gradient; }

  /// The patch is to continue the surface around this boundary, whose nodes have their mesh indices already.
  /// E_INVALIDARG when it has no nodes.
  HRESULT AddBoundaryInformation(const QORIPolyHoleBoundary& boundary);

  /// Fairs the mesh, then computes its vertex normals anew if it has any. After a failure, and after E_ABORT,
  /// the moves made so far stay.
  HRESULT Run(QORIPolyMesh& mesh);

 private:
  class Patch;

  std::vector<const QORIPolyHoleBoundary*> _boundaries;
  std::unordered_map<int, std::pair<int, int>> _boundaryNodes;  ///< mesh vertex to (boundary, node)
  double _epsChange = 0.001;
  int _nbMaxIteFirst = 0, _nbMaxIteSecond = 0;
  LaplacianType _laplacianType = Uniform;
  const QORTolerance* _tolerance = nullptr;
  const Gradient* _gradient = nullptr;
  Observer* _observer = nullptr;
  QORProgressCallback* _progress = nullptr;
};
