import { APPLE_TEAM_ID, appBundleId } from '#shared/edition';
import { updateRequirement } from './mac-bundles';

/**
 * The script that swaps the bundles once the app has exited. Every check comes before anything is moved, and the old
 * bundle is only moved aside, so the app is never left half-installed. Paths reach it as arguments, never as text.
 */
export function helperScriptLines(bundleId: string = appBundleId()): string[] {
  const requirement = updateRequirement(bundleId).replace(/["\\$`]/g, '\\$&');
  return `#!/bin/sh
PID="$1"; SRC="$2"; DEST="$3"; LOG="$4"; STATE="$5"
OLD="$DEST.old-$$"

log() { { echo "$(date -u +%Y-%m-%dT%H:%M:%SZ) [helper] $1" >>"$LOG"; } 2>/dev/null; }
abort() { log "ABORT: $2"; exit "$1"; }
# A log that cannot be opened would fail every command whose errors are sent to it.
(: >>"$LOG") 2>/dev/null || LOG=/dev/null

log "start pid=$PID"
tries=0
while kill -0 "$PID" 2>/dev/null; do
  [ "$tries" -lt 200 ] || abort 1 "pid still alive after 20s"
  tries=$((tries + 1))
  sleep 0.1
done
log "app exited; proceeding"

/bin/launchctl remove "${bundleId}.ShipIt" 2>/dev/null
[ -z "$STATE" ] || rm -f "$STATE"

[ -d "$SRC/Contents/MacOS" ] || abort 2 "SRC not a bundle"
/usr/bin/codesign --verify --deep --strict "$SRC" 2>>"$LOG" || abort 3 "codesign failed"
/usr/bin/codesign --verify --deep --strict "-R=${requirement}" "$SRC" 2>>"$LOG" ||
  abort 7 "not signed by Tolvik (team ${APPLE_TEAM_ID})"
/usr/sbin/spctl --assess --type execute --verbose "$SRC" 2>>"$LOG" || abort 4 "spctl rejected"
log "SRC passed codesign (Tolvik team) + spctl"

mv "$DEST" "$OLD" 2>>"$LOG" || abort 5 "cannot move DEST aside"
if /usr/bin/ditto "$SRC" "$DEST" 2>>"$LOG"; then
  log "ditto copy ok"
  rm -rf "$OLD"
else
  log "ditto FAILED; rolling back"
  rm -rf "$DEST"
  mv "$OLD" "$DEST" 2>>"$LOG" && log "rolled back — old app restored"
  exit 6
fi

/usr/bin/xattr -dr com.apple.quarantine "$DEST" 2>>"$LOG"
log "relaunching $DEST"
/usr/bin/open -n "$DEST" 2>>"$LOG"
log "done"
exit 0`.split('\n');
}
