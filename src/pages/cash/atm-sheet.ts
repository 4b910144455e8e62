/** Splits cash that was drawn at an ATM onto budget lines, each share with its receipt. */
import { Paperclip, Plus } from 'lucide';
import type { AtmLine } from '#core/cash/atm';
import type { BudgetContext } from '#pages/budget/frame/context';
import { yearWindow } from '#pages/budget/frame/windows';
import { note } from '#pages/budget/parts/text';
import { bridge } from '#pages/kit/bridge';
import { button, linkButton } from '#pages/kit/button';
import { type Content, el } from '#pages/kit/el';
import { amountInput, field, select } from '#pages/kit/field';
import { row, stack } from '#pages/kit/layout';
import { redraw } from '#pages/kit/redraw/redraw';
import { formSheet } from '#pages/kit/sheets/form';
import { eyebrow, strong, truncated } from '#pages/kit/text';
import { toast } from '#pages/kit/toast';
import { paidByOwner } from '#shared/budget/plan/bodies';
import type { BudgetReport } from '#shared/budget/report/records';
import { sumBy } from '#shared/collections';
import { joinPresent, plural } from '#shared/text';
import { typedMinor } from '#shared/typed-amount';
import { dayLong } from '#shared/written-days';
import { money2 } from '#shared/written-money';
import { atmSheet } from './atm-words';
import { amountRow } from './parts';

const NOTHING_WAITS = 'No ATM cash waits to be recorded on this Mac — its bank lines may still be on their way.';

/**
 * One part of the split as it stands while the sheet is open. The object is changed in place and
 * outlives every redraw, since the controls are built again from it each time.
 */
interface Share {
  /** Tells the share's controls from those of the others when the sheet is drawn again. */
  key: string;
  /**
   * Kept as the raw text and not as a number, so that a redraw after each keystroke gives back
   * just what was typed.
   */
  typed: string;
  /** The budget line's program id. */
  line: string | null;
  /**
   * The path goes into the record and the name is what the sheet shows.
   */
  receipt: { path: string; name: string } | null;
}

type Model = ReturnType<typeof atmSheet>;

function emptyShare(): Share {
  return { key: crypto.randomUUID(), typed: '', line: null, receipt: null };
}

/** A withdrawal is counted in hundredths, whatever its currency. */
function amountOf({ typed }: Share): number | null {
  return typedMinor(typed, 'EUR');
}

/**
 * Fetches the waiting withdrawals and opens the sheet on the oldest, or says that none waits. The
 * call takes time, so the sheet stays shut if the page's signal was aborted meanwhile.
 */
export async function openRecordAtm(ctx: BudgetContext, report: BudgetReport): Promise<void> {
  // The lines on offer are this year's, and so is the sum that waits.
  const { from, to } = yearWindow(report.plan);
  const waiting = (await bridge.cashAtm(ctx.mcId)).filter(({ on }) => from <= on && on <= to);
  // Taking the last entry as the oldest relies on the bridge listing the newest first; the filter
  // keeps that order.
  const oldest = waiting.at(-1);
  if (!oldest) toast(NOTHING_WAITS);
  else if (!ctx.s.signal.aborted) openSplit(ctx, report, waiting, oldest);
}

/**
 * The withdrawal and the shares below are the sheet's whole state. Controls alter them through
 * change(), which redraws the body, and save() reads them as they are at that moment.
 */
