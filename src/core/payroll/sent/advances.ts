/**
 * Finds the lines of the bank that paid advances on salaries. An advance may be of the very sum that is left of somebody's pay, so
 * a line is taken for whichever of the two was due on the nearest day. It pays nothing else.
 */
import type { LedgerPayment } from '#core/payments/earlier/ledger';
import { sql } from '#core/store/db';
import { dayOf } from '#shared/budget/engine/calendar';
import { addMonths, endOfMonth } from '#shared/days';
import { toCents } from '#shared/money';
import { text } from '#shared/values';
import { isOfSum, isWith, lineCents, type MoneyOfLines } from './money';
import type { SentPay } from './pay';
import { unmatchedWages } from './wages';

interface Due {
  /** Its `owed` is what was due on that day: the advance, or the rest of the pay. */
  pay: SentPay;
  day: string;
  /** The last day on which a line may have paid it. A later one of its sum was for something else. */
  until: string;
  /** The payslip from which the advance was taken off. Null where the rest of somebody's pay is due. */
  takenOff: SentPay | null;
}

function advancesOn(mcId: number, pay: readonly SentPay[]): Due[] {
  const items = sql<{ payslip: number; amount: number }>(
    `SELECT slip.id AS payslip, item.amount FROM payroll_pay_items AS item JOIN payroll_payslips AS slip USING (contract_id, period)
     WHERE slip.managed_client_id = ? AND item.kind = 'advance'`,
  ).all(mcId);
  const itemsOf = Map.groupBy(items, ({ payslip }) => payslip);
  return pay
    .filter(({ table }) => table === 'payroll_payslips')
    .flatMap((takenOff) =>
      (itemsOf.get(takenOff.id) ?? []).map(({ amount }) => ({
        pay: { ...takenOff, owed: toCents(amount) },
        // From the 20th on, a line is nearer to the month's end, when the rest of the pay is due.
        ...{ day: `${takenOff.period}-10`, until: `${takenOff.period}-19`, takenOff },
      })),
    );
}

export function payAdvances(
  mcId: number,
  pay: readonly SentPay[],
  tiedTo: (pay: SentPay) => readonly LedgerPayment[],
  money: MoneyOfLines,
  isFromApp: (line: LedgerPayment) => boolean,
): void {
  const advances = advancesOn(mcId, pay);
  const [first] = advances;
  if (!first) return;
  const untied = unmatchedWages(mcId, first.pay.period).filter((line) => !isFromApp(line));
  const sums = new Set(advances.map((each) => each.pay.owed));
  const rests = pay
    .filter(({ owed }) => sums.has(owed))
    .map((each): Due => {
      const day = endOfMonth(each.period);
      return { pay: each, day, until: addMonths(day, 1), takenOff: null };
    });
  const choices = [...advances, ...rests].flatMap((due) =>
    [...untied, ...tiedTo(due.pay)]
      .filter((line) => due.pay.period <= text(line.day) && text(line.day) <= due.until)
      .filter((line) => money.usedOf(line) === 0 && isWith(due.pay, line) && isOfSum(due.pay, line))
      .map((line) => ({ due, line, away: Math.abs(dayOf(text(line.day)) - dayOf(due.day)) })),
  );
  const settled = new Set<Due | string>();
  for (const { due, line } of choices.sort((one, other) => one.away - other.away)) {
    if (settled.has(due) || settled.has(line.key)) continue;
    settled.add(due).add(line.key);
    if (!due.takenOff) continue;
    money.use(line.key, lineCents(line));
    due.takenOff.advances.push(line.key);
  }
}
