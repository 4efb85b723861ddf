#pragma once

#include <vector>

#include "QORPolyBodyOverlayIterativeBuilder.h"

/// The usual first pass: takes the operands one at a time, from the smallest, and cuts each along all those
/// that have not had their turn. So only the triangles of the smaller operands are ever walked.
class QORPolyBodyOverlayIterativeBuilder::FirstPassProcessor : public PassProcessor {
 public:
  using TriangleCondition = Poly::Overlay::ElementsConditions::TrianglePairCondition;
  using TipCondition = Poly::Overlay::ElementsConditions::TipPairCondition;

  /// With `findsSelfContacts` each operand is also cut along itself.
  explicit FirstPassProcessor(bool findsSelfContacts) : _findsSelfContacts(findsSelfContacts) {}

  /// Pairs for which a condition answers false are left out as well. It is asked from several threads at
  /// once.
  void SetContactCondition(const TriangleCondition& condition) { _triangleCondition = condition; }
  void SetContactCondition(const TipCondition& condition) { _tipCondition = condition; }

  /// The list is not used.
  HRESULT Run(PolyOverlay::ContactCondition condition, Poly::Overlay::ElementsList& elements) override;

  bool usesOperandSubset = false;
  /// With `usesOperandSubset`, the indices of the operands that get a turn.
  PolyOverlay::KeySet<int> operandSubset;
  /// Corners within the tolerance are joined as always, but triangles touch only where they do so but for
  /// rounding. Near copies, whose triangles are all within the tolerance of others, need this: cut along all
  /// these contacts, they would fold, and the cuts there would multiply.
  bool joinsOnlyCorners = false;
  /// Get a turn of their own, before all operands.
  PolyOverlay::KeySet<PolyOverlay::Triangle> extraTriangles;

 protected:
  /// Is called after each search for contacts. A failure ends the pass.
  virtual HRESULT ReactToContactDetection(QORPolyBodyOverlay&) { return S_OK; }

 private:
  using PassCondition = PolyOverlay::ContactCondition;

  bool AcceptsCells(const PassCondition& pass, unsigned a, unsigned b) const;
  bool Accepts(const PassCondition& pass, const PolyOverlay::Triangle& a,
               const PolyOverlay::Triangle& b) const;
  bool Accepts(const PassCondition& pass, const PolyOverlay::Tip& a, const PolyOverlay::Tip& b) const;

  HRESULT RunOnePass(const PassCondition& pass, std::span<const PolyOverlay::Triangle> triangles,
                     Poly::Overlay::ElementsList& allElements);
  HRESULT GetElementsInRange(const PassCondition& pass, std::span<const PolyOverlay::Triangle> triangles,
                             Poly::Overlay::ElementsList& elements);
  HRESULT DetectContacts(const PassCondition& pass, Poly::Overlay::ElementsList& elements);
  HRESULT ProcessContacts(const PassCondition& pass, Poly::Overlay::ElementsList& elements);
  HRESULT ReportStepProgress(double share) { return ReportProgress((_stepsDone + share) * 100 / _stepCount); }

  bool _findsSelfContacts;
  bool _migratesPermanentContacts = false;
  TriangleCondition _triangleCondition;  ///< empty: all pairs
  TipCondition _tipCondition;
  std::vector<bool> _isProcessed;  ///< by operand
  int _stepsDone = 0, _stepCount = 0;
};
