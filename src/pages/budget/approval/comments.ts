/** The talk about one line. It never changes the plan. */
import { word0250 } from '#shared/budget/words/screen-formats';
import './approval.css';
import type { LineComment } from '#core/budget/network/client';
import { begunWords, keepBegun } from '#pages/account/begun';
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { type Content, el, fill } from '#pages/kit/el';
import { field, select } from '#pages/kit/field';
import { keyValues } from '#pages/kit/key-values';
import { stack } from '#pages/kit/layout';
import { errorLine } from '#pages/kit/sheets/card';
import { eyebrow, muted, strong } from '#pages/kit/text';
import { toast } from '#pages/kit/toast';
import { sortLines } from '#shared/budget/plan/bodies';
import type { PlanStatus } from '#shared/budget/plan/records';
import type { ReportLine, ReportPlan } from '#shared/budget/report/records';
import { joinPresent, plural } from '#shared/text';
import { dayIn } from '#shared/written-days';
import { type TimeZone, timeIn } from '#shared/zones';
import { heldRead } from '../calendar/held-read';
import { type BudgetContext, isViewOnly, type YearContext } from '../frame/context';
import { wholeYear } from '../frame/plan-lines';
import type { SidePanel } from '../frame/side-panel';
import { note } from '../parts/text';
import { shownVersion } from '../words/approvals';
import { ownLines } from '../words/lines';
import { screenMoney0, screenSigned0 } from '../words/money';
import { ownerName } from '../words/people';
import { granted, requiredWords, wordsArea } from './asking';

/**
 * Statuses without an entry here, a revision among them, are headed “Draft” by the panel.
 */
const STATE_WORDS: Partial<Record<PlanStatus, string>> = { proposed: 'Proposed', approved: 'Approved' };

const heldCounts = heldRead(({ mcId }, fy) => bridge.budget2CommentCounts(mcId, fy));

/** By line. Empty until they are read; the page is then painted again. */
export function commentCounts(ctx: BudgetContext): Readonly<Partial<Record<string, number>>> {
  return heldCounts(ctx, ctx.fy).answer ?? {};
}

/**
 * An error takes precedence over comments, and a thread that is null reads the same as an empty
 * one.
 */
export function threadRows(
  comments: readonly LineComment[] | null,
  error: string | null,
  timeZone: TimeZone,
): HTMLElement[] {
  if (error) return [note(error)];
  if (!comments?.length) return [note('No comment on this line yet.')];
  return comments.map(({ name, role, at, text }) => {
    const about = joinPresent([role, `${dayIn(at, timeZone)} ${timeIn(at, timeZone)}`]);
    // `||` and not `??`, so that an empty name also becomes “Someone”.
    return el('div', { class: 'b2-comment' }, el('div', {}, strong(name || 'Someone'), muted(` · ${about}`)), text);
  });
}

/**
 * A count of zero passes false instead of words, so a line without comments gets no “0 comments”
 * in the list.
 */
function choiceWords({ head, name }: ReportLine, count: number): string {
  return joinPresent([head, name, count > 0 && plural(count, 'comment')]);
}

/**
 * The budget row is there for each line. The change, the outturn and the band are separate rows
 * that give way to a falsy entry when their figure is missing. The amounts are in minor units of
 * the plan's currency.
 */
function lineFacts({ report, facts }: Pick<YearContext, 'report' | 'facts'>, line: ReportLine): HTMLElement {
  const { currency, fiscal_year } = report.plan;
  const money = (minor: number) => screenMoney0(minor, currency);
  const change = report.changes?.lines.find((row) => row.line === line.qzid);
  const { outturn, band } = facts?.suggest[line.qzid] ?? {};
  return keyValues(
    [
      [`${joinPresent([line.name, line.head], ' ')} · ${fiscal_year}`, money(line.budget_minor)],
      change && ['What changed', `${change.reason.text} · ${screenSigned0(change.delta_minor, currency)}`],
      outturn && [`${outturn.fiscal_year} outturn`, money(outturn.minor)],
      band && [word0250('suggest.band_label'), `${money(band.low_minor)} – ${money(band.high_minor)}`],
    ],
    { spread: true },
  );
}

function closingWords(ctx: BudgetContext, { status, fiscal_year }: ReportPlan): string {
  const stays = `: Budget ${fiscal_year} stays proposed, waiting for ${ownerName(ctx)}. Only “Ask for changes” sends it back to a draft`;
  return `A comment never changes the plan${status === 'proposed' ? stays : ''}. Everyone who reads the budget gets a push.`;
}

/**
 * Draws the panel first and reads the thread afterwards. The list of lines, the thread and the
 * composer are tied together by `choice`: its value decides which line is read, which draft stands
 * in the box and where a new comment goes.
 */
