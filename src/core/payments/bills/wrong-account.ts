/** Why a bill is not approved: the service takes any account, but no bank pays to one that cannot exist. */
import { wrongIban } from '#shared/bills/cautions';
import { getBill } from './client';
import { type Failure, failed } from './client/transport';

export async function wrongAccountRefusal(primary: number, id: string): Promise<Failure | null> {
  const read = await getBill(primary, id);
  if (!read.ok) return read;
  const wrong = wrongIban(read.bill.payee.iban);
  return wrong ? failed(`${wrong}. Correct it before the bill is approved.`) : null;
}
