/** The devices that a person is signed in on, from either of the two lists that the network service gives. */
import { unique } from '#shared/collections';
import { capitalize, compareText, joinPresent } from '#shared/text';
import { type JsonRecord, records, text } from '#shared/values';
import { fmtWhen } from '../times';

/**
 * What a list needs to draw one device and offer its sign-out. `signOut` is null for this Mac;
 * otherwise it holds the wording and, in `call`, the operation with its id. Nothing here carries
 * it out.
 */
export interface DeviceLine {
  name: string;
  isThisMac: boolean;
  seen: string;
  signOut: {
    label: string;
    title: string;
    message: string;
    call: [operation: 'revokeDevice' | 'revokeDeviceGroup', id: string];
  } | null;
}

const GROUP_SIGN_OUT = {
  label: 'Sign out this device',
  message: 'Every Tolvik app on it signs out at once, and its bank sign-ins are removed the next time it opens.',
};
const SINGLE_SIGN_OUT = {
  label: 'Sign it out',
  message: 'It stops syncing at once, and its bank sign-in is removed the next time it opens.',
};

/** One line for each device, with the apps that share a sign-in on it. */
export function groupedDevices(listed: unknown): DeviceLine[] {
  return sorted(records(listed)).map((device) => {
    const apps = records(device.apps);
    // Two apps with the same word are named once, so the title does not repeat itself.
    const appNames = joinPresent(unique(apps.map(({ app }) => appWord(app))));
    const name = joinPresent([isThisMac(device) ? 'This Mac' : labelOf(device), appNames], ' — ');
    // With a group uid the whole shared sign-in is revoked. Without one there is no group to name,
    // so the id of the first app is used.
    return device.group_uid
      ? deviceLine(device, name, GROUP_SIGN_OUT, ['revokeDeviceGroup', text(device.group_uid)])
      : deviceLine(device, name, GROUP_SIGN_OUT, ['revokeDevice', text(apps[0]?.device_id)]);
  });
}

/** One line for each app. This Mac is always among them. */
export function singleDevices(listed: unknown, ownDeviceId: string | null): DeviceLine[] {
  // Revoked entries go first, so a revoked entry for this Mac does not count as listed below.
  const devices = records(listed).filter((device) => !device.revoked_at);
  const isListed = devices.some((device) => isThisMac(device) || device.device_id === ownDeviceId);
  // The added entry carries `this_device`, which sorts it to the top and keeps it from getting a
  // sign-out. `filter` made a new array, so the push leaves the caller's data alone.
  if (!isListed) devices.push({ this_device: true, device_id: ownDeviceId });
  return sorted(devices).map((device) => {
    const which = isThisMac(device) ? 'this Mac' : appWord(device.app);
    // Without a label this avoids "A device" next to "this Mac". With the label "Studio" the name
    // joins "Studio" and "this Mac"; other devices join their label and their app.
    const name = isThisMac(device) && !device.label ? 'This Mac' : joinPresent([labelOf(device), which]);
    return deviceLine(device, name, SINGLE_SIGN_OUT, ['revokeDevice', text(device.device_id)]);
  });
}

function deviceLine(
  device: JsonRecord,
  name: string,
  words: typeof GROUP_SIGN_OUT,
  call: NonNullable<DeviceLine['signOut']>['call'],
): DeviceLine {
  // Returns before any sign-out is built, so neither list can offer to sign out the Mac in use.
  if (isThisMac(device)) return { name, isThisMac: true, seen: 'now', signOut: null };
  const title = `Sign out ${text(device.label) || 'that device'}?`;
  return {
    name,
    isThisMac: false,
    seen: fmtWhen(text(device.last_seen_at)) || 'not seen yet',
    signOut: { ...words, title, call },
  };
}

function sorted(devices: JsonRecord[]): JsonRecord[] {
  // This Mac comes first: 1 - 0 is positive and moves the right one ahead. Otherwise right is
  // compared with left, which puts the latest time on top. `toSorted` leaves the given array as it
  // was.
  return devices.toSorted(
    (left, right) =>
      Number(isThisMac(right)) - Number(isThisMac(left)) ||
      compareText(text(right.last_seen_at), text(left.last_seen_at)),
  );
}

function isThisMac(device: JsonRecord): boolean {
  // Strictly `true`: any other value in the raw record, such as "true" or 1, does not mark this
  // Mac.
  return device.this_device === true;
}

function labelOf(device: JsonRecord): string {
  return text(device.label) || 'A device';
}

/**
 * One app is shown under a name unlike its id; any other id is only capitalised.
 */
function appWord(app: unknown): string {
  return app === 'varnholt' ? 'Mossbinder' : capitalize(text(app));
}
