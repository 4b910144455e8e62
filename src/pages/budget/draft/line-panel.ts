/** One line of the draft: what it is now, what it could be, and the ways to change it. */
import { bridge } from '#pages/kit/bridge';
import { button, linkButton } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import { chip } from '#pages/kit/chip';
import { type Content, el, fill } from '#pages/kit/el';
import { amountInput, field, markInvalid, select } from '#pages/kit/field';
import { keyValues } from '#pages/kit/key-values';
import { row, stack } from '#pages/kit/layout';
import { errorLine } from '#pages/kit/sheets/card';
import { eyebrow, muted } from '#pages/kit/text';
import { toast } from '#pages/kit/toast';
import type { ReportLine } from '#shared/budget/report/records';
import { say0250 } from '#shared/budget/words/screen-formats';
import { range } from '#shared/collections';
import { capitalize, joinPresent, joinWords, pluralWord } from '#shared/text';
import { refusalOfAmount } from '#shared/typed-amount';
import { shaped } from '../approval/story-tables';
import { ofKind, periodsOf } from '../calendar/periods';
import { captainStep, mayDraft } from '../frame/captain-step';
import type { BudgetContext, YearContext } from '../frame/context';
import { keptRead, whenRead } from '../frame/kept-reads';
import { bodyOf } from '../frame/plan-lines';
import { moneyEditor } from '../lines/drawer/money-editor';
import { editable } from '../lines/edit-rules';
import { editorPlace, saved } from '../lines/saving';
import { bigMoney } from '../parts/figures';
import { labelled, note } from '../parts/text';
import { atWords, fiscalMonth, numWord } from '../words/days';
import { screenMoney0, screenMoney2 } from '../words/money';
import { firstName } from '../words/people';
import { driverButton } from './driver-sheet';
import { commentsLink, lead, marketFacts } from './parts';
import { draftState } from './state';
import { typedMoney } from './typed';
import {
  baseName,
  busyMonths,
  compsOf,
  lockWord,
  monthName,
  NOT_LOCKED,
  planTime,
  suggestionOf,
  useWords,
} from './words';

/** The quotation is a courtesy: the link beside it opens the thread, and tells of a failure. */
const commentsOf = keptRead(async ({ mcId, fy }, qzid: string) => {
  // A failed call and an answer that is not ok both end as an empty list, so the panel merely
  // shows no quotation and reports no error here.
  const answer = await bridge.budget2Comments(mcId, fy, qzid).catch(() => null);
  return answer?.ok ? answer.comments : [];
});

/**
 * Taken from what the read returns, so it follows the bridge's answer. Within this module the name
 * hides the DOM's own Comment type.
 */
type Comment = Awaited<ReturnType<typeof commentsOf>>[number];

export function linePanel(ctx: YearContext, line: ReportLine): HTMLElement {
  const ccy = ctx.ccy();
  // The figures stand beside the months; the ways to change the line and its comment thread follow
  // below.
  const figures = stack(
    {},
    lead(bigMoney(line.budget_minor, ccy), chip(lockWord(ctx, line))),
    suggestionNote(ctx, line),
    keyValues([...marketFacts(ctx, line), [`Draft ${ctx.fy}`, screenMoney2(line.budget_minor, ccy)]], { spread: true }),
  );
  const panel = card(
    { title: joinPresent([line.head, line.name, String(ctx.fy)]), class: 'b2-line-panel' },
    stack(
      { gap: 4 },
      el('div', { class: 'b2-line-panel-body' }, figures, months(ctx, line)),
      actions(ctx, line),
      thread(ctx, line),
    ),
  );
  return labelled(joinPresent([line.head, line.name], ' '), panel);
}

/** The panel lies under the whole table, so most often out of sight. */
export function showLinePanel({ page }: BudgetContext): void {
  // With 'nearest' the page does not move if the panel is already in view. When no line is open
  // there is no panel, and the call does nothing.
  page.querySelector('.b2-line-panel')?.scrollIntoView({ block: 'nearest' });
}

function suggestionNote(ctx: YearContext, line: ReportLine): Content {
  // A driver line explains its suggestion through its use. Other lines, and a driver line without
  // components, show the suggested amount, or nothing where there is none.
  const components = line.method === 'driver' ? compsOf(ctx, line) : [];
  if (components.length > 0) return note(`Suggested from the use: ${useWords(components, ctx.ccy())}`);
  const { suggested_minor } = suggestionOf(ctx, line);
  return suggested_minor !== undefined && note(`Suggested ${screenMoney0(suggested_minor, ctx.ccy())}`);
}

