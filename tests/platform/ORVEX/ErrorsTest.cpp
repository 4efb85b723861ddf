#include <gtest/gtest.h>

#include <vector>

#include "QORFatalErrorSimple.h"
#include "ZULTkCompatCtx.h"

namespace {

TEST(Errors, ShortMemoryBecomesACodeAndOtherExceptionsPass) {
  std::vector<double> list;
  const auto reserveTooMuch = [&] {
    list.reserve(list.max_size() + 1);
    return S_OK;
  };
  EXPECT_EQ(ZULTkCompatCtx::Run(reserveTooMuch), E_OUTOFMEMORY);
  // Thrown by hand: under a sanitizer an allocation that fails ends the process.
  EXPECT_EQ(ZULTkCompatCtx::Run([]() -> HRESULT { throw std::bad_alloc(); }), E_OUTOFMEMORY);
  EXPECT_EQ(ZULTkCompatCtx::Run([] { return S_FALSE; }), S_FALSE);
  EXPECT_THROW(ZULTkCompatCtx::Run([]() -> HRESULT { throw 5; }), int);
}

TEST(Errors, FatalOnesSayWhatAndWhere) {
  EXPECT_DEATH(QORFatalErrorSimple("rings are closed", "sweep"), "sweep: rings are closed");
}

}  // namespace
