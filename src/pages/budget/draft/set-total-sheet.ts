/** Moves the draft to a new total. Every figure is first tried by the core, and only the one on show can be applied. */

import { segSwitch } from '#pages/charts/switches';
import { orRefusal } from '#pages/kit/answers';
import { banner } from '#pages/kit/banner';
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { chip } from '#pages/kit/chip';
import { type Content, el, fill } from '#pages/kit/el';
import { amountInput, field } from '#pages/kit/field';
import { keyValues } from '#pages/kit/key-values';
import { row, stack } from '#pages/kit/layout';
import { debounced, until } from '#pages/kit/lifetime';
import { table } from '#pages/kit/table';
import { eyebrow, muted, strong } from '#pages/kit/text';
import { toast } from '#pages/kit/toast';
import type { TotalScope } from '#shared/budget/plan/records';
import type { ReportLine } from '#shared/budget/report/records';
import { say0250, word0250 } from '#shared/budget/words/screen-formats';
import { sumBy } from '#shared/collections';
import { capitalize, joinPresent, plural, pluralWord } from '#shared/text';
import { lifeOf } from '../approval/story';
import { hasReport, type YearContext } from '../frame/context';
import { openAside } from '../frame/side-panel';
import { saved } from '../lines/saving';
import { lineName } from '../parts/line-table';
import { note } from '../parts/text';
import { numWord } from '../words/days';
import { mx, screenMoney0, screenSigned0 } from '../words/money';
import { ownerName, readerRoles } from '../words/people';
import { bigTotal, lead, sheetButtons } from './parts';
import { typedMoney } from './typed';
import { draftLines, draftSum, exactWords, lockWord, NOT_LOCKED, nowWords, sheetTitle } from './words';

const TYPING_PAUSE_MS = 250;

const SCOPES = [
  ['plan', word0250('edit.whole_plan')],
  ['planned', word0250('edit.planned')],
  ['operational', word0250('edit.operational')],
] as const;

/**
 * Taken from the bridge call's own return type, so it follows that call when the answer changes
 * shape.
 */
type Spread = Extract<Awaited<ReturnType<typeof bridge.b0250SetTotal>>, { ok: true }>['answer'];
/**
 * One row of the table of changes; `was` and `after` are in minor units.
 */
type Change = { qzid: string; name: string; head: string | null; was: number; after: number };

export function setTotalSheet(ctx: YearContext): void {
  openAside(ctx, {
    kind: 'sheet',
    title: sheetTitle(ctx, nowWords(ctx)),
    build: (body, close, signal) => fill(body, totalForm(ctx, close, signal)),
  });
}

/**
 * Typing, a change of scope and a change of the budget all lead to `run()`, which has the core try
 * the figure and draws the answer. `shown` holds the last accepted answer, and `apply()` does
 * nothing without one. `scope`, `newest` and `shown` are shared by the inner functions and live as
 * long as the sheet.
 */
