/** Keys that the maker has set up for a company. Each device gets them sealed to its own key. */
import { createPrivateKey, X509Certificate } from 'node:crypto';
import { getOrCreate } from '#shared/collections';
import type { JsonRecord } from '#shared/values';
import { hashHex } from '../crypto';
import type { Network } from '../network';
import { refuse, requiredText } from '../refusals';
import { sealFor } from './enc-keys';

/**
 * Keeps a list of keys for each company and hands them out sealed to the calling device. The
 * reading route filters the list by the caller's abilities and passes each value to `sealFor`, so
 * a device must have registered its own sealing key before it can read a list that is not empty.
 * The two writing routes work on the same lists: one renews the token of a key that is already
 * there, the other adds or replaces a key that a person brings with a certificate. The returned
 * `of` gives out these same arrays, so a change made through it shows in the next answer.
 */
export interface SetupKey {
  kind: 'claude' | 'revolut' | 'wise';
  /** "tolvik" for a model key that serves all of a person's companies. */
  scope?: 'tolvik' | 'company';
  connection_uid?: string;
  /** What the box holds. */
  value: JsonRecord;
  set_by?: string;
  set_at?: string;
}

/**
 * The hash follows the order of the fields as well as their values, because `JSON.stringify` keeps
 * insertion order.
 */
function fingerprintOf(value: JsonRecord): string {
  return hashHex(JSON.stringify(value)).slice(0, 16);
}

function requireOwnCertificate(body: JsonRecord): void {
  const certificate = new X509Certificate(requiredText(body, 'certificate_pem'));
  if (!certificate.checkPrivateKey(createPrivateKey(requiredText(body, 'private_key_pem')))) {
    refuse(422, 2273, 'The certificate does not belong to the key.');
  }
}

export function setupKeyRoutes(network: Network) {
  network.features.add('revolut_self_setup');
  const byCompany = network.keep('network.setupKeys', () => new Map<string, SetupKey[]>());
  /** The company's list, to be changed in place. */
  const of = (companyUid: string): SetupKey[] => getOrCreate(byCompany, companyUid, () => []);

  network.companyRoute('GET', 'secrets', 'member', ({ company, device, can }) => {
    // A caller without the ability gets a shorter list and no refusal. With `docs.add` alone, only
    // the claude keys are left.
    const allowed = of(company.uid).filter(({ kind }) => can(kind === 'claude' ? 'docs.add' : 'bank.hold'));
    // `value` is taken out before the spread, so the plain secret stays out of the answer.
    const items = allowed.map(({ value, ...key }) => ({
      ...key,
      fingerprint: fingerprintOf(value),
      sealed: sealFor(network, device, value),
    }));
    return { items };
  });

  network.companyRoute('POST', 'secrets/revolut/:connection', 'bank.hold', ({ company, body, param }) => {
    const key = of(company.uid).find(
      ({ kind, connection_uid }) => kind === 'revolut' && connection_uid === param('connection'),
    );
    if (!key) refuse(404, null, 'No keys are set up for this connection.');
    const { consent_at, refresh_expires_at } = body;
    // The spread comes first, so fields such as `client_id` survive and only these three change. A
    // `consent_at` that the body leaves out becomes undefined and clears the earlier one.
    key.value = { ...key.value, refresh_token: requiredText(body, 'refresh_token'), consent_at, refresh_expires_at };
    return {};
  });

  network.companyRoute('POST', 'secrets/revolut/:connection/self', 'bank.hold', ({ company, person, body, param }) => {
    const connectionUid = param('connection');
    const known = company.bankConnections.find(({ connection_uid }) => connection_uid === connectionUid);
    if (known && known.bank_kind !== 'revolut') refuse(409, 2272, 'The connection belongs to another bank.');
    if (!body.client_id || !body.issuer) refuse(422, 2271, 'The client id and the issuer are required.');
    requireOwnCertificate(body);

    const keys = of(company.uid);
    const earlier = keys.find(({ connection_uid }) => connection_uid === connectionUid);
    // The same client keeps what was stored, so an earlier `refresh_token` makes the consent
    // "given". Another `client_id` starts from nothing.
    const consent = earlier && earlier.value.client_id === body.client_id ? earlier.value : {};
    const stamp = { set_by: person.name, set_at: network.nowIso() };
    const value = { ...consent, ...body };
    if (earlier) Object.assign(earlier, stamp, { value });
    else keys.push({ kind: 'revolut', connection_uid: connectionUid, value, ...stamp });
    return {
      ...stamp,
      fingerprint: fingerprintOf(value),
      consent: value.refresh_token ? 'given' : 'needed',
      new_connection: !known,
      replaced: earlier !== undefined,
    };
  });

  return { of };
}
