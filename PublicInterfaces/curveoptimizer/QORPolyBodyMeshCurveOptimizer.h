#pragma once

#include <vector>

#include "QORPolyBody.h"
#include "QORSoftwareConfiguration.h"
#include "QORTolerance.h"

class QORIPolyMesh;
class QORProgressCallback;

/// Makes curves on a mesh taut and smooth, and draws them towards the analytic surfaces that they border,
/// such as the ragged borders between the regions of a scan. `PostProc` then cuts the mesh into faces along
/// them.
///
/// The body has one face, and wires on `QORPolyMeshCurve`s across its mesh. A curve names the surfaces on its
/// left and right, its **canonics**, by `QORPolyMathSurfaceSupport` layers. Its points move over the mesh so
/// as to lower a weighted sum of three energies: **tension**, the squared lengths of its bars, which acts
/// only while it has a sharp turn; **curvature** within the surface; and the squared distances to its
/// canonics. A curve that starts along the border of the mesh stays, and a vertex on that border only slides
/// along it.
///
/// Each run reports to `QORZULOutput::GetOut`.
class QOR_EXPORT QORPolyBodyMeshCurveOptimizer {
 public:
  /// Sees the state after each sweep while more than a fifth of the curves or vertices still move, but only
  /// when the run has a progress callback too. For each of them: x, y and z of all its points, and their
  /// triangles.
  class Observer {
   public:
    virtual ~Observer() = default;
    virtual void ReactToVertexDescent(const QORPolyBody& /*input*/,
                                      const std::vector<std::vector<double>>& /*positions*/,
                                      const std::vector<std::vector<int>>& /*triangles*/) {}
    virtual void ReactToEdgeDescent(const QORPolyBody& /*input*/,
                                    const std::vector<std::vector<double>>& /*positions*/,
                                    const std::vector<std::vector<int>>& /*triangles*/) {}
  };

  /// The configuration, which may be null, is that of the split.
  QORPolyBodyMeshCurveOptimizer(const QORTolerance& tolerance, const QORSoftwareConfiguration* configuration);

  /// A curve is done when a sweep moves its points, taken together, by less. At first the resolution.
  void SetMaxResidue(double residue) { MaxResidue = residue; }
  /// Shorter edges are collapsed. At first 1000 times the resolution.
  void SetMaxEdgeLength(double length) { MaxEdgeLength = length; }
  /// The factor of the gradient; at first 1. With `SetOptimStepSize`, as at first, it is halved until a step
  /// pays.
  void SetStepSize(double size) { StepSize = size; }
  void SetOptimStepSize(bool flag) { OptimStepSize = flag; }
  /// Sweeps in one stage; at first 500, and at least 1.
  void SetNbMaxIters(int count) { NbMaxIters = count; }
  /// Each 1 at first. A run divides them by their sum.
  void SetTensionWeight(double weight) { TensionWeight = weight; }
  void SetCanonicsWeight(double weight) { CanonicsWeight = weight; }
  void SetCurvatureWeight(double weight) { CurvatureWeight = weight; }
  /// On at first: the stages are repeated, up to 21 times, while they leave short edges.
  void SetMultipleTopoOptim(bool flag) { MultipleTopoOptim = flag; }

  /// The mesh of the body's one face, if all its edges are on mesh curves; else null.
  static const QORIPolyMesh* IsPolyBodyWithUniqueMeshAndMeshCurves(const QORPolyBody& body);

  /// Returns the body itself, or a new one on the same mesh. Null, with nothing changed, when the body is not
  /// as described, has no edge, or has a point that is not on its mesh. Both pointers may be null; the
  /// callback cannot stop the run.
  zul::SharedPtr<QORPolyBody> Run(QORPolyBody& body, QORProgressCallback* progress, Observer* observer,
                                  bool inPlace);

  /// Replaces the pointer by a body whose faces are the pieces of the mesh between the curves, each with the
  /// surface that a curve names for its side. Curves may cross and touch each other and themselves, and run
  /// along each other. Neighbours on a curve are joined by the shortest way over the mesh, which is then
  /// moved as near to the curve's canonics as they are; if they lie far apart, that may run round the other
  /// side of a hole or a hill. Stretches that only lead somewhere and back are left out, also where another
  /// curve ends on them. The border of an open mesh gets no edges: for these, run
  /// `QORPolyBodyBoundingEdgesCreator`. The former body is not changed. After a failure the pointer stays.
  /// S_FALSE, and a body without edges, when no curve parts the mesh.
  HRESULT PostProc(zul::SharedPtr<QORPolyBody>& body) const;

  /// The share of the points at which a curve turns by at most 45 degrees; not a number when there is none.
  double ComputeRegularityQuality(zul::SharedPtr<QORPolyBody> body) const;
  /// The share of the points with canonics that lie near them, or inside a sphere or cylinder; not a number
  /// when there is none. Near is as near as half of the points of the last run's input were.
  double ComputeCanonicsQuality(zul::SharedPtr<QORPolyBody> body) const;

 private:
  class Pipeline;

  double MaxResidue, MaxEdgeLength;
  double CanonicsTolerance, RegularityTolerance;
  double StepSize = 1;
  int NbMaxIters = 500;
  bool MultipleTopoOptim = true, OptimStepSize = true;
  double TensionWeight = 1, CanonicsWeight = 1, CurvatureWeight = 1;
  QORTolerance Tolerance;
  zul::SharedPtr<QORSoftwareConfiguration> SoftwareConfiguration;
};
