#pragma once

#include <memory>
#include <vector>

#include "QORPolyBodyBinaryObserver.h"
#include "QORPolyBodyUnaryObserver.h"

/// The operand cells from which one cell of a result comes.
using QORPolyBodyOperandCells = std::vector<QORPolyBodyOperandCell>;

/// Makes one filiation of those of several steps. Each step reports to a local observer. Where it names a
/// cell that an earlier step has made, that cell's own origins are recorded instead. `Result` then tells the
/// caller's observer where the cells of the last body come from, and if it requests them also their points
/// and triangles, as far as each step has told of them.
///
/// Without a caller's observer it just records, to be asked with `GetOperandCells`.
class QOR_EXPORT QORPolyBodyNaryObserverConcatenator {
 public:
  explicit QORPolyBodyNaryObserverConcatenator(QORPolyBodyNaryObserver* observer = nullptr);
  virtual ~QORPolyBodyNaryObserverConcatenator();
  QORPolyBodyNaryObserverConcatenator(const QORPolyBodyNaryObserverConcatenator&) = delete;
  QORPolyBodyNaryObserverConcatenator& operator=(const QORPolyBodyNaryObserverConcatenator&) = delete;

  // ---- the whole operation; these go on to the caller's observer ----

  void Begins(QORPolyBodyNaryObserver::Operands operands);
  /// First tells of all vertices, edges, faces and volumes of the body, each kind in its order.
  void Result(QORPolyBody* body, const QORMathTransformation* transformation);
  void Ends(HRESULT code);

  // ---- its steps; the observers live as long as this object ----

  QORPolyBodyNaryObserver* LocalObserver();
  QORPolyBodyUnaryObserver* LocalUnaryObserver();
  QORPolyBodyBinaryObserver* LocalBinaryObserver();
  /// The tag under which the body that the last step has made enters the next one. No operand has it.
  int GetTagOfLocalResult() const;
  /// Forgets the result with that tag, and lets go of its body. The tag of an operand changes nothing.
  void FlushLocalOperand(int tag);

  // ---- the records, for steps that edit a result in place ----

  /// Each origin once, in the order of recording; empty when the cell has none.
  const QORPolyBodyOperandCells& GetOperandCells(const QORPolyCell* cell) const;
  void RemoveCell(const QORPolyCell* cell);
  void AppendToCell(QORPolyCell* cell, QORPolyBodyNaryObserver::Origins origins);
  /// The second half of an edge, and the vertex between the halves, come from where the edge came from.
  void ReactToSplitEdge(const QORPolyEdge& first, const QORPolyEdge& second);
  /// The face has got new numbers; the lists are those of `Poly::CompactFace`.
  void ReactToCompactFace(const QORPolyFace& face, std::span<const int> formerVertices,
                          std::span<const int> formerTriangles);

 private:
  struct Records;

  QORPolyBodyNaryObserver* _observer;
  std::unique_ptr<Records> _records;
};
