/** Finds people of whose pay a part goes to their family each month. */
import type { LedgerPayment } from '#core/payments/earlier/ledger';
import { partyName } from '#shared/bank-records';
import { dayOf } from '#shared/budget/engine/calendar';
import { sumBy, unique } from '#shared/collections';
import { text } from '#shared/values';
import { type Choice, DIFFERS, type Lines, toStrangers } from './choices';
import { askedOf, lineCents } from './money';
import type { SentPay } from './pay';
import { isFiledOtherwise, isPartOfPay } from './wages';

/** The part for the family may go abroad, and the bank may book that some days later. */
const MOST_DAYS_APART = 3;

/** By which part the two lines may differ from the pay, since the sum was rounded or exchanged at another rate. */
const ROUNDED = 0.02;

interface InParts {
  choice: Choice;
  home: LedgerPayment;
  payee: string;
  /** How much of the pay the two lines make up together. */
  share: number;
}

function shareOf(each: SentPay, line: LedgerPayment): number {
  const asked = askedOf(each, line, lineCents(line));
  return asked ? lineCents(line) / asked : 0;
}

const isPart = (share: number) => isPartOfPay(share, 1) && share < 1 - DIFFERS;

/** Two lines that make up somebody's pay, perhaps with their expenses. Each of them has to be a real part of it. */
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
 * What went to somebody and to their family. A casual worker may once be sent just what is missing of somebody else's pay. So this
 * has to happen more than once, at least once without expenses, and with most of the lines to that payee.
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
