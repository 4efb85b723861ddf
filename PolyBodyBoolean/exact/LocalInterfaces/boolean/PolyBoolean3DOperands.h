#pragma once

#include <iosfwd>
#include <vector>

#include "PolyBoolean3DFileFolds.h"
#include "PolyMeshArrangementMeshAccess.h"
#include "PolyThreadMode.h"
#include "QORPolyMeshImpl.h"
#include "QORSharedPtr.h"

class QORMathTransformation;
class QORPolyMeshArrangement;

namespace Poly::Boolean3D {

/// Gathers the triangles of the operands for their arrangement and remembers which of them stand in the
/// working mesh already. It changes no mesh, but what is proven about triangles goes from mesh to mesh
/// through it. Failures are thrown as ExceptionHR.
class Operands {
 public:
  /// The working mesh will hold the result. It may be an operand too: then it comes first.
  Operands(QORIPolyMesh& working, ThreadMode mode, std::ostream* timing = nullptr)
      : _working(working), _mode(mode), _timing(timing) {}

  /// The first and the second operand.
  void CopyMeshes(const QORIPolyMesh& first, const QORMathTransformation* firstPosition,
                  const QORIPolyMesh& second, const QORMathTransformation* secondPosition);
  /// One of any number of solids to unite; the first has number 1. See `Pipeline::NewUnionOfManyRule`.
  void CopySolid(const QORIPolyMesh& mesh, const QORMathTransformation* position, int number);
  void CopyMesh(const QORIPolyMesh& mesh, const QORMathTransformation* position, WindingPair multiplicity);
  /// With the multiplicities of its own layer; E_FAIL when it has none.
  void CopyWorkingMesh();
  /// After all meshes were copied: the face of each triangle, in the order of the meshes and their
  /// triangles.
  void SetFaces(std::vector<int> faces) { _triangles.faces = std::move(faces); }
  /// Hands over what was copied: equal positions as one point, and no triangle without area.
  MeshArrangement::MeshAccess TakeTriangles();
  /// Returns the place among all copied triangles of each one that was handed over.
  std::vector<int> ListCopiedTriangles(int nbHandedOver) const;
  /// Lets the meshes remember which of their triangles the arrangement has found to be apart, so that the
  /// next boolean need not search them again. To be called before the working mesh changes.
  void RememberApart(const QORPolyMeshArrangement& arrangement) const;

  QORIPolyMesh& GetWorkingMesh() const { return _working; }
  /// Returns true if the operands are meshes of the caller, whose shells may be inside out. Whoever gives
  /// multiplicities means them as they are.
  bool AreSolids() const { return _areSolids; }
  bool AreMoreThanTwo() const { return _nbMeshes > 2; }
  /// Where the caller has placed the operands.
  const Positions& GetPositions() const { return _positions; }
  /// What a triangle or point that was handed over is in the working mesh; 0 for all others.
  int GetTriangleNumber(std::size_t triangle) const { return At(_triangleNumbers, triangle); }
  int GetVertexNumber(std::size_t point) const { return At(_vertexNumbers, point); }

 private:
  /// A mesh whose triangles stand where it has them, so that what is known about them holds here.
  struct Source {
    zul::SharedPtr<const QORPolyMeshImpl> mesh;
    int firstTriangle;         ///< among all that were copied
    std::vector<int> numbers;  ///< of its triangles; empty if these are all from 1 on
  };
  static int At(const std::vector<int>& numbers, std::size_t i) {
    return i < numbers.size() ? numbers[i] : 0;
  }
  void NoteOrigins(const QORIPolyMesh& mesh, const QORMathTransformation* position,
                   const std::vector<int>& numbers);
  void WeldCorners();
  void RemoveDegenerateTriangles();

  QORIPolyMesh& _working;
  ThreadMode _mode;
  std::ostream* _timing;
  Positions _positions{};
  MeshArrangement::MeshAccess _triangles;
  int _nbMeshes = 0;
  bool _areSolids = false;
  std::vector<Source> _sources;
  std::vector<int> _flat;  ///< copied triangles that were not handed over, ascending
  std::vector<int> _triangleNumbers, _vertexNumbers;  ///< as far as the working mesh reaches
};

}  // namespace Poly::Boolean3D
