/** What the owner last asked about a line of the proposed plan, and who answered. */
import type { LineComment } from '#core/budget/network/client';
import { bridge } from '#pages/kit/bridge';
import { linkButton } from '#pages/kit/button';
import type { Content } from '#pages/kit/el';
import type { BudgetReport } from '#shared/budget/report/records';
import { compareText, plural } from '#shared/text';
import { commentCounts } from '../approval/comments';
import { heldRead } from '../calendar/held-read';
import type { BudgetContext, YearContext } from '../frame/context';
import { openAside } from '../frame/side-panel';

interface LineThread {
  line: string;
  comments: readonly LineComment[];
}

type Said = Pick<LineComment, 'at' | 'by' | 'name'>;

export interface ThreadSummary {
  line: string;
  count: number;
  ask: Said | null;
  answer: Said | null;
}

function summaryOf({ line, comments }: LineThread): ThreadSummary {
  const inOrder = comments.toSorted((one, other) => compareText(one.at, other.at));
  const ask = inOrder.findLast(({ role }) => role === 'owner') ?? null;
  const answer = (ask && inOrder.find(({ role, at }) => role !== 'owner' && at > ask.at)) ?? null;
  return { line, count: comments.length, ask, answer };
}

/** The thread on which the owner asked last; the first one while they have asked nothing. */
export function latestThread(threads: readonly LineThread[]): ThreadSummary | null {
  const [latest] = threads.map(summaryOf).sort((one, other) => compareText(other.ask?.at ?? '', one.ask?.at ?? ''));
  return latest ?? null;
}

async function readThreads(mcId: number, fy: number, { lines }: BudgetReport): Promise<LineThread[]> {
  const counts = await bridge.budget2CommentCounts(mcId, fy);
  const threads: LineThread[] = [];
  for (const { qzid: line } of lines.filter(({ qzid }) => counts[qzid])) {
    const answer = await bridge.budget2Comments(mcId, fy, line).catch(() => null);
    if (answer?.ok) threads.push({ line, comments: answer.comments });
  }
  return threads;
}

const heldThread = heldRead(
  async ({ mcId, report }, fy) => report && latestThread(await readThreads(mcId, fy, report)),
);

/** Null until it is read; the page is then painted again. */
export function threadOf(ctx: BudgetContext): ThreadSummary | null {
  return heldThread(ctx, ctx.fy).answer;
}

/** Opens a line's comments without opening the line. */
export function commentsCell(ctx: YearContext, qzid: string): Content {
  const count = commentCounts(ctx)[qzid] ?? 0;
  if (count === 0) return '—';
  return linkButton(plural(count, 'comment'), () => openAside(ctx, { kind: 'changes', line: true, qzid }));
}
