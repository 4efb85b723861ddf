#pragma once

#include "QORPolyBody.h"
#include "QORPolyDecoMeshBars.h"

/// Turns a decorated mesh into a body: each face number becomes a face on a mesh of its own, each chain of
/// bars an edge.
class QOR_EXPORT QORPolyBodyFromDecoMeshBarsBuilder {
 public:
  /// Triangles of face 0 are left out. A face has normals, texture coordinates or UV pairs when some of its
  /// vertices have values other than zero for it.
  ///
  /// An edge goes on as long as its bars have the same support and the same faces beside them, and runs as
  /// the first of them does; a closed chain gives an edge from a vertex to itself. Free edges are those
  /// without a face. Of bars with different supports between the same vertices only the first borders the
  /// faces, the others are free.
  ///
  /// `origins` receives the number of each face and the support of each edge. E_FAIL, without a body, when
  /// the decorated mesh is not initialised.
  static HRESULT Convert(const QORPolyDecoMeshBars& decorated, zul::SharedPtr<QORPolyBody>& body,
                         bool makeEdges, bool makeFreeEdges, QORMapOfPtrToInt* origins = nullptr,
                         int curveMode = 1);
  /// The same; null when it fails. In both forms every curve mode gives the same edges.
  static zul::SharedPtr<QORPolyBody> Convert(const QORPolyDecoMeshBars& decorated, bool makeEdges,
                                             bool makeFreeEdges, QORMapOfPtrToInt* origins = nullptr,
                                             int curveMode = 1);
};
