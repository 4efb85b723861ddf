#include "QORPolyBodyNaryObserverConcatenator.h"

#include <algorithm>
#include <unordered_map>

using Concatenator = QORPolyBodyNaryObserverConcatenator;
using Origins = QORPolyBodyNaryObserver::Origins;

struct Concatenator::Records {
  /// What one step has made. Cells are known by their tags, and the body is held: addresses would come again.
  struct LocalResult {
    zul::SharedPtr<QORPolyBody> body;
    int tag;
    std::unordered_map<unsigned, QORPolyBodyOperandCells> cells;
  };

  /// Records the events of a step in the form with lists, to which the other forms are brought.
  template <class Base>
  struct Local : Base {
    explicit Local(Records& all) : records(all) {}
    using Base::EndEdge;
    using Base::EndFace;
    using Base::EndVertex;
    using Base::EndVolume;
    void EndVertex(QORPolyVertex* result, Origins origins) override { records.Record(result, origins); }
    void EndEdge(QORPolyEdge* result, Origins origins) override { records.Record(result, origins); }
    void EndFace(QORPolyFace* result, Origins origins) override { records.Record(result, origins); }
    void EndVolume(QORPolyVolume* result, Origins origins) override { records.Record(result, origins); }
    Records& records;
  };

  struct LocalUnary final : Local<QORPolyBodyUnaryObserver> {
    using Local::EndEdge;
    using Local::EndFace;
    using Local::EndVertex;
    using Local::EndVolume;
    using Local::Local;
    void EndVertex(QORPolyVertex* result, QORPolyCell* origin) override {
      records.Record(result, origin, nullptr);
    }
    void EndEdge(QORPolyEdge* result, QORPolyCell* origin) override {
      records.Record(result, origin, nullptr);
    }
    void EndFace(QORPolyFace* result, QORPolyCell* origin) override {
      records.Record(result, origin, nullptr);
    }
    void EndVolume(QORPolyVolume* result, QORPolyCell* origin) override {
      records.Record(result, origin, nullptr);
    }
  };

  struct LocalBinary final : Local<QORPolyBodyBinaryObserver> {
    using Local::EndEdge;
    using Local::EndFace;
    using Local::EndVertex;
    using Local::EndVolume;
    using Local::Local;
    void EndVertex(QORPolyVertex* result, QORPolyCell* a, QORPolyCell* b) override {
      records.Record(result, a, b);
    }
    void EndEdge(QORPolyEdge* result, QORPolyCell* a, QORPolyCell* b) override {
      records.Record(result, a, b);
    }
    void EndFace(QORPolyFace* result, QORPolyCell* a, QORPolyCell* b) override {
      records.Record(result, a, b);
    }
    void EndVolume(QORPolyVolume* result, QORPolyCell* a, QORPolyCell* b) override {
      records.Record(result, a, b);
    }
  };

  LocalResult* Find(const QORPolyBody* body) {
    const auto found =
        std::ranges::find_if(results, [body](const LocalResult& result) { return result.body == body; });
    return found == results.end() ? nullptr : &*found;
  }

  QORPolyBodyOperandCells* Find(const QORPolyCell* cell) {
    LocalResult* const result = cell ? Find(cell->GetBody()) : nullptr;
    if (!result) return nullptr;
    const auto found = result->cells.find(cell->GetTag());
    return found == result->cells.end() ? nullptr : &found->second;
  }

  QORPolyBodyOperandCells& FindOrAdd(const QORPolyCell& cell) {
    LocalResult* result = Find(cell.GetBody());
    if (!result) result = &results.emplace_back(LocalResult{cell.GetBody(), ++highestTag, {}});
    lastTag = result->tag;
    return result->cells[cell.GetTag()];
  }

  static void AddOnce(QORPolyBodyOperandCells& cells, const QORPolyBodyOperandCell& added) {
    const auto isSame = [&](const QORPolyBodyOperandCell& held) {
      return held.cell == added.cell && held.tag == added.tag;
    };
    if (std::ranges::none_of(cells, isSame)) cells.push_back(added);
  }

