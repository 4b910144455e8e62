/** Calls for what only the network service holds. A read is kept for offline use; a repeated write is one action. */
import { sha256Hex } from '#core/base/hash';
import { keep, kept } from '#core/budget/network/kept-answers';
import { dataOf, isSuccess } from '#core/budget/network/transport';
import { type BudgetRefusal, refusal } from '#core/budget/refusal';
import { budgetParts } from '#core/identity/features';
import { type FullAnswer, personRequest } from '#core/network/client';
import { uidOf } from '#core/network/company-calls';
import { companyUrl } from '#core/network/endpoint';
import { SERVICE_NAME } from '#shared/addresses';
import { SECOND_MS } from '#shared/days';
import type { JsonRecord } from '#shared/values';

export type Phase3Refusal = BudgetRefusal & { offline?: true };
/**
 * The time in "at" belongs to the kept copy, so with offline true it tells the page how old the
 * data is.
 */
export type Phase3Read<Data> = { ok: true; data: Data; at: string; offline: boolean } | Phase3Refusal;
export type Phase3Write<Data = JsonRecord> = { ok: true; data: Data } | Phase3Refusal;

const TIMEOUT_MS = 20 * SECOND_MS;
const BUDGET_OFF = 2870;
const LOOK_AGAIN = `Look at the job again: ${SERVICE_NAME} refused it`;

/**
 * These win over whatever the service wrote, whereas the spare sentences below are used only when
 * its message is empty.
 */
const FIXED_SENTENCES: Record<number, string> = {
  2095: 'Your role in this company does not allow this',
  [BUDGET_OFF]: 'Budget v2 is not switched on for this company yet',
  2911: 'The fleet budget is not switched on',
  2914: 'One file covers at most 13 months — export the period in parts',
};

/** For a refusal that comes without words of its own. */
const SPARE_SENTENCES: Record<number, string> = {
  2105: `A photo has not reached ${SERVICE_NAME} yet — add it again`,
  2179: 'You read your own department’s lines only',
  2885: 'This period is locked: nothing dated in it can change',
  2887: 'Lines still need the captain’s note before the report is sent',
  2907: LOOK_AGAIN,
  2908: LOOK_AGAIN,
  2909: LOOK_AGAIN,
  2910: 'This yacht’s budget is not yours to change from the fleet',
  2913: 'Look at the assumption set again',
};

/**
 * A code decides first, then the status, and status 0 means that no answer came. Code 2095 gives
 * its fixed sentence even with a message; code 2907 gives the message if there is one, otherwise
 * the sentence to look at the job again. The || matters, because an empty message must fall
 * through to the spare sentence.
 */
function phase3Sentence(code: number | null, status: number, message = ''): string {
  if (code !== null)
    return FIXED_SENTENCES[code] ?? (message || SPARE_SENTENCES[code] || `${SERVICE_NAME} refused it (${code})`);
  if (status !== 0) return `${SERVICE_NAME} answered ${status}`;
  return `No connection to ${SERVICE_NAME} — this step needs it. Try again when you are online.`;
}

/**
 * Spreading false adds nothing, so offline is absent, not false, on a refusal that the service did
 * answer.
 */
export function refusalOf({ code, status, message }: FullAnswer): Phase3Refusal {
  return { ...refusal(phase3Sentence(code, status, message), code), ...(status === 0 && { offline: true }) };
}

/** Runs the work with the company's uid, where the budget is switched on. */
export async function withCompanyUid<Answer>(mcId: number, work: (uid: string) => Promise<Answer>) {
  if (!budgetParts().budgetV2) return refusal(phase3Sentence(BUDGET_OFF, 404), BUDGET_OFF);
  const uid = uidOf(mcId)?.toLowerCase();
  return uid ? work(uid) : refusal('This company has no Tolvik UID yet');
}

/**
 * Asks with the etag of the kept answer, so that unchanged data need not be sent again, and falls
 * back on the kept answer when there is no connection.
 */
export async function read(uid: string, path: string): Promise<Phase3Read<JsonRecord>> {
  const url = companyUrl(uid, path);
  // The uid and the hashed address are both in the key, so the answers of two companies or two
  // queries do not replace each other.
  const key = `p3:0250:${uid}:${sha256Hex(url).slice(0, 24)}`;
  const before = kept(key);
  const headers = { ...(before?.etag && { 'if-none-match': before.etag }) };
  const answer = await personRequest('GET', url, uid, undefined, { headers, timeoutMs: TIMEOUT_MS });
  // Only a missing connection is covered by the kept answer. A refusal by the service is passed on
  // even when an older copy exists.
  if (answer.status === 0 && before) return { ok: true, data: before.data, at: before.at, offline: true };
  // A 304 has no body of its own, so the kept etag and data stand in for it. A 304 with nothing
  // kept ends as a refusal.
  const current = isSuccess(answer) ? { etag: answer.etag, data: dataOf(answer) } : answer.status === 304 && before;
  if (!current) return refusalOf(answer);
  // An answer confirmed by a 304 is kept again as well, and the time reported is the one that this
  // call to keep returns.
  return { ok: true, data: current.data, at: keep(key, current.etag, current.data).at, offline: false };
}

/**
 * The same company, path and body give the same key, which lets the service recognise a repeated
 * write. JSON.stringify follows the order of the fields, so the same values in another order count
 * as a different action.
 */
function actKey(uid: string, path: string, body: JsonRecord): string {
  return sha256Hex([uid, path, JSON.stringify(body)].join('|')).slice(0, 40);
}

/**
 * Nothing is stored for later: without a connection the caller gets a refusal marked offline and
 * has to send the write again.
 */
export async function write(uid: string, path: string, body: JsonRecord): Promise<Phase3Write> {
  const headers = { 'idempotency-key': actKey(uid, path, body) };
  const answer = await personRequest('POST', companyUrl(uid, path), uid, body, { headers, timeoutMs: TIMEOUT_MS });
  return isSuccess(answer) ? { ok: true, data: dataOf(answer) } : refusalOf(answer);
}
