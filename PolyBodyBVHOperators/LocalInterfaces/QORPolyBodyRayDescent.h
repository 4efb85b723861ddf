#pragma once

#include <atomic>
#include <unordered_map>

#include "QORPolyBodyRayCastingOper.h"
#include "QORPolyBodyRayHits.h"
#include "TransformNormals.h"

class QORPolyBVHRay;

/// Casts one ray after the other for a QORPolyBodyRayCastingOper. One for each thread: it keeps what it found
/// out about the objects.
class QORPolyBodyRayDescent {
 public:
  /// `stop`, which may be null, is raised by an observer and looked at between objects and faces.
  QORPolyBodyRayDescent(const QORPolyBodyRayCastingOper& oper, const QORBVHTree& objects,
                        std::atomic<bool>* stop)
      : _oper(oper), _objects(objects), _stop(stop) {}

  HRESULT Cast(const QORMathPoint& origin, const QORMathVector& direction, double radius, int rayId,
               QORPolyBodyRayCastingIntersection& result);
  /// Whether an observer wants the last ray's result to be thrown away.
  bool IsDropped() const { return _dropped; }

 private:
  /// An object of the scene and its ways between the frames of the world, of its tree and of its body.
  struct Object {
    int id;
    const QORBVHTree* tree;
    QORMathTransformation worldToTree, treeToBody, bodyToWorld;
    TransformNormals normalToWorld;
    bool flat;  ///< its position leaves no volume
  };
  struct Ray {
    QORMathPoint origin;
    QORMathVector direction;
    double radius;
    int id;
  };
  const Object& GetObject(const QORBVHNodeConst& leaf);
  const zul::SharedPtr<QORCellId>& GetFaceId(QORPolyFace& face);

  HRESULT CastThrough(const Object& object, const Ray& ray);
  /// The ray's hits in the triangles of one leaf; false ends the way through the object.
  bool CastAtTriangles(const Object& object, const QORBVHNodeConst& leaf, const QORPolyBVHRay& way,
                       const Ray& ray, const Ray& local);
  bool IsStopped() const { return _stop && _stop->load(std::memory_order_relaxed); }

  const QORPolyBodyRayCastingOper& _oper;
  const QORBVHTree& _objects;
  std::atomic<bool>* _stop;
  std::shared_ptr<QORPolyBodyRayHits> _hits;  ///< of all rays so far
  bool _dropped = false;
  QORPolyBodyRayCastingObserver::Status _status{};  ///< in the current object
  std::unordered_map<const QORBVHNodeConst*, Object> _known;
  std::unordered_map<QORPolyFace*, zul::SharedPtr<QORCellId>> _faceIds;
};
