#pragma once

#include <unordered_map>

#include "PolyMap.h"
#include "QORPolyBodyNaryObserverConcatenator.h"

namespace Poly::Bodies {

/// Where the cells, points and triangles that several steps have made come from, in terms of the operands
/// with which the first step began.
class FiliationRecords {
 public:
  using Operands = QORPolyBodyNaryObserver::Operands;
  using Origins = QORPolyBodyNaryObserver::Origins;
  using Points = QORPolyBodyNaryObserver::Points;

  explicit FiliationRecords(QORPolyBodyNaryObserver* listener) : _listener(listener) {}

  void SetOperands(Operands operands);
  bool WantsGeometry() const { return _listener && _listener->RequestGeometryEvents(); }

  // ---- what a step tells ----

  void BeginStep(Operands operands) { _operandsOfStep.assign(operands.begin(), operands.end()); }
  /// Of the cell that ends next: a vertex of its curve or mesh, or 0 for a body vertex, and a triangle.
  void AddPoints(int vertex, Points points);
  void AddTriangle(int triangle, QORPolyFace* origin, int originTriangle);
  void EndCell(const QORPolyCell* result, Origins origins);
  void EndCell(const QORPolyCell* result, QORPolyCell* first, QORPolyCell* second);
  /// `vertices` leads from the mesh of the origin to that of the result.
  void AddUnedited(const QORPolyCell* result, const QORPolyBodyOperandCell& origin,
                   const QORMapOfIntToInt& vertices = QORMapOfIntToInt());

  // ---- edits of a result in place ----

  void RemoveCell(const QORPolyCell& cell);
  void AppendToCell(const QORPolyCell& cell, Origins origins);
  void SplitEdge(const QORPolyEdge& first, const QORPolyEdge& second);
  void RenumberFace(const QORPolyFace& face, std::span<const int> formerVertices,
                    std::span<const int> formerTriangles);

  // ---- results of steps ----

  /// Null when the cell has none.
  const QORPolyBodyOperandCells* FindOperandCells(const QORPolyCell* cell) const;
  int GetTagOfLastResult() const { return _lastTag ? _lastTag : _highestTag + 1; }
  void ForgetResult(int tag);
  /// Tells the listener of all cells.
  void TellCells(const QORPolyBody& body) const;

 private:
  struct OperandTriangle {
    QORPolyFace* face = nullptr;  ///< null: no operand has it
    int triangle = 0;
  };
  /// An operand cell whose whole geometry a cell has.
  struct Unedited {
    QORPolyBodyOperandCell origin;
    QORMapOfIntToInt vertices;
  };
  struct Record {
    QORPolyBodyOperandCells cells;
    /// By vertex first and then by operand; an entry without a cell is a point that the operand does not
    /// have.
    std::vector<QORPolyCellPoint> points;
    std::vector<OperandTriangle> triangles;  ///< by triangle
    std::vector<Unedited> unedited;
  };
  /// What one step has made. Cells are known by their tags, and the body is held: addresses would come again.
  struct StepResult {
    zul::SharedPtr<QORPolyBody> body;
    int tag;
    std::unordered_map<unsigned, Record> cells;
  };

  const StepResult* FindResult(const QORPolyBody* body) const;
  const Record* Find(const QORPolyCell* cell) const;
  Record* Find(const QORPolyCell* cell) {
    return const_cast<Record*>(static_cast<const FiliationRecords*>(this)->Find(cell));
  }
  Record& FindOrAdd(const QORPolyCell& cell);
  int FindOperand(const QORPolyBody* body, int tag = 0) const;
  QORPolyBodyOperandCell Describe(QORPolyCell* cell) const;
  bool IsMade(const QORPolyCell& cell) const;
  QORPolyCellPoint TracePoint(const Record& origin, const QORPolyCellPoint& point, std::size_t operand) const;
  void ForgetUneditedAround(const QORPolyCell& cell);

  Points GetPoints(const Record& record, int vertex) const;
  void Tell(QORPolyVertex* vertex, const Record& record) const;
  void Tell(QORPolyEdge* edge, const Record& record) const;
  void Tell(QORPolyFace* face, const Record& record) const;
  void Tell(QORPolyVolume* volume, const Record& record) const;

  QORPolyBodyNaryObserver* const _listener;  ///< may be null
  std::vector<QORPolyBodyOperandInfo> _operands, _operandsOfStep;
  std::vector<StepResult> _results;
  Record _told;         ///< points and triangles of the cell that ends next
  int _highestTag = 2;  ///< a binary step that is told no tags uses 1 and 2
  int _lastTag = 0;     ///< of the result that was recorded last; 0: none
};

}  // namespace Poly::Bodies
