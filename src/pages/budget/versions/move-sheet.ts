/** The side sheet in which money is moved between two lines, or a move that waits is followed or decided. */
import './move-sheet.css';
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { chip } from '#pages/kit/chip';
import { type Content, el, fill } from '#pages/kit/el';
import { amountInput, field, markInvalid, select, textInput } from '#pages/kit/field';
import { ipcErrorText } from '#pages/kit/format';
import { keyValues } from '#pages/kit/key-values';
import { row, stack } from '#pages/kit/layout';
import { errorLine } from '#pages/kit/sheets/card';
import { loadInto } from '#pages/kit/states';
import { eyebrow, muted, strong } from '#pages/kit/text';
import { WORDS_0250 } from '#shared/budget/words/screen-table';
import { joinPresent } from '#shared/text';
import { refusalOfAmount, typedHundredths } from '#shared/typed-amount';
import { monthName } from '#shared/written-days';
import { type BudgetContext, hasReport, type YearContext } from '../frame/context';
import type { FlowSpec, SidePanel } from '../frame/side-panel';
import { badWhen } from '../parts/figures';
import { note, plainTable } from '../parts/text';
import { ownLines } from '../words/lines';
import { mx, screenMoney0 } from '../words/money';
import {
  CAPTAIN_TELLS,
  leftOn,
  type MoveLine,
  type MovePreset,
  type MoveScene,
  movableWords,
  presetLines,
  type Routing,
  routingOf,
  sceneOf,
  standingOf,
  stateLine,
  WITHIN_LIMIT,
} from './move-model';
import { type Move, pendingMoveFor } from './waiting-move';

const TITLE = 'Move money between lines';
const LONGEST_REASON = 2000;

/** What the parts of one open sheet share. */
interface Sheet {
  ctx: YearContext;
  panel: SidePanel;
  /**
   * One object is shared by painting, sending and deciding, and is changed in place as rules and
   * names arrive. Replacing it would leave the handlers with the old one.
   */
  scene: MoveScene;
  error: ReturnType<typeof errorLine>;
  /** Draws the sheet for a new move, while this one waits. */
  startAnother(): void;
}

/**
 * Split by element type: the lines are picked from lists, while amount and reason are typed.
 */
type Fields = Record<'from' | 'to', HTMLSelectElement> & Record<'amount' | 'reason', HTMLInputElement>;

/** Opened with neither a move nor a line, the sheet shows the move that waits for the viewer. */
export function moveFlow(ctx: BudgetContext, panel: SidePanel, { move, from, to }: FlowSpec<'move'>): void {
  const named = ctx.detail?.moves.find(({ qzid }) => qzid === move);
  // A move named by the caller wins. The pending one is looked up only when no line was given, so
  // opening the sheet from a line starts a new move.
  const shown = named ?? (from || to ? null : pendingMoveFor(ctx));
  // The sheet needs a report for its lines and totals; without one the panel is closed before
  // anything is drawn.
  if (!hasReport(ctx)) {
    panel.close();
    return;
  }
  // Swaps in the given report while keeping the rest of the context, so both branches below draw
  // the same way.
  const draw = (report: YearContext['report']) => moveSheet0250({ ...ctx, report }, panel, { from, to, move: shown });
  const host = el('div');
  if (ctx.report.plan.season === 'all') {
    fill(host, draw(ctx.report));
  } else {
    // A season's view holds only its share of each line, and money moves between their years.
    loadInto(host, {
      signal: panel.signal,
      // Keeps the viewer's basis and changes only the season. The panel's signal is handed to the
      // loader along with this read.
      read: () => bridge.budget2Report(ctx.mcId, ctx.fy, { basis: ctx.basis, season: 'all' }),
      draw: (report) => report && draw(report),
    });
  }
  // The head and host are put in place at once, so the panel has its title while the full-year
  // report may still be loading.
  fill(panel.aside, panel.head(TITLE), host);
}

