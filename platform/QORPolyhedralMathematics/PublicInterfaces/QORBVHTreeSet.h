#pragma once

#include <atomic>
#include <memory>
#include <unordered_map>
#include <vector>

#include "QORBVHTree.h"
#include "QORMathTransformation.h"
#include "QORMutex.h"
#include "QORResult.h"
#include "QORSharedPtr.h"

class QORBVHTreeSetObserver;

/// The objects of a scene: each a tree under a number of the caller's, with a position and a switch. One tree
/// may stand for several objects. The objects are the leaves of a tree of their own, in world boxes.
///
/// Any number of threads may read a set while none changes it.
class QOR_EXPORT QORBVHTreeSet {
 public:
  QORBVHTreeSet() = default;
  QORBVHTreeSet(const QORBVHTreeSet&) = delete;
  QORBVHTreeSet& operator=(const QORBVHTreeSet&) = delete;
  virtual ~QORBVHTreeSet() = default;
  /// A set with positions and switches of its own that shares the trees. Observers stay behind.
  std::unique_ptr<QORBVHTreeSet> Copy() const;

  /// A new object at the end of the set, switched on; without a position it stands as its tree does. Fails on
  /// a missing tree and on a number that is taken.
  HRESULT AddTree(int id, QORBVHTree* tree, const QORMathTransformation* position = nullptr);
  // These give S_FALSE and change nothing when there is no such object.
  HRESULT RemoveTree(int id);
  HRESULT ActivateTree(int id) { return Activate(id, true); }
  HRESULT DesactivateTree(int id) { return Activate(id, false); }
  HRESULT ModifyTreePosition(int id, const QORMathTransformation& position);  ///< wherever it was before
  void ActivateAll();

  /// The tree over all objects, active or not; the caller releases it. Null when no object has anything in
  /// it. Moving an object changes the boxes, adding and removing one makes a new tree.
  QORBVHTree* GetTree() const;
  /// The same tree without a reference, for those who are done with it before the set changes.
  const QORBVHTree* BorrowTree() const;

  int GetNbObjects() const { return static_cast<int>(_objects.size()); }
  /// In the order in which they were added.
  std::vector<int> GetObjectIds() const;
  /// The object's leaf in that tree; null for an unknown number and for an object with an empty tree.
  const QORBVHNodeConst* GetObjectNode(int id) const;
  /// Whether the object was added or moved since `GetNbChanges` gave that number, or is not there. So a
  /// reader can keep what it knows of the others without registering an observer, which would be a change.
  bool IsChangedSince(std::size_t nbChanges, int id) const;
  std::size_t GetNbChanges() const { return _nbChanges; }

  // About a leaf of that tree.
  int GetObjectId(const QORBVHNodeConst& leaf) const { return At(leaf).id; }
  QORBVHTree* GetTree(const QORBVHNodeConst& leaf) const { return At(leaf).tree.get(); }
  const QORMathTransformation& GetPosition(const QORBVHNodeConst& leaf) const { return At(leaf).position; }
  /// The position, or null for the identity.
  const QORMathTransformation* GetTransformation(const QORBVHNodeConst& leaf) const {
    return At(leaf).isMoved ? &At(leaf).position : nullptr;
  }
  bool IsActivated(const QORBVHNodeConst& leaf) const { return At(leaf).active; }

  /// Not owned; each hears of every change until it is unregistered, which it must not be while it is told.
  void RegisterObserver(QORBVHTreeSetObserver* observer) { _observers.push_back(observer); }
  void UnregisterObserver(QORBVHTreeSetObserver* observer) { std::erase(_observers, observer); }

 private:
  struct Object {
    int id;
    zul::SharedPtr<QORBVHTree> tree;
    QORMathTransformation position;
    bool isMoved;     ///< the position is not the identity
    QORPolyBoxf box;  ///< in the world; empty when the tree is
    bool active;
    std::size_t lastChange = 0;  ///< its number, from 1

    /// Fails on a position that is not finite, or so far away that the box is not, and changes nothing then.
    HRESULT Place(const QORMathTransformation& newPosition);
  };
  const Object& At(const QORBVHNodeConst& leaf) const { return _objects[_tree->GetItems(leaf)[0].number]; }
  void BuildTree() const;
  HRESULT Activate(int id, bool active);
  void Refit(int node, const QORPolyBoxf& box);

  std::vector<Object> _objects;
  std::unordered_map<int, int> _places;  ///< of an object's number in `_objects`
  std::vector<QORBVHTreeSetObserver*> _observers;
  std::size_t _nbChanges = 0;

  // The tree over all objects is made on the first request after one came or went.
  mutable QORMutex _building;
  mutable std::atomic<bool> _built = false;
  mutable zul::SharedPtr<QORBVHTree> _tree;
  mutable std::vector<int> _parents;  ///< of each node
  mutable std::vector<int> _leaves;   ///< of each object; -1 without one
};
