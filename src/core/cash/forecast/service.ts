/** What the forecast and the funding requests share: the call to the service, its words, and the last good answers. */
import { emit } from '#bridge/events';
import { perRun } from '#core/base/lifecycle';
import { log } from '#core/base/log';
import { currentPersonUid } from '#core/identity/session-store';
import { personRequest } from '#core/network/client';
import { uidOf } from '#core/network/company-calls';
import { companyUrl } from '#core/network/endpoint';
import { primaryOf } from '#core/store/companies';
import { bestEffort, jsonSetting } from '#core/store/settings';
import { SERVICE_NAME } from '#shared/addresses';
import { errorText } from '#shared/errors';
import { isKeyOf, isRecord, type JsonRecord, record, text, textOrNull } from '#shared/values';

export const OFFLINE = `No connection to ${SERVICE_NAME} — try again when you are online.`;
export const UNREADABLE = `${SERVICE_NAME}’s answer could not be read.`;

/**
 * Own words for the service's codes, used by `wordsOf` when its message says nothing. `cancel`
 * also takes 2873 from here before it asks the service.
 */
export const WORDS = {
  2870: 'Budget v2 is not switched on for this yacht yet.',
  2889: `${SERVICE_NAME} did not take that — read Cash again and try once more.`,
  2912: 'This funding request has moved on since — read Requests again.',
  2873: 'Say why the funding request is cancelled.',
  2926: 'No operating account in the plan’s currency: add the operating account in Banking first.',
  2930: 'Confirm with Touch ID or your passkey first.',
  2095: 'Your role on this yacht does not include this.',
  2915: 'The cash rules are changed by a person who manages people.',
  2706: 'Publish your receiving account on Tolvik first. You find it in Bank, under “Account holder”.',
};

/** A company as the signed-in person asks for it. Both uids are in lower case. */
export interface CashCompany {
  primary: number;
  uid: string;
  person: string;
}

export interface Reply {
  ok: boolean;
  /** 0 when no answer came. */
  status: number;
  etag: string | null;
  data: JsonRecord;
  code: number | null;
  message: string;
  details: unknown;
}

export interface StoredCopy {
  person: string;
  etag: string | null;
  /** When the service last gave or confirmed it. */
  at: number;
  /** As it came, so that a later version reads it by its own rules. */
  data: JsonRecord;
}

/**
 * Copies already loaded or saved, in front of the settings. The keys do not name the person, so
 * `loadCopy` has to compare `person` on each hit.
 */
const copies = perRun(() => new Map<string, StoredCopy>());

/**
 * Null when the company has no uid or nobody is signed in. Lower case matters because the uid
 * becomes part of the storage key: another spelling would miss the copy.
 */
export function companyOf(mcId: number): CashCompany | null {
  const primary = primaryOf(mcId);
  const uid = uidOf(primary)?.toLowerCase();
  const person = currentPersonUid();
  return uid && person ? { primary, uid, person } : null;
}

/** Throws only when the person's sign-in is not active. */
export async function callService(
  method: 'GET' | 'POST',
  uid: string,
  path: string,
  { body, etag }: { body?: object; etag?: string | null } = {},
): Promise<Reply> {
  // An empty or missing etag sends no condition, so the service gives the full answer and not a
  // 304.
  const headers: Record<string, string> = etag ? { 'if-none-match': etag } : {};
  const answer = await personRequest(method, companyUrl(uid, path), uid, body, { headers });
  const json = record(answer.body);
  const error = record(json.error);
  // Takes the content from `data` when the body has that member, and otherwise the body itself, so
  // callers need not know which form came. A 304 is not `ok`; `readForecast` looks at the status
  // for it.
  return {
    ok: answer.status >= 200 && answer.status < 300,
    status: answer.status,
    etag: answer.etag,
    data: record('data' in json ? json.data : json),
    code: answer.code,
    message: text(error.message) || answer.message,
    details: error.details ?? null,
  };
}

/** The service's own words come first, unless they say nothing. */
export function wordsOf({ status, message, code }: Reply): string {
  // Comes first because no answer has no words of its own.
  if (status === 0) return OFFLINE;
  const generic = `${SERVICE_NAME} answered`;
  // A bare `OK` or the generic “answered” phrase says nothing to a person. Code 2912 with `OK`
  // therefore gives the text from `WORDS`, and an unknown code with status 500 gives the generic
  // phrase ending in 500.
  if (message !== '' && message !== 'OK' && !message.startsWith(generic)) return message;
  return isKeyOf(code, WORDS) ? WORDS[code] : `${generic} ${status}`;
}

/**
 * Names the primary company whichever id was given, so listeners must compare with the primary id.
 */
export function announceChange(mcId: number): void {
  emit('cashCallsChanged', primaryOf(mcId));
}

function settingOf(key: string) {
  return jsonSetting<StoredCopy>(key, (stored) => {
    const { person, etag, at, data } = record(stored);
    // A stored value without person, time or data reads as no copy. The etag may be missing: such
    // a copy can still be shown, but the next read cannot ask whether it has changed.
    const isCopy = typeof person === 'string' && typeof at === 'number' && isRecord(data);
    return isCopy ? { person, etag: textOrNull(etag), at, data } : null;
  });
}

/**
 * One place per company and view, whoever is signed in. A second person's save replaces the first
 * one's copy.
 */
function keyOf(uid: string, what: string): string {
  return `cash0250:${uid}:${what}`;
}

/** Another person's copy is never used. */
export function loadCopy({ uid, person }: CashCompany, what: string): StoredCopy | null {
  const key = keyOf(uid, what);
  const held = copies().get(key);
  // A copy held for somebody else is not returned; the settings are looked at next, under the same
  // check.
  if (held?.person === person) return held;
  const stored = bestEffort(settingOf(key)).get();
  if (stored?.person !== person) return null;
  copies().set(key, stored);
  return stored;
}

export function saveCopy({ uid, person }: CashCompany, what: string, answer: Omit<StoredCopy, 'person'>): StoredCopy {
  const key = keyOf(uid, what);
  const copy = { ...answer, person };
  // Memory is written first, so when the settings fail the copy still serves later reads. The
  // failure is only logged, and the caller gets its answer.
  copies().set(key, copy);
  try {
    settingOf(key).set(copy);
  } catch (error) {
    log.warn(`[cash] not kept: ${errorText(error, 120)}`);
  }
  return copy;
}
