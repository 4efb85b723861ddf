// The four kinds of assembly problems: their spaces, and placements as points of those.
#include <cmath>

#include "QORPolyAssemblyPathPlanning2D.h"
#include "QORPolyAssemblyPathPlanning2Dx1.h"
#include "QORPolyAssemblyPathPlanning3D.h"
#include "QORPolyAssemblyPathPlanning6D.h"
#include "QORPolyPPTopologicalSpaceR2.h"
#include "QORPolyPPTopologicalSpaceR3.h"
#include "QORPolyPPTopologicalSpaceSO2.h"

using GeneratorType = QORPolyUniformRandomGenerator::Type;

// Gives each kind of problem its space and the two conversions between placements and coordinates.
// The constructors hand over a space of translations and, where the part may turn, one of
// rotations. The frame changes lead from the world into the frame of a space with `from` and back
// with `to`, and both conversions have to use them in matching order, or a placement would not
// survive the way there and back.
QORPolyAssemblyPathPlanning2D::QORPolyAssemblyPathPlanning2D(QORBVHTreeSet& scene, QORBVHTreeSet& moving,
                                                             unsigned seed, GeneratorType type)
    : QORPolyAssemblyPathPlanning(scene, moving, seed, type) {
  SetSpaces(std::make_unique<QORPolyPPTopologicalSpaceR2>(GetRandomGenerator()), nullptr);
}

QORPolyPPPositionPtr QORPolyAssemblyPathPlanning2D::Convert(const QORMathTransformation& placement) const {
  const QORMathVector shift =
      (GetTranslationChange().from * placement * GetTranslationChange().to).GetVector();
  return GetSpace()->CreatePosition({shift.x, shift.y}, false);
}

QORMathTransformation QORPolyAssemblyPathPlanning2D::Convert(const QORPolyPPPosition& q) const {
  // The plane has no third coordinate, so _offset supplies it, the same for each position.
  return QORMathTransformation(GetTranslationChange().to * QORMathVector(q[0], q[1], _offset));
}

QORPolyAssemblyPathPlanning2Dx1::QORPolyAssemblyPathPlanning2Dx1(QORBVHTreeSet& scene, QORBVHTreeSet& moving,
                                                                 unsigned seed, GeneratorType type)
    : QORPolyAssemblyPathPlanning(scene, moving, seed, type) {
  SetSpaces(std::make_unique<QORPolyPPTopologicalSpaceR2>(GetRandomGenerator()),
            std::make_unique<QORPolyPPTopologicalSpaceSO2>(GetRandomGenerator()));
}

QORPolyPPPositionPtr QORPolyAssemblyPathPlanning2Dx1::Convert(const QORMathTransformation& placement) const {
  const FrameChange& rotation = GetRotationChange();
  const QORMathTransformation moved = rotation.from * placement * rotation.to;
  // The shift is found in the rotation frame, so it goes back to the world before it enters the
  // translation frame.
  const QORMathVector shift = GetTranslationChange().from * (rotation.to * moved.GetVector());
  // The first column holds the cosine and the sine: 0 and 1 give a quarter turn. The angle lies
  // between minus and plus pi, and is 0 for a placement that is no isometry.
  const double angle =
      moved.IsIsometry() ? std::atan2(moved.GetMatrix().GetCoef(2, 1), moved.GetMatrix().GetCoef(1, 1)) : 0;
  return GetSpace()->CreatePosition({shift.x, shift.y, angle}, false);
}

QORMathTransformation QORPolyAssemblyPathPlanning2Dx1::Convert(const QORPolyPPPosition& q) const {
  const FrameChange& rotation = GetRotationChange();
  const QORMathVector shift =
      rotation.from * (GetTranslationChange().to * QORMathVector(q[0], q[1], _offset));
  // A position of two coordinates is taken as not turned.
  const QORMath3x3Matrix turn(q.Dimension() > 2 ? q[2] : 0, QORMathVector(0, 0, 1));
  return rotation.to * QORMathTransformation(turn, shift) * rotation.from;
}

QORPolyAssemblyPathPlanning3D::QORPolyAssemblyPathPlanning3D(QORBVHTreeSet& scene, QORBVHTreeSet& moving,
                                                             unsigned seed, GeneratorType type)
    : QORPolyAssemblyPathPlanning(scene, moving, seed, type) {
  SetSpaces(std::make_unique<QORPolyPPTopologicalSpaceR3>(GetRandomGenerator()), nullptr);
}

QORPolyPPPositionPtr QORPolyAssemblyPathPlanning3D::Convert(const QORMathTransformation& placement) const {
  const QORMathPoint& pivot = GetAxisForRotations().GetOrigin();
  // Follows the pivot, so a turn about it adds no shift.
  const QORMathVector shift = GetTranslationChange().from * (placement * pivot - pivot);
  return GetSpace()->CreatePosition({shift.x, shift.y, shift.z}, false);
}

QORMathTransformation QORPolyAssemblyPathPlanning3D::Convert(const QORPolyPPPosition& q) const {
  // Named in full, since a plain Convert would call this method again.
  return QORPolyAssemblyPathInterpolator::Convert(q);
}

QORPolyAssemblyPathPlanning6D::QORPolyAssemblyPathPlanning6D(
    QORBVHTreeSet& scene, QORBVHTreeSet& moving, QORPolyPPTopologicalSpaceSO3::RotationType rotationType,
    unsigned seed, GeneratorType type)
    : QORPolyAssemblyPathPlanning(scene, moving, seed, type) {
  auto translations = std::make_unique<QORPolyPPTopologicalSpaceR3>(GetRandomGenerator());
  auto rotations = std::make_unique<QORPolyPPTopologicalSpaceSO3>(GetRandomGenerator(), rotationType);
  // A box of 4 by 2 by 2 gives the radii 2, 1 and 1.
  const QORMathVector half = GetMovingBox().GetDiagonal() / 2;
  translations->SetMaximumRadius(half.x, half.y, half.z);
  rotations->SetMaximumRadius(half.x, half.y, half.z);
  // Has to come last, since the moves leave both pointers empty.
  SetSpaces(std::move(translations), std::move(rotations));
}
