// The reader behind veldris_solve gives the file's matrix or none.
#include <gmock/gmock.h>

#include <fstream>

#include "problem.hpp"

namespace {

using namespace harness;

Problem read(const std::string& kind, const std::string& data, int type) {
    std::ofstream("matrix.mtx") << "%%MatrixMarket matrix coordinate " << kind << "\n" << data;
    return read_matrix_market("matrix.mtx", type);
}

TEST(MatrixFile, IsRefusedWithItsLineIfItWouldBeMisread) {
    const struct {
        const char *kind, *data;
        int type, line;
    } cases[] = {
        {"real general", "1 1 1\n1 1 1.0D+05\n", 0, 3},
        {"complex general", "1 1 1\n1 1 2 1,5\n", 0, 3},
        {"real general", "2 2 1\n1 2.5\n", 0, 3},
        {"real general", "2 2 1\n1 1 1\n\n2 2 1\n", 0, 5},
        {"real symmetric", "2 2 3\n2 1 3\n1 1 1\n1 2 3\n", 0, 5},
        {"real general", "2 2 3\n1 1 1\n2 1 3\n1 2 4\n", 2, 4},
        {"real general", "2 2 2\n1 1 1\n2 1 3\n", -2, 4},
        {"real skew-symmetric", "2 2 1\n2 1 3\n", -2, 3},
        {"complex hermitian", "2 2 1\n2 1 3 1\n", 6, 3},
        {"complex symmetric", "2 2 1\n2 1 3 1\n", -4, 3},
    };
    for (const auto& c : cases)
        EXPECT_THAT([&] { read(c.kind, c.data, c.type); },
                    testing::ThrowsMessage<std::runtime_error>(testing::HasSubstr("line " + std::to_string(c.line))))
            << c.data;
}

TEST(MatrixFile, MayHoldASymmetricMatrixInAnyForm) {
    const Vector upper{1, 3, 0};
    EXPECT_EQ(read("real symmetric", "2 2 2\n1 1 1\n2 1 3", 0).a, upper);
    EXPECT_EQ(read("real symmetric", "2 2 2\r\n1 1 1 \r\n1\t2  3\r\n\r\n% the end\n", 0).a, upper);
    EXPECT_EQ(read("integer general", "2 2 4\n1 1 1\n2 1 1\n1 2 3\n2 1 2\n", -2).a, upper);
}

}  // namespace
