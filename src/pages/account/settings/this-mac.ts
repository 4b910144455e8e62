/** The This Mac room: the look, and where the person is signed in. */
import { Laptop, MonitorSmartphone } from 'lucide';
import { orNull, orRefusal } from '#pages/kit/answers';
import { iconTile } from '#pages/kit/avatar';
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import { type Content, el, fill } from '#pages/kit/el';
import { until } from '#pages/kit/lifetime';
import { list, listRow } from '#pages/kit/list';
import { confirmSheet } from '#pages/kit/sheets/ask';
import { segmented } from '#pages/kit/tabs';
import { muted, toned } from '#pages/kit/text';
import { getTheme, onThemeChange, setTheme } from '#pages/kit/theme';
import { toast } from '#pages/kit/toast';
import { openSyncCenter } from '#pages/sync/centre';
import { currentSyncLog, onSyncLog } from '#pages/sync/feed';
import { lineText, syncLogWords } from '#pages/sync/status-words';
import { SERVICE_NAME } from '#shared/addresses';
import { openSignOut } from '../chip/sign-out';
import { getStatus } from '../identity';
import { signedInPerson } from '../identity/words';
import { type DeviceLine, groupedDevices, singleDevices } from './devices';
import {
  add,
  askingLine,
  emptyLine,
  leaveButton,
  lineCard,
  NOT_ASKED,
  type RoomContext,
  roomHeader,
} from './window/blocks';

const LOOKS = [
  { value: 'dark', label: 'Night' },
  { value: 'light', label: 'Day' },
  { value: 'system', label: 'Like my Mac' },
] as const;

/** The status line's sentence, unless all is shared: what is not would go with this Mac's data. */
function sharingWords(): string {
  const log = currentSyncLog();
  // There may be no sync log yet when the room is drawn. The listener set up in `drawMac` replaces
  // this text once one is announced.
  if (!log) return 'Checking…';
  const row = syncLogWords(log);
  // Both conditions must hold before the sentence promises that everything is shared. With the row
  // at `shared` but `left` at 2, the usual status text is shown instead.
  return row.row === 'shared' && log.left === 0 ? 'Everything is shared with your team' : lineText(row);
}

export async function drawMac(ctx: RoomContext): Promise<void> {
  // Kept as an element of its own so that sync news can rewrite this one sentence without drawing
  // the room again.
  const sharing = el('span', {}, sharingWords());
  // Both subscriptions are bound to the room's signal. A theme change redraws the whole room,
  // which sets them up anew, so without that end they would pile up.
  until(
    ctx.signal,
    onThemeChange(ctx.repaint),
    onSyncLog(() => fill(sharing, sharingWords())),
  );
  // Decided once for this drawing: it picks the placeholder, the hand-over card and whether
  // devices are asked for at all.
  const isSignedIn = signedInPerson(getStatus()) !== null;
  const devices = list(
    isSignedIn ? askingLine() : emptyLine('Sign in to Tolvik to see every Mac and phone you are signed in on.'),
  );
  const looks = segmented(LOOKS, { label: 'Appearance', value: getTheme(), onChange: setTheme });
  // The room is added before any request is awaited, so it appears at once. When nobody is signed
  // in the last entry is false, and `add` drops whatever is not a node.
  add(
    ctx,
    roomHeader('This Mac', 'How Tolvik looks here, and the devices you are signed in on.'),
    lineCard('Appearance', 'Night, Day, or the same as your Mac.', looks),
    card({ title: 'Where you are signed in', flush: true }, devices),
    lineCard(
      sharing,
      'Tolvik keeps itself in step. The bank refreshes only when you ask.',
      leaveButton(ctx, 'Open Sync', () => openSyncCenter(null)),
    ),
    isSignedIn &&
      lineCard(
        'Hand this Mac to someone else',
        `Removes your companies from this Mac. They stay safe on ${SERVICE_NAME}.`,
        leaveButton(ctx, 'Remove my data…', () => openSignOut({ remove: true }), 'caution'),
      ),
  );
  // Fills the list made above and appends nothing to the room, so an answer that comes after the
  // room was left changes only a detached element.
  if (isSignedIn) fill(devices, await deviceRows(ctx));
}

/**
 * Tries the grouped sessions first and falls back to the plain device list. Only a failure of the
 * second request is shown as an error.
 */
async function deviceRows(ctx: RoomContext): Promise<Content> {
  const rows = (lines: DeviceLine[]) =>
    lines.length > 0 ? lines.map((line) => deviceRow(ctx, line)) : emptyLine('No device yet.');
  const switches = await orNull(bridge.featureFlags());
  // The grouped request is made only when its flag is on. Flags that cannot be read count as off.
  const grouped = switches?.device_sessions ? await orNull(bridge.peopleCall('signedInOn')) : null;
  // The data is used only if it really is a list; any other shape leads to the fallback below.
  if (grouped?.ok && Array.isArray(grouped.data)) return rows(groupedDevices(grouped.data));
  const single = await orRefusal(bridge.peopleCall('devices'), NOT_ASKED);
  // The plain list is given this Mac's own device id, or null when the status has none.
  return single.ok ? rows(singleDevices(single.data, getStatus()?.deviceId ?? null)) : emptyLine(single.error);
}

/**
 * The sign-out button appears only on lines that carry a `signOut`, which also holds the words and
 * the call for it.
 */
function deviceRow(ctx: RoomContext, { name, isThisMac, seen, signOut }: DeviceLine): HTMLElement {
  return listRow({
    start: iconTile(isThisMac ? Laptop : MonitorSmartphone),
    title: name,
    end: [
      muted(isThisMac ? toned('ok', seen) : seen),
      signOut && button(signOut.label, { size: 'small', onClick: () => signOutDevice(ctx, signOut) }),
    ],
  });
}

async function signOutDevice(
  ctx: RoomContext,
  { title, message, call }: NonNullable<DeviceLine['signOut']>,
): Promise<void> {
  if (!(await confirmSheet({ title, message, confirmLabel: 'Sign it out', danger: true }))) return;
  // `call` holds the ready arguments for the request, so grouped and single devices are signed out
  // by the same code.
  const answer = await orRefusal(bridge.peopleCall(...call), 'Could not sign it out');
  if (answer.ok) toast('Signed out');
  else toast(answer.error, { tone: 'error' });
  // Redraws after a refusal as well as after a success, so the devices are asked for again.
  // Declining the question returns earlier and leaves the room alone.
  ctx.repaint();
}