function totalForm(ctx: YearContext, close: () => void, signal: AbortSignal): Content {
  const { mcId, fy } = ctx;
  const ccy = ctx.ccy();
  const { asked } = lifeOf(ctx);
  const wanted = asked?.target_total_minor ?? null;
  let scope: TotalScope = 'plan';
  // Number of the latest question. An answer that carries an older number is dropped.
  let newest = 0;
  let shown: Spread | null = null;

  const present = lead();
  const outcome = stack({ gap: 4, class: 'b2-outcome' });
  // The field takes whole units while the plan counts in minor ones: an asked total of 12000000 is
  // filled in as 120000.
  const target = amountInput({ value: wanted === null ? '' : String(wanted / 100), onInput: runAfterPause });
  const applyButton = button(word0250('edit.apply'), { kind: 'primary', disabled: true, onClick: apply });
  const typedTotal = () => typedMoney(target.value, ccy);
  const runSoon = debounced(signal, TYPING_PAUSE_MS, () => void run());

  /** What is on show no longer answers what is asked. */
  function outdate(): number {
    // The button must go off at once, before any pause or call, or a figure could be applied that
    // the outcome below does not describe.
    applyButton.disabled = true;
    outcome.toggleAttribute('data-stale', true);
    // Raising the number here, and not just in `run()`, means that a keystroke also cancels an
    // answer still on its way, even before the pause has ended.
    newest += 1;
    return newest;
  }

  function runAfterPause(): void {
    outdate();
    runSoon();
  }

  async function run(): Promise<void> {
    // Taken before the first early return, so a run that stops halfway leaves the button off and
    // the old outcome marked as stale.
    const turn = outdate();
    if (!hasReport(ctx)) return;
    // Undefined asks for the lines of both buckets; otherwise the "Now" figure covers the chosen
    // bucket alone.
    const lines = draftLines(ctx.report, scope === 'plan' ? undefined : scope);
    fill(present, muted('Now'), bigTotal(draftSum(lines), ccy), muted('→'));
    const minor = typedTotal();
    // With no readable amount there is nothing to try, but the present total has already been
    // redrawn for the scope.
    if (minor === null) return;
    // The last argument makes this a trial; `apply()` sends the same call with false.
    const tried = await orRefusal(bridge.b0250SetTotal(mcId, fy, minor, scope, true));
    // If this run took number 3 and a key was pressed meanwhile, `newest` is 4 and this answer is
    // left out. The signal covers a sheet that was closed during the wait.
    if (turn !== newest || signal.aborted) return;
    outcome.removeAttribute('data-stale');
    // An accepted answer that moves no open line leaves nothing to apply, so the button stays off.
    applyButton.disabled = !tried.ok || tried.answer.lines.length === 0;
    // A refusal clears the earlier spread, so it cannot be applied after a later figure was turned
    // down.
    shown = tried.ok ? tried.answer : null;
    if (tried.ok) fill(outcome, spreadOf(ctx, lines, tried.answer));
    else
      fill(
        outcome,
        banner({ tone: 'bad', title: joinPresent(['Refused', tried.code?.toString()]), text: tried.error }),
      );
  }

  async function apply(): Promise<void> {
    const minor = typedTotal();
    if (minor === null || !shown) return;
    // Each line's figure from before the tried spread, by line id. It goes with the request, so
    // the core is told which figures the spread on show started from.
    const years = Object.fromEntries(Object.entries(shown.names).map(([id, line]) => [id, line.before_minor]));
    const applied = await saved(bridge.b0250SetTotal(mcId, fy, minor, scope, false, years));
    // When the change is not saved, the figure is tried again, so that the sheet shows a spread
    // worked out from the budget as it is now.
    if (!applied) return run();
    close();
    // Counted from the answer to the real call, not from the trial.
    const changed = plural(changesOf(applied.answer).length, 'line');
    toast(`Total set: ${screenMoney0(minor, ccy)} · ${changed} changed — propose it again with a note`);
    await ctx.reload();
  }

  // A line may be unlocked or changed on the page while the sheet stays open beside it.
  until(signal, bridge.onBudgetChanged(runAfterPause));
  // The first run draws the present total, and tries the owner's asked figure at once when the
  // field was filled with it.
  void run();
  // A chosen scope is complete as soon as it is clicked, so this skips the typing pause.
  const scopes = segSwitch<TotalScope>('Set', SCOPES, scope, (chosen) => {
    scope = chosen;
    void run();
  });
  const owner = ownerName(ctx);
  const ask = `Ask for changes: make it ${wanted === null ? '…' : screenMoney0(wanted, ccy)}`;
  return [
    el('h3', {}, word0250('edit.set_total')),
    row({}, muted('Set'), scopes),
    present,
    field(word0250('edit.new_total'), target, {
      hint: asked && wanted !== null && `${capitalize(owner)} asked: “${asked.comment}”`,
    }),
    outcome,
    note(
      `On ${owner}’s iPhone and in the online bank the same panel says “${ask}” — they ask, ${readerRoles(ctx, 'or')} sets it.`,
    ),
    sheetButtons(close, applyButton),
  ];
}

