#pragma once

#include "FPOffsetBlockSupplier.h"

namespace Poly::FPOffset {

/// Divides a mesh into *patches*, whose triangles hang together over bars that have exactly two compatible
/// ones. All other bars are *singular*.
class PatchQuery {
 public:
  struct Patch {
    int refTriangle = 0;  ///< the first one at the lowest vertex
    int lowestVertex = 0;
    QORMathPoint lowest;
    double areaSum = 0;  ///< twice its area
  };
  static constexpr int NoPatch = -1;

  explicit PatchQuery(const QORPolyMeshImpl& mesh) : _mesh(mesh) {}
  virtual ~PatchQuery() = default;

  /// May be called again when the mesh has changed.
  void Run(ThreadMode mode);

  /// From the lowest up.
  const std::vector<Patch>& GetPatches() const { return _patches; }
  int PatchOfTriangle(int triangle) const { return _patchOf[triangle]; }
  /// Ascending.
  const std::vector<Bar>& GetSingularBars() const { return _singularBars; }

 protected:
  /// Asked from several threads at once. The sign is +1 when the two run along their bar in opposite
  /// directions.
  virtual bool AreCompatible(int first, int second, int sign) const = 0;

 private:
  void AddTriangleToPatch(Patch& patch, int triangle) const;
  void CollectPatches(const std::vector<int>& roots);

  const QORPolyMeshImpl& _mesh;
  std::vector<Patch> _patches;
  std::vector<int> _patchOf;  ///< by triangle
  std::vector<Bar> _singularBars;
};

}  // namespace Poly::FPOffset
