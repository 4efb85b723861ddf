#pragma once

#include <functional>
#include <vector>

#include "PolyFunctionRef.h"
#include "PolyOverlayEdgeOrbit.h"
#include "PolyOverlayTrianglePropagator.h"
#include "QORMathPoint.h"

namespace PolyOverlay {

/// The policy of nearly all floods: at each bar it sorts the triangles around it, of all operands, by a
/// filter, and leaves it to a callback which of them are entered.
class PropagatorAroundBars : public ITrianglePropagationPolicy {
 public:
  /// The crossing of one bar.
  struct PropagationParameters {
    OrientedTriangle triangle;  ///< from which the flood comes; it begins with the bar
    QORMathPoint positions[3];  ///< of its corners, in the order of the mesh; not filled for a whole face
    /// The other triangles on the bar that the filter accepts, and those that it refuses. Each begins with
    /// the bar in the direction of `triangle`, so one that is turned like it is reversed.
    std::vector<OrientedTriangle> crossed, blocked;
  };

  /// Triangle 0 stands for the whole face.
  using SideFilter = std::function<bool(QORPolyOverlayFace*, int triangle)>;
  /// Returns false for a bar, given by two vertices of the face, that is not to be looked at.
  using BarFilter = std::function<bool(QORPolyOverlayFace*, int, int)>;
  /// Only watches; its answer is ignored.
  using ParametersCallback = std::function<HRESULT(const PropagationParameters&)>;
  /// Enters the triangles to be visited in the front.
  using Process = std::function<HRESULT(const PropagationParameters&, PropagationFront&)>;

  /// The last three are not copied, and the last two may be null.
  PropagatorAroundBars(SideFilter sideFilter, const Process* process, const BarFilter* barFilter,
                       const ParametersCallback* parametersCallback)
      : _sideFilter(std::move(sideFilter)),
        _process(process),
        _barFilter(barFilter),
        _parametersCallback(parametersCallback) {}

  HRESULT VisitTriangle(QORPolyOverlayFace* face, const QORIPolyMesh& mesh, int triangle,
                        const int vertices[3]) override;
  HRESULT CrossSide(QORPolyOverlayFace* face, int triangle, const int vertices[3], int side,
                    PropagationFront& front) override;
  /// Crosses the first bar of the edge.
  HRESULT CrossEdge(QORPolyOverlayFace* face, QORPolyOverlayEdge* edge, PropagationFront& front) override;

 private:
  SideFilter _sideFilter;
  const Process* _process;
  const BarFilter* _barFilter;
  const ParametersCallback* _parametersCallback;
  PropagationParameters _parameters;
  EdgeOrbit _orbit;
};

/// Hands what a flood visits to a callback, which it does not own. Triangle 0 stands for a whole face.
class TriangleVisitForwarder final : public TrianglePropagator::Observer {
 public:
  explicit TriangleVisitForwarder(Poly::FunctionRef<HRESULT(const Triangle&)> callback)
      : _callback(callback) {}
  HRESULT TriangleVisited(QORPolyOverlayFace* face, int triangle) override;
  HRESULT FaceVisited(QORPolyOverlayFace* face) override { return TriangleVisited(face, 0); }

 private:
  Poly::FunctionRef<HRESULT(const Triangle&)> _callback;
};

/// Enters a triangle in the front, and marks the bar with which it begins so that the flood does not come
/// back there.
void PushTriangle(const OrientedTriangle& triangle, PropagationFront& front);

// The usual ways to process a crossing.

/// Enters all accepted triangles; of an untouched face the whole face.
HRESULT PushCrossedTriangles(const PropagatorAroundBars::PropagationParameters& parameters,
                             PropagationFront& front);
/// Enters all accepted triangles, and never a whole face.
HRESULT PushEachCrossedTriangle(const PropagatorAroundBars::PropagationParameters& parameters,
                                PropagationFront& front);
HRESULT PushFirstCrossedTriangle(const PropagatorAroundBars::PropagationParameters& parameters,
                                 PropagationFront& front);
/// Enters the accepted triangle if there is just one.
HRESULT PushSingleCrossedTriangle(const PropagatorAroundBars::PropagationParameters& parameters,
                                  PropagationFront& front);  // spare

/// Floods from every triangle that the two filters accept and that no flood before it has reached. Every
/// pointer may be null: filters then accept all, and all accepted triangles are entered. With `wholeFaces` an
/// untouched face is one seed. The marks are cleared first; they outlast the call only if the caller has
/// opened a `FloodScope`.
HRESULT Propagate(QORPolyBodyOverlay& overlay, const std::function<bool(QORPolyOverlayFace*)>* faceFilter,
                  const PropagatorAroundBars::SideFilter* faceTriangleFilter,
                  const PropagatorAroundBars::Process* process, TrianglePropagator::Observer* observer,
                  const PropagatorAroundBars::BarFilter* barFilter,
                  const PropagatorAroundBars::ParametersCallback* parametersCallback, bool wholeFaces);

}  // namespace PolyOverlay
