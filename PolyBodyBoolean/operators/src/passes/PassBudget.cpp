#include "PassBudget.h"

#include <algorithm>

namespace PolyOverlay {

namespace {

/// All passes together may find this many times what the first search has found, or this least number. Some
/// merge what they find, and would go on for minutes without getting anywhere.
constexpr std::int64_t MostOfFirst = 5, LeastFoundFirst = 5000;
/// Two bodies that are cut with a tolerance may find so many for each point of the first pass, and that many
/// more in all.
constexpr std::int64_t MostPerPoint = 4, MostBeside = 40000;
/// A run that gives up early does so when a search finds this many times what the first one has found, and
/// that many more.
constexpr std::int64_t RelapseFactor = 2, RelapseMargin = 100;
/// A pass may make that many tips for each triangle that the first pass has changed, or for this least count.
constexpr unsigned TipsPerTriangle = 5, LeastChangedTriangles = 100;
/// A run that gives up early allows so many for each point that was found. Two are its own; the rest come
/// from cuts that cross.
constexpr std::int64_t TipsPerPoint = 4;
/// A search with so many contacts for each tip, or for each point, is beyond the limits for these.
constexpr std::size_t ContactsPerTip = 8, ContactsPerPoint = 3;

}  // namespace

PassBudget::PassBudget(bool isTolerantPair, bool givesUpEarly, std::int64_t nbPoints,
                       unsigned nbChangedTriangles)
    : _isTolerantPair(isTolerantPair),
      _givesUpEarly(givesUpEarly),
      _nbPoints(nbPoints),
      _mostTipsOfAnyPass(TipsPerTriangle * std::max(nbChangedTriangles, LeastChangedTriangles)),
      _mostTips(_mostTipsOfAnyPass),
      _mostContacts(ContactsPerTip * _mostTips) {}

std::size_t PassBudget::GetMostContacts() const {
  if (!_isTolerantPair) return _mostContacts;
  const std::int64_t mostPoints =
      _nbFoundFirst < 0 ? GetMostFoundFirst() : GetMostFoundInAll() - _nbFoundInAll;
  return std::min<std::size_t>(_mostContacts, ContactsPerPoint * mostPoints);
}

std::int64_t PassBudget::GetMostFoundFirst() const { return MostPerPoint * _nbPoints + LeastFoundFirst; }

std::int64_t PassBudget::GetMostFoundInAll() const {
  const std::int64_t most = MostOfFirst * std::max(_nbFoundFirst, LeastFoundFirst);
  return _isTolerantPair ? std::min(most, MostPerPoint * _nbPoints + MostBeside) : most;
}

const char* PassBudget::NoteSearch(std::int64_t nbFound) {
  if (_nbFoundFirst < 0) {
    _nbFoundFirst = nbFound;
    if (_isTolerantPair && nbFound > GetMostFoundFirst())
      return "the first search after a cut has found too much";
  }
  _nbFoundInAll += nbFound;
  if (_nbFoundInAll > GetMostFoundInAll()) return "all searches together have found too much";
  if (!_givesUpEarly) return nullptr;

  const std::int64_t relapse = RelapseFactor * _nbFoundFirst + RelapseMargin;
  if (nbFound > relapse) return "a search has found more than the first one";
  _mostContacts = std::min<std::size_t>(_mostContacts, ContactsPerPoint * relapse);
  _mostTips = static_cast<unsigned>(
      std::min<std::int64_t>(_mostTipsOfAnyPass, TipsPerPoint * nbFound + RelapseMargin));
  return nullptr;
}

}  // namespace PolyOverlay
