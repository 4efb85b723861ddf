#include <gtest/gtest.h>

#include <vector>

#include "QORFatalErrorSimple.h"
#include "ZULTkCompatCtx.h"

namespace {

TEST(Errors, ShortMemoryBecomesACodeAndOtherExceptionsPass) {
  std::vector<double> list;
  for (const std::size_t size : {list.max_size() / 2, list.max_size() + 1})
    EXPECT_EQ(ZULTkCompatCtx::Run([&] {
                list.reserve(size);
                return S_OK;
              }),
              E_OUTOFMEMORY);
  EXPECT_EQ(ZULTkCompatCtx::Run([] { return S_FALSE; }), S_FALSE);
  EXPECT_THROW(ZULTkCompatCtx::Run([]() -> HRESULT { throw 5; }), int);
}

TEST(Errors, FatalOnesSayWhatAndWhere) {
  EXPECT_DEATH(QORFatalErrorSimple("rings are closed", "sweep"), "sweep: rings are closed");
}

}  // namespace
