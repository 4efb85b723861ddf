#pragma once

#include <memory>

#include "PolyMap.h"
#include "QORPolyBody.h"

class QORMathTransformation;
class QORPolyDecoMeshBars;

/// Makes one clean body of several that lie side by side, such as the faces of a model that were meshed one
/// by one: neighbouring faces get common edges and vertices. Every curve of the input is found
/// again, as an edge of faces where it runs along sides of their triangles, else as a wire. Triangles that
/// are turned over stay so, and the body stays open there.
class QOR_EXPORT QORPolyBodyWithHealingBuilder {
 public:
  QORPolyBodyWithHealingBuilder();
  virtual ~QORPolyBodyWithHealingBuilder();
  QORPolyBodyWithHealingBuilder(const QORPolyBodyWithHealingBuilder&) = delete;
  QORPolyBodyWithHealingBuilder& operator=(const QORPolyBodyWithHealingBuilder&) = delete;

  /// Borders closer than this are joined, and gaps that are left between them are closed. At first 0: equal
  /// positions only. Keep it well below the length of the triangles' sides there: otherwise triangles vanish,
  /// and small gaps may stay.
  HRESULT SetTolerance(float tolerance);
  /// The tolerance is a 1024th of the model's height in z.
  HRESULT SetAutoMode(bool isAuto);
  /// Only equal positions are joined, and the edges of the result follow those of the input. Otherwise they
  /// run on as long as the same faces lie beside them.
  HRESULT SetCloneMode(bool clones);
  /// All triangles make one face without edges. Nothing is sewn, so that each side of a seam keeps its
  /// normals.
  HRESULT CreateOnFace(bool onFace);
  /// Whether the result has edges; at first it has.
  HRESULT CreatePolyEdges(bool edges);

  /// Adds a copy of all faces and curves of the body. Only if `keepMapping` is set can the result tell where
  /// its cells come from, and the body must then live until it is built. A body that is refused adds
  /// nothing.
  HRESULT Concatenate(const QORPolyBody& body, const QORMathTransformation* transformation = nullptr,
                      bool keepMapping = false);

  /// What has been added so far; no reference is added. Building works on a copy of it.
  QORPolyDecoMeshBars* GetDecoMesh() const;

  /// Makes the body. `origins` tells the input face of each face and, in clone mode, the input edge of each
  /// edge.
  ///
  /// 1 when the body is made but triangles were left out: those whose corners came together, and those that
  /// repeat another one. E_INVALIDARG when the tolerance is out of all proportion to the borders, E_FAIL
  /// when nothing was added or nothing is left.
  HRESULT BuildPolyBody(zul::SharedPtr<QORPolyBody>& body, QORMapOfPtrToPtr* origins = nullptr) const;
  /// One face of all triangles, joined at equal positions, without edges.
  HRESULT BuildMonoFacePolyBody(zul::SharedPtr<QORPolyBody>& body) const;

 private:
  struct Impl;
  std::unique_ptr<Impl> _impl;
};
