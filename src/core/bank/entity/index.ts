/** A company's banks as a whole: the state and the money of each, and which of them it can pay from. */

import { holdRefusal } from '#core/identity/access';
import { countStored } from '#core/ledger/transaction-lists';
import { loadWalletAccounts, loadWalletCards } from '#core/ledger/wallets';
import { companyBanks, companyNameOf, entityOf, primaryOf } from '#core/store/companies';
import { reportedKind } from '#core/store/companies/connections';
import { isDisconnected } from '#core/store/companies/disconnected';
import { sql } from '#core/store/db';
import { type Balances, sumBalances, walletBalances } from '#shared/balances';
import { bankName, isBetaBank } from '#shared/bank-kinds';
import { companyUidOf, type ManagedClient } from '#shared/managed-client';
import { numberOr, numberOrNull, text, trimmedOrNull } from '#shared/values';
import { isBankInUse } from '../in-use';
import { learnBankLease } from '../lease';
import type { BankLeaseState } from '../lease/records';
import { bankLeaseState } from '../lease/state';
import { savedLoginState, supportEmail } from '../ownership/banking';
import { localStanding, type Standing } from '../ownership/standing';
import type { BankCapabilities } from '../records';
import { connectorStatus, getCapabilities } from '../router';
import { type BankAnswered, bankAnswered, lastPaidAt, oldestBankAnswered } from './answered';

export interface AccountSummary {
  number: string;
  name: string;
  currency: string;
  amount: number;
  id?: string;
  /** When the bank gave the balance. */
  readAt?: string;
}

export interface CardSummary {
  id: string;
  name: string;
  last4: string;
  currency: string;
  /**
   * Null when the balance is not known, which is not the same as an empty card with 0.
   */
  balance: number | null;
}

export interface BankConnectionSummary {
  mcId: number;
  connectionUid: string | null;
  kind: string;
  bankName: string;
  label: string;
  primary: boolean;
  holder: string | null;
  /** `setup`: its connector is not set up yet. `signin`: it is, but nobody is logged in. */
  state: 'disconnected' | 'connected' | 'setup' | 'signin';
  /** Where the newest data came from. */
  source: 'network' | 'bank' | 'none';
  /**
   * Null as long as there has been no answer from the bank or the network; the source is then
   * "none".
   */
  ledgerAt: string | null;
  accounts: AccountSummary[];
  cards: CardSummary[];
  totals: Balances;
  transactions: number;
  lease: BankLeaseState['status'];
  beta: boolean;
  ownership: Standing | null;
  savedLogin: ReturnType<typeof savedLoginState>;
  /** It can't become another bank. */
  inUse: boolean;
}

export interface BankEntityOverview {
  primaryId: number;
  companyName: string;
  companyUid: string | null;
  /** The primary first. */
  connections: BankConnectionSummary[];
  totals: Balances;
  /** When the stalest of the banks last answered. */
  asOf: string | null;
  /**
   * Mirrors the first two checks made when a bank is added. The kind can't be judged here, as it
   * is chosen only later.
   */
  canAdd: boolean;
  supportEmail: string;
}

type Paying = Pick<BankCapabilities, 'paymentTypes' | 'paymentAuth'>;

export type PaymentSource = Pick<
  BankConnectionSummary,
  'mcId' | 'kind' | 'bankName' | 'primary' | 'state' | 'accounts'
> &
  Paying & {
    /** When it may last have been paid from. A balance that was read before is out of date. */
    paidAt: string | null;
  };

/**
 * Stands in when a bank's capabilities can't be learned. With no payment types the bank stays in
 * the list but offers no way to pay.
 */
const CANNOT_PAY: Paying = { paymentTypes: [], paymentAuth: 'otp' };

/**
 * The profile is kept under the company's primary bank, so a further bank is looked up through it.
 * Gives undefined without a row and null for an empty column; the caller treats both alike.
 */
function legalNameOnCard(mcId: number): string | null | undefined {
  const query = 'SELECT legal_name FROM company_profile WHERE managed_client_id = ?';
  return sql<string | null>(query).pluck().get(primaryOf(mcId));
}

/**
 * Takes the first name that isn't blank: the bank's own, the primary's, the one in the company
 * profile, and last the part of the primary's label before " · ". A label "Sea Holly Ltd · Main"
 * would thus give "Sea Holly Ltd".
 */
function holderOf(client: ManagedClient, primary: ManagedClient): string | null {
  return (
    trimmedOrNull(client.legal_name) ??
    trimmedOrNull(primary.legal_name) ??
    trimmedOrNull(legalNameOnCard(client.id)) ??
    trimmedOrNull(primary.label.split(' · ')[0])
  );
}

async function stateOf(mcId: number): Promise<BankConnectionSummary['state']> {
  // Decided before the connector is asked, so a disconnected bank is shown as such whatever its
  // connector would report.
  if (isDisconnected(mcId)) return 'disconnected';
  // A connector that fails to answer counts as set up but not logged in, so the bank shows
  // "signin" rather than sending the person back to "setup".
  const { connected, configured } = await connectorStatus(mcId).catch(() => ({ connected: false, configured: true }));
  if (connected) return 'connected';
  return configured ? 'signin' : 'setup';
}

