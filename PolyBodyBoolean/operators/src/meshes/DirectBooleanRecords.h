#pragma once

#include <numeric>
#include <span>
#include <vector>

#include "FlatBody.h"
#include "PolyBoolean3DBoundary.h"
#include "QORPolyBodyOperandInfo.h"
#include "QORPolyBoolean.h"
#include "QORPolyTriangleRows.h"

class QORPolyBodyNaryObserver;

namespace Poly::DirectBoolean {

/// A face of an operand, or one connected piece of it.
struct FaceRecord {
  QORPolyFace* face = nullptr;  ///< of a body in `Records`
  int operand = 0;
  int place = 0;  ///< of the face in its body, from 0
  int shell = -1;
  bool isTurned = false;       ///< by the operation
  bool isWhole = false;        ///< nothing has touched it, so it keeps its mesh
  std::vector<int> triangles;  ///< of the result's mesh, ascending; empty for a whole one
};

/// The triangles of a result in one mesh, sorted by the faces that they come from.
struct Records {
  bool replacesOverlay = false;  ///< so that an observer hears all that it hears of an overlay's result
  bool withVolumes = false;      ///< even if no operand has any
  QORPolyBoolean::BooleanOperation operation = QORPolyBoolean::eBooleanNone;
  std::span<const QORPolyBodyOperandInfo> operands;  ///< as the caller has given them

  // By operand.
  std::vector<zul::SharedPtr<const QORPolyBody>> bodies;  ///< in the frame of the first, with frozen meshes
  std::vector<zul::SharedPtr<const FlatBody>> flat;
  std::vector<int> firstFaces;             ///< the place of its first face in `faces`
  std::vector<std::vector<int>> vertices;  ///< by vertex of its flat mesh: that of the result, or 0

  zul::SharedPtr<QORPolyMeshImpl> mesh = zul::SharedPtr<QORPolyMeshImpl>::Attach(QORPolyMeshImpl::New());
  QORPolyTriangleRows::Triangles corners;  ///< of the mesh
  std::vector<int> origins;                ///< by triangle of the mesh: its place in `faces`; none for 0
  std::vector<int> sources;                ///< the same: the operand's triangle, by its place in `flat`
  std::vector<FaceRecord> faces;           ///< first all faces of the operands, in their order
  std::vector<Boolean3D::Boundary::Shell> shells;
  std::vector<Boolean3D::Boundary::Part> parts;

  /// Returns their numbers.
  std::vector<int> ListOperands() const {
    std::vector<int> numbers(operands.size());
    std::iota(numbers.begin(), numbers.end(), 0);
    return numbers;
  }
  int GetRecord(int operand, const QORPolyFace& face) const {
    return firstFaces[operand] + face.GetIndex() - 1;
  }
  /// The vertex of the result under a vertex of a whole face.
  int GetVertex(const FaceRecord& record, int surfaceVertex) const {
    return vertices[record.operand][(*flat[record.operand]->faces[record.place].vertices)[surfaceVertex]];
  }
};

/// Tells which triangles meet at the points and bars of the result's mesh.
class MeetingTriangles {
 public:
  explicit MeetingTriangles(const Records& records)
      : _records(records), _rows(records.corners, records.mesh->GetMaxVertexIndex()) {}

  template <class Visit>
  void ForEachAt(int point, const Visit& visit) const {
    for (const int triangle : _rows.Get(point)) visit(triangle);
  }
  template <class Visit>
  void ForEach(int a, int b, const Visit& visit) const {
    if (_rows.Get(b).size() < _rows.Get(a).size()) std::swap(a, b);
    for (const int triangle : _rows.Get(a))
      if (const auto& [i, j, k] = _records.corners[triangle - 1]; i == b || j == b || k == b) visit(triangle);
  }
  /// The records of these triangles, ascending, one entry for each triangle.
  std::vector<int> GetRecords(int a, int b) const;

 private:
  const Records& _records;
  const QORPolyTriangleRows _rows;
};

/// Makes the faces, edges, vertices and volumes. Failures are thrown as ExceptionHR.
zul::SharedPtr<QORPolyBody> BuildBody(Records& records, const MeetingTriangles& bars,
                                      QORPolyBodyNaryObserver* observer);

}  // namespace Poly::DirectBoolean
