/*
 * Joins the histories of several steps into one, so that a single observer hears of the final body
 * as if it came straight from the operands. The caller begins with the operands, lets each step
 * report to one of the three local observers, and passes the final body to Result before it calls
 * Ends. The local observers all write to the same records, so steps of different forms can follow
 * each other. Without an observer the records are still kept, but nothing is passed on.
 */
#include "QORPolyBodyNaryObserverConcatenator.h"

#include "FiliationRecords.h"

using Concatenator = QORPolyBodyNaryObserverConcatenator;
using Origins = QORPolyBodyNaryObserver::Origins;
using Points = QORPolyBodyNaryObserver::Points;

// Holds the records together with the local observers, which refer back to it. It must therefore
// stay at one address as long as a step may report.
struct Concatenator::Records : Poly::Bodies::FiliationRecords {
  using FiliationRecords::FiliationRecords;

  /// Records the events of a step in the form with lists, to which the other forms are brought.
  template <class Base>
  struct Local : Base {
    explicit Local(Records& all) : records(all) {}
    using Base::AddSurfaceVertex;
    using Base::AppendCurveVertex;
    using Base::Begins;
    using Base::BeginVertex;
    using Base::EndEdge;
    using Base::EndFace;
    using Base::EndVertex;
    using Base::EndVolume;

    bool RequestGeometryEvents() const override { return records.WantsGeometry(); }
    void Begins(QORPolyBodyNaryObserver::Operands operands) override {
      // Comes before the call of the base, so that the step is already open in the records for
      // whatever the base sets off.
      records.BeginStep(operands);
      Base::Begins(operands);
    }
    // A body vertex has no numbered points of its own, so its origins go under 0, while curves and
    // surfaces give the number of the vertex.
    void BeginVertex(Points points) override { records.AddPoints(0, points); }
    void AppendCurveVertex(int vertex, Points points) override { records.AddPoints(vertex, points); }
    void AddSurfaceVertex(int vertex, Points points) override { records.AddPoints(vertex, points); }
    void AddTriangle(int triangle, QORPolyFace* origin, int originTriangle) override {
      records.AddTriangle(triangle, origin, originTriangle);
    }
    // Points are added without naming a cell. Only this call names the result, so it must come
    // after the points that belong to it.
    void EndVertex(QORPolyVertex* result, Origins origins) override { records.EndCell(result, origins); }
    void EndEdge(QORPolyEdge* result, Origins origins) override { records.EndCell(result, origins); }
    void EndFace(QORPolyFace* result, Origins origins) override { records.EndCell(result, origins); }
    void EndVolume(QORPolyVolume* result, Origins origins) override { records.EndCell(result, origins); }
    void UneditedSurface(QORPolyFace* result, QORPolyFace* origin, QORPolyBody* operand, int tag,
                         int orientation, const QORMapOfIntToInt& vertices) override {
      records.AddUnedited(result, {operand, origin, tag, orientation}, vertices);
    }
    void UneditedCurves(QORPolyEdge* result, QORPolyEdge* origin, QORPolyBody* operand, int tag,
                        int orientation) override {
      records.AddUnedited(result, {operand, origin, tag, orientation});
    }
    void UneditedPoints(QORPolyVertex* result, QORPolyVertex* origin, QORPolyBody* operand,
                        int tag) override {
      // A point has no orientation, so that field is left out.
      records.AddUnedited(result, {operand, origin, tag});
    }
    Records& records;
  };

  // Brings the form with one origin to the form with lists. Triangles, steps and unedited cells
  // are recorded by Local already, and the using lines bring back the overloads that the ones
  // declared here would hide.
  struct LocalUnary final : Local<QORPolyBodyUnaryObserver> {
    using Local::AddSurfaceVertex;
    using Local::AppendCurveVertex;
    using Local::BeginVertex;
    using Local::EndEdge;
    using Local::EndFace;
    using Local::EndVertex;
    using Local::EndVolume;
    using Local::Local;
    void BeginVertex(const QORPolyCellPoint* origin) override { Add(0, origin); }
    void AppendCurveVertex(int vertex, const QORPolyCellPoint* origin) override { Add(vertex, origin); }
    void AddSurfaceVertex(int vertex, const QORPolyCellPoint* origin) override { Add(vertex, origin); }
    void EndVertex(QORPolyVertex* result, QORPolyCell* origin) override { End(result, origin); }
    void EndEdge(QORPolyEdge* result, QORPolyCell* origin) override { End(result, origin); }
    void EndFace(QORPolyFace* result, QORPolyCell* origin) override { End(result, origin); }
    void EndVolume(QORPolyVolume* result, QORPolyCell* origin) override { End(result, origin); }

    void Add(int vertex, const QORPolyCellPoint* origin) {
      // A null origin becomes an empty list, so the records get no point at all rather than an
      // empty one.
      records.AddPoints(vertex, origin ? Points(origin, 1) : Points());
    }
    void End(QORPolyCell* result, QORPolyCell* origin) { records.EndCell(result, origin, nullptr); }
  };

