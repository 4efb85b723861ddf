#pragma once

#include <vector>

#include "PolyDisjointSets.h"
#include "QORPolyDecoMeshBars.h"

/// The steps that the body builders have in common, each one pass over a decorated mesh. All answer E_FAIL
/// without an initialised one.
///
/// Numbers are *identical* when they are equal in single precision. The positions of a model that lies more
/// than a hundred times its size from the origin are measured from a point beside it, so that its details
/// stay apart.
class QOR_EXPORT QORPolyBodyBuilderCommun {
 public:
  /// The piece of a wire between two of its vertices.
  struct Stretch {
    int wire;  ///< position in the list of wires
    QORMathPoint from, to;
    int bar;  ///< the first one that was made for it; 0 when no side of a triangle runs there
  };

  explicit QORPolyBodyBuilderCommun(QORPolyDecoMeshBars* decorated) : _decorated(decorated) {}

  // ---- vertices and triangles ----

  /// Vertices go into the first one that is identical in position, normal and texture coordinates and has the
  /// same `GetVertexFace`; it gets the highest of their types. E_FAIL when there are none.
  HRESULT MergeIdenticalVertices() { return MergeIdenticalVertices(true, true, true); }
  /// The same, with the choice of what counts besides the position. Types only change when faces count.
  HRESULT MergeIdenticalVertices(bool checkFaces, bool withNormals, bool withTexCoords);
  /// Of the triangles with the same first, second and third vertex the first stays. E_FAIL when there are
  /// none.
  HRESULT MergeIdenticalTriangles();
  /// Vertices that touch several faces become a `PolyVertex`.
  HRESULT IdentifyPolyVertices();
  /// The normal of each vertex becomes its normal for every face around it.
  HRESULT FillNNormalsLayerDefault();
  /// Closes the gaps between the borders of different pieces of the mesh. Vertices within the tolerance
  /// become one, closest pairs first; then each one that is still that close to a border is put into it.
  /// E_INVALIDARG when the tolerance is out of all proportion to the borders.
  HRESULT Heal(float tolerance);
  /// The extent of the vertices along z, divided. E_FAIL for the divisor 0 and without vertices.
  HRESULT ComputeToleranceUsingBoundingBox(int divisor, float& tolerance) const;

  // ---- faces ----

  /// Makes a new face of each piece of a face that hangs together by sides without a bar. A side with more
  /// than two triangles joins none, except that a sheet with a front and a back gives these two pieces. New
  /// numbers begin above the highest old one; `previous` tells the old number of each.
  HRESULT FlagConnectedFaces(QORMapOfIntToInt* previous = nullptr);
  /// Each triangle whose number is in the partition gets the number of its subset as its face, unless that is
  /// 0.
  HRESULT FillTriangleSupportFromPartition(Poly::DisjointSets& partition);

  // ---- making bars; their support is 0 ----

  /// A bar on each side of each triangle whose ends are identical with those of a stretch of a wire. The list
  /// of wires is then emptied; `stretches` tells what became of them.
  HRESULT AttachWires(std::vector<Stretch>* stretches = nullptr);
  /// A bar on each side with one triangle, unless there is one.
  HRESULT FillPolyBarsFromEdgeVertices();
  /// Where two triangles of different faces meet, each adds a bar.
  HRESULT FillPolyBarsFromTriangleSupport();
  /// A bar wherever a face ends, whatever lies beyond, and along its seams, unless there is one. With these
  /// the body will have no border without an edge.
  HRESULT FillPolyBarsFromFaceBorders();

  // ---- tidying bars ----

  HRESULT FlagBarsUniform();  ///< all get the support 1
  HRESULT OrientAllBars();    ///< the bars of each chain run one way
  /// Removes those inside a face: with two triangles of it. If told so, bars with a support stay.
  HRESULT RemoveFullBars(bool keepSupported = false);
  HRESULT RemoveHoleBars();         ///< those with one triangle
  HRESULT RemoveNonManiolfdBars();  ///< those with more than two triangles
  HRESULT RemoveLooseBars();        ///< those without a triangle
  HRESULT RemoveRedondantBars();    ///< all but the first between the same two vertices

 private:
  QORPolyDecoMeshBars* _decorated;
};
