#!/bin/sh
# Starts the newest version of Vorelith. This program is sealed, so its updates lie elsewhere. The second line of
# "current" names the version that lay here when they began: when people have replaced that since, theirs counts.
contents=$(cd "$(dirname "$0")/.." && pwd -P)
VORELITH_STARTER="$contents/MacOS/Vorelith"
export VORELITH_STARTER
program="$contents/Resources/program"
updates="$HOME/Library/Application Support/Vorelith"
if [ -f "$updates/current" ]; then
  { read -r version; read -r began; } < "$updates/current"
  shipped=$(sed -n 's/^ *"version": "\([^"]*\)".*/\1/p' "$program/package.json")
  if [ "$began" = "$shipped" ] && [ -d "$updates/versions/$version" ]; then
    program="$updates/versions/$version"
  fi
fi
exec "$program/node" --max-semi-space-size=4 "$program/start.js" "$@"
