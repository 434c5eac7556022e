/*
 * Writes the columns of a stretch as lines of text of one fixed length and reads them back. The
 * fixed length turns a line's number into its byte offset, so threads can work on separate pieces
 * of a file at once. FileLayout assigns lines to columns from the analysis alone and cuts them
 * into pieces; its transfer() gives each piece a LineWriter or LineReader and passes that to the
 * column callbacks of StretchFiles. StretchReader keeps one stretch in memory and reads again when
 * another is wanted.
 */
#include "factor/stretch_files.hpp"

#include <bit>
#include <charconv>
#include <cstdio>
#include <cstring>

#include "analysis/shape.hpp"
#include "common/threads.hpp"

namespace veldris {
namespace {

// ---- Numbers. Unlike printf and strtod, <charconv> ignores the host's locale, and it is several times faster.

constexpr int field = 24, decimals = 16;
constexpr char zero[field + 1] = "  0.0000000000000000e+00";  // a good part of all values

// Sets the number flush right in its field. 1.5 takes 22 characters and gets two blanks ahead; the
// longest, such as -1.2345678901234567e-100, takes all 24. The 17 significant digits bring back
// the same double.
void print_number(double number, char* text) {
    std::memcpy(text, zero, field);
    // Compares the bits, because -0.0 equals 0 but has to keep its sign.
    if (std::bit_cast<uint64_t>(number) == 0) return;
    char digits[2 * field];
    std::memset(digits, ' ', field);
    const char* end =
        std::to_chars(digits + field, std::end(digits), number, std::chars_format::scientific, decimals).ptr;
    std::memcpy(text, end - field, field);
}

// False unless a finite number fills the field.
bool parse_number(const char* text, double& number) {
    number = 0;
    if (std::memcmp(text, zero, field) == 0) return true;
    // from_chars() accepts no leading blanks. More than two cannot stand before a finite number,
    // so a field with more fails to parse, as does one with anything after the number.
    const int blanks = (text[0] == ' ') + (text[0] == ' ' && text[1] == ' ');
    const auto [end, error] = std::from_chars(text + blanks, text + field, number);
    return error == std::errc() && end == text + field && is_finite(number);
}

// ---- Lines

constexpr size_t text_bytes = 1 << 18;  // that a thread hands to the system at once; they stay in its cache

// A real line takes 25 bytes with its newline. A complex one takes 50, or 51 for the boundary:
// there the blank after the second number stays, while otherwise the newline overwrites it.
template <class V>
constexpr int line_length(Rows rows) {
    return is_complex<V> ? 2 * (field + 1) + (rows == Rows::boundary) : field + 1;
}

// The lines [first, end) of a file, and the memory through which they pass.
struct Lines {
    const ScratchFile& file;
    int length;
    int64_t first, end;
    char* text;

    // The memory for as many of the next lines as it takes.
    std::span<char> batch() const { return {text, std::min<size_t>(end - first, text_bytes / length) * length}; }
};

// Nothing is flushed at the end, so exactly as many values must be put as there are lines. A batch
// is never longer than the lines left, and thus the last value fills it: 10500 real lines go out
// as 10485, the most that fit the memory, and then 15.
class LineWriter {
public:
    explicit LineWriter(const Lines& lines) : lines_(lines), batch_(lines.batch()) {}

    // The last line of a batch sends it to the file.
    template <class V>
    void put(V value) {
        char* line = &batch_[filled_];
        print_number(std::real(value), line);
        if constexpr (is_complex<V>) {
            line[field] = line[2 * field + 1] = ' ';
            print_number(value.imag(), line + field + 1);
        }
        line[lines_.length - 1] = '\n';
        filled_ += lines_.length;
        if (filled_ < batch_.size()) return;
        lines_.file.write(batch_, lines_.first * lines_.length);
        lines_.first += std::exchange(filled_, 0) / lines_.length;
        batch_ = lines_.batch();
    }

private:
    Lines lines_;
    std::span<char> batch_;
    size_t filled_ = 0;
};

// Reads a batch when the one before is used up. No more values may be asked for than there are
// lines, as past the end the batch is empty.
class LineReader {
public:
    explicit LineReader(const Lines& lines) : lines_(lines) {}

