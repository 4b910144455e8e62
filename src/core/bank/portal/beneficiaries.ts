/** What the portal knows of the two ends of a transfer. */
import { perRun } from '#core/base/lifecycle';
import { areAccountsUnconfirmed, loadWalletAccounts } from '#core/ledger/wallets';
import { appMeta, bestEffort } from '#core/store/settings';
import type { WalletAccount } from '#shared/bank-records';
import { isRecent, now } from '#shared/clock';
import { DAY_MS } from '#shared/days';
import { compactIban } from '#shared/iban';
import { isOneOf, numberOr, numberOrNull, parseJson, record, text, textOrNull } from '#shared/values';
import { ibanCountry, untoldBank } from '../api-connector/rows';
import { bankStatusOf, listed } from '../errors';
import type { BeneficiaryBankInfo, InternalRecipient } from '../records';
import { budgetHost, whyNoRoom } from '../request-budget';
import { BUDGET } from '../request-budget/refusals';
import { getAccounts } from './accounts';
import { withQuery } from './paths';
import { call } from './session';

/** In this time a bank may move, or be taken over. */
const BANK_KEPT_MS = 90 * DAY_MS;

/** What the bank has said of an IBAN. Suppliers and the crew are paid each month, and each request is one less for a payment. */
const bankOfPayee = (mcId: number, iban: string) => bestEffort(appMeta(`payee_bank:${budgetHost(mcId)}:${iban}`));

function knownBank(mcId: number, iban: string): BeneficiaryBankInfo | null {
  const { at, info } = record(parseJson(bankOfPayee(mcId, iban).get()));
  return isRecent(numberOr(at, 0), BANK_KEPT_MS) ? (info as BeneficiaryBankInfo) : null;
}

/** How many requests `lookupBeneficiaryBank` takes. */
export function requestsForBank(mcId: number, iban: string): number {
  if (knownBank(mcId, iban)) return 0;
  return dictionaries().has(budgetHost(mcId)) ? 1 : 2;
}

/** After the bank has refused a payment, which may be for what is known here of the payee's bank. */
export function forgetBank(mcId: number, iban: string): void {
  if (knownBank(mcId, iban)) bankOfPayee(mcId, iban).set('');
}

async function getBeneficiaryBankInfo(mcId: number, iban: string) {
  const path = withQuery('/api/client/transfer/outgoing/beneficiary-bank-information', { iban });
  const answer = record(await call(mcId, path));
  return {
    bic: text(answer.bic),
    bankName: text(answer.bankName),
    bankAddress: text(answer.bankAddress),
    city: text(answer.city),
    zipCode: text(answer.zipCode),
    supportedSystems: Array.isArray(answer.supportedSystems) ? answer.supportedSystems.map(text) : ['SCT'],
    isInternalRecipient: answer.isInternalRecipient === true,
  };
}

/** The bank's own ids of the countries. */
interface CountryDictionary {
  isoToId: Map<string, number>;
  idToName: Map<number, string>;
}

const dictionaries = perRun(() => new Map<string, CountryDictionary>());

/** Read once in a run. */
async function countryDict(mcId: number): Promise<CountryDictionary> {
  const kept = dictionaries().get(budgetHost(mcId));
  if (kept) return kept;
  const { countries } = record(await call(mcId, '/api/client/dictionary/countries'));
  const dictionary: CountryDictionary = { isoToId: new Map(), idToName: new Map() };
  for (const country of listed(countries)) {
    const id = numberOrNull(country.id);
    if (id === null) continue;
    dictionary.isoToId.set(text(country.abbreviation).toUpperCase(), id);
    if (country.name) dictionary.idToName.set(id, text(country.name));
  }
  dictionaries().set(budgetHost(mcId), dictionary);
  return dictionary;
}

export async function countryIdForIban(mcId: number, iban: string): Promise<number | null> {
  const country = ibanCountry(iban);
  return country ? ((await countryDict(mcId)).isoToId.get(country) ?? null) : null;
}

/** The country's id and name stay null when the dictionary cannot be read. */
export async function lookupBeneficiaryBank(mcId: number, written: string): Promise<BeneficiaryBankInfo> {
  const iban = compactIban(written);
  const known = knownBank(mcId, iban);
  if (known) return known;
  const facts = await getBeneficiaryBankInfo(mcId, iban);
  const countryId = await countryIdForIban(mcId, iban).catch(() => null);
  const countryName = countryId === null ? null : textOrNull((await countryDict(mcId)).idToName.get(countryId));
  const info = { ...facts, countryId, countryName, countryIso: ibanCountry(iban) };
  if (info.bic && countryId !== null) bankOfPayee(mcId, iban).set(JSON.stringify({ at: now(), info }));
  return info;
}

/** For the form of a payment. One that has to wait for further requests doesn't take them from others before it can be sent. */
export async function lookupForForm(mcId: number, iban: string): Promise<BeneficiaryBankInfo> {
  const isWaiting = requestsForBank(mcId, compactIban(iban)) > 0 && whyNoRoom(mcId, BUDGET.perPayment) !== null;
  return isWaiting ? untoldBank(iban) : lookupBeneficiaryBank(mcId, iban);
}

/** An account keeps its id and its currency, so one that was ever read needs no request. */
export async function findAccount(mcId: number, number: string): Promise<WalletAccount | undefined> {
  const isMeant = (account: WalletAccount) => account.number === number;
  const known = areAccountsUnconfirmed(mcId) ? undefined : loadWalletAccounts(mcId)?.find(isMeant);
  return numberOrNull(known?.id) === null ? (await getAccounts(mcId)).find(isMeant) : known;
}

/** With these the bank says that it knows no such account. After anything else nobody knows. */
const UNKNOWN_ACCOUNT = [400, 404, 422];

/** A number that the bank cannot be asked about counts as not found. */
export async function lookupInternalRecipient(
  mcId: number,
  fromAccount: string,
  written: string,
): Promise<InternalRecipient> {
  const senderId = numberOrNull((await findAccount(mcId, fromAccount))?.id);
  const number = written.replace(/\s+/g, '');
  if (senderId === null || !number) return { found: false, currency: null };
  const query = { 'sender-account-id': senderId, number };
  const path = withQuery('/api/client/transfer/internal/account-identification', query);
  const answer = await call(mcId, path).catch((error: unknown) => {
    if (isOneOf(bankStatusOf(error), UNKNOWN_ACCOUNT)) return null;
    throw error;
  });
  const { account } = record(answer);
  return { found: Boolean(account), currency: textOrNull(record(record(account).currency).name) };
}
