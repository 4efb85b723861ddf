#include "PolyExactExplicitPoint.h"

#include <ostream>

#include "QORMathBox.h"

namespace Poly::Exact {

void UncachedExplicitPoint::AddToBox(QORMathBox& box) const { box.AddInside(_position); }

zul::SharedPtr<Point> UncachedExplicitPoint::CreateCachedCopy() const {
  return zul::MakeShared<ExplicitPoint>(_position);
}

void UncachedExplicitPoint::Print(std::ostream& out) const { out << "E " << _position; }

}  // namespace Poly::Exact
