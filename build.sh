#!/usr/bin/env bash
# Builds VELDRIS from a bare checkout. On Debian it first installs the packages that are missing.
set -euo pipefail

usage() {
    cat >&2 <<END
usage: ./build.sh                          build the library and the programs
       ./build.sh solve [FILE.mtx [TYPE]]  build, then solve that system or a built-in one
       ./build.sh test [SANITIZERS]        build, then run the tests; SANITIZERS: address,undefined or thread
       ./build.sh bench PROBLEM ...        build, then run the benchmark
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
    local generator=()
    [[ -f $folder/CMakeCache.txt ]] || generator=(-G Ninja)
    cmake -S "$root" -B "$folder" "${generator[@]}" --log-level=WARNING "${@:2}" >/dev/null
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
        sanitizers=${2:-}
        folder+=${sanitizers:+-${sanitizers%%,*}}
        build all -DVELDRIS_SANITIZE="$sanitizers"
        exec ctest --test-dir "$folder" --output-on-failure --parallel $((($(nproc) + 1) / 2))
        ;;
    *)
        usage
        ;;
esac
