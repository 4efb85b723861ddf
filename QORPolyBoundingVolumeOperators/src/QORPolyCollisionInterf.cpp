/*
 * Keeps the contact and warning points of a collision, each with a depth and a direction. Swapping
 * the objects rewrites the points in place, and the penetration is summed up from the contacts
 * alone. Points are numbered from 1 for callers.
 */
#include "QORPolyCollisionInterf.h"

void QORPolyCollisionInterf::SwapInterferingObjects() {
  QORPolyInterferenceImpl::SwapInterferingObjects();
  for (const Points* const points : {&_contacts, &_warnings})
    for (const auto& point : *points) {
      // Moves the point along its direction before that is reversed. With z = 5, direction +z and
      // depth 2 it goes to z = 3 with direction -z, and a second swap brings it back to 5.
      point->point -= point->depth * point->direction;
      point->direction = -point->direction;
      std::swap(point->first, point->second);
    }
}

void QORPolyCollisionInterf::GetPenetrationData(double& depth, QORMathVector& direction) const {
  depth = 0.0;
  direction = {};
  for (const auto& point : _contacts) {
    // Gives the mean depth. Without contacts the loop is not entered, so nothing is divided by
    // zero and the depth stays 0.
    depth += point->depth / static_cast<double>(_contacts.size());
    direction += point->direction;
  }
  direction = direction.Normalized();
}

HRESULT QORPolyCollisionInterf::Get(const Points& points, unsigned i, const ContactPoint*& found) {
  // Number 0 and numbers past the end give null and E_FAIL.
  found = i >= 1 && i <= points.size() ? points[i - 1].get() : nullptr;
  return found ? S_OK : E_FAIL;
}

HRESULT QORPolyCollisionInterf::Get(const Points& points, unsigned i, QORMathPoint& point) {
  const ContactPoint* found;
  const HRESULT result = Get(points, i, found);
  if (found) point = found->point;
  return result;
}