    template <class V>
    V next() {
        if (unread_.empty()) {
            unread_ = lines_.batch();
            lines_.file.read(unread_, lines_.first * lines_.length);
            lines_.first += unread_.size() / lines_.length;
        }
        const char* line = unread_.data();
        unread_ = unread_.subspan(lines_.length);
        double real, imaginary = 0;
        const bool parsed = parse_number(line, real) && (!is_complex<V> || parse_number(line + field + 1, imaginary));
        // The newline must stand in its place, or the lines have shifted.
        if (!parsed || line[lines_.length - 1] != '\n') lines_.file.fail_as_altered();
        if constexpr (is_complex<V>)
            return {real, imaginary};
        else
            return real;
    }

private:
    Lines lines_;
    std::span<char> unread_;
};

// ---- The columns of a stretch

constexpr int64_t lines_of_piece = 1 << 14;  // at least

// Which line of a file holds which value.
class FileLayout {
public:
    // Walks over the columns once to count their lines. A new piece begins at the first column
    // that starts a cache line after at least 16384 lines; the entry for the end lets piece k run
    // from starts_[k] to starts_[k + 1].
    FileLayout(const Analysis& analysis, const Stretch& stretch, Rows rows)
        : analysis_(analysis), rows_(rows), boundary_(first_position(stretch.end)) {
        const int first = first_position(stretch.begin);
        starts_.push_back({first, 0});
        int64_t lines = 0;
        each_column(first, boundary_, [&](const Supernode& node, int j, int top) {
            const bool begins_cache_line = j % shape::vector_length == 0;  // two threads should not fill one
            if (begins_cache_line && lines - starts_.back().line >= lines_of_piece)
                starts_.push_back({node.first + j, lines});
            lines += node.rows - top;
        });
        starts_.push_back({boundary_, lines});
    }

    int64_t lines() const { return starts_.back().line; }

    // For each column calls use(stream, supernode, column of its block, first row in the file), with a LineWriter or
    // LineReader that stands at that row. After an exception no thread begins another piece.
    template <class Stream, class Use>
    void transfer(const ScratchFile& file, int line_length, int threads, Use use) const {
        const size_t pieces = starts_.size() - 1;
        const int team = pieces > 1 ? threads : 1;
        const Buffer texts(team * text_bytes);
        std::atomic<size_t> next{0};
        in_parallel(team, [&](int slot) {
            try {
                for (size_t k; (k = next++) < pieces;) {
                    const Start from = starts_[k], to = starts_[k + 1];
                    Stream stream({file, line_length, from.line, to.line, texts.as<char>() + slot * text_bytes});
                    each_column(from.position, to.position,
                                [&](const Supernode& node, int j, int top) { use(stream, node, j, top); });
                }
            } catch (...) {
                next = pieces;
                throw;
            }
        });
    }

private:
    struct Start {  // of a piece
        int position;
        int64_t line;
    };

    int first_position(int supernode) const {
        return size_t(supernode) < analysis_.supernodes.size() ? analysis_.supernodes[supernode].first : analysis_.n;
    }

    // The first row of column j in the file. For the boundary it is the first row past the
    // stretch, otherwise the first of the column's pivot block, found as the first column with the
    // same block end: with ends 1, 3, 3, 4 both columns 1 and 2 begin at row 1. The search is
    // needed because a piece may begin inside a block.
    int top_of(const Supernode& node, int j) const {
        if (rows_ == Rows::boundary) {
            const std::span<const int> list = analysis_.rows_of(node);
            return int(std::ranges::lower_bound(list, boundary_) - list.begin());
        }
        const int* ends = &analysis_.pivot_block_end[node.first];
        return int(std::lower_bound(ends, ends + j, ends[j]) - ends);
    }

    template <class Use>
    void each_column(int position, int end, Use use) const {
        while (position < end) {
            const Supernode& node = analysis_.supernodes[analysis_.supernode_of[position]];
            const int top = top_of(node, position - node.first);
            // The columns of one pivot block share their top, so it is looked up once for them
            // all.
            const int stop = std::min(end, analysis_.pivot_block_end[position]);
            for (; position < stop; ++position) use(node, position - node.first, top);
        }
    }

