/** Sends each company's queued changes, one send at a time. */
import { background } from '#core/base/background';
import { perRun } from '#core/base/lifecycle';
import { log } from '#core/base/log';
import { canAct, personModeFor } from '#core/identity/access';
import { currentPersonUid } from '#core/identity/session-store';
import { type FullAnswer, personRequest, statusWords } from '#core/network/client';
import { isOnline } from '#core/network/installation';
import { shortUid } from '#core/sharing/context';
import { primaryIdForUid } from '#core/store/companies';
import { bringToDisk } from '#core/store/on-disk';
import { SERVICE_NAME } from '#shared/addresses';
import { SerialQueues } from '#shared/async';
import { nowIso, steadyNow } from '#shared/clock';
import { baseOf, coalesce, FIRST_REGISTRATION, opPaths, patchBody } from '#shared/company/card/changes';
import { arrivedItem, mergeOnConflict, withArrivedItems } from '#shared/company/card/merging';
import { itemKey, primaryRegistration } from '#shared/company/card/paths';
import { cardOf, normalizeCard } from '#shared/company/card/reading';
import type { CardOp, CompanyCard } from '#shared/company/card/records';
import { SECOND_MS } from '#shared/days';
import { errorText } from '#shared/errors';
import { record } from '#shared/values';
import { CARD_CODES, classifyAnswer, refusalWords, refusedPaths } from '../model/answers';
import { changeShownCard, takeCard } from '../store/mirror';
import {
  countAttempt,
  dropEdits,
  type EditRow,
  editOf,
  editOps,
  edits,
  nameQueuedItem,
  queueEdit,
  refusals,
  uidsWithEdits,
} from '../store/queue';
import { refreshCard } from '../store/reading';
import {
  broadcast,
  type CardCompany,
  cardUrl,
  confirmedCard,
  conflictsOf,
  isOvertaken,
  markAbsent,
  setConflicts,
  storeCard,
} from '../store/rows';
import { localCard } from '../store/view';
import { applyLegacy, legacyRefusal } from './older-way';

/**
 * The pause grows with the count of failed attempts and stays at ten minutes from the fifth on.
 */
const RETRY_MS = [15, 60, 120, 300, 600].map((seconds) => seconds * SECOND_MS);
/**
 * Bounds the rounds of one flush when each answer brings a newer card or leaves a rest to send.
 * What remains after the third stays queued without a new pause.
 */
const MOST_ROUNDS = 3;

/** Both by company uid. */
const sends = perRun(() => ({ queues: new SerialQueues<string>(), nextTryAt: new Map<string, number>() }));

function later({ uid }: CardCompany, rows: EditRow[], why: string): void {
  // A count of 1 gives index 0 and thus 15 s; a count of 7 is cut to 5, index 4, and gives 600 s.
  // Only flushAll heeds this pause: a direct flush, as after a new edit, tries at once.
  const step = Math.min(countAttempt(rows, why), RETRY_MS.length) - 1;
  sends().nextTryAt.set(uid, steadyNow() + (RETRY_MS[step] ?? 0));
}

/**
 * One refusal is kept for each company, so a later one replaces the earlier.
 */
function keepRefusal(uid: string, words: string, code: number | null, ops: CardOp[]): void {
  refusals().set(uid, { words, code, at: nowIso(), paths: opPaths(ops) });
}

/** What the profile cannot hold is kept as a refusal, so that it does not vanish unsaid. */
function sendTheOlderWay({ primary, uid }: CardCompany, rows: EditRow[]): void {
  const { ops } = editOps(rows);
  // Sorted before applyLegacy is called, which would otherwise throw at the first unfit op and
  // leave out the fitting ones behind it. groupBy leaves out a group without members, hence the
  // empty defaults.
  const { fitting = [], unfit = [] } = Object.groupBy(ops, (op) => (legacyRefusal(op) ? 'unfit' : 'fitting'));
  applyLegacy(primary, fitting, localCard(primary));
  const words = unfit[0] && legacyRefusal(unfit[0]);
  if (words) keepRefusal(uid, words, CARD_CODES.absent, unfit);
  dropEdits(rows);
  broadcast(primary);
}

