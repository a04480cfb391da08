// The dot product of signed bytes, where almost all time of a vector search goes. Each processor gets the widest
// instructions it has; all give the same integer.
#include "vector/dot_product.h"

#include "vector/int8_embedding.h"

#if defined(__x86_64__)
#include <immintrin.h>
#endif

namespace vembra::vector {

// Sums wrap around, as the vector instructions do.
static int32_t dot_product_portable(int8_t const* a, int8_t const* b, size_t count)
{
    uint32_t sum = 0;
    for (size_t i = 0; i < count; ++i)
        sum += uint32_t(int32_t(a[i]) * b[i]);
    return int32_t(sum);
}

#if defined(__x86_64__)

__attribute__((target("avx2"))) inline static int32_t sum_of_lanes(__m256i sum)
{
    __m128i half = _mm_add_epi32(_mm256_castsi256_si128(sum), _mm256_extracti128_si256(sum, 1));
    half = _mm_add_epi32(half, _mm_shuffle_epi32(half, 0b01'00'11'10));
    half = _mm_add_epi32(half, _mm_shuffle_epi32(half, 0b10'11'00'01));
    return _mm_cvtsi128_si32(half);
}

__attribute__((target("avx2"))) static int32_t dot_product_avx2(int8_t const* a, int8_t const* b, size_t count)
{
    __m256i sum = _mm256_setzero_si256();
    size_t i = 0;
    for (; i + 16 <= count; i += 16) {
        __m256i const wide_a = _mm256_cvtepi8_epi16(_mm_loadu_si128(reinterpret_cast<__m128i const*>(a + i)));
        __m256i const wide_b = _mm256_cvtepi8_epi16(_mm_loadu_si128(reinterpret_cast<__m128i const*>(b + i)));
        sum = _mm256_add_epi32(sum, _mm256_madd_epi16(wide_a, wide_b));
    }
    return int32_t(uint32_t(sum_of_lanes(sum)) + uint32_t(dot_product_portable(a + i, b + i, count - i)));
}

// The instruction multiplies unsigned by signed bytes, so a is raised by 128 and 128 times the sum of b taken off.
__attribute__((target("avx512f,avx512bw,avx512vnni"))) static int32_t dot_product_avx512(
    int8_t const* a, int8_t const* b, size_t count)
{
    __m512i const top_bits = _mm512_set1_epi8(char(0x80));
    __m512i raised = _mm512_setzero_si512();
    __m512i excess = _mm512_setzero_si512();
    for (size_t i = 0; i < count; i += 64) {
        __mmask64 const rest = count - i >= 64 ? ~__mmask64(0) : (__mmask64(1) << (count - i)) - 1;
        __m512i const bytes_a = _mm512_maskz_loadu_epi8(rest, a + i);
        __m512i const bytes_b = _mm512_maskz_loadu_epi8(rest, b + i);
        raised = _mm512_dpbusd_epi32(raised, _mm512_xor_si512(bytes_a, top_bits), bytes_b);
        excess = _mm512_dpbusd_epi32(excess, top_bits, bytes_b);
    }
    __m512i const sum = _mm512_sub_epi32(raised, excess);
    return sum_of_lanes(
        _mm256_add_epi32(_mm512_maskz_extracti64x4_epi64(0xff, sum, 0), _mm512_maskz_extracti64x4_epi64(0xff, sum, 1)));
}

#endif

std::span<DotProduct const> dot_products()
{
    static std::vector<DotProduct> const known = [] {
        std::vector<DotProduct> result;
#if defined(__x86_64__)
        if (__builtin_cpu_supports("avx512bw") && __builtin_cpu_supports("avx512vnni"))
            result.push_back(dot_product_avx512);
        if (__builtin_cpu_supports("avx2"))
            result.push_back(dot_product_avx2);
#endif
        result.push_back(dot_product_portable);
        return result;
    }();
    return known;
}

static DotProduct const BEST = dot_products().front();

int32_t dot_product_i8(int8_t const* a, int8_t const* b, size_t count)
{
    return BEST(a, b, count);
}

} // namespace vembra::vector
