/** Asks a bank for the details of transfers, strictly one at a time. */

import type { BankTransaction } from '#shared/bank-records';
import { plural } from '#shared/text';
import { withTransferDetail } from '#shared/transfer-detail';
import type { MarkState } from '../parts';
import { isSignedOut, KEPT_FOR_PAYMENTS } from '../transfer-details';

export interface RunStep {
  state: MarkState;
  title: string;
  sub: string;
  /** From 0 to 1, while a bar is shown. */
  progress?: number;
}

interface Asking {
  bankName: string;
  ask(transferId: string): Promise<BankTransaction>;
  /**
   * Read before each row and not during a request, so a stop lets the request under way finish
   * first and its answer is kept.
   */
  isStopped(): boolean;
  /** How many more the bank may be asked about now. */
  asksLeft(): Promise<number>;
  report(step: RunStep): void;
}

/** Answers the fuller form of each row that the bank told more of. */
export async function askDetails(
  rows: readonly BankTransaction[],
  { bankName, ask, isStopped, asksLeft, report }: Asking,
): Promise<Map<BankTransaction, BankTransaction>> {
  // Keyed by the row object itself and not by its id, so the caller can look up the very rows it
  // passed in. Rows the bank told nothing more of have no entry.
  const merged = new Map<BankTransaction, BankTransaction>();
  const total = rows.length;
  // Each way out goes through here: the last step is reported and the details merged so far are
  // answered, so stopping early loses none of them.
  const end = (step: RunStep) => {
    report(step);
    return merged;
  };
  // The index doubles as the count of rows already dealt with, failed ones included: at the third
  // of 5 rows the title says 2 of 5.
  for (const [asked, row] of rows.entries()) {
    const stopped = `Stopped after ${asked} of ${total} transfer details`;
    if (isStopped()) {
      const sub = 'The statement is issued with what Tolvik has; the other transfers show what the bank listed.';
      return end({ state: 'warn', title: stopped, sub });
    }
    if ((await asksLeft()) === 0) {
      const sub = `${KEPT_FOR_PAYMENTS}. The other transfers show what the bank listed; issue it again later for more.`;
      return end({ state: 'warn', title: stopped, sub });
    }
    const title = `Asking ${bankName} for the details of each transfer — ${asked} of ${total}`;
    report({ state: 'now', title, sub: 'One at a time, while you are signed in.', progress: asked / total });
    try {
      // A row without an id cannot be asked about. It stays out of the map and so counts among the
      // unanswered below.
      if (row.id !== null) merged.set(row, withTransferDetail(row, await ask(String(row.id))));
    } catch (error) {
      // Any other failure costs only this one row, while a lost sign-in ends the run because the
      // rows after it would fail in the same way.
      if (!isSignedOut(error)) continue;
      const sub = 'Nothing was lost: the statement is issued with the details Tolvik has.';
      return end({ state: 'warn', title: `${stopped} — the bank signed you out`, sub });
    }
  }
  if (merged.size < total) {
    const sub = `${bankName} did not answer for the others; they show what the bank listed.`;
    return end({ state: 'warn', title: `Added the details of ${merged.size} of ${total} transfers`, sub });
  }
  return end({
    state: 'done',
    title: `Added the details of ${plural(total, 'transfer')}`,
    sub: `From ${bankName}, one at a time.`,
  });
}
