#pragma once

#include <cstddef>
#include <deque>
#include <vector>

#include "QORMathTransformation.h"
#include "QORPolyBodyOperandInfo.h"

namespace PolyOverlay {

/// The operands that a caller has added to an operator, in their order.
///
/// The bodies are counted and the transformations copied, so that the caller need keep neither. A list can be
/// moved but not copied, since its members point into it. Everybody who takes a span of operands takes it.
class HeldOperands {
 public:
  HeldOperands() = default;
  HeldOperands(HeldOperands&&) = default;
  HeldOperands& operator=(HeldOperands&&) = default;

  /// A null transformation stands for the identity. The body is not changed by any operator that holds it so.
  void Add(const QORPolyBody& body, const QORMathTransformation* transformation, int tag) {
    _bodies.emplace_back(const_cast<QORPolyBody*>(&body));
    const QORMathTransformation* const copy =
        transformation ? &_transformations.emplace_back(*transformation) : nullptr;
    _infos.push_back({_bodies.back().get(), copy, tag});
  }
  /// Takes the operand's position for its tag, counted from 0, and writes it to `tag` unless that is null.
  void Add(const QORPolyBody& body, const QORMathTransformation* transformation, int* tag) {
    const int position = static_cast<int>(size());
    Add(body, transformation, position);
    if (tag) *tag = position;
  }

  bool empty() const { return _infos.empty(); }
  std::size_t size() const { return _infos.size(); }
  auto begin() const { return _infos.cbegin(); }
  auto end() const { return _infos.cend(); }
  const QORPolyBodyOperandInfo& operator[](std::size_t i) const { return _infos[i]; }
  const QORPolyBodyOperandInfo& front() const { return _infos.front(); }
  const QORPolyBodyOperandInfo& back() const { return _infos.back(); }

 private:
  std::vector<zul::SharedPtr<QORPolyBody>> _bodies;
  std::deque<QORMathTransformation> _transformations;  ///< their addresses stay when others are added
  std::vector<QORPolyBodyOperandInfo> _infos;
};

}  // namespace PolyOverlay
