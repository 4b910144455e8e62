/** The cards of the revising page: the calendar, the months that move, and the versions so far. */

import { bandLegend, ribbon, seasonStretches } from '#pages/charts/budget/ribbon';
import { BAND_ORDER } from '#pages/charts/geometry/budget';
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import { chip } from '#pages/kit/chip';
import { type Content, el } from '#pages/kit/el';
import { row } from '#pages/kit/layout';
import { list, listRow } from '#pages/kit/list';
import { toned } from '#pages/kit/text';
import { toast } from '#pages/kit/toast';
import type { VersionBody } from '#shared/budget/plan/records';
import { WORDS_0250 } from '#shared/budget/words/screen-table';
import { sum } from '#shared/collections';
import { capitalize, joinPresent, plural } from '#shared/text';
import { monthName } from '#shared/written-days';
import type { YearContext } from '../../frame/context';
import { yearWindow } from '../../frame/windows';
import { note, plainTable } from '../../parts/text';
import { howOf } from '../../words/approvals';
import { mx } from '../../words/money';
import { personName } from '../../words/people';
import { seasonList } from '../../words/seasons';
import { bandOf, kindInSentence, periodsOf } from '../periods';
import { mayEdit } from '../rights';
import {
  type Change,
  feeWords,
  isWeek,
  movedRows,
  movesTable,
  namedSpan,
  placeWords,
  type RevisionView,
  sourceWords,
} from './model';
import type { Scene } from './scene';

/**
 * Gives null when there are no periods to draw, which is also the case while they are being read
 * or after a failed read. The caller has to cope with the gap; heldRead asks for a new paint when
 * the answer lands.
 */
export function calendarCard(scene: Scene): HTMLElement | null {
  const { ctx, cause, months } = scene;
  const bands = periodsOf(ctx, ctx.fy)?.map(bandOf) ?? [];
  if (bands.length === 0) return null;
  const { from, to } = yearWindow(ctx.report.plan);
  const seasons = seasonStretches(seasonList(ctx), from, to);
  // The legend takes its order from BAND_ORDER and not from the periods, and names just the kinds
  // that occur this year.
  const keys = BAND_ORDER.filter((kind) => bands.some((band) => band.kind === kind)).map((kind): [string, string] => [
    kind,
    capitalize(kindInSentence(kind)),
  ]);
  // A planned charter has its own entry beside the one for charters, since it is told apart by
  // status and not by kind.
  if (bands.some(({ kind, status }) => kind === 'charter' && status === 'planned'))
    keys.push(['planned', 'Planned charter']);
  const host = el('div');
  ribbon(host, { from, to, bands, seasons, mode: 'lanes', label: `${ctx.fy} calendar` });
  // A cancelled period no longer lies anywhere, so neither note about a new period is written for
  // it. A moved one does count here.
  const isNew = cause && cause.fate !== 'cancelled';
  return card(
    { title: 'What moves · the calendar' },
    bandLegend(keys),
    host,
    isNew && months.answer?.isServed && note(newPeriodWords(scene, cause)),
    isNew && note(placeWords(cause, seasons, asOfDay(scene))),
  );
}

function newPeriodWords({ ctx, when }: Scene, change: Change): string {
  const what = `${capitalize(kindInSentence(change.kind))} “${namedSpan(change)}”`;
  // The source words start with a capital for use at the head of a sentence; in the middle of this
  // one the F is lowered. A missing fee is null and drops out of the list.
  const facts = [what, change.status, feeWords(change, ctx.ccy()), sourceWords(change).replace(/^F/, 'f')];
  return `New on ${when(change.at)}: ${joinPresent(facts)}.`;
}

export function monthsCard(scene: Scene): HTMLElement {
  return card({ title: 'What moves · the months', class: 'b2-moved' }, movedMonths(scene));
}

function stillWords({ isServed }: RevisionView, hasChanged: boolean): string {
  // The service and the dry run need different words. A served view without moved rows means that
  // shaping is still to be done, while an empty dry run means that shaping would change nothing.
  if (isServed) {
    return 'No month has moved yet: the months follow the calendar once the captain shapes the revision. Every line keeps its year.';
  }
  // Such as a charter of this month: only later months take it.
  if (hasChanged) return 'What changed moves no month that is still to come: every line keeps its months.';
  return 'Nothing in the calendar changed since the last shaping: every line keeps its months.';
}