export function commentFlow(ctx: YearContext, panel: SidePanel, openOn: string | null): void {
  const { mcId, fy } = ctx;
  const placeOf = (line: string) => `comment ${mcId} ${fy} ${line}`;
  /** Where the line is kept about which a comment was begun last. The panel opens on it again. */
  const lastLine = placeOf('');
  const report = wholeYear(ctx);
  const { plan } = report;
  // `sortLines` works on rows with a `body`, so the lines are wrapped for it and unwrapped after.
  // They stay the same objects, which the identity checks in `showThread` rely on.
  const rows = ownLines(report.lines).map((line) => ({ qzid: line.qzid, body: line }));
  const lines = sortLines(rows).map(({ body }) => body);
  const wanted = openOn ?? begunWords(lastLine);
  // A wanted line that is no longer in the plan falls through to the first line with comments,
  // then to the first line at all. Without lines this is undefined, and the composer is left out.
  const first = lines.find(({ qzid }) => qzid === wanted) ?? lines.find(({ comments }) => comments > 0) ?? lines[0];
  const choices = lines.map((line) => ({ value: line.qzid, label: choiceWords(line, line.comments) }));
  const choice = select(choices, { value: first?.qzid });
  // Looked up afresh at each call, since the choice may have changed while an answer was awaited.
  const chosen = () => lines.find(({ qzid }) => qzid === choice.value);
  const facts = el('div');
  const title = el('h3');
  const thread = el('div', { class: 'k-stack', 'aria-live': 'polite' });
  /** Counts what was drawn or asked for, so that an overtaken answer is dropped. */
  let turn = 0;

  function showThread(line: ReportLine, comments: readonly LineComment[]): void {
    // The options were built from `lines` in the same order, so the index of a line is also that
    // of its option.
    const option = choice.options.item(lines.indexOf(line));
    if (option) option.text = choiceWords(line, comments.length);
    // The count in the list is right for its line whichever one is open, but the thread belongs to
    // the chosen line alone.
    if (line !== chosen()) return;
    // Drawing takes a turn too: a read that was started before a comment was added would otherwise
    // put the older thread back when it answers late.
    turn += 1;
    fill(title, `Thread · ${plural(comments.length, 'comment')}`);
    fill(thread, threadRows(comments, null, plan.time_zone));
  }

  // Each read remembers its own turn. If line A is asked as turn 1 and line B is chosen before the
  // answer, B is turn 2, and A's thread or refusal finds 1 against 2 and is dropped.
  async function read(): Promise<void> {
    const line = chosen();
    if (!line) return;
    turn += 1;
    const asked = turn;
    fill(facts, lineFacts({ report, facts: ctx.facts }, line));
    fill(title, 'Thread');
    // `granted` calls this with null before it waits, which is what puts up the reading sentence;
    // a refusal later replaces it.
    const show = (sentence: string | null) => asked === turn && fill(thread, note(sentence ?? 'Reading the thread…'));
    const answer = await granted({ show }, bridge.budget2Comments(mcId, fy, line.qzid));
    if (answer && asked === turn) showThread(line, answer.comments);
  }

  function composer(): Content {
    const words = wordsArea('Your question or answer on this line', 3);
    const error = errorLine();
    // The line the text in the box belongs to. It must be held apart from `choice.value`, which
    // already names the new line when the change event arrives.
    let about = choice.value;
    words.value = begunWords(placeOf(about));
    words.dataset.letGo = '';
    function keep(): void {
      keepBegun(placeOf(about), words.value);
      // An empty box also empties the note of the last line, so the panel does not open on a line
      // with nothing begun.
      keepBegun(lastLine, words.value && about);
    }
    words.addEventListener('input', keep);
    choice.addEventListener('change', () => {
      const begun = begunWords(placeOf(choice.value));
      // What stands there goes along to the line that is chosen, unless another comment was begun on that.
      if (words.value && !begun) keepBegun(placeOf(about), '');
      // From here on `keep` writes under the new line. Moved above the check before it, this would
      // empty the draft of the wrong line.
      about = choice.value;
      words.value = begun || words.value;
      keep();
    });
    async function add(): Promise<void> {
      const line = chosen();
      const text = requiredWords(words, error, 'Write the comment first');
      if (!line || !text) return;
      // Another line's comment that is begun while this one is on its way would be cleared with it.
      choice.disabled = words.readOnly = true;
      const answer = await granted(error, bridge.budget2Comment(mcId, fy, line.qzid, text));
      // Released before the answer is looked at, so that after a refusal the text is still there
      // and can be sent again.
      choice.disabled = words.readOnly = false;
      if (!answer) return;
      words.value = '';
      // Setting `value` from code fires no input event, so the stored draft has to be emptied by
      // hand, or the sent comment would come back as begun.
      keep();
      // The answer carries the whole thread, so no second read is needed.
      showThread(line, answer.comments);
      toast(`Added to the thread on ${line.name}${plan.status === 'proposed' ? ' — the budget stays proposed' : ''}`);
    }
    return [field('Add to the thread', words), error, button('Add to the thread', { kind: 'primary', onClick: add })];
  }

  choice.addEventListener('change', read);
  const form = el(
    'div',
    { class: 'b2-form' },
    eyebrow(`Budget ${fy} · ${STATE_WORDS[plan.status] ?? 'Draft'} v${shownVersion(plan)}`),
    field('Line', choice),
    facts,
    stack({ gap: 2 }, title, thread),
    first && !ctx.st.godmode && !isViewOnly(ctx) && composer(),
    note(closingWords(ctx, plan)),
  );
  fill(panel.aside, panel.head('Comments on a line'), form);
  // Not awaited: the panel is already usable while the thread is on its way.
  void read();
}
