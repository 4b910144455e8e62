/** One request to a company's cash book. Every answer also tells whether the service keeps such a book. */
import { hasFeature } from '#core/identity/features';
import { type Answer, personCall } from '#core/network/client';
import { companyUrl } from '#core/network/endpoint';
import { NeedsSignIn, SIGN_IN_FIRST } from '#core/network/errors';
import { CASH_OFF, cashErrorWords } from '#shared/cash/book-refusals';
import { OFFLINE } from '../../forecast/service';
import { cashPathId } from '../records';
import { bookUidOf, rememberSwitch } from './kept';

const LAST_CASH_CODE = 2679;

export interface CashFailure {
  ok: false;
  off?: true;
  code: number | null;
  error: string;
}

export type CashResult<Done> = ({ ok: true } & Done) | CashFailure;

/** The status is 0 when no answer came, and null when there was nothing to ask. */
type Reply = { ok: true; uid: string; data: unknown } | { ok: false; status: number | null; failure: CashFailure };

const OFF_ANSWER: CashFailure = { ok: false, off: true, code: CASH_OFF, error: cashErrorWords(CASH_OFF) };

export function failure(error: string, code: number | null = null): CashFailure {
  return { ok: false, code, error };
}

/** An id as one segment of a path. An address would read "." and ".." as steps, and no id looks like them. */
export function segment(id: string): string {
  return encodeURIComponent(cashPathId(id)).replace(/^\.{0,2}$/, '-');
}

function refusal(mcId: number, uid: string, { status, code, message }: Answer): CashFailure {
  if (code === CASH_OFF) {
    rememberSwitch(mcId, uid, false);
    return OFF_ANSWER;
  }
  if (status < 500 && code !== null && code > CASH_OFF && code <= LAST_CASH_CODE) rememberSwitch(mcId, uid, true);
  return failure(cashErrorWords(code, message), code);
}

/** `path` follows the book's own. With a body it is a write. */
export async function request(mcId: number, path: string, body?: object): Promise<Reply> {
  if (!hasFeature('cash_book')) return { ok: false, status: null, failure: OFF_ANSWER };
  const uid = bookUidOf(mcId);
  if (!uid) return { ok: false, status: null, failure: failure('This company has no Tolvik ID on this Mac yet') };
  let answer: Answer;
  try {
    answer = await personCall(body ? 'POST' : 'GET', companyUrl(uid, `cash${path}`), uid, body);
  } catch (error) {
    return { ok: false, status: 0, failure: failure(error instanceof NeedsSignIn ? SIGN_IN_FIRST : OFFLINE) };
  }
  if (answer.status === 200) return { ok: true, uid, data: answer.data };
  return { ok: false, status: answer.status, failure: refusal(mcId, uid, answer) };
}
