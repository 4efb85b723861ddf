/*
 * Each callback becomes a small lambda that Tell runs on the observers in turn under one mutex.
 * Callbacks that return a Status go through Ask, which runs on Tell and merges the answers.
 */
#pragma once

#include <mutex>
#include <vector>

#include "QORPolyBodyRayCastingObserver.h"
#include "QORSharedPtr.h"

/// Passes everything on to several observers, in the order in which they were added and for one thread at a
/// time.
class QORPolyBodyRayCastingObserverList final : public QORPolyBodyRayCastingObserver {
 public:
  // Takes no lock, so add observers before rays are cast: growing the vector during Tell's loop
  // would invalidate its iterators. An observer added twice hears everything twice.
  void Add(QORPolyBodyRayCastingObserver* observer) { _observers.emplace_back(observer); }

  Status ReactToIntersection(int rayId, const QORMathPoint& point, const QORMathVector& normal, int object,
                             QORCellId* face, int faceIndex, int triangle) override {
    return Ask([&](auto& observer) {
      return observer.ReactToIntersection(rayId, point, normal, object, face, faceIndex, triangle);
    });
  }
  Status ReactToRayResult(int rayId, QORPolyBodyRayCastingIntersection* result) override {
    return Ask([&](auto& observer) { return observer.ReactToRayResult(rayId, result); });
  }
  // The lock covers one event and not a whole cast, so events from other threads may come between
  // this and EndCastRay.
  void BeginCastRay(int checkPoint, const QORMathPoint& origin, const QORMathVector& direction, double radius,
                    int rayId) override {
    Tell([&](auto& observer) { observer.BeginCastRay(checkPoint, origin, direction, radius, rayId); });
  }
  void EndCastRay(int checkPoint, HRESULT code, QORPolyBodyRayCastingIntersection* result) override {
    Tell([&](auto& observer) { observer.EndCastRay(checkPoint, code, result); });
  }
  void BeginCastMultipleRays(int checkPoint, const QORMathSetOfPoints& origins,
                             const QORMathSetOfVectors& directions, double radius, int rayId) override {
    Tell([&](auto& observer) {
      observer.BeginCastMultipleRays(checkPoint, origins, directions, radius, rayId);
    });
  }
  void EndCastMultipleRays(int checkPoint, HRESULT code,
                           QORPolyBodyRayCastingIntersections* results) override {
    Tell([&](auto& observer) { observer.EndCastMultipleRays(checkPoint, code, results); });
  }

 private:
  template <class Event>
  void Tell(const Event& event) {
    // Held while observers run: one that calls back into this list from the same thread would lock
    // a non-recursive mutex twice.
    const std::lock_guard lock(_mutex);
    for (const auto& observer : _observers) event(*observer);
  }
  template <class Question>
  Status Ask(const Question& question) {
    // The answer if there are no observers.
    Status status = Continue;
    // No answer ends the loop early, so later observers still hear the event.
    Tell([&](auto& observer) { status |= question(observer); });
    return status;
  }

  std::mutex _mutex;
  std::vector<zul::SharedPtr<QORPolyBodyRayCastingObserver>> _observers;
};
