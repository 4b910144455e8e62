/** The facts of a bill behind money on the budget, in one line for the owner. */
import { bridge } from '#pages/kit/bridge';
import type { ReportLine } from '#shared/budget/report/records';
import { bareBill } from '#shared/provisioning/ids';
import { joinPresent } from '#shared/text';
import { isUuid } from '#shared/values';
import { dayLong, dayTime } from '#shared/written-days';
import { timeIn } from '#shared/zones';
import type { DayRow, YearContext } from '../frame/context';
import { keptRead } from '../frame/kept-reads';
import { channelWord } from '../words/sentences';

type Answer = Awaited<ReturnType<typeof bridge.billGet>>;
type Bill = Extract<Answer, { ok: true }>['bill'];

/** Null for a bill that cannot be read: the row then keeps the words that it has. */
const billOf = keptRead(async ({ mcId }, id: string): Promise<Bill | null> => {
  const answer = await bridge.billGet(mcId, id).catch(() => null);
  return answer?.ok ? answer.bill : null;
});

/** How much of its line is used once this bill is paid. */
function percentAfter({ budget }: Bill, day: DayRow, line: ReportLine | null): number | null {
  const served = budget?.check?.pctAfter;
  if (typeof served === 'number') return served;
  if (!line || line.budget_minor <= 0 || day.awaiting_minor <= 0) return null;
  const used = line.spent_minor + line.committed_minor + day.awaiting_minor;
  return Math.round((used * 100) / line.budget_minor);
}

function arrivalWords({ channel, createdAt }: Bill, timeZone: string | null): string | null {
  if (!createdAt) return null;
  const isMail = channel === 'mail' || channel === 'mail_in';
  return `arrived by ${isMail ? 'mail-in' : channelWord(channel)} ${dayTime(createdAt, timeZone)}`;
}

function approvalWords({ approvals, payment }: Bill, day: DayRow, timeZone: string | null): string | null {
  const at = day.awaiting_minor > 0 ? null : approvals.findLast((approval) => approval.at)?.at;
  if (!at) return null;
  const approved = `approved in To Pay on ${dayLong(at, timeZone)}, ${timeIn(at, timeZone)}`;
  return payment?.paidAt ? approved : `${approved} · not paid`;
}

export function billFactWords(bill: Bill, day: DayRow, line: ReportLine | null, timeZone: string | null): string {
  const { money, budget } = bill;
  const percent = percentAfter(bill, day, line);
  const after = percent === null ? '' : ` at ${percent}% after this bill`;
  return joinPresent([
    joinPresent([money.invoiceNumber, `dated ${dayLong(day.on)}`], ' '),
    arrivalWords(bill, timeZone),
    approvalWords(bill, day, timeZone),
    money.due && `due ${dayLong(money.due.slice(0, 10))}`,
    // Whether a bill without an order has one is asked before it is approved.
    budget?.order ? 'From an order' : day.awaiting_minor === 0 && 'Not from an order',
    line && `${joinPresent([line.head, line.name], ' ')}${after}`,
  ]);
}

/** Null for money that no bill stands behind. */
export async function lwBillFacts(ctx: YearContext, day: DayRow, line: ReportLine | null): Promise<string | null> {
  const id = bareBill(day.target);
  const bill = isUuid(id) ? await billOf(ctx, id) : null;
  return bill && billFactWords(bill, day, line, ctx.report.plan.time_zone);
}
