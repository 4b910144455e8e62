/**
 * The one door to a company's bank. Each operation takes a managed client's id and goes to the connector of its
 * bank's kind.
 */

import { attempt, background } from '#core/base/background';
import { perRun } from '#core/base/lifecycle';
import { kickInternalTransfers } from '#core/ledger/internal-transfers';
import { markDirtyLazy } from '#core/sharing/changed';
import { SERVICE_NAME } from '#shared/addresses';
import { bankName, bankSpec, isKnownBankKind, isPortalKind } from '#shared/bank-kinds';
import { getOrCreate } from '#shared/collections';
import type { PaymentDraft } from '#shared/payment-draft';
import { recordAccessEvent } from './access-events';
import { bankKindOf, isPortalBank, unknownBankCapabilities } from './capabilities';
import type { BankConnector } from './connector';
import { notSupported } from './errors';
import { bankLeaseState } from './lease/state';
import * as cards from './portal/cards';
import { portalConnector } from './portal/connector';
import { clearForClient } from './read-cache';
import type { BankCapabilities, ConnectorStatus, HistorySync, SyncOptions, WaitingPaymentHints } from './records';
import { asUser } from './request-budget';

/** By the catalogue's connector key. A connector is loaded on first use, and serves every client of its kind. */
const CONNECTOR_LOADERS: Record<'revolut' | 'wise', () => Promise<BankConnector>> = {
  // Imported inside the function, so a bank's code is loaded only when a client of that kind needs
  // it.
  revolut: async () => new (await import('./revolut/connection')).RevolutConnector(),
  wise: async () => new (await import('./wise/connection')).WiseConnector(),
};

/**
 * Holds promises, not finished connectors, so two calls that arrive during the first load share
 * one connector.
 */
const connectors = perRun(() => new Map<string, Promise<BankConnector>>());

/**
 * Portal kinds are settled first and need no loader. An API bank is looked up by its connector
 * key, and a kind without a loader is refused as not supported.
 */
async function connectorFor(kind: string): Promise<BankConnector> {
  if (isPortalKind(kind)) return portalConnector();
  const bank = bankSpec(kind);
  const load = bank?.family === 'api' ? CONNECTOR_LOADERS[bank.connector] : undefined;
  if (!load) throw notSupported(`${bankName(kind)} on this version of Tolvik (update the app)`);
  // Stored under the bank's kind, while the loader was found under the catalogue's connector key.
  return getOrCreate(connectors(), kind, load);
}

/**
 * The kind is looked up on each call and never remembered here, so a client whose kind changes
 * goes to the right connector the next time.
 */
function bankOf(mcId: number): Promise<BankConnector> {
  return connectorFor(bankKindOf(mcId));
}

/**
 * The shape that both wrappers below keep: the managed client's id comes first, then whatever the
 * operation needs.
 */
type Operation<Args extends unknown[], Answer> = (mcId: number, ...args: Args) => Promise<Answer>;

/** The connector's operation, at the bank of the client that is named: its id can go to no other bank. */
function atBank<Args extends unknown[], Answer>(
  operationOf: (bank: BankConnector) => Operation<Args, Answer>,
): Operation<Args, Answer> {
  return async (mcId, ...args) => {
    const bank = await bankOf(mcId);
    // The method is read off the connector without its owner, so call has to give it back;
    // otherwise "this" would be undefined inside the connector. The same mcId picks the bank and
    // goes to the operation.
    return operationOf(bank).call(bank, mcId, ...args);
  };
}

/** An operation that portal banks alone have. It is what a person does with a card, and may use what is kept for payments. */
function portalOnly<Args extends unknown[], Answer>(
  what: string,
  operation: Operation<Args, Answer>,
): Operation<Args, Answer> {
  return async (mcId, ...args) => {
    // Checked before the operation starts, so blocking a card of a Wise client rejects without
    // reaching the portal's card code. The text in "what" opens the message, as in "Card blocking
    // is not available for this bank."
    if (!isPortalBank(mcId)) throw notSupported(what);
    return asUser(() => operation(mcId, ...args));
  };
}

