#pragma once

#include "nyxfilesdk/objects/values/string_symbol.h"

#include <gtest/gtest.h>

/// Properties have names only while there is a table for them.
class SymbolTableTest : public testing::Test
{
protected:
    SymbolTableTest() { nyxsdk_cm_infra::KNyxStringSymbol::AllocateGlobalStringSymbolMap(); }
    ~SymbolTableTest() override { nyxsdk_cm_infra::KNyxStringSymbol::FreeGlobalStringSymbolMap(); }
};
