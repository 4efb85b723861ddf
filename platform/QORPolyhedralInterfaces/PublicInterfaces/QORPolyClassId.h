#pragma once

#include <compare>
#include <cstdint>
#include <string_view>

/// 128-bit identifier of a class of layers, by which a mesh finds the layer again.
struct QORPolyClassId {
  std::uint64_t high = 0, low = 0;

  constexpr QORPolyClassId() = default;
  /// From the usual text form, "98E79DAE-8D38-11EE-B9D1-0242AC120002"; anything but hexadecimal digits is
  /// skipped.
  constexpr explicit QORPolyClassId(std::string_view text) {
    for (const char c : text) {
      const int digit = c >= '0' && c <= '9'   ? c - '0'
                        : c >= 'A' && c <= 'F' ? c - 'A' + 10
                        : c >= 'a' && c <= 'f' ? c - 'a' + 10
                                               : -1;
      if (digit < 0) continue;
      high = high << 4 | low >> 60;
      low = low << 4 | static_cast<std::uint64_t>(digit);
    }
  }
  constexpr auto operator<=>(const QORPolyClassId&) const = default;
};