/** Makes the queue one edit against the confirmed card. What was typed before any card was read also fills its empty fields. */
function rebaseQueue(company: CardCompany, confirmed: CompanyCard): void {
  const { primary, uid } = company;
  const rows = edits(uid);
  // Also true for an empty queue, which then needs no work.
  if (rows.every(({ base_rev }) => base_rev === confirmed.rev)) return;
  const queued = withArrivedItems(rows.map(editOf), confirmed);
  // Rows and edits are matched by index, so withArrivedItems has to answer one edit for each row,
  // in the same order.
  const staleEdits = queued.filter((_edit, index) => rows[index]?.base_rev !== confirmed.rev);
  // A base_rev of null marks an edit typed before any card was read. For these ops an empty card
  // is added below as one more state they may have been made on.
  const typedBefore = queued.flatMap(({ ops }, index) => (rows[index]?.base_rev === null ? ops : []));
  const stale = coalesce(staleEdits);
  const madeOn = [...staleEdits.map(({ base }) => base), baseOf(cardOf({}), typedBefore)];
  const merged = mergeOnConflict(stale.ops, stale.base, confirmed, madeOn);
  const fresh = queued.filter((edit) => !staleEdits.includes(edit));
  // With rows at revisions 4, 4 and 5 and a confirmed card at 5, the first two are merged against
  // that card and the third follows them unchanged. The empty base does no harm, as only the ops
  // of the result are used.
  const { ops } = coalesce([{ ops: merged.ops, base: {} }, ...fresh]);
  changeShownCard(primary, () => {
    // The old rows go before the merged edit is queued, or the same changes would stand in the
    // queue twice.
    dropEdits(rows);
    setConflicts(uid, [...conflictsOf(uid), ...merged.conflicts]);
    if (ops.length > 0) queueEdit(company, ops, confirmed);
  });
}

function nameNewItems(uid: string, sent: readonly CardOp[], card: CompanyCard): void {
  for (const op of sent) {
    // Only an item that was added under a temporary name needs its ref. Edits queued while the
    // request ran may still point to the temporary one.
    if (op.kind !== 'item' || !op.tmp) continue;
    const item = arrivedItem(card, op);
    if (item) nameQueuedItem(uid, op.tmp, item.ref);
  }
  // The first tax registration is queued under a fixed placeholder instead of a tmp of its own, so
  // it is named separately.
  const registration = primaryRegistration(card);
  if (registration) nameQueuedItem(uid, FIRST_REGISTRATION, registration.ref);
}

function accepted(company: CardCompany, rows: EditRow[], { data, etag }: FullAnswer): void {
  const card = normalizeCard(data);
  sends().nextTryAt.delete(company.uid);
  changeShownCard(company.primary, () => {
    // Only the rows that were sent are dropped; what was typed during the request stays queued.
    // They go even if the answer holds no readable card, since the service has accepted them.
    dropEdits(rows);
    if (!card) return;
    // A card that has been overtaken is not stored, but its refs are still used to name the new
    // items.
    if (!isOvertaken(company.uid, card)) storeCard(company, card, { etag, full: true });
    nameNewItems(company.uid, editOps(rows).ops, card);
  });
}

/** A refusal names a new item in the service's own way, so the list has to do. */
function pathOf(op: CardOp): string {
  if (op.kind === 'set') return op.path;
  // A new item has no ref yet, so a refused path under its list takes back every new item of that
  // list in this send.
  return op.ref ? itemKey(op.list, op.ref) : op.list;
}

/** Takes back the changes that the refusal names, or else all. Answers whether others, which waited with them, remain. */
function refused(company: CardCompany, rows: EditRow[], answer: FullAnswer, confirmed: CompanyCard): boolean {
  const { primary, uid } = company;
  const { ops } = editOps(rows);
  const named = refusedPaths(answer.body);
  // A refused path may reach deeper than the op's own: one that begins with bank.details takes
  // back the op on bank.details.
  const unfit = ops.filter((op) => named.some((path) => path.startsWith(pathOf(op))));
  // If no op matches, all are taken back and nothing is left for another round. If one of three
  // matches, the other two are queued again and sent in the next round.
  const takenBack = unfit.length > 0 ? unfit : ops;
  const others = ops.filter((op) => !takenBack.includes(op));
  keepRefusal(uid, refusalWords(answer, normalizeCard(record(answer.body).card) ?? confirmed), answer.code, takenBack);
  log.warn(`[company-card] ${shortUid(uid)}: refused (${statusWords(answer)}) — ${opPaths(takenBack).join(', ')}`);
  changeShownCard(primary, () => {
    dropEdits(rows);
    if (others.length > 0) queueEdit(company, others, confirmed);
  });
  if (answer.status === 409 && answer.code === CARD_CODES.locked) {
    // Not waited for, so that the remaining changes can go out meanwhile.
    background('[company-card] reading the new locks', () => refreshCard(primary, { force: true }));
  }
  return others.length > 0;
}

