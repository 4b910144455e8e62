/** How each company stands, in one word for each of six things. */
import type { BudgetLineUse, FleetCompanyFacts, HomeExtra, PayrollGlance, VatGlance } from '#core/homes/records';
import { maxBy, sumBy } from '#shared/collections';
import { daysBetween, localDay } from '#shared/days';
import { capitalize } from '#shared/text';
import { dayAndMonth, nearDayText } from '#shared/written-days';
import { MINUS } from '#shared/written-money';
import type { MatrixCell } from '../blocks/matrix';
import { budgetOver, isEarly, percentOver } from '../rules/budget';
import { daysUntil, isOpenPayroll, PREPARE_DAYS, payrollDue } from '../rules/due';
import { isProfileToConfirm } from '../rules/vat';
import { categoryWords, clockOf, dayOf } from '../rules/words';
import { hasBank, quarterWord } from './day';

/**
 * matrixRow matches these headings by position alone, and its return type checks neither length
 * nor order. A column moved here without moving its cell there puts the words under the wrong
 * heading, and no type error tells of it.
 */
export const MATRIX_COLS = ['Bank read', 'Documents', 'Owner decisions', 'VAT', 'Payroll', 'Budget'] as const;

/**
 * From this percentage on, the cell stays calm even with documents left to check: 19 of 20 filed
 * is 95 and reads 'ok', 18 of 20 is 90 and reads 'warn'.
 */
const MOST_FILED = 95;
/**
 * In percentage points, either way. The comparison is strict, so a difference of exactly 5 is
 * still 'On plan'.
 */
const SPENT_EVENLY = 5;

export type GlanceCompany = Pick<
  FleetCompanyFacts,
  'cash' | 'bankAt' | 'waitingOwner' | 'budgets' | 'payroll' | 'extra'
> & {
  vat: VatGlance | null;
};

/** One cell for each of `MATRIX_COLS`. */
export function matrixRow(company: GlanceCompany, now: number): MatrixCell[] {
  const { extra, waitingOwner, payroll, vat, budgets } = company;
  return [
    bankCell(company, now),
    documentsCell(extra),
    decisionsCell(waitingOwner, now),
    vatCell(vat, extra),
    payrollCell(payroll, extra, now),
    budgetCell(budgets, hasBank(company)),
  ];
}

/**
 * Without a day of reading, the cash figure decides: no cash means no bank is connected, while a
 * known cash figure means there is one still to be read.
 */
function bankCell({ bankAt, cash }: GlanceCompany, now: number): MatrixCell {
  const day = dayOf(bankAt);
  if (day === null) {
    return cash === null
      ? { tone: 'ghost', word: 'Not connected', sub: 'connect a bank' }
      : { tone: 'warn', word: 'Not read yet', sub: 'open its bank' };
  }
  const days = daysBetween(day, localDay(now));
  // Yesterday's reading still counts as good, so the warning starts at two days. Whatever is left
  // below is yesterday or today.
  if (days > 1) return { tone: 'warn', word: `${days} days ago`, sub: nearDayText(day, localDay(now)) };
  return { tone: 'ok', word: days === 1 ? 'Yesterday' : 'Today', sub: clockOf(bankAt) ?? '' };
}

function documentsCell(extra: HomeExtra | undefined): MatrixCell {
  if (!extra) return { tone: 'none', word: '—', sub: 'not on this Mac' };
  const { filed, total, toCheck } = extra.docs;
  // Has to come before the division, since 0 of 0 would print as NaN%.
  if (total === 0) {
    const sub = extra.invoicesEver > 0 ? 'nothing to file this quarter' : 'add the first';
    return { tone: 'ghost', word: 'None yet', sub };
  }
  // Rounded down, so that 100% appears only when everything is filed: 199 of 200 reads 99%.
  const percent = Math.floor((filed / total) * 100);
  return {
    tone: toCheck === 0 || percent >= MOST_FILED ? 'ok' : 'warn',
    word: `${percent}%`,
    sub: toCheck > 0 ? `${toCheck} to check` : 'all filed this quarter',
  };
}

function decisionsCell(waiting: GlanceCompany['waitingOwner'], now: number): MatrixCell {
  if (waiting.length === 0) return { tone: 'ok', word: 'None', sub: '—' };
  // A request whose date gives no day is dropped from the waits but still counted in the word. The
  // waits can therefore be empty here, and Math.max of nothing would be -Infinity, hence the check
  // on their length below.
  const waits = waiting.flatMap(({ askedAt }) => {
    const day = dayOf(askedAt);
    return day ? [daysBetween(day, localDay(now))] : [];
  });
  return {
    tone: 'warn',
    word: `${waiting.length} waiting`,
    sub: waits.length > 0 ? sinceWords(Math.max(...waits)) : '',
  };
}

