/*
 * Visits the leaves whose volumes a plane cuts, depth first and without recursion. The list of
 * nodes still to be visited is a stack: between calls it is empty or has the current leaf on top.
 */
#include "QORPolyBVHPlanarSectionLeaves.h"

#include "QORPolyBVHAttribute.h"
#include "QORPolyBVPlaneIntersector.h"

bool QORPolyBVHPlanarSectionLeaves::IsCut(const QORPolyBoundingVolume* volume) const {
  return !volume || QORPolyBVPlaneIntersector::IsIntersecting(*volume, _plane, 0.0, _transformation);
}

void QORPolyBVHPlanarSectionLeaves::Begin() {
  _left.clear();
  // The root goes in untested; GoDown tests only children.
  if (_root) _left.push_back(_root);
  GoDown();
}

void QORPolyBVHPlanarSectionLeaves::Next() {
  if (End()) return;
  _left.pop_back();
  GoDown();
}

void QORPolyBVHPlanarSectionLeaves::GoDown() {
  while (!_left.empty() && !_left.back()->IsLeaf()) {
    const QORBVHNodeConst& node = *_left.back();
    _left.pop_back();
    // Children are numbered from 1 and pushed from the last to the first, so that the first is
    // visited first.
    for (int i = node.GetNbChildren(); i >= 1; --i) {
      const QORBVHNodeConst* const child = node.GetChild(i);
      if (IsCut(child->GetBoundingVolume()) && (!child->IsLeaf() || IsCut(child->GetSecondBoundingVolume())))
        _left.push_back(child);
    }
  }
}

QORPolyBVHAttribute* QORPolyBVHPlanarSectionLeaves::GetAttribute() const {
  QORBVHAttribute* const attribute = End() ? nullptr : _left.back()->GetAttribute();
  return attribute ? attribute->CastAsPolyAttribute() : nullptr;
}
