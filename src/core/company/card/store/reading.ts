/** Reads a company's card from the network service. */
import { perRun } from '#core/base/lifecycle';
import { log } from '#core/base/log';
import { signals } from '#core/base/signals';
import { canAct, mayRead, personModeFor } from '#core/identity/access';
import { type FullAnswer, personRequest, statusWords } from '#core/network/client';
import { shortUid } from '#core/sharing/context';
import { SERVICE_NAME } from '#shared/addresses';
import { SingleFlights } from '#shared/async';
import { now, steadyNow } from '#shared/clock';
import { isPersonalCard } from '#shared/company/card/paths';
import { normalizeCard } from '#shared/company/card/reading';
import { SECOND_MS } from '#shared/days';
import { errorText } from '#shared/errors';
import { record } from '#shared/values';
import { type AnswerClass, classifyAnswer } from '../model/answers';
import { takeCard } from './mirror';
import { edits } from './queue';
import {
  absentUntil,
  broadcast,
  type CardCompany,
  cardCompany,
  cardMode,
  cardUrl,
  confirmedCard,
  isOvertaken,
  keepAccess,
  markAbsent,
  markFetched,
  markPresent,
  rowOf,
} from './rows';

const READ_GAP_MS = 15 * SECOND_MS;

/**
 * A read sends no change that could conflict, so `readNow` turns that class into `'retry'`.
 */
type ReadResult = Exclude<AnswerClass, 'conflict'>;

/** Both by company uid. */
const reads = perRun(() => ({
  running: new SingleFlights<string, ReadResult>(),
  endedAt: new Map<string, number>(),
}));

export function mayReadCard(primary: number): boolean {
  return mayRead(primary, 'docs.read') || canAct(primary, 'people.admin');
}

/**
 * The etag goes along only with a row that the service answered whole. For a card from the sync
 * log, a 304 would mark the copy as read though the whole card never came.
 */
async function askForCard(uid: string): Promise<FullAnswer> {
  const row = rowOf(uid);
  const headers = row?.full && row.etag ? { 'if-none-match': row.etag } : undefined;
  try {
    return await personRequest('GET', cardUrl(uid), uid, undefined, { headers });
  } catch (error) {
    // Status 0 takes the place of an answer that did not come, so `readNow` classifies failures
    // and answers in the same way.
    return { status: 0, data: null, message: errorText(error), code: null, body: null, etag: null };
  }
}

async function readNow(company: CardCompany): Promise<ReadResult> {
  const { primary, uid } = company;
  // Noted before the request, to tell a card stored meanwhile from one that stood already. With 4
  // here, 6 stored by now and 5 answered, the read starts again; had 6 stood from the start, the 5
  // would be taken.
  const revBefore = confirmedCard(uid)?.rev;
  const answer = await askForCard(uid);
  const outcome = classifyAnswer(answer.status, answer.code);
  if (outcome === 'legacy') {
    // The mark holds for every company, so one that already has a stored card does not set it: its
    // own row shows that the service has kept cards.
    if (!rowOf(uid)) markAbsent();
    const absence = `${SERVICE_NAME} has no company card yet (${statusWords(answer)})`;
    log.info(`[company-card] ${shortUid(uid)}: ${absence} — the old profile path`);
    broadcast(primary);
    return outcome;
  }
  if (outcome !== 'ok') {
    if (!rowOf(uid)) broadcast(primary);
    return outcome === 'conflict' ? 'retry' : outcome;
  }
  markPresent();
  // The stored card still holds, so the time of the read is all that changes here, and no event
  // goes out.
  if (answer.status === 304) {
    markFetched(uid);
    return 'ok';
  }
  const card = normalizeCard(answer.data);
  // The company may have left this Mac while the request was out.
  if (!card || cardCompany(primary)?.uid !== uid) return 'retry';
  // A change that was confirmed meanwhile would seem to be undone.
  if (isOvertaken(uid, card) && confirmedCard(uid)?.rev !== revBefore) return readNow(company);
  takeCard(company, card, { etag: answer.etag, full: true });
  keepAccess(uid, isPersonalCard(card) ? record(answer.body).access : null);
  broadcast(primary);
  if (edits(uid).length > 0) signals().cardEditsWaiting(uid);
  return 'ok';
}

/**
 * `force` passes over the absent mark and the gap between reads, but not over the sign-in or the
 * right to read.
 */
export async function refreshCard(mcId: number, { force = false } = {}): Promise<ReadResult> {
  const company = cardCompany(mcId);
  if (!company || !personModeFor(company.primary) || (!force && absentUntil() > now())) return 'legacy';
  if (!mayReadCard(company.primary)) return 'refused';
  const { uid } = company;
  const { running, endedAt } = reads();
  const isTooSoon = steadyNow() - (endedAt.get(uid) ?? -Infinity) < READ_GAP_MS;
  // Failed reads count for the gap too, since their end is noted as well. While a read is running,
  // a call goes on to `running.run` even within the gap.
  if (isTooSoon && !force && !running.has(uid)) return rowOf(uid)?.full ? 'ok' : 'retry';
  return running.run(uid, () => readNow(company).finally(() => endedAt.set(uid, steadyNow())));
}

/** A card that has not been read yet is read now, to find out. */
export async function cardIsLive(mcId: number): Promise<boolean> {
  if (cardMode(mcId) === 'local' && (await refreshCard(mcId)) !== 'ok') return false;
  return cardMode(mcId) === 'live';
}
