/*
 * Checks two bodies for collisions directly, without an operator. Run fetches or builds a
 * decorated tree for each body, applies the positions and lets the checker descend; the result
 * stays in the checker until the next Run. The trees are cached by body address, and the cache is
 * emptied after each run that reaches the descent stage unless temporary data is kept.
 */
#include "QORPolyBodyCollisionDetection.h"

#include "QORPolyBodyBVHTreeBuilder.h"
#include "QORPolyCollisionInterfBuilder.h"
#include "QORPolyInterfBVHDescent.h"

/// Runs the collision builder on two decorated trees, without an operator.
class QORPolyCollisionTreePairChecker {
 public:
  QORPolyCollisionTreePairChecker(const QORTolerance& tolerance, bool oneDirection)
      : _builder({.oneDirection = oneDirection, .facesFilter = nullptr}, tolerance) {
    _descent.SetBuilder(_builder);
  }

  HRESULT Run(QORPolyInterfDecoratedTree& first, QORPolyInterfDecoratedTree& second) {
    // A body without faces collides with nothing.
    if (!first.GetTreeRoot() || !second.GetTreeRoot()) return S_OK;
    // The infinite distance sets no upper limit to the descent.
    const HRESULT code = _descent.Run(first, second, HUGE_VAL);
    _builder.GetWarnings();
    if (const zul::SharedPtr<QORPolyInterferenceList> found = _builder.GetInterferences())
      _collisions = zul::MakeShared<QORPolyCollisionInterfList>(*found);
    return code;
  }
  const zul::SharedPtr<QORPolyCollisionInterfList>& GetCollisions() const { return _collisions; }
  void ForgetCollisions() { _collisions.Reset(); }

 private:
  QORPolyCollisionInterfBuilder _builder;
  // Declared after the builder it refers to, so it is destroyed first.
  QORPolyInterfBVHDescent _descent;
  zul::SharedPtr<QORPolyCollisionInterfList> _collisions;
};

/// A body's tree, decorated twice so that the body can meet itself.
struct QORPolyBodyCollisionDetection::Data {
  QORPolyInterfDecoratedTree first, second;

  Data(QORBVHTree& tree, const QORTolerance& tolerance)
      : first(tree, 0, nullptr, tolerance), second(tree, 1, nullptr, tolerance) {}
};

QORPolyBodyCollisionDetection::QORPolyBodyCollisionDetection(const QORTolerance& tolerance,
                                                             bool oneDirectionPerCollision)
    : _tolerance(tolerance),
      _checker(std::make_unique<QORPolyCollisionTreePairChecker>(tolerance, oneDirectionPerCollision)) {}

QORPolyBodyCollisionDetection::~QORPolyBodyCollisionDetection() = default;

QORPolyBodyCollisionDetection::Data* QORPolyBodyCollisionDetection::GetTree(QORPolyBody& body) {
  // The address is the key, so a kept body that changes or is destroyed has to be flushed first,
  // or its old tree would be found again.
  if (const auto known = _cache.find(&body); known != _cache.end()) return known->second.get();
  const zul::SharedPtr<QORBVHTree> tree = QORPolyBodyBVHTreeBuilder().Run(&body);
  // A failed build is not cached and will be tried again. Holding Data by pointer keeps the first
  // body's data in place while the second is added.
  return tree ? _cache.emplace(&body, std::make_unique<Data>(*tree, _tolerance)).first->second.get()
              : nullptr;
}

HRESULT QORPolyBodyCollisionDetection::Run(QORPolyBody* first, QORPolyBody* second,
                                           const QORMathTransformation* firstPosition,
                                           const QORMathTransformation* secondPosition) {
  // Done before the arguments are checked, so a failed call cannot leave the collisions of an
  // earlier one.
  _checker->ForgetCollisions();
  if (!first || !second) return E_INVALIDARG;
  Data *const a = GetTree(*first), *const b = GetTree(*second);
  HRESULT code = E_INVALIDARG;
  if (a && b) {
    // A body tested against itself needs its second decoration, since one tree cannot hold two
    // positions. Different bodies both use their first.
    QORPolyInterfDecoratedTree& other = a == b ? b->second : b->first;
    // Without a position the tree is left as it is, so a kept tree retains the one set by an
    // earlier run.
    if (firstPosition) a->first.SetNewPosition(*firstPosition);
    if (secondPosition) other.SetNewPosition(*secondPosition);
    code = _checker->Run(a->first, other);
  }
  if (!_keepsData) FlushMemory();
  return code;
}

bool QORPolyBodyCollisionDetection::AreColliding() const {
  // False also when there is no list, as before the first run or after a failed one.
  return GetCollisions() && GetCollisions()->Size() > 0;
}

zul::SharedPtr<QORPolyCollisionInterfList> QORPolyBodyCollisionDetection::GetCollisions() const {
  return _checker->GetCollisions();
}

HRESULT QORPolyBodyCollisionDetection::FlushMemory(const QORPolyBody* body) {
  // S_FALSE tells that the body had no cached tree. A null body empties the whole cache.
  if (body) return _cache.erase(body) ? S_OK : S_FALSE;
  _cache.clear();
  return S_OK;
}

void QORPolyBodyCollisionDetection::KeepTemporaryData(bool on) {
  _keepsData = on;
  // Switching off takes effect at once rather than after the next run.
  if (!on) FlushMemory();
}
