#include "QORPolyBodyGriddedBoolean.h"

#include <algorithm>

#include "GriddedBooleanRecords.h"
#include "PolyExceptionHR.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORIPolySurfaceVertexLine.h"
#include "QORPolyBooleanObserver.h"
#include "QORPolyBooleanOper.h"
#include "QORPolyNormalizeOper.h"

namespace Poly::GriddedBoolean {

std::vector<int> Records::GetRecordsOfBar(int a, int b) const {
  QORRawCollint triangles;
  ThrowIfFailed(mesh->GetTriangleNeighborsOfBar(a, b, triangles));
  std::vector<int> records;
  for (const int triangle : triangles) records.push_back(origins[triangle]);
  std::sort(records.begin(), records.end());
  return records;
}

namespace {

/// All faces of an operand in one mesh. The mesh boolean joins them by their positions.
struct FlatOperand {
  zul::SharedPtr<QORPolyMeshImpl> mesh = zul::SharedPtr<QORPolyMeshImpl>::Attach(QORPolyMeshImpl::New());
  std::vector<int> origins{-1};    ///< by triangle: the place of its face record
  std::vector<int> transferred{};  ///< by vertex: that of the result, or 0
};

void FlattenFace(QORPolyFace& face, int operand, Records& records, FlatOperand& flat) {
  const QORIPolyMesh& source = *face.GetMesh();
  const QORMathTransformation* placement = records.GetPlacement(operand);
  FaceRecord& record = records.faces.emplace_back();
  record.face = &face;
  record.operand = operand;
  record.vertices.resize(source.GetMaxVertexIndex() + 1);
  for (int triangle : QORIPolyMeshTriangleIterator(source)) {
    int corners[3];
    ThrowIfFailed(source.GetTriangle(triangle, corners));
    for (int& corner : corners) {
      if (record.vertices[corner] == 0) {
        QORMathPoint position;
        ThrowIfFailed(source.GetVertexPosition(corner, position));
        ThrowIfFailed(
            flat.mesh->AddVertex(placement ? *placement * position : position, record.vertices[corner]));
      }
      corner = record.vertices[corner];
    }
    if (placement && placement->IsReflection()) std::swap(corners[0], corners[1]);
    ThrowIfFailed(flat.mesh->AddTriangle(corners[0], corners[1], corners[2], triangle));
    flat.origins.push_back(static_cast<int>(records.faces.size()) - 1);
  }
}

/// Sorts the triangles of the result into their face records.
class Regrouping final : public QORPolyBooleanObserver {
 public:
  Regrouping(Records& records, FlatOperand flat[2]) : _records(records), _flat(flat) {
    for (int operand = 0; operand < 2; ++operand)
      flat[operand].transferred.resize(flat[operand].mesh->GetMaxVertexIndex() + 1);
  }

  void ReactToVertexTransfer(int operand, int vertex, int resultVertex) override {
    _flat[operand].transferred[vertex] = resultVertex;
  }
  void ReactToTriangleTransfer(int operand, int triangle, int resultTriangle, bool isWhole,
                               bool isTurned) override {
    const int origin = _flat[operand].origins[triangle];
    if (resultTriangle >= std::ssize(_records.origins)) _records.origins.resize(2 * resultTriangle, -1);
    _records.origins[resultTriangle] = origin;
    FaceRecord& record = _records.faces[origin];
    record.isModified |= !record.triangles.empty() && record.isTurned != isTurned;
    record.isTurned = isTurned;
    record.triangles.push_back(resultTriangle);
    record.nbWholeTriangles += isWhole;
  }

  void Finish() {
    for (FaceRecord& record : _records.faces) {
      for (int& vertex : record.vertices) vertex = _flat[record.operand].transferred[vertex];
      record.isModified |= record.nbWholeTriangles != record.face->GetMesh()->GetNbTriangles();
    }
  }

