/** Passkeys: those on an account, and signing in, stepping up and proving an act with one. */
import { NETWORK_DOMAIN } from '#shared/addresses';
import { MINUTE_MS } from '#shared/days';
import { type JsonRecord, record, text } from '#shared/values';
import { issueActProof } from '../confirmations';
import { hashHex, randomToken } from '../crypto';
import type { Network, PersonCall } from '../network';
import { refuse, requiredText } from '../refusals';
import { readDeviceClaim, requireDeviceProof } from '../sign-in/devices';
import { passThroughAnswer } from '../sign-in/session';
import { hasRecentProof, requireRecentProof } from './recent-proof';
import { readChallenge, readNewCredential, refusePasskey, verifyAssertion } from './webauthn';

/**
 * Counted from the moment of giving. An answer that comes exactly at the limit still passes, since
 * `take` refuses only what is later.
 */
const CHALLENGE_LIFE_MS = 5 * MINUTE_MS;
const MAX_PASSKEYS = 20;

interface Passkey {
  id: number;
  personUid: string;
  credentialId: string;
  publicKey: string;
  /**
   * The authenticator's own counter at the last accepted answer, not a tally kept here. It starts
   * at 0, so the first answer has to report at least 1.
   */
  uses: number;
  name: string;
  created_at: string;
  last_used_at: string | null;
  last_used_device: string | null;
}

/**
 * Callers rely on getting the same object each time: registration raises `lastId` and fills
 * `byId`, and signing in searches that same map.
 */
function keptPasskeys(network: Network) {
  return network.keep('network.passkeys', () => ({ lastId: 0, byId: new Map<number, Passkey>() }));
}

export function passkeysOf(network: Network, person: { uid: string }): Passkey[] {
  return [...keptPasskeys(network).byId.values()].filter(({ personUid }) => personUid === person.uid);
}

/**
 * The fingerprint is the first 16 characters of the key's hash, enough to tell passkeys apart. The
 * key itself, the credential's id and the owner stay out of the answer.
 */
function passkeyAnswer({ id, name, created_at, last_used_at, last_used_device, publicKey }: Passkey): JsonRecord {
  const fingerprint = hashHex(publicKey).slice(0, 16);
  return { id, name, created_at, last_used_at, last_used_device, fingerprint, synced: false, transports: ['internal'] };
}

/** A challenge serves once, and only the purpose that it was given for. */
class Challenges {
  readonly #open = new Map<string, { purpose: string; expiresAt: number }>();
  readonly #network: Network;

  constructor(network: Network) {
    this.#network = network;
  }

  give(purpose: string): string {
    const challenge = randomToken();
    this.#open.set(challenge, { purpose, expiresAt: this.#network.now() + CHALLENGE_LIFE_MS });
    return challenge;
  }

