#pragma once

#include <vector>

#include "QORPolyBodyOverlayIterativeBuilder.h"

/// A first pass that finds the contacts of all operands in one search and cuts them in one run, which pays
/// when there are many. The conditions are asked from several threads at once.
class QORPolyBodyOverlayIterativeBuilder::OnePassProcessor : public PassProcessor {
 public:
  using TriangleCondition = Poly::Overlay::ElementsConditions::TrianglePairCondition;
  using TipCondition = Poly::Overlay::ElementsConditions::TipPairCondition;
  using OperandCondition = std::function<bool(int, int)>;

  /// By default all pairs pass.
  void SetContactCondition(const TriangleCondition& condition) { _triangleCondition = condition; }
  void SetContactCondition(const TipCondition& condition) { _tipCondition = condition; }
  /// Gets the indices of two operands. By default they must differ.
  void SetOperandCondition(const OperandCondition& condition) { _operandCondition = condition; }

  /// The list is not used.
  HRESULT Run(PolyOverlay::ContactCondition condition, Poly::Overlay::ElementsList& elements) override;

 protected:
  /// Is called after the search for contacts. A failure ends the pass.
  virtual HRESULT ReactToContactDetection(QORPolyBodyOverlay&) { return S_OK; }

 private:
  using PassCondition = PolyOverlay::ContactCondition;
  using Triangle = PolyOverlay::Triangle;

  int GetOperandIndex(unsigned cellId) const;
  int GetRank(const Triangle& triangle) const { return _ranks[GetOperandIndex(triangle.cellId)]; }
  bool Accepts(const Triangle& a, const Triangle& b) const;
  bool ComesFirst(const Triangle& a, const Triangle& b) const;
  bool IsRepresentative(const Triangle& triangle) const;

  HRESULT GetElementsInRange(const PassCondition& pass, const std::vector<int>& operands,
                             Poly::Overlay::ElementsList& elements);
  /// Merges tips that lie too close to each other, where the conditions accept both.
  HRESULT MergeTooClosedPoint(const PassCondition& pass, Poly::Overlay::ElementsList& elements);
  HRESULT AddContacts(const PassCondition& pass, Poly::Overlay::ElementsList& elements);
  HRESULT ProcessContacts(const PassCondition& pass, Poly::Overlay::ElementsList& elements);

  const QORPolyBodyOverlay* _overlay = nullptr;  ///< during a run
  bool _migratesPermanentContacts = false;
  TriangleCondition _triangleCondition;
  TipCondition _tipCondition;
  OperandCondition _operandCondition = std::not_equal_to<int>();
  std::vector<int> _ranks;  ///< by operand: its place when they are sorted by size
};
