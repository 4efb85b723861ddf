#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <utility>

#include "QORExport.h"

/// Answer of an exact comparison.
enum QORExpSign_t { QORExpNegative = -1, QORExpZero = 0, QORExpPositive = 1 };

/// An exact number made from doubles by +, - and *, without any limit of size: the sign times the whole
/// number in `digits` (lowest word first) times 2 to the power `exponent`.
class QOR_EXPORT QORExpFloatRingExtension {
 public:
  /// The words of a number. Up to eight lie in the object itself, with zeros above them.
  class QOR_EXPORT Digits {
   public:
    static constexpr std::size_t Inside = 8;

    Digits() = default;
    explicit Digits(std::size_t size) : _size(static_cast<std::uint32_t>(size)) {
      if (size > Inside) _heap = new std::uint64_t[size]();
    }
    Digits(const Digits& other) : _size(other._size) {
      std::memcpy(_inside, other._inside, sizeof(_inside));
      if (other._heap) {
        _heap = new std::uint64_t[_size];
        std::memcpy(_heap, other._heap, _size * sizeof(std::uint64_t));
      }
    }
    Digits(Digits&& other) noexcept
        : _size(std::exchange(other._size, 0u)), _heap(std::exchange(other._heap, nullptr)) {
      std::memcpy(_inside, other._inside, sizeof(_inside));
    }
    Digits& operator=(Digits other) noexcept {
      std::memcpy(_inside, other._inside, sizeof(_inside));
      _size = other._size;
      std::swap(_heap, other._heap);
      return *this;
    }
    ~Digits() { delete[] _heap; }

    std::size_t size() const { return _size; }
    bool IsInside() const { return !_heap; }
    const std::uint64_t* data() const { return _heap ? _heap : _inside; }
    std::uint64_t* data() { return _heap ? _heap : _inside; }
    std::uint64_t operator[](std::size_t i) const { return data()[i]; }
    /// Forgets the words from `size` on, which are zero.
    void Shrink(std::size_t size) { _size = static_cast<std::uint32_t>(size); }

   private:
    std::uint64_t _inside[Inside] = {};
    std::uint32_t _size = 0;
    std::uint64_t* _heap = nullptr;
  };

  Digits digits;                ///< no zero word at the top; none at all for 0
  std::int32_t sign = -2;       ///< -1, 0, +1; -2 only in the empty number
  std::int32_t exponent = 666;  ///< in bits; 666 in the empty number

  QORExpFloatRingExtension() = default;
  /// For those who fill the words themselves: they hold zeros.
  QORExpFloatRingExtension(std::size_t nbWords, std::int32_t sign_, std::int32_t exponent_)
      : digits(nbWords), sign(sign_), exponent(exponent_) {}
  /// Exactly this finite value.
  QORExpFloatRingExtension(double value);

  QORExpSign_t compare(const QORExpFloatRingExtension& other) const;
  /// The nearest double, ties to even; infinite beyond the range of doubles.
  double Estimate() const;
  /// The double nearest to numerator / denominator, also when both are far outside the range of doubles.
  static double Quotient(const QORExpFloatRingExtension& numerator,
                         const QORExpFloatRingExtension& denominator);

  QORExpFloatRingExtension operator-() const;
  QORExpFloatRingExtension& operator*=(const QORExpFloatRingExtension& other);

  friend QOR_EXPORT QORExpFloatRingExtension operator+(const QORExpFloatRingExtension&,
                                                       const QORExpFloatRingExtension&);
  friend QOR_EXPORT QORExpFloatRingExtension operator-(const QORExpFloatRingExtension&,
                                                       const QORExpFloatRingExtension&);
  friend QOR_EXPORT QORExpFloatRingExtension operator*(const QORExpFloatRingExtension&,
                                                       const QORExpFloatRingExtension&);
};
