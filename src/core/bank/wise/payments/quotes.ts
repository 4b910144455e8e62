/*
 * Asks Wise what a payment costs. The payment sheet uses getPaymentQuote, which falls back to an
 * indicative quote when Wise gives none, while creating a transfer uses createQuote directly and
 * needs the quote's id. Both send the same body, so the sheet prices the payment on the terms it
 * is later made with.
 */
import { roundMoney } from '#shared/money';
import type { PaymentDraft } from '#shared/payment-draft';
import { type JsonRecord, numberOr, numberOrNull, record, records, text } from '#shared/values';
import { indicativeQuote } from '../../connector';
import type { PaymentQuote } from '../../records';
import type { WiseApi } from '../api';
import { paymentsMode, profileId } from '../secrets';

/** The beneficiary gets the whole amount; Wise's fee comes on top. */
function quoteBody({ type, currency, amount }: PaymentDraft): object {
  return {
    sourceCurrency: currency,
    targetCurrency: currency,
    targetAmount: roundMoney(amount, currency),
    payOut: type === 'swift' ? 'SWIFT' : 'BANK_TRANSFER',
    preferredPayIn: 'BALANCE',
  };
}

function pickPayOption(quote: JsonRecord): JsonRecord {
  // Paying from the balance is preferred, then the first option still enabled. With none, the
  // empty record makes the fee null instead of throwing.
  const offered = records(quote.paymentOptions).filter(({ disabled }) => !disabled);
  return offered.find(({ payIn }) => payIn === 'BALANCE') ?? offered[0] ?? {};
}

/**
 * Failures pass through here, since a transfer cannot be made without a quote.
 */
export async function createQuote(api: WiseApi, mcId: number, draft: PaymentDraft): Promise<JsonRecord> {
  return record(await api.call(mcId, 'POST', `/v3/profiles/${profileId(mcId)}/quotes`, quoteBody(draft)));
}

/** Never fails, so that the payment sheet works without a price. */
export async function getPaymentQuote(api: WiseApi, mcId: number, draft: PaymentDraft): Promise<PaymentQuote> {
  const isTransfer = draft.type === 'sepa' || draft.type === 'swift';
  // An internal move needs no quote, so Wise is not asked about it.
  const quote = isTransfer && (await createQuote(api, mcId, draft).catch(() => null));
  if (!quote) return indicativeQuote(draft);
  const option = pickPayOption(quote);
  return {
    fee: numberOrNull(record(option.fee).total),
    feeCurrency: draft.currency,
    rate: numberOr(quote.rate, 1),
    receiveAmount: numberOrNull(option.targetAmount) ?? numberOrNull(quote.targetAmount),
    receiveCurrency: draft.currency,
    quoteId: text(quote.id) || null,
    expiresAt: text(quote.expirationTime) || null,
    // The owner chooses in Wise how to pay, and the fee follows that choice.
    indicative: paymentsMode(mcId) === 'bank_app',
  };
}
