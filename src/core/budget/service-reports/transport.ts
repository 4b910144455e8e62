/** Calls for what only the network service holds. A read is kept for offline use; a repeated write is one action. */

import { randomUUID } from 'node:crypto';
import { sha256Hex } from '#core/base/hash';
import { perRun } from '#core/base/lifecycle';
import { type Refusal, refusal } from '#core/base/refusal';
import { accessOf } from '#core/identity/access';
import { budgetParts } from '#core/identity/features';
import { currentPersonUid } from '#core/identity/session-store';
import { type Answer, type FullAnswer, personRequest } from '#core/network/client';
import { NO_UID, uidOf } from '#core/network/company-calls';
import { companyUrl, personUrl } from '#core/network/endpoint';
import { NeedsSignIn } from '#core/network/errors';
import { primaryOf } from '#core/store/companies';
import { SERVICE_NAME } from '#shared/addresses';
import { getOrCreate } from '#shared/collections';
import { SECOND_MS } from '#shared/days';
import { isPositiveInteger, type JsonRecord } from '#shared/values';
import { keep, kept } from '../network/kept-answers';
import { unwordedSentence } from '../network/refusals';
import { dataOf, isSuccess } from '../network/transport';

export type ServiceRefusal = Refusal & { offline?: true };
export type ServiceRead<Data> = { ok: true; data: Data; at: string; offline: boolean } | ServiceRefusal;
export type ServiceWrite<Data = JsonRecord> = { ok: true; data: Data } | ServiceRefusal;

/** The uid of the company that a path belongs to; null for the person's own paths. */
type Scope = string | null;

const TIMEOUT_MS = 20 * SECOND_MS;
const BUDGET_OFF = 2870;
export const PERIOD_LOCKED = 2885;
export const FLEET_OFF = 2911;
const LOOK_AGAIN = `Look at the job again: ${SERVICE_NAME} refused it`;

const FIXED_SENTENCES: Record<number, string> = {
  2095: 'Your role in this company does not allow this',
  [BUDGET_OFF]: 'Budget v2 is not switched on for this company yet',
  [FLEET_OFF]: 'The fleet budget is not switched on',
  2914: 'One file covers at most 13 months — export the period in parts',
};

/** For a refusal that comes without words of its own. */
const SPARE_SENTENCES: Record<number, string> = {
  2105: `A photo has not reached ${SERVICE_NAME} yet — add it again`,
  2179: 'You read your own department’s lines only',
  [PERIOD_LOCKED]: 'This period is locked: nothing dated in it can change',
  2887: 'Lines still need the captain’s note before the report is sent',
  2907: LOOK_AGAIN,
  2908: LOOK_AGAIN,
  2909: LOOK_AGAIN,
  2910: 'This yacht’s budget is not yours to change from the fleet',
  2913: 'Look at the assumption set again',
};

/** By scope and path: what tells a step from the same step taken anew. */
const turns = perRun(() => new Map<string, string>());

function refusalSentence(code: number | null, status: number, message = ''): string {
  const known = code !== null && (FIXED_SENTENCES[code] ?? (message || SPARE_SENTENCES[code]));
  return known || unwordedSentence(code, status);
}

export function refusalOf({ code, status, message }: Pick<Answer, 'code' | 'status' | 'message'>): ServiceRefusal {
  return { ...refusal(refusalSentence(code, status, message), code), ...(status === 0 && { offline: true }) };
}

export function switchedOff(code: typeof BUDGET_OFF | typeof FLEET_OFF): ServiceRefusal {
  return refusal(refusalSentence(code, 404), code);
}

export function notMember(): ServiceRefusal {
  return refusal(`You are not a member of this company on ${SERVICE_NAME}`);
}

/** Runs the work with the company's uid, for a member, where the budget is switched on. */
export function asMember<Given>(
  id: unknown,
  work: (uid: string, mcId: number) => Promise<Given>,
): Promise<Given | ServiceRefusal> {
  const primary = isPositiveInteger(id) ? primaryOf(id) : 0;
  return accessOf(primary) ? withCompanyUid(primary, (uid) => work(uid, primary)) : Promise.resolve(notMember());
}

