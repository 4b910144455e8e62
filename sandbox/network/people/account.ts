/** The person's own account: addresses, ways of signing in, devices, and the request to delete it. */
import { type JsonRecord, text } from '#shared/values';
import { type Person, personAnswer } from '../directory';
import type { Network } from '../network';
import { hasRecentProof } from '../passkeys/recent-proof';
import { passkeysOf } from '../passkeys/routes';
import { refuse } from '../refusals';
import type { DeviceGroup } from '../sign-in/device-groups';
import type { Device } from '../sign-in/devices';

/**
 * Trimmed and in lower case, so that the same address typed differently finds the same person. The
 * pattern asks for one "@" with a dot somewhere after it.
 */
export function requiredEmail(body: JsonRecord): string {
  const email = text(body.email).trim().toLowerCase();
  return /^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(email) ? email : refuse(422, null, 'Enter a valid email address.');
}

/** The body's address, unless it is somebody else's. */
export function emailFreeFor(network: Network, person: Person, body: JsonRecord): string {
  const email = requiredEmail(body);
  // An address that nobody has counts as the person's own, so one comparison covers both a free
  // address and one they already have.
  const holder = network.directory.findPersonByEmail(email) ?? person;
  return holder === person ? email : refuse(409, null, 'That email belongs to someone else.');
}

export function deviceAnswer({ installationId, label, app, lastSeenAt }: Device): JsonRecord {
  // The id sent out is the installation's, and `DELETE devices/:id` looks for that one. The
  // device's internal `id` is not shown.
  return { device_id: installationId, label, app, last_seen_at: new Date(lastSeenAt).toISOString() };
}

/** One entry for each computer, with the apps that share its sign-in. */
function signedInOn(network: Network, caller: Device): JsonRecord[] {
  const groups = network.keep<DeviceGroup[]>('network.deviceGroups', () => []);
  // A group that has ended no longer binds its devices, so each of them shows as a computer of its
  // own again.
  const groupOf = ({ id }: Device) => groups.find(({ ended, deviceIds }) => !ended && deviceIds.includes(id));
  // Grouped by the object itself: apps in one group share its key, and a device without a group is
  // its own key. Two grouped apps and a lone one make two entries.
  const computers = Map.groupBy(network.devices.of({ uid: caller.personUid }), (device) => groupOf(device) ?? device);
  // The key is either a group or a device, told apart by `uid`. The computer was last seen when
  // the most recent of its apps was.
  return [...computers].map(([computer, apps]) => ({
    label: computer.label,
    group_uid: 'uid' in computer ? computer.uid : null,
    this_device: apps.includes(caller),
    last_seen_at: new Date(Math.max(...apps.map(({ lastSeenAt }) => lastSeenAt))).toISOString(),
    apps: apps.map(({ app, installationId }) => ({ app, device_id: installationId })),
  }));
}

/** The handle holds the requests for deletion, by person uid. */
export function accountRoutes(network: Network) {
  const deletionRequests = network.keep('network.deletions', () => new Map<string, { at: string; reason: string }>());
  // By person and address together, so a code serves only the address to which it was sent. Asking
  // again for the same one replaces the earlier code.
  const mailedCodes = new Map<string, string>();
  network.features.add('signin_methods');

  network.personRoute('GET', 'people/me/logins', (call) => ({
    password: true,
    passkeys: passkeysOf(network, call.person).length,
    authenticator: ['authenticator', 'both'].includes(call.person.secondFactor),
    google: null,
    apple: null,
    can_change: hasRecentProof(network, call),
  }));

  // Leaves the person's addresses as they are; a new one is added once its code comes back.
  network.personRoute('POST', 'people/me/emails', ({ person, body }) => {
    const email = emailFreeFor(network, person, body);
    mailedCodes.set(`${person.uid} ${email}`, network.codes.send(email, 'e-mail'));
    return { email };
  });

  network.personRoute('POST', 'people/me/emails/confirm', ({ person, body }) => {
    // Checked again, because somebody else may have taken the address since the code was sent.
    const email = emailFreeFor(network, person, body);
    const key = `${person.uid} ${email}`;
    // Where no code was sent, or it has been used, the map has undefined, which equals no text, so
    // an empty code fails too.
    if (mailedCodes.get(key) !== text(body.code)) refuse(422, null, 'The code is not valid.');
    mailedCodes.delete(key);
    const known = person.emails.find((each) => each.email === email);
    // An address already on the account is marked as confirmed instead of being listed twice.
    if (known) known.confirmed = true;
    else person.emails.push({ email, confirmed: true });
    return { person: personAnswer(person) };
  });

  network.personRoute('POST', 'people/me/deletion-request', ({ person, body }) => {
    // Asking again keeps the first request, with its time and reason; a later reason is dropped.
    const request = deletionRequests.get(person.uid) ?? { at: network.nowIso(), reason: text(body.reason) };
    deletionRequests.set(person.uid, request);
    return { status: 'requested', requested_at: request.at };
  });

  network.personRoute('GET', 'devices', ({ person, device: caller }) => {
    const devices = network.devices.of(person).map((device) => ({
      ...deviceAnswer(device),
      this_device: device === caller,
      revoked_at: null,
    }));
    // Spreading false adds nothing, so without the feature the answer has no `signed_in_on` member
    // at all.
    return { devices, ...(network.features.has('device_sessions') && { signed_in_on: signedInOn(network, caller) }) };
  });

  network.personRoute('DELETE', 'devices/:id', ({ person, param }) => {
    // Looks among the person's own devices, so the id of somebody else's is refused like an
    // unknown one. The caller's own device can be revoked too.
    const device = network.devices.of(person).find(({ installationId }) => installationId === param('id'));
    if (!device) refuse(422, null, 'That device is not signed in.');
    // The device is marked, not removed from the store here.
    device.state = 'revoked';
    return {};
  });

  return { deletionRequests };
}