function moveSheet0250(ctx: YearContext, panel: SidePanel, preset: MovePreset): HTMLElement {
  const move = preset.move ?? null;
  const scene = sceneOf(ctx, move);
  // Puts a fresh sheet with an empty preset where this one stands. `form` is declared further
  // down, which works because this runs on a click, after the form exists.
  const startAnother = () => form.replaceWith(moveSheet0250(ctx, panel, {}));
  const sheet: Sheet = { ctx, panel, scene, error: errorLine(), startAnother };
  const lines = ownLines(ctx.report.lines);
  const fields = fieldsOf(lines, preset);
  // Looks the line up by the current choice each time it is called, so paint follows the viewer's
  // selection.
  const lineIn = (choice: HTMLSelectElement) => lines.find(({ qzid }) => qzid === choice.value);
  // These holders are made once and refilled by paint. The inputs stay outside them, so typing
  // does not rebuild a field and lose its focus or text.
  const [fromLeft, toLeft] = [el('span'), el('span')];
  const [plan, standing, outlook] = [note(), stack({ gap: 1, align: 'start' }), stack({ gap: 3 })];
  // Built once and put back on each paint: it depends on the year's total and on whether the
  // viewer decides, not on the amount or the chosen lines.
  const neverChanges = effectNote(ctx, scene);

  function paint(): void {
    const [from, to] = [lineIn(fields.from), lineIn(fields.to)];
    // An asked move has a fixed amount; for a new one the field is read again on each paint.
    const amount = move?.amount_minor ?? typedAmount(fields, scene);
    fill(plan, stateLine(ctx, scene));
    if (move) fill(standing, standingParts(scene, move, from));
    // Only a captain filling in or following their own move is warned about the refusal; someone
    // deciding is not.
    const warnsCaptain = scene.role === 'captain' && !scene.isDeciding;
    const refusal = warnsCaptain && `more is refused: “${WORDS_0250.refusals['2884_move']}”`;
    fill(fromLeft, joinPresent([leftWords(from, scene), from && movableWords(from, scene), refusal]));
    fill(toLeft, leftWords(to, scene));
    // The table needs two different lines and an amount other than zero. Moving within one line
    // would show it twice with contradictory results.
    const after = from && to && from !== to && amount ? linesAfter(from, to, amount, scene) : null;
    fill(outlook, routingBoxes(routingOf(scene, from, amount)), after, neverChanges);
  }

  /** Without them the usual rules foretell what becomes of the move. */
  async function readRules(): Promise<void> {
    const read = await bridge.rules(ctx.mcId).catch(() => null);
    // A failed read, whether thrown or answered as not ok, changes nothing, so the forecast
    // already painted stays.
    if (!read?.ok) return;
    scene.rules = read.answer.rules;
    paint();
  }

  /** Until then people go by their roles. */
  async function readNames(): Promise<void> {
    // Names already in the context are reused, which spares a request when the sheet is opened
    // again or redrawn for another move.
    if (Object.keys(ctx.people).length > 0) return;
    // On failure the list stays empty and the sheet keeps speaking of roles. The next sheet will
    // try again.
    ctx.people = await bridge.b0250People(ctx.mcId).catch(() => ({}));
    // Updates the shared scene in place, so the buttons made earlier see the new names too.
    // sceneOf returns no `rules` key, so rules already read survive, and the two reads may finish
    // in either order.
    Object.assign(scene, sceneOf(ctx, move));
    paint();
  }

  // For an asked move, amount and reason are shown as plain values and the buttons depend on
  // whether the viewer decides. A new move gets input fields and the asking buttons.
  const form = el(
    'div',
    { class: 'b2-form b2-move' },
    plan,
    move && standing,
    field('From', fields.from, { hint: fromLeft }),
    field('To', fields.to, { hint: toLeft }),
    move
      ? keyValues([
          ['Amount', mx(move.amount_minor, scene.ccy)],
          ['Reason', move.reason || '—'],
        ])
      : [field(`Amount · ${scene.ccy}`, fields.amount), field('Reason', fields.reason)],
    outlook,
    move && scene.isDeciding ? decision(sheet, move) : asking(sheet, fields),
  );
  // Input events bubble, so one listener on the form covers the lists and the text fields.
  form.addEventListener('input', paint);
  // The first paint runs before either read starts, so the sheet is usable at once with role names
  // and the usual rules. Each read paints again if it brings something.
  paint();
  void readRules();
  void readNames();
  return form;
}

