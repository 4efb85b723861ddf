#pragma once

#include <gtest/gtest.h>

#include <memory>

#include "Bodies.h"
#include "Measures.h"
#include "QORPolyBodyBoolean.h"

class QORPolyBodyBooleanImpl;

/// Runs booleans of bodies and judges them by the exact boolean of meshes.
namespace test {

using BodyPtr = zul::SharedPtr<QORPolyBody>;
using Operation = QORPolyBoolean::BooleanOperation;

constexpr Operation Union = QORPolyBoolean::eBooleanUnion;
constexpr Operation Intersection = QORPolyBoolean::eBooleanIntersection;
constexpr Operation Subtraction = QORPolyBoolean::eBooleanSubtraction;
constexpr Operation AllOperations[] = {Union, Intersection, Subtraction};

/// How the operands are cut. All but the operator's are single attempts, so that a retry cannot hide a fault.
/// `Latest` are the passes at the latest level of behaviour, `Between` and `Exact` cut on exact points, the
/// first one only between the operands, and `WithoutOverlay` is the exact boolean of the triangles.
enum class Road { Passes, Latest, Grid, Between, Exact, Operator, WithoutOverlay };
std::string GetName(Road road);
/// Makes the single attempt of such a road.
HRESULT Cut(QORPolyBodyBooleanImpl& boolean, Road road);

/// Two bodies cut along each other on one road; they must outlive this object.
class BooleanRun {
 public:
  BooleanRun(Road road, const QORPolyBody& a, const QORPolyBody& b, QORPolyBodyBooleanOptions options = {});
  ~BooleanRun();

  /// Also the failure of the cutting. An empty result is a body without cells.
  HRESULT GetResult(Operation operation, BodyPtr& result, QORPolyBodyNaryObserver* observer = nullptr);
  /// The same for results that are expected to succeed.
  BodyPtr operator()(Operation operation, QORPolyBodyNaryObserver* observer = nullptr);

 private:
  std::unique_ptr<QORPolyBodyBooleanImpl> _attempt;
  std::unique_ptr<QORPolyBodyBoolean> _operator;
  HRESULT _code;
};

/// A closed soup as a body with a volume, edges and vertices. It has up to six faces: the triangles that look
/// most nearly along each axis.
BodyPtr MakeSolid(const Soup& soup);

/// The body passes the checker, is closed by its edges and by its positions, and so is each of its volumes.
testing::AssertionResult IsSound(QORPolyBody& body);

/// What a result has to share with that of the exact boolean.
struct Demands {
  double precision = 1e-11;  ///< of volume and area, as a share of those of a cube around the operands
  /// Also the area and the number of pieces. Where faces nearly coincide, rounding decides about these.
  bool sameShape = true;
};

/// Whether `result` is sound and is what the operation makes of the two soups.
testing::AssertionResult IsResultOf(QORPolyBody& result, Operation operation, const Soup& a, const Soup& b,
                                    const Demands& demands = {});

/// Judges all three operations, once on bodies of one face and once on those of `MakeSolid`.
testing::AssertionResult IsRight(Road road, const Soup& a, const Soup& b, const Demands& demands = {});

/// All cells, numbers and coordinates of the body, for comparing.
std::string Describe(const QORPolyBody& body);

}  // namespace test
