#pragma once

#include <vector>

#include "QORPolyMeshOptimizer.h"

namespace QORPolyHoleFillingUtils {
class QORFront;
}

/// Closes holes by an advancing front: triangles grow inwards from the boundaries, along the normals that
/// these give, and the patch is faired at the end. It suits holes in curved surfaces. **Nothing tests whether
/// the patch crosses itself or the surface**; `QORPolyBodyFillHoles` does, but adds no points.
///
/// **A mesh that lacks faces** is closed by `RestoreMissingFaces`, which needs no boundaries.
///
/// Let `Run` fill into a new, empty mesh: the fairing moves every inner vertex of the mesh that it is given.
/// Whatever is handed to a setter is neither owned nor counted, and has to live until `Run` is over.
class QOR_EXPORT QORPolyHoleFilling {
 public:
  /// `ReactToStep` comes after each step of the front, and then after each pass of the fairing.
  class QOR_EXPORT Observer : public QORPolyMeshOptimizer::Observer {
   public:
    virtual void BeginHoleFilling(QORIPolyMesh&) {}
    /// The front is done and the fairing follows. Does not come after a failure.
    virtual void EndHoleFilling() {}
  };

  QORPolyHoleFilling() = default;
  QORPolyHoleFilling(const QORPolyHoleFilling&) = default;
  QORPolyHoleFilling& operator=(const QORPolyHoleFilling&) = default;
  virtual ~QORPolyHoleFilling() = default;

  /// Fronts that come near each other join, so the outer border of a hole and an island in it make one patch.
  /// E_INVALIDARG when the boundary has no nodes.
  HRESULT AddBoundary(QORIPolyHoleBoundary& boundary);
  void SetProgressCallback(QORProgressCallback& callback) { _progress = &callback; }
  void SetObserver(Observer* observer) { _observer = observer; }

  // The settings of the fairing; see QORPolyMeshOptimizer.
  void SetTolerance(const QORTolerance& tolerance) { _optimizer.SetTolerance(tolerance); }
  void SetEpsChange(double length) { _optimizer.SetEpsChange(length); }
  void SetLaplacianType(QORPolyMeshOptimizer::LaplacianType type) { _optimizer.SetLaplacianType(type); }
  void SetNbMaxIteFirst(int count) { _optimizer.SetNbMaxIteFirst(count); }
  void SetNbMaxIteSecond(int count) { _optimizer.SetNbMaxIteSecond(count); }
  void AddGrad(const QORPolyMeshOptimizer::Gradient* gradient) { _optimizer.AddGrad(gradient); }

  /// Adds the patches to a mesh, which has to be editable and to have vertex normals (else E_FAIL), and fairs
  /// it. A node whose mesh index is 0 gets a new vertex, and keeps its number; the others are taken to be in
  /// the mesh. After a failure, and after E_ABORT, what was added stays. A hole that no step fits is no
  /// failure: ask `GetNbOpenSides`.
  ///
  /// Without boundaries it only fairs the mesh, which then needs no normals.
  virtual HRESULT Run(QORIPolyMesh& mesh);

  /// Closes the holes of an editable mesh (else E_FAIL) where their rims tell what is missing. Flat and
  /// curved faces come back, also several that adjoin, around bores and between the ends of a bore; in a
  /// scan, the front closes the rest. No patch crosses the piece of surface that it closes. The other holes
  /// stay open: ask `GetNbOpenSides`.
  ///
  /// Of the settings only the progress callback counts. A failure, which is E_ABORT when the callback
  /// refuses, leaves the mesh as it was.
  HRESULT RestoreMissingFaces(QORIPolyMesh& mesh);

  /// Returns how many sides the front, or the mesh, still had when the last run ended; 0 when all holes are
  /// closed.
  int GetNbOpenSides() const { return _nbOpenSides; }

 protected:
  HRESULT AddBoundariesToMeshAndFront(QORIPolyMesh& mesh, QORPolyHoleFillingUtils::QORFront& front);
  HRESULT AddBoundaryToMeshAndFront(QORIPolyMesh& mesh, QORIPolyHoleBoundary& boundary,
                                    QORPolyHoleFillingUtils::QORFront& front);
  /// Advances the front until no step is left.
  HRESULT AFMGeom(QORIPolyMesh& mesh, QORPolyHoleFillingUtils::QORFront& front);

 private:
  HRESULT Fair(QORIPolyMesh& mesh) const;

  QORProgressCallback* _progress = nullptr;
  Observer* _observer = nullptr;
  QORPolyMeshOptimizer _optimizer;
  std::vector<QORIPolyHoleBoundary*> _boundaries;
  int _nbOpenSides = 0;
};
