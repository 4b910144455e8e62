/** What the portal knows of the two ends of a transfer. */
import { perRun } from '#core/base/lifecycle';
import type { WalletAccount } from '#shared/bank-records';
import { isRecent, now } from '#shared/clock';
import { HOUR_MS } from '#shared/days';
import { compactIban } from '#shared/iban';
import { isOneOf, numberOrNull, record, text, textOrNull } from '#shared/values';
import { ibanCountry } from '../api-connector/rows';
import { bankStatusOf, listed } from '../errors';
import { readCache } from '../read-cache';
import type { BeneficiaryBankInfo, InternalRecipient } from '../records';
import { getAccounts } from './accounts';
import { withQuery } from './paths';
import { call } from './session';

interface CountryDictionary {
  isoToId: Map<string, number>;
  idToName: Map<number, string>;
}

export type BankFacts = Omit<BeneficiaryBankInfo, 'countryId' | 'countryName' | 'countryIso'>;

/** By IBAN. Between the payment's form and its sending, nothing of this changes. */
const banksOfPayees = perRun(() => new Map<string, { at: number; facts: BankFacts }>());
const BANK_KEPT_MS = HOUR_MS;

const dictionaries = perRun(() => new Map<number, CountryDictionary>());

export async function getBeneficiaryBankInfo(mcId: number, iban: string): Promise<BankFacts> {
  const key = `${mcId} ${iban}`;
  const kept = banksOfPayees().get(key);
  if (kept && isRecent(kept.at, BANK_KEPT_MS)) return kept.facts;
  const path = withQuery('/api/client/transfer/outgoing/beneficiary-bank-information', { iban });
  const answer = record(await call(mcId, path));
  const facts = {
    bic: text(answer.bic),
    bankName: text(answer.bankName),
    bankAddress: text(answer.bankAddress),
    city: text(answer.city),
    zipCode: text(answer.zipCode),
    supportedSystems: Array.isArray(answer.supportedSystems) ? answer.supportedSystems.map(text) : ['SCT'],
    isInternalRecipient: answer.isInternalRecipient === true,
  };
  if (facts.bic) banksOfPayees().set(key, { at: now(), facts });
  return facts;
}

/** The bank's own ids of the countries, read once in a run. */
async function countryDict(mcId: number): Promise<CountryDictionary> {
  const kept = dictionaries().get(mcId);
  if (kept) return kept;
  const dictionary: CountryDictionary = { isoToId: new Map(), idToName: new Map() };
  for (const country of listed(record(await call(mcId, '/api/client/dictionary/countries')).countries)) {
    const id = numberOrNull(country.id);
    if (id === null) continue;
    dictionary.isoToId.set(text(country.abbreviation).toUpperCase(), id);
    if (country.name) dictionary.idToName.set(id, text(country.name));
  }
  dictionaries().set(mcId, dictionary);
  return dictionary;
}

export async function countryIdForIban(mcId: number, iban: string): Promise<number | null> {
  const country = ibanCountry(iban);
  return country ? ((await countryDict(mcId)).isoToId.get(country) ?? null) : null;
}

/** The country's id and name stay null when the dictionary cannot be read. */
export async function lookupBeneficiaryBank(mcId: number, written: string): Promise<BeneficiaryBankInfo> {
  const iban = compactIban(written);
  const facts = await getBeneficiaryBankInfo(mcId, iban);
  const countryId = await countryIdForIban(mcId, iban).catch(() => null);
  const countryName = countryId === null ? null : ((await countryDict(mcId)).idToName.get(countryId) ?? null);
  return { ...facts, countryId, countryName, countryIso: ibanCountry(iban) };
}

/** An account keeps its id and its currency, so one that was read in this run needs no request. */
export async function findAccount(mcId: number, number: string): Promise<WalletAccount | undefined> {
  const isMeant = (account: WalletAccount) => account.number === number;
  return readCache().accountsByClient.find(mcId)?.find(isMeant) ?? (await getAccounts(mcId)).find(isMeant);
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
