#pragma once

#include <gtest/gtest.h>

#include "QORProgressCallback.h"

namespace test {

/// Expects that progress never goes back, and keeps how far it has come.
struct RisingProgress final : QORProgressCallback {
  bool SetProgress(double done, double total) override {
    EXPECT_GE(done / total, share);
    share = done / total;
    return true;
  }
  double share = 0;
};

}  // namespace test
