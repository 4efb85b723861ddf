#pragma once

#include <set>

#include "CheckedEditorTypes.h"

namespace Poly::CheckedEditor {

/// Keeps the open bars, those with exactly one triangle, up to date as the editor tells of its edits.
class OpenBarCache final : public QORPolyBodyCheckedEditor::Observer {
 public:
  explicit OpenBarCache(const Editor& editor) : _editor(editor) { Rebuild(); }

  void Rebuild();
  /// From now until `Rebuild` the cache is empty and hears nothing.
  void Invalidate();
  bool IsValid() const { return !_isStale; }
  /// Normalised and ascending.
  std::vector<Bar> GetOpenBars() const { return {_openBars.begin(), _openBars.end()}; }

  void ReactToAddTriangle(const Point* points, const Triangle&) override { Update(points); }
  void ReactToRemoveTriangle(Triangle, const Point* points) override { Update(points); }

 private:
  void Update(const Point* points);

  const Editor& _editor;
  bool _isStale = false;
  std::set<Bar> _openBars;
};

}  // namespace Poly::CheckedEditor
