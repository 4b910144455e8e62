/** The service's own reading and review of a new bill. It can read the sample invoices, and nothing else. */
import { readingInside, type SampleReading } from '#sandbox/model/samples/reading';
import { toCents } from '#shared/money';
import { isOneSupplier } from '#shared/supplier-names';
import type { Bill, BillBody, Review } from './bills';

/**
 * Money in a bill's body is a string of whole hundredths: a total of 12.5 becomes "1250", which
 * placeOrder divides by 100 again for the bank.
 */
const hundredths = (amount: number) => String(toCents(amount));

function factsOf(reading: SampleReading): Pick<BillBody, 'kind' | 'payee' | 'money' | 'vat'> {
  const { vendor } = reading;
  return {
    kind: reading.documentType,
    payee: { name: vendor.name, iban: vendor.iban, bic: vendor.bic, country: vendor.countryCode },
    money: {
      amount: hundredths(reading.total),
      currency: reading.currency,
      due: reading.dueDate,
      invoice_number: reading.invoiceNumber,
      issue_date: reading.issueDate,
    },
    vat: {
      supplier_vat_id: vendor.vatId,
      scheme: reading.vatScheme,
      total: hundredths(reading.vatAmount),
      lines: reading.vatLines.map(({ rate, taxable, tax }) => ({
        rate,
        base: hundredths(taxable),
        vat: hundredths(tax),
      })),
    },
  };
}

/**
 * `earlier` must not hold the bill itself: its body is already filled in by now, so its own number
 * would make it a repeat.
 */
function reviewOf({ kind, payee, money }: BillBody, earlier: Bill[], at: string): Review['ai'] {
  const fromPayee = earlier.map(({ body }) => body).filter((body) => isOneSupplier(body.payee.name, payee.name));
  // The number must be there to count, or two bills without one would pass for duplicates.
  const isRepeat = fromPayee.some((body) => money.invoice_number && body.money.invoice_number === money.invoice_number);
  // One bill with another IBAN is enough, even if others carry this one. A supplier's first bill
  // has nothing to differ from and passes.
  const hasOtherAccount = fromPayee.some((body) => body.payee.iban !== payee.iban);
  const checks: NonNullable<Review['ai']>['checks'] = [
    isRepeat
      ? { check: 'duplicate', verdict: 'check', note: `Another bill has the number ${money.invoice_number}.` }
      : { check: 'duplicate', verdict: 'fine', note: 'No other bill has this number.' },
    hasOtherAccount
      ? { check: 'payee', verdict: 'stop', note: 'The IBAN is not the one on this supplier’s earlier bills.' }
      : { check: 'payee', verdict: 'fine', note: 'Nothing speaks against this account.' },
  ];
  if (kind === 'credit_note') {
    const note = 'This is a credit note: the supplier owes this sum, and nothing is to be paid.';
    checks.push({ check: 'kind', verdict: 'stop', note });
  }
  // Any 'stop' outranks a 'check', and among equals the first pushed gives the summary. With a
  // repeated number and a changed IBAN, the summary is the note on the IBAN.
  const worst = checks.find(({ verdict }) => verdict === 'stop') ?? checks.find(({ verdict }) => verdict === 'check');
  return { verdict: worst?.verdict ?? 'fine', checks, summary: worst?.note ?? 'Nothing unusual in this bill.', at };
}

/** Fills the bill in from its file. `earlier` are the company's other bills. */
export function readInto({ body }: Bill, file: Uint8Array | undefined, earlier: Bill[], at: string): void {
  const reading = file && readingInside(Buffer.from(file));
  // This must come before reviewOf, which judges the facts just put into the body. An unreadable
  // file leaves the body's facts as they were.
  if (reading) Object.assign(body, factsOf(reading));
  body.review.ai = reading
    ? reviewOf(body, earlier, at)
    : { verdict: 'check', checks: [], summary: 'The file could not be read.', cue: 'fill_in_by_hand', at };
}
