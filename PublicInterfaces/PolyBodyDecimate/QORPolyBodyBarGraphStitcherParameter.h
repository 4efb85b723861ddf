#pragma once

#include <iosfwd>

#include "QORExport.h"

/// How the boundaries of bodies are joined. All is off at first; angles are in radians.
class QOR_EXPORT QORPolyBodyBarGraphStitcherParameter {
 public:
  /// A tolerance of exactly 0 joins equal positions only.
  void DoStitching(bool flag, double tolerance) {
    m_DoStitching = flag;
    m_StitchingTolerance = tolerance;
  }
  /// Also closes the cracks within one face.
  void DoStitchingInsideFaces(bool flag, double tolerance) {
    m_DoStitchingInsideFaces = flag;
    m_StichToleranceInsideFaces = tolerance;
  }
  /// Exact stitching joins the points of a face although their normals differ, and gives them the mean.
  void DoStitchDifferentNormals(bool flag) { m_DoStitchDifferentNormals = flag; }
  void DoFlipBadlyOrientedFaces(bool flag) { m_FlipBadlyOrientedFaces = flag; }
  /// A new edge that does not part two faces is dropped again.
  void DoNotCreateFullEdges(bool flag) { m_DoNotCreateFullEdges = flag; }
  /// Bars that are bent by at least the angle become edges, unless it is below 0; with the flag, so do the
  /// bars that exact stitching closes inside a face.
  void SetMakeEdgeBarParameter(double angle, bool mergedNodeBars) {
    m_StitchAngleForSmoothEdges = angle;
    m_StitchMakeEdgeMergedNodeBar = mergedNodeBars;
  }

 protected:
  QORPolyBodyBarGraphStitcherParameter() = default;
  void DumpStitchConfig(std::ostream& out) const;

  bool m_DoStitching = false, m_DoStitchingInsideFaces = false, m_DoStitchDifferentNormals = false;
  bool m_FlipBadlyOrientedFaces = false, m_DoNotCreateFullEdges = false;
  double m_StitchingTolerance = 0, m_StichToleranceInsideFaces = 0, m_StitchAngleForSmoothEdges = -1;
  bool m_StitchMakeEdgeMergedNodeBar = false;
};
