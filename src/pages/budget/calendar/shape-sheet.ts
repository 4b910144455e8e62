/** Shows how a draft's months would change if they followed the calendar, and writes them on request. */
import type { ShapeRow } from '#core/budget/calendar/shape';
import { banner } from '#pages/kit/banner';
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import type { Content } from '#pages/kit/el';
import { stack } from '#pages/kit/layout';
import { openSheet } from '#pages/kit/sheets';
import { sheetCard } from '#pages/kit/sheets/card';
import { muted, strong } from '#pages/kit/text';
import { toast } from '#pages/kit/toast';
import type { PeriodRow } from '#shared/budget/plan/records';
import { WORDS_0250 } from '#shared/budget/words/screen-table';
import { nowIso } from '#shared/clock';
import { range, sum } from '#shared/collections';
import { makeDay } from '#shared/days';
import { joinPresent, plural } from '#shared/text';
import { shortMonthName } from '#shared/written-days';
import { shortMinor } from '#shared/written-money';
import { timeIn } from '#shared/zones';
import type { YearContext } from '../frame/context';
import { note, plainTable } from '../parts/text';
import { screenMoney0 } from '../words/money';
import { ofKind, readPeriods, tripWords } from './periods';
import { editorWords } from './rights';

/**
 * Compares the totals over the months, so money may move between months as long as the sum is the
 * same: 100 + 300 before and 200 + 200 after keeps the year.
 */
const keepsYear = (row: ShapeRow) => sum(row.after_minor) === sum(row.before_minor);
const isFromPattern = (row: ShapeRow) => row.from === 'pattern';

/**
 * Loads a preview and the periods together, then opens the sheet. The last argument of b0250Shape
 * separates the two uses: true here for the preview, false in apply to write the months. A refused
 * preview still opens a sheet, a narrower one with the error and no Apply button.
 */
export async function shapeSheet(ctx: YearContext): Promise<void> {
  const { mcId, fy, ui } = ctx;
  const { status, time_zone } = ctx.report.plan;
  const [preview, periods] = await Promise.all([bridge.b0250Shape(mcId, fy, true), readPeriods(ctx, fy)]);
  // The person may have moved on while both reads were under way. A different ui or year, a report
  // that has gone or an aborted signal means the answer belongs to a view no longer shown, so no
  // sheet opens.
  const isStillAsked = ctx.ui === ui && ctx.fy === fy && ctx.report && !ctx.s.signal.aborted;
  if (!isStillAsked) return;

  // Uses sheet, which is assigned further down; that works because apply runs only on a click in
  // the open sheet. A refusal is thrown before the sheet closes, so the preview stays. The count
  // comes from the answer to the write, not from the preview.
  async function apply(): Promise<void> {
    const answer = await bridge.b0250Shape(mcId, fy, false);
    if (!answer.ok) throw new Error(answer.error);
    sheet.close();
    const count = answer.rows.filter(({ changed }) => changed).length;
    toast(`The months of ${plural(count, 'line')} follow the calendar.`);
    await ctx.reload();
  }

  const rows = preview.ok ? preview.rows.filter(({ changed }) => changed) : [];
  const budget = status === 'draft' ? `Budget ${fy} draft` : `Budget ${fy}`;
  const cancel = button('Cancel', { onClick: () => sheet.close() });
  const sheet = openSheet({
    card: sheetCard({
      eyebrow: joinPresent(['Preview', budget, editorWords(ctx), timeIn(nowIso(), time_zone)]),
      title: WORDS_0250.calendar.shape,
      width: preview.ok ? 900 : 440,
      body: preview.ok ? previewOf(ctx, rows, periods) : banner({ tone: 'bad', text: preview.error }),
      footer: [cancel, preview.ok && button(`Apply to the ${fy} draft`, { kind: 'primary', onClick: apply })],
    }),
    focus: cancel,
  });
  // Ties the sheet to the life of the screen, so that it does not stay open over another one once
  // the signal aborts.
  ctx.s.signal.addEventListener('abort', () => sheet.close(), { once: true });
}

function previewOf(ctx: YearContext, rows: readonly ShapeRow[], periods: readonly PeriodRow[]): Content {
  const trips = ofKind(periods, 'owner_trip');
  const copy = ctx.detail?.plan.body.calendar_copied;
  const copied = copy ? ` copied from ${copy.from_fy}, +364 days` : '';
  // Holds one entry for each row shaped by the pattern, so the rest of the rows are those that
  // follow the calendar: five rows with two from the pattern give three lines that follow.
  const heads = rows.filter(isFromPattern).map(({ head, name }) => head ?? name);
  const following = plural(rows.length - heads.length, 'line follows', 'lines follow');
  return [
    note(
      trips.length > 0 && `Owner trips${copied}: ${tripWords(trips)}. `,
      'Every line keeps its year and every bucket its total, so the owner does not need to approve again for the months.',
    ),
    stack(
      { gap: 0, class: 'b2-box' },
      strong(rows.every(keepsYear) ? 'Year unchanged on every line' : 'A year changes'),
      muted(joinPresent([`${following} the calendar`, heads.length > 0 && `${heads.join(', ')} from the pattern`])),
    ),
    ...rows.map((row) => shapedLine(ctx, row)),
    note(
      `Charter costs stay on the APA. Applying writes these months into the lines of the ${ctx.fy} draft; nothing else changes.`,
    ),
  ];
}

/**
 * The order of the tests matters. A row from the pattern is explained by what the year lacks,
 * whatever its other fields say. A missing or zero base_bp means nothing is spread evenly, and the
 * owner trip wording needs that to be the only kind. Otherwise base_bp is in hundredths of a
 * percent: 2500 reads as 25%.
 */
function shapingWords(row: ShapeRow, fy: number): string {
  if (isFromPattern(row)) {
    const ofTheYard = `no yard stay in ${fy}: the pattern’s yard shape`;
    return row.class === 'Y' ? ofTheYard : `none of its periods in ${fy}: the pattern’s use shape`;
  }
  if (row.class === 'follows') return 'follows its lines';
  if (!row.base_bp) return row.kinds?.join() === 'owner_trip' ? 'follows the owner trips only' : 'follows use';
  return `follows use · ${Math.round(row.base_bp / 100)}% spread over the year`;
}

function shapedLine(ctx: YearContext, row: ShapeRow): HTMLElement {
  const { fy, report } = ctx;
  const ccy = ctx.ccy();
  const year = `${screenMoney0(sum(row.after_minor), ccy)} a year${keepsYear(row) ? ', unchanged' : ''}`;
  // The headings begin at the plan's first month, and the amounts must come in the same order.
  // With a start_month of 4 the month numbers run from 4 to 15, so this relies on makeDay carrying
  // 13 to 15 into the next year.
  const months = range(12).map((index) => shortMonthName(makeDay(fy, report.plan.start_month + index, 1)));
  const figures = (title: string, amounts: readonly number[]) => [
    title,
    ...amounts.map((minor) => shortMinor(minor, ccy)),
  ];
  return stack(
    { gap: 1, class: 'b2-shaped' },
    strong(row.name, muted(` · ${joinPresent([row.head, year, shapingWords(row, fy)])}`)),
    plainTable(['', ...months], [figures('now', row.before_minor), figures('from the calendar', row.after_minor)]),
  );
}
