#include "QORPolyBodyNarySplitter.h"

#include "QORPolyBodyNarySplitterImpl.h"

QORPolyBodyNarySplitter::QORPolyBodyNarySplitter() : _implementation(std::make_shared<Impl>()) {}

void QORPolyBodyNarySplitter::SetOperandToSplit(const QORPolyBody& body,
                                                const QORMathTransformation* transformation, int tag) {
  _implementation->operandToSplit = {const_cast<QORPolyBody*>(&body), transformation, tag};
}

void QORPolyBodyNarySplitter::AddSplitterOperand(const QORPolyBody& body,
                                                 const QORMathTransformation* transformation, int tag) {
  _implementation->splitters.push_back({const_cast<QORPolyBody*>(&body), transformation, tag});
}

void QORPolyBodyNarySplitter::AddSplitterInfo(int splitterTag, const std::vector<QORPolyCell*>& cells) {
  for (QORPolyCell* cell : cells) _implementation->splitterInfo.emplace_back(cell, splitterTag);
}

void QORPolyBodyNarySplitter::AddSplitterInfo(QORPolyCell* cell, const std::vector<int>& splitterTags) {
  for (const int tag : splitterTags) _implementation->splitterInfo.emplace_back(cell, tag);
}

void QORPolyBodyNarySplitter::SetOptions(const Options& options) {
  _implementation->options.emplace(options);
}
void QORPolyBodyNarySplitter::SetObserver(QORPolyBodyNaryObserver* observer) {
  _implementation->observer = observer;
}
void QORPolyBodyNarySplitter::SetProgressCallback(QORProgressCallback* progress) {
  _implementation->progress = progress;
}

HRESULT QORPolyBodyNarySplitter::Run() { return _implementation->Run(); }

HRESULT QORPolyBodyNarySplitter::GetResult(QORPolyBody*& result) const {
  result = GetResult().Detach();
  return result ? S_OK : E_FAIL;
}

zul::SharedPtr<QORPolyBody> QORPolyBodyNarySplitter::GetResult() const { return _implementation->result; }
