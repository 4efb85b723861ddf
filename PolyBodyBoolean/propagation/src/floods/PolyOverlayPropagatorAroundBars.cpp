/*
 * Floods over triangles by crossing bars. Propagate looks for seeds and starts a
 * TrianglePropagator at each; that calls CrossSide for a triangle or CrossEdge for a whole face,
 * which sort the triangles around the bar into crossed and blocked and let a process choose which
 * of them go to the front. The Push functions are such processes. Visit marks, shared between the
 * runs of one Propagate call, keep a region from being flooded again.
 */
#include "PolyOverlayPropagatorAroundBars.h"

#include "PolyOverlayCellWalks.h"
#include "PolyOverlayFaceWalks.h"
#include "PolyOverlayFloodScope.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyOverlayFace.h"

namespace PolyOverlay {

using Parameters = PropagatorAroundBars::PropagationParameters;

HRESULT PropagatorAroundBars::VisitTriangle(QORPolyOverlayFace*, const QORIPolyMesh& mesh, int,
                                            const int vertices[3]) {
  for (int i = 0; i < 3; ++i) mesh.GetVertexPosition(vertices[i], _parameters.positions[i]);
  return S_OK;
}

HRESULT PropagatorAroundBars::CrossSide(QORPolyOverlayFace* face, int triangle, const int vertices[3],
                                        int side, PropagationFront& front) {
  _parameters.triangle = OrientedTriangle(face, triangle, vertices, side);
  // Side i runs from corner i to corner i + 1 modulo 3, so side 2 joins corners 2 and 0.
  const int a = vertices[side], b = vertices[(side + 1) % 3];
  if (_barFilter && !(*_barFilter)(face, a, b)) return S_OK;

  // The two lists are reused from side to side, so they are emptied first; the triangle being left
  // goes into neither.
  _parameters.crossed.clear();
  _parameters.blocked.clear();
  _orbit.Init(face, a, b);
  for (const OrientedTriangle& next : _orbit)
    if (next.face != face || next.triangle != triangle)
      (_sideFilter(next.face, next.triangle) ? _parameters.crossed : _parameters.blocked).push_back(next);
  if (_parametersCallback) (*_parametersCallback)(_parameters);
  return (*_process)(_parameters, front);
}

HRESULT PropagatorAroundBars::CrossEdge(QORPolyOverlayFace* face, QORPolyOverlayEdge* edge,
                                        PropagationFront& front) {
  // One triangle of the face at the first bar stands for the whole edge, so the loop returns at
  // the first it finds; an empty orbit crosses nothing.
  for (const OrientedTriangle& own : GetOrbitOfFirstBar(face, edge)) {
    if (own.face != face) continue;
    int vertices[3];
    face->mesh->GetTriangle(own.triangle, vertices);
    return CrossSide(face, own.triangle, vertices,
                     static_cast<int>(own.code & OrientedTriangle::RotationMask), front);
  }
  return S_OK;
}

HRESULT TriangleVisitForwarder::TriangleVisited(QORPolyOverlayFace* face, int triangle) {
  return _callback(Triangle(face, triangle));
}

void PushTriangle(const OrientedTriangle& triangle, PropagationFront& front) {
  // The entry bar is marked so that StepOnTriangle skips it: a triangle entered by side 1 is left
  // through sides 0 and 2 at most.
  triangle.face->SetTriangleBarMark(triangle.triangle,
                                    static_cast<int>(triangle.code & OrientedTriangle::RotationMask));
  front.Insert(triangle.GetKey());
}

HRESULT PushCrossedTriangles(const Parameters& parameters, PropagationFront& front) {
  // Triangle 0 is the key for a whole face, which the propagator hands to StepOnFace.
  for (const OrientedTriangle& next : parameters.crossed)
    if (next.face->IsUntouched())
      front.Insert(Triangle(next.face, 0));
    else
      PushTriangle(next, front);
  return S_OK;
}

HRESULT PushEachCrossedTriangle(const Parameters& parameters, PropagationFront& front) {
  for (const OrientedTriangle& next : parameters.crossed) PushTriangle(next, front);
  return S_OK;
}

HRESULT PushFirstCrossedTriangle(const Parameters& parameters, PropagationFront& front) {
  if (!parameters.crossed.empty()) PushTriangle(parameters.crossed.front(), front);
  return S_OK;
}

HRESULT PushSingleCrossedTriangle(const Parameters& parameters, PropagationFront& front) {
  // Where two or more triangles are accepted, none is pushed, so the flood halts at bars where it
  // would branch.
  return parameters.crossed.size() == 1 ? PushFirstCrossedTriangle(parameters, front) : S_OK;
}

HRESULT Propagate(QORPolyBodyOverlay& overlay, const std::function<bool(QORPolyOverlayFace*)>* faceFilter,
                  const PropagatorAroundBars::SideFilter* faceTriangleFilter,
                  const PropagatorAroundBars::Process* process, TrianglePropagator::Observer* observer,
                  const PropagatorAroundBars::BarFilter* barFilter,
                  const PropagatorAroundBars::ParametersCallback* parametersCallback, bool wholeFaces) {
  const FreshFloodMarks marks(overlay);

  const auto accepts = [&](QORPolyOverlayFace* face, int triangle) {
    return (!faceFilter || (*faceFilter)(face)) &&
           (!faceTriangleFilter || (*faceTriangleFilter)(face, triangle));
  };
  // The propagator is given the address of the process, so the default is a local that lives until
  // the end of the call.
  const PropagatorAroundBars::Process pushAll = PushCrossedTriangles;
  TrianglePropagator flood(zul::MakeShared<PropagatorAroundBars>(accepts, process ? process : &pushAll,
                                                                 barFilter, parametersCallback)
                               .get());
  flood.AddObserver(observer);

  return ForEachFaceAll(overlay, [&](QORPolyOverlayFace* face) {
    // A flood may take an untouched face as a whole at any time; then none of its triangles is a seed any
    // more.
    const auto isSeed = [&](int triangle) {
      return !(face->flags & QORPolyOverlayFace::Visited) && !face->IsTriangleVisited(triangle) &&
             accepts(face, triangle);
    };
    if (faceFilter && !(*faceFilter)(face)) return S_OK;
    if (wholeFaces && face->IsUntouched()) return isSeed(0) ? flood.RunFromTriangle(face, 0) : S_OK;
    HRESULT code = S_OK;
    // The seed test comes right before each run, since an earlier run may have marked the
    // triangle. After a failure no further flood is started.
    for (const int triangle : QORIPolyMeshTriangleIterator(*face->mesh))
      if (SUCCEEDED(code) && isSeed(triangle)) code = flood.RunFromTriangle(face, triangle);
    return code;
  });
}

}  // namespace PolyOverlay
