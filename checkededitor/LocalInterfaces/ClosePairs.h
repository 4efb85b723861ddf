#pragma once

#include <map>
#include <set>
#include <span>

#include "CheckedEditorTypes.h"

namespace Poly::CheckedEditor {

/// The clashing pairs of triangles that lie close to each other along the surface.
class ClosePairs {
 public:
  explicit ClosePairs(Editor& editor) : _editor(editor) {}

  /// Whether a point of one lies within three bars of a point of the other. What lies around a point is found
  /// once, and not again after edits.
  bool AreClose(Triangle a, Triangle b);
  /// Returns false when the pair is there already.
  bool Add(Triangle a, Triangle b);
  int GetCount() const { return _count; }

  /// Whether an edit that the editor has just made leaves fewer pairs. If so, they are brought up to date.
  bool JudgeEdit(std::span<const TriangleRecord> removed, std::span<const TriangleRecord> added);

 private:
  /// The points of a triangle in ascending order. Unlike its handle they stay when an edit is taken back.
  using TriangleKey = Triple;

  TriangleKey GetKey(Triangle triangle) const;
  /// In ascending order, without the point itself.
  const std::vector<Point>& GetRings(Point point);
  void Forget(const TriangleKey& key);

  Editor& _editor;
  std::map<Point, std::vector<Point>> _rings;
  std::map<TriangleKey, std::set<TriangleKey>> _partners;  ///< each pair from both sides
  int _count = 0;
};

}  // namespace Poly::CheckedEditor
