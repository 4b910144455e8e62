/** What keeps a bill from being approved, wherever that is done. */
import { wrongIban } from '#shared/bills/cautions';
import type { BillDetail } from '#shared/bills/detail';
import { DECIDED_MEANWHILE } from '#shared/bills/words';
import { joinPresent } from '#shared/text';
import { getBill } from './client';
import { type Failure, failed } from './client/transport';
import { doubtOfApproval } from './paid-before';

function rejection({ state, denied }: BillDetail): Failure | null {
  if (state !== 'denied') return null;
  const words = `${denied?.by ?? 'Somebody'} has rejected this bill`;
  return failed(joinPresent([words, denied?.reason], ': '), DECIDED_MEANWHILE);
}

/** The service takes any account, but no bank pays to one that cannot exist. `told` is what the person knows to have been paid. */
export async function approvalRefusal(
  primary: number,
  id: string,
  told: readonly string[] | undefined,
): Promise<Failure | null> {
  const read = await getBill(primary, id);
  if (!read.ok) return read;
  const rejected = rejection(read.bill);
  if (rejected) return rejected;
  const wrong = wrongIban(read.bill.payee.iban);
  return wrong
    ? failed(`${wrong}. Correct it before the bill is approved.`)
    : doubtOfApproval(primary, read.bill, told);
}
