/** What a bill does to the budget: the flag on its row, and the block in the aside. */
import type { AskedBill, BillBudget, BillCheck } from '#core/budget/bill-check';
import { billCheckLabel, billFlag } from '#pages/budget/words/sentences';
import { orNull } from '#pages/kit/answers';
import { bridge } from '#pages/kit/bridge';
import { chip } from '#pages/kit/chip';
import { type Content, fill } from '#pages/kit/el';
import { field, select } from '#pages/kit/field';
import { repaint } from '#pages/kit/redraw/repaint';
import { eyebrow, muted } from '#pages/kit/text';
import type { Tone } from '#pages/kit/tone';
import type { BillDetail } from '#shared/bills/detail';
import type { BillRow } from '#shared/bills/row';
import { integerOrNull, isOneOf } from '#shared/values';
import type { Chip } from '../words';
import { act } from './act';
import { type OpenBill, type Screen, takeTurn } from './screen';

const FLAG_HINT =
  'The budget check (contract 0210 §7.3): this bill takes its line over its budget, or lands on no line';
const CHECK_HINT =
  'The budget check (contract 0210 §7.3): spent + committed + what this bill adds, against the line’s budget';

/**
 * The record names each level of the check, so a level added to the type won't compile until it
 * has a tone here.
 */
const TONES: Record<BillCheck['level'], Tone> = {
  over: 'bad',
  amber: 'warn',
  unbudgeted: 'neutral',
  covered: 'neutral',
  ok: 'ok',
};

/**
 * Callers give everything but the money. `askAbout` adds `amountMinor` and `currency` itself, once
 * it has turned the amount's text into a whole number.
 */
type Facts = Omit<AskedBill, 'amountMinor' | 'currency'>;

/** Null while there is nothing to ask: budget v2 is off, or the bill has not been read. */
function askAbout(screen: Screen, amount: string | null, currency: string | null, facts: Facts) {
  // Only null stops the question here, so a bill of 0 is still asked about. An empty currency
  // stops it just as a missing one does.
  const amountMinor = integerOrNull(amount);
  if (!screen.budgetV2 || amountMinor === null || !currency) return null;
  return orNull(bridge.budget2BillBudget(screen.mcId, { ...facts, amountMinor, currency }));
}

/** For a bill in review that the AI found fine. It is asked for once a revision, and `onHeard` runs when one has come. */
export function flagOf(screen: Screen, row: BillRow, onHeard: () => void): Chip | null {
  const { bill: id, rev, state, order, budget } = row;
  if (row.verdict !== 'fine' || !isOneOf(state, ['to_review', 'needs_info'])) return null;
  // Revision and state are part of the key, so an edited bill, or one that moved from `to_review`
  // to `needs_info`, is asked about afresh. The entry under the old key is simply no longer looked
  // up.
  const key = [id, rev, state].join('|');
  if (!screen.budgetFlags.has(key)) {
    // The null goes in before the question is sent. A repaint during the wait then finds the key
    // and doesn't ask a second time. It also stays when the read fails, when the level has no
    // flag, or when `askAbout` had nothing to ask.
    screen.budgetFlags.set(key, null);
    const facts = { id, date: row.createdAt?.slice(0, 10), payee: row.payeeName, state, order, ...budget };
    void askAbout(screen, row.amount, row.currency, facts)?.then((answer) => {
      const flag = billFlag(answer?.check?.level);
      // Without a flag there is nothing new to show, so `onHeard` is not called.
      if (!flag) return;
      screen.budgetFlags.set(key, { text: flag.text, tone: flag.tone, hint: FLAG_HINT });
      onHeard();
    });
  }
  // The call that asks returns null itself, because the answer comes later. The flag is seen by
  // the next call with the same key, which is what `onHeard` is there to bring about.
  return screen.budgetFlags.get(key) ?? null;
}

/** What the block showed stays until the new answer has come. */
export async function paintBudget(screen: Screen, open: OpenBill, bill: BillDetail): Promise<void> {
  const { money, state } = bill;
  const { line, category, period, order, landed } = bill.budget ?? {};
  // A bill without an issue date counts by the day it was created: the first ten characters are
  // the date part of an ISO timestamp.
  const date = money.issueDate ?? bill.createdAt?.slice(0, 10);
  const facts = { id: bill.bill, date, payee: bill.payee.name, category, line, state, period, order, landed };
  // The turn is taken before the wait, so that `isWanted` can tell afterwards whether this answer
  // may still be drawn.
  const isWanted = takeTurn(screen, 'budget');
  const asked = askAbout(screen, money.amount, money.currency, facts);
  if (asked && open.budgetDrawn === null) fill(open.budget, eyebrow('Budget'), muted('Reading the budget…'));
  const answer = await asked;
  // Revision and edit right count as part of what is drawn, since the line control depends on
  // both. With the answer alone, a new revision would leave a control that still sends the old
  // one.
  const drawn = JSON.stringify([answer, bill.rev, bill.can.edit]);
  // Nothing is touched if a later turn was taken, another bill was opened meanwhile, or the block
  // already shows exactly this. A first drawing passes the last test even without an answer,
  // because the JSON text is never equal to null.
  if (!isWanted() || screen.open !== open || drawn === open.budgetDrawn) return;
  open.budgetDrawn = drawn;
  if (answer) repaint(open.budget, eyebrow('Budget'), verdict(answer), lineOf(screen, bill, answer));
  else fill(open.budget);
}

/**
 * With a check, its words and tone make a chip. With a line but no check, a sentence says where
 * the bill lands. With neither, there is no verdict to show.
 */
function verdict({ check, line, currency, order }: BillBudget): Content {
  if (check) {
    const words = billCheckLabel(check, line?.name ?? null, currency, order ? 'bill_order' : 'bill');
    return chip(words, TONES[check.level], { title: CHECK_HINT });
  }
  return line && muted(`Lands on ${line.name} — in another currency, so the check waits for the payment’s own amount`);
}

function lineOf(screen: Screen, bill: BillDetail, { line, lines }: BillBudget): Content {
  // The empty string stands for "no person chose a line". It is also the value of the first
  // option, so the control starts on the rule in that case.
  const chosen = bill.budget?.line ?? '';
  if (!bill.can.edit || lines.length === 0)
    return line && muted(`Line: ${line.name}`, chosen && ' · chosen by a person');
  // The rule's line is named only while the rule decides. Once a person has chosen, `line` is no
  // longer taken as the rule's pick, so the option has general words.
  const byRule = { value: '', label: line && !chosen ? `By the rule: ${line.name}` : 'Let the rule decide' };
  const choice = select([byRule, ...lines.map(({ qzid, name }) => ({ value: qzid, label: name }))], {
    value: chosen,
    label: 'Budget line of this bill',
    // A step is sent with the bill's revision, so a new one needs a new control.
    attributes: { 'data-key': 'budget-line', 'data-rev': bill.rev },
    async onChange(value) {
      const name = lines.find(({ qzid }) => qzid === value)?.name;
      // Choosing the rule gives an empty value, which is sent as null. The category goes along as
      // it was, because line and category travel in one `budget` object.
      const budget = { line: value || null, category: bill.budget?.category ?? null };
      const done = name ? `The bill goes on ${name}` : 'The rule places the bill again';
      const refusal = await act(screen, bill, { action: 'edit', body: { rev: bill.rev, fields: { budget } }, done });
      // The browser has already moved the control to the new option, so a refusal has to put it
      // back to the line that the bill still has.
      if (refusal) choice.value = chosen;
    },
  });
  return field('Line', choice);
}
