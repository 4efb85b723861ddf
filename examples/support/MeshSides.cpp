#include "MeshSides.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <map>
#include <utility>

#include "PolyDisjointSets.h"
#include "QORMathBox.h"
#include "QORMathConstants.h"

namespace {

using Triangles = std::vector<std::array<int, 3>>;
using Corners = std::array<std::array<double, 3>, 3>;

struct Part {
  Triangles triangles;
  QORMathBox box;
  bool isClosed = false;
};

std::vector<std::pair<int, int>> GetFreeSides(const Triangles& triangles) {
  std::vector<std::pair<int, int>> forwards, backwards, free;
  for (const auto& [a, b, c] : triangles) {
    forwards.insert(forwards.end(), {{a, b}, {b, c}, {c, a}});
    backwards.insert(backwards.end(), {{b, a}, {c, b}, {a, c}});
  }
  std::sort(forwards.begin(), forwards.end());
  std::sort(backwards.begin(), backwards.end());
  std::set_difference(forwards.begin(), forwards.end(), backwards.begin(), backwards.end(),
                      std::back_inserter(free));
  return free;
}

/// The points that one can reach from each other are in one set.
Poly::DisjointSets GetConnectedPoints(const Mesh& mesh) {
  Poly::DisjointSets sets(static_cast<int>(mesh.points.size()));
  for (const auto& [a, b, c] : mesh.triangles) {
    sets.Unite(a, b);
    sets.Unite(a, c);
  }
  return sets;
}

/// The positions of three points in the same sense, the least one first.
Corners GetCorners(const Mesh& mesh, int a, int b, int c) {
  const auto at = [&](int i) { return std::array{mesh.points[i].x, mesh.points[i].y, mesh.points[i].z}; };
  Corners corners{at(a), at(b), at(c)};
  std::rotate(corners.begin(), std::min_element(corners.begin(), corners.end()), corners.end());
  return corners;
}

bool FacesInwards(const Mesh& mesh, const Part& part) {
  double volume = 0;
  for (const auto& [a, b, c] : part.triangles) {
    const QORMathPoint& p = mesh.points[a];
    volume += ((mesh.points[b] - p) ^ (mesh.points[c] - p)) * (p - part.box.GetLow());
  }
  return volume < 0;
}

/// Returns true if the triangles of a closed part go round the point, as their solid angles tell.
bool Encloses(const Mesh& mesh, const Part& part, const QORMathPoint& point) {
  double halfAngles = 0;
  for (const auto& [a, b, c] : part.triangles) {
    const QORMathVector u = mesh.points[a] - point, v = mesh.points[b] - point, w = mesh.points[c] - point;
    const double lu = u.Norm(), lv = v.Norm(), lw = w.Norm();
    halfAngles += std::atan2((u ^ v) * w, lu * lv * lw + (u * v) * lw + (v * w) * lu + (w * u) * lv);
  }
  return std::abs(halfAngles) > QORPI;
}

bool LiesIn(const Mesh& mesh, const Part& inner, const Part& outer) {
  for (int axis = 0; axis < 3; ++axis)
    if (inner.box.GetLow()[axis] <= outer.box.GetLow()[axis] ||
        inner.box.GetHigh()[axis] >= outer.box.GetHigh()[axis])
      return false;
  return Encloses(mesh, outer, mesh.points[inner.triangles[0][0]]);
}

}  // namespace

std::vector<std::pair<int, int>> GetFreeSides(const Mesh& mesh) { return GetFreeSides(mesh.triangles); }

std::size_t CountFreeSides(const Mesh& mesh) { return GetFreeSides(mesh).size(); }

bool IsClosed(const Mesh& mesh) { return CountFreeSides(mesh) == 0; }

bool HangsTogether(const Mesh& mesh) {
  Poly::DisjointSets sets = GetConnectedPoints(mesh);
  return std::all_of(mesh.triangles.begin(), mesh.triangles.end(), [&](const auto& triangle) {
    return sets.Find(triangle[0]) == sets.Find(mesh.triangles[0][0]);
  });
}

void ChooseSides(Mesh& mesh, const Mesh& before) {
  Poly::DisjointSets sets = GetConnectedPoints(mesh);
  std::map<int, Part> parts;  // by the first point of their sets
  for (const auto& triangle : mesh.triangles) {
    Part& part = parts[sets.Find(triangle[0])];
    part.triangles.push_back(triangle);
    for (const int point : triangle) part.box.AddInside(mesh.points[point]);
  }
  std::vector<const Part*> shells;
  for (auto& entry : parts) {
    entry.second.isClosed = GetFreeSides(entry.second.triangles).empty();
    if (entry.second.isClosed) shells.push_back(&entry.second);
  }

  std::vector<Corners> given;
  for (const auto& [a, b, c] : before.triangles) given.push_back(GetCorners(before, a, b, c));
  std::sort(given.begin(), given.end());
  const auto wasGiven = [&](int a, int b, int c) {
    return std::binary_search(given.begin(), given.end(), GetCorners(mesh, a, b, c));
  };
  const auto isWrong = [&](const Part& part) {
    int nbKept = 0, nbTurned = 0;
    for (const auto& [a, b, c] : part.triangles) {
      nbKept += wasGiven(a, b, c);
      nbTurned += wasGiven(a, c, b);
    }
    if (!part.isClosed) return nbTurned > nbKept;
    const auto depth = std::count_if(shells.begin(), shells.end(),
                                     [&](const Part* shell) { return LiesIn(mesh, part, *shell); });
    // A shell inside another may also be a solid of its own, so its triangles are believed when they agree.
    if (depth > 0 && (nbKept == 0) != (nbTurned == 0)) return nbTurned > 0;
    return FacesInwards(mesh, part) != (depth % 2 == 1);
  };

  std::vector<bool> isTurned(mesh.points.size());
  for (const auto& entry : parts) isTurned[entry.first] = isWrong(entry.second);
  for (auto& triangle : mesh.triangles)
    if (isTurned[sets.Find(triangle[0])]) std::swap(triangle[1], triangle[2]);
}
