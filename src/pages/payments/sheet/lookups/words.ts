/** What the payment form makes of the answers of its lookups. */

import type { BeneficiaryBankInfo, InternalRecipient, PaymentQuote } from '#core/bank/records';
import type { PayDirectoryAnswer } from '#core/payments/directory';
import type { Tone } from '#pages/kit/tone';
import { groupIban } from '#shared/iban';
import type { PaymentDraft } from '#shared/payment-draft';
import { joinPresent } from '#shared/text';
import { isKeyOf } from '#shared/values';
import { plainAmount } from '#shared/written-money';
import type { FormTexts } from '../form/model';

/** A line of the form: plain, or a chip when it has a tone. */
export interface Note {
  text: string;
  tone?: Tone;
}

export type BankFields = Pick<FormTexts, 'bank' | 'bic' | 'address' | 'city' | 'zip'>;

/** The bank's answer fills only fields that are empty, and an address only as a whole: nobody lives in their street in its city. */
export function ibanLookupFills(fields: BankFields, info: BeneficiaryBankInfo, isLocked: boolean): Partial<BankFields> {
  const place = [
    ['address', info.bankAddress],
    ['city', info.city],
    ['zip', info.zipCode],
  ] as const;
  const isPlaceTyped = place.some(([name]) => fields[name].trim());
  const found = [['bank', info.bankName], ['bic', info.bic], ...(isPlaceTyped ? [] : place)] as const;
  return isLocked ? {} : Object.fromEntries(found.filter(([name, value]) => value && !fields[name].trim()));
}

/** Empties the fields that still hold what a lookup put into them. */
export function withoutFills(fields: BankFields, fills: Partial<BankFields>): Partial<BankFields> {
  const untouched = Object.entries(fills).filter(([name, value]) => isKeyOf(name, fields) && fields[name] === value);
  return Object.fromEntries(untouched.map(([name]) => [name, '']));
}

export function countryWords({ bankName, countryName, countryIso, countryId }: BeneficiaryBankInfo): string {
  const country = `Country: ${countryName || countryIso || '—'} (from the IBAN)`;
  return joinPresent([country, countryId === null && bankName !== null && 'not recognised — check the IBAN']);
}

export function bankNote({ bankName, city, isInternalRecipient }: BeneficiaryBankInfo): Note | null {
  if (bankName === null) return null;
  return bankName
    ? { text: joinPresent([bankName, city, isInternalRecipient && 'internal (same bank)']), tone: 'ok' }
    : { text: 'Bank not found for this IBAN — check it, or enter the bank manually.', tone: 'warn' };
}

/**
 * The directory's answer for a payment in `currency`. It writes over what the fields held: the BIC of an earlier payee
 * must not go out with this one's IBAN.
 */
export function directoryReading(
  answer: PayDirectoryAnswer,
  currency: string,
): { note: Note; fills: Partial<FormTexts> | null } {
  const accounts = answer.found ? answer.accounts : [];
  const inCurrency = accounts.find((each) => each.currency?.toUpperCase() === currency);
  const account = inCurrency ?? accounts[0];
  if (!answer.found || !account) {
    const text =
      !answer.found && answer.external
        ? 'This Tolvik UID isn’t in the directory yet — ask them to publish their account, or enter the payee’s details manually.'
        : 'No published details for this UID — publish that account to the directory first, or enter the details manually.';
    return { note: { text, tone: 'warn' }, fills: null };
  }
  const doubt = inCurrency ? '' : `, none in ${currency || 'this currency'} — check this is the right one`;
  const found = joinPresent([
    'Tolvik directory',
    answer.holderName || 'account',
    groupIban(account.iban),
    accounts.length > 1 && `${accounts.length} accounts published${doubt}`,
  ]);
  return {
    note: { text: `${found} — confirm the IBAN with your payee before you sign`, tone: 'ok' },
    fills: {
      name: answer.holderName || undefined,
      iban: account.iban,
      bic: account.bic ?? '',
      bank: account.bankName ?? '',
    },
  };
}

export function recipientNote({ found, currency }: InternalRecipient): Note {
  if (!found) return { text: 'Recipient account not found — check the number', tone: 'warn' };
  const account = joinPresent(['Recipient account found', currency]);
  return { text: `${account} — the name is confirmed by the bank when you sign`, tone: 'ok' };
}

export function quoteWords(quote: PaymentQuote, { sellCurrency, buyCurrency, currency }: PaymentDraft): string {
  const { fee, rate, receiveAmount } = quote;
  return joinPresent(
    [
      sellCurrency && buyCurrency && `Converting ${sellCurrency} → ${buyCurrency}.`,
      fee !== null && `Fee ${plainAmount(fee, quote.feeCurrency ?? currency)}`,
      rate !== null && `Rate ${rate}`,
      receiveAmount !== null && `Recipient gets ${plainAmount(receiveAmount, quote.receiveCurrency)}`,
      (quote.indicative || fee === null) && 'Exact fee is shown by the bank at authorisation.',
    ],
    '  ·  ',
  );
}
