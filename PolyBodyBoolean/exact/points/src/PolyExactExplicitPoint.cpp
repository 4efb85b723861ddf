/*
 * Implements the explicit point's plane test, box, cached copy and printing from its stored
 * position alone.
 */
#include "PolyExactExplicitPoint.h"

#include <algorithm>
#include <ostream>

#include "QORMathBox.h"

namespace Poly::Exact {

// Compares with the three corners only; a position elsewhere in the plane gives false.
bool UncachedExplicitPoint::IsDefinedIn(const Plane& plane) const {
  return std::find(plane.begin(), plane.end(), _position) != plane.end();
}

void UncachedExplicitPoint::AddToBox(QORMathBox& box) const { box.AddInside(_position); }

zul::SharedPtr<Point> UncachedExplicitPoint::CreateCachedCopy() const {
  return zul::MakeShared<ExplicitPoint>(_position);
}

void UncachedExplicitPoint::Print(std::ostream& out) const { out << "E " << _position; }

}  // namespace Poly::Exact
