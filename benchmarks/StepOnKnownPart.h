#pragma once

#include <benchmark/benchmark.h>

#include <chrono>

/// Times a step on a part that has seen it before. The counter `first_ms` tells what the first one took,
/// which also made the trees and neighbourhoods that the part keeps.
template <class Step>
void RepeatOnKnownPart(benchmark::State& state, const Step& step) {
  const auto start = std::chrono::steady_clock::now();
  step();
  const std::chrono::duration<double, std::milli> first = std::chrono::steady_clock::now() - start;
  for (auto _ : state) step();
  state.counters["first_ms"] = first.count();
}
