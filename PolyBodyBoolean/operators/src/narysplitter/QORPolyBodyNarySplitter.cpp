/*
 * Takes the inputs of a splitting run, starts the run and hands out its result. The setters write
 * straight into one shared Impl and check nothing, so a missing solid or missing options show only
 * as a failure of Run. The result stays empty until a run has succeeded.
 */
#include "QORPolyBodyNarySplitter.h"

#include "QORPolyBodyNarySplitterImpl.h"

const char* QORIPolyNarySplitterJsonReplay::GetName() { return "NarySplitter"; }

QORPolyBodyNarySplitter::QORPolyBodyNarySplitter() : _implementation(std::make_shared<Impl>()) {}

void QORPolyBodyNarySplitter::SetOperandToSplit(const QORPolyBody& body,
                                                const QORMathTransformation* transformation, int tag) {
  PolyOverlay::HeldOperands operand;
  operand.Add(body, transformation, tag);
  // A new solid takes the place of an earlier one, whereas splitters add up.
  _implementation->operandToSplit = std::move(operand);
}

void QORPolyBodyNarySplitter::AddSplitterOperand(const QORPolyBody& body,
                                                 const QORMathTransformation* transformation, int tag) {
  _implementation->splitters.Add(body, transformation, tag);
}

void QORPolyBodyNarySplitter::AddSplitterInfo(int splitterTag, const std::vector<QORPolyCell*>& cells) {
  for (QORPolyCell* cell : cells) _implementation->splitterInfo[cell].push_back(splitterTag);
}

void QORPolyBodyNarySplitter::AddSplitterInfo(QORPolyCell* cell, const std::vector<int>& splitterTags) {
  // The tags are added to those that the cell already has, so both overloads can be mixed for one
  // cell.
  std::vector<int>& tags = _implementation->splitterInfo[cell];
  tags.insert(tags.end(), splitterTags.begin(), splitterTags.end());
}

void QORPolyBodyNarySplitter::SetOptions(const Options& options) {
  _implementation->options = std::make_shared<Options>(options);
}
void QORPolyBodyNarySplitter::SetObserver(QORPolyBodyNaryObserver* observer) {
  _implementation->observer = observer;
}
void QORPolyBodyNarySplitter::SetProgressCallback(QORProgressCallback* progress) {
  _implementation->progress = progress;
}

HRESULT QORPolyBodyNarySplitter::Run() { return _implementation->Run(); }

HRESULT QORPolyBodyNarySplitter::GetResult(QORPolyBody*& result) const {
  // Detach passes the reference of the temporary pointer on to the caller, who then has to release
  // it.
  result = GetResult().Detach();
  return result ? S_OK : E_FAIL;
}

zul::SharedPtr<QORPolyBody> QORPolyBodyNarySplitter::GetResult() const { return _implementation->result; }