  void Record(const QORPolyCell* result, Origins origins) {
    if (!result) return;
    QORPolyBodyOperandCells composed;
    for (const QORPolyBodyOperandCell& origin : origins) {
      if (!origin.cell) continue;
      const QORPolyBody* const body = origin.cell->GetBody();
      if (const QORPolyBodyOperandCells* const earlier = Find(origin.cell)) {
        for (QORPolyBodyOperandCell source : *earlier) {
          source.orientation *= origin.orientation;
          AddOnce(composed, source);
        }
      } else if (body == result->GetBody() || !Find(body)) {
        AddOnce(composed, origin);
      }
    }
    QORPolyBodyOperandCells& recorded = FindOrAdd(*result);
    for (const QORPolyBodyOperandCell& origin : composed) AddOnce(recorded, origin);
  }

  void Record(const QORPolyCell* result, QORPolyCell* first, QORPolyCell* second) {
    const QORPolyBodyOperandCell origins[] = {Describe(first), Describe(second)};
    Record(result, origins);
  }

  /// With the tag of the first operand that has the cell.
  QORPolyBodyOperandCell Describe(QORPolyCell* cell) const {
    if (!cell) return {};
    const auto operand = std::ranges::find(operands, cell->GetBody(), &QORPolyBodyOperandInfo::body);
    return {cell->GetBody(), cell, operand == operands.end() ? 0 : operand->tag};
  }

  std::vector<QORPolyBodyOperandInfo> operands;
  std::vector<LocalResult> results;
  int highestTag = 2;  ///< a binary step that is told no tags uses 1 and 2
  int lastTag = 0;     ///< of the result that was recorded last; 0: none
  Local<QORPolyBodyNaryObserver> nary{*this};
  LocalUnary unary{*this};
  LocalBinary binary{*this};
};

Concatenator::QORPolyBodyNaryObserverConcatenator(QORPolyBodyNaryObserver* observer)
    : _observer(observer), _records(std::make_unique<Records>()) {}

Concatenator::~QORPolyBodyNaryObserverConcatenator() = default;

void Concatenator::Begins(QORPolyBodyNaryObserver::Operands operands) {
  _records->operands.assign(operands.begin(), operands.end());
  for (const QORPolyBodyOperandInfo& operand : operands)
    _records->highestTag = std::max(_records->highestTag, operand.tag);
  if (_observer) _observer->Begins(operands);
}

void Concatenator::Result(QORPolyBody* body, const QORMathTransformation* transformation) {
  if (!_observer || !body) return;
  for (QORPolyVertex* const vertex : body->GetVertices()) {
    _observer->BeginVertex({});
    _observer->EndVertex(vertex, GetOperandCells(vertex));
  }
  for (QORPolyEdge* const edge : body->GetEdges()) {
    _observer->BeginEdge();
    _observer->EndEdge(edge, GetOperandCells(edge));
  }
  for (QORPolyFace* const face : body->GetFaces()) {
    _observer->BeginFace();
    _observer->EndFace(face, GetOperandCells(face));
  }
  for (QORPolyVolume* const volume : body->GetVolumes()) {
    _observer->BeginVolume();
    _observer->EndVolume(volume, GetOperandCells(volume));
  }
  _observer->Result(body, transformation);
}

void Concatenator::Ends(HRESULT code) {
  if (_observer) _observer->Ends(code);
}

QORPolyBodyNaryObserver* Concatenator::LocalObserver() { return &_records->nary; }
QORPolyBodyUnaryObserver* Concatenator::LocalUnaryObserver() { return &_records->unary; }
QORPolyBodyBinaryObserver* Concatenator::LocalBinaryObserver() { return &_records->binary; }

int Concatenator::GetTagOfLocalResult() const {
  return _records->lastTag ? _records->lastTag : _records->highestTag + 1;
}

void Concatenator::FlushLocalOperand(int tag) {
  std::erase_if(_records->results, [tag](const Records::LocalResult& result) { return result.tag == tag; });
}

const QORPolyBodyOperandCells& Concatenator::GetOperandCells(const QORPolyCell* cell) const {
  static const QORPolyBodyOperandCells none;
  const QORPolyBodyOperandCells* const cells = _records->Find(cell);
  return cells ? *cells : none;
}

void Concatenator::RemoveCell(const QORPolyCell* cell) {
  if (Records::LocalResult* const result = cell ? _records->Find(cell->GetBody()) : nullptr)
    result->cells.erase(cell->GetTag());
}

void Concatenator::AppendToCell(QORPolyCell* cell, Origins origins) {
  if (!cell) return;
  const QORPolyBodyOperandCells added(origins.begin(), origins.end());  // they may be the cell's own
  QORPolyBodyOperandCells& recorded = _records->FindOrAdd(*cell);
  for (const QORPolyBodyOperandCell& origin : added) Records::AddOnce(recorded, origin);
}