function sinceWords(days: number): string {
  if (days > 1) return `${days} days`;
  return days === 1 ? 'since yesterday' : 'since today';
}

function vatCell(vat: VatGlance | null, extra: HomeExtra | undefined): MatrixCell {
  if (!vat) {
    const toConfirm = isProfileToConfirm(extra);
    return { tone: toConfirm ? 'ghost' : 'none', word: toConfirm ? 'To confirm' : '—', sub: 'VAT profile' };
  }
  // The order of the cases matters: a quarter can be kept and prepared at once, and the furthest
  // state has to win. Documents to check are mentioned only while it is neither.
  const quarter = quarterWord(vat);
  if (vat.kept) return { tone: 'ok', word: `${quarter} kept`, sub: vat.signed ? 'signed' : 'kept' };
  if (vat.prepared) return { tone: 'ok', word: `${quarter} prepared`, sub: 'not kept yet' };
  if (vat.toCheck > 0) return { tone: 'warn', word: `${quarter} · ${vat.toCheck} to check`, sub: 'before it is kept' };
  if (isProfileToConfirm(extra))
    return { tone: 'warn', word: `${quarter} to keep`, sub: 'confirm the VAT profile first' };
  return { tone: 'warn', word: `${quarter} to keep`, sub: 'ready' };
}

function payrollCell(payroll: PayrollGlance | null, extra: HomeExtra | undefined, now: number): MatrixCell {
  if (!payroll) {
    if (extra?.entityType === 'holding') return { tone: 'none', word: 'No crew', sub: 'a holding' };
    if (extra?.entityType === 'personal') return { tone: 'none', word: 'No crew', sub: 'a personal account' };
    return { tone: 'ghost', word: 'No crew yet', sub: 'add payroll people' };
  }
  const due = payrollDue(payroll);
  const days = daysUntil(due, now);
  const isDraft = payroll.run === 'draft';
  const sub = due ? `pay day ${dayAndMonth(due)}` : 'no pay day set';
  if (payroll.run === 'paid') return { tone: 'ok', word: 'Paid', sub };
  // Has to precede the approved case: an approved payroll that still has people to pay is late
  // once its pay day has passed, and would otherwise read 'Approved'.
  if (isOpenPayroll(payroll) && days !== null && days < 0) return { tone: 'warn', word: 'Late', sub };
  if (payroll.run === 'approved') return { tone: 'ok', word: 'Approved', sub };
  // A missing pay day gives null days, which skips both the late and the coming-up case and ends
  // as 'Drafted' or 'On track'.
  if (days !== null && days <= PREPARE_DAYS) return { tone: 'warn', word: isDraft ? 'To approve' : 'Not drafted', sub };
  return { tone: 'ok', word: isDraft ? 'Drafted' : 'On track', sub };
}

function budgetCell(budgets: readonly BudgetLineUse[], isBanked: boolean): MatrixCell {
  if (budgets.length === 0) return { tone: 'ghost', word: 'Not set', sub: 'set a budget' };
  // A line that is not over counts as 0, so the worst line is a real overrun or nothing at all.
  // This runs before the bank is considered, so an overrun is shown even without one.
  const worst = maxBy(budgets, (line) => budgetOver(line) ?? 0);
  const over = worst && budgetOver(worst);
  if (worst && over) {
    return { tone: 'warn', word: `${capitalize(categoryWords(worst.category))} +${over}%`, sub: 'over plan' };
  }
  if (!isBanked) return { tone: 'ghost', word: 'Set', sub: 'no bank connected yet' };
  // With no single line over, the verdict is on the sums of all lines, so one line's surplus can
  // offset another's shortfall.
  const expected = sumBy(budgets, ({ expectedCents }) => expectedCents);
  const annual = sumBy(budgets, ({ annualCents }) => annualCents);
  if (isEarly(expected, annual)) return { tone: 'ok', word: 'Set', sub: 'too early to tell' };
  const spent = sumBy(budgets, ({ actualCents }) => actualCents);
  const difference = percentOver(spent, expected);
  const sign = difference > 0 ? '+' : difference < 0 ? MINUS : '';
  // A difference of 0 would land on 'Ahead of plan' here, but the next line uses this word only
  // beyond SPENT_EVENLY.
  const uneven = difference < 0 ? 'Under plan' : 'Ahead of plan';
  const word = Math.abs(difference) > SPENT_EVENLY ? uneven : 'On plan';
  return { tone: 'ok', word, sub: `${sign}${Math.abs(difference)}%` };
}
