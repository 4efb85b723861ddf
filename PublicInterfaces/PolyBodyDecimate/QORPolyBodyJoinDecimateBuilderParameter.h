#pragma once

#include <string>
#include <vector>

#include "ConstraintLayerIdentifierWeight.h"
#include "PolyMap.h"
#include "QORMathConstants.h"
#include "QORPolyBodyBarGraphStitcherParameter.h"
#include "QORRawColl.h"

/// The options of a `QORPolyBodyJoinDecimateBuilder`. Those on data, constraints and targets have to be set
/// before the first body is added. Angles are in radians.
class QOR_EXPORT QORPolyBodyJoinDecimateBuilderParameter : public QORPolyBodyBarGraphStitcherParameter {
 public:
  QORPolyBodyJoinDecimateBuilderParameter() = default;

  // ---- decimation ----

  /// As for `QORPolyBodyDecimator`. A deviation above 0 switches decimation on, and is needed for a target
  /// too.
  void SetChordalDeviation(double deviation, double edgeDeviation);
  /// With an angle below 0 the whole boundary stays, else the points at which it turns by more.
  void DoFreezeBoundaryBars(bool flag, double angleTolerance = -1);
  /// Stops when that share of the triangles, from 0 to 1, is left, or before, at the deviation. **Set it
  /// before you add bodies**: later it is passed over. From 1 on there is nothing to do. A solid is
  /// hard to recognise beyond half its mean thickness, which is its volume over its area. The codes do not
  /// tell what has ended a run: count the triangles. It may stop early although much of the deviation is
  /// left. Run again on the result then.
  void DoDecimateTargetPercentage(bool flag, double share);
  /// The same for groups of input faces: the map gives each face its position in the list. The entries of
  /// several calls add up. Faces are not merged then.
  void DoDecimateTargetPercentage(bool flag, const QORRawColldouble& shares, const QORMapOfPtrToInt& faces);
  /// With one share: leave more than it, rather than one triangle less.
  void DoStrictPercentage(bool flag) { m_DoDecimateTargetPercentageStrict = flag; }
  /// Bars collapse across edges too, so that small faces can vanish; and the surface may pinch. The border of
  /// an open surface still keeps its place when a bar beside it collapses.
  void DoMergeEdgeBars(bool flag) { m_DoMergeEdgeBars = flag; }
  /// No piece of the surface vanishes: an open one keeps a triangle, a closed one four.
  void DoEnsureOneTriangle(bool flag) { m_DoEnsureOneTriangle = flag; }
  /// An edge of one bar may collapse, and textures hold nothing back: one with seams or bends is distorted
  /// beside them.
  void DoAllowVertexMerge(bool flag) { m_DoAllowVertexMerge = flag; }
  /// No collapse makes an edge turn by this angle or more at one node.
  void SetEdgeBarAngleLimiter(double angle);

  // ---- data ----

  void DoInterpolateNormals(bool flag) { _WithNormals = flag; }  ///< on at first
  /// Off at first: textures are lost. One that is processed may shift on the surface by as much as the
  /// surface may move, so that small charts can vanish. Where they are faces of their own, edges keep them:
  /// see `DoMergeEdgeBars` and `DoMergeFaces`.
  void DoProcessTextureLayer(bool flag) { _WithTextures = flag; }
  /// Corners get only means of the coordinates that are there, at the price of a slightly worse shape.
  void DoKeepTextureCoordinatesInsideCharts(bool flag) { _DoKeepTextureCoordinatesInsideCharts = flag; }
  /// Carries along the layer of doubles with that name.
  void DoProcessDataLayer(const QORUnicodeString& name) { _GenericFilter.push_back(name); }
  void DoDefineConstraint(const QORUnicodeString& name) { _constraints.AddLayerConstraint(name); }
  /// At most two constraints are taken.
  void DoProcessConstraints(const ConstraintLayerIdentifierWeight& constraints) {
    _constraints = constraints;
  }
  /// Replaces the weights only.
  void DoProcessConstraints(int count, const double* weights);
  void DoUseNormalConstraints(bool, double) {}  ///< does nothing

  // ---- faces and edges ----

  /// Before decimating, merges the faces along each edge that is nowhere bent by the angle; along all edges
  /// when it is below 0. It is also the angle of `SetMakeEdgeBarParameter`.
  void DoMergeFaces(bool flag, double angle);
  /// After decimating, makes edges of the bars that are bent by at least the angle, and computes new normals.
  void DoPostProcessSharpEdges(bool flag, double angle);
  /// Computes new normals, which are smooth across the edges that decimation has flattened or moved.
  void DoDetectOutputSmoothEdgesAndRecomputeNormals(bool flag) {
    _DoDetectOutputSmoothEdgesAndRecomputeNormals = flag;
  }
  void DoCreateEdges(bool flag) { _DoCreateEdges = flag; }  ///< on at first
  void DoCreateBoundaryEdges(bool flag) { _DoCreateBoundaryEdges = flag; }
  /// Stitching parts a face into its connected pieces; with this flag they are one face in the result.
  void DoCreateOneOutputFacePerInputFace(bool flag) { _DoCreateOneOutputFacePerInputFace = flag; }
  /// These two are only kept.
  void DoMergeFacesAroundSmoothEdges(bool flag) { _DoMergeFacesAroundSmoothEdges = flag; }
  void SetUnmergeableFaces(const QORSetOfInt& faces);

  /// When the environment has "DumpQORPolyBodyJoinDecimateBuilderParameter", writes all options to a file
  /// whose name starts with the prefix, in a folder that the process makes for itself in the temporary
  /// directory.
  void DumpConfigWithPrefix(const char* prefix) const;

 protected:
  double m_ChordalDeviation = 0, m_ChordalDeviationEdge = 0;
  bool m_DoFreezeBoundaryBars = false;
  double m_DoFreezeBoundaryBarsAngleTolerance = -1;
  bool _WithTextures = false, _WithNormals = true, _DoDecimation = false, _DoCreateBoundaryEdges = false;
  bool _DoKeepTextureCoordinatesInsideCharts = false, _DoMergeFaces = false,
       m_DoPostProcessSharpEdges = false;
  bool m_DoJournaling = false, m_DoDecimateTargetPercentage = false;
  double m_DecimateTargetPercentage = -1;
  QORRawColldouble m_DecimateTargetPercentageList;
  QORMapOfPtrToInt m_DecimateTargetPercentageMapOfFaceToTarget;
  bool m_DoDecimateTargetPercentageStrict = false, m_DoMergeEdgeBars = false, m_DoEnsureOneTriangle = false;
  bool _DoCreateOneOutputFacePerInputFace = false, _DoDetectOutputSmoothEdgesAndRecomputeNormals = false;
  bool _DoMergeFacesAroundSmoothEdges = false;
  std::vector<QORUnicodeString> _GenericFilter;
  ConstraintLayerIdentifierWeight _constraints;
  double _AngleForSmoothEdges = -1, m_AngleForSharpEdges = QORPIBY4;
  double m_EdgeBarAngleLimiter = QORPI, m_EdgeBarCosAngleLimiter = 1;
  bool m_DoAllowVertexMerge = false, _DoCreateEdges = true;
  QORSetOfInt m_UnmergeableFaces;

 private:
  void DumpConfig(const std::string& fileName) const;
};
