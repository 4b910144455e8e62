/** The company's settings at the network service, and the words for its refusals. */
import { log } from '#core/base/log';
import { type Refusal, refusal } from '#core/base/refusal';
import { signals } from '#core/base/signals';
import { accessOf } from '#core/identity/access';
import { type FullAnswer, type HttpMethod, personRequest } from '#core/network/client';
import { NO_UID, uidOf } from '#core/network/company-calls';
import { companyUrl } from '#core/network/endpoint';
import { SIGN_IN_FIRST } from '#core/network/errors';
import { primaryOf } from '#core/store/companies';
import { SERVICE_NAME } from '#shared/addresses';
import { withTimeout } from '#shared/async';
import { SECOND_MS } from '#shared/days';
import { errorText } from '#shared/errors';
import { isKeyOf, isPositiveInteger, isRecord, type JsonRecord, recordOrNull } from '#shared/values';

const SYNC_WAIT_MS = 4 * SECOND_MS;

export const RULES_NEED_ADMIN = 2915;

const CODE_WORDS = {
  2870: 'Budget v2 is not switched on for this company yet',
  2915: 'The rules are changed by a person who manages people',
  2916: 'That is not a value the cash rules take',
};

export function codeRefusal(code: keyof typeof CODE_WORDS): Refusal {
  return refusal(CODE_WORDS[code], code);
}

export function offline(what = 'try again when you are online'): Refusal {
  return { ...refusal(`No connection to ${SERVICE_NAME} — ${what}.`), offline: true };
}

export const NOT_MEMBER: Refusal = {
  ok: false,
  error: `You are not a member of this company on ${SERVICE_NAME}`,
  code: null,
};

/** The primary managed client of the company that a page named, when the person has a grant on it. */
export function memberCompany(id: unknown): number | null {
  return isPositiveInteger(id) && accessOf(primaryOf(id)) ? primaryOf(id) : null;
}

export function managesPeople(primary: number): boolean {
  return accessOf(primary)?.abilities.includes('people.admin') ?? false;
}

/** The service's own words come first, unless they say nothing. */
function refusalOf({ status, message, code }: FullAnswer): Refusal {
  const generic = `${SERVICE_NAME} answered`;
  const isTelling = message !== '' && message !== 'OK' && !message.startsWith(generic);
  const words = isKeyOf(code, CODE_WORDS) ? CODE_WORDS[code] : `${generic} ${status}`;
  return refusal(isTelling ? message : words, code);
}

/** `path` follows the company's uid. `unanswered` is the refusal for when no answer comes. Never throws. */
export async function callSettings(
  mcId: number,
  method: HttpMethod,
  path: string,
  { body, unanswered = offline() }: { body?: JsonRecord; unanswered?: Refusal } = {},
): Promise<{ ok: true; data: JsonRecord } | Refusal> {
  const uid = uidOf(primaryOf(mcId))?.toLowerCase();
  if (!uid) return refusal(NO_UID);
  // It throws only when nobody is signed in who could sign.
  const answer = await personRequest(method, companyUrl(uid, path), uid, body).catch(() => null);
  if (!answer) return { ...unanswered, error: SIGN_IN_FIRST };
  if (answer.status === 0) return unanswered;
  const data = recordOrNull(isRecord(answer.body) && 'data' in answer.body ? answer.data : answer.body);
  const succeeded = method === 'GET' ? answer.status === 200 && data : answer.status >= 200 && answer.status < 300;
  return succeeded ? { ok: true, data: data ?? {} } : refusalOf(answer);
}

/**
 * This Mac's records come before the service's, so a read straight after a change, made here or elsewhere, would show what
 * was there before.
 */
export async function catchUp(primary: number): Promise<void> {
  try {
    await withTimeout(signals().syncWanted(primary), SYNC_WAIT_MS, () => undefined);
  } catch (error) {
    log.warn(`[company] mc=${primary}: not brought up to date — ${errorText(error, 120)}`);
  }
}
