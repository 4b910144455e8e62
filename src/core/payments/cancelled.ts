/** A payment that was cancelled after its bank may have heard of it. What it paid must not be paid again unasked. */
import { errorText } from '#shared/errors';
import { settleAtBank } from './follow';
import { type PaymentRow, wasCancelledInDoubt } from './records';

export function paidWords(what: string, advice: string): string {
  return `The bank paid this ${what} before its payment was cancelled — ${advice}`;
}

/** Asks the banks about the earlier payments of, say, a bill. Why it cannot be paid now; null when none was made. */
export async function cancelledInDoubtRefusal(
  earlier: readonly PaymentRow[],
  what: string,
  advice: string,
): Promise<string | null> {
  const refusals = {
    paid: paidWords(what, advice),
    on_its_way: `The bank is still making this ${what}’s cancelled payment — wait until it has ended there`,
    unpaid: null,
  };
  const unknown = `This ${what}’s cancelled payment may have been made, and its bank cannot be asked now`;
  for (const row of earlier.filter(wasCancelledInDoubt)) {
    const refusal = await settleAtBank(row).then(
      (state) => refusals[state],
      (error) => `${unknown}: ${errorText(error)}`,
    );
    if (refusal) return refusal;
  }
  return null;
}
