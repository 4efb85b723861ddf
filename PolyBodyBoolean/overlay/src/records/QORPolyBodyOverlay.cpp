// The context itself: options, operands, cells, observers and search structures.

#include "QORPolyBodyOverlay.h"

#include <algorithm>
#include <thread>

#include "PolyOverlayElementTables.h"
#include "PolyOverlayEventPrinter.h"
#include "PolyOverlaySearchIndexes.h"
#include "PolyOverlayTipBarMap.h"
#include "QORAssert.h"
#include "QORPolyBodyDiagnosis.h"
#include "QORPolyBodyOperandInfo.h"
#include "QORPolyBodyOverlayDebug.h"
#include "QORPolyBodyOverlayDiagnosis.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyOverlayEdge.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"
#include "QORPolyOverlayVertex.h"
#include "QORPolyOverlayVolume.h"

using PolyOverlay::ElementTableIterator;

namespace {

/// Takes out the last registration of the observer, if there is one; the others keep their order.
template <class Observer>
void Unregister(std::vector<Observer*>& observers, Observer* observer) {
  // Searching from the back lets nested registrations of the same observer come off in reverse
  // order. An observer that is not in the list is ignored.
  const auto found = std::find(observers.rbegin(), observers.rend(), observer);
  // The base of a reverse iterator points one element further on, hence the step before the
  // conversion.
  if (found != observers.rend()) observers.erase(std::next(found).base());
}

}  // namespace

// Null options are replaced by a default set, because the other methods use `_options` without a
// test. The event printer is created and registered when the lowest bit of the debug level is set.
QORPolyBodyOverlay::QORPolyBodyOverlay(std::shared_ptr<QORPolyBodyOverlayOptions> options,
                                       const QORMathBox& box,
                                       std::shared_ptr<QORPolyExactArithmetic> arithmetic)
    : _options(options ? std::move(options) : std::make_shared<QORPolyBodyOverlayOptions>()),
      _box(box),
      _arithmetic(std::move(arithmetic)),
      _tables(std::make_unique<PolyOverlay::ElementTables>()) {
  if (const int level = QORPolyBodyOverlayDebug::Level(); level & 1) {
    _eventPrinter = std::make_unique<PolyOverlay::EventPrinter>(level);
    AddObserver(_eventPrinter.get());
  }
}

QORPolyBodyOverlay::~QORPolyBodyOverlay() {
  // The indexes are observers that leave the lists; the cells listen to the meshes of the operands.
  _triangleIndex.reset();
  _edgeBarIndex.reset();
  _tipIndex.reset();
  // Cells that were removed have left null entries, which `delete` ignores.
  for (QORPolyOverlayCell* cell : _cells) delete cell;
  for (QORPolyOverlayOperand* operand : _operands) delete operand;
}

// ---- Options, arithmetic, threads

void QORPolyBodyOverlay::PushOptions(std::shared_ptr<QORPolyBodyOverlayOptions> options) {
  QOR_ASSERT(options != nullptr);
  // The current options are kept on a stack, so pushes can be nested if each has its `PopOptions`.
  // The options given to the constructor lie at the bottom, and a pop too many changes nothing.
  _savedOptions.push_back(_options);
  _options = std::move(options);
}

void QORPolyBodyOverlay::PopOptions() {
  if (_savedOptions.empty()) return;
  _options = std::move(_savedOptions.back());
  _savedOptions.pop_back();
}

// Without a diagnosis in the current options the code is dropped, so callers must also signal the
// failure through their result.
void QORPolyBodyOverlay::ReportError(unsigned code) const {
  if (QORPolyBodyOverlayDiagnosis* const diagnosis = _options->GetDiagnosis()) diagnosis->ReportError(code);
}

// The caches of the existing faces are requested before the state changes. A second call returns
// at once. Cells that are not faces, and removed ones, have null entries in `_faces`.
void QORPolyBodyOverlay::SwitchToExactArithmetic() {
  if (IsExactArithmetic()) return;
  for (QORPolyOverlayFace* face : _faces)
    if (face) face->GetExactVertexCache();
  SetState(ExactPoints, true);
}

bool QORPolyBodyOverlay::IsMultithreaded() const { return !_options->DoDisableMultithreading(); }