function openSplit(ctx: BudgetContext, report: BudgetReport, waiting: readonly AtmLine[], first: AtmLine): void {
  const lines = report.lines.filter(paidByOwner);
  const lineChoices = lines.map(({ qzid, name, head }) => ({ value: qzid, label: joinPresent([name, head]) }));
  // A report total of 0 falls back to the sum of the withdrawals fetched.
  const waitingMinor = report.totals.unaccounted_minor || sumBy(waiting, ({ minor }) => minor);
  let withdrawal = first;
  let shares = [emptyShare()];
  const body = stack({ gap: 4 });

  // Reads the withdrawal and the shares afresh at each call, so an earlier model does not follow
  // later edits.
  const modelIn = (ccy: string) =>
    atmSheet({
      yacht: ctx.label,
      waitingMinor,
      withdrawalMinor: withdrawal.minor,
      ccy,
      rows: shares.map((share) => ({
        amount_minor: amountOf(share),
        line: lines.find(({ qzid }) => qzid === share.line)?.name ?? null,
        receipt: share.receipt?.name ?? null,
      })),
    });
  // All that waits is in the plan's currency, and the split in the withdrawal's own.
  const whole = modelIn(report.plan.currency);
  // A function and not a value, because both the redraw and the reason for a disabled Save need
  // the state after the latest edit.
  const split = () => modelIn(withdrawal.currency);

  // The order matters: the state changes first, then the body is drawn from it, then the form
  // checks again whether it may be saved. The form is a constant declared further down, so this
  // must not run before formSheet has returned.
  function change(edit: () => unknown): void {
    edit();
    redraw(body, () => splitParts(split()));
    form.check();
  }

  function shareRow(share: Share, words: Model['rows'][number]): HTMLElement {
    // Fields are named by the share's key and not by its position, so removing the first of three
    // shares leaves the names of the other two unchanged.
    const named = (part: string) => ({ 'data-field': `${share.key}-${part}` });
    // Edits the same object instead of a copy, since remove() finds the share by identity.
    const edit = (edited: Partial<Share>) => change(() => Object.assign(share, edited));
    // An empty amount is not marked invalid, as nothing has been typed yet; unreadable text and a
    // typed zero are.
    const amount = amountInput({
      label: `${words.n} · amount`,
      placeholder: '0.00',
      value: share.typed,
      attributes: { ...named('amount'), 'aria-invalid': share.typed && !amountOf(share) ? 'true' : undefined },
      onInput: (typed) => edit({ typed }),
    });
    const line = select(lineChoices, {
      label: `${words.n} · budget line`,
      placeholder: 'Choose a line',
      value: share.line,
      attributes: named('line'),
      onChange: (chosen) => edit({ line: chosen }),
    });
    // When the picker gives no file back, the receipt that was chosen before stays.
    const pick = async () => edit({ receipt: (await bridge.cashAtmPick()) ?? share.receipt });
    // The button for this is drawn only while there is more than one share, so the last one cannot
    // be removed from the sheet.
    const remove = () => change(() => (shares = shares.filter((other) => other !== share)));
    return el(
      'div',
      { class: 'cf-share', role: 'group', 'aria-label': words.n },
      row(
        { justify: 'space-between' },
        strong(words.n),
        shares.length > 1 && linkButton('Remove', remove, { attributes: { 'aria-label': `Remove ${words.n}` } }),
      ),
      field(words.amountLabel, amount),
      field(words.lineLabel, line),
      field(
        words.receiptLabel,
        row({}, button(words.pick, { icon: Paperclip, onClick: pick }), truncated(words.receipt)),
      ),
    );
  }

  // The model has one row for each share in the same order, so the index pairs the words with the
  // share they belong to.
  function splitParts(model: Model): Content {
    const add = button(model.add, { icon: Plus, onClick: () => change(() => shares.push(emptyShare())) });
    return [
      ...model.rows.map((words, index) => shares[index] && shareRow(shares[index], words)),
      row({ justify: 'space-between' }, add, el('span', { class: 'k-amount' }, model.split)),
      stack({ gap: 1 }, eyebrow(model.receipts), note(model.hint)),
    ];
  }

  // Gives the form the sentence of a refusal, or null once the split is recorded. The blanks and
  // the zero stand in for parts not yet filled, for which the form's why has a reason to show.
  async function save() {
    const parts = shares.map((share) => ({
      line: share.line ?? '',
      amount_minor: amountOf(share) ?? 0,
      receipt: share.receipt?.path ?? '',
    }));
    const done = await bridge.cashAtmRecord(ctx.mcId, withdrawal.target, parts);
    if (!done.ok) return done.error;
    toast(`Recorded on ${plural(done.recorded, 'line')}`);
    // Not waited for, so the form gets its answer without waiting for the page to reload.
    void ctx.reload();
    return null;
  }

  // The shares stay when another withdrawal is chosen; only the sum they must reach and its
  // currency change. An unknown target keeps the present choice.
  const choose = (target: string) =>
    change(() => (withdrawal = waiting.find((other) => other.target === target) ?? withdrawal));
  // The first drawing goes straight to redraw, because change() would reach for the form before it
  // exists.
  redraw(body, () => splitParts(split()));
  const form = formSheet({
    eyebrow: whole.eyebrow,
    title: whole.title,
    width: 620,
    body: [
      stack({ gap: 1 }, amountRow(whole.amount, whole.chip), el('p', {}, whole.lead), note(whole.intro)),
      waiting.length > 1 && withdrawalField(waiting, first, choose),
      body,
    ],
    // Save is the one act that can be disabled, so this is its hint, or undefined once the split
    // is complete.
    why: () => split().acts.find(({ disabled }) => disabled)?.hint,
    onSubmit: save,
  });
}

/**
 * Stands outside the redrawn body and is built once, so it needs only the first withdrawal as its
 * starting value.
 */
function withdrawalField(waiting: readonly AtmLine[], first: AtmLine, onChange: (target: string) => void): HTMLElement {
  const choices = waiting.map(({ target, on, what, minor, currency }) => ({
    value: target,
    label: joinPresent([dayLong(on), what, money2(minor, currency)]),
  }));
  return field('Withdrawal', select(choices, { label: 'The ATM withdrawal', value: first.target, onChange }));
}
