/** What a month typed by hand would do to its line, to the lines that follow it and to the total. */

import { banner } from '#pages/kit/banner';
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import { chip } from '#pages/kit/chip';
import { type Content, el, fill } from '#pages/kit/el';
import { keyValues } from '#pages/kit/key-values';
import { row, stack } from '#pages/kit/layout';
import { loadingState } from '#pages/kit/states';
import { table } from '#pages/kit/table';
import { muted, strong } from '#pages/kit/text';
import { toast } from '#pages/kit/toast';
import type { ReportLine } from '#shared/budget/report/records';
import { say0250, word0250 } from '#shared/budget/words/screen-formats';
import { range, sumBy } from '#shared/collections';
import { capitalize, joinPresent, joinWords } from '#shared/text';
import { shaped, signed2, usesFuel } from '../approval/story-tables';
import { captainStep } from '../frame/captain-step';
import type { YearContext } from '../frame/context';
import { keptRead, whenRead } from '../frame/kept-reads';
import { bodyOf } from '../frame/plan-lines';
import { saved } from '../lines/saving';
import { bigMoney } from '../parts/figures';
import { note } from '../parts/text';
import { fiscalMonth } from '../words/days';
import { screenMoney0, screenMoney2 } from '../words/money';
import { ownerName } from '../words/people';
import { driverButton } from './driver-sheet';
import { showLinePanel } from './line-panel';
import { code, lead } from './parts';
import { draftState, type Pin } from './state';
import { compsOf, followersOf, lockWord, monthName, NOT_LOCKED, useWords } from './words';

/**
 * The closing true asks for a dry run, which answers with the figures and leaves the draft as it
 * is. Saving makes the same call with false.
 */
const dryRun = keptRead(({ mcId, fy }, line: string, month: number, minor: number) =>
  bridge.b0250SetMonth(mcId, fy, line, month, minor, true),
);

type Answer = Awaited<ReturnType<typeof dryRun>>;
/**
 * Only the answer that is ok carries an edit, so the type is drawn from that arm and the cards
 * below can count on it.
 */
type Edit = Extract<Answer, { ok: true }>['edit'];

export function whatIfView(ctx: YearContext, pin: Pin): HTMLElement {
  const host = el('div');
  // Draws either the refusal alone or the full view. The host is refilled as a whole, so nothing
  // of the loading state or of an earlier answer stays behind.
  const draw = (answer: Answer) => {
    if (!answer.ok) {
      const title = joinPresent(['Refused', answer.code?.toString()]);
      return fill(host, banner({ tone: 'bad', title, text: answer.error }));
    }
    const { edit } = answer;
    const followers = edit.follows.map((follower) => followerCard(ctx, follower));
    const effects = stack({ gap: 4 }, followers, changeCard(ctx, pin, edit), refusalsCard(ctx, pin));
    fill(host, el('div', { class: 'b2-columns' }, lineCard(ctx, pin, edit), effects));
  };
  whenRead(ctx, host, dryRun(ctx, pin.line.qzid, pin.month, pin.minor), draw, loadingState('Working the what-if out…'));
  return host;
}

export function whatIfActions(ctx: YearContext, { line, month, minor, opened }: Pin): Content {
  const state = draftState(ctx);
  const sentence = `${monthName(ctx.report, month, true)} pinned at ${screenMoney2(minor, ctx.ccy())} — saved to the draft`;
  // Nothing was saved, so forgetting the what-if is enough. It has to go before the paint, or the
  // view would be drawn with it again.
  function undo(): void {
    state.whatIf = null;
    ctx.paint();
    showLinePanel(ctx);
  }
  async function save(): Promise<void> {
    // Sends opened, the line as it was when the month was typed, which the dry run leaves out.
    if (!(await saved(bridge.b0250SetMonth(ctx.mcId, ctx.fy, line.qzid, month, minor, false, opened)))) {
      // After a save that didn't go through, the typed month is kept for another try, now resting
      // on the line's body as ctx gives it. The check is there because Undo may have cleared the
      // what-if while the save was under way.
      if (state.whatIf) state.whatIf = { ...state.whatIf, opened: bodyOf(ctx, line.qzid) };
      return ctx.reload();
    }
    // Cleared before the reload, so that the fresh page doesn't show the month as unsaved. The
    // reload is awaited so that the line panel opens on the new figures.
    state.whatIf = null;
    toast(sentence);
    await ctx.reload();
    showLinePanel(ctx);
  }
  return [
    chip('What-if · not saved', 'warn'),
    button('Undo', { onClick: undo }),
    captainStep(ctx, button('Save to the draft', { kind: 'primary', onClick: save })),
  ];
}

function fromTo(before: number, after: number, ccy: string): HTMLElement {
  return el('strong', { class: 'b2-from-to' }, `${screenMoney2(before, ccy)} → ${screenMoney2(after, ccy)}`);
}

function lineCard(ctx: YearContext, pin: Pin, edit: Edit): HTMLElement {
  const { line, month } = pin;
  const ccy = ctx.ccy();
  const long = (index: number) => monthName(ctx.report, index, true);
  const lock = lockWord(ctx, line);
  // The source in the plan's body goes first, and the report's own is used only where the body has
  // none.
  const whose = (bodyOf(ctx, line.qzid)?.source ?? line.source) === 'job_plan' ? 'the job plan’s' : 'the line’s';
  // Names the other eleven months, beginning after the pinned one and going round the year. For
  // index 4 these are 5 to 15, so monthName has to cope with an index past 11.
  const rest = `${long(month + 1)} to ${long(month + 11)}`;
  return card(
    { title: joinPresent([line.head, line.name, `${long(month)} pinned`]) },
    stack(
      {},
      lead(bigMoney(edit.annual_minor, ccy), chip(lock === NOT_LOCKED ? word0250('locked.not_locked') : lock)),
      note(`was ${screenMoney0(edit.before_minor, ccy)} · ${line.how}`),
      monthsTable(ctx, pin, edit),
      note(`${long(month)} is typed by hand and pinned. ${rest} keep ${whose} months around the pinned month.`),
    ),
  );
}

