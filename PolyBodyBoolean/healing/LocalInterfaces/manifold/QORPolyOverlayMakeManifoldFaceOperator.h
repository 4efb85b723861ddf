#pragma once

#include <map>
#include <set>

#include "PolyOverlayTrianglesPatches.h"
#include "QORPolyOverlayMakeManifold.h"

/// Leaves one fan of triangles at each vertex of one face. First every patch of the overlay gets vertices of
/// its own. Where a patch still meets itself, each fan gets a copy of the vertex; fans that turn out to
/// belong together are joined to a *sheet*, whose copies are glued again wherever the surface stays manifold.
/// Triangles keep their numbers.
class QORPolyOverlayMakeManifold::FaceOperator {
 public:
  FaceOperator(const PolyOverlay::ITrianglesPatches& patches, QORPolyOverlayFace* face, bool repairFlag)
      : _patches(patches), _face(face), _repairFlag(repairFlag) {}

  HRESULT Run();

 private:
  struct Sheet {
    std::vector<int> triangles;
    std::set<int> vertices;
  };

  /// Lists, in ascending order, the vertices with several fans or with a bar whose triangles do not fit
  /// together.
  std::vector<int> FindNonManifoldVertices() const;
  HRESULT DeleteOwnerCell(int vertex);
  HRESULT SplitVerticesByPatch(const std::vector<int>& problems);
  HRESULT AddNewPatch(int vertex);
  std::vector<int> GrowFan(int vertex, int triangle) const;
  HRESULT MergePatches(int kept, int merged);
  std::vector<int> GetCopiesInPatch(int sheet, int vertex) const;
  bool CanGlue(int sheet, int copy, int target) const;
  /// Gives the triangles a copy of the vertex.
  HRESULT Detach(int vertex, const std::vector<int>& triangles, int& copy);
  void AddToSheet(int sheet, int triangle);
  int GetOrigin(int vertex) const;

  const PolyOverlay::ITrianglesPatches& _patches;
  QORPolyOverlayFace* _face;
  bool _repairFlag;
  std::vector<Sheet> _sheets;
  std::map<int, int> _sheetOfTriangle;
  std::map<int, int> _copyOrigin;
  std::map<int, std::set<int>> _originCopies;
};
