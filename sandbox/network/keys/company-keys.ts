/** The older way in: a request signed with the key of a company's sync passphrase, with no person behind it. */
import type { StandInContext } from '#sandbox/frame/stand-in';
import { ANSWER_CODES } from '#shared/answer-codes';
import { MINUTE_MS, SECOND_MS } from '#shared/days';
import { LABELS } from '#shared/labels';
import { text } from '#shared/values';
import { hashHex, isSignedBy } from '../crypto';
import type { Person } from '../directory';
import { refuse } from '../refusals';
import type { Device, SignedRequest } from '../sign-in/devices';

export const INGEST_KEY = 'sandbox-ingest-key';
const CLOCK_TOLERANCE_MS = 5 * MINUTE_MS;

/** Every other family of routes needs a person. */
const KEY_FAMILIES = new Set([
  'access-events',
  'annotations',
  'bank-lease',
  'budgets',
  'counterparties',
  'events',
  'invoices',
  'key',
  'notes',
  'records',
  'secrets',
  'statement-cert',
  'vault',
]);

export function requireIngestKey({ headers }: SignedRequest): void {
  if (headers.get('authorization') !== `Bearer ${INGEST_KEY}`) refuse(401, null, 'The ingest key is not valid.');
}

export function isSignedWithCompanyKey({ headers }: SignedRequest): boolean {
  return headers.has('X-Tolvik-Pubkey') && !headers.has('X-Tolvik-Sig-V');
}

/** What the signature calls the route: its family, or in the vault its whole path. */
function routeWord({ path }: SignedRequest): string {
  const [family = '', ...rest] = path.replace(/\?.*/, '').split('/').slice(2);
  if (!KEY_FAMILIES.has(family)) refuse(401, ANSWER_CODES.sessionExpired, 'Sign in to do this.');
  return family === 'vault' ? [family, ...rest].join('/') : family;
}

/**
 * The key that holds something after a write, or null when the write must be refused. The first to write holds it, and
 * hands it over by signing the new key's write too.
 */
export function nextHolder(holder: string | undefined, message: string, headers: Headers): string | null {
  function signer(prefix: string): string | null {
    const key = text(headers.get(`${prefix}Pubkey`));
    return isSignedBy(key, message, text(headers.get(`${prefix}Sig`))) ? key : null;
  }
  const key = signer('X-Tolvik-');
  return !holder || key === holder || signer('X-Tolvik-Old-') === holder ? key : null;
}

export class CompanyKeys {
  /** The public key that each company's requests are signed with. */
  readonly registered: Map<string, string>;
  /** The public key that holds each company's directory entry. */
  readonly owners: Map<string, string>;
  readonly #now: () => number;

  constructor(keep: StandInContext['keep'], now: () => number) {
    this.registered = keep('network.company-keys', () => new Map());
    this.owners = keep('network.ledger-owner-keys', () => new Map());
    this.#now = now;
  }

  /** The first key stays, until the company's directory entry has been handed over to another. */
  register(request: SignedRequest, companyUid: string): { first: boolean } {
    requireIngestKey(request);
    const key = this.#signer(request, companyUid);
    const held = this.registered.get(companyUid);
    if (held && key !== held && key !== this.owners.get(companyUid)) refuse(403, null, 'Owned by a different key.');
    this.registered.set(companyUid, key);
    return { first: !held };
  }

  /** Routes ask who is calling, so the key's holder stands in for a person on a device. */
  authenticate(request: SignedRequest, companyUid: string): { person: Person; device: Device } {
    const publicKey = this.#signer(request, companyUid);
    if (publicKey !== this.registered.get(companyUid)) refuse(403, null, 'This key is not the company’s.');
    const header = (name: string): string => text(request.headers.get(name));
    const person: Person = {
      uid: companyUid,
      name: 'Company key',
      emails: [],
      password: '',
      secondFactor: 'none',
      authenticatorCode: '',
      isAdmin: false,
    };
    const device: Device = {
      id: 0,
      personUid: companyUid,
      installationId: header('X-Tolvik-Device'),
      publicKey,
      label: header('X-Tolvik-Device-Label'),
      app: header('X-Tolvik-App'),
      signedInAt: this.#now(),
      lastSeenAt: this.#now(),
      twoFactorAt: null,
      state: 'active',
    };
    return { person, device };
  }

  /** Checks signature and time, and answers the public key. */
  #signer(request: SignedRequest, companyUid: string): string {
    const { method, headers, bytes } = request;
    const [key, timestamp] = [text(headers.get('X-Tolvik-Pubkey')), text(headers.get('X-Tolvik-Ts'))];
    const message = [LABELS.signedRequest, 'v1', companyUid, method, routeWord(request), timestamp, hashHex(bytes)];
    if (!isSignedBy(key, message.join('|'), text(headers.get('X-Tolvik-Sig'))))
      refuse(401, ANSWER_CODES.badSignature, 'The signature is not valid.');
    if (!/^\d+$/.test(timestamp) || Math.abs(Number(timestamp) * SECOND_MS - this.#now()) > CLOCK_TOLERANCE_MS)
      refuse(401, ANSWER_CODES.clockSkew, 'The request’s time is too far from ours.');
    return key;
  }
}
