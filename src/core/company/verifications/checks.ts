/** Identity and company checks. The network service runs them with the provider, whose key never reaches this Mac. */

import { perRun } from '#core/base/lifecycle';
import { log } from '#core/base/log';
import { refusal } from '#core/base/refusal';
import { currentPersonUid } from '#core/identity/session-store';
import { type Answer, personCall } from '#core/network/client';
import { uidOf } from '#core/network/company-calls';
import { companyUrl } from '#core/network/endpoint';
import { primaryOf } from '#core/store/companies';
import { SERVICE_NAME } from '#shared/addresses';
import { SingleFlights } from '#shared/async';
import { getOrCreate } from '#shared/collections';
import type { Verification, VerificationAnswer, VerificationOp } from '#shared/company/verification';
import { SECOND_MS } from '#shared/days';
import { errorText, NO_INTERNET } from '#shared/errors';
import {
  clippedOrNull,
  idOf,
  isKeyOf,
  isRecord,
  isUuid,
  type JsonRecord,
  lowerOrNull,
  numberOr,
  record,
  recordOrNull,
  textOrNull,
} from '#shared/values';

/** A managed client's id or, for the person's own check, a company uid. */
type CompanyRef = number | string;

/** Without a body it is a GET. */
interface CheckRequest {
  /**
   * Follows `verifications` in the address and starts with a slash; empty for the list itself.
   */
  path: string;
  body?: JsonRecord;
  /**
   * How long to wait for the answer, 20 when left out. The slower operations set their own.
   */
  seconds?: number;
}

/**
 * `listed` is kept apart from the two checks, because two nulls alone could mean either that there
 * are none or that nobody has asked yet.
 */
interface Known {
  kyb: Verification | null;
  registry: Verification | null;
  listed: boolean;
}

/** Both by `ownKey`. */
const memory = perRun(() => ({
  known: new Map<string, Known>(),
  listings: new SingleFlights<string, VerificationAnswer>(),
}));

/** The service tells few people about a company's checks, so what one was told is not for the next who signs in. */
function ownKey(mcId: number): string {
  return `${currentPersonUid()} ${primaryOf(mcId)}`;
}

/**
 * The blank entry is stored as well as returned, so a caller may write a check straight into the
 * result.
 */
function knownOf(key: string): Known {
  return getOrCreate(memory().known, key, () => ({ kyb: null, registry: null, listed: false }));
}

/**
 * A check without a readable date gives NaN, which becomes 0, so it counts as older than any dated
 * one.
 */
function momentOf({ decided_at, requested_at }: Verification): number {
  return Date.parse(decided_at ?? requested_at ?? '') || 0;
}

/** The best that is known of the company: its latest check, or an approved register lookup that is at least as recent. */
export function kybOf(mcId: number): Verification | null {
  // On equal moments the register lookup wins. One that is not approved is never returned, even
  // when there is no other check; the answer is then null.
  const { kyb, registry } = knownOf(ownKey(mcId));
  return registry?.state === 'approved' && (!kyb || momentOf(registry) >= momentOf(kyb)) ? registry : kyb;
}

/** Whether the company's checks have been listed since the core started. */
export function kybKnown(mcId: number): boolean {
  return knownOf(ownKey(mcId)).listed;
}

/**
 * A 404 without a code means that the service does not have the route; with a code it is an
 * ordinary refusal and keeps the service's message.
 */
function answerOf({ status, data, message, code }: Answer): VerificationAnswer {
  if (status >= 200 && status < 300) return { ok: true, data: recordOrNull(data) };
  if (status === 404 && code === null) return refusal(`${SERVICE_NAME} does not run verifications yet.`);
  return refusal(message || `${SERVICE_NAME} answered ${status}`, code);
}

function failureWords(error: unknown): string {
  // `fetch` fails with a TypeError, and no sentence, when it reaches nobody.
  return error instanceof TypeError ? NO_INTERNET : errorText(error) || NO_INTERNET;
}

/**
 * A number is resolved to its primary's uid, while a text is taken as the uid itself. Having a
 * body is what makes the call a POST, so operations with nothing to say still pass `{}`.
 */
async function send(company: CompanyRef, { path, body, seconds = 20 }: CheckRequest): Promise<VerificationAnswer> {
  const uid = typeof company === 'number' ? uidOf(primaryOf(company)) : company;
  if (!isUuid(uid)) return refusal('This company has no Tolvik UID yet.');
  const method = body ? 'POST' : 'GET';
  const url = companyUrl(uid.toLowerCase(), `verifications${path}`);
  try {
    // The `await` has to stay inside the `try`: without it, a rejected call would pass the `catch`
    // by and reach the caller as a throw.
    return answerOf(await personCall(method, url, uid.toLowerCase(), body, { timeoutMs: seconds * SECOND_MS }));
  } catch (error) {
    const isLate = error instanceof Error && error.name === 'TimeoutError';
    // Only the first part of the path is logged: '/12/refresh' becomes 'verifications/12', and
    // '/registry/search' becomes 'verifications/registry'.
    const route = `verifications${path.split('/', 2).join('/')}`;
    const why = isLate ? 'no answer in time' : errorText(error, 100);
    log.info(`[verifications] mc=${typeof company === 'number' ? company : 'uid'} ${method} ${route}: ${why}`);
    return refusal(isLate ? `${SERVICE_NAME} did not answer in time — try again.` : failureWords(error));
  }
}

