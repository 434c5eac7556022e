/*
 * Reads a Matrix Market coordinate file, plain or gzip-compressed, into a Problem. Banner, sizes
 * and entries are taken strictly in this order from one line reader, which also turns a failed
 * check into an exception with path and line number. The banner decides how an entry is parsed and
 * whether its mirror image is added. If the header does not promise the symmetry that the matrix
 * type needs, the values are checked for it before from_entries gets them.
 */
#include <zlib.h>

#include <algorithm>
#include <cstdio>
#include <memory>
#include <stdexcept>
#include <unordered_map>

#include "problem.hpp"

namespace harness {
namespace {

class Lines {
public:
    explicit Lines(const std::string& path) : path_(path), file_(gzopen(path.c_str(), "rb"), gzclose) {
        if (!file_) throw std::runtime_error("cannot open " + path);
    }

    // Unlike next_data, it also returns comment lines, as the banner itself starts with '%'. The
    // next read overwrites the string.
    const std::string& next() {
        demand(read(), "the file ends too early");
        return line_;
    }

    const char* next_data() {
        demand(read_data(), "the file ends too early");
        return line_.c_str();
    }

    void demand_end() { demand(!read_data(), "more entries than the sizes say"); }

    long number() const { return number_; }

    void demand(bool condition, const char* complaint) const { demand(condition, complaint, number_); }
    void demand(bool condition, const char* complaint, long line) const {
        if (!condition) throw std::runtime_error(path_ + ", line " + std::to_string(line) + ": " + complaint);
    }

private:
    bool read() {
        line_.clear();
        ++number_;
        // gzgets delivers at most 255 characters here, so a longer line is put together from
        // pieces. A last line without a line break counts too.
        for (char piece[256]; !line_.ends_with('\n') && gzgets(file_.get(), piece, sizeof piece);) line_ += piece;
        return !line_.empty();
    }

    bool read_data() {
        while (read())
            if (!line_.starts_with('%') && line_.find_first_not_of(" \t\r\n") != std::string::npos) return true;
        return false;
    }

    std::string path_, line_;
    std::unique_ptr<gzFile_s, int (*)(gzFile)> file_;
    long number_ = 0;
};

Entry read_entry(Lines& lines, int n, bool complex) {
    const char* text = lines.next_data();
    int i = 0, j = 0, length = 0;
    double real = 0, imaginary = 0;
    if (complex)
        std::sscanf(text, "%d%*[ \t]%d%*[ \t]%lf%*[ \t]%lf %n", &i, &j, &real, &imaginary, &length);
    else
        std::sscanf(text, "%d%*[ \t]%d%*[ \t]%lf %n", &i, &j, &real, &length);
    // length stays 0 unless every conversion succeeded, and the text must end there. The blanks
    // demanded between the fields keep "1 2.5" from being read as row 1, column 2, value 0.5.
    lines.demand(length > 0 && text[length] == '\0', "not an entry: a row, a column and a value such as 1.5e-3");
    lines.demand(std::min(i, j) >= 1 && std::max(i, j) <= n, "the entry lies outside the matrix");
    return {i - 1, j - 1, {real, imaginary}};
}

// The first entry that its mirror image does not match, or their number.
size_t first_asymmetry(const std::vector<Entry>& entries, bool hermitian) {
    const auto key = [](int row, int column) { return int64_t(row) << 32 | column; };
    std::unordered_map<int64_t, Complex> sums;
    // Duplicates are added up before comparing: 1 and 2 at one place match a single 3 at the
    // mirror place.
    for (const Entry& entry : entries) sums[key(entry.row, entry.column)] += entry.value;
    const auto differs = [&](const Entry& entry) {
        // A missing mirror entry reads as 0.
        const Complex mirror = sums[key(entry.column, entry.row)];
        return sums[key(entry.row, entry.column)] != (hermitian ? std::conj(mirror) : mirror);
    };
    return std::ranges::find_if(entries, differs) - entries.begin();
}

}  // namespace

Problem read_matrix_market(const std::string& path, int type) {
    Lines lines(path);
    std::string banner = lines.next();
    std::ranges::transform(banner, banner.begin(), [](unsigned char c) { return char(std::tolower(c)); });
    auto says = [&](const char* word) { return banner.find(word) != std::string::npos; };
    lines.demand(says("%%matrixmarket") && says(" coordinate"), "not a Matrix Market coordinate file");
    lines.demand(!says(" pattern"), "the file holds no values");
    // The leading blanks matter: "skew-symmetric" counts as skew, but not as symmetric.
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
    std::vector<long> line_of;  // by entry
    bool above = false, below = false;
    while (count-- > 0) {
        // Has to be a copy, since the push_back below may move the vector's elements.
        const auto [i, j, value] = entries.emplace_back(read_entry(lines, n, complex));
        line_of.push_back(lines.number());
        if (i == j || !(symmetric || hermitian || skew)) continue;
        (i < j ? above : below) = true;
        // Mirroring a file that holds both triangles would count each pair twice.
        lines.demand(!above || !below, "both triangles are stored, though the header says that one stands for both");
        // In a skew file, 5 at (2, 1) gives -5 at (1, 2).
        entries.push_back({j, i, hermitian ? std::conj(value) : skew ? -value : value});
        line_of.push_back(lines.number());
    }
    lines.demand_end();

    // For real values Hermitian and symmetric mean the same, so a "real symmetric" header is
    // enough for a Hermitian type.
    const bool promised = complex && kind.hermitian() ? hermitian : symmetric;
    if (kind.triangular() && !promised)
        if (const size_t k = first_asymmetry(entries, kind.hermitian()); k < entries.size())
            lines.demand(false, "the entry lacks the symmetry that the matrix type needs", line_of[k]);
    return from_entries(type, n, std::move(entries));
}

}  // namespace harness
