/** What a run says of the banks' movements: those without a document, and those whose nature is in doubt. */
import { text } from '#shared/values';
import { moneyWord } from '#shared/written-money';
import type { TxnVatClassification } from '../../bank-rows/record';
import { BESIDE_APA } from '../../bank-rows/words';
import type { Movements } from '../record';
import { counted } from './sentences';

/**
 * Compared with the size of the amount, whatever its sign or currency: -1500 and 1000 count,
 * 999.99 does not. The last sentence of `natureGaps` spells the figure out, so both have to change
 * together.
 */
const LARGE_MOVEMENT = 1000;

/**
 * Makes one sentence per entry, each with its own currency, so amounts in different currencies are
 * never added up. The amount stands before the verb and therefore has to be in both the singular
 * and the plural form.
 */
export function undocumentedGap({ count, amount, currency }: Movements['undocumentedSupplies'][number]): string[] {
  const supplies = `for supplies (${moneyWord(amount, currency)})`;
  return counted(
    count,
    `payment ${supplies} has`,
    `payments ${supplies} have`,
    'no VAT document — their VAT cannot be determined or deducted.',
  );
}

/**
 * The groups are counted separately and may overlap: an incoming deposit without a document whose
 * scope is `review` is in the first sentence and in the third.
 */
export function natureGaps(rows: TxnVatClassification[]): string[] {
  const unknown = rows.filter(({ type }) => type === 'unknown');
  // Customers also call it a deposit when they pay half of a charter ahead. The other half mostly comes together with the advance
  // (APA).
  const mayBeSale = ({ type, source, narrative }: TxnVatClassification) =>
    type === 'sale' ||
    (source !== 'override' && (type === 'deposit' || (type === 'apa' && BESIDE_APA.test(text(narrative)))));
  // A sale counts whatever its source. A deposit or an advance drops out once its source is
  // `override`.
  const unbilled = rows.filter((row) => row.direction === 'in' && !row.documented && mayBeSale(row));
  // Rows of unknown type are left out because the sentence before already counts them.
  const untyped = rows.filter(({ type, scope }) => scope === 'review' && type !== 'unknown');
  const presumed = rows.filter(
    ({ scope, confidence, amount }) =>
      scope === 'outside' && confidence === 'probable' && Math.abs(amount) >= LARGE_MOVEMENT,
  );
  return [
    ...counted(
      unbilled.length,
      'payment received for a sale or as a deposit has',
      'payments received for sales or as deposits have',
      'no invoice — match each to the company’s own. A sale whose invoice is not here is in no return, though VAT may be due.',
    ),
    ...counted(
      unknown.length,
      'incoming payment is',
      'incoming payments are',
      'of unknown nature — a sale needs the company’s invoice (VAT may be due), funding needs its agreement.',
    ),
    ...counted(
      untyped.length,
      'movement',
      'movements',
      '(group transfers, unmarked own transfers …) must be typed: funding is outside VAT, a recharge is a supply.',
    ),
    ...counted(
      presumed.length,
      'movement',
      'movements',
      'of 1,000 or more taken as outside VAT from their wording or the reader’s category — confirm them.',
    ),
  ];
}