/** The months after this day's can still move. */
function asOfDay({ ctx, months }: Scene): string {
  // The day of the served or computed revision comes first, so the words match the figures beside
  // them; today stands in when the revision gives no day.
  return months.answer?.revision?.as_of || ctx.st.today;
}

function movedMonths(scene: Scene): Content {
  const { ctx, months, changes, cause, version, was } = scene;
  const { answer: view, error } = months;
  // An error is shown just when there is no view to draw. Until one of the two arrives, the card
  // says that it is working.
  if (!view) return note(error ? toned('bad', error) : 'Working out the months…');
  const rows = movedRows(view);
  if (rows.length === 0) return note(stillWords(view, changes.length > 0));
  const ccy = ctx.ccy();
  const table = movesTable(rows, ctx.report.plan.start_month, ccy);
  // The yearly figure is the sum of the twelve months after the move, so it comes from the same
  // row as the table and needs no second source.
  const years = rows.map(({ head, name, after_minor }) => `${head ?? name} ${mx(sum(after_minor), ccy)}`);
  // No revision gives undefined and a revision without kinds gives an empty list of words. The
  // sentence below falls back to general wording for both.
  const counts = view.revision?.kinds.map((kind) => `${kindInSentence(kind)} nights`).join(' or ');
  const month = monthName(asOfDay(scene));
  // The comparison is made on the written figures of the table, so rows that read the same before
  // and after offer no button. The right to edit is checked first.
  const canShape = mayEdit(ctx) && table.rows.some(({ before, after }) => before !== after);
  return [
    plainTable(
      ['Line', 'Year', `${table.label} in v${was}`, `${table.label} in v${version}`],
      table.rows.map(({ name, head, year, before, after }) => [
        [name, ' ', el('small', {}, head)],
        year,
        before,
        after,
      ]),
    ),
    view.isServed && note(`Every line keeps its year: ${years.join(' and ')} unchanged.`),
    note(
      `Only the lines that count ${counts || 'the changed kind of period'} take the new ${isWeek(cause) ? 'week' : 'period'}, and only in the months after ${month}. `,
      'Past months, the plan to date, what is left and every projection stay as they are; every other line keeps its year and its months.',
    ),
    canShape && row({}, button(WORDS_0250.calendar.shape_short, { onClick: () => shapeMonths(ctx) })),
  ];
}

async function shapeMonths(ctx: YearContext): Promise<void> {
  const answer = await bridge.b0250Shape(ctx.mcId, ctx.fy, false);
  // A refused shaping is thrown, so neither the toast nor the reload below runs and the page keeps
  // what it showed.
  if (!answer.ok) throw new Error(answer.error);
  toast(`The months of ${plural(answer.rows.length, 'line')} follow the calendar · each keeps its year`);
  // The reload comes last, so that the cards are drawn again from the months that the shaping has
  // just changed.
  await ctx.reload();
}

/**
 * An absent reason passes through unquoted, so that joinPresent can leave it out instead of
 * showing a pair of empty quotation marks.
 */
const quoted = (reason: string | null | undefined) => reason && `“${reason}”`;

function versionRow({ ctx, owner, when }: Scene, { version, kind, approved, told, reason }: VersionBody): HTMLElement {
  // The facts depend on whether there is an approval stamp, while the title and the chip go by
  // kind. An approver whose name cannot be found is written as the owner.
  const facts = approved
    ? [personName(ctx, approved.by) ?? owner, when(approved.at), howOf(ctx, version)]
    : [told && when(told.at), quoted(reason)];
  return listRow({
    title: `Version ${version} · ${kind === 'approved' ? 'Approved' : 'Applied, told'}`,
    subtitle: joinPresent(facts),
    end: chip(`${kind === 'approved' ? 'Approved' : 'Told'} v${version}`, 'ok'),
  });
}

export function versionsCard(scene: Scene): HTMLElement {
  const { versions, version, opened, openedBy, when } = scene;
  // The version being revised is not among the frozen ones, so its row is built apart from theirs,
  // and it appears only once there is an opening stamp.
  const revising =
    opened &&
    listRow({
      title: `Version ${version} · Revising`,
      subtitle: joinPresent([openedBy, when(opened.at), quoted(opened.reason)]),
      end: chip(`Revising v${version}`, 'warn'),
    });
  const rows = versions.map((each) => versionRow(scene, each));
  return card({ title: 'Versions' }, list(rows, revising));
}
