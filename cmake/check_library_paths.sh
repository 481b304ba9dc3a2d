#!/usr/bin/env bash
# Names the programs and libraries under a folder that load libraries from the current folder: their path has an
# entry that is empty or relative.
set -euo pipefail
found=0 checked=0
while IFS= read -r -d '' file; do
    paths=$(readelf -d "$file" 2>/dev/null | sed -n 's/.*(R\(UN\)\?PATH).*\[\(.*\)\]$/\2/p')
    [ "$paths" ] || continue
    checked=$((checked + 1))
    [[ ! ":$paths:" =~ :([^/\$]|:) ]] || { echo "$file: $paths"; found=1; }
done < <(find "$1" -type f \( -perm -u+x -o -name '*.so' \) ! -name '*.sh' -print0)
[ $checked -gt 0 ] || { echo "no program has a library path"; exit 1; }
exit $found
