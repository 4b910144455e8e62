/** What only the bank knows. Its last good answers are kept, for the builds that do not ask it or get no answer. */

import { type BankBalances, fetchRealBalances, lastKnownBalances } from '#core/bank/balances';
import type { FundingInstruction } from '#core/bank/records';
import { getFundingInstructions, getProfile } from '#core/bank/router';
import { jsonSetting } from '#core/store/settings';
import { record, records, text, textOrNull } from '#shared/values';

export interface Profile {
  companyName: string;
  companyAddress: string;
}

/**
 * Takes its keys from FundingInstruction, so a field added there does not compile until
 * normalizeFunding fills it.
 */
type Funding = Record<keyof FundingInstruction, string>;

/** By account number. */
export type FundingByAccount = Record<string, Funding[]>;

export interface BankView {
  balances: BankBalances;
  funding: FundingByAccount;
}

function normalizeFunding(instruction: unknown): Funding {
  const given = record(instruction);
  return {
    iban: text(given.iban),
    currency: text(given.currency),
    bic: text(given.bic),
    bankName: text(given.bankName),
    bankAddress: text(given.bankAddress),
    bankCountry: text(given.bankCountry),
    beneficiaryName: text(given.beneficiaryName),
    intermediaryBic: text(given.intermediaryBic),
    fundingHint: text(given.fundingHint),
  };
}

function normalizeProfile(profile: unknown): Profile {
  const { companyName, companyAddress } = record(profile);
  return { companyName: textOrNull(companyName) ?? '', companyAddress: textOrNull(companyAddress) ?? '' };
}

/**
 * Available balances are saved and passed on. Otherwise the saved ones are used, provided they
 * list an account or a card; failing that, the unavailable answer itself goes back, so the caller
 * can still see that there is none.
 */
function keptOr(mcId: number, balances: BankBalances): BankBalances {
  const setting = jsonSetting<BankBalances>(`lanternwick_balances:${mcId}`);
  if (balances.available) {
    setting.set(balances);
    return balances;
  }
  const kept = setting.get();
  return kept && (kept.accounts?.length || kept.cards?.length) ? kept : balances;
}

/**
 * The second argument reshapes whatever is stored into lists of text fields by account number, so
 * readers need not check it.
 */
function fundingSetting(mcId: number) {
  return jsonSetting<FundingByAccount>(`lanternwick_funding:${mcId}`, (stored) =>
    Object.fromEntries(
      Object.entries(record(stored)).map(([number, listed]) => [number, records(listed).map(normalizeFunding)]),
    ),
  );
}

/** How an account is paid into, as its bank says now; none when that cannot be asked. */
export async function askFunding(mcId: number, accountNumber: string): Promise<FundingInstruction[]> {
  const told = await getFundingInstructions(mcId, accountNumber);
  const setting = fundingSetting(mcId);
  // Only this account's entry is replaced, and the others are spread in from what is stored. An
  // empty answer saves nothing, so it cannot erase an earlier one.
  if (told.length > 0) setting.set({ ...setting.get(), [accountNumber]: told.map(normalizeFunding) });
  // The caller gets the bank's records as they came; the normalized form is for the setting.
  return told;
}

/** The same as the bank said once. With `anew` it is asked again, and what it said before is for when it doesn't answer. */
export async function fundingOfAccount(
  mcId: number,
  accountNumber: string,
  { anew = false } = {},
): Promise<FundingInstruction[]> {
  const kept = fundingSetting(mcId).get()?.[accountNumber] ?? [];
  if (kept.length > 0 && !anew) return kept;
  const told = await askFunding(mcId, accountNumber);
  // With two instructions kept and `anew` set, an empty answer still gives those two.
  return told.length > 0 ? told : kept;
}

/** Never asks the bank. */
export function persistedBankView(mcId: number): BankView {
  // Goes through keptOr as well, so last known balances that are available are saved here too.
  return { balances: keptOr(mcId, lastKnownBalances(mcId)), funding: fundingSetting(mcId).get() ?? {} };
}

export async function liveBankView(mcId: number): Promise<BankView> {
  // When the bank gives no balances, the accounts asked about below are those of the kept ones.
  const balances = keptOr(mcId, await fetchRealBalances(mcId));
  const funding: FundingByAccount = {};
  for (const { number } of balances.accounts) {
    // Accounts are asked one after another, and one whose request fails counts as having no
    // instructions instead of ending the build.
    const instructions = await getFundingInstructions(mcId, number).catch(() => []);
    if (instructions.length > 0) funding[number] = instructions.map(normalizeFunding);
  }
  // If no account answered, the setting is left alone and the line below reads back what was kept.
  if (Object.keys(funding).length > 0) fundingSetting(mcId).set(funding);
  return { balances, funding: fundingSetting(mcId).get() ?? {} };
}

export async function profileOf(mcId: number, live: boolean): Promise<Profile> {
  const setting = jsonSetting(`lanternwick_profile:${mcId}`, normalizeProfile);
  // Without `live`, or when the request fails, null is normalized into a profile with two empty
  // strings.
  const answered = normalizeProfile(live ? await getProfile(mcId).catch(() => null) : null);
  // The name decides whether an answer is good. One with an address but no name is not saved, and
  // is returned only if no profile is kept.
  if (answered.companyName) setting.set(answered);
  return setting.get() ?? answered;
}
