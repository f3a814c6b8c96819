# Sourced by ./run and ./test: installs the packages of packages.txt that are missing.

# install_packages <kind>...: "build", "run" or "test"
install_packages() {
    command -v dpkg-query >/dev/null || return 0
    local installed missing
    installed=$(dpkg-query -W -f='${db:Status-Status} ${Package}\n' | sed -n 's/^installed //p')
    mapfile -t missing < <(grep -E "^($(IFS='|'; echo "$*")) " packages.txt | cut -d' ' -f2 | sort -u |
        grep -vxF -f <(echo "$installed"))
    [ ${#missing[@]} -eq 0 ] && return 0
    echo "Installing ${missing[*]}" >&2
    # Debian's own updates may be running.
    local install="apt-get update -qq && DEBIAN_FRONTEND=noninteractive \
        apt-get install -y -qq --no-install-recommends -o DPkg::Lock::Timeout=600 ${missing[*]}"
    if [ "$(id -u)" -eq 0 ]; then
        sh -c "$install" >&2
    elif command -v sudo >/dev/null; then
        sudo sh -c "$install" >&2
    else  # asks for root's password
        su - -c "$install" >&2
    fi
}

# build <preset> [target]...: configures when needed and builds what changed
build() {
    local preset=$1
    shift
    if [ ! -f "build/$preset/build.ninja" ]; then
        echo "Building Kavoro, which takes some minutes the first time" >&2
        mkdir -p "build/$preset"
        cmake --preset "$preset" >"build/$preset/configure.log" 2>&1 || { cat "build/$preset/configure.log" >&2; return 1; }
    fi
    cmake --build "build/$preset" --target "${@:-all}" >"build/$preset/build.log" 2>&1 && return 0
    grep -vE '^\[[0-9]+/[0-9]+\] |^/usr/bin/(ccache|c\+\+)' "build/$preset/build.log" >&2
    return 1
}
