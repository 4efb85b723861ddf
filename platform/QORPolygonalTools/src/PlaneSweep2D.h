#pragma once

#include "QORPolyPolygonOverlayOptions2D.h"
#include "QORResult.h"

class QORPolyPolygon2D;

enum class SweepMode2D {
  Edit,      ///< makes the graph plane
  Frozen,    ///< edits nothing: 1 when the graph is not plane
  KeepFaces  ///< the same after bars and vertices were removed, and leaves the faces as they are
};

/// Makes a graph plane and finds its faces, in one sweep from left to right.
///
/// Equal vertices and equal bars merge, bars are split where they cross or where a vertex lies on them. Face
/// 1 is the unbounded one; a face is a hole when both its winding numbers are 0.
HRESULT SweepPlane(QORPolyPolygon2D&, const QORPolyPolygonOverlayOptions2D&,
                   SweepMode2D mode = SweepMode2D::Edit);

/// Only merges equal vertices, and bars between the same vertices.
HRESULT MergeEqualElements(QORPolyPolygon2D&, const QORPolyPolygonOverlayOptions2D&);
