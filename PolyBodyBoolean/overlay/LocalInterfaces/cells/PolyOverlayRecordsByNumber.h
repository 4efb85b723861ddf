#pragma once

#include <array>
#include <memory>
#include <vector>

namespace PolyOverlay {

/// The records of a cell's vertices or triangles by their numbers. They are kept in small pages, which exist
/// only where there are records: neighbours in a mesh have near numbers, so a walk stays within a few pages,
/// and a face that is touched in one place costs little.
template <class Record>
class RecordsByNumber {
 public:
  /// Returns null when the number has no record.
  Record* Find(int number) const {
    const std::size_t page = static_cast<unsigned>(number) / PageSize;
    return page < _pages.size() && _pages[page] ? (*_pages[page])[number % PageSize] : nullptr;
  }

  /// Null takes the record out. The number must not be negative.
  void Set(int number, Record* record) {
    Record* const former = Find(number);
    if (record == former) return;
    const std::size_t page = number / PageSize;
    if (page >= _pages.size()) _pages.resize(page + 1);
    if (!_pages[page]) _pages[page] = std::make_unique<Page>();
    (*_pages[page])[number % PageSize] = record;
    _count += (record != nullptr) - (former != nullptr);
  }

  bool IsEmpty() const { return _count == 0; }

  /// Calls `visit(number, record)` in ascending order.
  template <class Visitor>
  void ForEach(const Visitor& visit) const {
    for (std::size_t page = 0; page < _pages.size(); ++page)
      for (int i = 0; _pages[page] && i < PageSize; ++i)
        if (Record* const record = (*_pages[page])[i]) visit(static_cast<int>(page) * PageSize + i, record);
  }

  std::vector<Record*> GetRecords() const {
    std::vector<Record*> records;
    ForEach([&](int, Record* record) { records.push_back(record); });
    return records;
  }

 private:
  static constexpr int PageSize = 16;
  using Page = std::array<Record*, PageSize>;

  std::vector<std::unique_ptr<Page>> _pages;
  int _count = 0;
};

}  // namespace PolyOverlay
