/** Reads a company's cash forecast. Whenever the service gives none, its last good answer is shown. */
import { serverNow } from '#core/identity/session-store';
import { SIGN_IN_FIRST } from '#core/identity/sign-in-words';
import { isOnline } from '#core/network/installation';
import { CASH_ZOOMS, type CashAnswer, type CashZoom } from '#shared/cash/forecast';
import { now } from '#shared/clock';
import { CADENCES, type CashRules } from '#shared/company/rules';
import { type JsonRecord, oneOf, record } from '#shared/values';
import { flushQueue } from '../funding/queue';
import { leftOutOf } from './left-out';
import { parseCashAnswer } from './records';
import { callService, companyOf, loadCopy, OFFLINE, type StoredCopy, saveCopy, UNREADABLE, wordsOf } from './service';

export interface CashQuery {
  by?: CashZoom;
  /** In place of the rules' own. */
  cadence?: CashRules['cadence'] | null;
  force?: boolean;
}

export interface CashRead {
  answer: CashAnswer | null;
  /** The answer is the stored one, because the service gave none. */
  kept: boolean;
  /** When the service last gave or confirmed it. */
  at: number | null;
  /**
   * True after a 304: the answer shown is the stored copy, which the service has just confirmed,
   * so `kept` is false.
   */
  notModified: boolean;
  /** What the service does not know, and so has wrong in the answer. */
  leftOut: string | null;
  error: string | null;
  code: number | null;
}

/**
 * The one shape of every read that got no usable answer. With a copy, its answer and time are
 * shown beside the error; without one, `answer` and `at` are null.
 */
export function failedRead(error: string, copy: StoredCopy | null = null, code: number | null = null): CashRead {
  const answer = parseCashAnswer(copy?.data);
  return { answer, kept: copy !== null, at: copy?.at ?? null, notModified: false, leftOut: null, error, code };
}

async function readForecast(mcId: number, query: JsonRecord): Promise<CashRead> {
  const company = companyOf(mcId);
  if (!company) return failedRead(SIGN_IN_FIRST);
  const by = oneOf(query.by, CASH_ZOOMS) ?? 'week';
  const cadence = oneOf(query.cadence, CADENCES);
  // Names the stored copy by zoom and cadence, so one view never answers for another. A query
  // without either reads `cash:week:-`.
  const what = `cash:${by}:${cadence ?? '-'}`;
  const copy = loadCopy(company, what);
  if (!isOnline()) return failedRead(OFFLINE, copy);

  // Drafts waiting from offline go first, so that the service has them before it is asked for the
  // forecast.
  await flushQueue();
  const path = `budget/cash?${new URLSearchParams({ by, ...(cadence && { cadence }) })}`;
  // A forced read sends no etag, which leaves the service nothing to answer 304 to.
  const reply = await callService('GET', company.uid, path, { etag: query.force === true ? null : copy?.etag });
  // A 304 has no body and is not `ok`, so the copy supplies data and etag. Without a copy it
  // counts as a failure below.
  const confirmed = reply.status === 304 ? copy : null;
  if (!confirmed && !reply.ok) return failedRead(wordsOf(reply), copy, reply.code);
  const { data, etag } = confirmed ?? reply;
  // The confirmed copy is as good as one made now, so its old `as_of_at` is overwritten before it
  // is parsed and saved.
  const asOf = confirmed && { as_of_at: new Date(serverNow()).toISOString() };
  const present = { ...record(data), ...asOf };
  const answer = parseCashAnswer(present);
  // Checked before saving, so an unreadable answer never replaces the last good copy.
  if (!answer) return failedRead(UNREADABLE, copy);
  const { at } = saveCopy(company, what, { etag, at: now(), data: present });
  return { answer, kept: false, at, notModified: confirmed !== null, leftOut: null, error: null, code: null };
}

export async function readCash(mcId: number, query: JsonRecord): Promise<CashRead> {
  const read = await readForecast(mcId, query);
  return { ...read, leftOut: await leftOutOf(mcId, read.answer) };
}
