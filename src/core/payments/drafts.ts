/** Making and checking a payment draft. */
import { ibanCountry, SEPA_IBAN_COUNTRIES } from '#core/bank/api-connector/rows';
import type { StoredDocument } from '#core/documents/ingest/stored';
import { otherCurrencyOf } from '#core/ledger/wallets';
import { hasDayShape } from '#shared/days';
import { hasIbanShape, isMistypedIban, MISTYPED_IBAN } from '#shared/iban';
import { namesNumber } from '#shared/papers/invoice-numbers';
import type { PaymentDraft, PaymentType, ScheduleFrequency } from '#shared/payment-draft';
import { isKeyOf, isOneOf, text } from '#shared/values';

const FREQUENCIES: readonly ScheduleFrequency[] = ['once', 'weekly', 'monthly', 'quarterly', 'yearly'];

/** Whether the draft has the problem, and its sentence. */
type Check = [fails: boolean, problem: string];

/** Papers name the BIC within SEPA too, where a SWIFT transfer only costs more. */
export function transferType(
  currency: string | null,
  { iban, bic }: Record<'iban' | 'bic', string | null>,
): 'sepa' | 'swift' {
  // The currency may come in small letters. A missing or unreadable IBAN gives an empty country,
  // which the set does not hold, so such a payee counts as outside SEPA.
  const isWithinSepa = text(currency).toUpperCase() === 'EUR' && SEPA_IBAN_COUNTRIES.has(ibanCountry(iban) ?? '');
  // Euros to a SEPA country go as sepa even with a BIC, and dollars with a BIC as swift. Dollars
  // without a BIC stay sepa, since the swift checks would refuse them for the lack of one.
  return bic && !isWithinSepa ? 'swift' : 'sepa';
}

/** Tax offices, and some firms, know what is paid by the reference that their paper gives, and by nothing else. */
function referenceOf({
  paymentReference: given,
  paymentNarrative: words,
  invoiceNumber,
}: StoredDocument): string | null {
  // With the reference 4711 and the words "Tax for May" this gives "4711, Tax for May". Words that
  // already name the reference are kept alone, so that it does not appear twice.
  if (given && words && !namesNumber(words, given)) return `${given}, ${words}`;
  return words || given || invoiceNumber || null;
}

/**
 * Nothing is refused here. An unread total becomes 0 and an unread currency an empty text, and
 * validateDraft reports both.
 */
export function draftFromInvoice(document: StoredDocument, fromAccount: string, type: PaymentType): PaymentDraft {
  const { vendor } = document;
  return {
    type,
    fromAccount,
    amount: document.total ?? 0,
    currency: text(document.currency).toUpperCase(),
    reference: referenceOf(document),
    beneficiaryName: vendor.name,
    beneficiaryIban: vendor.iban,
    beneficiaryBic: vendor.bic,
    beneficiaryBank: vendor.bankName,
    beneficiaryAddress: vendor.address,
    sourceInvoiceId: document.id,
  };
}

function payeeChecks({ beneficiaryName, beneficiaryIban }: PaymentDraft): Check[] {
  const iban = text(beneficiaryIban);
  return [
    [!beneficiaryName, 'Beneficiary name is required.'],
    [!hasIbanShape(iban), 'A valid beneficiary IBAN is required.'],
    [isMistypedIban(iban), MISTYPED_IBAN],
  ];
}

function scheduleChecks({ scheduleFrequency, scheduleStart: start, scheduleEnd: end }: PaymentDraft): Check[] {
  // The days are compared when both are there, so an order without an end is open-ended, and a
  // missing start gives one sentence, not two.
  return [
    [!isOneOf(scheduleFrequency, FREQUENCIES), 'Choose how often the payment repeats.'],
    [!hasDayShape(text(start)), 'A valid start date is required.'],
    [!!start && !!end && end < start, 'The end date is before the start date.'],
  ];
}

/**
 * The record type demands checks for each PaymentType, and validateDraft takes the keys as the
 * list of known kinds. A new kind therefore needs its entry here, even an empty list.
 */
const TYPE_CHECKS: Record<PaymentType, (draft: PaymentDraft) => Check[]> = {
  sepa: payeeChecks,
  swift: (draft) => [
    ...payeeChecks(draft),
    [!draft.beneficiaryBic, 'A BIC / SWIFT code is required for an international payment.'],
  ],
  // The second check asks for toAccount first. Otherwise a draft with neither account would also
  // be told that the two are the same.
  internal: ({ fromAccount, toAccount }) => [
    [!toAccount, 'Enter the recipient Tolvik account number.'],
    [!!toAccount && toAccount === fromAccount, 'The recipient account must differ from the sending account.'],
  ],
  card_topup: ({ toCardId }) => [[!toCardId, 'Choose the card to top up.']],
  fx: ({ fromAccount, toAccount, sellCurrency, buyCurrency }) => [
    [!toAccount, 'Choose the account to convert into.'],
    [!!toAccount && toAccount === fromAccount, 'The sell and buy accounts must differ.'],
    [!!sellCurrency && sellCurrency === buyCurrency, 'A conversion needs two different currencies.'],
  ],
  standing_order: (draft) => [...payeeChecks(draft), ...scheduleChecks(draft)],
};

export function currencyRefusal(mcId: number, { fromAccount, currency }: PaymentDraft): string | null {
  const other = otherCurrencyOf(mcId, fromAccount, currency);
  if (!other) return null;
  return `This payment is in ${currency}, and its account in ${other}, which the bank does not convert — pay from an account in ${currency}, or in the bank’s own app.`;
}

/** Every problem of the draft, so that the person sees them all at once. */
export function validateDraft(draft: PaymentDraft): string[] {
  // NaN and infinity fail the first check along with zero and negative amounts. The kind is tested
  // again before its checks are looked up, as calling those of an unknown kind would throw instead
  // of giving a sentence.
  const checks: Check[] = [
    [!(Number.isFinite(draft.amount) && draft.amount > 0), 'Amount must be greater than zero.'],
    [!/^[A-Z]{3}$/.test(text(draft.currency)), 'A valid 3-letter currency is required.'],
    [!draft.fromAccount, 'Choose an account to pay from.'],
    [!isKeyOf(draft.type, TYPE_CHECKS), 'Choose the kind of payment.'],
    ...(isKeyOf(draft.type, TYPE_CHECKS) ? TYPE_CHECKS[draft.type](draft) : []),
  ];
  return checks.filter(([fails]) => fails).map(([, problem]) => problem);
}

/** Said before anybody reviews the payment or the owner is asked: the bank's refusal would end one that was approved. */
export function problemIn(mcId: number, draft: PaymentDraft): string | null {
  // A draft without problems joins to an empty text, and then the account's currency is compared.
  // So currencyRefusal gets a draft whose account and currency have passed their checks.
  return validateDraft(draft).join(' ') || currencyRefusal(mcId, draft);
}
