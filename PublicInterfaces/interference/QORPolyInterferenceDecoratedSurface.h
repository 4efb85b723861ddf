#pragma once

#include <memory>

#include "QORBVHNodeConst.h"
#include "QORMathTransformation.h"
#include "QORPolyBoxf.h"

class QORIPolySurface;
class QORPolyFace;
class QORPolyInterfDecoratedObjectsVisitor;
class QORPolyInterfDecoratedPolyBody;
class QORPolyInterferenceDecoratedCanonic;
class QORPolyInterferenceDecoratedMesh;

/// A copy in the world of what one leaf of a body's tree holds. It is placed when it is first read after a
/// move.
class QOR_EXPORT QORPolyInterferenceDecoratedSurface {
 public:
  virtual ~QORPolyInterferenceDecoratedSurface() = default;
  QORPolyInterferenceDecoratedSurface(const QORPolyInterferenceDecoratedSurface&) = delete;
  QORPolyInterferenceDecoratedSurface& operator=(const QORPolyInterferenceDecoratedSurface&) = delete;

  /// A decorated mesh, or for a face without one its decorated analytic surface. Null when the leaf holds
  /// neither. The face may be null.
  static std::unique_ptr<QORPolyInterferenceDecoratedSurface> CreateSurface(
      QORPolyInterfDecoratedPolyBody& body, const QORBVHNodeConst& leaf, bool computeNormals,
      bool normalClusters, QORPolyFace* face);
  /// The triangles of a node, or the surface of a face without a mesh, in their body's frame; else null. No
  /// reference is added.
  static QORIPolySurface* ConstructFace(const QORBVHNodeConst& node);

  virtual QORPolyInterferenceDecoratedMesh* CastAsDecoMesh() { return nullptr; }
  virtual QORPolyInterferenceDecoratedCanonic* CastAsDecoCanonic() { return nullptr; }
  virtual void Accept(QORPolyInterfDecoratedObjectsVisitor& visitor);

  QORPolyInterfDecoratedPolyBody& GetBody() const { return _body; }
  const QORBVHNodeConst& GetNode() const { return _node; }
  QORIPolySurface* GetSurface() const { return ConstructFace(_node); }
  QORPolyFace* GetFace() const { return _face; }
  // Those of the body.
  double GetAccuracy() const;
  const QORMathTransformation& GetPosition() const;
  const QORMathTransformation& GetTreeTransformation() const;
  bool IsSurfacic() const;

  /// In the world.
  const QORPolyBoxf& GetBoundingBoxf() {
    PositionSurface();
    return _box;
  }
  /// The body has been moved by this much; the surface will be placed where the body is then.
  void Move(const QORMathTransformation&) { _isPlaced = false; }
  void Translate(const QORMathVector&) { _isPlaced = false; }

 protected:
  QORPolyInterferenceDecoratedSurface(QORPolyInterfDecoratedPolyBody& body, const QORBVHNodeConst& node,
                                      QORPolyFace* face);

  void PositionSurface() {
    if (_isPlaced) return;
    RestorePosition();
    if (GetPosition().GetMatrix() == QORMath3x3Matrix())
      ActualPositionSurface(GetPosition().GetVector());
    else
      ActualPositionSurface(GetPosition());
    _isPlaced = true;
  }
  /// Goes back to the coordinates of the face.
  virtual void RestorePosition() = 0;
  virtual void ActualPositionSurface(const QORMathTransformation& position) = 0;
  /// The same for a position that only shifts.
  virtual void ActualPositionSurface(const QORMathVector& way) = 0;

  QORPolyBoxf _box;
  bool _isPlaced = false;

 private:
  QORPolyInterfDecoratedPolyBody& _body;
  const QORBVHNodeConst& _node;
  QORPolyFace* _face;
};