/**
 * The network flag goes first because a time is present in that case as well. A copy of 10:10 that
 * beats a sync of 10:00 gives "network", a later reading of this computer's own gives "bank".
 */
function sourceOf({ at, network }: BankAnswered): BankConnectionSummary['source'] {
  if (network) return 'network';
  return at ? 'bank' : 'none';
}

/**
 * Wallets that were never stored give an empty list. Accounts without a currency are dropped, as
 * their amount could not be put into any total. An amount that is not a number becomes 0, and a
 * missing id or time is left out as a key instead of being set to undefined.
 */
function accountsOf(mcId: number): AccountSummary[] {
  return (loadWalletAccounts(mcId) ?? [])
    .filter((account) => account.currency)
    .map(({ id, number, name, currency, amount, readAt }) => ({
      number: text(number),
      name,
      currency,
      amount: numberOr(amount, 0),
      ...(text(id) ? { id: text(id) } : {}),
      ...(readAt ? { readAt } : {}),
    }));
}

/**
 * Keeps only the digits of the short number and then the last four, so "**** 1234" becomes "1234".
 * With fewer digits the result is shorter, down to an empty text. Unlike an account's amount, an
 * unknown balance stays null.
 */
function cardsOf(mcId: number): CardSummary[] {
  return (loadWalletCards(mcId) ?? []).map(({ id, name, shortNumber, currency, balance }) => ({
    id: text(id),
    name,
    last4: text(shortNumber).replace(/\D/g, '').slice(-4),
    currency,
    balance: numberOrNull(balance),
  }));
}

async function summarize(client: ManagedClient, primary: ManagedClient): Promise<BankConnectionSummary> {
  const mcId = client.id;
  const state = await stateOf(mcId);
  const kind = reportedKind(client);
  const answered = bankAnswered(mcId);
  const accounts = accountsOf(mcId);
  const cards = cardsOf(mcId);
  return {
    mcId,
    connectionUid: client.connection_uid,
    kind,
    bankName: bankName(kind),
    label: client.label,
    primary: mcId === primary.id,
    holder: holderOf(client, primary),
    state,
    source: sourceOf(answered),
    ledgerAt: answered.at,
    accounts,
    cards,
    totals: walletBalances(accounts, cards),
    transactions: countStored(mcId),
    lease: bankLeaseState(mcId).status,
    beta: isBetaBank(kind),
    ownership: localStanding(mcId),
    savedLogin: savedLoginState(companyUidOf(client), client.connection_uid),
    inUse: await isBankInUse(mcId),
  };
}

function summarizeCompany(mcId: number): Promise<BankConnectionSummary[]> {
  const banks = companyBanks(mcId);
  // The first bank is the primary against which the others are compared. The order is kept
  // although the summaries run side by side, but one that fails makes the whole list fail.
  return Promise.all(banks.map((client) => summarize(client, banks[0] ?? client)));
}

/** A bank is not shown as connected here before it is known that no other computer holds it. */
async function withKnownLease(bank: BankConnectionSummary): Promise<BankConnectionSummary> {
  // Only a connected bank has its lease looked up again, and the answer replaces the status from
  // the summary. The others keep the state that is already recorded here.
  return bank.state === 'connected' ? { ...bank, lease: (await learnBankLease(bank.mcId)).status } : bank;
}

/** Of the company that the managed client belongs to. It asks no bank. */
export async function bankEntityOverview(mcId: number): Promise<BankEntityOverview> {
  // The uid, the primary and the ids come from one lookup, so the name, the age and the right to
  // add all speak of the same company, whichever of its banks was passed.
  const { uid, primaryId, mcIds } = entityOf(mcId);
  const connections = await Promise.all((await summarizeCompany(mcId)).map(withKnownLease));
  return {
    primaryId,
    companyName: companyNameOf(primaryId),
    companyUid: uid,
    connections,
    totals: sumBalances(connections.map(({ totals }) => totals)),
    asOf: oldestBankAnswered(mcIds),
    canAdd: uid !== null && holdRefusal(primaryId) === null,
    supportEmail: supportEmail(),
  };
}

async function paymentSource(bank: BankConnectionSummary): Promise<PaymentSource> {
  const { mcId, kind, primary, state, accounts } = bank;
  // A failure is caught for each bank on its own, so one that can't tell its capabilities doesn't
  // take the others out of the list.
  const { paymentTypes, paymentAuth } = await getCapabilities(mcId).catch(() => CANNOT_PAY);
  const paidAt = lastPaidAt(mcId);
  // The name is taken from the summary because a bare bankName is the imported function in this
  // module.
  return { mcId, kind, bankName: bank.bankName, primary, state, accounts, paymentTypes, paymentAuth, paidAt };
}

/** The primary first. */
export async function paymentSources(mcId: number): Promise<PaymentSource[]> {
  // Skips the second look at the lease that the overview takes, since a payment source carries no
  // lease.
  return Promise.all((await summarizeCompany(mcId)).map(paymentSource));
}
