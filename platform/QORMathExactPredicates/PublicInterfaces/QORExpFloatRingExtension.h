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
  /// The words of a number; up to eight lie in the object itself.
  class QOR_EXPORT Digits {
   public:
    Digits() = default;
    explicit Digits(std::size_t size) { Allocate(size); }
    Digits(const Digits& other) {
      Allocate(other._size);
      std::memcpy(data(), other.data(), _size * sizeof(std::uint64_t));
    }
    Digits(Digits&& other) noexcept { Take(other); }
    Digits& operator=(const Digits& other) { return *this = Digits(other); }
    Digits& operator=(Digits&& other) noexcept {
      if (this != &other) {
        Free();
        Take(other);
      }
      return *this;
    }
    ~Digits() { Free(); }

    std::size_t size() const { return _size; }
    const std::uint64_t* data() const { return _isOnHeap ? _heap : _inside; }
    std::uint64_t* data() { return _isOnHeap ? _heap : _inside; }
    std::uint64_t operator[](std::size_t i) const { return data()[i]; }
    void DropTop() { --_size; }

   private:
    static constexpr std::size_t Inside = 8;

    void Allocate(std::size_t size) {
      if (size > Inside) {
        _heap = new std::uint64_t[size];
        _isOnHeap = true;
      }
      _size = static_cast<std::uint32_t>(size);
    }
    void Free() {
      if (_isOnHeap) delete[] _heap;
    }
    void Take(Digits& other) {
      _size = std::exchange(other._size, 0u);
      _isOnHeap = std::exchange(other._isOnHeap, false);
      if (_isOnHeap)
        _heap = other._heap;
      else
        std::memcpy(_inside, other._inside, _size * sizeof(std::uint64_t));
    }

    std::uint32_t _size = 0;
    bool _isOnHeap = false;
    union {
      std::uint64_t _inside[Inside];
      std::uint64_t* _heap;
    };
  };

  Digits digits;                ///< no zero word at the top; none at all for 0
  std::int32_t sign = -2;       ///< -1, 0, +1; -2 only in the empty number
  std::int32_t exponent = 666;  ///< in bits; 666 in the empty number

  QORExpFloatRingExtension() = default;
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
