/** The dates that a company should have in mind. */
import { payrollDueOn } from '#core/payroll/pay-day';
import { scopeIds, scopeSql } from '#core/store/companies';
import { sql } from '#core/store/db';
import { guarded } from '#core/store/guarded';
import { addDays, addMonths, dayParts, makeDay, monthOf, startOfMonth } from '#shared/days';
import { compareText, plural } from '#shared/text';
import { monthName } from '#shared/written-days';
import { endingPapers } from '../papers/ending';
import { countRows, type OverviewNeeds } from './needs';

const MAX_ITEMS = 5;
const MAX_DOCUMENTS = 4;
const LOOK_AHEAD_DAYS = 90;
/**
 * From 2026-06-15 this reaches 2026-07-15: a paper that ends on that day warns, and one that ends
 * a day later does not.
 */
const WARN_DAYS = 30;

export interface ComingItem {
  label: string;
  date: string;
  kind: 'document' | 'payroll' | 'refund' | 'vat';
  tone: 'warn' | 'none';
}

function expiringDocuments(mcId: number, today: string): ComingItem[] {
  const period = { from: today, to: addDays(today, LOOK_AHEAD_DAYS), atMost: MAX_DOCUMENTS };
  return endingPapers(scopeIds(mcId), period).map(({ name, expiresOn }) => ({
    label: name,
    date: expiresOn,
    kind: 'document',
    tone: expiresOn <= addDays(today, WARN_DAYS) ? 'warn' : 'none',
  }));
}

/** The latest, and that of the month before while it is open too. A draft left long ago stays out. */
function openPayroll(mcId: number): ComingItem[] {
  const scope = scopeSql(mcId);
  // Newest first, as a period such as 2026-05 sorts rightly as text. The filter drops what is not
  // a year and a month, since the date arithmetic below starts from it.
  const runs = sql<{ period: string; status: string }>(
    `SELECT period, status FROM payroll_runs WHERE ${scope.sql} AND status <> 'approved' ORDER BY period DESC LIMIT 2`,
  )
    .all(...scope.args)
    .filter(({ period }) => /^\d{4}-(0[1-9]|1[0-2])$/.test(period));
  const [latest] = runs;
  if (!latest) return [];
  // With 2027-01 the latest, this is 2026-12. If December is approved already, the second row may
  // be 2026-03, which is earlier and is left out.
  const monthBefore = monthOf(addMonths(startOfMonth(latest.period), -1));
  return runs
    .filter(({ period }) => period >= monthBefore)
    .map(({ period, status }) => {
      // Not compared with today, so an open run stays listed once its day has passed.
      const date = payrollDueOn(scopeIds(mcId), period);
      return { label: `Payroll ${monthName(date)} · ${status}`, date, kind: 'payroll', tone: 'none' };
    });
}

/** A year's claims are due on 30 September of the next, and cannot be made after that. */
function refundClaims(mcId: number, year: number, today: string): ComingItem[] {
  const date = makeDay(year + 1, 9, 30);
  // On the due day itself the claim is still listed.
  if (date < today) return [];
  // Reading a key out of malformed JSON raises an error, so such a body gives NULL instead, which
  // fails BETWEEN and leaves the row uncounted.
  const condition = `
    iif(json_valid(body), body ->> 'date', NULL) BETWEEN ? AND ? AND status = 'refund' AND instr(body, '"refund-8th"')`;
  const count = countRows(mcId, 'vat_determinations', condition, makeDay(year, 1, 1), makeDay(year, 12, 31));
  if (count === 0) return [];
  const label = `EU VAT refund claims for ${year} · ${plural(count, 'document')}`;
  return [{ label, date, kind: 'refund', tone: 'none' }];
}

function dueVatRun(run: OverviewNeeds['vatRun'], today: string): ComingItem[] {
  if (!run || run.kept || run.to >= today) return [];
  return [{ label: `${run.period} VAT run — prepare and keep it`, date: today, kind: 'vat', tone: 'warn' }];
}

/** The earliest first. */
export function comingItems(mcId: number, today: string, vatRun: OverviewNeeds['vatRun']): ComingItem[] {
  const { year } = dayParts(today);
  // Declared outside the guard: when a read fails, what was pushed before it stays, and the reads
  // after it are skipped.
  const items: ComingItem[] = [];
  guarded('what is coming', () => {
    items.push(...expiringDocuments(mcId, today));
    items.push(...openPayroll(mcId));
    items.push(...refundClaims(mcId, year - 1, today), ...refundClaims(mcId, year, today));
    items.push(...dueVatRun(vatRun, today));
  });
  // Items of one date keep the order they were pushed in, so a paper stands before a VAT run dated
  // today. The cut comes after the sort and drops the latest dates.
  return items.sort((a, b) => compareText(a.date, b.date)).slice(0, MAX_ITEMS);
}