function monthsTable(ctx: YearContext, { line, month }: Pin, edit: Edit): HTMLElement {
  const ccy = ctx.ccy();
  // The order of the tests matters: the month now being typed may also be among the pinned ones,
  // and it should tell what it was before. Months pinned earlier come next, and only the remaining
  // ones are put down to the line's shape or curve.
  const origin = (index: number) => {
    // The amount before comes from the report, which the dry run hasn't touched. The Amount column
    // reads the edit, so the row holds both the old figure and the new.
    if (index === month) return say0250('edit.typed', { before_minor: line.monthly_minor[index] ?? 0 }, ccy);
    if (edit.pinned_months?.includes(index)) return 'pinned';
    return shaped(ctx, line) ? 'calendar shape' : 'month curve';
  };
  return table({
    label: 'Months with the pin',
    dense: true,
    rows: range(12),
    isSelected: (index) => index === month,
    columns: [
      { title: 'Month', cell: (index) => joinPresent([monthName(ctx.report, index), index === month && 'pinned']) },
      { title: 'From', cell: (index) => code(origin(index)), wrap: true },
      { title: 'Amount', cell: (index) => screenMoney2(edit.monthly_minor[index] ?? 0, ccy), numeric: true },
    ],
  });
}

function followerCard(ctx: YearContext, follower: Edit['follows'][number]): HTMLElement {
  // The edit gives the follower's name and amounts, the report its head and wording. If the report
  // has no such line, the card still shows the name and the change.
  const line = ctx.report.lines.find(({ qzid }) => qzid === follower.line);
  const change = fromTo(follower.before_minor, follower.annual_minor, ctx.ccy());
  return card(
    { title: `It follows · ${joinPresent([line?.head, follower.name], ' ')}` },
    keyValues([[joinPresent([line?.head, line?.how]), change]], { spread: true }),
  );
}

function changeCard(ctx: YearContext, { line }: Pin, edit: Edit): HTMLElement {
  const ccy = ctx.ccy();
  // The report's total is still the one without the pin, so the difference is added to it once.
  const total = ctx.report.totals.budget_minor;
  // Sums the change of the pinned line and of its followers. If the line goes from 120,000 to
  // 126,000 and one follower from 12,000 to 12,600, the difference is 6,600, and a total of
  // 900,000 is shown going to 906,600.
  const delta = sumBy([edit, ...edit.follows], (each) => each.annual_minor - each.before_minor);
  const names = joinWords([line, ...edit.follows].map(({ name }) => name));
  const together = `${edit.follows.length > 0 ? 'Together ' : ''}${names}, on the draft only. ${capitalize(ownerName(ctx))} sees it when the plan is proposed again.`;
  return card(
    {},
    stack(
      {},
      keyValues([[together, strong(signed2(delta, ccy))]], { spread: true }),
      keyValues([['Draft total', fromTo(total, total + delta, ccy), 'With the pin · what-if, not applied']], {
        spread: true,
      }),
    ),
  );
}

interface Refusal {
  mark: string;
  reason: string;
  code?: string;
  explanation: string;
}

/**
 * Takes no edit: the entries come from the report and the pin, not from the amounts that the dry
 * run worked out.
 */
function refusalsCard(ctx: YearContext, { line, month, minor }: Pin): HTMLElement {
  const ccy = ctx.ccy();
  const name = monthName(ctx.report, month, true);
  // Takes the first line that both uses fuel and is worked out from drivers. Without one, the last
  // entry and its button are left out.
  const fuel = ctx.report.lines.find((each) => usesFuel(each) && each.method === 'driver');
  const pinned = refusalEntry(line, {
    mark: `${name} ${screenMoney0(minor, ccy)} pinned`,
    reason: word0250('refusals.2880_year'),
    code: '2880',
    explanation: say0250(
      'refusals.2880_year_detail',
      { month: fiscalMonth(ctx.report.plan.start_month, month), pinned_minor: minor },
      ccy,
    ),
  });
  // One entry for each line that follows the pinned one, with that line's own wording as the
  // explanation. With no followers the list is empty and adds nothing to the card.
  const following = followersOf(ctx, line).map((follower) =>
    refusalEntry(follower, {
      mark: 'Follows a line',
      reason: say0250('refusals.2889_pct', { names: line.name }),
      code: '2889',
      explanation: `${follower.how}. Set it by hand to type its year.`,
    }),
  );
  // This line's year comes from the use, so its entry spells out the figures behind it and is
  // followed by the button for its drivers.
  const driven = fuel && [
    refusalEntry(fuel, {
      mark: 'Follows the use',
      reason: word0250('refusals.2889_driver_detail'),
      explanation: `${useWords(compsOf(ctx, fuel), ccy, { long: true })}.`,
    }),
    row({}, driverButton(ctx, fuel)),
  ];
  return card({ title: 'Lines that refuse a typed year' }, stack({}, pinned, following, driven));
}

/**
 * The code is optional, as the entry for the fuel line has none; null is then passed in its place.
 */
function refusalEntry({ head, name }: ReportLine, refusal: Refusal): HTMLElement {
  return stack(
    { gap: 1, class: 'b2-refusal' },
    row({ wrap: true }, strong(joinPresent([head, name, 'the year'])), chip(refusal.mark)),
    row({ align: 'baseline' }, muted('Year'), el('span', {}, refusal.reason, ' ', code(refusal.code ?? null))),
    note(refusal.explanation),
  );
}
