/** Writing by hand what was not read of a bill or misread, or what a request leaves open. */
import type { Child } from '#pages/kit/el';
import { amountInput, field, fieldGrid, select, textInput } from '#pages/kit/field';
import { sheetNote } from '#pages/kit/sheets/card';
import { formSheet } from '#pages/kit/sheets/form';
import { CURRENCIES } from '#pages/payments/requests/words';
import { majorOf } from '#shared/bills/conversions';
import { type BillDetail, canFillIn } from '#shared/bills/detail';
import { unique } from '#shared/collections';
import { groupIban, normalizeIban } from '#shared/iban';
import { currencyDecimals } from '#shared/money';
import { typedHundredths } from '#shared/typed-amount';
import type { JsonRecord } from '#shared/values';

/** Not every country has IBANs. Who is paid by such a number is paid at the bank. */
const ACCOUNT_NUMBER = /^[A-Z0-9][A-Z0-9 -]{2,32}[A-Z0-9]$/i;

export const FILLED_IN = 'The bill is saved';

/** One part of the form, which is left out where the bill has it locked. */
interface Part {
  fields: readonly Child[];
  /** What is wrong with what was typed, and where. */
  flaw(): { error: string; field: HTMLElement } | null;
  /**
   * Read only after `flaw` has answered null, because it doesn't check the values again.
   */
  typed(): JsonRecord;
}

function payeePart({ payee }: BillDetail): Part {
  const name = textInput({ value: payee.name ?? '' });
  const iban = textInput({ value: groupIban(payee.iban ?? ''), mono: true });
  const number = textInput({ value: payee.accountNumber ?? '', mono: true });
  return {
    fields: [
      field('Payee', name),
      field('IBAN', iban, { hint: 'Without an account it cannot be approved' }),
      field('Account number', number, { hint: 'For a payee who has no IBAN' }),
    ],
    // The first flaw found is the one told, from the top field down. A blank IBAN and a blank
    // account number both pass; only the name is required. A number needs 4 to 34 characters with
    // a letter or digit at both ends, so "12-34" passes and "123" does not.
    flaw() {
      const accountNumber = number.value.trim();
      if (!name.value.trim()) return { error: 'Say who is to be paid.', field: name };
      if (iban.value.trim() && !normalizeIban(iban.value)) {
        return { error: 'That is not a valid IBAN.', field: iban };
      }
      const isNumber = !accountNumber || ACCOUNT_NUMBER.test(accountNumber);
      return isNumber ? null : { error: 'That is not an account number.', field: number };
    },
    typed() {
      const account = normalizeIban(iban.value);
      const accountNumber = number.value.trim();
      // `iban` is sent if one is typed now or was read before, so emptying the field reaches the
      // service as well. Both IBANs are normalized before they are compared, so that other spacing
      // alone doesn't clear the `bic`.
      return {
        name: name.value.trim(),
        ...((account || payee.iban) && { iban: account }),
        // It belongs to the account that was read.
        ...(account !== normalizeIban(payee.iban ?? '') && { bic: null }),
        ...(accountNumber && { account_number: accountNumber }),
      };
    },
  };
}

function moneyPart({ money }: BillDetail): Part {
  const known = money.currency ?? 'EUR';
  const amount = amountInput({ value: majorOf(money.amount)?.toFixed(currencyDecimals(known)) ?? '' });
  // The bill's own currency comes first and stays selectable even if `CURRENCIES` lacks it.
  const currency = select(
    unique([known, ...CURRENCIES]).map((value) => ({ value, label: value })),
    { value: known },
  );
  const invoice = textInput({ value: money.invoiceNumber ?? '', mono: true });
  const issued = textInput({ type: 'date', value: money.issueDate ?? '' });
  const due = textInput({ type: 'date', value: money.due ?? '' });
  // An invoice may name no day, such as "on receipt".
  const [issuedBefore, dueBefore] = [issued.value, due.value];
  // Worked out anew at each call, so the amount is read in the currency chosen at that moment, not
  // in the one the sheet opened with. A minus sign is accepted.
  const hundredths = () => typedHundredths(amount.value, currency.value, { allowSign: true });
  return {
    fields: [
      fieldGrid(2, field('Amount', amount), field('Currency', currency)),
      field('Invoice number', invoice),
      fieldGrid(2, field('Invoice date', issued), field('Due', due)),
    ],
    // Compared with null and not by truth, so that an amount of zero isn't taken for an unreadable
    // one.
    flaw: () => (hundredths() === null ? { error: 'Type the amount like 1,250.00.', field: amount } : null),
    // The amount travels as a string of hundredths: 1,250.00 becomes "125000". A date is sent only
    // if its field has changed. A date field reads words such as "on receipt" as blank, so left
    // alone it is blank before and after, and the bill keeps its words; a real date that is
    // emptied is sent as null.
    typed: () => ({
      amount: String(hundredths()),
      currency: currency.value,
      invoice_number: invoice.value.trim() || null,
      ...(issued.value !== issuedBefore && { issue_date: issued.value || null }),
      ...(due.value !== dueBefore && { due: due.value || null }),
    }),
  };
}

/** `save` answers the sentence of a refusal, or null. */
export function fillInSheet(bill: BillDetail, save: (body: JsonRecord) => Promise<string | null>): void {
  // `rev` is the one the bill had when the sheet was opened, and it goes back with what was typed.
  const { locked, rev, state } = bill;
  const payee = locked.payee ? null : payeePart(bill);
  const money = locked.amount ? null : moneyPart(bill);
  formSheet({
    width: 440,
    title: canFillIn(bill) ? 'Fill in the bill' : 'Correct the bill',
    body: [
      state === 'approved' && sheetNote('Another amount, payee or number is approved anew before it is paid.'),
      ...(payee?.fields ?? []),
      ...(money?.fields ?? []),
    ],
    onSubmit() {
      // The payee is checked first, as its fields stand above. The money is looked at only once
      // the payee has no flaw or is locked.
      const flaw = payee?.flaw() ?? money?.flaw();
      if (flaw) return flaw;
      // A locked part is missing from the body altogether, rather than sent as null.
      const fields = { ...(payee && { payee: payee.typed() }), ...(money && { money: money.typed() }) };
      return save({ rev, fields });
    },
  });
}