/** Answers whether the rest of the queue can be tried again at once, as on a newer card that the service gave. */
async function sendRound(company: CardCompany, confirmed: CompanyCard): Promise<boolean> {
  const { primary, uid } = company;
  // Has to come before the rows are read, because it may replace them with a single new one.
  rebaseQueue(company, confirmed);
  const rows = edits(uid);
  const { ops } = editOps(rows);
  // Merging can leave nothing to send, for instance when all that was queued became conflicts. No
  // request is made then.
  if (ops.length === 0) {
    dropEdits(rows);
    broadcast(primary);
    return false;
  }
  // Noted before the request, to be compared after it. An ok is booked even if the person has
  // changed, because the service holds the changes by then and they would otherwise be sent again.
  const author = currentPersonUid();
  const answer = await personRequest('PATCH', cardUrl(uid), uid, patchBody(ops, confirmed.rev));
  const outcome = classifyAnswer(answer.status, answer.code);
  // Whoever has signed out since hears of it at the next try, once they are back.
  if (outcome !== 'ok' && currentPersonUid() !== author) return false;
  switch (outcome) {
    case 'ok':
      accepted(company, rows, answer);
      return false;
    case 'conflict': {
      const newer = normalizeCard(record(answer.body).card ?? answer.data);
      // The newer card becomes the confirmed one, and the next round rebases the queue on it.
      // Without a readable card there is nothing to rebase on, so the queue pauses.
      if (newer) takeCard(company, newer, { etag: answer.etag, full: true });
      else later(company, rows, 'the card changed meanwhile');
      return newer !== null;
    }
    case 'legacy':
      markAbsent();
      sendTheOlderWay(company, rows);
      return false;
    case 'retry':
      later(company, rows, answer.status === 0 ? 'offline' : statusWords(answer));
      // Status 428 means that the service wants a precondition with the request. The card is read
      // anew for the next try, but this flush ends here.
      if (answer.status === 428) await refreshCard(primary, { force: true });
      return false;
    case 'refused':
      return refused(company, rows, answer, confirmed);
  }
}

async function readFirstCard(company: CardCompany): Promise<void> {
  const { primary, uid } = company;
  const result = await refreshCard(primary, { force: true });
  if (result === 'legacy') {
    // The queue is read again after the wait, so that edits typed during the read are included.
    // The older way empties it, and flushNow then stops for want of a confirmed card.
    sendTheOlderWay(company, edits(uid));
  } else if (!confirmedCard(uid)) {
    later(company, edits(uid), result === 'refused' ? 'the card could not be read' : `${SERVICE_NAME} did not answer`);
  }
}

async function flushNow(uid: string): Promise<void> {
  const rows = edits(uid);
  const primary = primaryIdForUid(uid);
  if (rows.length === 0 || primary === null) return;
  // Until the service has them, the person's changes are nowhere else.
  await bringToDisk();
  const company = { primary, uid };
  // This and the next two checks keep the queue, but each counts as a failed attempt and sets a
  // pause.
  if (!personModeFor(primary)) return later(company, rows, 'signed out — sent after the next sign-in');
  // The person's role has changed since.
  if (!canAct(primary, 'people.admin')) return later(company, rows, 'the role no longer allows it');
  if (!isOnline()) return later(company, rows, 'offline');
  if (!confirmedCard(uid)) await readFirstCard(company);
  for (let round = 0; round < MOST_ROUNDS; round += 1) {
    // Read anew in each round, since the round before may have stored a newer card.
    const confirmed = confirmedCard(uid);
    if (!confirmed || !(await sendRound(company, confirmed))) return;
  }
}

/** Never fails: what could not be sent stays queued. */
export async function flush(uid: string): Promise<void> {
  try {
    // Queued by company, so a second flush waits for the first and then sends only what is still
    // there.
    await sends().queues.run(uid, () => flushNow(uid));
  } catch (error) {
    log.warn(`[company-card] ${shortUid(uid)}: not sent — ${errorText(error, 160)}`);
  }
}

export function flushInBackground(uid: string): void {
  background('[company-card] sending', () => flush(uid));
}

/** Sends every queue whose pause after a failure is over, or with `now` every one. */
export async function flushAll(options: { now?: boolean } = {}): Promise<void> {
  for (const uid of uidsWithEdits()) {
    // A company without a noted failure counts as due at time 0 and is sent at once. The companies
    // go one after another, so a slow answer holds up those behind it.
    if (options.now || (sends().nextTryAt.get(uid) ?? 0) <= steadyNow()) await flush(uid);
  }
}
