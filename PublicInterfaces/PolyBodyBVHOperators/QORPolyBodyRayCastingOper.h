#pragma once

#include <memory>

#include "QORBVHTreeSet.h"
#include "QORIPolyBodyBVHInputFaceFilter.h"
#include "QORIPolyBodyBVHInputFilter.h"
#include "QORPolyBodyRayCastingIntersections.h"
#include "QORPolyBodyRayCastingObserver.h"
#include "QORTolerance.h"

class QORPolyBodyRayCastingObserverList;

/// Casts rays through the bodies of a scene and tells where they cross the triangles.
///
/// A ray starts at its origin; what lies closer to it than the resolution is not hit. Its direction may have
/// any length but 0. The scene may change between two casts, not during one.
///
/// Bodies that meet many rays get a second tree for them, which lives in the first one and takes about 70
/// bytes for each triangle.
class QOR_EXPORT QORPolyBodyRayCastingOper {
 public:
  /// The scene's trees are those of bodies, made by `QORPolyBodyBVHTreeBuilder`. Many rays are cast on
  /// `nbThreads` threads at most; below 2 the caller works alone.
  explicit QORPolyBodyRayCastingOper(QORBVHTreeSet& scene, int nbThreads = -1,
                                     const QORTolerance& tolerance = QORGetDefaultTolerance());
  ~QORPolyBodyRayCastingOper();
  QORPolyBodyRayCastingOper(const QORPolyBodyRayCastingOper&) = delete;
  QORPolyBodyRayCastingOper& operator=(const QORPolyBodyRayCastingOper&) = delete;

  // Null takes a filter away.
  HRESULT SetFilter(QORIPolyBodyBVHInputFilter* filter);
  HRESULT SetFilter(QORIPolyBodyBVHInputFaceFilter* filter);
  HRESULT AddObserver(QORPolyBodyRayCastingObserver* observer);
  /// If true, hits come with the corners of their triangle, the normals there and their weights.
  void SetFullResult(bool full) { _fullResult = full; }
  /// If true, bodies that touch the origin are hit there.
  void KeepOriginInResult(bool keep) { _keepOrigin = keep; }
  /// If true, results hold nothing but the first of the hits, which is found in less time than all of them.
  void KeepNearestOnly(bool keep) { _nearestOnly = keep; }

  /// Casts one ray. The radius only widens the search: it changes no hit. Returns E_INVALIDARG if the ray is
  /// not finite or has no direction.
  HRESULT CastRay(const QORMathPoint& origin, const QORMathVector& direction,
                  QORPolyBodyRayCastingIntersection& result, double radius = -1.0, int rayId = 0) const;
  /// The same with a new result, which is null if the ray hits nothing.
  HRESULT CastRay(const QORMathPoint& origin, const QORMathVector& direction,
                  std::unique_ptr<QORPolyBodyRayCastingIntersection>& result, double radius = -1.0,
                  int rayId = 0) const;
  /// Casts many rays. Ray i, from 0, has the i-th origin and direction; the shorter list says how many there
  /// are. Rays that go nearly the same way are cast together, so many at most; below 1 the operator chooses.
  /// Returns E_INVALIDARG, without results, if there is no ray, or if one is not finite or has no direction.
  HRESULT CastMultipleRays(const QORMathSetOfPoints& origins, const QORMathSetOfVectors& directions,
                           QORPolyBodyRayCastingIntersections& results, double radius = -1.0,
                           int largestPackSize = 0) const;
  /// The same with new results, which are null after a failure only.
  HRESULT CastMultipleRays(const QORMathSetOfPoints& origins, const QORMathSetOfVectors& directions,
                           std::unique_ptr<QORPolyBodyRayCastingIntersections>& results, double radius = -1.0,
                           int largestPackSize = 0) const;

 private:
  friend class QORPolyBodyRayDescent;
  friend class QORPolyBodyRayTreeSetDescent;

  QORBVHTreeSet* _scene;
  int _nbThreads;
  QORTolerance _tolerance;
  zul::SharedPtr<QORIPolyBodyBVHInputFilter> _objectFilter;
  zul::SharedPtr<QORIPolyBodyBVHInputFaceFilter> _faceFilter;
  zul::SharedPtr<QORPolyBodyRayCastingObserverList> _observers;  ///< null: nobody listens
  bool _fullResult = false, _keepOrigin = false, _nearestOnly = false;
};
