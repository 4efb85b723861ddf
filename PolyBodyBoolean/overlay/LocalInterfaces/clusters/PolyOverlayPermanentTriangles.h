#pragma once

#include "PolyFunctionRef.h"
#include "PolyOverlayKeySet.h"
#include "PolyOverlayOrientedTriangle.h"
#include "QORResult.h"

class QORIPolyMesh;

namespace PolyOverlay {

// The triangles around permanent clusters of tips and bars (see PolyOverlayPermanentClusters.h). Those that
// are marked as flat are left out. Each iteration stops at the first negative code of its visitor, and
// returns the visitor's last code: S_OK when it never ran.

/// Gets a face, a triangle of it, and the triangle's corners turned so that the one at the tip comes first.
using CornerVisitor = Poly::FunctionRef<HRESULT(QORPolyOverlayFace*, int triangle, const int* corners)>;

/// Visits the triangles around every member of a tip's cluster.
HRESULT IterateThroughPermanentTriangles(const QORPolyBodyOverlay& overlay, const Tip& key,
                                         CornerVisitor visitor);
/// Visits those of them that are their own reference.
HRESULT IterateThroughRefPermanentTriangles(const QORPolyBodyOverlay& overlay, const Tip& key,
                                            CornerVisitor visitor);
/// Visits the same triangles by key, with the references of their second and third corners.
HRESULT IterateThroughRefPermanentTriangles(
    const QORPolyBodyOverlay& overlay, const Tip& key,
    Poly::FunctionRef<HRESULT(const Triangle&, const Tip&, const Tip&)> visitor);
/// Visits the triangles around a bar's cluster that are their own reference. `vertex[0]` of each lies at the
/// same end of the bar.
HRESULT IterateThroughRefPermanentTriangles(const QORPolyBodyOverlay& overlay, const Bar& key,
                                            Poly::FunctionRef<HRESULT(const OrientedTriangle&)> visitor);
/// Visits the reference of each triangle around a bar's cluster once, with the reference of its third corner.
HRESULT IterateThroughRefPermanentTriangles(const QORPolyBodyOverlay& overlay, const Bar& key,
                                            Poly::FunctionRef<HRESULT(const Triangle&, const Tip&)> visitor);

/// Visits the triangles, flat ones too, that have a corner in each of the clusters of three tips.
HRESULT IterateOnTrianglesPermanentCluster(const QORPolyBodyOverlay& overlay, const Tip tips[3],
                                           Poly::FunctionRef<HRESULT(const Triangle&)> visitor);
/// Inserts the same triangles, making their records. E_FAIL when a tip is null.
HRESULT GetTrianglesPermanentCluster(QORPolyOverlayTip* const tips[3],
                                     KeySet<QORPolyOverlayTriangle*>& triangles);

/// Returns true if all triangles across the side (a, b) of a triangle that do not coincide with it have one
/// reference, which is written. `neighbour` must come as the null key, or as the reference that is expected.
bool GetUniqueNeighbRef(QORPolyOverlayFace* face, int a, int b, int triangle, Triangle& neighbour);

/// Return true if fewer than two reference triangles in play lie around a bar's cluster, and for a tip if
/// that holds of one of its bars. An implicit element is judged by its explicit counterpart.
bool IsBorderPermanentContact(const QORPolyBodyOverlay& overlay, const Bar& key);
bool IsBorderPermanentContact(QORPolyOverlayBar* bar);
bool IsBorderPermanentContact(QORPolyOverlayTip* tip);
/// Returns true if a member of the bar's cluster lies on an edge.
bool IsOnEdgePermanentCluster(const QORPolyBodyOverlay& overlay, const Bar& key);
/// Returns the member of a tip's cluster that is a vertex of the mesh, named in that face, or the null key.
Tip GetPermanentTipOnMesh(const QORPolyBodyOverlay& overlay, const Tip& key, const QORIPolyMesh* mesh);

}  // namespace PolyOverlay