 private:
  Records& _records;
  FlatOperand* _flat;
};

/// Returns true if one neighbour of the same operand, and nothing else, lies along each edge of a face. Only
/// then can its edges be copied.
bool KeepsItsEdges(const Records& records, const FaceRecord& record) {
  for (const QORPolyEdge* edge : record.face->GetEdges())
    for (const QORPolyEdge::Use& use : edge->GetUses()) {
      const QORIPolySurfaceVertexLine* line = QORIPolySurfaceVertexLine::Cast(use.curve.get());
      if (use.face != record.face || !line) continue;
      std::vector<int> first;
      for (int v = line->GetFirstVertex(), next; (next = line->GetNextVertex(v)) != 0; v = next) {
        const int a = record.vertices[line->GetSurfaceVertex(v)],
                  b = record.vertices[line->GetSurfaceVertex(next)];
        if (a == 0 || b == 0 || a == b) return false;
        const std::vector<int> around = records.GetRecordsOfBar(a, b);
        if (first.empty()) first = around;
        if (around.size() != 2 || around != first) return false;
        if (records.faces[around[0]].operand != records.faces[around[1]].operand) return false;
      }
    }
  return true;
}

/// Gives every connected piece of a face but the first a record of its own. `pieces` is by triangle, and gets
/// the places of these records, counted from 1.
void SplitIntoPieces(Records& records, int place, std::vector<int>& pieces,
                     QORPolyBodyGriddedBoolean::FaceSplitListener* listener) {
  int current = -1;
  for (const int seed : std::exchange(records.faces[place].triangles, {})) {
    if (pieces[seed] != 0) continue;
    if (current < 0) {
      current = place;
    } else {
      if (listener) listener->ReactToSplitFace(*records.mesh, current + 1, pieces);
      current = static_cast<int>(records.faces.size());
      FaceRecord& piece = records.faces.emplace_back();
      piece.face = records.faces[place].face;
      piece.operand = records.faces[place].operand;
      piece.isTurned = records.faces[place].isTurned;
      piece.isModified = true;
    }
    std::vector<int>& grown = records.faces[current].triangles = {seed};
    pieces[seed] = current + 1;
    for (std::size_t i = 0; i < grown.size(); ++i) {
      records.origins[grown[i]] = current;
      int neighbours[3];
      ThrowIfFailed(records.mesh->GetTriangleNeighborsOfTriangle(grown[i], neighbours));
      for (const int neighbour : neighbours) {
        if (neighbour == 0 || pieces[neighbour] != 0 || records.origins[neighbour] != place) continue;
        pieces[neighbour] = current + 1;
        grown.push_back(neighbour);
      }
    }
  }
}

void SplitModifiedFaces(Records& records, QORPolyBodyGriddedBoolean::FaceSplitListener* listener) {
  std::vector<int> pieces(records.mesh->GetMaxTriangleIndex() + 1);
  const int nbFaces = static_cast<int>(records.faces.size());
  for (int place = 0; place < nbFaces; ++place)
    if (records.faces[place].isModified) SplitIntoPieces(records, place, pieces, listener);
  for (FaceRecord& record : records.faces)
    record.isModified = record.isModified || !KeepsItsEdges(records, record);
}

std::optional<QORMathTransformation> CarrySecondToFirst(const QORPolyBodyOperandInfo operands[2]) {
  const QORMathTransformation *first = operands[0].transformation, *second = operands[1].transformation;
  if (!first) return second ? std::optional(*second) : std::nullopt;
  QORMathTransformation inverse;
  ThrowIfFailed(first->ComputeInverse(inverse));
  return second ? inverse * *second : inverse;
}

}  // namespace

}  // namespace Poly::GriddedBoolean

QORPolyBodyGriddedBoolean::QORPolyBodyGriddedBoolean(const QORPolyBody& first,
                                                     const QORMathTransformation* firstTransformation,
                                                     const QORPolyBody& second,
                                                     const QORMathTransformation* secondTransformation)
    : _operands{{const_cast<QORPolyBody*>(&first), firstTransformation, 0},
                {const_cast<QORPolyBody*>(&second), secondTransformation, 1}} {}

HRESULT QORPolyBodyGriddedBoolean::Run(QORPolyBoolean::BooleanOperation operation, QORPolyBody*& result,
                                       QORPolyBodyNaryObserver* observer) const {
  using namespace Poly::GriddedBoolean;
  result = nullptr;
  try {
    Records records;
    records.operands = _operands;
    records.secondToFirst = CarrySecondToFirst(_operands);
    FlatOperand flat[2];
    for (const int operand : {1, 0})
      for (QORPolyFace* face : _operands[operand].body->GetFaces())
        if (face->GetMesh()) FlattenFace(*face, operand, records, flat[operand]);
    Poly::ThrowIfFailed(
        QORPolyNormalizeOper::NormalizeOperands(*flat[0].mesh, *flat[1].mesh, records.arithmetic));

    Regrouping regrouping(records, flat);
    QORPolyBooleanOper boolean;
    boolean.SetBooleanOperation(operation);
    Poly::ThrowIfFailed(boolean.Run(*flat[0].mesh, *flat[1].mesh, &regrouping));
    regrouping.Finish();
    records.mesh = flat[0].mesh;
    SplitModifiedFaces(records, _listener);

    const zul::SharedPtr<QORPolyBody> body = BuildBody(records, observer);
    body->AddRef();
    result = body.get();
    return S_OK;
  } catch (const Poly::ExceptionHR& failure) {
    return failure.code;
  }
}
