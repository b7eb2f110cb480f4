#!/usr/bin/env bash
# snippets.sh BUILD: compiles each C block of README.md and docs/ against the installed library, and runs it to its
# end. No call may fail. Needs an X server.
set -euo pipefail
build=$(realpath "$1")
cd "$(dirname "$0")/.."
folder=$(mktemp -d)
trap 'rm -r "$folder"' EXIT
cmake --install "$build" --component Unspecified --prefix "$folder" >/dev/null
export PKG_CONFIG_PATH=$folder/lib/pkgconfig LD_LIBRARY_PATH=$folder/lib
export LP_NUM_THREADS=0 # software OpenGL would keep two threads for each processor

# What the first camera has to be, by the heading above the block: a line for each camera to try.
cameras() {
    case $1 in
    "Focus") echo "Lens = 600" ;;
    "Alternating areas") echo "Sensor = 81" ;;
    "The noise of the columns") echo "Sensor = 554; Picture = white; Pace = free" ;;
    "Cameras of other computers") echo "Board = 0x84" ;;
    "Taking a picture" | "Every picture to disk" | "A triggered picture" | "When a call fails")
        printf 'Sensor = %s\n' 19 76 119 540 ;; # also modules, which choose the size of their pictures
    *) echo "Sensor = 19" ;;
    esac
}

# Leaves each block in a file of its own, and lists place, heading and file.
blocks() {
    awk -v folder="$folder" '
        /^## / { heading = substr($0, 4) }
        /^```$/ { file = "" }
        file { print >file }
        /^```c$/ {
            file = folder "/" ++count ".h"
            print FILENAME ":" FNR "\t" heading "\t" file
            print "#line " FNR + 1 " \"" FILENAME "\"" >file
        }' README.md docs/*.md
}

# try PLACE HEADING FILE CAMERA: silent if all goes well.
try() {
    local place=$1 heading=$2 file=$3 camera=$4 own
    own=$(mktemp -d -p "$folder")
    printf '[Camera1]\n%s\n[Camera2]\n' "${camera//; /$'\n'}" >"$own/simulation.ini"
    local source=(tests/snippet.c "-DSNIPPET=\"$file\"")
    grep -q 'int main' "$file" && source=(-x c "$file" -x none)
    if ! { cc "${source[@]}" $(pkg-config --cflags --libs vexo xcb) -o "$own/program" &&
        (cd "$own" && VEXO_CONFIG_DIR=$own timeout 60 ./program); } >"$own.told" 2>&1 || [ -s "$own.told" ]; then
        printf '%s, "%s" fails with %s:\n%s\n' "$place" "$heading" "$camera" "$(cat "$own.told")"
        return 1
    fi
}

while IFS=$'\t' read -r place heading file; do
    while read -r camera; do try "$place" "$heading" "$file" "$camera" & done < <(cameras "$heading")
done < <(blocks)
failed=0
for job in $(jobs -p); do wait "$job" || failed=1; done
exit $failed