async function withCompanyUid<Given>(mcId: number, work: (uid: string) => Promise<Given>) {
  if (!budgetParts().budgetV2) return switchedOff(BUDGET_OFF);
  const uid = uidOf(mcId)?.toLowerCase();
  return uid ? work(uid) : refusal(NO_UID);
}

export function urlOf(uid: Scope, path: string): string {
  return uid === null ? personUrl(path) : companyUrl(uid, path);
}

/** The service answers by the person's role, so what it told one person is kept from the next to sign in here. */
function keyOfKept(uid: Scope, url: string): string {
  return `p3:0250:${uid ?? 'person'}:${sha256Hex(`${currentPersonUid()}|${url}`).slice(0, 24)}`;
}

/** An ended sign-in is answered like a lost connection: what was kept still shows. */
async function ask(...request: Parameters<typeof personRequest>): Promise<FullAnswer> {
  try {
    return await personRequest(...request);
  } catch (error) {
    if (!(error instanceof NeedsSignIn)) throw error;
    return { status: 0, data: null, message: '', code: null, body: null, etag: null };
  }
}

export async function read(uid: Scope, path: string): Promise<ServiceRead<JsonRecord>> {
  const url = urlOf(uid, path);
  const key = keyOfKept(uid, url);
  const before = kept(key);
  const headers = { ...(before?.etag && { 'if-none-match': before.etag }) };
  const answer = await ask('GET', url, uid, undefined, { headers, timeoutMs: TIMEOUT_MS });
  if (answer.status === 0 && before) return { ok: true, data: before.data, at: before.at, offline: true };
  const current = isSuccess(answer) ? { etag: answer.etag, data: dataOf(answer) } : answer.status === 304 && before;
  if (!current) return refusalOf(answer);
  return { ok: true, data: current.data, at: keep(key, current.etag, current.data).at, offline: false };
}

/** What the last good read answered, for what holds although the service refuses just now. */
export function lastRead(uid: Scope, path: string): JsonRecord | null {
  return kept(keyOfKept(uid, urlOf(uid, path)))?.data ?? null;
}

function actKey(uid: Scope, path: string, body: JsonRecord): string {
  return sha256Hex([uid ?? 'person', path, JSON.stringify(body)].join('|')).slice(0, 40);
}

/** The service takes two writes with one key for one action. The key is that of the body, or of another record. */
export async function write(
  uid: Scope,
  path: string,
  body: JsonRecord,
  keyBody: JsonRecord = body,
): Promise<ServiceWrite> {
  const headers = { 'idempotency-key': actKey(uid, path, keyBody) };
  const answer = await ask('POST', urlOf(uid, path), uid, body, { headers, timeoutMs: TIMEOUT_MS });
  return isSuccess(answer) ? { ok: true, data: dataOf(answer) } : refusalOf(answer);
}

/** For a step that can be undone and taken again: once one has succeeded, the next is an action of its own. */
export async function writeAnew(uid: Scope, path: string, body: JsonRecord): Promise<ServiceWrite> {
  const place = urlOf(uid, path);
  const turn = getOrCreate(turns(), place, randomUUID);
  const answer = await write(uid, path, body, { ...body, turn });
  if (answer.ok) turns().delete(place);
  return answer;
}

/** For when something else has changed what the step does: taken again, it is a new action, whatever came of the last. */
export function startAnew(uid: Scope, path: string): void {
  turns().delete(urlOf(uid, path));
}

function lacks(data: JsonRecord, member: string): boolean {
  return typeof data[member] !== 'object' || data[member] === null;
}

/** An answer without the member that it is about is no answer. */
export function withMember<Data>(answer: ServiceRead<JsonRecord>, member: keyof NonNullable<Data> & string) {
  if (answer.ok && lacks(answer.data, member)) return wrongShape();
  return answer as ServiceRead<NonNullable<Data>>;
}

export function withWrittenMember<Data>(answer: ServiceWrite, member: keyof Data & string): ServiceWrite<Data> {
  if (answer.ok && lacks(answer.data, member)) return wrongShape();
  return answer as ServiceWrite<Data>;
}

function wrongShape(): ServiceRefusal {
  return refusal(`${SERVICE_NAME} answered something else than was asked`);
}
