#pragma once

#include "GetCellIdFromNode.h"
#include "QORIPolyMesh.h"
#include "QORMathTransformation.h"

/// Two nodes of body trees whose triangles may meet, each with its mesh and placement. Owns nothing.
class QOR_EXPORT QORPolyBVHNodePair {
 public:
  /// Refuses a missing node. Without a transformation the one that is there stays.
  HRESULT SetFirst(const QORBVHNodeConst* node, QORIPolyMesh* mesh,
                   const QORMathTransformation* transformation = nullptr) {
    return _first.Set(node, mesh, transformation);
  }
  HRESULT SetSecond(const QORBVHNodeConst* node, QORIPolyMesh* mesh,
                    const QORMathTransformation* transformation = nullptr) {
    return _second.Set(node, mesh, transformation);
  }
  void GetFirst(const QORBVHNodeConst*& node, QORIPolyMesh*& mesh,
                QORMathTransformation& transformation) const {
    node = _first.node, mesh = _first.mesh, transformation = _first.transformation;
  }
  void GetSecond(const QORBVHNodeConst*& node, QORIPolyMesh*& mesh,
                 QORMathTransformation& transformation) const {
    node = _second.node, mesh = _second.mesh, transformation = _second.transformation;
  }
  const QORBVHNodeConst* GetFirstNode() const { return _first.node; }
  const QORBVHNodeConst* GetSecondNode() const { return _second.node; }
  QORIPolyMesh* GetFirstMesh() const { return _first.mesh; }
  QORIPolyMesh* GetSecondMesh() const { return _second.mesh; }
  const QORMathTransformation& GetFirstTransformation() const { return _first.transformation; }
  const QORMathTransformation& GetSecondTransformation() const { return _second.transformation; }

  /// Number of the face that a node belongs to; -1 when none was given.
  int GetIndex1() const { return _first.index; }
  int GetIndex2() const { return _second.index; }
  void SetIndex1(int index) { _first.index = index; }
  void SetIndex2(int index) { _second.index = index; }

  /// The node of that face.
  const QORBVHNodeConst* GetFirstUserData() const { return _first.userData; }
  const QORBVHNodeConst* GetSecondUserData() const { return _second.userData; }
  void SetFirstUserData(const QORBVHNodeConst* node) { _first.userData = node; }
  void SetSecondUserData(const QORBVHNodeConst* node) { _second.userData = node; }
  /// The whole mesh of that face, or null.
  QORIPolyMesh* GetFirstUserMesh() const { return _first.GetUserMesh(); }
  QORIPolyMesh* GetSecondUserMesh() const { return _second.GetUserMesh(); }
  /// That face itself, or null.
  zul::SharedPtr<QORCellId> GetAssociatedFaceId1() const { return GetCellIdFromNode(_first.userData); }
  zul::SharedPtr<QORCellId> GetAssociatedFaceId2() const { return GetCellIdFromNode(_second.userData); }

 private:
  struct Side {
    QORMathTransformation transformation;
    const QORBVHNodeConst* node = nullptr;
    QORIPolyMesh* mesh = nullptr;
    const QORBVHNodeConst* userData = nullptr;
    int index = -1;

    HRESULT Set(const QORBVHNodeConst* node, QORIPolyMesh* mesh, const QORMathTransformation* transformation);
    QORIPolyMesh* GetUserMesh() const;
  };
  Side _first, _second;
};