unsigned QORPolyBodyOverlay::GetThreadCount() const {
  // `hardware_concurrency` may return 0 when the number is unknown, so at least one thread is
  // assumed.
  return IsMultithreaded() ? std::max(1u, std::thread::hardware_concurrency()) : 1;
}

// ---- Operands

QORPolyOverlayOperand* QORPolyBodyOverlay::AppendOperand(const QORPolyBodyOperandInfo& info) {
  std::unique_ptr<QORPolyOverlayOperand> operand;
  if (info.body && (_options->AcceptNonManifoldElement() || Poly::IsValid(*info.body) == S_OK))
    operand = std::make_unique<QORPolyOverlayOperand>(info, GetNbOperands(), this);
  if (!operand || !operand->IsUsable()) {
    ReportError(QORPolyBodyOverlayDiagnosis::eOperand);
    return nullptr;
  }
  _done.resize(_operands.size() + 1);
  _operands.push_back(operand.get());
  // Ownership passes to `_operands`, whose entries the destructor deletes. The release comes after
  // `push_back`, so an exception while the list grows does not leak the operand.
  return operand.release();
}

// Goes through all the operands, also those of earlier calls, so `InitCells` is called again on an
// operand when another one is added. The first failure ends the loop.
HRESULT QORPolyBodyOverlay::InitOperandCells() {
  for (QORPolyOverlayOperand* operand : _operands)
    if (const HRESULT code = operand->InitCells(); FAILED(code)) return code;
  return S_OK;
}

QORPolyOverlayOperand* QORPolyBodyOverlay::AddOperand(QORPolyBody* body,
                                                      const QORMathTransformation* transformation, int tag) {
  return AddOperand({body, transformation, tag});
}

// Null means that the operand was refused or that the cells could not be set up. In the second
// case it is still in the list and owned by the overlay.
QORPolyOverlayOperand* QORPolyBodyOverlay::AddOperand(const QORPolyBodyOperandInfo& info) {
  QORPolyOverlayOperand* const operand = AppendOperand(info);
  return operand && SUCCEEDED(InitOperandCells()) ? operand : nullptr;
}

// All operands are appended before cells are set up for any of them. If one is refused, those
// before it stay in the list without this call having initialised their cells.
HRESULT QORPolyBodyOverlay::AddOperands(std::span<const QORPolyBodyOperandInfo> operands) {
  for (const QORPolyBodyOperandInfo& info : operands)
    if (!AppendOperand(info)) return E_FAIL;
  return InitOperandCells();
}

bool QORPolyBodyOverlay::HasTouchedOperand() const {
  return std::any_of(_operands.begin(), _operands.end(),
                     [](const auto* operand) { return operand->flags & QORPolyOverlayOperand::Modified; });
}

// ---- Cells

template <class Cell>
Cell* QORPolyBodyOverlay::AppendCell(QORPolyOverlayOperand* operand, QORPolyCell* bodyCell,
                                     QORPolyCell* origin) {
  if (!bodyCell) return nullptr;
  // Ids start at 1, and a cell sits at index id - 1 in both `_cells` and `_faces`. The cell with
  // id 5 makes `_faces` 5 long and takes index 4.
  auto made = std::make_unique<Cell>(operand, bodyCell, origin, GetMaxCellId() + 1);
  _faces.resize(made->id);
  _cells.push_back(made.get());
  Cell* const cell = made.release();
  // `_faces` has an entry for a cell of another kind too, and it is null, so one id serves both
  // lists.
  _faces.back() = cell->AsFace();
  ++_nbCells[cell->GetDimension()];
  // Observers are told last, when the cell is in the lists and counted, so they can already look
  // it up by its id.
  NotifyObservers(&PolyOverlay::ElementObserver::AddCell, cell);
  return cell;
}

QORPolyOverlayVolume* QORPolyBodyOverlay::CreateVolumeCell(QORPolyOverlayOperand* operand,
                                                           QORPolyVolume* volume, QORPolyVolume* origin) {
  return AppendCell<QORPolyOverlayVolume>(operand, volume, origin);
}

