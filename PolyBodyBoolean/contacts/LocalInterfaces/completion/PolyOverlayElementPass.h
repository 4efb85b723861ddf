#pragma once

#include <algorithm>
#include <span>
#include <vector>

#include "PolyForEachRange.h"
#include "QORPolyBodyOverlay.h"

namespace PolyOverlay {

/// Runs `step(element, query)` on all elements, on several threads if the overlay allows it. The steps only
/// read the overlay and note in the query what is to be done. Returns the first failure in the order of the
/// elements; otherwise `merged` gets all queries, in that order too, through `Query::Append`.
template <class Element, class Query, class Step>
HRESULT RunElementPass(const QORPolyBodyOverlay& overlay, std::span<Element* const> elements,
                       const Step& step, Query& merged) {
  constexpr std::size_t elementsPerTask = 100;
  struct Task {
    Query query;
    HRESULT result = S_OK;
  };
  std::vector<Task> tasks((elements.size() + elementsPerTask - 1) / elementsPerTask);
  const auto run = [&](std::size_t begin, std::size_t end, unsigned) {
    Task& task = tasks[begin / elementsPerTask];
    for (std::size_t i = begin; i < end && SUCCEEDED(task.result); ++i)
      task.result = step(elements[i], task.query);
  };
  Poly::ForEachRange(elements.size(), elementsPerTask, run, overlay.GetThreadMode());

  for (const Task& task : tasks) {
    if (FAILED(task.result)) return task.result;
    merged.Append(task.query);
  }
  return S_OK;
}

template <class Item>
void AppendAll(std::vector<Item>& items, const std::vector<Item>& more) {
  items.insert(items.end(), more.begin(), more.end());
}

template <class Item, class Less = std::less<>>
void SortUnique(std::vector<Item>& items, Less less = {}) {
  std::sort(items.begin(), items.end(), less);
  items.erase(std::unique(items.begin(), items.end()), items.end());
}

}  // namespace PolyOverlay