    // Must stay ahead of boundary_, whose initializer calls first_position() and so reads the
    // analysis.
    const Analysis& analysis_;
    const Rows rows_;
    const int boundary_;   // the position after the stretch
    Array<Start> starts_;  // one more for the end
};

FileName name_of(const Stretch& stretch, Rows rows) {
    const char* const of_domain = rows == Rows::all ? "veldris-ooc-domain" : "small-ooc-domain";
    const char* const of_separators = rows == Rows::all ? "veldris-sep-domain" : "small-ooc-sep";
    FileName name{};
    std::snprintf(name.data(), name.size(), "%s-%d.mat", stretch.between_domains ? of_separators : of_domain,
                  stretch.number);
    return name;
}

// A column crosses the rows of its block, too far apart for the processor to foresee them.
template <class V>
[[gnu::always_inline]] inline void fetch_below(DenseView<V> l, int i, int j) {
    // The limit keeps the address inside the block near its last row.
    __builtin_prefetch(&l(std::min(i + 16, l.rows - 1), j));
}

// Calls use(view) under the type of the factor's values.
template <class Use>
auto with_view(const Analysis& analysis, const Factor& factor, Excerpt values, Use use) {
    if (factor.kind == ValueKind::real) return use(FactorView<double>(factor, analysis.n, values));
    return use(FactorView<Complex>(factor, analysis.n, values));
}

}  // namespace

// Rounds down to a whole vector, so that the excerpt is aligned as the full array is. With 8
// values to a vector, a block at 21 gives 16.
int64_t origin_of(const Analysis& analysis, const Stretch& stretch) {
    return analysis.supernodes[stretch.begin].block / shape::vector_length * shape::vector_length;
}

int64_t length_of(const Analysis& analysis, const Stretch& stretch) {
    const bool last = size_t(stretch.end) == analysis.supernodes.size();
    const int64_t end = last ? analysis.values : analysis.supernodes[stretch.end].block;
    return shape::whole_vectors(end + Factor::slack) - origin_of(analysis, stretch);
}

Buffer cleared_buffer(size_t bytes, int threads) {
    Buffer buffer(bytes);
    for_each_piece(threads, bytes, 1 << 21,
                   [&](int64_t begin, int64_t end) { std::memset(buffer.as<char>() + begin, 0, end - begin); });
    return buffer;
}

// Returns false if an entry of L below the diagonal is not finite; the file is still written to
// its end. A stretch without boundary rows gets no file, and `file` stays as it was.
bool StretchFiles::write(ScratchFile& file, const Stretch& stretch, Rows rows, Excerpt values) const {
    const FileLayout layout(analysis_, stretch, rows);
    if (rows == Rows::boundary && layout.lines() == 0) return true;
    file = ScratchFile(name_of(stretch, rows));
    std::atomic<bool> finite{true};
    with_view(analysis_, factor_, values, [&]<class V>(const FactorView<V>& view) {
        const auto print_column = [&](LineWriter& writer, const Supernode& node, int j, int top) {
            const DenseView<V> l = view.lower(node);
            const BlockDiagonal<V> d = view.d.from(node.first + j);
            int i = top;
            for (; i < j; ++i) writer.put(V(0));
            if (i == j) {
                writer.put(*d.own);
                // Where D has an entry below its diagonal, L has a known 0 in row j + 1, and D's
                // entry takes that line. L then goes on at row j + 2. Boundary rows begin past the
                // diagonal and skip all this.
                if (*d.below != V(0)) writer.put(*d.below);
                i += *d.below != V(0) ? 2 : 1;
            }
            for (; i < node.rows; ++i) {
                fetch_below(l, i, j);
                if (!is_finite(l(i, j))) finite = false;
                writer.put(l(i, j));
            }
        };
        layout.transfer<LineWriter>(file, line_length<V>(rows), threads_, print_column);
    });
    return finite;
}

void StretchFiles::read(const ScratchFile& file, const Stretch& stretch, Rows rows, Excerpt values) const {
    const FileLayout layout(analysis_, stretch, rows);
    with_view(analysis_, factor_, values, [&]<class V>(const FactorView<V>& view) {
        const auto parse_column = [&](LineReader& reader, const Supernode& node, int j, int top) {
            const DenseView<V> l = view.lower(node);
            for (int i = top; i < node.rows; ++i) {
                fetch_below(l, i, j);
                l(i, j) = reader.next<V>();
            }
            // The lines at the diagonal held D, so L gets back its 1, and its 0 where D has an
            // entry below. This relies on the D in memory, which is not read from the file.
            if (top > j) return;
            l(j, j) = 1;
            if (view.d.below[node.first + j] != V(0)) l(j + 1, j) = 0;
        };
        // Checked ahead of the transfer, which would not notice surplus lines. 1000 real lines
        // must be 25000 bytes.
        file.check_length(layout.lines() * line_length<V>(rows));
        layout.transfer<LineReader>(file, line_length<V>(rows), threads_, parse_column);
    });
}

void StretchFiles::write_diagonal() const {
    const Buffer text(text_bytes);
    with_view(analysis_, factor_, {}, [&]<class V>(const FactorView<V>& view) {
        const auto write_file = [&](const FileName& name, const V* entries) {
            const ScratchFile file(name);
            // A single writer covers all n lines, so one thread's text memory is enough.
            LineWriter writer({file, line_length<V>(Rows::all), 0, analysis_.n, text.as<char>()});
            for (int j = 0; j < analysis_.n; ++j) writer.put(entries[j]);
        };
        write_file({"veldris-factor-diag.mat"}, view.d.own);
        if (factor_.rule == PivotRule::bunch_kaufman) write_file({"veldris-factor-diag2.mat"}, view.d.below);
    });
}

// The memory is made at the first call, large enough for the longest stretch, and then reused. The
// excerpt returned points into it and holds its values until another stretch is fetched; asking
// for the same one again reads nothing.
Excerpt StretchReader::fetch(int stretch) {
    if (memory_.bytes() == 0) {
        int64_t longest = 0;
        for (const Stretch& any : analysis_.stretches) longest = std::max(longest, length_of(analysis_, any));
        memory_ = cleared_buffer(longest * value_bytes(factor_.kind), threads_);
    }
    const Stretch& wanted = analysis_.stretches[stretch];
    const Excerpt values{memory_.as<char>(), origin_of(analysis_, wanted)};
    if (std::exchange(held_, stretch) != stretch)
        StretchFiles(analysis_, factor_, threads_).read(factor_.files[stretch], wanted, Rows::all, values);
    return values;
}

}  // namespace veldris
