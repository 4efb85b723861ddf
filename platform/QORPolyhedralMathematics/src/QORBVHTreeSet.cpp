/*
 * Keeps placed trees under ids, and above them a tree of their boxes with one leaf for each object
 * whose box is not empty. The upper tree is made when a query first needs it. Adding or removing
 * an object marks it as outdated, while a new position only refits the boxes from the object's
 * leaf upwards. The index map, the leaves and the parents all go by position in the object list,
 * so they must change along with it. Observers hear of a change once the set's own state is
 * updated.
 */
#include "QORBVHTreeSet.h"

#include <cmath>

#include "QORBVHTreeSetObserver.h"
#include "QORPlacedVolume.h"

using namespace Poly::Volumes;

// Checks everything before it stores anything, so a refused position leaves the object as it was.
HRESULT QORBVHTreeSet::Object::Place(const QORMathTransformation& newPosition) {
  double coefficients[12];
  newPosition.GetCoefficients(coefficients);
  for (const double coefficient : coefficients)
    if (!std::isfinite(coefficient)) return E_INVALIDARG;
  const bool isNewMoved = newPosition != QORMathTransformation();
  if (const QORBVHNodeConst* const root = tree->GetRoot()) {
    const QORPolyBoxf placed =
        isNewMoved ? QORPolyBoxf(QORPlacedVolume(*root->GetBoundingVolume(), &newPosition).GetEnclosingBox())
                   : root->GetBox();
    for (int axis = 0; axis < 3; ++axis)
      if (!std::isfinite(placed.high[axis] - placed.low[axis])) return E_INVALIDARG;
    box = placed;
  }
  position = newPosition;
  isMoved = isNewMoved;
  return S_OK;
}

// Observers and the upper tree are not copied. The change count is, so counts taken from the
// original can still be compared with the objects' last changes.
std::unique_ptr<QORBVHTreeSet> QORBVHTreeSet::Copy() const {
  auto copy = std::make_unique<QORBVHTreeSet>();
  copy->_objects = _objects;
  copy->_places = _places;
  copy->_nbChanges = _nbChanges;
  return copy;
}

HRESULT QORBVHTreeSet::AddTree(int id, QORBVHTree* tree, const QORMathTransformation* position) {
  if (!tree || _places.contains(id)) return E_INVALIDARG;
  Object object{id, tree, {}, false, {}, true};
  const HRESULT code = object.Place(position ? *position : QORMathTransformation());
  if (FAILED(code)) return code;
  object.lastChange = ++_nbChanges;
  _objects.push_back(std::move(object));
  try {
    _places[id] = GetNbObjects() - 1;
  } catch (...) {
    // Otherwise the list would hold an object that no id leads to.
    _objects.pop_back();
    throw;
  }
  _built = false;
  for (QORBVHTreeSetObserver* observer : _observers) observer->OnObjectChanged(id);
  return S_OK;
}

HRESULT QORBVHTreeSet::RemoveTree(int id) {
  const auto found = _places.find(id);
  if (found == _places.end()) return S_FALSE;
  _objects.erase(_objects.begin() + found->second);
  _places.erase(found);
  // Those behind the gap have moved down: without the first of three objects, places 1 and 2
  // become 0 and 1.
  for (int i = 0; i < GetNbObjects(); ++i) _places[_objects[i].id] = i;
  _built = false;
  for (QORBVHTreeSetObserver* observer : _observers) observer->OnObjectChanged(id);
  return S_OK;
}

HRESULT QORBVHTreeSet::Activate(int id, bool active) {
  const auto found = _places.find(id);
  if (found == _places.end()) return S_FALSE;
  // The upper tree stays valid, since it holds inactive objects too.
  _objects[found->second].active = active;
  for (QORBVHTreeSetObserver* observer : _observers)
    active ? observer->OnObjectActivated(id) : observer->OnObjectDeactivated(id);
  return S_OK;
}

