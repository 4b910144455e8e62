/** What the cash book's screen says of a book, a box and a move. */
import type { CashBook, CashBox, CashMove } from '#core/cash/book/records';
import { cashMoney } from '#pages/kit/format';
import { kindWords } from '#shared/cash/move-kinds';
import { now } from '#shared/clock';
import { sumBy } from '#shared/collections';
import { daysBetween, localDay } from '#shared/days';
import { agoWords, localDaysAgo } from '#shared/stamps';
import { joinPresent } from '#shared/text';
import { isOneOf } from '#shared/values';
import { nearDayText } from '#shared/written-days';
import { differenceNeedsApproval, type Rule } from './counting';

/** People type what they spent on the day, and photograph the receipt a little later. */
const TWIN_DAYS = 3;
/** What is older was counted before: boxes are counted each month. */
const COUNTED_WITHIN = 31;

/** By person uid. */
export type Names = ReadonlyMap<string, string>;

/** "19 Oct", with the year when it is not this one. */
export function dayLabel(day: string | null, today = localDay()): string {
  return day ? nearDayText(day, today) : '—';
}

/** The box that was asked for while the book has it, else the first open one, else the first. */
export function chosenBox({ boxes }: Pick<CashBook, 'boxes'>, wanted: string | undefined): CashBox | undefined {
  return boxes.find(({ id }) => id === wanted) ?? boxes.find(({ status }) => status === 'open') ?? boxes[0];
}

export function mayWrite({ status, canKeep }: CashBox): boolean {
  return status === 'open' && canKeep;
}

export function noBoxWords({ name }: CashBook): string {
  const where = name === 'Cash onboard' ? 'on board' : 'in the office';
  return `Open a box for each currency kept ${where}. Receipts paid with cash land in it on their own, and a cash withdrawal at the bank moves into it with one press.`;
}

export function tabName({ name, currency, status }: CashBox): string {
  return joinPresent([name, !name.includes(currency) && currency, status === 'closed' && 'closed']);
}

export function boxEyebrow({ currency, keeper, status }: CashBox, names: Names): string {
  const kept = keeper ? `kept by ${names.get(keeper) ?? 'the keeper'}` : 'no keeper named';
  return joinPresent([currency, kept, status === 'closed' && 'closed']);
}

export function countLine({ lastCount, currency }: CashBox, at = now()): string {
  if (!lastCount) return 'Not counted yet';
  const { differenceMinor: difference } = lastCount;
  const found =
    difference === 0 ? 'it matched' : `difference ${difference > 0 ? '+' : ''}${cashMoney(difference, currency)}`;
  const days = localDaysAgo(lastCount.at, at);
  return `${joinPresent(['Counted', days !== null && agoWords(days)], ' ')} · ${found}`;
}

/** Why this person is offered no decision on a waiting move; null when they are. */
export function whyNoDecision({ by }: CashMove, { can }: Pick<CashBook, 'can'>, me: string | null): string | null {
  if (me !== null && by === me) return 'Someone else approves it';
  return can.approve ? null : 'Waiting for an owner or manager';
}

function isSpent({ kind, state }: CashMove): boolean {
  return kind === 'expense' && state === 'posted';
}

/** What was entered after a count for the days before it, and may be what was missing then. */
function foundSince({ amountMinor, date, createdAt }: CashMove, moves: readonly CashMove[]): CashMove | undefined {
  return moves.find(
    (move) =>
      move.state === 'posted' &&
      move.date <= date &&
      Date.parse(move.createdAt ?? '') > Date.parse(createdAt ?? '') &&
      Math.sign(move.amountMinor) === Math.sign(amountMinor) &&
      Math.abs(move.amountMinor) <= Math.abs(amountMinor),
  );
}

/**
 * What may be the same purchase: one entry was typed, and the other came with the photographed receipt. Both lower the box, so the
 * next count finds too much in it.
 */
export function twinOf(
  { date, amountMinor, doc }: Pick<CashMove, 'date' | 'amountMinor' | 'doc'>,
  moves: readonly CashMove[],
): CashMove | undefined {
  return moves.find(
    (move) =>
      isSpent(move) &&
      move.amountMinor === amountMinor &&
      Boolean(move.doc) !== Boolean(doc) &&
      Math.abs(daysBetween(move.date, date)) <= TWIN_DAYS,
  );
}

/**
 * Why an entry may be one too many. A count has settled what was entered before it, and settles small change without asking: two
 * coffees often cost the same.
 */
export function doubleWords(
  move: CashMove,
  moves: readonly CashMove[],
  { lastCount }: CashBox,
  rule: Rule,
): string | null {
  if (!isSpent(move) || !differenceNeedsApproval(move.amountMinor, move.currency, rule)) return null;
  const twin = twinOf(move, moves);
  if (!twin) return null;
  const entered = Math.max(...[move, twin].map(({ createdAt }) => Date.parse(createdAt ?? '')));
  if (entered <= Date.parse(lastCount?.at ?? '')) return null;
  return `“${twin.what}” on ${dayLabel(twin.date)} is the same sum. If both are one purchase, void one of them.`;
}

/** Why a difference may be none. Once posted it undoes spending, or counts it twice. */
export function doubtOf(difference: CashMove, moves: readonly CashMove[]): string | null {
  const { amountMinor, currency } = difference;
  const found = foundSince(difference, moves);
  if (found) {
    const entry = `“${found.what}” of ${cashMoney(found.amountMinor, currency)}`;
    return `${entry} was entered after this count. If that is what was missing, decline the difference.`;
  }
  const twice = moves.find(
    (move) =>
      -move.amountMinor === amountMinor &&
      isSpent(move) &&
      daysBetween(move.date, difference.date) <= COUNTED_WITHIN &&
      twinOf(move, moves),
  );
  if (twice)
    return `“${twice.what}” of ${cashMoney(amountMinor, currency)} may stand in the book twice, typed and from its receipt. If so, decline the difference and void one of them.`;
  const advances = moves.filter(({ kind, state }) => state === 'posted' && isOneOf(kind, ['advance', 'advance_back']));
  const withCrew = -sumBy(advances, (move) => move.amountMinor);
  if (amountMinor <= 0 || withCrew < amountMinor) return null;
  return `By the book the crew still have ${cashMoney(withCrew, currency)} of their advances. If some of that came back, or its receipts are in the book, decline the difference and add the sum under “Advance returned…”.`;
}

export function noMovesWords({ openingMinor, currency }: CashBox): string {
  return openingMinor === 0
    ? 'Nothing moved yet. A top-up from a cash withdrawal, or a receipt paid with cash, is the first line.'
    : `Opened with ${cashMoney(openingMinor, currency)}. Nothing moved yet.`;
}

export function moveSubLine({ kind, what, category, person, txn, rate, doc }: CashMove, names: Names): string {
  return joinPresent([
    kindWords(kind) !== what && kindWords(kind),
    category,
    person && (names.get(person) ?? 'crew'),
    txn && 'linked to the bank line',
    rate && `rate ${rate}`,
    doc && 'receipt kept',
  ]);
}

export function voidNote({ what, amountMinor, date, pair }: CashMove, currency: string): string {
  const entry = `${what} · ${cashMoney(amountMinor, currency)} on ${dayLabel(date)}.`;
  const rule = 'A void entry stays in the book, struck through, with your reason.';
  return joinPresent([entry, rule, pair && 'Its exchange pair is voided with it.'], ' ');
}
