/** Who holds the portal relation, and the accounts and cards it has. A read that fails answers the last known copy. */
import { perRun } from '#core/base/lifecycle';
import { oneMainAccount } from '#core/ledger/wallet-identity';
import {
  loadCardBalance,
  loadWalletAccounts,
  loadWalletCards,
  saveCardBalance,
  saveWalletCards,
} from '#core/ledger/wallets';
import type { BankMoney, WalletAccount, WalletCard } from '#shared/bank-records';
import { isRecent, now, nowIso } from '#shared/clock';
import { HOUR_MS } from '#shared/days';
import { isRecord, type JsonRecord, numberOr, record, records, text, textOrNull } from '#shared/values';
import { listed, WebbankError } from '../errors';
import { extractHolderIdentity } from '../holder-identity';
import { keepAccounts } from '../keep-accounts';
import { clearError, copyOrThrow, readCache, recordError } from '../read-cache';
import type { BankId, FundingInstruction, HolderIdentity } from '../records';
import { apiPath, bankIdOf } from './paths';
import { call } from './session';

const PROFILE_BODY_TTL_MS = 60_000;
const PRIMED_TTL_MS = 60_000;
const KNOWN_CARDS_MS = HOUR_MS;

/**
 * Each map is keyed by managed client. `resetSessionReads` walks over all the maps in this object,
 * so one added here is cleared with the rest, provided that it has the same key.
 */
const sessionReads = perRun(() => ({
  profileIdCache: new Map<number, string>(),
  profileBodyCache: new Map<number, { at: number; body: unknown }>(),
  primedAccounts: new Map<number, { at: number; accounts: WalletAccount[] }>(),
}));

/** Forgets what was read of the holder, since the next session may be another's. */
export function resetSessionReads(mcId: number): void {
  for (const reads of Object.values(sessionReads())) reads.delete(mcId);
}

/**
 * With `fresh` the kept body is passed over, but the new one is still kept for later callers.
 */
export async function getProfile(mcId: number, options: { fresh?: boolean } = {}): Promise<unknown> {
  const { profileIdCache, profileBodyCache } = sessionReads();
  const kept = profileBodyCache.get(mcId);
  if (kept && !options.fresh && isRecent(kept.at, PROFILE_BODY_TTL_MS)) return kept.body;

  const body = await call(mcId, '/api/client/v3/profile');
  const { profileId } = record(body);
  // The id has a map of its own without an age limit, so it outlives the body's 60 seconds and
  // lasts until the session's reads are reset.
  if (profileId) profileIdCache.set(mcId, text(profileId));
  // An empty or plain text answer is returned but not kept, so the next call asks again.
  if (isRecord(body) || Array.isArray(body)) profileBodyCache.set(mcId, { at: now(), body });
  return body;
}

/** The id under which the portal lists the holder's accounts and payments. */
export async function ensureProfileId(mcId: number): Promise<string> {
  // Asks for the profile only when no id is kept, and even then `getProfile` may answer from its
  // recent body.
  const profileId = sessionReads().profileIdCache.get(mcId) ?? record(await getProfile(mcId)).profileId;
  if (!profileId) throw new WebbankError('Bank: profile has no profileId', 500);
  return text(profileId);
}

export async function getHolderIdentity(mcId: number): Promise<HolderIdentity> {
  return extractHolderIdentity(await getProfile(mcId));
}

/** Hands in a list that was just read, so that the next `getAccounts` costs no request. */
export function primeAccounts(mcId: number, accounts: WalletAccount[]): void {
  sessionReads().primedAccounts.set(mcId, { at: now(), accounts });
}

/** Before money moves, since the list would hide it. */
export function forgetPrimedAccounts(mcId: number): void {
  sessionReads().primedAccounts.delete(mcId);
}

/** With `strict`, a session that has ended fails the read in place of answering a copy. */
export async function getAccounts(mcId: number, options: { strict?: boolean } = {}): Promise<WalletAccount[]> {
  const primed = sessionReads().primedAccounts.get(mcId);
  // Removed before its age is looked at, so a primed list serves one call at most. The call after
  // that asks the bank, whether the list was used or had grown too old.
  sessionReads().primedAccounts.delete(mcId);
  if (primed && isRecent(primed.at, PRIMED_TTL_MS)) return primed.accounts;

  try {
    // The profile id is fetched inside the `try`, so a failure to get it also ends in the last
    // known copy, or in the throw under `strict`.
    const answer = await call(mcId, apiPath`/api/client/${await ensureProfileId(mcId)}/customer_accounts`);
    // Taken once after the answer has come, so that all accounts of one read bear the same time.
    const readAt = nowIso();
    const accounts = listed(record(answer).customer_accounts).map((account) => normalizeAccount(account, readAt));
    return keepAccounts(mcId, oneMainAccount(accounts, 'tolvik'));
  } catch (error) {
    // Just a 401 gets through here. Under `strict`, a timeout or a server error still falls back
    // to a copy.
    if (options.strict && error instanceof WebbankError && error.status === 401) throw error;
    // The copy in memory goes before the stored one, which is loaded only when memory has none.
    return copyOrThrow(mcId, error, readCache().accountsByClient.find(mcId) ?? loadWalletAccounts(mcId));
  }
}

/**
 * A missing balance becomes the amount 0 with an empty currency, so a zero alone doesn't prove
 * that the bank named one. The untouched answer stays in `raw`.
 */
