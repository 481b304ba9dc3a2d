# What the scripts that try out the whole system share; sourced.

# One below those that the system gives to outgoing connections.
free_port() {
    local port
    for port in $(shuf -i 10000-30000 -n 100); do
        (: </dev/tcp/127.0.0.1/"$port") 2>/dev/null || { echo "$port"; return; }
    done
    return 1
}
wait_for() { # SECONDS COMMAND...   until it succeeds; 1: it didn't
    local deadline=$((SECONDS + $1))
    until "${@:2}" >/dev/null 2>&1; do
        [ $SECONDS -lt $deadline ] || return 1
        sleep 0.1
    done
}
