/*
 * Closes an open body in two independent ways. SewGaps stitches borders within a tolerance and can
 * report which input face each output face comes from. AddMissingFaces closes holes in a mesh of
 * the body and adds the new triangles to the body as a face, but just for pieces that end up
 * closed.
 */
#include "PolyHWOCloseBody.h"

#include <algorithm>
#include <map>
#include <set>

#include "CloseHoles.h"
#include "HoleRims.h"
#include "PolyBarTriangles.h"
#include "PolyHWOBentSheets.h"
#include "QORPolyBodyNaryObserver.h"
#include "QORPolyBodyNaryObserverConcatenator.h"
#include "QORPolyBodyStitcher.h"
#include "QORPolyBodyToPolyMeshConverter.h"
#include "QORPolyMeshImpl.h"

namespace Poly::HWO {

namespace {

// Filled while the body is added to the stitcher, and read by OutputCells during the run to turn a
// parent tag back into its cell.
struct InputCells final : QORPolyBodyStitcher::InputCellObserver {
  void ReactToCell(QORPolyCell* cell, unsigned tag) override { cells[tag] = cell; }

  std::map<unsigned, QORPolyCell*> cells;  ///< by tag
};

/// Tells a filiation of the faces. Those of edges and vertices follow from these.
struct OutputCells final : QORPolyBodyStitcher::OutputCellObserver {
  void ReactToCell(unsigned parentTag, QORPolyCell* cell) override {
    // The dimension is tested before the cast, as edges and vertices are reported through the same
    // call.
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

  // Both references must outlive the run. The observer may be null, but then SewGaps does not pass
  // this object to the stitcher.
  const QORPolyBodyOperandInfo& operand;
  const InputCells& input;
  QORPolyBodyNaryObserver* observer;
};

}  // namespace

zul::SharedPtr<QORPolyBody> SewGaps(const QORPolyBodyOperandInfo& operand, double tolerance,
                                    QORPolyBodyNaryObserverConcatenator* origins) {
  QORPolyBodyNaryObserver* const observer = origins ? origins->LocalObserver() : nullptr;
  // The observer hears Begins, then the faces during the run, then Result if there is a body, and
  // finally Ends, which also comes after a failure.
  if (observer) observer->Begins({&operand, 1});
  QORPolyBodyStitcher stitcher;
  stitcher.SetStitchingTolerance(tolerance);
  stitcher.DoFlipBadlyOrientedFaces(false);
  InputCells input;
  OutputCells output(operand, input, observer);
  QORPolyBody* made = nullptr;
  HRESULT code = stitcher.AddPolyBody(*operand.body, nullptr, &input);
  if (SUCCEEDED(code)) code = stitcher.Run(made, observer ? &output : nullptr);
  // Taken over before the code is looked at, so that a body made by a failed run is released and
  // not leaked.
  const auto sewn = zul::SharedPtr<QORPolyBody>::Attach(made);
  if (observer && sewn) observer->Result(sewn.get(), operand.transformation);
  if (observer) observer->Ends(code);
  return SUCCEEDED(code) ? sewn : nullptr;
}

// Success does not mean that faces were added: the body is left as it is if nothing is missing, if
// the pieces concerned stay open, or if joinsPieces is set while sides remain open.
HRESULT AddMissingFaces(QORPolyBody& body, QORProgressCallback* progress, bool& joinsPieces) {
  joinsPieces = false;
  const auto mesh = zul::SharedPtr<QORPolyMeshImpl>::Attach(QORPolyMeshImpl::New());
  HRESULT code = QORPolyBodyToPolyMeshConverter().Run(body, *mesh);
  if (FAILED(code)) return code;
  // Noted before CloseHoles extends the mesh; these counts tell the given triangles and vertices
  // from the new ones.
  const int nbGiven = mesh->GetMaxTriangleIndex(), nbVertices = mesh->GetMaxVertexIndex();
  const DisjointSets givenPieces = FindPieces(*mesh);
  int nbOpenSides = 0;
  code = Holes::CloseHoles(*mesh, progress, nbOpenSides);
  if (FAILED(code)) return code;
  TriangleList added = ReadCorners(*mesh);
  // Entry 0 is no triangle, hence the extra one: with 12 given triangles, entries 0 to 12 go and
  // 13 is the first new one.
  added.erase(added.begin(), added.begin() + nbGiven + 1);
  for (const auto& [a, b, c] : added)
    if (std::max({a, b, c}) <= nbVertices)
      joinsPieces = joinsPieces || givenPieces.Find(a) != givenPieces.Find(b) ||
                    givenPieces.Find(a) != givenPieces.Find(c);
  // Where others stay open, a wall between two pieces may stand in the place of one of these.
  if (joinsPieces && nbOpenSides > 0) return S_OK;

  // Grouped anew, since the added triangles may have connected pieces. One free side is enough to
  // drop the new triangles of its whole piece.
  const DisjointSets pieces = FindPieces(*mesh);
  std::set<int> openPieces;
  for (const auto& [vertex, next] : Holes::FindFreeSides(*mesh)) openPieces.insert(pieces.Find(vertex));
  std::erase_if(added, [&](const auto& corners) { return openPieces.contains(pieces.Find(corners[0])); });
  if (added.empty()) return S_OK;
  const auto patches = zul::SharedPtr<QORPolyMeshImpl>::Attach(QORPolyMeshImpl::New());
  // Every triangle gets three vertices of its own, so 4 triangles make 12. The new face is thus
  // not connected along its bars, nor to the faces around it.
  for (const auto& corners : added) {
    int vertices[3], number;
    for (int i = 0; i < 3 && SUCCEEDED(code); ++i) {
      QORMathPoint point;
      mesh->GetVertexPosition(corners[i], point);
      code = patches->AddVertex(point, vertices[i]);
    }
    if (SUCCEEDED(code)) code = patches->AddTriangle(vertices[0], vertices[1], vertices[2], number);
    if (FAILED(code)) return code;
  }
  body.MakeFace(patches.get());
  return S_OK;
}

}  // namespace Poly::HWO
