/** Writing by hand what was not read of a bill or misread, or what a request leaves open. */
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

/** `save` answers the sentence of a refusal, or null. */
export function fillInSheet(bill: BillDetail, save: (body: JsonRecord) => Promise<string | null>): void {
  const { money, payee, locked, rev, state } = bill;
  const known = money.currency ?? 'EUR';
  const name = textInput({ value: payee.name ?? '' });
  const iban = textInput({ value: groupIban(payee.iban ?? ''), mono: true });
  const number = textInput({ value: payee.accountNumber ?? '', mono: true });
  const amount = amountInput({ value: majorOf(money.amount)?.toFixed(currencyDecimals(known)) ?? '' });
  const currency = select(
    unique([known, ...CURRENCIES]).map((value) => ({ value, label: value })),
    { value: known },
  );
  const invoice = textInput({ value: money.invoiceNumber ?? '', mono: true });
  const issued = textInput({ type: 'date', value: money.issueDate ?? '' });
  const due = textInput({ type: 'date', value: money.due ?? '' });
  // An invoice may name no day, such as "on receipt".
  const [issuedBefore, dueBefore] = [issued.value, due.value];
  formSheet({
    width: 440,
    title: canFillIn(bill) ? 'Fill in the bill' : 'Correct the bill',
    body: [
      state === 'approved' && sheetNote('Another amount, payee or number is approved anew before it is paid.'),
      !locked.payee && field('Payee', name),
      !locked.payee && field('IBAN', iban, { hint: 'Without an account it cannot be approved' }),
      !locked.payee && field('Account number', number, { hint: 'For a payee who has no IBAN' }),
      !locked.amount && fieldGrid(2, field('Amount', amount), field('Currency', currency)),
      !locked.amount && field('Invoice number', invoice),
      !locked.amount && fieldGrid(2, field('Invoice date', issued), field('Due', due)),
    ],
    onSubmit() {
      const [payeeName, account] = [name.value.trim(), normalizeIban(iban.value)];
      const accountNumber = number.value.trim();
      const typed = typedHundredths(amount.value, currency.value, { allowSign: true });
      if (!locked.payee && !payeeName) return { error: 'Say who is to be paid.', field: name };
      if (!locked.payee && iban.value.trim() && !account) return { error: 'That is not a valid IBAN.', field: iban };
      if (!locked.payee && accountNumber && !ACCOUNT_NUMBER.test(accountNumber)) {
        return { error: 'That is not an account number.', field: number };
      }
      if (!locked.amount && typed === null) return { error: 'Type the amount like 1,250.00.', field: amount };
      const fields = {
        ...(!locked.payee && {
          payee: {
            name: payeeName,
            ...((account || payee.iban) && { iban: account }),
            // It belongs to the account that was read.
            ...(account !== normalizeIban(payee.iban ?? '') && { bic: null }),
            ...(accountNumber && { account_number: accountNumber }),
          },
        }),
        ...(!locked.amount && {
          money: {
            amount: String(typed),
            currency: currency.value,
            invoice_number: invoice.value.trim() || null,
            ...(issued.value !== issuedBefore && { issue_date: issued.value || null }),
            ...(due.value !== dueBefore && { due: due.value || null }),
          },
        }),
      };
      return save({ rev, fields });
    },
  });
}
