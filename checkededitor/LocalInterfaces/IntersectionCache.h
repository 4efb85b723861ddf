#pragma once

#include <map>

#include "CheckedEditorTypes.h"

namespace Poly::CheckedEditor {

/// Remembers with which triangles a triangle clashes. Changes are pending until they are committed, so that a
/// refused edit can drop them. While the cache is not valid, as at first, it records and finds nothing.
class IntersectionCache {
 public:
  bool IsValid() const { return _isValid; }
  /// Switching it off empties it, since it would miss the edits that follow.
  void SetValidity(bool isValid);

  void AddIntersection(Triangle a, Triangle b);
  /// Adds `b` to the list of `a`, which is started if need be.
  void AddOneWay(Triangle a, Triangle b);
  /// Starts the triangle's list anew.
  void AddNoIntersection(Triangle triangle);
  bool Knows(Triangle triangle) const { return Find(triangle) != nullptr; }
  /// Returns false, and leaves the list alone, when nothing is known about the triangle.
  bool Lookup(Triangle triangle, std::vector<Triangle>& clashes) const;
  /// Drops the triangle's list, and takes the triangle out of the lists of its partners.
  void Forget(Triangle triangle);
  /// A forgotten triangle is back under a new handle; `Rollback` gives it its former list.
  void Rename(Triangle former, Triangle triangle);

  void Commit();
  void Rollback();

 private:
  using Lists = std::map<Triangle, std::vector<Triangle>>;

  const std::vector<Triangle>* Find(Triangle triangle) const;
  /// Returns the triangle's pending list, which starts as a copy of its committed one.
  std::vector<Triangle>& Edit(Triangle triangle);

  Lists _committed, _pending;
  Lists _forgotten;  ///< since the last commit, each with the partners that it had
  std::vector<std::pair<Triangle, Triangle>> _newHandles;
  bool _isValid = false;
};

}  // namespace Poly::CheckedEditor