void QORBVHTreeSet::ActivateAll() {
  for (Object& object : _objects) object.active = true;
  for (QORBVHTreeSetObserver* observer : _observers) observer->OnAllObjectsActivated();
}

HRESULT QORBVHTreeSet::ModifyTreePosition(int id, const QORMathTransformation& position) {
  const auto found = _places.find(id);
  if (found == _places.end()) return S_FALSE;
  Object& object = _objects[found->second];
  const HRESULT code = object.Place(position);
  if (FAILED(code)) return code;
  object.lastChange = ++_nbChanges;
  // If the tree is outdated, the next build reads the new box anyway.
  if (_built && _tree) Refit(_leaves[found->second], object.box);
  for (QORBVHTreeSetObserver* observer : _observers) observer->OnObjectChanged(id);
  return S_OK;
}

/// From the leaf upwards, as far as boxes change.
void QORBVHTreeSet::Refit(int node, const QORPolyBoxf& box) {
  // An object with an empty box has no leaf.
  if (node < 0) return;
  _tree->_nodes[node]._volume = QORPolyAABB(box);
  while ((node = _parents[node]) >= 0) {
    const QORPolyBoxf old = _tree->_nodes[node].GetBox();
    _tree->_nodes[node].FitToChildren();
    // The boxes further up depend on this one alone, so they stay right as well.
    if (_tree->_nodes[node].GetBox() == old) return;
  }
}

void QORBVHTreeSet::BuildTree() const {
  if (_built) return;
  std::lock_guard lock(_building);
  // The first check is made without the lock, so several threads may have waited here.
  if (_built) return;  // by another thread, just now
  std::vector<QORBVHItem> items;
  for (int i = 0; i < GetNbObjects(); ++i)
    if (!_objects[i].box.IsEmpty()) items.push_back({_objects[i].box, i});
  // With one item for each leaf, the first item of a leaf names its object; the leaf table and the
  // refitting rely on that.
  _tree = zul::SharedPtr<QORBVHTree>::Attach(QORBVHTree::New(std::move(items), 1, 0.0, Poly::CallingThread));
  _parents.assign(_tree->GetNbNodes(), -1);
  _leaves.assign(_objects.size(), -1);
  for (int i = 0; i < _tree->GetNbNodes(); ++i) {
    const QORBVHNodeConst& node = _tree->_nodes[i];
    if (node.IsLeaf()) _leaves[_tree->GetItems(node)[0].number] = i;
    // The nodes lie in one array, so the distance from the root is the child's index. The root
    // itself keeps -1, which ends the way up in Refit.
    for (const QORBVHNodeConst& child : node.GetChildren()) _parents[&child - _tree->GetRoot()] = i;
  }
  _built = true;
}

const QORBVHTree* QORBVHTreeSet::BorrowTree() const {
  BuildTree();
  return _tree->GetRoot() ? _tree.get() : nullptr;
}

QORBVHTree* QORBVHTreeSet::GetTree() const {
  if (!BorrowTree()) return nullptr;
  // The caller gets a reference of its own, unlike with BorrowTree. Later moves still refit this
  // same tree until a new one is built.
  _tree->AddRef();
  return _tree.get();
}

std::vector<int> QORBVHTreeSet::GetObjectIds() const {
  std::vector<int> ids;
  for (const Object& object : _objects) ids.push_back(object.id);
  return ids;
}

bool QORBVHTreeSet::IsChangedSince(std::size_t nbChanges, int id) const {
  const auto found = _places.find(id);
  // An unknown id counts as changed, which covers removed objects, as removal does not raise the
  // count.
  return found == _places.end() || _objects[found->second].lastChange > nbChanges;
}

const QORBVHNodeConst* QORBVHTreeSet::GetObjectNode(int id) const {
  const auto found = _places.find(id);
  if (found == _places.end()) return nullptr;
  BuildTree();
  const int leaf = _leaves[found->second];
  return leaf < 0 ? nullptr : _tree->GetRoot() + leaf;
}
