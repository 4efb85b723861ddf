#pragma once

#include <vector>

#include "PolyOverlayContactClusters.h"
#include "PolyOverlayKeySet.h"
#include "PolyOverlayOrientedTriangle.h"

namespace PolyOverlay {

// Questions about the neighbourhood in a conformal overlay, answered with the representatives of contact
// clusters (see PolyOverlayContactClusters.h).

/// The representative bars under the segments that end at a tip's cluster.
class ConnectedElementIterator : public DistinctWalk<QORPolyOverlayBar*> {
 public:
  /// `memberFilter` restricts the clusters of tips and bars, `barFilter` chooses among the representatives.
  explicit ConnectedElementIterator(QORPolyOverlayTip* tip, ElementFilter memberFilter = {},
                                    Poly::FunctionRef<bool(QORPolyOverlayBar*)> barFilter = {});
};

/// The representative segments that end at the cluster of the first point between tips on an element.
class ConformalSegmentIterator : public DistinctWalk<QORPolyOverlaySegment*> {  // spare
 public:
  explicit ConformalSegmentIterator(QORPolyOverlayElement* element, ElementFilter tipFilter = {});
};

/// Returns the point that stands for all points of a cluster of tips, or null if the point is on no tip.
QORPolyOverlayPoint* GetRepresentativePoint(QORPolyOverlayPoint* point, ElementFilter tipFilter = {});
/// Returns the segment that stands for all segments of a cluster of bars, or null if it is on no whole bar.
QORPolyOverlaySegment* GetConformalSegment(QORPolyOverlaySegment* segment);
/// Writes the representative segment of the bar (a, b) of a cell and the representative points of its ends,
/// making what is missing. All are null when the bar has no record.
void GetConformalSegmentOfBar(QORPolyOverlayCell* cell, int a, int b, QORPolyOverlaySegment*& segment,
                              QORPolyOverlayPoint*& begin, QORPolyOverlayPoint*& end);  // spare

/// Returns true if a is b, or if b is a tip and one point joins them.
bool AreTipsCoincident(const QORPolyOverlayTip* a, const QORPolyOverlayElement* b);
/// Returns the representative of that end of a bar which does not coincide with the tip.
QORPolyOverlayTip* GetOtherTip(QORPolyOverlayTip* tip, QORPolyOverlayBar* bar, ElementFilter tipFilter = {});
/// Returns the other bar when exactly two representative bars meet at the tip, else null.
QORPolyOverlayBar* GetOtherBarAtTip(QORPolyOverlayTip* tip, QORPolyOverlayBar* bar,
                                    ElementFilter memberFilter = {},
                                    Poly::FunctionRef<bool(QORPolyOverlayBar*)> barFilter = {});

/// Write the smallest of a triangle and those that a patch joins to it.
HRESULT GetMinContactTriangleKey(const QORPolyBodyOverlay& overlay, const Triangle& key,
                                 Triangle& smallest);  // spare
HRESULT GetMinContactTriangle(QORPolyOverlayFace* face, int triangle, QORPolyOverlayFace*& smallestFace,
                              int& smallestTriangle);

/// Returns the number in a face of the tip under a side of a point; 0 if it lies on no tip of that face.
int GetCopointVertexInFace(const QORPolyCopoint* copoint, QORPolyOverlayFace* face);  // spare
/// Returns true if the tip is the representative of a corner of the triangle.
bool IsTriangleCornerTip(const QORPolyOverlayTip* tip, QORPolyOverlayTriangle* triangle);  // spare
/// Return true if a member of the tip's cluster is the vertex at which the edge starts (ends).
bool IsTipAtEdgeStart(QORPolyOverlayEdge* edge, QORPolyOverlayTip* tip);
bool IsTipAtEdgeEnd(QORPolyOverlayEdge* edge, QORPolyOverlayTip* tip);
/// Returns true if the cells of an element and of all that its points and segments touch are exactly `cells`.
/// `touched` is filled with those that were met.
bool HasExactContactCells(const QORPolyOverlayElement* element, const KeySet<QORPolyOverlayCell*>& cells,
                          KeySet<QORPolyOverlayCell*>& touched);  // spare

/// Chooses triangles by face and number. An empty one accepts all.
using FaceTriangleFilter = Poly::FunctionRef<bool(QORPolyOverlayFace*, int)>;
/// Fill the list with the accepted triangles of an `EdgeOrbit`.
HRESULT CollectTrianglesAroundBar(QORPolyOverlayBar* bar, FaceTriangleFilter filter,
                                  std::vector<OrientedTriangle>& triangles);
HRESULT CollectTrianglesAroundFaceBar(QORPolyOverlayFace* face, int a, int b, FaceTriangleFilter filter,
                                      std::vector<OrientedTriangle>& triangles);
/// Fills the list with the accepted triangles of a `CoTipIterator`, making their records.
HRESULT CollectTrianglesAroundTip(QORPolyOverlayTip* tip, FaceTriangleFilter filter,
                                  std::vector<QORPolyOverlayTriangle*>& triangles);  // spare

}  // namespace PolyOverlay
