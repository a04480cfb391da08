#include "storage/databases/connection.h"

#include "storage/storage.h"

#include <gtest/gtest.h>

using namespace vembra;
using namespace vembra::storage;

static std::unique_ptr<Connection> memory()
{
    return Connection::open(":memory:").value();
}

TEST(Connection, binds_and_reads_back_every_kind_of_value)
{
    auto db = memory();
    ASSERT_TRUE(db->execute("CREATE TABLE t (a, b, c, d, e)"));
    std::optional<std::string> const absent;
    ASSERT_TRUE(db->run("INSERT INTO t VALUES (?1, ?2, ?3, ?4, ?5)", 7, "", 0.5, Bytes {0, 1}, absent));
    ASSERT_TRUE(db->each("SELECT a, b, c, d, e FROM t", [](Row const& row) {
        EXPECT_EQ(row.get<int>(0), 7);
        EXPECT_FALSE(row.is_null(1));
        EXPECT_EQ(row.get<double>(2), 0.5);
        EXPECT_EQ(row.get<Bytes>(3), (Bytes {0, 1}));
        EXPECT_EQ(row.get<std::optional<std::string>>(4), std::nullopt);
    }));
    EXPECT_EQ(db->one<int>("SELECT a FROM t WHERE a = 8").error().code, ErrorCode::NoRow);
    EXPECT_EQ(db->one<int>("SELECT count(*) FROM t WHERE a IN (" + placeholders(1, 2) + ")",
                    std::vector<std::string> {"7", "x"})
                  .value(),
        0);
}

TEST(Connection, a_transaction_that_is_left_undoes_its_changes)
{
    auto db = memory();
    ASSERT_TRUE(db->execute("CREATE TABLE t (a)"));
    auto insert = [&](int value) { ASSERT_TRUE(db->run("INSERT INTO t VALUES (?1)", value)); };
    {
        Transaction outer = db->transaction().value();
        insert(1);
        {
            Transaction inner = db->transaction().value();
            insert(2);
        }
        ASSERT_TRUE(outer.commit());
    }
    {
        Transaction lost = db->transaction().value();
        insert(3);
    }
    EXPECT_FALSE(db->in_transaction());
    EXPECT_EQ(db->one<int>("SELECT sum(a) FROM t").value(), 1);
}