QORPolyOverlayFace* QORPolyBodyOverlay::CreateFaceCell(QORPolyOverlayOperand* operand, QORPolyFace* face,
                                                       QORPolyFace* origin) {
  // A face is accepted only if its surface is a polygon mesh, since the queries on face cells read
  // their triangles from it.
  if (!face || !QORIPolyMesh::Cast(face->GetSurface())) return nullptr;
  return AppendCell<QORPolyOverlayFace>(operand, face, origin);
}

QORPolyOverlayEdge* QORPolyBodyOverlay::CreateEdgeCell(QORPolyOverlayOperand* operand, QORPolyEdge* edge,
                                                       QORPolyEdge* origin) {
  return AppendCell<QORPolyOverlayEdge>(operand, edge, origin);
}

QORPolyOverlayVertex* QORPolyBodyOverlay::CreateVertexCell(QORPolyOverlayOperand* operand,
                                                           QORPolyVertex* vertex, QORPolyVertex* origin) {
  return AppendCell<QORPolyOverlayVertex>(operand, vertex, origin);
}

HRESULT QORPolyBodyOverlay::RemoveCell(QORPolyOverlayCell*& cell) {
  // A null cell, or one that this overlay does not hold under its id, is left alone and gives
  // `S_FALSE`.
  if (!cell || GetCell(cell->id) != cell) return S_FALSE;
  // The entries are set to null and not erased, because erasing would shift the cells behind them
  // away from their ids.
  _cells[cell->id - 1] = nullptr;
  _faces[cell->id - 1] = nullptr;
  // The dimension has to be read while the cell still exists.
  --_nbCells[cell->GetDimension()];
  // The caller's pointer becomes null before the cell is deleted, so it does not dangle.
  delete std::exchange(cell, nullptr);
  return S_OK;
}

// ---- Records

ElementTableIterator<QORPolyOverlayTip> QORPolyBodyOverlay::Tips() const {
  return ElementTableIterator(_tables->tips.GetRecords());
}

ElementTableIterator<QORPolyOverlayBar> QORPolyBodyOverlay::Bars() const {
  return ElementTableIterator(_tables->bars.GetRecords());
}

ElementTableIterator<QORPolyOverlayTriangle> QORPolyBodyOverlay::Triangles() const {
  return ElementTableIterator(_tables->triangles.GetRecords());
}

ElementTableIterator<QORPolyOverlayPoint> QORPolyBodyOverlay::Points() const {
  return ElementTableIterator(_tables->points.GetRecords());
}

ElementTableIterator<QORPolyOverlaySegment> QORPolyBodyOverlay::Segments() const {
  return ElementTableIterator(_tables->segments.GetRecords());
}

ElementTableIterator<QORPolyOverlayPatch> QORPolyBodyOverlay::Patches() const {
  return ElementTableIterator(_tables->patches.GetRecords());
}

// ---- Observers and search structures

void QORPolyBodyOverlay::RemoveObserver(PolyOverlay::ElementObserver* observer) {
  Unregister(_observers, observer);
}

void QORPolyBodyOverlay::RemoveCellObserver(PolyOverlay::CellEditObserver* observer) {
  Unregister(_cellObservers, observer);
}

void QORPolyBodyOverlay::SetTriangleIndex(std::unique_ptr<PolyOverlay::ITriangleIndex> index) {
  // A former index is destroyed by the assignment, after the new one has taken its place. Null
  // just drops the index.
  _triangleIndex = std::move(index);
}

void QORPolyBodyOverlay::SetEdgeBarIndex(std::unique_ptr<PolyOverlay::IBarIndex> index) {
  _edgeBarIndex = std::move(index);
}

void QORPolyBodyOverlay::SetTipIndex(std::unique_ptr<PolyOverlay::ITipIndex> index) {
  _tipIndex = std::move(index);
}

// Both updates run even if the first one fails, and an index that is not set counts as a success.
// The tip index is not updated here.
HRESULT QORPolyBodyOverlay::UpdateKDTrees(unsigned mode) {
  const HRESULT ofTriangles = _triangleIndex ? _triangleIndex->Update(mode) : S_OK;
  const HRESULT ofBars = _edgeBarIndex ? _edgeBarIndex->Update(mode) : S_OK;
  return FirstFailure(ofTriangles, ofBars);
}
