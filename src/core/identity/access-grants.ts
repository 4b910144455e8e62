/** Asks from the person's iPhone for the access to a Revolut or Wise connection that this Mac holds. */
import { SERVICE_NAME } from '#shared/addresses';
import { isKeyOf, isOneOf, isRecord, list, oneOf, record, textOrNull } from '#shared/values';

const GRANT_KINDS = ['revolut', 'wise'] as const;
/**
 * Both lists serve twice: parseGrant checks incoming values against them at run time, and
 * BankAccessGrant derives its unions from them.
 */
const GRANT_STATES = ['requested', 'sealed', 'claimed', 'cancelled', 'expired'] as const;
const MAX_LABEL_LENGTH = 120;

export interface GrantDevice {
  label: string | null;
  app: string;
  this_device: boolean;
}

export interface BankAccessGrant {
  grant_id: string;
  company_uid: string;
  connection_uid: string;
  kind: (typeof GRANT_KINDS)[number];
  state: (typeof GRANT_STATES)[number];
  /** The device that asks. */
  to: GrantDevice | null;
  /** The device that answers. */
  from: GrantDevice | null;
  /** The asking device's key, to which the access is sealed. */
  seal_pubkey: string;
  fingerprint: string | null;
  requested_at: string | null;
  expires_at: string | null;
}

/**
 * Null unless the value is a record. Inside one, nothing is rejected: a label of 200 characters is
 * cut to 120, and a missing app becomes an empty text.
 */
function parseDevice(value: unknown): GrantDevice | null {
  if (!isRecord(value)) return null;
  return {
    label: textOrNull(value.label)?.slice(0, MAX_LABEL_LENGTH) ?? null,
    app: textOrNull(value.app) ?? '',
    this_device: value.this_device === true,
  };
}

/**
 * Null when the id, the kind, a uid or the key is unusable. Other faults don't reject the ask: an
 * unknown state becomes 'expired', and a missing device becomes null.
 */
export function parseGrant(value: unknown): BankAccessGrant | null {
  const given = record(value);
  const { grant_id, kind, company_uid, connection_uid, seal_pubkey } = given;
  // The id must already be 32 lowercase hex digits. Unlike the two uids below, it is not
  // lowercased, so one in capitals is refused.
  if (typeof grant_id !== 'string' || !/^[0-9a-f]{32}$/.test(grant_id) || !isOneOf(kind, GRANT_KINDS)) return null;
  if (typeof company_uid !== 'string' || typeof connection_uid !== 'string' || typeof seal_pubkey !== 'string')
    return null;
  return {
    grant_id,
    company_uid: company_uid.toLowerCase(),
    connection_uid: connection_uid.toLowerCase(),
    kind,
    // An ask in a state that this version does not know must never be answered.
    state: oneOf(given.state, GRANT_STATES) ?? 'expired',
    to: parseDevice(given.to),
    from: parseDevice(given.from),
    seal_pubkey,
    fingerprint: textOrNull(given.fingerprint),
    requested_at: textOrNull(given.requested_at),
    expires_at: textOrNull(given.expires_at),
  };
}

/** The asks that still wait for an answer. */
export function parseRequests(data: unknown): BankAccessGrant[] {
  // A malformed entry gives null, then an empty array, which flatMap drops without losing the
  // other entries. The state is compared after parsing, so an unknown one, by then 'expired',
  // falls out too.
  return list(record(data).requests)
    .flatMap((entry) => parseGrant(entry) ?? [])
    .filter((grant) => grant.state === 'requested');
}

/**
 * Whatever is not 'wise' is called Revolut.
 */
export function bankWord(kind: string): 'Wise' | 'Revolut' {
  return kind === 'wise' ? 'Wise' : 'Revolut';
}

export function grantCodeWords(code: number | null, kind = 'revolut'): string {
  const bank = bankWord(kind);
  // Built on each call, as two of the sentences carry the bank's name.
  const words = {
    2689: 'Sharing bank access between your devices is not on yet.',
    2690: `This Mac doesn’t hold the ${bank} access ${SERVICE_NAME} asked about.`,
    2691: `${bank} access can’t be passed on like this (the bank’s rules).`,
    2692: 'The request expired or was already answered — ask again on the iPhone.',
    2683: 'That request is another person’s.',
    2694: 'That access is for another device.',
    2095: 'Your role in this company does not allow this — ask a manager.',
  };
  // A code outside the table gets the general sentence.
  return isKeyOf(code, words) ? words[code] : `${SERVICE_NAME} did not take it — try again in a moment.`;
}