/**
 * An unknown kind is described here and not refused, so that a screen can still show the bank;
 * connectorFor would throw for it.
 */
export async function getCapabilities(mcId: number): Promise<BankCapabilities> {
  const kind = bankKindOf(mcId);
  return isKnownBankKind(kind) ? (await connectorFor(kind)).capabilities(mcId) : unknownBankCapabilities(kind);
}

/**
 * Follows the same split as getCapabilities: a known kind asks its connector, and an unknown one
 * gets a fixed answer that is neither configured nor connected.
 */
export async function connectorStatus(mcId: number): Promise<ConnectorStatus> {
  const kind = bankKindOf(mcId);
  if (isKnownBankKind(kind)) return (await connectorFor(kind)).status(mcId);
  const detail = `${bankName(kind)} can't be connected on this version of Tolvik — its ledger shows from ${SERVICE_NAME}. Update the app to connect it here.`;
  return { kind, configured: false, connected: false, environment: null, detail, expiresAt: null };
}

/**
 * In this and the similar lines below, the arrow only names the method. It runs at the time of the
 * call, so defining these exports loads no connector.
 */
export const connectorConfigure = atBank((bank) => bank.configure);
export const connectorAuthorize = atBank((bank) => bank.authorize);
export const connectorForget = atBank((bank) => bank.forget);
export const listBankProfiles = atBank((bank) => bank.listProfiles);
export const useBankProfile = atBank((bank) => bank.useProfile);
export const generateBankCertificate = atBank((bank) => bank.generateCertificate);

export const isLoggedIn = atBank((bank) => bank.isLoggedIn);
export const getSessionInfo = atBank((bank) => bank.sessionInfo);
export const pingSession = atBank((bank) => bank.ping);

/** What it has told goes with the session: from then on a colleague's computer may read it. */
export async function logoutFromBank(mcId: number): Promise<void> {
  // The logout is awaited first: if it fails, the error goes to the caller and what was read from
  // the bank stays cached.
  await (await bankOf(mcId)).logout(mcId);
  clearForClient(mcId);
}

/** Whether somebody is signed in to the bank here, and no other computer holds it. */
export async function canBeAsked(mcId: number): Promise<boolean> {
  // The lease is looked at first, and a bank that is held elsewhere is not asked whether somebody
  // is signed in.
  return bankLeaseState(mcId).status !== 'held-elsewhere' && (await isLoggedIn(mcId));
}

export const getProfile = atBank((bank) => bank.getProfile);
export const getHolderIdentity = atBank((bank) => bank.getHolderIdentity);
export const getAccounts = atBank((bank) => bank.getAccounts);
export const getFundingInstructions = atBank((bank) => bank.getFundingInstructions);
export const getCards = atBank((bank) => bank.getCards);
export const getCardBalance = atBank((bank) => bank.getCardBalance);

export const getTransactions = atBank((bank) => bank.getTransactions);
export const getAccountTransactions = atBank((bank) => bank.getAccountTransactions);
export const getCardTransactions = atBank((bank) => bank.getCardTransactions);
export const getAllTransactions = atBank((bank) => bank.getAllTransactions);
export const getCombinedTransactions = atBank((bank) => bank.getCombinedTransactions);
export const getTransactionDetail = atBank((bank) => bank.getTransactionDetail);
export const getTransferAttachments = atBank((bank) => bank.getTransferAttachments);
export const downloadAttachment = atBank((bank) => bank.downloadAttachment);

/** Reads the bank's history into the ledger. */
export async function syncBankHistory(mcId: number, options?: SyncOptions): Promise<HistorySync> {
  // Whatever follows depends on this read: if it fails, no refresh is recorded and nothing is
  // marked as changed.
  const { count } = await (await bankOf(mcId)).syncHistory(mcId, options);
  // Recorded even when nothing came in, and not awaited, so the caller does not wait for the
  // record. A count of 0 gives an event with rows 0 but no mark and no search for internal
  // transfers.
  background('[accessEvents] recording the refresh', () => recordAccessEvent(mcId, 'bank.refresh', { rows: count }));
  if (count > 0) markDirtyLazy(mcId, 'bank');
  if (count > 0) kickInternalTransfers();
  return { count };
}