function months(ctx: YearContext, line: ReportLine): HTMLElement {
  // The line's own record of a shaping decides the heading; without one the months are described
  // by the year's curve.
  const shapedAt = bodyOf(ctx, line.qzid)?.shape?.at;
  const cells = line.monthly_minor.map((minor, index) =>
    el('div', {}, muted(monthName(ctx.report, index)), screenMoney2(minor, ctx.ccy())),
  );
  return stack(
    { gap: 2 },
    eyebrow(
      shapedAt ? `Months · the calendar shape from ${planTime(ctx, shapedAt)}` : 'Months · by the year’s month curve',
    ),
    el('div', { class: 'b2-draft-months' }, cells),
    shaped(ctx, line) && tripsNote(ctx, line),
  );
}

function tripsNote(ctx: YearContext, line: ReportLine): Content {
  const busy = busyMonths(ctx.report, line.monthly_minor);
  // Periods that are not available count as no trips, so the note waits for them instead of naming
  // a wrong number.
  const trips = ofKind(periodsOf(ctx, ctx.fy) ?? [], 'owner_trip').length;
  // The sentence ties busy months to trips, so it needs at least one of each.
  if (busy.length === 0 || trips === 0) return null;
  const copied = `${numWord(trips)} owner ${pluralWord(trips, 'trip')} copied to ${ctx.fy}`;
  return note(`${joinWords(busy)} follow the ${copied}; the year stays ${screenMoney2(line.budget_minor, ctx.ccy())}.`);
}

function actions(ctx: YearContext, line: ReportLine): Content {
  // The method decides what can be changed. A driver line is altered through its use or rate, and
  // a percentage line only through the lines it follows, so neither gets the pin, lock or amount
  // controls below.
  if (line.method === 'driver') return row({}, driverButton(ctx, line));
  if (line.method === 'pct_of_lines') return note(`It follows ${baseName(ctx, line)}: ${line.how}.`);
  const { form, open } = pinPlace(ctx, line);
  const pin = button('Pin a month…', { onClick: open });
  const controls = [pin, ...unpinLinks(ctx, line), suggestionButton(ctx, line), lockLink(ctx, line)];
  // The suggestion button may be null, and the && passes that through instead of handing it to
  // captainStep.
  const steps = controls.map((control) => control && captainStep(ctx, control));
  const body = bodyOf(ctx, line.qzid);
  // The amount can be typed only if the plan is editable, the reader may draft and the line has a
  // body for the editor to start from.
  return [
    editable(ctx) && mayDraft(ctx) && body && moneyEditor(ctx, line, body),
    row({ wrap: true, gap: 3, class: 'b2-draft-actions' }, steps),
    form,
  ];
}

/** A pinned month keeps its figure whatever the year is set to. */
function unpinLinks(ctx: YearContext, line: ReportLine): HTMLButtonElement[] {
  // A line without a body or without pins gives an empty list, hence no links.
  const pins = bodyOf(ctx, line.qzid)?.pinned_months ?? [];
  return pins.map((month) => {
    const name = monthName(ctx.report, month, true);
    // The bridge is given the whole list of pins that should remain, not the one to remove. With
    // pins 2, 5 and 7, the link for 5 sends 2 and 7.
    const others = pins.filter((pin) => pin !== month);
    const unpin = say0250('edit.unpin', { month: fiscalMonth(ctx.report.plan.start_month, month) });
    return linkButton(capitalize(unpin), async () => {
      if (!(await saved(bridge.b0250SetPins(ctx.mcId, ctx.fy, line.qzid, others)))) return;
      toast(`${name} is no longer pinned`);
      await ctx.reload();
    });
  });
}

function suggestionButton(ctx: YearContext, line: ReportLine): HTMLButtonElement | null {
  const { suggested_minor } = suggestionOf(ctx, line);
  // No button when there is no suggestion or the draft already equals it, since pressing it would
  // change nothing.
  if (suggested_minor === undefined || suggested_minor === line.budget_minor) return null;
  const amount = screenMoney0(suggested_minor, ctx.ccy());
  // Read when the button is drawn and sent with the new year's figure, so the request carries the
  // line as the captain saw it.
  const opened = bodyOf(ctx, line.qzid);
  return button(`Use suggestion · ${amount}`, {
    async onClick() {
      const set = bridge.b0250SetYear(ctx.mcId, ctx.fy, line.qzid, suggested_minor, false, opened);
      // Unlike the pin and lock links, a failure here reloads too: the button is then drawn again
      // with a fresh body, where a second press would otherwise send the old one.
      if (!(await saved(set))) return ctx.reload();
      toast(`${line.name}: ${amount}, its suggestion`);
      await ctx.reload();
    },
  });
}

