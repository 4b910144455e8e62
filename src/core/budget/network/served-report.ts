/** A year's report by the service. Whoever sees the budget but no payments is told by it what was spent, as their Mac is sent none. */
import { perRun } from '#core/base/lifecycle';
import { mayStillRead } from '#core/identity/access';
import { currentPersonUid } from '#core/identity/session-store';
import type { LatestMovement } from '#shared/budget/report/movements';
import type { BudgetReport, ReportInput } from '#shared/budget/report/records';
import { after } from '#shared/clock';
import { MINUTE_MS } from '#shared/days';
import { isRecord, type JsonRecord } from '#shared/values';
import { mayReadBudget } from '../access';
import { readKept, withParameters } from './kept-answers';

type ServedReport = BudgetReport & { movements?: LatestMovement[]; movements_total?: number };

/** The service's record is taken as it comes, once it is seen to be one. */
export function isReport(data: JsonRecord): data is ServedReport {
  return Array.isArray(data.lines) && isRecord(data.plan) && isRecord(data.totals);
}

interface Told {
  /** How far the log was read, and on which day. The same log gives the same figures. */
  by: string;
  report: Promise<BudgetReport | null>;
}

const told = perRun(() => new Map<string, Told>());

export function lacksPayments(mcId: number): boolean {
  return mayReadBudget(mcId) && !mayStillRead(mcId, 'txn.read');
}

/** What lies on no line is listed by name. They may know those of bills and of cash. */
function withoutPayees(report: BudgetReport, { money }: ReportInput): BudgetReport {
  const known = new Set(money.map(({ what }) => what));
  const unbudgeted = report.unbudgeted.map((entry) =>
    known.has(entry.what) ? entry : { ...entry, what: 'A payment' },
  );
  return { ...report, unbudgeted };
}

/** Adds what the service tells of the year to the input of whoever lacks the payments. Any other stays as it is. */
export async function withPayments(mcId: number, input: ReportInput): Promise<ReportInput> {
  if (!lacksPayments(mcId) || input.carried) return input;
  const { plan, season, basis, as_of, as_of_seq } = input;
  const path = withParameters(`budget/${plan.body.fiscal_year}`, { season, basis });
  const key = [currentPersonUid(), mcId, path].join();
  const by = [as_of_seq, as_of].join();
  const known = told().get(key);
  if (known?.by === by) return { ...input, told: await known.report };

  const report = readKept(mcId, path).then((answer) => {
    // Over a poor connection each try takes long.
    if (!answer.ok || answer.offline) after(MINUTE_MS, () => told().delete(key));
    return answer.ok && isReport(answer.data) ? withoutPayees(answer.data, input) : null;
  });
  told().set(key, { by, report });
  return { ...input, told: await report };
}