function fieldsOf(lines: readonly MoveLine[], preset: MovePreset): Fields {
  const choices = lines.map(({ qzid, name, head }) => ({ value: qzid, label: joinPresent([name, head]) }));
  // The suggestion is made from the same lines that fill the lists, so a preset value matches one
  // of the choices.
  const { from, to } = presetLines(lines, preset);
  // The lines of an asked move are shown but cannot be changed, since the decision concerns the
  // move as it was asked.
  const disabled = Boolean(preset.move);
  return {
    from: select(choices, { label: 'From', value: from, disabled }),
    to: select(choices, { label: 'To', value: to, disabled }),
    amount: amountInput({ label: 'Amount', placeholder: '2,400' }),
    reason: textInput({
      label: 'Reason',
      placeholder: 'Why — the heads of department of both lines are told',
      maxLength: LONGEST_REASON,
    }),
  };
}

function typedAmount({ amount }: Fields, { ccy }: MoveScene): number | null {
  // Gives the amount in hundredths, or null when the text does not read as one. paint and send
  // both go through here, so the forecast and the request rest on the same reading.
  return typedHundredths(amount.value, ccy, { allowSign: true });
}

function leftWords(line: MoveLine | undefined, { ccy }: MoveScene): string {
  // Shows the remainder beside the year's budget. No chosen line gives empty words, so the hint is
  // blank.
  return line ? `Left ${screenMoney0(leftOn(line), ccy)} of ${screenMoney0(line.budget_minor, ccy)}` : '';
}

function effectNote({ report, st }: YearContext, { isDeciding, ccy }: MoveScene): HTMLElement {
  // The projected total is quoted as it stands, because a move shifts budget between two lines and
  // not what is expected to be spent.
  const projected = screenMoney0(report.totals.projected_minor, ccy);
  return note(
    `${isDeciding ? 'Applying it' : 'A move'} changes the two lines’ budgets, never the year’s projected total (${projected}). `,
    `Both lines are re-phased from ${monthName(st.today)} on; past months stay.`,
  );
}

function standingParts(scene: MoveScene, move: Move, from: MoveLine | undefined): Content {
  const { title, waiting, why } = standingOf(scene, move, from);
  return [strong(title), chip(waiting, 'warn'), muted(why)];
}

function routingBoxes({ tone, before, verdict, text, underLimit }: Routing): Content {
  // A captain whose amount must go to the manager also sees a second box, describing what a
  // smaller move would have done. It appears only when routingOf supplied `underLimit`.
  const told = `${CAPTAIN_TELLS} A head of department’s move goes to the captain.`;
  return [
    el(
      'div',
      { class: 'b2-route', 'data-tone': tone, role: 'status' },
      before && muted(before),
      verdict && strong(verdict),
      text && muted(text),
    ),
    underLimit &&
      el('div', { class: 'b2-route', 'data-tone': 'neutral' }, strong(underLimit), WITHIN_LIMIT, muted(told)),
  ];
}

function linesAfter(from: MoveLine, to: MoveLine, amount: number, { ccy }: MoveScene): HTMLElement {
  // The same change is applied to the budget and to what is left, since spent and committed money
  // do not move. Taking 400,000 from a line of 1,000,000 with 300,000 left shows 600,000 and
  // −100,000, and the negative remainder is marked bad.
  const cells = (line: MoveLine, change: number) => [
    [line.name, line.head && ' ', line.head && el('small', {}, line.head)],
    screenMoney0(line.budget_minor, ccy),
    screenMoney0(line.budget_minor + change, ccy),
    screenMoney0(leftOn(line), ccy),
    badWhen(leftOn(line) + change < 0, screenMoney0(leftOn(line) + change, ccy)),
  ];
  const head = ['Line', 'Budget now', 'After the move', 'Left now', 'Left after'];
  // One amount is taken with a minus and added with a plus, so the two lines' budgets keep the
  // same sum.
  return stack({ gap: 1 }, eyebrow('Lines after'), plainTable(head, [cells(from, -amount), cells(to, amount)]));
}

function ending({ panel, error }: Sheet, ...actions: Content[]): HTMLElement[] {
  // The error line sits directly above the buttons, and it is the same element that settle and
  // refuse write to.
  return [error, row({ justify: 'end' }, button('Cancel', { onClick: panel.close }), ...actions)];
}

/** Ends the flow with the step's sentence, or shows why it failed and leaves the sheet as it is. */
function settle({ panel, error }: Sheet, step: () => Promise<string>): Promise<void> {
  // Clears the message of an earlier attempt, so an old error does not stand beside a new request.
  error.show(null);
  // A failed step is turned into a shown message, so the returned promise still resolves. decide
  // depends on that to enable its other button again after a failure.
  return step().then(panel.done, (failure: unknown) => error.show(ipcErrorText(failure)));
}

