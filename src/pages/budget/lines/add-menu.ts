/** The menu that adds a line: for a head on a yacht, else for a spending category. */
import { bridge } from '#pages/kit/bridge';
import { type MenuEntry, openMenu } from '#pages/kit/menu';
import { HEADS, SPENDING_CATEGORIES } from '#shared/budget/heads';
import type { YearContext } from '../frame/context';
import type { LinesBucket } from './rows';
import { saved } from './saving';

/**
 * A falsy answer from `saved` stops here, leaving the open line as it was. The new line is made
 * the open one before the reload, so that the paint after it already finds it chosen.
 */
async function addLine(ctx: YearContext, head: string | null, category: string | null): Promise<void> {
  const answer = await saved(bridge.budget2AddLine(ctx.mcId, ctx.fy, head, category, category), 'Not added');
  if (!answer) return;
  ctx.openLine = answer.qzid;
  await ctx.reload();
}

function categoryEntries(ctx: YearContext): MenuEntry[] {
  const items = SPENDING_CATEGORIES.map((label) => ({ label, onSelect: () => addLine(ctx, null, label) }));
  return [{ heading: 'Add a line for' }, ...items];
}

/**
 * Heads without a method are left out. A head that the budget already has stays on offer, only
 * marked as a second line, so this menu doesn't keep heads unique.
 */
function headEntries(ctx: YearContext, bucket: 'planned' | 'operational'): MenuEntry[] {
  const taken = new Set(ctx.report.lines.map(({ head }) => head));
  const items = HEADS.filter((entry) => entry.bucket === bucket && entry.method).map(({ head, name }) => ({
    label: `${head} · ${name}${taken.has(head) ? ' (a second line)' : ''}`,
    onSelect: () => addLine(ctx, head, null),
  }));
  return [{ heading: bucket === 'planned' ? 'Add a planned line' : 'Add an operational line' }, ...items];
}

/**
 * The `single` bucket has no heads and takes the categories. The check also narrows `bucket` to
 * the two that headEntries accepts.
 */
export function addMenu(ctx: YearContext, anchor: HTMLElement, bucket: LinesBucket): void {
  const entries = bucket === 'single' ? categoryEntries(ctx) : headEntries(ctx, bucket);
  openMenu(anchor, entries, { label: 'Add a line', attributes: { style: 'max-height: 60vh; overflow-y: auto' } });
}
