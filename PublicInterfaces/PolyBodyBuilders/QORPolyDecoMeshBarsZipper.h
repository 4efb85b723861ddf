#pragma once

#include "QORPolyDecoMeshBarsZipperTopo.h"

class QORPolyBarsSpatialPartitionOper;

/// Sews together the faces of a decorated mesh that were cut apart or laid side by side. The `Create...`
/// operations gather the vertices that belong at one place in nodes and move them there; `Close` makes one
/// vertex of each node.
///
///     QORPolyDecoMeshBarsZipper zipper(&bars, &topology);
///     zipper.CreateLinksUsingPolyVertices(tolerance);  // corners
///     zipper.CreateLinksForHoleVerticesSamePos();      // what fits already
///     zipper.CreateRemainingLinks(tolerance);          // the seams between them
///     zipper.Close();
///
/// A hole vertex is one on the border of the mesh. E_FAIL without an initialised decorated mesh or without a
/// topology, E_INVALIDARG for a tolerance that is negative or not finite.
class QOR_EXPORT QORPolyDecoMeshBarsZipper {
 public:
  QORPolyDecoMeshBarsZipper(QORPolyDecoMeshBars* decorated, QORPolyDecoMeshBarsZipperTopo* topology)
      : _decorated(decorated), _topology(topology) {}
  virtual ~QORPolyDecoMeshBarsZipper() = default;

  /// Each hole vertex that is in no node yet makes one, of all such vertices at most that far from it.
  HRESULT CreateLinksForHoleVertices(float tolerance);
  /// Hole vertices whose positions are equal in single precision come into one node.
  HRESULT CreateLinksForHoleVerticesSamePos();
  /// Each `PolyVertex` makes a node of the vertices of bars at most that far from it. Faces that have no
  /// vertex there get one on a bar that passes closer than the tolerance.
  HRESULT CreateLinksUsingPolyVertices(float tolerance);
  /// Finds the pairs of chains of bars between the same two nodes, and gives each vertex of one chain a
  /// partner on the other: a vertex closer than the tolerance, or else a new one on a bar that is so close.
  HRESULT CreateRemainingLinks(float tolerance);
  /// Merges each node into its first vertex and clears the nodes. The normals and coordinates that the
  /// vertices had stay as the values for their faces.
  HRESULT Close();

 private:
  struct Side;

  HRESULT Check(float tolerance = 0) const;
  int NodeOf(int vertex) const;
  int LinkOf(int bar) const;
  int FindOrCreateNode(int vertex);
  HRESULT MoveIntoNode(int vertex, int node, const QORMathPoint& position);

  HRESULT CreateVertexNodeInNeighborHood(int vertex, float tolerance, QORPolyBarsSpatialPartitionOper& grid);
  void CreateLinksBetweenVertexNodes();
  int FillCurveBars(int start, int bar, QORRawCollint& chain) const;
  void CreateLink(int start, int end, const QORRawCollint& chain);
  void CreateLinksTwins();
  HRESULT CloseAllTwinsWithNodes(float tolerance);
  HRESULT CloseTwinsWithNodes(int link, int twin, float tolerance);
  HRESULT TryToProjectVertexOnBar(int vertex, Side& other, float tolerance);
  bool CheckGeometryForVertexProjection(int vertex, int bar, float tolerance) const;
  bool CheckTopologyForVertexProjection(int vertex, int bar) const;

  QORPolyDecoMeshBars* _decorated;
  QORPolyDecoMeshBarsZipperTopo* _topology;
};