function refuse({ error }: Sheet, control: HTMLElement, sentence: string): void {
  // Shows the sentence and marks the field at fault. The callback given to markInvalid takes the
  // sentence away again.
  error.show(sentence);
  markInvalid(control, () => error.show(null));
}

function asking(sheet: Sheet, fields: Fields): HTMLElement[] {
  const { mcId, fy } = sheet.ctx;
  const { move, ccy } = sheet.scene;

  function send() {
    // The values are read at the click, not when the buttons are made. The checks run in the order
    // amount, lines, reason, and the first that fails ends the attempt, so one message shows at a
    // time.
    const amount = typedAmount(fields, sheet.scene);
    const reason = fields.reason.value.trim();
    // Catches both an unreadable amount and zero, and passes the typed text on so the sentence can
    // fit what was written.
    if (!amount) return refuse(sheet, fields.amount, refusalOfAmount('An amount above zero', fields.amount.value));
    if (fields.from.value === fields.to.value) return refuse(sheet, fields.to, 'Two different lines');
    if (!reason) return refuse(sheet, fields.reason, 'Write a reason first');
    const ask = { from: fields.from.value, to: fields.to.value, amount_minor: amount, reason };
    return settle(sheet, async () => {
      const answer = await bridge.budget2Move(mcId, fy, ask);
      // A refusal comes back as an ordinary answer, so it is thrown here to take the same path as
      // a failed call in settle.
      if (!answer.ok) throw new Error(answer.error);
      // The closing sentence follows the answer and not the forecast: the move may have been
      // applied at once or may now wait for whoever the returned rule names.
      return answer.state === 'applied'
        ? `${mx(amount, ccy)} moved — both lines re-phased from this month on`
        : `Asked — it waits for the ${answer.rule === 'captain' ? 'captain' : 'manager'} to decide`;
    });
  }

  // For someone following their own move the main button stays visible but disabled, with the
  // reason as its title, so the same move is not sent twice. A new move spreads null here, which
  // adds nothing.
  const asked = move && { disabled: true, title: 'Already asked: it waits for its decision' };
  const another = move && button('Another move…', { onClick: sheet.startAnother });
  return ending(sheet, another, button('Move money', { kind: 'primary', onClick: send, ...asked }));
}

function decision(sheet: Sheet, move: Move): HTMLElement[] {
  const { mcId, fy } = sheet.ctx;
  const { scene } = sheet;
  const whyNot = textInput({ placeholder: 'Why not — the person who asked reads it', maxLength: LONGEST_REASON });
  const whyNotField = field('Why not', whyNot);
  // Hidden until the first press of Decline without a reason, so someone who applies the move
  // never meets the field.
  whyNotField.hidden = true;

  async function decide(verdict: 'apply' | 'decline', other: HTMLButtonElement): Promise<void> {
    // Applying sends null, and null differs from the empty text tested below, so a reason is
    // demanded only when declining.
    const reason = verdict === 'decline' ? whyNot.value.trim() : null;
    // The first press of Decline lands here: it reveals the field and asks for a reason, and
    // nothing is sent. A reason of blanks is trimmed to nothing and is stopped too.
    if (reason === '') {
      whyNotField.hidden = false;
      return refuse(sheet, whyNot, 'Say why, then Decline again.');
    }
    // Blocks the opposite verdict while this one is on its way, so the two cannot both be sent.
    other.disabled = true;
    await settle(sheet, async () => {
      const answer = await bridge.budget2DecideMove(mcId, fy, move.qzid, verdict, reason);
      if (!answer.ok) throw new Error(answer.error);
      return verdict === 'apply'
        ? `${mx(move.amount_minor, scene.ccy)} moved — ${scene.names.asker} and the heads of department are told`
        : `Declined — ${scene.names.asker} is told`;
    });
    // Reached after success and failure alike, because settle handles the error itself; after a
    // failure the viewer can choose either verdict again.
    other.disabled = false;
  }

  // Each button hands the other to decide. `apply` is declared on the next line, which is fine
  // because the handler runs only on a click.
  const decline: HTMLButtonElement = button('Decline…', { kind: 'caution', onClick: () => decide('decline', apply) });
  const apply: HTMLButtonElement = button('Apply move', { kind: 'primary', onClick: () => decide('apply', decline) });
  return [whyNotField, ...ending(sheet, decline, apply)];
}
