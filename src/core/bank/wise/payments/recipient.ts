/** Wise pays only a recipient account that it knows, so each beneficiary is found or created first. */
import { compactIban } from '#shared/iban';
import type { PaymentDraft } from '#shared/payment-draft';
import { type JsonRecord, record, records } from '#shared/values';
import { refusedPayment, sameName } from '../../api-connector/payments';
import { ibanCountry } from '../../api-connector/rows';
import type { WiseApi } from '../api';
import { recipientInfo } from '../ledger/transfers';

/**
 * Names are compared in lower case and without dots, so an entry must be written that way to
 * match.
 */
const BUSINESS_WORDS = new Set(
  `ltd limited llc inc gmbh ag sa srl sl bv nv sarl sas oy ab aps doo plc co company corp holding holdings group
  yacht marine service services charter management`.split(/\s+/),
);

function legalTypeOf(name: string): 'BUSINESS' | 'PRIVATE' {
  // Dots go before the split, or "S.A." would fall apart into "s" and "a". "Riviera S.A." becomes
  // "riviera sa", whose second word marks a business. Whole words are compared, so "Salma" does
  // not match "sa".
  const bare = name.replaceAll('.', '').toLowerCase();
  return bare.split(/[^\p{L}\p{N}]+/u).some((word) => BUSINESS_WORDS.has(word)) ? 'BUSINESS' : 'PRIVATE';
}

function recipientDetails(name: string, iban: string, draft: PaymentDraft): object {
  // The address is sent only when the draft gives at least one of these; the country, taken from
  // the IBAN, is not enough by itself.
  const place = {
    city: draft.beneficiaryCity || undefined,
    postCode: draft.beneficiaryZip || undefined,
    firstLine: draft.beneficiaryAddress || undefined,
  };
  return {
    legalType: legalTypeOf(name),
    IBAN: iban,
    BIC: compactIban(draft.beneficiaryBic) || undefined,
    ...(Object.values(place).some(Boolean) && { address: { country: ibanCountry(iban), ...place } }),
  };
}

/** A failed search does no harm: the recipient is then made once more. */
async function activeRecipients(api: WiseApi, mcId: number, profile: number, currency: string) {
  const query = new URLSearchParams({ profileId: String(profile), currency, active: 'true', size: '20' });
  return records(record(await api.get(mcId, `/v2/accounts?${query}`).catch(() => null)).content);
}

export async function ensureRecipient(
  api: WiseApi,
  mcId: number,
  profile: number,
  draft: PaymentDraft,
): Promise<JsonRecord> {
  const { currency } = draft;
  const name = draft.beneficiaryName?.trim();
  const iban = compactIban(draft.beneficiaryIban);
  if (!name || !iban) throw refusedPayment('Beneficiary name and IBAN are required.', 'PAYMENT_INVALID');
  // Both the IBAN and the name must match. A known IBAN under another name gets a recipient of its
  // own.
  const known = (await activeRecipients(api, mcId, profile, currency)).find((recipient) => {
    const info = recipientInfo(recipient);
    return info.account?.toUpperCase() === iban && sameName(info.name ?? '', name);
  });
  if (known) return known;
  const details = recipientDetails(name, iban, draft);
  const recipient = { currency, type: 'iban', profile, accountHolderName: name, details };
  // Unlike the search, a failure here reaches the caller, and the payment stops before a transfer
  // is requested.
  return record(await api.call(mcId, 'POST', '/v1/accounts', recipient));
}
