#pragma once

#include <span>
#include <vector>

#include "PolyForEachRange.h"
#include "PolySortUnique.h"
#include "QORPolyBodyOverlay.h"

namespace PolyOverlay {

/// Runs `step(element, query)` on all elements, on several threads if the overlay allows it. The steps only
/// read the overlay, and note in the query what is to be done; one that throws ends the pass. Returns all
/// queries as one, in the order of the elements, joined by `Query::Append`.
template <class Query, class Element, class Step>
Query RunElementPass(const QORPolyBodyOverlay& overlay, std::span<Element* const> elements,
                     const Step& step) {
  constexpr std::size_t elementsPerTask = 100;
  std::vector<Query> queries((elements.size() + elementsPerTask - 1) / elementsPerTask);
  const auto run = [&](std::size_t begin, std::size_t end, unsigned) {
    for (std::size_t i = begin; i < end; ++i) step(elements[i], queries[begin / elementsPerTask]);
  };
  Poly::ForEachRange(elements.size(), elementsPerTask, run, overlay.GetThreadMode());

  Query merged;
  for (const Query& query : queries) merged.Append(query);
  return merged;
}

template <class Item>
void AppendAll(std::vector<Item>& items, const std::vector<Item>& more) {
  items.insert(items.end(), more.begin(), more.end());
}

using Poly::SortUnique;

}  // namespace PolyOverlay
