#pragma once

namespace PolyOverlay {

/// The word in which the options keep which cells go into a result beside those that the operation selects.
/// Dimensions without a bit answer false and are not written.
class KeepInResultFlags {
 public:
  explicit KeepInResultFlags(unsigned word = 0) : _word(word) {}
  unsigned GetWord() const { return _word; }

  bool DoKeepFull(int cellDimension, int contextDimension) const {
    return _word & FullBit(cellDimension, contextDimension);
  }
  bool DoKeepDividing(int dimension) const { return _word & Bit(Dividing, dimension); }
  bool DoKeepExternal(int dimension) const { return _word & Bit(External, dimension); }
  bool DoNotKeepElementFromDegeneration(int dimension) const { return _word & Bit(Degenerate, dimension); }

  void SetKeepFull(int cellDimension, int contextDimension, bool on) {
    Set(FullBit(cellDimension, contextDimension), on);
  }
  void SetKeepDividing(int dimension, bool on) { Set(Bit(Dividing, dimension), on); }
  void SetKeepExternal(int dimension, bool on) { Set(Bit(External, dimension), on); }
  void SetNotKeepElementFromDegeneration(int dimension, bool on) { Set(Bit(Degenerate, dimension), on); }

 private:
  // The bits of vertices, edges and faces; 0 where there is none.
  using Bits = unsigned[3];
  static constexpr Bits InVolume = {0x8, 0x2, 0x1};
  static constexpr Bits InFace = {0x10, 0x4, 0};
  static constexpr Bits Dividing = {0, 0x40, 0x20};
  static constexpr Bits External = {0x200, 0x100, 0x80};
  static constexpr Bits Degenerate = {0x1000, 0x800, 0x1000};

  static unsigned Bit(const Bits& bits, int dimension) {
    return dimension >= 0 && dimension < 3 ? bits[dimension] : 0;
  }
  static unsigned FullBit(int cell, int context) {
    return context == 3 ? Bit(InVolume, cell) : context == 2 ? Bit(InFace, cell) : 0;
  }
  void Set(unsigned bit, bool on) { _word = on ? _word | bit : _word & ~bit; }

  unsigned _word;
};

}  // namespace PolyOverlay
