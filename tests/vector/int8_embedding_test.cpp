#include "vector/int8_embedding.h"

#include "vector/dot_product.h"

#include <gtest/gtest.h>
#include <limits>
#include <random>

using namespace vembra;
using namespace vembra::vector;

static std::vector<int8_t> quantized(std::vector<float> const& input)
{
    return quantize_int8(input).value().values;
}

TEST(Int8Embedding, quantises_the_unit_vector)
{
    Int8Embedding const embedding = quantize_int8(std::vector<float> {3, 4}).value();
    EXPECT_EQ(embedding.values, (std::vector<int8_t> {95, 127}));
    EXPECT_EQ(embedding.scale, 0.8f / 127);
    EXPECT_NEAR(dequantize_int8(embedding)[0], 0.6, 0.004);

    EXPECT_EQ(quantized({-1}), (std::vector<int8_t> {-127}));
    EXPECT_EQ(quantized({0, 0, 0}), (std::vector<int8_t> {0, 0, 0}));
    EXPECT_EQ(quantized({254, 1, -1}), (std::vector<int8_t> {127, 1, -1})); // halves go away from zero
    EXPECT_EQ(quantize_int8({}).error().message, "Cannot quantize an empty embedding slice");
}

TEST(Int8Embedding, a_broken_model_output_gives_zeros_not_noise)
{
    float const infinity = std::numeric_limits<float>::infinity();
    EXPECT_EQ(quantized({1, infinity}), (std::vector<int8_t> {0, 0}));
    EXPECT_EQ(quantized({1, std::numeric_limits<float>::quiet_NaN()}), (std::vector<int8_t> {127, 0}));
}

TEST(Int8Embedding, cosine_compares_the_common_length)
{
    std::vector<int8_t> const a = {1, 2};
    EXPECT_FLOAT_EQ(cosine_similarity_i8(a, std::vector<int8_t> {1, 2, 100}), 1);
    EXPECT_FLOAT_EQ(cosine_similarity_i8(a, std::vector<int8_t> {-1, -2}), -1);
    EXPECT_EQ(cosine_similarity_i8(a, std::vector<int8_t> {0, 0}), 0);
    EXPECT_EQ(cosine_similarity_i8({}, {}), 0);
}

TEST(Int8Embedding, the_digest_of_an_embedded_text_is_not_that_of_the_plain_text)
{
    EXPECT_EQ(embedded_text_digest("").substr(0, 8), "efc6ff27");
    EXPECT_NE(embedded_text_digest("A"), embedded_text_digest("a"));
}

TEST(Int8Embedding, every_processor_path_gives_the_same_integer)
{
    std::mt19937 random(1);
    for (size_t length : {0, 1, 15, 16, 63, 64, 65, 127, 384, 768, 1000}) {
        std::vector<int8_t> a(length, -128), b(length, -128);
        for (int round = 0; round < 3; ++round) {
            int32_t expected = 0;
            for (size_t i = 0; i < length; ++i)
                expected += int32_t(a[i]) * b[i];
            for (DotProduct dot_product : dot_products())
                EXPECT_EQ(dot_product(a.data(), b.data(), length), expected) << length;
            for (size_t i = 0; i < length; ++i) {
                a[i] = int8_t(random());
                b[i] = int8_t(random());
            }
        }
    }
}