/** The open lines that move, and then the shares of other lines that move with them. */
function changesOf({ lines, follows, names }: Spread): Change[] {
  // Both lists are brought to one shape, with the open lines first.
  const moved = [...lines, ...follows.map(({ line, annual_minor }) => ({ id: line, annual_minor }))];
  return moved.map(({ id, annual_minor }) => {
    // A line that the answer does not name is shown by its id and counted from zero, so its whole
    // new amount appears as the change.
    const { name = id, head = null, before_minor = 0 } = names[id] ?? {};
    return { qzid: id, name, head, was: before_minor, after: annual_minor };
  });
}

function spreadOf(ctx: YearContext, lines: readonly ReportLine[], spread: Spread): Content {
  const ccy = ctx.ccy();
  const changes = changesOf(spread);
  // `Object.groupBy` leaves out a group that has no lines, hence the empty defaults.
  const { open = [], locked = [] } = Object.groupBy(lines, (line) =>
    lockWord(ctx, line) === NOT_LOCKED ? 'open' : 'locked',
  );
  // A locked line can still move when it follows another one. It is then in the table of changes
  // already, so it is taken out here and from the count of locked lines.
  const staying = locked.filter((line) => !changes.some(({ qzid }) => qzid === line.qzid));
  const openLines = `${numWord(open.length)} open ${pluralWord(open.length, 'line')}`;
  const lockedRow = (line: ReportLine) =>
    [lineName(line.name, line.head), mx(line.budget_minor, ccy), lockWord(ctx, line)] as const;
  // The last block, with the 2884 refusal, is an explanation that comes with each accepted spread.
  // A real refusal is drawn by `run()` as a banner instead.
  return [
    strong(exactWords(spread, ccy)),
    note(
      `The ${openLines} ${pluralWord(open.length, 'moves', 'move by their size')}, in whole hundreds of euros; the locked lines keep their cents.`,
    ),
    changesTable(changes, ccy),
    stack(
      { gap: 2 },
      eyebrow(say0250('locked.count', { n: staying.length })),
      keyValues(staying.map(lockedRow), { spread: true }),
    ),
    stack(
      { gap: 2, align: 'start' },
      eyebrow('When the open lines are not enough'),
      el('p', {}, say0250('refusals.2884_total', spread, ccy)),
      chip('Refused · 2884', 'bad'),
      note(
        `Shown when the new total asks more than the ${openLines} ${pluralWord(open.length, 'holds', 'hold')}. Unlock a line, or set a nearer total.`,
      ),
    ),
  ];
}

function changesTable(changes: readonly Change[], ccy: string): HTMLElement {
  const count = `${changes.length} ${pluralWord(changes.length, 'line changes', 'lines change')}`;
  // The cells and the total share one figure and one way of writing. Lines going from 100000 to
  // 110000 and from 200000 to 190000 total 300000 both before and after, and their changes add up
  // to 0.
  const column = (title: string, figure: (change: Change) => number, written = mx) => ({
    title,
    numeric: true,
    cell: (change: Change) => written(figure(change), ccy),
    total: written(sumBy(changes, figure), ccy),
  });
  const grid = table({
    label: 'Lines that change',
    dense: true,
    rows: changes,
    columns: [
      { title: 'Line', cell: ({ name, head }) => lineName(name, head), wrap: true, total: count },
      column('Now', ({ was }) => was),
      column('After', ({ after }) => after),
      column('Change', ({ was, after }) => after - was, screenSigned0),
    ],
  });
  return stack({ gap: 1, class: 'b2-narrow-table' }, eyebrow(count), grid);
}
