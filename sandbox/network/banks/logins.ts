/** People's portal logins for a company's bank connections. Each is released to its own person, sealed to one device. */
import { HOUR_MS, MINUTE_MS } from '#shared/days';
import { sealFor } from '../keys/enc-keys';
import type { CompanyCall, Network } from '../network';
import { refuse, requiredText } from '../refusals';

const PROOF_LIFE_MS = 10 * MINUTE_MS;
const MAX_RELEASES_PER_HOUR = 10;

export interface SavedLogin {
  companyUid: string;
  personUid: string;
  connectionUid: string;
  username: string;
  passwordSha512: string;
  state: 'active' | 'reenter';
  storedAt: string;
  releasedAt: number[];
}

/**
 * 'anna' becomes 'an•••'. The number of dots is fixed, so the hint does not tell how long the name
 * is.
 */
const hintOf = (username: string) => `${username.slice(0, 2)}•••`;
/**
 * The person is part of the key, so two people can each save a login for the same connection
 * without overwriting one another.
 */
const keyOf = ({ company, person, param }: CompanyCall) => `${company.uid}/${person.uid}/${param('conn')}`;

export function bankLoginRoutes(network: Network) {
  const logins = network.keep('network.bankLogins', () => new Map<string, SavedLogin>());
  const of = (company: { uid: string }) => [...logins.values()].filter(({ companyUid }) => companyUid === company.uid);
  const ownOf = (company: { uid: string }, person: { uid: string }) =>
    of(company).filter(({ personUid }) => personUid === person.uid);
  /** With `asksProof`, saving and releasing need a second factor proven on the device in the last ten minutes. */
  const handle = { asksProof: false, of };

  network.features.add('bank_logins');
  network.meParts.push({
    company({ company }, { person }) {
      // A login is in exactly one of the two lists, since its state is either 'active' or
      // 'reenter'.
      const uidsIn = (wanted: SavedLogin['state']) =>
        ownOf(company, person)
          .filter(({ state }) => state === wanted)
          .map(({ connectionUid }) => connectionUid);
      return { bank_logins: uidsIn('active'), bank_logins_reenter: uidsIn('reenter') };
    },
  });

  function requireProof({ device }: CompanyCall): void {
    // A device that never proved a second factor counts as having done so at time zero, which is
    // far too long ago. At exactly ten minutes a proof still holds.
    const isRecent = network.now() - (device.twoFactorAt ?? 0) <= PROOF_LIFE_MS;
    if (handle.asksProof && !isRecent) refuse(403, 2212, 'Confirm that it is you first.');
  }

  function savedFor(call: CompanyCall): SavedLogin {
    return logins.get(keyOf(call)) ?? refuse(404, 2284, 'No login is saved for this connection.');
  }

  network.companyRoute('GET', 'connections/logins', 'bank.hold', ({ company, person }) => ({
    items: ownOf(company, person).map(({ connectionUid, username, state, storedAt, releasedAt }) => ({
      connection_uid: connectionUid,
      bank_kind: company.bankConnections.find(({ connection_uid }) => connection_uid === connectionUid)?.bank_kind,
      username_hint: hintOf(username),
      state,
      stored_at: storedAt,
      last_released_at: releasedAt.map((at) => new Date(at).toISOString()).at(-1),
    })),
  }));

  network.companyRoute('PUT', 'connections/:conn/login', 'bank.hold', (call) => {
    requireProof(call);
    const username = requiredText(call.body, 'username');
    const passwordSha512 = requiredText(call.body, 'password_sha512');
    if (!/^[0-9a-f]{128}$/.test(passwordSha512)) refuse(422, null, 'The password_sha512 field is not a digest.');
    // Replaces the whole record. This is how a login in 'reenter' becomes active again.
    logins.set(keyOf(call), {
      companyUid: call.company.uid,
      personUid: call.person.uid,
      connectionUid: call.param('conn'),
      username,
      passwordSha512,
      state: 'active',
      storedAt: network.nowIso(),
      releasedAt: [],
    });
    return { username_hint: hintOf(username) };
  });

  network.companyRoute('DELETE', 'connections/:conn/login', 'bank.hold', (call) => {
    // Called only for its 404, as deleting a missing key would pass silently.
    savedFor(call);
    logins.delete(keyOf(call));
    return {};
  });

  network.companyRoute('POST', 'connections/:conn/login/release', 'bank.hold', (call) => {
    const login = savedFor(call);
    // Comes before the proof, so nobody is made to confirm for a login that cannot be released
    // anyway.
    if (login.state === 'reenter') refuse(409, 2285, 'The saved login must be entered again.');
    requireProof(call);
    // A sliding hour, not a clock hour: a release at 10:20 stops counting at 11:20 exactly. With
    // ten still inside it the next is refused.
    const recent = login.releasedAt.filter((at) => network.now() - at < HOUR_MS);
    if (recent.length >= MAX_RELEASES_PER_HOUR) refuse(429, 2286, 'The login was released too often.');
    // Sealed for the device that asks. The release is counted only afterwards, so a sealing that
    // throws uses up none of the ten.
    const sealed = sealFor(network, call.device, { username: login.username, password_sha512: login.passwordSha512 });
    // Stores the pruned list, which thus never grows beyond ten times.
    login.releasedAt = [...recent, network.now()];
    return { sealed };
  });

  network.companyRoute('POST', 'connections/:conn/login/refused', 'bank.hold', (call) => {
    // The login is kept but held back: release answers 409 until the person saves it anew.
    savedFor(call).state = 'reenter';
    return {};
  });

  return handle;
}