/**
 * The key is taken before the request, so the answer is filed under the person who asked even if
 * another signs in meanwhile. Success replaces the whole entry, including a check that has since
 * gone; failure leaves it as it was.
 */
function list(mcId: number): Promise<VerificationAnswer> {
  const key = ownKey(mcId);
  return memory().listings.run(key, async () => {
    const answer = await send(mcId, { path: '' });
    if (answer.ok) {
      const { kyb, registry } = record(answer.data);
      memory().known.set(key, { kyb: recordOrNull(kyb), registry: recordOrNull(registry), listed: true });
    }
    return answer;
  });
}

/**
 * The kind in the answer, not the operation, decides what is remembered: refreshing a check of any
 * other kind changes nothing here. `listed` is not set, so `kybOf` can give a check while
 * `kybKnown` is still false.
 */
async function sendAndRemember(mcId: number, request: CheckRequest): Promise<VerificationAnswer> {
  const key = ownKey(mcId);
  const answer = await send(mcId, request);
  const check = answer.ok ? answer.data : null;
  if (check?.kind === 'kyb' || check?.kind === 'registry') knownOf(key)[check.kind] = check;
  return answer;
}

/**
 * Gives 0 for what is no number, and the callers refuse 0 and below. 12.7 becomes 12.
 */
const wholePart = (value: unknown) => Math.trunc(numberOr(value, 0));

/**
 * Takes either a bare person uid or a record that holds `person_uid` and `here`. It goes through
 * plain `send`, as a person's check is not part of what is known of the company.
 */
async function kyc(mcId: number, given: unknown): Promise<VerificationAnswer> {
  const personUid = lowerOrNull(isRecord(given) ? given.person_uid : given);
  if (!isUuid(personUid)) return refusal('Unknown person');
  return send(mcId, { path: '/kyc', body: { person_uid: personUid, here: record(given).here ? true : undefined } });
}

async function refresh(mcId: number, given: unknown): Promise<VerificationAnswer> {
  const id = wholePart(given);
  if (id <= 0) return refusal('Unknown verification');
  return sendAndRemember(mcId, { path: `/${id}/refresh`, body: {}, seconds: 40 });
}

/**
 * Texts are cut to length, and a missing one becomes undefined instead of null. The result is a
 * list to pick from and no check, so nothing is remembered.
 */
function registrySearch(mcId: number, given: unknown): Promise<VerificationAnswer> {
  const query = record(given);
  const body = {
    country: clippedOrNull(query.country, 10)?.toUpperCase(),
    name: clippedOrNull(query.name, 255) ?? undefined,
    registration_number: clippedOrNull(query.registration_number, 100) ?? undefined,
  };
  return send(mcId, { path: '/registry/search', body, seconds: 45 });
}

async function registrySelect(mcId: number, given: unknown): Promise<VerificationAnswer> {
  const { searchId, candidate } = record(given);
  const body = { search_id: wholePart(searchId), candidate: textOrNull(candidate)?.slice(0, 255) };
  // An id that was missing or unreadable is 0 by now, and an empty candidate is refused as well,
  // so neither costs a request.
  if (body.search_id <= 0 || !body.candidate) return refusal('Pick a company from the search');
  return sendAndRemember(mcId, { path: '/registry/select', body, seconds: 80 });
}

/**
 * The order decides when several are given: the company first, then a valid person uid, then a
 * written name. A name needs two characters, so "A" gives null and `aml` asks who is meant.
 */
function subjectOf({ entity, person_uid, name }: JsonRecord): JsonRecord | null {
  if (entity === 'company') return { entity };
  if (isUuid(person_uid)) return { person_uid: person_uid.toLowerCase() };
  const written = clippedOrNull(name, 191);
  return written && written.length >= 2 ? { name: written } : null;
}

async function aml(mcId: number, given: unknown): Promise<VerificationAnswer> {
  const body = subjectOf(record(given));
  return body ? send(mcId, { path: '/aml', body, seconds: 70 }) : refusal('Who should be screened?');
}

/** None of them throws: a failure is answered with its sentence. */
export const verifications = {
  list,
  kyb: (mcId: number) => sendAndRemember(mcId, { path: '/kyb', body: {} }),
  kyc,
  me: (company: CompanyRef) => send(company, { path: '/me' }),
  // Whatever `email` holds is sent as a bare `true`; its own value does not leave this function.
  kycMe: (company: CompanyRef, given: unknown) =>
    send(company, { path: '/kyc/me', body: record(given).email ? { email: true } : {} }),
  refresh,
  registrySearch,
  registrySelect,
  aml,
} satisfies Record<VerificationOp, unknown>;

/**
 * The operation's name is checked against the table's own keys before it is used to pick a
 * function.
 */
export async function callVerifications(op: unknown, id: unknown, given: unknown): Promise<VerificationAnswer> {
  if (!isKeyOf(op, verifications)) return refusal('Unknown verification operation');
  // Only the person's own two operations accept a text as a company uid. For the others the id
  // goes through `idOf`, since they look up and remember by managed client.
  if (op === 'me' || op === 'kycMe') return verifications[op](typeof id === 'string' ? id : idOf(id), given);
  return verifications[op](idOf(id), given);
}
