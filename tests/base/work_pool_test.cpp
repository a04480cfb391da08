#include "base/lru_cache.h"
#include "base/secret_bytes.h"
#include "base/work_pool.h"

#include <gtest/gtest.h>
#include <stdexcept>

using namespace vembra;

TEST(WorkPool, grows_when_jobs_wait_for_jobs)
{
    WorkPool pool;
    std::function<int(int)> nested = [&](int depth) {
        return depth == 0 ? 0 : 1 + pool.run([&, depth] { return nested(depth - 1); }).get();
    };
    EXPECT_EQ(nested(40), 40);
}

TEST(WorkPool, hands_exceptions_to_whoever_waits)
{
    WorkPool pool;
    pool.post([] { throw std::runtime_error("posted"); });
    EXPECT_THROW(pool.run([]() -> int { throw std::runtime_error("asked for"); }).get(), std::runtime_error);
    EXPECT_EQ(pool.run([] { return 7; }).get(), 7);
}

TEST(LruCache, forgets_what_was_used_longest_ago)
{
    LruCache<std::string, int> cache(2);
    cache.put("a", 1);
    cache.put("b", 2);
    EXPECT_EQ(*cache.get("a"), 1);
    cache.put("c", 3);
    EXPECT_EQ(cache.get("b"), nullptr);
    EXPECT_EQ(cache.put("a", 4), 1);
    EXPECT_EQ(cache.size(), 2u);
    EXPECT_EQ(cache.put("d", 5), std::nullopt);
    EXPECT_EQ(cache.get("c"), nullptr);
}

TEST(SecretBytes, compares_by_content)
{
    SecretBytes const key = SecretBytes::random(32);
    EXPECT_TRUE(key == key.copy());
    EXPECT_FALSE(key == SecretBytes::random(32));
}
