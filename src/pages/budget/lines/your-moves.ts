/** The moves that a head of department asked for, and that wait for someone else. */
import type { InboxItem } from '#core/payments/inbox/records';
import { bridge } from '#pages/kit/bridge';
import { card } from '#pages/kit/card';
import { chip } from '#pages/kit/chip';
import { list, listRow } from '#pages/kit/list';
import { waitingChip } from '#pages/payments/approvals/model/words';
import type { BudgetReport, ReportLine } from '#shared/budget/report/records';
import { joinPresent } from '#shared/text';
import { dayTime } from '#shared/written-days';
import { heldRead } from '../calendar/held-read';
import type { BudgetContext } from '../frame/context';
import { screenMoney0 } from '../words/money';

/** Null when the inbox cannot be read, or has no answer of this company. */
const inboxOf = heldRead(async ({ mcId }) => {
  // A rejected read is turned into null here, so a failed inbox and an inbox without this company
  // reach the caller as the same value.
  const answer = await bridge.inbox().catch(() => null);
  return answer?.companies.find((company) => company.mcId === mcId && company.ok) ?? null;
});

/**
 * What the words of a move need beyond the item itself: the lines to look up a head by id, a
 * currency for items that carry none, and the zone to write times in.
 */
interface Around {
  lines: readonly Pick<ReportLine, 'qzid' | 'head'>[];
  currency: string;
  timeZone: string;
}

/**
 * Names one side of a move. With no line of that id the head drops out and the name stands alone;
 * with no name, the head does.
 */
function lineIn({ lines }: Around, id: string | null | undefined, name: string | null | undefined): string {
  return joinPresent([lines.find(({ qzid }) => qzid === id)?.head, name], ' ');
}

/**
 * Any other value of `needs` gives null, and the subtitle then goes without this part.
 */
function deciderWords({ needs, rule }: InboxItem): string | null {
  if (needs === 'manager') return 'the manager decides';
  // Takes the first euro figure in the rule, digits and commas only: a rule holding "€5,000" gives
  // "(Captain limit €5,000)". The empty array stands in for a failed match, which would otherwise
  // break the destructuring.
  const [limit] = /€[\d,]+/.exec(rule ?? '') ?? [];
  return needs === 'captain' ? `the captain decides${limit ? ` (Captain limit ${limit})` : ''}` : null;
}

export function moveWords(item: InboxItem, around: Around) {
  const { currency, timeZone } = around;
  // The time of asking comes first and the item's own time second; with neither, the subtitle says
  // only "asked by you".
  const at = item.asked?.at ?? item.at;
  return {
    title: `Move ${screenMoney0(item.amount_minor ?? 0, item.currency ?? currency)}`,
    subtitle: joinPresent([
      `${lineIn(around, item.from, item.from_name)} → ${lineIn(around, item.to, item.to_name)}`,
      item.reason && `“${item.reason}”`,
      at ? `asked by you ${dayTime(at, timeZone)}` : 'asked by you',
      deciderWords(item),
    ]),
    waiting: waitingChip({ ...item, needs: item.needs ?? 'manager' }),
  };
}

/**
 * Null leaves the card out altogether: when there is no company answer to read from, and when none
 * of the waiting items is a move this user asked for.
 */
export function yourMoves(ctx: BudgetContext, report: BudgetReport): HTMLElement | null {
  const company = inboxOf(ctx, ctx.fy).answer;
  const waiting = company?.answer?.waiting_for_others ?? [];
  const moves = waiting.filter(({ kind, asked_by_me }) => kind === 'move' && asked_by_me);
  if (!company || moves.length === 0) return null;
  // A head of department reads no budget from which this Mac would know the company's zone.
  const { currency, time_zone: timeZone } = report.plan;
  // `||` and not `??`, so that an empty zone in the plan falls back to the company's as well.
  const around = { lines: report.lines, currency, timeZone: timeZone || company.tz };
  const rows = moves.map((item) => {
    const { title, subtitle, waiting: awaited } = moveWords(item, around);
    return listRow({ title, subtitle, end: chip(awaited, 'warn'), wrap: true });
  });
  // One move reads "Your move · 1", three read "Your moves · 3".
  return card({ title: `Your move${moves.length === 1 ? '' : 's'} · ${moves.length}`, flush: true }, list(rows));
}
