/** What the cash book's screen says of a book, a box and a move. */
import type { CashBook, CashBox, CashMove } from '#core/cash/book/records';
import { cashMoney } from '#pages/kit/surfaces/money';
import { kindWords } from '#shared/cash/move-kinds';
import { now } from '#shared/clock';
import { localDay } from '#shared/days';
import { agoWords, localDaysAgo } from '#shared/stamps';
import { joinPresent } from '#shared/text';
import { nearDayText } from '#shared/written-days';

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

/** What was entered after a count for the days before it, and may be what was missing then. */
export function foundSince(
  { amountMinor, date, createdAt }: CashMove,
  moves: readonly CashMove[],
): CashMove | undefined {
  return moves.find(
    (move) =>
      move.state === 'posted' &&
      move.date <= date &&
      Date.parse(move.createdAt ?? '') > Date.parse(createdAt ?? '') &&
      Math.sign(move.amountMinor) === Math.sign(amountMinor) &&
      Math.abs(move.amountMinor) <= Math.abs(amountMinor),
  );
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
