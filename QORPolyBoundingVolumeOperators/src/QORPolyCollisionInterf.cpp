#include "QORPolyCollisionInterf.h"

void QORPolyCollisionInterf::SwapInterferingObjects() {
  QORIPolyInterference::SwapInterferingObjects();
  for (std::vector<ContactPoint>* const points : {&_contacts, &_warnings})
    for (ContactPoint& point : *points) {
      point.point -= point.depth * point.direction;
      point.direction = -point.direction;
      std::swap(point.first, point.second);
    }
}

void QORPolyCollisionInterf::GetPenetrationData(double& depth, QORMathVector& direction) const {
  depth = 0.0;
  direction = {};
  for (const ContactPoint& point : _contacts) {
    depth += point.depth / static_cast<double>(_contacts.size());
    direction += point.direction;
  }
  direction = direction.Normalized();
}