function normalizeAccount(raw: JsonRecord, readAt: string): WalletAccount {
  const balance = record(raw.balance);
  return {
    readAt,
    id: bankIdOf(raw.id),
    number: text(raw.number),
    name: text(raw.name),
    currency: text(balance.currency_code),
    amount: numberOr(balance.amount, 0),
    master: Boolean(raw.master),
    raw,
  };
}

/** None when the bank cannot be asked. */
export async function getFundingInstructions(mcId: number, accountNumber: string): Promise<FundingInstruction[]> {
  // Covers the profile id as well as the request, so any failure gives an empty list. A caller
  // can't tell that from an account without instructions.
  try {
    const profileId = await ensureProfileId(mcId);
    const answer = await call(
      mcId,
      apiPath`/api/client/${profileId}/customer_accounts/${accountNumber}/funding_instructions`,
    );
    return records(record(answer).bank_funding_instructions).map(normalizeFunding);
  } catch {
    return [];
  }
}

function normalizeFunding(raw: JsonRecord): FundingInstruction {
  // Blank hints go first, so that an account without real hints gets null and not an empty text.
  // The hints are joined with spaces to search for the intermediary's code, which is 8 to 11
  // letters or digits and is put in capitals, and with line breaks for showing.
  const hints = records(raw.bank_account_hint_messages)
    .map((hint) => text(hint.hint_message).trim())
    .filter(Boolean);
  return {
    iban: text(raw.iban),
    currency: text(raw.currency_code),
    bic: text(raw.swift_id),
    bankName: text(raw.bank_name),
    bankAddress: text(raw.bank_address),
    bankCountry: text(raw.bank_country),
    beneficiaryName: text(raw.beneficiary_name),
    intermediaryBic: /Intermediary SWIFT:\s*([A-Z0-9]{8,11})/i.exec(hints.join(' '))?.[1]?.toUpperCase() ?? null,
    fundingHint: hints.join('\n') || null,
  };
}

export async function getCards(mcId: number): Promise<WalletCard[]> {
  try {
    const answer = await call(mcId, '/api/client/cards/active?page=1&limit=200');
    // Kept in memory for `getKnownCards`, which goes by the time of this read, and saved below as
    // the copy for when both the bank and memory have nothing to give.
    const cards = readCache().cardsByClient.keep(mcId, listed(record(answer).records).map(normalizeCard));
    saveWalletCards(mcId, cards);
    // Reached only after a good read, so an error noted earlier for this client stays until then.
    clearError(mcId);
    return cards;
  } catch (error) {
    return copyOrThrow(mcId, error, readCache().cardsByClient.find(mcId) ?? loadWalletCards(mcId));
  }
}

/** For what only has to know which cards there are, as they change seldom. */
export async function getKnownCards(mcId: number): Promise<WalletCard[]> {
  const known = readCache().cardsByClient.get(mcId);
  // Past the hour this becomes a full `getCards`, which renews the kept list, or answers an older
  // copy if the bank fails.
  return known && isRecent(known.fetchedAt, KNOWN_CARDS_MS) ? known.value : getCards(mcId);
}

function normalizeCard(raw: JsonRecord): WalletCard {
  // The locator wins over the plain type, and the result fills both type fields of the card, so
  // the two can't differ.
  const settlementType = textOrNull(raw.paymentCardTypeLocator) ?? textOrNull(raw.paymentCardType);
  return {
    id: bankIdOf(raw.id),
    uuid: textOrNull(raw.uuid),
    name: text(raw.name),
    shortNumber: text(raw.shortNumber ?? raw.short_number),
    currency: text(raw.currencyCode ?? raw.currency_code),
    activated: Boolean(raw.activated),
    activationInProgress: Boolean(raw.activationInProgress),
    temporaryBlocked: Boolean(raw.temporaryBlocked),
    provider: textOrNull(raw.cardProvider ?? raw.provider),
    cardTypeId: [raw.cardTypeId, raw.card_type_id].find((id) => typeof id === 'number') ?? null,
    settlementType,
    paymentCardType: settlementType,
    balance: null,
    raw,
  };
}

/** Null for a card without a balance of its own, and when nothing is known. */
export async function getCardBalance(mcId: number, cardId: BankId): Promise<BankMoney | null> {
  // The client is part of the key, so that clients don't share a kept balance.
  const key = `${mcId}:${cardId}`;
  try {
    const { balance } = record(await call(mcId, apiPath`/api/client/cards/v2/${cardId}/balance`));
    // An answer without a balance object is a plain null: nothing is saved, and an earlier copy is
    // left as it was.
    if (!isRecord(balance)) return null;
    const money = { amount: numberOr(balance.amount, 0), currency: text(balance.currency_code ?? balance.currency) };
    saveCardBalance(mcId, cardId, money);
    return readCache().cardBalances.keep(key, money);
  } catch (error) {
    const copy = readCache().cardBalances.find(key) ?? loadCardBalance(mcId, cardId);
    const hasNoBalance = error instanceof WebbankError && error.status === 404;
    // A 404 for a card with no known balance is the normal answer for a card that has none, so it
    // isn't recorded. With a copy at hand the same 404 is recorded, since the card had a balance
    // before.
    if (copy || !hasNoBalance) recordError(mcId, error);
    return copy;
  }
}
