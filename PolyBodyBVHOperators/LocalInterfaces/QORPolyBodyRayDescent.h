#pragma once

#include <atomic>
#include <unordered_map>

#include "QORPolyBodyRayCastingOper.h"
#include "QORPolyBodyRayHitCompare.h"
#include "TransformNormals.h"

class QORPolyBVHRay;

/// Casts one ray after the other for a QORPolyBodyRayCastingOper. One for each thread: it keeps what it found
/// out about the objects.
class QORPolyBodyRayDescent {
 public:
  /// `stop`, which may be null, is raised by an observer and looked at between objects and faces.
  QORPolyBodyRayDescent(const QORPolyBodyRayCastingOper& oper, const QORBVHTree& objects,
                        std::atomic<bool>* stop)
      : _oper(oper), _objects(objects), _stop(stop), _order(oper._tolerance.GetResolution()) {}

  HRESULT Cast(const QORMathPoint& origin, const QORMathVector& direction, double radius, int rayId,
               QORPolyBodyRayCastingIntersection& result);
  /// The rays at these positions of the lists, each of which gets the result at its position. Observers are
  /// asked about each result.
  HRESULT CastPack(std::span<const std::uint32_t> pack, const QORMathSetOfPoints& origins,
                   const QORMathSetOfVectors& directions, double radius,
                   std::span<QORPolyBodyRayCastingIntersection> results);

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

  /// The ray's hits in one object.
  HRESULT Run(const Object& object, const Ray& ray);
  /// The ray's hits in the triangles of one leaf; false ends the way through the object.
  bool ProcessLeafNode(const Object& object, const QORBVHNodeConst& leaf, const QORPolyBVHRay& way,
                       const Ray& ray, const Ray& local);
  /// Asks the observers about a hit, whose triangle is given in the frame of the body, and keeps it unless
  /// they object.
  void AddHit(const Object& object, QORPolyFace& face, int triangle, QORPolyBodyProjectedPoint& place,
              const QORMathPoint& point, int rayId);
  /// How far a ray reaches back behind its origin.
  double GetBehind() const { return _oper._keepOrigin ? _oper._tolerance.GetLengthEpsilon() : 0.0; }
  bool IsStopped() const { return _stop && _stop->load(std::memory_order_relaxed); }

  const QORPolyBodyRayCastingOper& _oper;
  const QORBVHTree& _objects;
  std::atomic<bool>* _stop;
  QORPolyBodyRayHitCompare _order;
  std::shared_ptr<QORPolyBodyRayHits> _hits;        ///< of all rays so far
  bool _dropped = false;                            ///< an observer wants the last ray's result thrown away
  QORPolyBodyRayCastingObserver::Status _status{};  ///< in the current object
  std::unordered_map<const QORBVHNodeConst*, Object> _known;
  std::unordered_map<QORPolyFace*, zul::SharedPtr<QORCellId>> _faceIds;
};
