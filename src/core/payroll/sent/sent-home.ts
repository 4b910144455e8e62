/** Of some people's pay, a part goes to their family each month. */
import type { LedgerPayment } from '#core/payments/earlier/ledger';
import { partyName } from '#shared/bank-records';
import { dayOf } from '#shared/budget/engine/calendar';
import { sumBy, unique } from '#shared/collections';
import { text } from '#shared/values';
import { type Choice, DIFFERS, type Lines, toStrangers } from './choices';
import { askedOf, lineCents } from './money';
import type { SentPay } from './pay';
import { isFiledOtherwise, isPartOfPay } from './wages';

/** A bank may book what goes abroad later. */
const MOST_DAYS_APART = 3;

/** By which part of the pay a rounded sum differs, or one at another rate. */
const ROUNDED = 0.02;

interface InParts {
  choice: Choice;
  home: LedgerPayment;
  payee: string;
  /** How much of the pay both make up. */
  share: number;
}

function shareOf(each: SentPay, line: LedgerPayment): number {
  const asked = askedOf(each, line, lineCents(line));
  return asked ? lineCents(line) / asked : 0;
}

const isPart = (share: number) => isPartOfPay(share, 1) && share < 1 - DIFFERS;

/** Two lines that are somebody's pay, perhaps with their expenses, and neither is without the other. */
function inParts(choice: Choice): InParts[] {
  const [[own, home], [each]] = [choice.lines, choice.owed];
  if (!own || !home || !each || Math.abs(dayOf(text(own.day)) - dayOf(text(home.day))) > MOST_DAYS_APART) return [];
  const shares = [own, home].map((line) => shareOf(each, line));
  const share = sumBy(shares, (part) => part);
  const isWhole = share > 1 - ROUNDED && share < 1 + DIFFERS;
  return shares.every(isPart) && isWhole && ![own, home].some(isFiledOtherwise)
    ? [{ choice, home, payee: partyName(home.txn), share }]
    : [];
}

/**
 * What went to somebody and to their family. Whoever works for the yacht now and then may once be sent what is missing of another's
 * pay. So it must be like this more than once, without expenses too, and most times that they are sent anything.
 */
export function sentHome(owed: readonly SentPay[], lines: Lines): Choice[] {
  const sent = unique(unique(owed.map(({ period }) => period)).flatMap((period) => lines.near(period)));
  const sentPart = owed.filter((each) => lines.to(each).some((line) => isPart(shareOf(each, line))));
  const isUsual = (some: readonly InParts[]) => {
    const times = unique(some.map(({ home }) => home)).length;
    const all = sent.filter(({ txn }) => partyName(txn) === some[0]?.payee).length;
    return times > 1 && times > all / 2 && some.some(({ share }) => share < 1 + ROUNDED);
  };
  const ofFamilies = Map.groupBy(
    toStrangers(sentPart, lines).flatMap(inParts),
    ({ choice, payee }) => `${choice.owed[0]?.name} ${payee}`,
  );
  return [...ofFamilies.values()].filter(isUsual).flatMap((some) => some.map(({ choice }) => choice));
}