  struct LocalBinary final : Local<QORPolyBodyBinaryObserver> {
    using Local::AddSurfaceVertex;
    using Local::AppendCurveVertex;
    using Local::BeginVertex;
    using Local::EndEdge;
    using Local::EndFace;
    using Local::EndVertex;
    using Local::EndVolume;
    using Local::Local;
    using Point = const QORPolyCellPoint*;
    void BeginVertex(Point a, Point b) override { Add(0, a, b); }
    void AppendCurveVertex(int vertex, Point a, Point b) override { Add(vertex, a, b); }
    void AddSurfaceVertex(int vertex, Point a, Point b) override { Add(vertex, a, b); }
    void EndVertex(QORPolyVertex* result, QORPolyCell* a, QORPolyCell* b) override {
      records.EndCell(result, a, b);
    }
    void EndEdge(QORPolyEdge* result, QORPolyCell* a, QORPolyCell* b) override {
      records.EndCell(result, a, b);
    }
    void EndFace(QORPolyFace* result, QORPolyCell* a, QORPolyCell* b) override {
      records.EndCell(result, a, b);
    }
    void EndVolume(QORPolyVolume* result, QORPolyCell* a, QORPolyCell* b) override {
      records.EndCell(result, a, b);
    }

    void Add(int vertex, Point a, Point b) {
      // Both places are filled even if an origin is null, so that the first always speaks of one
      // operand and the second of the other. With a null and a point for b, the list is an empty
      // point followed by b.
      const QORPolyCellPoint points[] = {a ? *a : QORPolyCellPoint(), b ? *b : QORPolyCellPoint()};
      records.AddPoints(vertex, points);
    }
  };

  // The three only store the reference here and do not use it, so they can be made while this
  // object is still being built.
  Local<QORPolyBodyNaryObserver> nary{*this};
  LocalUnary unary{*this};
  LocalBinary binary{*this};
};

Concatenator::QORPolyBodyNaryObserverConcatenator(QORPolyBodyNaryObserver* observer)
    : _observer(observer), _records(std::make_unique<Records>(observer)) {}

// Defined here because the unique pointer needs the complete type of the records to delete them.
Concatenator::~QORPolyBodyNaryObserverConcatenator() = default;

void Concatenator::Begins(QORPolyBodyNaryObserver::Operands operands) {
  // Recorded even without an observer, so that the cells of the operands can still be asked for.
  _records->SetOperands(operands);
  if (_observer) _observer->Begins(operands);
}

void Concatenator::Result(QORPolyBody* body, const QORMathTransformation* transformation) {
  // A null body has no cells to tell of, so the observer then hears only of the end.
  if (!_observer || !body) return;
  // The origins of the cells are told first, so the observer has them when the result arrives.
  _records->TellCells(*body);
  _observer->Result(body, transformation);
}

void Concatenator::Ends(HRESULT code) {
  if (_observer) _observer->Ends(code);
}

// These belong to the concatenator, so a step must not use them after it is gone.
QORPolyBodyNaryObserver* Concatenator::LocalObserver() { return &_records->nary; }
QORPolyBodyUnaryObserver* Concatenator::LocalUnaryObserver() { return &_records->unary; }
QORPolyBodyBinaryObserver* Concatenator::LocalBinaryObserver() { return &_records->binary; }

int Concatenator::GetTagOfLocalResult() const { return _records->GetTagOfLastResult(); }
void Concatenator::FlushLocalOperand(int tag) { _records->ForgetResult(tag); }

const QORPolyBodyOperandCells& Concatenator::GetOperandCells(const QORPolyCell* cell) const {
  // Lives on after the call, so the reference given for a null or unknown cell stays valid.
  static const QORPolyBodyOperandCells none;
  const QORPolyBodyOperandCells* const cells = _records->FindOperandCells(cell);
  return cells ? *cells : none;
}

void Concatenator::RemoveCell(const QORPolyCell* cell) {
  if (cell) _records->RemoveCell(*cell);
}
void Concatenator::AppendToCell(QORPolyCell* cell, Origins origins) {
  if (cell) _records->AppendToCell(*cell, origins);
}
void Concatenator::ReactToSplitEdge(const QORPolyEdge& first, const QORPolyEdge& second) {
  // A split outside a step is reported by no local observer. The records must learn of it here, or
  // the second edge would have no origins.
  _records->SplitEdge(first, second);
}
void Concatenator::ReactToCompactFace(const QORPolyFace& face, std::span<const int> formerVertices,
                                      std::span<const int> formerTriangles) {
  // Without this, points and triangles recorded under the former numbers would point to the wrong
  // places once the gaps in the mesh are closed.
  _records->RenumberFace(face, formerVertices, formerTriangles);
}
