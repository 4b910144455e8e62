/** Revolut pays only a counterparty that it knows, so each beneficiary is found or created first. */
import { compactIban } from '#shared/iban';
import type { PaymentDraft } from '#shared/payment-draft';
import { record, records, text } from '#shared/values';
import { sameName } from '../../api-connector/payments';
import { ibanCountry } from '../../api-connector/rows';
import { WebbankError } from '../../errors';
import type { RevolutApi } from '../api';
import { type Counterparty, parseCounterparty } from '../ledger/answers';

/**
 * The look-arounds stand in for \b, which knows only ASCII letters: with \b, the "as" in "Åas"
 * would count as a company word. Here a word counts only with no letter or digit of any script
 * beside it.
 */
const COMPANY_RE =
  /(?<![\p{L}\p{N}])(ltd|limited|llc|inc|gmbh|ag|s\.?a|s\.?r\.?l|s\.?l|b\.?v|n\.?v|sarl|sas|oy|ab|as|aps|d\.?o\.?o|plc|co|company|corp|holdings?|group|yacht|marine|services?|charter|management)(?![\p{L}\p{N}])/iu;

interface Receiver {
  counterparty_id: string;
  account_id: string;
}

/**
 * The IBAN is already in compact form here, because accountWith compares it as it stands.
 */
interface Beneficiary {
  name: string;
  iban: string;
  bic?: string;
}

/**
 * "Anna Maria Berg" has three words and no company word, so it is an individual. "Halcyon Marine"
 * is a company by its second word, and a single word or a name of five words is a company by its
 * length.
 */
export function nameKind(name: string): 'company' | 'individual' {
  const words = name.trim().split(/\s+/).length;
  return !COMPANY_RE.test(name) && words >= 2 && words <= 4 ? 'individual' : 'company';
}

/**
 * "Anna Maria Berg" becomes "Anna Maria" and "Berg"; a single word would fill both fields.
 */
function splitName(name: string): { first_name: string; last_name: string } {
  const words = name.split(/\s+/);
  return { first_name: words.slice(0, -1).join(' ') || name, last_name: words.at(-1) ?? name };
}

/**
 * Only the account's side is compacted, so the caller must pass a compact IBAN.
 */
function accountWith({ accounts }: Counterparty, iban: string) {
  return accounts.find((account) => compactIban(account.iban) === iban);
}

/** A failed search does no harm: Revolut answers a second creation with the counterparty that it has. */
async function findCounterparty(api: RevolutApi, mcId: number, { name, iban, bic }: Beneficiary) {
  const query = new URLSearchParams({ iban, ...(bic && { bic }), limit: '100' });
  // Each result is checked again for its IBAN and name. A deleted counterparty, or one with this
  // IBAN under a different name, does not count as found, and the caller goes on to create one.
  return records(await api.get(mcId, `/counterparties?${query}`).catch(() => []))
    .map(parseCounterparty)
    .find((each) => each.state !== 'deleted' && accountWith(each, iban) && sameName(each.name ?? '', name));
}

function newCounterparty({ name, iban, bic }: Beneficiary, draft: PaymentDraft): object {
  const country = ibanCountry(iban);
  const place = {
    street_line1: draft.beneficiaryAddress || undefined,
    city: draft.beneficiaryCity || undefined,
    postcode: draft.beneficiaryZip || undefined,
  };
  return {
    bank_country: country,
    currency: draft.currency,
    iban,
    bic,
    ...(nameKind(name) === 'company' ? { company_name: name } : { individual_name: splitName(name) }),
    // Revolut refuses an address without its postcode.
    ...(place.postcode && { address: { ...place, country } }),
  };
}

/**
 * A refusal that names an existing counterparty in its params is an answer too: that one is
 * fetched and returned as if it had just been created.
 */
async function createCounterparty(api: RevolutApi, mcId: number, body: object): Promise<Counterparty> {
  const answer = await api.call(mcId, 'POST', '/counterparty', body).catch((error) => {
    // False for another kind of error and empty when no id is given; in both cases the error is
    // thrown on.
    const existingId = error instanceof WebbankError && text(record(record(error.body).params).counterparty_id);
    if (!existingId) throw error;
    return api.get(mcId, `/counterparty/${encodeURIComponent(existingId)}`);
  });
  return parseCounterparty(record(answer));
}

/**
 * Checks the draft, looks for the counterparty, creates it only if none is found, and then settles
 * which of its accounts is paid. It throws before anything is sent when the name or IBAN is
 * missing.
 */
export async function ensureCounterparty(api: RevolutApi, mcId: number, draft: PaymentDraft): Promise<Receiver> {
  const name = draft.beneficiaryName?.trim();
  const iban = compactIban(draft.beneficiaryIban);
  if (!name || !iban) throw new WebbankError('Beneficiary name and IBAN are required.', 400, 'PAYMENT_INVALID');
  // A blank BIC becomes undefined, which keeps it out of the search query.
  const beneficiary = { name, iban, bic: compactIban(draft.beneficiaryBic) || undefined };
  const counterparty =
    (await findCounterparty(api, mcId, beneficiary)) ??
    (await createCounterparty(api, mcId, newCounterparty(beneficiary, draft)));
  // The first account stands in when none lists this IBAN, which is why its own IBAN is compared
  // again below before its id is returned.
  const account = accountWith(counterparty, iban) ?? counterparty.accounts[0];
  if (!account) {
    throw new WebbankError('Revolut created the counterparty without a bank account.', 502, 'PAYMENT_INVALID');
  }
  // The owner approved this IBAN, so the money goes to no other.
  if (account.iban && compactIban(account.iban) !== iban) {
    throw new WebbankError(
      'Revolut knows this beneficiary under another IBAN — check it there.',
      400,
      'PAYMENT_INVALID',
    );
  }
  return { counterparty_id: counterparty.id, account_id: account.id };
}
