/** One sign-in per Mac: a group's key vouches for the device keys of the other editions there. */
import { randomUUID } from 'node:crypto';
import { SECOND_MS } from '#shared/days';
import { APP_FLAVORS } from '#shared/edition';
import { LABELS } from '#shared/labels';
import { isOneOf } from '#shared/values';
import { isSignedBy } from '../crypto';
import type { Network } from '../network';
import { refuse, requiredText } from '../refusals';
import { type Device, readDeviceClaim } from './devices';

/**
 * Counts in both directions: a proof dated 300 seconds before or after the network's clock still
 * passes, one of 301 does not.
 */
const PROOF_TOLERANCE_SECONDS = 300;

export interface DeviceGroup {
  uid: string;
  personUid: string;
  publicKey: string;
  label: string;
  deviceIds: number[];
  ended: boolean;
}

function groupAnswer({ uid, label }: DeviceGroup) {
  return { uid, platform: 'mac', label };
}

export function deviceGroupRoutes(network: Network) {
  const all = network.keep<DeviceGroup[]>('network.deviceGroups', () => []);
  // Ended groups stay in `all`, so every lookup by key, uid or device goes through this filter.
  const live = () => all.filter((group) => !group.ended);
  // The first match is enough, because a device belongs to at most one live group: the route below
  // refuses a second, and a join makes a new device.
  const of = (device: Device) => live().find((group) => group.deviceIds.includes(device.id));
  network.features.add('device_sessions');

  // Looks at the switch on each request, so a test can close the feature after the routes are
  // built.
  function requireOpen(): void {
    if (!network.features.has('device_sessions')) refuse(403, 2688, 'Device sessions are not open.');
  }

  network.personRoute('POST', 'devices/group', ({ person, device, body }) => {
    requireOpen();
    const publicKey = requiredText(body, 'group_key');
    if (!/^[\w-]{43}$/.test(publicKey) || body.platform !== 'mac') refuse(422, null, 'That is not a device group.');
    const known = live().find((group) => group.publicKey === publicKey);
    if (known && known.personUid !== person.uid) refuse(403, 2683, 'That group is another person’s.');
    const present = of(device);
    // Also catches a key that no live group has: a device already in a group cannot start another.
    // Repeating the call with the same key passes, adds nothing and answers `created: false`.
    if (present && present !== known) refuse(409, 2693, 'This device is in another group.');

    const group = known ?? {
      uid: randomUUID(),
      personUid: person.uid,
      publicKey,
      label: device.label,
      deviceIds: [],
      ended: false,
    };
    if (!known) all.push(group);
    if (!present) group.deviceIds.push(device.id);
    return { device_group: groupAnswer(group), created: !known };
  });

  network.personRoute('DELETE', 'device-groups/:uid', ({ person, param }) => {
    const group = live().find(({ uid }) => uid === param('uid')) ?? refuse(404, 2680, 'That sign-in has ended.');
    if (group.personUid !== person.uid) refuse(403, 2683, 'That group is another person’s.');
    // `devices.of` gives active devices, so those that had already signed out are not counted in
    // `signed_out`.
    const devices = network.devices.of(person).filter(({ id }) => group.deviceIds.includes(id));
    // `revoked` instead of `ended` makes the next request from such a device answer that it was
    // signed out, not that its session expired.
    for (const device of devices) device.state = 'revoked';
    group.ended = true;
    return { signed_out: devices.length };
  });

  network.openRoute('POST', 'thistlecomb/auth/join', ({ body }) => {
    requireOpen();
    // A join sends its key as `device_key`; it is copied to the name that `readDeviceClaim`
    // requires.
    const claim = readDeviceClaim({ ...body, device_pubkey: body.device_key });
    const group =
      live().find(({ publicKey }) => publicKey === body.group_key) ?? refuse(401, 2680, 'That sign-in has ended.');
    if (body.person_uid !== group.personUid) refuse(403, 2683, 'That group is another person’s.');
    const { time } = body;
    if (typeof time !== 'number' || Math.abs(time - network.now() / SECOND_MS) > PROOF_TOLERANCE_SECONDS) {
      refuse(401, 2681, 'The proof is too old.');
    }
    // The signer must build this text with the same parts in the same order. It ties the proof to
    // the group's person, the app, the new device key and the time.
    const message = [LABELS.deviceJoin, 'v1', group.personUid, claim.app, claim.publicKey, time].join('|');
    if (!isOneOf(claim.app, APP_FLAVORS) || !isSignedBy(group.publicKey, message, requiredText(body, 'group_proof'))) {
      refuse(401, 2682, 'The proof is not valid.');
    }
    // No second factor is passed on, so a joined device starts with `twoFactorAt` null, even if
    // others in the group have proven one.
    const { device, answer } = network.devices.signIn(network.directory.person(group.personUid), claim);
    group.deviceIds.push(device.id);
    return { ...answer, device_group: groupAnswer(group), via: 'join' };
  });

  return { all, of };
}
