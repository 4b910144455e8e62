/** Transfers that pay several people, but don't come to their sum to the cent. */
import type { LedgerPayment } from '#core/payments/earlier/ledger';
import { sumBy } from '#shared/collections';
import { addMonths, endOfMonth } from '#shared/days';
import { compareText } from '#shared/text';
import { text } from '#shared/values';
import { awayFrom, DIFFERS, isAbout, owedBy, sumsOf } from './choices';
import { hasAccount, lineCents, type MoneyOfLines } from './money';
import type { SentPay } from './pay';
import { isTakenOff } from './wages';

/** Until somebody matches it, nobody can tell that a line which is sent later than this was for the month. */
const PAID_WITHIN_MONTHS = 3;

export function isNear(period: string, { day }: LedgerPayment): boolean {
  return period <= text(day) && text(day) <= addMonths(endOfMonth(period), PAID_WITHIN_MONTHS);
}

/**
 * Pays one after the other. What is left after the first one's month were expenses, unless it is enough for all that somebody is
 * owed of an earlier month.
 */
function payInTurn(line: LedgerPayment, paid: readonly SentPay[], money: MoneyOfLines): void {
  const whole = lineCents(line);
  for (const each of paid) {
    const isEnough = whole - money.usedOf(line) > each.owed * (1 - DIFFERS);
    if (each.period === paid[0]?.period || isEnough) money.pay(each, { ...line, amount: whole / 100 });
  }
}

/**
 * Whether what is `left` of a line is for all who are `owed`. Whoever pays by hand may round or send expenses along, and somebody
 * may have had an advance, or be paid later. `month` has all pay of the first one's month.
 */
function isForAll(whole: number, left: number, owed: readonly SentPay[], month: readonly SentPay[]): boolean {
  // The line is compared with the whole pay of the month. Once nearly everybody has been paid, any line would be most of what is
  // still owed.
  const isMost = whole > sumBy(month, ({ cents }) => cents) / 2;
  const isMuchMore = left - owedBy(owed) >= whole * DIFFERS;
  return (isMost && !isMuchMore) || isAbout(left, owedBy(owed.filter((each) => month.includes(each))));
}

interface Known {
  money: MoneyOfLines;
  isOther(period: string, line: LedgerPayment): boolean;
  /** Whether the line names that person. */
  isTo(each: SentPay, line: LedgerPayment): boolean;
  isForOne(line: LedgerPayment): boolean;
}

/**
 * Whoever matches a line may tie it to the pay of one person or month, though it has paid others, too. What that leaves is for the
 * others. So is a line that nobody has tied, and that names nobody. `unpaid` begins with those who most likely had a share.
 */
export function payShared(
  lines: readonly LedgerPayment[],
  pay: readonly SentPay[],
  unpaid: readonly SentPay[],
  { money, isOther, isTo, isForOne }: Known,
): void {
  // Whoever was already paid a part had money of their own, and so no share in a line that nobody has tied.
  const untouched = new Set(unpaid.filter(({ owed, cents }) => owed === cents));
  for (const line of lines.toSorted((one, other) => compareText(text(one.day), text(other.day)))) {
    const isUntied = money.usedOf(line) === 0;
    const isNamed = isForOne(line);
    // A line to one account may as well be the crew's social security.
    if (isUntied && (isNamed || hasAccount(line))) continue;
    const mayShare = (each: SentPay) => each.currency === line.currency && (!isNamed || isTo(each, line));
    const away = (each: SentPay) => awayFrom({ lines: [line], owed: [each] });
    const owed = unpaid
      .filter((each) => each.owed > 0 && mayShare(each) && isNear(each.period, line))
      .filter((each) => !isUntied || (untouched.has(each) && !isOther(each.period, line)))
      .sort((one, other) => away(one) - away(other));
    const ofMonth = (some: readonly SentPay[]) => some.filter(({ period }) => period === owed[0]?.period);
    const left = lineCents(line) - money.usedOf(line);
    const isAll = isForAll(lineCents(line), left, owed, ofMonth(pay).filter(mayShare));
    const sharers = owed.filter((each) => !isTakenOff(each, line));
    const paid = sumsOf(ofMonth(sharers)).get(left) ?? (isAll ? sharers : []);
    // A line for one person would name them, so this one has to be for two at least.
    if (isUntied && (!isAll || ofMonth(paid).length < 2)) continue;
    payInTurn(line, paid, money);
  }
}
