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

/// Spans the wall between two rims that are alike.
Patch SpanWall(const Hole& hole);

/// Adds all triangles of a patch or, if one does not fit or more than so many cross something, none. Returns
/// the number of the triangle that was refused, or that of all.
std::size_t AddPatch(const Patch& patch, std::size_t mostCrossing, Editor& editor);

/// Closes a hole on the points of its rim alone, with the least area, by triangles that cross nothing and
/// need no bar which the mesh already has. Returns the triangles, none if there is no such patch, if the rim
/// does not tell its shape, or if several attempts fail.
Patch SpanRim(const Rim& rim, Editor& editor);

/// Adds those patches that cross nothing but other pieces of the surface, as where pins run through a
/// housing. Returns how many there are.
std::size_t AddPatchesThroughOthers(const std::vector<Patch>& patches, Editor& editor);
