#include "PolyHWOCloseBody.h"

#include <algorithm>
#include <map>

#include "CloseHoles.h"
#include "PolyBarTriangles.h"
#include "PolyDisjointSets.h"
#include "QORPolyBodyJoinDecimateBuilder.h"
#include "QORPolyBodyNaryObserver.h"
#include "QORPolyBodyNaryObserverConcatenator.h"
#include "QORPolyBodyToPolyMeshConverter.h"
#include "QORPolyMeshImpl.h"

namespace Poly::HWO {

namespace {

using Builder = QORPolyBodyJoinDecimateBuilder;

struct InputCells final : Builder::InputCellObserver {
  void ReactToInputCell(QORPolyCell* cell, unsigned tag) override { cells[tag] = cell; }
  void SetOutputBodyIndex(unsigned) override {}

  std::map<unsigned, QORPolyCell*> cells;  ///< by tag
};

/// Tells a filiation of the faces. Those of edges and vertices follow from these.
struct OutputCells final : Builder::OutputCellObserver {
  void ReactToOutputCell(unsigned parentTag, QORPolyCell* cell) override {
    QORPolyFace* const face = cell->GetDimension() == 2 ? static_cast<QORPolyFace*>(cell) : nullptr;
    const auto parent = input.cells.find(parentTag);
    if (!face || parent == input.cells.end()) return;
    const QORPolyBodyOperandCell origin{operand.body, parent->second, operand.tag};
    observer->BeginFace();
    observer->EndFace(face, {&origin, 1});
  }

  OutputCells(const QORPolyBodyOperandInfo& operand, const InputCells& input,
              QORPolyBodyNaryObserver* observer)
      : operand(operand), input(input), observer(observer) {}

  const QORPolyBodyOperandInfo& operand;
  const InputCells& input;
  QORPolyBodyNaryObserver* observer;
};

}  // namespace

zul::SharedPtr<QORPolyBody> SewGaps(const QORPolyBodyOperandInfo& operand, double tolerance,
                                    QORPolyBodyNaryObserverConcatenator* origins) {
  QORPolyBodyNaryObserver* const observer = origins ? origins->LocalObserver() : nullptr;
  if (observer) observer->Begins({&operand, 1});
  Builder builder;
  builder.DoStitching(true, tolerance);
  InputCells input;
  OutputCells output(operand, input, observer);
  QORPolyBody* made = nullptr;
  HRESULT code = builder.AddPolyBody(*operand.body, nullptr, &input);
  if (SUCCEEDED(code)) code = builder.Run(made, observer ? &output : nullptr);
  const auto sewn = zul::SharedPtr<QORPolyBody>::Attach(made);
  if (observer && sewn) observer->Result(sewn.get(), operand.transformation);
  if (observer) observer->Ends(code);
  return SUCCEEDED(code) ? sewn : nullptr;
}

HRESULT AddMissingFaces(QORPolyBody& body, QORProgressCallback* progress, bool& joinsPieces) {
  joinsPieces = false;
  const auto mesh = zul::SharedPtr<QORPolyMeshImpl>::Attach(QORPolyMeshImpl::New());
  HRESULT code = QORPolyBodyToPolyMeshConverter().Run(body, *mesh);
  if (FAILED(code)) return code;
  const int nbGiven = mesh->GetMaxTriangleIndex(), nbVertices = mesh->GetMaxVertexIndex();
  DisjointSets pieces(nbVertices + 1);
  for (const auto& [a, b, c] : ReadCorners(*mesh)) {
    pieces.Unite(a, b);
    pieces.Unite(a, c);
  }
  int nbOpenSides = 0;
  code = Holes::CloseHoles(*mesh, progress, nbOpenSides);
  if (FAILED(code)) return code;
  if (mesh->GetMaxTriangleIndex() == nbGiven) return S_FALSE;
  for (int triangle = nbGiven + 1, a, b, c; triangle <= mesh->GetMaxTriangleIndex(); ++triangle)
    if (SUCCEEDED(mesh->GetTriangle(triangle, a, b, c)) && std::max({a, b, c}) <= nbVertices)
      joinsPieces = joinsPieces || pieces.Find(a) != pieces.Find(b) || pieces.Find(a) != pieces.Find(c);
  // Where others stay open, a wall between two pieces may stand in the place of one of these.
  if (joinsPieces && nbOpenSides > 0) return S_FALSE;
  const auto patches = zul::SharedPtr<QORPolyMeshImpl>::Attach(QORPolyMeshImpl::New());
  for (int triangle = nbGiven + 1; triangle <= mesh->GetMaxTriangleIndex(); ++triangle) {
    QORMathPoint points[3];
    if (FAILED(mesh->GetTrianglePoints(triangle, points[0], points[1], points[2]))) continue;
    int vertices[3], number;
    for (int i = 0; i < 3 && SUCCEEDED(code); ++i) code = patches->AddVertex(points[i], vertices[i]);
    if (SUCCEEDED(code)) code = patches->AddTriangle(vertices[0], vertices[1], vertices[2], number);
    if (FAILED(code)) return code;
  }
  body.MakeFace(patches.get());
  return S_OK;
}

}  // namespace Poly::HWO
