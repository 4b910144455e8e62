/** The payments, bills and orders behind the days of a chart. */
import { indexBy, unique } from '#shared/collections';
import { eachInSteps, type Steps } from '#shared/steps';
import { compareText, joinPresent } from '#shared/text';
import { isPayment, WAITING_BILLS } from '../engine/figures';
import { ITEMS_PER_STEP } from '../report/placement';
import type { MoneyItem, MoneyKind, ReportLine, ReportPlan } from '../report/records';
import { moneyOfEntry, type PlacedEntry, type Settlers, settlersAmong } from './line-money';
import { type ChartedYear, isKept, type LineFilter } from './view';

export type DayRow = {
  on: string;
  what: string;
  line: string;
  head: string | null;
  paid_minor: number;
  committed_minor: number;
  awaiting_minor: number;
  target: string;
  kind: MoneyKind;
  state: string | null;
};

type Days = { from: string; to: string };

/** Who was paid, then the order's and the invoice's number. */
function refsOf(money: MoneyItem): string {
  // A payroll run keeps its text whole, as it is not made of numbered pieces.
  if (money.kind === 'payroll_run') return money.what;
  const pieces = money.what.split(' · ');
  // The fallback for a missing number field: the first piece of the text with the usual prefix.
  const numbered = (prefix: string) => pieces.find((piece) => piece.startsWith(prefix));
  const refs = [
    money.counterparty || pieces[0],
    money.order_number || numbered('PO-'),
    money.invoice_number || numbered('INV-'),
  ];
  // The first piece may itself be the order's number, and must then not appear twice.
  return joinPresent(unique(refs));
}

/**
 * Gives null when the item has nothing to show in the window. The amounts come from
 * `moneyOfEntry`, as for the bars, so rows and chart follow the same dates.
 */
function rowOf(entry: PlacedEntry, line: ReportLine, settlers: Settlers, plan: ReportPlan, days: Days): DayRow | null {
  const { money, part } = entry;
  // ISO days sort as text, so plain comparison works; both ends are included.
  const inWindow = (day: string) => day >= days.from && day <= days.to;
  const own = moneyOfEntry(entry, settlers, plan);
  const committed = own.committed && inWindow(own.committed.on) ? own.committed : null;
  const paid = own.paid && inWindow(own.paid.on) ? own.paid.minor : 0;
  const awaiting = money.kind === 'bill' && WAITING_BILLS.has(money.state) && inWindow(money.date) ? part.amount : 0;
  // A bill or order settled on its own date may have no amount left, but still gets a row with
  // zeros so that it shows beside its payment.
  const isPaidOnItsDay =
    inWindow(money.date) && settlers.payments.get(money.target)?.some((payment) => payment.money.date === money.date);
  if (paid === 0 && !committed && awaiting === 0 && !isPaidOnItsDay) return null;
  // The paid amount is given to payments alone. A bill that the "incurred" basis counts as paid
  // keeps its row, with 0 there.
  return {
    on: committed?.on ?? own.paid?.on ?? money.date,
    what: refsOf(money),
    line: line.qzid,
    head: line.head,
    paid_minor: isPayment(money) ? paid : 0,
    committed_minor: committed?.minor ?? 0,
    awaiting_minor: awaiting,
    target: money.target,
    kind: money.kind,
    state: money.state ?? null,
  };
}

/** The owner's money only: by day, then the largest first. */
export function* dayMoney({ report, placed }: ChartedYear, days: Days, filter: LineFilter): Steps<DayRow[]> {
  const kept = indexBy(
    report.lines.filter((line) => isKept(line, filter)),
    ({ qzid }) => qzid,
  );
  const rows: DayRow[] = [];
  for (const [id, entries] of placed.byLine) {
    const line = kept.get(id);
    if (!line) continue;
    // Built from the line's entries before the window is applied, because a payment outside the
    // window still settles a bill inside it.
    const settlers = settlersAmong(entries);
    yield* eachInSteps(entries, ITEMS_PER_STEP, (entry) => {
      const row = rowOf(entry, line, settlers, report.plan, days);
      if (row) rows.push(row);
    });
    yield;
  }
  // Waiting amounts have no say in the order within a day.
  const sizeOf = (row: DayRow) => row.paid_minor + row.committed_minor;
  return rows.sort((one, other) => compareText(one.on, other.on) || sizeOf(other) - sizeOf(one));
}
