#include <zlib.h>

#include <algorithm>
#include <cstdio>
#include <memory>
#include <stdexcept>

#include "problem.hpp"

namespace harness {
namespace {

class Lines {
public:
    explicit Lines(const std::string& path) : path_(path), file_(gzopen(path.c_str(), "rb"), gzclose) {
        if (!file_) throw std::runtime_error("cannot open " + path);
    }

    const std::string& next() {
        line_.clear();
        ++number_;
        for (char piece[256]; !line_.ends_with('\n') && gzgets(file_.get(), piece, sizeof piece);) line_ += piece;
        demand(!line_.empty(), "the file ends too early");
        return line_;
    }

    const char* next_data() {
        while (next().starts_with('%') || line_.find_first_not_of(" \t\r\n") == std::string::npos) {
        }
        return line_.c_str();
    }

    void demand(bool condition, const char* complaint) const {
        if (!condition) throw std::runtime_error(path_ + ", line " + std::to_string(number_) + ": " + complaint);
    }

private:
    std::string path_, line_;
    std::unique_ptr<gzFile_s, int (*)(gzFile)> file_;
    long number_ = 0;
};

}  // namespace

Problem read_matrix_market(const std::string& path, int type) {
    Lines lines(path);
    std::string banner = lines.next();
    std::ranges::transform(banner, banner.begin(), [](unsigned char c) { return char(std::tolower(c)); });
    auto says = [&](const char* word) { return banner.find(word) != std::string::npos; };
    lines.demand(says("%%matrixmarket") && says(" coordinate"), "not a Matrix Market coordinate file");
    lines.demand(!says(" pattern"), "the file holds no values");
    const bool complex = says(" complex"), hermitian = says(" hermitian"), symmetric = says(" symmetric");
    const bool skew = says(" skew");
    if (type == 0) type = !symmetric && !hermitian ? (complex ? 13 : 11) : !complex ? -2 : hermitian ? -4 : 6;
    const Problem kind{type, 0, {}, {}, {}};
    lines.demand(std::ranges::count(all_types, type) == 1 && (kind.width() == 2 || !complex),
                 "the values do not fit the matrix type");

    int n, columns;
    long count;
    lines.demand(std::sscanf(lines.next_data(), "%d %d %ld", &n, &columns, &count) == 3, "the sizes are missing");
    lines.demand(n > 0 && n == columns, "the matrix is not square");
    std::vector<Entry> entries;
    while (count-- > 0) {
        int i, j;
        double real, imaginary = 0;
        const int read = std::sscanf(lines.next_data(), "%d %d %lf %lf", &i, &j, &real, &imaginary);
        lines.demand(read == (complex ? 4 : 3) && std::min(i, j) >= 1 && std::max(i, j) <= n, "not an entry");
        const Complex value(real, imaginary);
        entries.push_back({i - 1, j - 1, value});
        if (i != j && (symmetric || hermitian || skew))
            entries.push_back({j - 1, i - 1, hermitian ? std::conj(value) : skew ? -value : value});
    }
    return from_entries(type, n, std::move(entries));
}

}  // namespace harness
