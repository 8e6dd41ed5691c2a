#include "chat-transfer/scrypt.h"

#include <openssl/evp.h>
#include <sys/mman.h>

#include <array>
#include <bit>
#include <cstdint>
#include <cstring>
#include <new>
#include <semaphore>

namespace korvel_chat_transfer {

namespace {

// Four numbers with which the processor can calculate in a single instruction.
using Words = std::uint32_t __attribute__((vector_size(16)));

struct Block {
    Words words[4];
};
constexpr int block_count = 16;  // 2 r, where r = 8
struct State {
    Block blocks[block_count];
};

template <int bits>
Words rotate(Words words) {
    return (words << bits) | (words >> (32 - bits));
}
template <int count>
Words rotate_lanes(Words words) {
    return __builtin_shufflevector(words, words, count, (count + 1) % 4, (count + 2) % 4,
                                   (count + 3) % 4);
}

// Applies Salsa20/8 to a block, which is a square of 16 numbers. Each `Words` holds one diagonal of
// the square, so that each step can handle four numbers at once.
void mix(Block& block) {
    auto [a, b, c, d] = block.words;
    for (int round = 0; round < 4; ++round) {
        b ^= rotate<7>(a + d);
        c ^= rotate<9>(b + a);
        d ^= rotate<13>(c + b);
        a ^= rotate<18>(d + c);
        b = rotate_lanes<3>(b);
        c = rotate_lanes<2>(c);
        d = rotate_lanes<1>(d);
        d ^= rotate<7>(a + b);
        c ^= rotate<9>(d + a);
        b ^= rotate<13>(c + d);
        a ^= rotate<18>(b + c);
        b = rotate_lanes<1>(b);
        c = rotate_lanes<2>(c);
        d = rotate_lanes<3>(d);
    }
    block.words[0] += a;
    block.words[1] += b;
    block.words[2] += c;
    block.words[3] += d;
}

void xor_into(Block& block, const Block& other) {
    for (int i = 0; i < 4; ++i) block.words[i] ^= other.words[i];
}

// Mixes the blocks of `state` into `result`. If `other` is given, first combines both states.
void mix(const State& state, const State* other, State& result) {
    Block block{};
    const auto take = [&](int i) {
        xor_into(block, state.blocks[i]);
        if (other) xor_into(block, other->blocks[i]);
    };
    take(block_count - 1);
    for (int i = 0; i < block_count; ++i) {
        take(i);
        mix(block);
        result.blocks[i / 2 + i % 2 * (block_count / 2)] = block;
    }
}

// Limits how many threads derive a key at the same time, because each of them needs much memory. A
// phone may send many packages at once, and each is opened as soon as it arrives.
class MemorySlot {
 public:
    MemorySlot() { free_slots.acquire(); }
    MemorySlot(const MemorySlot&) = delete;
    ~MemorySlot() { free_slots.release(); }

 private:
    static inline std::counting_semaphore free_slots{4};
};

class Memory {
 public:
    explicit Memory(std::size_t count) : size_(count * sizeof(State) + huge_page) {
        start_ = mmap(nullptr, size_, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
        if (start_ == MAP_FAILED) throw std::bad_alloc();
        const auto aligned = (reinterpret_cast<std::uintptr_t>(start_) + huge_page - 1) &
                             ~(std::uintptr_t{huge_page} - 1);
        states = reinterpret_cast<State*>(aligned);
        madvise(states, size_ - huge_page, MADV_HUGEPAGE);
    }
    Memory(const Memory&) = delete;
    ~Memory() { munmap(start_, size_); }

    State* states;

 private:
    static constexpr std::size_t huge_page = 2 << 20;

    std::size_t size_;
    void* start_;
};

void fill_and_mix(State& state, std::uint32_t cost) {
    const MemorySlot slot;
    const Memory memory(cost);
    auto* const states = memory.states;
    const auto chosen = [&](const State& by) {
        return &states[by.blocks[block_count - 1].words[0][0] & (cost - 1)];
    };

    states[0] = state;
    for (std::uint32_t i = 1; i < cost; ++i) mix(states[i - 1], nullptr, states[i]);
    mix(states[cost - 1], nullptr, state);
    State next;
    for (std::uint32_t i = 0; i < cost; i += 2) {
        mix(state, chosen(state), next);
        mix(next, chosen(next), state);
    }
}

std::string derive(std::string_view password, std::string_view salt, std::size_t size) {
    std::string key(size, '\0');
    if (PKCS5_PBKDF2_HMAC(password.data(), static_cast<int>(password.size()),
                          reinterpret_cast<const unsigned char*>(salt.data()),
                          static_cast<int>(salt.size()), 1, EVP_sha256(), static_cast<int>(size),
                          reinterpret_cast<unsigned char*>(key.data())) != 1) {
        throw std::bad_alloc();
    }
    return key;
}

}  // namespace

std::string scrypt(std::string_view password, std::string_view salt, int log2_cost) {
    using Numbers = std::array<std::uint32_t, sizeof(State) / 4>;
    const auto diagonal = [](std::size_t i) { return i / 16 * 16 + i * 5 % 16; };

    auto bytes = derive(password, salt, sizeof(State));
    Numbers numbers, by_diagonals;
    std::memcpy(&numbers, bytes.data(), sizeof numbers);
    for (std::size_t i = 0; i < numbers.size(); ++i) by_diagonals[i] = numbers[diagonal(i)];
    auto state = std::bit_cast<State>(by_diagonals);

    fill_and_mix(state, std::uint32_t{1} << log2_cost);

    by_diagonals = std::bit_cast<Numbers>(state);
    for (std::size_t i = 0; i < numbers.size(); ++i) numbers[diagonal(i)] = by_diagonals[i];
    std::memcpy(bytes.data(), &numbers, sizeof numbers);
    return derive(password, bytes, 32);
}

}  // namespace korvel_chat_transfer
