/*
 * Closes gaps in a body by stitching it within a tolerance and, on request, reports which input
 * face each reported output face comes from. The builder speaks of cells by tags: InputCells
 * records tag and cell while the body is added, and OutputCells looks the parents up there during
 * the run. The input must therefore be added before the run, with both observers alive until it
 * ends.
 */
#include "PolyHWOSewnBody.h"

#include <map>

#include "QORPolyBodyJoinDecimateBuilder.h"
#include "QORPolyBodyNaryObserver.h"
#include "QORPolyBodyNaryObserverConcatenator.h"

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
    // Edges, vertices and faces whose parent tag was not recorded are passed over.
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
  // Without a concatenator there is no observer, and the run goes without the output callbacks,
  // which would dereference it.
  QORPolyBodyNaryObserver* const observer = origins ? origins->LocalObserver() : nullptr;
  if (observer) observer->Begins({&operand, 1});
  Builder builder;
  builder.DoStitching(true, tolerance);
  InputCells input;
  OutputCells output(operand, input, observer);
  QORPolyBody* made = nullptr;
  HRESULT code = builder.AddPolyBody(*operand.body, nullptr, &input);
  if (SUCCEEDED(code)) code = builder.Run(made, observer ? &output : nullptr);
  // The pointer is attached before the code is looked at, so a body made by a run that then failed
  // is released too.
  const auto sewn = zul::SharedPtr<QORPolyBody>::Attach(made);
  if (observer && sewn) observer->Result(sewn.get(), operand.transformation);
  // Ends follows Begins on failure as well and hands on the code.
  if (observer) observer->Ends(code);
  return SUCCEEDED(code) ? sewn : nullptr;
}

}  // namespace Poly::HWO