function lockLink(ctx: YearContext, line: ReportLine): HTMLButtonElement {
  // The lock is read from the displayed word: anything other than NOT_LOCKED counts as locked.
  // That word must therefore change only through the constant, or the link would offer the wrong
  // step.
  const isLocked = lockWord(ctx, line) !== NOT_LOCKED;
  const toggle = async () => {
    // Sends the opposite of the state at drawing. The reload after success is what turns the
    // link's own label round.
    if (!(await saved(bridge.b0250SetLock(ctx.mcId, ctx.fy, line.qzid, !isLocked)))) return;
    await ctx.reload();
  };
  const label = isLocked ? 'Unlock for Set the total' : 'Lock against Set the total';
  return linkButton(label, toggle, { attributes: { 'data-act': 'lock' } });
}

function pinPlace(ctx: YearContext, line: ReportLine) {
  // Until editorPlace hands over a start function through show, opening means moving the focus to
  // the form's input. The callback names form before its declaration, which works because it runs
  // only on a later click.
  let edit = () => form.querySelector('input')?.focus();
  const form = editorPlace(ctx, `pin ${line.qzid}`, {
    show(start) {
      edit = start;
      return null;
    },
    form: (close) => pinForm(ctx, line, close),
  });
  form.classList.add('b2-pin');
  function open(): void {
    // The form is opened first, so that the scrolling that follows measures the panel with the
    // form in it.
    edit();
    showLinePanel(ctx);
  }
  return { form, open };
}

function pinForm(ctx: YearContext, line: ReportLine, close: () => void): Content {
  // The value is the month's place in the line's year, 0 to 11, held as text for the select and
  // turned back into a number when the what-if is made.
  const choices = range(12).map((index) => ({ value: String(index), label: monthName(ctx.report, index, true) }));
  const month = select(choices, { value: '0' });
  const amount = amountInput({ placeholder: 'e.g. 60,000', onEnter: tryIt });
  const error = errorLine();

  function tryIt(): void {
    // An empty field counts as 0, so trying without typing pins the month at nothing; it is not
    // refused.
    const minor = typedMoney(amount.value.trim() || '0', ctx.ccy());
    // Unreadable text keeps the form open with the refusal shown, and markInvalid is handed the
    // step that clears it.
    if (minor === null) {
      error.show(refusalOfAmount('A figure of zero or more', amount.value));
      markInvalid(amount, () => error.show(null));
      return;
    }
    close();
    // The what-if lives only in the draft's state; nothing is sent from here. It keeps the line's
    // body as it is now, for the save that may follow.
    draftState(ctx).whatIf = { line: line.qzid, month: Number(month.value), minor, opened: bodyOf(ctx, line.qzid) };
    // The what-if view takes the place of the page's tables, so the scroll goes back to the top,
    // where that view begins.
    ctx.s.root.scrollTop = 0;
    ctx.paint();
  }

  const submit = button('Try it', { kind: 'primary', onClick: tryIt });
  return [
    row({ align: 'end', gap: 3 }, field('Month', month), field('Typed by hand', amount), submit),
    error,
    note('A what-if first: nothing is saved until “Save to the draft”.'),
  ];
}

function thread(ctx: YearContext, line: ReportLine): Content {
  const link = commentsLink(ctx, line);
  // Without a link there is no thread to open, so the comments are not read either.
  if (!link) return null;
  const words = note();
  // The last argument is an empty span in place of a loading message, so the link stands alone
  // until the comments are in.
  whenRead(ctx, words, commentsOf(ctx, line.qzid), (comments) => fill(words, threadWords(ctx, comments)), el('span'));
  return stack({ gap: 1, align: 'start' }, link, words);
}

/** The first question, and the first word on it from the other side. */
function threadWords(ctx: YearContext, [question, ...later]: readonly Comment[]): string | null {
  // The first comment in the list is taken as the question, so the order in which the bridge
  // returns them matters.
  if (!question) return null;
  // A missing or empty name becomes “Someone”, which is why || is used and not ??.
  const said = ({ name, at }: Comment, verb: string) =>
    `${firstName(name ?? '') || 'Someone'} ${verb} ${atWords(at, ctx.report.plan.time_zone)}`;
  // The first later comment from another role counts as the answer. If the captain asks, adds a
  // second remark and the owner then replies, the owner's reply is chosen and the remark is passed
  // over. Only who answered and when is told; its text is left to the thread.
  const answer = later.find(({ role }) => role !== question.role);
  return joinPresent([`${said(question, 'asked')}: “${question.text}”`, answer && `${said(answer, 'answered')}.`], ' ');
}
