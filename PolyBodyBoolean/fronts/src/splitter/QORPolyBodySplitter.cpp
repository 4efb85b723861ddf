/*
 * Passes the calls of the public splitter on to its implementation, which holds the operands, the
 * options and the overlay. Two operands are added, a Run names one of them as the tool by its tag,
 * and GetResult is then asked for a side. The Run forms that take bodies add these first, and the
 * GetResult forms differ in whether they give back a code, a status or an owning pointer.
 */
#include "QORPolyBodySplitter.h"

#include "QORPolyBodySplitterImpl.h"

using BodyPtr = zul::SharedPtr<QORPolyBody>;

QORPolyBodySplitter::Options::Options(const QORPolyBodyOverlayOptions& options)
    : QORPolyBodyOverlayOptions(options) {
  // The splitter level is no part of the base options, so it has to be derived here once these
  // have been copied.
  Options::UpdateLevel();
}

QORPolyBodySplitter::Options& QORPolyBodySplitter::Options::operator=(
    const QORPolyBodyOverlayOptions& options) {
  Copy(options);
  UpdateLevel();
  return *this;
}

void QORPolyBodySplitter::Options::UpdateLevel() {
  QORPolyBodyOverlayOptions::UpdateLevel();
  _splitterChanges = PolyOverlay::GetSplitterLevel(GetSoftwareConfiguration());
}

QORPolyBodySplitter::QORPolyBodySplitter(const QORPolyBodyOverlayOptions* options)
    : _implementation(std::make_unique<QORPolyBodySplitterImpl>()) {
  SetOptions(options ? Options(*options) : Options());
}

QORPolyBodySplitter::~QORPolyBodySplitter() = default;

void QORPolyBodySplitter::SetOptions(const Options& options) { _implementation->SetOptions(options); }

void QORPolyBodySplitter::SetIsToDivide(const std::function<bool(const QORPolyCell&)>& predicate) {
  _implementation->isToDivide = predicate;
}

void QORPolyBodySplitter::SetProgressCallback(QORProgressCallback* progress) {
  _implementation->progress = progress;
}

void QORPolyBodySplitter::AddOperand(const QORPolyBody& body, const QORMathTransformation* transformation,
                                     int tag) {
  // The overlay edits copies of its own.
  _implementation->operands.Add(body, transformation, tag);
}

void QORPolyBodySplitter::AddOperand(const QORPolyBody& body, const QORMathTransformation* transformation,
                                     int* tag) {
  _implementation->operands.Add(body, transformation, tag);
}

HRESULT QORPolyBodySplitter::Run(const QORPolyBody& first, const QORMathTransformation* firstTransformation,
                                 int firstTag, const QORPolyBody& second,
                                 const QORMathTransformation* secondTransformation, int secondTag,
                                 unsigned firstIsTool) {
  // Both bodies join the operands already held, and the implementation refuses any number but two,
  // so this form needs a splitter without operands. The tags have to differ: if both are 5, the
  // first body is taken for the tool, whatever firstIsTool says.
  AddOperand(first, firstTransformation, firstTag);
  AddOperand(second, secondTransformation, secondTag);
  return Run(firstIsTool ? firstTag : secondTag);
}

HRESULT QORPolyBodySplitter::Run(const QORPolyBody& first, const QORMathTransformation* firstTransformation,
                                 const QORPolyBody& second, const QORMathTransformation* secondTransformation,
                                 unsigned firstIsTool) {
  // With the tags 0 and 1, a firstIsTool of 0 runs with the tool tag 1, so the first body is
  // split.
  return Run(first, firstTransformation, 0, second, secondTransformation, 1, firstIsTool);
}

HRESULT QORPolyBodySplitter::Run(int toolTag) { return _implementation->Run(toolTag); }

HRESULT QORPolyBodySplitter::Run() {
  // The operand added last is the tool.
  return _implementation->operands.empty() ? E_FAIL : Run(_implementation->operands.back().tag);
}

HRESULT QORPolyBodySplitter::GetResult(QORPolyBody*& result, Status& status,
                                       QORPolyBodyNaryObserver* observer, int side, unsigned) {
  return _implementation->GetResult(result, status, observer, side);
}

HRESULT QORPolyBodySplitter::GetResult(QORPolyBody*& result, QORPolyBodyNaryObserver* observer, int side,
                                       unsigned) {
  // Some ways of building leave the status alone, so it gets a value here. The caller does not see
  // it and has the code to go by.
  Status status = eFine;
  return _implementation->GetResult(result, status, observer, side);
}

BodyPtr QORPolyBodySplitter::GetResult(Status& status, QORPolyBodyNaryObserver* observer, int side,
                                       unsigned) {
  QORPolyBody* result = nullptr;
  _implementation->GetResult(result, status, observer, side);
  // Attach takes over the reference that the implementation hands out, without adding one. The
  // code is lost, so a null pointer has to stand for a failure as well as for an empty side.
  return BodyPtr::Attach(result);
}

BodyPtr QORPolyBodySplitter::GetResult(QORPolyBodyNaryObserver* observer, int side, unsigned) {
  Status status = eFine;
  return GetResult(status, observer, side, 0);
}
