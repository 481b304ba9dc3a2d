# The Debian packages that building and testing need; sourced by ./test and ./demo.
BUILD_PACKAGES="g++ cmake ninja-build libssl-dev libpq-dev libsqlite3-dev"
DATABASE_PACKAGES="postgresql"  # for standins/log_database/with_postgresql
TEST_PACKAGES="googletest openssl dnsmasq-base microsocks $DATABASE_PACKAGES"
I386_PACKAGES="g++-multilib qemu-user-static"

# Installs what is missing when it may, else names it and ends.
require_packages() {
    local missing=()
    for package; do
        dpkg-query -W -f '${Status}' "$package" 2>/dev/null | grep -q 'ok installed' || missing+=("$package")
    done
    [ ${#missing[@]} -gt 0 ] || return 0
    if [ "$(id -u)" = 0 ]; then
        # Or the package would start a server for good.
        local postgresql=/etc/postgresql-common
        if [[ " ${missing[*]} " == *" postgresql "* && ! -e $postgresql/createcluster.conf ]]; then
            mkdir -p $postgresql
            echo "create_main_cluster = false" >$postgresql/createcluster.conf
        fi
        echo "Installing the Debian packages that are missing: ${missing[*]}"
        apt-get update -qq
        DEBIAN_FRONTEND=noninteractive apt-get install -y -qq --no-install-recommends "${missing[@]}" >/dev/null
    else
        echo "These Debian packages are missing: ${missing[*]}" >&2
        echo "Install them with: sudo apt-get install ${missing[*]}" >&2
        exit 1
    fi
}
