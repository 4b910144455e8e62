/** The words of the sheet that splits an ATM withdrawal over budget lines. */
import { numWord } from '#pages/budget/words/days';
import { sumBy } from '#shared/collections';
import { money2 } from '#shared/written-money';
import type { CashAct, CashChip } from './records';

interface AtmInput {
  yacht: string;
  /** All the ATM cash that waits to be recorded. */
  waitingMinor: number;
  /**
   * In minor units of the withdrawal's own currency, the sum that the rows must reach exactly.
   */
  withdrawalMinor: number;
  ccy: string;
  /** With the names of the chosen budget line and file. */
  rows: readonly { amount_minor: number | null; line: string | null; receipt: string | null }[];
}

const NOT_ON_A_LINE: CashChip = { text: 'Not on a line yet', tone: 'warn' };

/**
 * Gives the first obstacle only, in the order receipts, lines and amounts, sum. For a withdrawal
 * of 20,000, complete rows of 12,000 and 8,000 give null, while 12,000 and 7,000 ask for an exact
 * split. An amount of 0 counts as missing.
 */
function whyIncomplete({ rows, withdrawalMinor, ccy }: AtmInput, split: number): string | null {
  if (rows.some(({ receipt }) => !receipt)) return 'Add the receipts first';
  if (rows.some(({ line, amount_minor }) => !line || !amount_minor)) return 'Choose a line and an amount for each';
  // No rows at all would pass both checks above, so the length is asked for here.
  return rows.length > 0 && split === withdrawalMinor ? null : `Split ${money2(withdrawalMinor, ccy)} exactly`;
}

/**
 * Every amount is written in the one currency given, and nothing is converted. A caller whose
 * waiting sum is in another currency than the withdrawal needs a model for each.
 */
export function atmSheet(input: AtmInput) {
  const { yacht, rows, ccy } = input;
  const waiting = money2(input.waitingMinor, ccy);
  // A row without a readable amount counts as 0. Too much makes the rest negative: 12,000 split
  // from 10,000 leaves −2,000.
  const split = sumBy(rows, ({ amount_minor }) => amount_minor ?? 0);
  const receipts = rows.filter(({ receipt }) => receipt).length;
  const reason = whyIncomplete(input, split);
  // Spreading a null reason adds nothing, so Save gets its disabled flag and its hint together or
  // neither.
  const acts: [cancel: CashAct, save: CashAct] = [
    { kind: 'close', text: 'Cancel' },
    { kind: 'save', text: 'Save', tone: 'wine', ...(reason && { disabled: true, hint: reason }) },
  ];
  return {
    eyebrow: `${yacht} · cash on board`,
    title: 'Record ATM cash',
    amount: waiting,
    chip: NOT_ON_A_LINE,
    lead: `${waiting} of ATM cash waits to be recorded`,
    intro:
      'Split it into lines, each with its receipt. Until it is recorded the cash is shown apart and is in no line, no cell and no chart.',
    rows: rows.map(({ line, receipt }, index) => ({
      n: `Line ${index + 1}`,
      amountLabel: 'Amount',
      lineLabel: 'Budget line',
      line: line ?? 'Choose a line',
      receiptLabel: 'Receipt',
      receipt: receipt ?? 'No receipt attached',
      pick: receipt ? 'Change the file' : 'Choose a file',
    })),
    add: 'Add a line',
    split: `Split ${money2(split, ccy)} · left to split ${money2(input.withdrawalMinor - split, ccy)}`,
    receipts: receipts > 0 ? `Receipts · ${numWord(receipts)} attached` : 'Receipts · none attached yet',
    hint: 'Each line needs the photo or PDF of its receipt before it can be saved.',
    acts,
  };
}
