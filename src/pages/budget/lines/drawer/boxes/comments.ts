/** A line's thread, and the way to answer in it. */
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { el, fill } from '#pages/kit/el';
import { row } from '#pages/kit/layout';
import type { ReportLine } from '#shared/budget/report/records';
import { pointer } from '#shared/budget/words/screen-formats';
import { threadRows } from '../../../approval/comments';
import { isViewOnly, type YearContext } from '../../../frame/context';
import { keptRead, whenRead } from '../../../frame/kept-reads';
import { openAside } from '../../../frame/side-panel';
import { note } from '../../../parts/text';
import { box } from './box';

/** The count is part of the key, so that a new comment reads the thread again. */
const threadOf = keptRead(({ mcId, fy }, line: string, _count: number) =>
  bridge.budget2Comments(mcId, fy, line).catch(() => ({ ok: false as const, error: 'The thread could not be read.' })),
);

/**
 * A count of 0 answers without a read. Otherwise the empty place is returned at once and filled
 * when the thread arrives, so the drawer does not wait for it. A failed read goes through
 * threadRows too, as an empty thread with its error.
 */
function thread(ctx: YearContext, { qzid, comments }: ReportLine): HTMLElement {
  if (comments === 0) return note('No comment on this line yet.');
  const place = el('div');
  const zone = ctx.report.plan.time_zone;
  whenRead(
    ctx,
    place,
    threadOf(ctx, qzid, comments),
    (answer) => fill(place, answer.ok ? threadRows(answer.comments, null, zone) : threadRows([], answer.error, zone)),
    note('Reading the thread…'),
  );
  return place;
}

/**
 * A view-only page gets a pointer in place of a button, and godmode gets nothing at all. Everyone
 * else gets a button that opens the changes panel on this line; its label depends on whether there
 * is a comment to answer. View-only is tested first, so it decides when both hold.
 */
function wayToAnswer(ctx: YearContext, { qzid, comments }: ReportLine): HTMLElement | null {
  if (isViewOnly(ctx)) return note(pointer('comments'));
  if (ctx.st.godmode) return null;
  const onClick = () => openAside(ctx, { kind: 'changes', line: true, qzid });
  return row({}, button(comments > 0 ? 'Answer…' : 'Comment on this line…', { onClick }));
}

export function commentsBox(ctx: YearContext, line: ReportLine): HTMLElement {
  return box(line.comments > 0 ? `Comments · ${line.comments}` : 'Comments', thread(ctx, line), wayToAnswer(ctx, line));
}
