#pragma once

#include <cstddef>
#include <cstdint>

namespace PolyOverlay {

/// Says when the passes after the first one are given up. Each cut rounds the points that it makes, and so
/// may bring new contacts. Where these breed, each pass costs many times the one before, and hardly any run
/// recovers from that.
class PassBudget {
 public:
  /// `isTolerantPair` tells that two bodies are cut with a tolerance: where their bars are shorter than that,
  /// they touch everywhere. `givesUpEarly` is for callers who have another way to go. The counts are those
  /// after the first pass.
  PassBudget(bool isTolerantPair, bool givesUpEarly, std::int64_t nbPoints, unsigned nbChangedTriangles);

  /// The next search may end at once when it has found more pairs that touch.
  std::size_t GetMostContacts() const;
  /// Takes the number of points that a search has found. Returns null, or why the run has to end now.
  const char* NoteSearch(std::int64_t nbFound);
  /// The cut after that search may make so many tips. Those that multiply cross each other, so that one pass
  /// could take minutes, and then fail.
  unsigned GetMostTips() const { return _mostTips; }

 private:
  std::int64_t GetMostFoundFirst() const;  ///< for two bodies and a tolerance
  std::int64_t GetMostFoundInAll() const;

  bool _isTolerantPair, _givesUpEarly;
  std::int64_t _nbPoints;
  std::int64_t _nbFoundFirst = -1;  ///< by the first search, or -1 before that
  std::int64_t _nbFoundInAll = 0;
  unsigned _mostTipsOfAnyPass;
  unsigned _mostTips;
  std::size_t _mostContacts;  ///< but for the limits of a tolerant pair
};

}  // namespace PolyOverlay
