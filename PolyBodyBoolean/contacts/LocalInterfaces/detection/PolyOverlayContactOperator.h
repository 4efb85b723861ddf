#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <vector>

#include "PolyOverlayKeySet.h"
#include "QORPolyOverlayContactDetector.h"

class QORBVHNodeConst;
class QORPolyOverlayTriangleKDTree;

namespace PolyOverlay {
class TriangleSieve;
}

namespace Poly::Overlay {

/// Finds all triangles of an overlay that touch given elements (PolyOverlay::Tip, Bar or Triangle), and hands
/// the contacts to the overlay.
///
/// The search runs on several threads. Then, on the calling thread, the flat elements and after them the
/// contacts go to the callbacks, both in the order of their keys: nothing depends on the number of threads.
template <class Element, class Other>
class ContactOperator {
 public:
  using Filter = std::function<bool(const Element&, const Other&)>;
  using ContactCallback = std::function<HRESULT(PolyOverlay::ContactRecord&)>;
  using DegenerateCallback = std::function<HRESULT(QORPolyBodyOverlay&, const Element&)>;
  /// Sets up the detector of each thread before the search.
  using Condition = std::function<HRESULT(QORPolyOverlayContactDetector&)>;

  explicit ContactOperator(QORPolyBodyOverlay& overlay);
  ContactOperator(const ContactOperator&) = delete;
  ContactOperator& operator=(const ContactOperator&) = delete;

  /// Only pairs for which it answers true are tested. It is asked from several threads at once.
  void SetFilter(Filter filter) { _filter = std::move(filter); }
  /// Says that the filter refuses all pairs within one operand, which then need not be looked for.
  void SkipOwnOperand(bool on) { _skipsOwnOperand = on; }
  /// By default contacts are registered, and so is what a flat triangle implies.
  void SetContactCallback(ContactCallback callback) { _onContact = std::move(callback); }
  void SetDegenerateCallback(DegenerateCallback callback) { _onDegenerate = std::move(callback); }

  bool PermanentMode = false;  ///< see RegisterContact
  /// A search that finds more pairs that touch in new places fails, and adds none of them.
  std::size_t MaxNbContacts = SIZE_MAX;

  /// Tests the triangles whose boxes come within `tolerance`. Returns the first failure, else the code of the
  /// last callback, S_FALSE without one. With `clearAfter` the set is emptied, whatever the result.
  HRESULT GetContacts(PolyOverlay::KeySet<Element>& elements, const QORPolyOverlayTriangleKDTree& tree,
                      const Condition& condition, double tolerance, bool clearAfter);
  HRESULT GetContacts(std::span<const Element> elements, const QORPolyOverlayTriangleKDTree& tree,
                      const Condition& condition, double tolerance);

  /// For triangles only. Fills `contacts` with the exact contacts between the triangles below two nodes of
  /// trees over overlay faces, which may be one node, sorted. Neither the callbacks nor the overlay hear of
  /// them. `operandFilter` is asked, from several threads, for the indices of two operands. Nothing is added
  /// to `triangles`, which is only sorted, and so `triangleFilter` is never asked.
  HRESULT GetNonTolerantContactInfo(const QORBVHNodeConst& first, const QORBVHNodeConst& second,
                                    const std::function<bool(int, int)>& operandFilter,
                                    const std::function<bool(const PolyOverlay::Triangle&)>& triangleFilter,
                                    bool dropMultiPoint, std::vector<NonTolerantContactInfo>& contacts,
                                    std::vector<PolyOverlay::Triangle>& triangles) const;

 private:
  struct ThreadState;

  void Search(std::span<const Element> elements, const QORPolyOverlayTriangleKDTree& tree, double tolerance,
              std::vector<ThreadState>& states) const;
  void ProcessElement(const Element& element, const QORPolyOverlayTriangleKDTree& tree, double tolerance,
                      ThreadState& state) const;
  void ProcessSieved(const PolyOverlay::TriangleSieve& sieve, std::size_t number, ThreadState& state) const;
  HRESULT HandOut(std::vector<ThreadState>& states);

  QORPolyBodyOverlay& _overlay;
  Filter _filter;
  ContactCallback _onContact;  ///< empty: contacts are registered
  DegenerateCallback _onDegenerate;
  bool _skipsOwnOperand = false;
};

using TipContactOperator = ContactOperator<PolyOverlay::Tip, PolyOverlay::Triangle>;
using BarContactOperator = ContactOperator<PolyOverlay::Bar, PolyOverlay::Triangle>;
using TriangleContactOperator = ContactOperator<PolyOverlay::Triangle, PolyOverlay::Triangle>;

template <>
HRESULT TriangleContactOperator::GetNonTolerantContactInfo(
    const QORBVHNodeConst&, const QORBVHNodeConst&, const std::function<bool(int, int)>&,
    const std::function<bool(const PolyOverlay::Triangle&)>&, bool, std::vector<NonTolerantContactInfo>&,
    std::vector<PolyOverlay::Triangle>&) const;

}  // namespace Poly::Overlay
