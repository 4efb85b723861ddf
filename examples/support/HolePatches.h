#pragma once

#include <array>
#include <memory>
#include <vector>

#include "HoleRims.h"
#include "QORPolyBodyCheckedEditor.h"

using Editor = QORPolyBodyCheckedEditor;
using Point = Editor::Handle<0>;
/// Triangles that close a hole.
using Patch = std::vector<std::array<Point, 3>>;

template <class Element>
std::vector<Element> ToVector(const Editor::IteratorPtr<Element>& walk) {
  std::vector<Element> elements;
  for (walk->Begin(); !walk->End(); ++*walk) elements.push_back(walk->Get());
  return elements;
}

std::unique_ptr<Editor> MakeEditor(const QORIPolyMesh& mesh);

/// Cuts a flat face into triangles on the points of its rims. Returns none if the rims cross each other.
Patch CutFace(const Hole& hole);

/// Spans the wall between two rims that are alike. Returns none if there is no such wall.
Patch SpanWall(const Hole& hole);

/// Adds all triangles of a patch or, if one does not fit or more than so many cross something, none. Returns
/// the number of the triangle that was refused, or that of all.
std::size_t AddPatch(const Patch& patch, std::size_t mostCrossing, Editor& editor);

/// Closes a hole on the points of its rim alone, with the least area, by triangles that cross nothing and
/// need no bar which the mesh already has. So a hole that goes round a corner, as in the walls of a slot,
/// gets its walls back. Returns the triangles, none if there is no such patch or the search for one takes
/// more than about half a second.
Patch SpanRim(const Loop& rim, Editor& editor);

/// The same for holes that other pieces of the surface run through, as pins run through a housing: a patch
/// may cross what does not hang together with its rim. Returns how many holes were closed.
std::size_t SpanRimsWithinShells(const std::vector<Loop>& rims, Editor& editor);