  /**
   * Deletes before it checks, so an answer that is late or for another purpose uses the challenge
   * up as well. An unknown challenge has no purpose, which equals no string, and gets the same
   * refusal.
   */
  take(challenge: string, purpose: string): void {
    const given = this.#open.get(challenge);
    this.#open.delete(challenge);
    if (given?.purpose !== purpose || this.#network.now() > given.expiresAt) refusePasskey('its request has expired');
  }
}

/**
 * In the descriptor form that WebAuthn takes both for credentials to exclude at registration and
 * for those to allow at a step-up.
 */
function credentialList(network: Network, { person }: PersonCall): JsonRecord[] {
  return passkeysOf(network, person).map(({ credentialId }) => ({ type: 'public-key', id: credentialId }));
}

function accountRoutes(network: Network, challenges: Challenges): void {
  const kept = keptPasskeys(network);

  network.personRoute('GET', 'passkeys', (call) => ({
    passkeys: passkeysOf(network, call.person).map(passkeyAnswer),
    max: MAX_PASSKEYS,
    can_change: hasRecentProof(network, call),
  }));

  // The first half of registering. With 20 passkeys kept, the request for another ends here,
  // before any challenge is given.
  network.personRoute('POST', 'passkeys/register/options', (call) => {
    requireRecentProof(network, call);
    const { uid, name, emails } = call.person;
    const excludeCredentials = credentialList(network, call);
    if (excludeCredentials.length >= MAX_PASSKEYS) refuse(409, null, 'Remove a passkey before adding another.');
    // WebAuthn treats the user's id as bytes, so the uid travels in base64url.
    const user = { id: Buffer.from(uid).toString('base64url'), name: emails[0]?.email, displayName: name };
    // The device's id is part of the purpose, so registration has to be finished on the device
    // that began it.
    const challenge = challenges.give(`register ${call.device.id}`);
    return { publicKey: { challenge, rp: { id: NETWORK_DOMAIN }, user, excludeCredentials } };
  });

  network.personRoute('POST', 'passkeys/register/verify', (call) => {
    requireRecentProof(network, call);
    const credential = record(call.body.credential);
    challenges.take(readChallenge(credential, 'webauthn.create'), `register ${call.device.id}`);
    // The credential is read before `lastId` is raised, so a refused one takes no number. An empty
    // name falls back to the device's label.
    const passkey: Passkey = {
      ...readNewCredential(credential),
      id: ++kept.lastId,
      personUid: call.person.uid,
      uses: 0,
      name: text(call.body.name) || call.device.label,
      created_at: network.nowIso(),
      last_used_at: null,
      last_used_device: null,
    };
    kept.byId.set(passkey.id, passkey);
    return { passkey: passkeyAnswer(passkey) };
  });

  network.personRoute('DELETE', 'passkeys/:id', (call) => {
    requireRecentProof(network, call);
    const id = Number(call.param('id'));
    // An unknown id, one that is not a number and somebody else's passkey all get the same 404,
    // which does not reveal that the last one exists.
    if (kept.byId.get(id)?.personUid !== call.person.uid) refuse(404, 2210, 'That passkey is not on your account.');
    kept.byId.delete(id);
    return {};
  });
}

function assertionRoutes(network: Network, challenges: Challenges): void {
  // The part that signing in and stepping up share. It accepts a passkey of whichever account and
  // answers its owner, so a caller that already has a person must compare the two.
  function verified(body: JsonRecord, purpose: string, deviceLabel: string): { personUid: string; challenge: string } {
    const credential = record(body.credential);
    const challenge = readChallenge(credential, 'webauthn.get');
    challenges.take(challenge, purpose);
    // Searches across accounts, because at sign-in the passkey is what tells who the person is.
    const passkey = [...keptPasskeys(network).byId.values()].find(({ credentialId }) => credentialId === credential.id);
    if (!passkey) refuse(404, 2210, 'That passkey is not on any account.');
    // Throws on a bad answer, so the count and the two "last used" fields change only after the
    // signature and the counter have passed.
    passkey.uses = verifyAssertion(credential, passkey);
    passkey.last_used_at = network.nowIso();
    passkey.last_used_device = deviceLabel;
    return { personUid: passkey.personUid, challenge };
  }

  // The act's JSON is part of the purpose, so `verify` must send the same act as `options`, with
  // its members in the same order. Without an act the purpose ends in `null`.
  const stepUpPurpose = ({ device, body }: PersonCall) => `step-up ${device.id} ${JSON.stringify(body.act ?? null)}`;

  // Names no credentials, since nobody is known yet; the authenticator has to offer its own for
  // the domain.
  network.openRoute('POST', 'thistlecomb/auth/passkey/options', ({ body }) => {
    requiredText(body, 'app');
    return { publicKey: { challenge: challenges.give('sign-in'), rpId: NETWORK_DOMAIN } };
  });

  network.openRoute('POST', 'thistlecomb/auth/passkey/verify', ({ body }) => {
    const claim = readDeviceClaim(body);
    const { personUid, challenge } = verified(body, 'sign-in', claim.label);
    // The device's proof is checked against the challenge that the passkey has just answered,
    // which ties both to one attempt.
    requireDeviceProof(claim, challenge, requiredText(body, 'device_proof'));
    return network.devices.signIn(network.directory.person(personUid), claim, { twoFactor: true }).answer;
  });

  network.personRoute('POST', 'session/step-up/passkey/options', (call) => {
    const allowCredentials = credentialList(network, call);
    if (allowCredentials.length === 0) refuse(409, 2210, 'Add a passkey to your account first.');
    return { publicKey: { challenge: challenges.give(stepUpPurpose(call)), rpId: NETWORK_DOMAIN, allowCredentials } };
  });

  network.personRoute('POST', 'session/step-up/passkey/verify', (call) => {
    const { body, device, person } = call;
    if (verified(body, stepUpPurpose(call), device.label).personUid !== person.uid) refusePasskey('it is not yours');
    // With an act, the answer is a proof for that act and the device's `twoFactorAt` stays as it
    // was. Without one, the whole device counts as freshly proven from now.
    if (body.act) return { act: issueActProof(network, device, record(body.act)) };
    device.twoFactorAt = network.now();
    return passThroughAnswer(network, call);
  });
}

export function passkeyRoutes(network: Network): void {
  network.features.add('passkeys');
  network.meParts.push({
    // A function, so that the methods follow the passkeys kept at the time of the call: "passkey"
    // appears with the first one and goes with the last.
    top: ({ person }) => ({
      step_up_methods: [
        ...(person.isAdmin ? ['code'] : []),
        ...(passkeysOf(network, person).length > 0 ? ['passkey'] : []),
      ],
    }),
  });
  // Both groups of routes share this one store, and the purposes keep their challenges apart.
  // Unlike the passkeys, it is not under `network.keep`.
  const challenges = new Challenges(network);
  accountRoutes(network, challenges);
  assertionRoutes(network, challenges);
}
