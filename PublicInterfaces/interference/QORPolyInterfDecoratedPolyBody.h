#pragma once

#include <memory>
#include <utility>
#include <vector>

#include "PolyPointMap.h"
#include "QORBVHTree.h"
#include "QORIDecoPBIterator.h"
#include "QORMathTransformation.h"
#include "QORPolyBody.h"
#include "QORPolyInterfClashContactOper.h"
#include "QORPolyInterferenceDecoratedSurface.h"
#include "QORTolerance.h"

class QORPolyBVHAttribute;
class QORPolyInterfDecoratedTree;

/// A body of a decorated tree at its place in the world. It keeps a decorated surface for each leaf that a
/// descent has reached.
class QOR_EXPORT QORPolyInterfDecoratedPolyBody {
 public:
  /// The distinct normals of the faces around a vertex, in the body's own frame.
  using NormalCluster = std::vector<QORMathVector>;

  QORPolyInterfDecoratedPolyBody(const QORBVHNodeConst& node, QORPolyInterfDecoratedTree& tree,
                                 QORPolyInterfClashContactOper::AccuracyChooser* chooser,
                                 const QORTolerance& tolerance);
  virtual ~QORPolyInterfDecoratedPolyBody();
  QORPolyInterfDecoratedPolyBody(const QORPolyInterfDecoratedPolyBody&) = delete;
  QORPolyInterfDecoratedPolyBody& operator=(const QORPolyInterfDecoratedPolyBody&) = delete;

  /// Null when the node stands for none. The body is always in its own frame, whatever the flag.
  QORPolyBody* GetPolyBody(bool flag = false) const;
  const QORBVHNodeConst& GetCorrespondingNode() const { return _node; }
  QORPolyInterfDecoratedTree& GetTree() const { return _tree; }
  const QORTolerance& GetTolerance() const { return _tolerance; }

  // ---- position ----

  /// From the body's own frame to the world.
  const QORMathTransformation& GetPosition() const { return _position; }
  /// From the frame of the tree's boxes to the world.
  const QORMathTransformation& GetTreeTransformation() const;
  /// The tree has been moved by this much. Surfaces are always placed from their own coordinates, so that no
  /// rounding adds up.
  void Move(const QORMathTransformation& motion);
  void Translate(const QORMathVector& way) { Move(QORMathTransformation(way)); }
  /// Whether the position only shifts the body, perhaps by nothing.
  static bool IsTranslation(const QORMathTransformation& position) { return position.IsTranslation(); }
  /// A normal of the body's own frame in the world, with the same length.
  QORMathVector PlaceNormal(const QORMathVector& normal) const {
    return (_position * normal).Normalized() * normal.Norm();
  }

  // ---- what kind of body it is ----

  /// In the world: its sag, or what the chooser made of it, and at least the rounding of its coordinates.
  double GetAccuracy() const { return _accuracy; }
  /// A skin: it is declared to be no solid, or nothing is declared and it is not closed.
  bool IsSurfacic() const;
  /// By positions. The answer is kept in the tree, for all threads and operators. A skin is never closed.
  bool IsClosed() const { return !IsSurfacic() && IsGeometricallyClosed(); }
  /// The test keeps no faces, so there is nothing to release.
  void ReleaseIsClosed() {}
  bool IsEmpty() const;
  bool HasNoFaces() const;
  /// Whether its tree has leaves for faces without a mesh.
  bool HasAnalyticFaces() const;

  // ---- surfaces ----

  /// The triangles of a leaf, made on the first request. Null when the leaf holds none.
  QORPolyInterferenceDecoratedSurface* GetCorrespondingSurface(const QORBVHNodeConst& leaf,
                                                               bool computeNormals = false,
                                                               bool normalClusters = false,
                                                               QORPolyFace* face = nullptr);
  QORPolyInterferenceDecoratedSurface* GetCorrespondingSurfaceIfRegistered(const QORBVHNodeConst& leaf) const;
  /// The same triangles in the body's own frame; no reference is added.
  QORIPolySurface* GetCorrespondingFace(const QORBVHNodeConst& leaf) const;
  void FlushSurfaces();

  std::unique_ptr<QORIDecoPBDecoratedSurfaceIterator> GetDecoratedSurfaceIterator() const;
  /// The leaves that have no decorated surface.
  std::unique_ptr<QORIDecoPBSurfaceIterator> GetUnregisteredFaceIterator() const;
  /// All leaves, the decorated ones first.
  std::unique_ptr<QORIDecoPBSurfaceIterator> GetFaceIterator() const;

  // ---- normals ----

  /// From now on `GetVertexInterfNormal` of every vertex takes all faces at its position into account. Each
  /// normal is worked out when it is asked for. S_FALSE when that is so already.
  HRESULT ComputePermanentAccurateNormals() {
    return std::exchange(_hasPermanentNormals, true) ? S_FALSE : S_OK;
  }
  bool HasPermanentAccurateNormals() const { return _hasPermanentNormals; }
  /// S_FALSE when that vertex has no cluster. Only a cluster of two normals or more is written, and its
  /// normals in the world are appended. For a leaf the surface may be its part of the face's mesh.
  HRESULT GetNormalCluster(QORIPolySurface* surface, int vertex, const NormalCluster*& cluster,
                           std::vector<QORMathVector>& normals, const QORBVHNodeConst* node = nullptr) const;

  void Accept(QORPolyInterfDecoratedObjectsVisitor& visitor);

 protected:
  void GetTranslation(QORMathVector& way) const { way = _position.GetVector(); }
  bool IsTransfoTranslation() const { return IsTranslation(_position); }
  bool IsTransfoIdentity() const {
    return IsTransfoTranslation() && _position.GetVector().Norm() < _tolerance.GetLengthEpsilon();
  }
  void SetAccuracy(double accuracy) { _accuracy = accuracy; }

 private:
  friend class QORPolyInterferenceDecoratedMesh;

  /// And the accuracy there.
  void ComputeAbsolutePosition();
  bool IsGeometricallyClosed() const;
  /// Makes the clusters of the ends of the face's edges.
  void InitializeNormalClusters(const QORPolyFace& face);
  void AddNormalCluster(const QORPolyVertex& vertex);
  std::vector<zul::SharedPtr<QORIPolySurface>> GetUnregisteredFaces() const;

  const QORBVHNodeConst& _node;
  QORPolyBVHAttribute* _element;  ///< of the node; may be null
  QORPolyInterfDecoratedTree& _tree;
  QORPolyInterfClashContactOper::AccuracyChooser* _chooser;
  const QORTolerance _tolerance;
  QORMathTransformation _position;
  double _accuracy = 0.0;
  bool _hasPermanentNormals = false;
  Poly::Map<const QORBVHNodeConst*, std::unique_ptr<QORPolyInterferenceDecoratedSurface>> _surfaces;
  Poly::Map<std::pair<const QORIPolySurface*, int>, std::shared_ptr<NormalCluster>> _clusters;
  Poly::PointMap<QORMathVector> _bisectedNormals;  ///< in the body's own frame, by position
  Poly::Set<const QORPolyCell*> _clusteredCells;   ///< the faces and vertices that have had their turn
};
