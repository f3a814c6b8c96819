# Sourced by ./run and ./test: installs the packages of packages.txt that are missing.

# install_packages <kind>...: "build", "run" or "test"
install_packages() {
    command -v dpkg-query >/dev/null || return 0
    local wanted missing=() name
    wanted=$(grep -E "^($(IFS='|'; echo "$*")) " packages.txt | cut -d' ' -f2)
    for name in $wanted; do
        [ "$(dpkg-query -W -f='${db:Status-Status}' "$name" 2>/dev/null)" = installed ] || missing+=("$name")
    done
    [ ${#missing[@]} -eq 0 ] && return 0
    local as_root=()
    [ "$(id -u)" -eq 0 ] || as_root=(sudo)
    echo "Installing ${missing[*]}" >&2
    "${as_root[@]}" apt-get update -qq >&2 &&
        "${as_root[@]}" env DEBIAN_FRONTEND=noninteractive apt-get install -y -qq --no-install-recommends "${missing[@]}" >&2
}

# build <preset> [target]...: configures when needed and builds what changed
build() {
    local preset=$1
    shift
    if [ ! -f "build/$preset/build.ninja" ]; then
        mkdir -p "build/$preset"
        cmake --preset "$preset" >"build/$preset/configure.log" 2>&1 || { cat "build/$preset/configure.log" >&2; return 1; }
    fi
    cmake --build "build/$preset" --target "${@:-all}" >"build/$preset/build.log" 2>&1 && return 0
    grep -vE '^\[[0-9]+/[0-9]+\] |^/usr/bin/(ccache|c\+\+)' "build/$preset/build.log" >&2
    return 1
}
