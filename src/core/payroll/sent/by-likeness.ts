/** Finds out whom those wages paid that nobody has tied to a paper. */
import type { LedgerPayment } from '#core/payments/earlier/ledger';
import { unique, uniqueBy } from '#shared/collections';
import { joinPresent } from '#shared/text';
import {
  awayFrom,
  type Choice,
  forOne,
  forSeveral,
  forTwoMonths,
  inTwoParts,
  isMostOf,
  isOfItsSum,
  isSumOf,
  type Lines,
  likeliestFirst,
  toStrangers,
} from './choices';
import { isWith, type MoneyOfLines } from './money';
import type { SentPay } from './pay';
import { sentHome } from './sent-home';
import { isNear, payShared } from './shared-lines';
import { isTakenOff, unmatchedWages } from './wages';

interface Likeness {
  /** Whether the line rather paid the month before, whose payroll is not here. */
  isOther(period: string, line: LedgerPayment): boolean;
  /**
   * Set when somebody is about to pay. They are asked what a line to one person was for, so it counts as pay here only if it is of
   * just the sum that is owed.
   */
  isAsking: boolean;
}

/** Comparing names takes long. So each person is compared with the lines once, and not again for every month of their pay. */
function payeesOf(lines: readonly LedgerPayment[], pay: readonly SentPay[]) {
  const payeeOf = ({ payee, iban, name, account }: SentPay) => joinPresent([payee, iban, name, account]);
  const linesTo = (each: SentPay) => new Set(lines.filter((line) => isWith(each, line)));
  const known = new Map(uniqueBy(pay, payeeOf).map((each) => [payeeOf(each), linesTo(each)]));
  return {
    isTo: (each: SentPay, line: LedgerPayment) => known.get(payeeOf(each))?.has(line) ?? false,
    isForOne: (line: LedgerPayment) => [...known.values()].some((theirs) => theirs.has(line)),
  };
}

/**
 * A line pays what is owed of its very sum, for the nearest month, or else what is nearly of its sum. The more certain lines come
 * first, since whoever they have paid can't have been paid by the others.
 */
export function payByLikeness(
  mcId: number,
  pay: readonly SentPay[],
  tied: readonly LedgerPayment[],
  money: MoneyOfLines,
  { isOther, isAsking }: Likeness,
): void {
  const unpaid = () => pay.filter(({ owed }) => owed > 0);
  const [first] = unpaid();
  if (!first) return;
  const wages = unmatchedWages(mcId, first.period);
  const isFree = (line: LedgerPayment) => money.usedOf(line) === 0;
  const ofPeriod = (period: string) => wages.filter((line) => isNear(period, line) && !isOther(period, line));
  const wagesNear = new Map(unique(pay.map(({ period }) => period)).map((period) => [period, ofPeriod(period)]));
  const near = (period: string) => (wagesNear.get(period) ?? []).filter(isFree);
  const { isTo, isForOne } = payeesOf([...wages, ...tied], pay);
  const theirs = new Map(unpaid().map((each) => [each, near(each.period).filter((line) => isTo(each, line))]));
  const lines: Lines = { near, to: (each) => theirs.get(each) ?? [] };

  const mayPay = (owed: readonly SentPay[], line: LedgerPayment) =>
    !owed.some((each) => isTakenOff(each, line)) && (owed.every((each) => isTo(each, line)) || !isForOne(line));
  const settle = (choicesOf: typeof forOne, isLikely: (choice: Choice) => boolean) => {
    const likely = choicesOf(unpaid(), lines).filter(isLikely);
    for (const choice of likely.sort((one, other) => awayFrom(one) - awayFrom(other))) {
      const isOpen = choice.lines.every(isFree) && choice.owed.every(({ owed }) => owed > 0);
      if (!isOpen || !choice.lines.every((line) => mayPay(choice.owed, line))) continue;
      for (const each of choice.owed) for (const line of choice.lines) money.pay(each, line);
    }
  };
  const settleShared = (untied: readonly LedgerPayment[]) => {
    const rests = uniqueBy(tied, ({ key }) => key).filter((line) => !isFree(line));
    payShared([...rests, ...untied], pay, likeliestFirst(unpaid(), lines), { money, isOther, isTo, isForOne });
  };

  // This is looked for while all months are still unpaid. Those that pay and family make up to the cent tell who the family is in
  // other months, too.
  const toFamilies = isAsking ? [] : sentHome(unpaid(), lines);
  settleShared([]);
  settle(forSeveral, isSumOf);
  settle(forOne, isOfItsSum);
  settle(forTwoMonths, isSumOf);
  settle(inTwoParts, isSumOf);
  settle(toStrangers, isSumOf);
  settle(
    () => toFamilies,
    () => true,
  );
  // By now it is known who was sent money of their own, and so has no share in these lines.
  settleShared(wages.filter(isFree));
  // Where a transfer to several people has paid only a part of somebody's pay, the rest may have been sent to them before.
  settle(forOne, isOfItsSum);
  if (!isAsking) settle(forOne, isMostOf);
}
