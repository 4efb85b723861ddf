#pragma once

#include "PolyMap.h"
#include "QORPolyBody.h"
#include "QORPolyDecoMeshBars.h"

/// Turns a decorated mesh into a body: each face number becomes a face on a mesh of its own, chains of bars
/// become edges.
class QORPolyBodyFromDecoMeshBarsBuilder {
 public:
  /// Triangles of face 0 are left out, all others have three different points. `origins` then tells the
  /// number of each face, and for each edge the support of its bars or 0.
  ///
  /// Edges, if wanted, are made for the bars of the mesh and wherever a face ends. One goes on as long as its
  /// bars have the same support and the same faces beside them. Several bars may join the same points: the
  /// first one borders the faces, those with another support become wires.
  static HRESULT Convert(const QORPolyDecoMeshBars& mesh, bool withEdges, zul::SharedPtr<QORPolyBody>& body,
                         QORMapOfPtrToInt* origins = nullptr);
};