/** Reads a newly connected bank once. A failed read is left to the next refresh. */
export async function prefetchAll(mcId: number): Promise<void> {
  // Outside the attempt, so a bank that this version cannot reach still rejects, unlike a read
  // that fails.
  const bank = await bankOf(mcId);
  // Goes straight to the connector and not through syncBankHistory, so this first read records no
  // refresh event and starts no internal transfers.
  await attempt('[bank] first read', () => bank.syncHistory(mcId));
  // Runs whatever the read gave, even after a failure or with no rows.
  markDirtyLazy(mcId, 'bank');
}

export const lookupBeneficiaryBank = atBank((bank) => bank.lookupBeneficiaryBank);
export const lookupInternalRecipient = atBank((bank) => bank.lookupInternalRecipient);
export const getPaymentQuote = atBank((bank) => bank.getPaymentQuote);
export const submitPayment = atBank((bank) => bank.submitPayment);
export const tracePayment = atBank((bank) => bank.tracePayment);
export const resendPaymentChallenge = atBank((bank) => bank.resendPaymentChallenge);

export async function ledgerIdOf(mcId: number, draft: PaymentDraft, transferId: string): Promise<string> {
  // A connector without ledgerIdOf uses the transfer's own id as its ledger id.
  return (await bankOf(mcId)).ledgerIdOf?.(mcId, draft, transferId) ?? transferId;
}

export async function checkWaitingPayment(mcId: number, ref: string, hints: WaitingPaymentHints) {
  const bank = await bankOf(mcId);
  // The method is optional on a connector, so it is tested before the call; a bank without it
  // rejects as not supported and does not fail with a type error.
  if (!bank.checkWaitingPayment) throw notSupported('reading a payment waiting at this bank');
  return bank.checkWaitingPayment(mcId, ref, hints);
}

/**
 * Works like checkWaitingPayment. The portal is a bank that lacks this operation, so calling off a
 * payment there rejects with NOT_SUPPORTED.
 */
export async function cancelWaitingPayment(mcId: number, ref: string) {
  const bank = await bankOf(mcId);
  if (!bank.cancelWaitingPayment) throw notSupported('calling off a payment waiting at this bank');
  return bank.cancelWaitingPayment(mcId, ref);
}

/**
 * These card operations skip the connector: after the portal check they call the portal's card
 * functions directly, inside asUser. The first argument is only the wording for the refusal, so
 * several operations can share it.
 */
export const startCardChallenge = portalOnly('Card management', cards.startCardChallenge);
export const sendCardChallengeOtp = portalOnly('Card management', cards.sendCardChallengeOtp);
export const confirmCardChallengeOtp = portalOnly('Card management', cards.confirmCardChallengeOtp);
export const getCardDetailsAuthorised = portalOnly('Card details', cards.getCardDetailsAuthorised);
export const getCardPinAuthorised = portalOnly('Card PIN', cards.getCardPinAuthorised);
export const changeCardPinAuthorised = portalOnly('Card PIN', cards.changeCardPinAuthorised);
export const blockCard = portalOnly('Card blocking', cards.blockCard);
export const unblockCardAuthorised = portalOnly('Card blocking', cards.unblockCardAuthorised);
export const getCardStatus = portalOnly('Card status', cards.getCardStatus);
export const getCardLinkedAccounts = portalOnly('Card accounts', cards.getCardLinkedAccounts);
export const unlinkAccountFromCard = portalOnly('Card accounts', cards.unlinkAccountFromCard);
export const linkAccountsToCard = portalOnly('Card accounts', cards.linkAccountsToCard);
export const getCardAvailableCurrenciesToLink = portalOnly('Card accounts', cards.getCardAvailableCurrenciesToLink);
export const setCardDefaultAccount = portalOnly('Card accounts', cards.setCardDefaultAccount);
