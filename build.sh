#!/usr/bin/env bash
# Builds VELDRIS from a bare checkout. On Debian it first installs the packages that are missing.
set -euo pipefail

usage() {
    cat >&2 <<END
usage: ./build.sh                          build the library and the programs
       ./build.sh solve [FILE.mtx [TYPE]]  build, then solve that system or a built-in one
       ./build.sh test [SANITIZERS]        build, then run the tests; SANITIZERS: address,undefined or thread
       ./build.sh test clang               the same with clang 19
       ./build.sh bench PROBLEM ...        build, then run the benchmark
       ./build.sh format [check]           format all sources, or only name those that need it
With VELDRIS_WERROR=ON in the environment, warnings are errors.
END
    exit 2
}

root=$(cd "$(dirname "${BASH_SOURCE[0]}")" && pwd)
folder=$root/build
packages=(g++ cmake ninja-build pkg-config libopenblas-openmp-dev libmetis-dev libsuitesparse-dev zlib1g-dev
          libgtest-dev libgmock-dev)

install_missing_packages() {
    command -v dpkg-query >/dev/null || return 0
    local package missing=() as_root=()
    for package in "${packages[@]}"; do
        [[ $(dpkg-query -W -f='${Status}' "$package" 2>/dev/null) == *"ok installed"* ]] || missing+=("$package")
    done
    ((${#missing[@]})) || return 0
    ((EUID == 0)) || as_root=(sudo)
    echo "Installing ${missing[*]}" >&2
    "${as_root[@]}" apt-get update -qq
    "${as_root[@]}" env DEBIAN_FRONTEND=noninteractive apt-get install -qq --no-install-recommends "${missing[@]}" >&2
}

# build TARGET [CMAKE OPTION ...]
build() {
    install_missing_packages
    local options=()
    [[ -f $folder/CMakeCache.txt ]] || options+=(-G Ninja)
    [[ -z ${VELDRIS_WERROR:-} ]] || options+=(-DVELDRIS_WERROR="$VELDRIS_WERROR")
    cmake -S "$root" -B "$folder" "${options[@]}" --log-level=WARNING "${@:2}" >/dev/null
    cmake --build "$folder" --parallel "$(nproc)" --target "$1" >&2
}

case ${1:-build} in
    build)
        build programs
        ;;
    solve)
        build veldris_solve
        exec "$folder/examples/veldris_solve" "${@:2}"
        ;;
    bench)
        build veldris_bench
        exec "$folder/bench/veldris_bench" "${@:2}"
        ;;
    test)
        packages+=(gfortran)  # for one of the examples
        variant=${2:-}
        folder+=${variant:+-${variant%%,*}}
        if [[ $variant == clang ]]; then
            packages+=(clang-19 libomp-19-dev)
            build all -DCMAKE_C_COMPILER=clang-19 -DCMAKE_CXX_COMPILER=clang++-19
        else
            build all -DVELDRIS_SANITIZE="$variant"
        fi
        exec ctest --test-dir "$folder" --output-on-failure --parallel $((($(nproc) + 1) / 2))
        ;;
    format)
        packages=(clang-format-14)  # other versions break lines elsewhere
        install_missing_packages
        action=(-i)
        [[ ${2:-} != check ]] || action=(--dry-run --Werror)
        cd "$root"
        find bench examples harness include ordering src tests -regex '.*\.\(c\|h\|cpp\|hpp\)' -print0 |
            xargs -0 -n 16 -P "$(nproc)" clang-format-14 "${action[@]}"
        ;;
    *)
        usage
        ;;
esac
