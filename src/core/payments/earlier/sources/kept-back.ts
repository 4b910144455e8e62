/** What the payee may have kept back from an invoice of ours, as a charter's broker does with the commission, and now bills. */
import { receivedFor } from '#core/invoicing/documents';
import { companyOf } from '#core/invoicing/kept';
import { lastRead } from '#core/invoicing/read';
import { sumBy } from '#shared/collections';
import type { SalesInvoice } from '#shared/invoicing/records';
import { toCents } from '#shared/money';
import { isPresent } from '#shared/values';
import { type Owed, wholeOf } from '../owed';
import type { EarlierPayment } from '../payment';
import { isLikelyPayee } from '../same-invoice';
import { toldSince } from '../sent';

/** Of an invoice. Half of it may be an instalment, or go back to whoever has called the charter off. */
const MOST_KEPT = 0.5;

/** What is missing of an invoice that was paid in part. Somebody may have recorded it by hand, though it reached no bank. */
function missingOf({ total_minor, due_minor, payments = [] }: SalesInvoice, received: number): number[] {
  if (received >= total_minor) return [];
  const byHand = payments.filter(({ tolvik }) => !tolvik).map(({ amount_minor }) => amount_minor);
  const missing = [due_minor, ...(received > 0 ? [total_minor - received] : byHand)];
  return missing.filter((minor) => minor > 0 && minor < total_minor * MOST_KEPT);
}

/** Only what is the very sum of the bill counts, of an invoice that went to the payee or for which they have sent money. */
export function keptBackBy(owed: Owed): EarlierPayment[] {
  const company = companyOf(owed.mcId);
  if (!company) return [];
  const { amount, currency } = owed;
  const sums = [amount, wholeOf(owed)].map(toCents);
  const issued = lastRead(company).filter(
    (invoice) => invoice.sent && invoice.state !== 'canceled' && invoice.currency === currency,
  );
  return issued.flatMap((invoice) => {
    const { id, number, client, payments = [] } = invoice;
    const receipts = receivedFor(company, invoice);
    const received = sumBy(receipts, ({ minor }) => minor);
    const kept = missingOf(invoice, received).find((minor) => sums.includes(minor));
    const day = [...payments.map(({ paid_on }) => paid_on), ...receipts.map(({ date }) => date)].sort().at(-1);
    if (!kept || !day || day < toldSince()) return [];
    const names = [client?.name, ...receipts.map(({ payer }) => payer)].filter(isPresent);
    const payer = names.find((beneficiaryName) => isLikelyPayee(owed, { amount, currency, beneficiaryName }));
    if (!payer) return [];
    const how = `from what ${payer} paid for invoice ${number}`;
    return { id: `kept ${id} ${kept}`, standing: 'kept', amount: kept / 100, currency, day, how, isMerelyAlike: true };
  });
}
