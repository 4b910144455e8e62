/**
 * The one door to a company's bank. Each operation takes a managed client's id and goes to the connector of its
 * bank's kind.
 */

import { attempt, background } from '#core/base/background';
import { ensureDir } from '#core/base/files';
import { host } from '#core/base/host';
import { perRun } from '#core/base/lifecycle';
import { kickInternalTransfers } from '#core/ledger/internal-transfers';
import { markDirtyLazy } from '#core/sharing/changed';
import { clientFolder } from '#core/store/managed-clients';
import { SERVICE_NAME } from '#shared/addresses';
import { bankName, bankSpec, isKnownBankKind, isPortalKind } from '#shared/bank-kinds';
import { getOrCreate } from '#shared/collections';
import type { PaymentDraft } from '#shared/payment-draft';
import { recordAccessEvent } from './access-events';
import { bankKindOf, unknownBankCapabilities } from './capabilities';
import type { BankConnector } from './connector';
import { notSupported } from './errors';
import * as portalCards from './portal/cards';
import { portalConnector } from './portal/connector';
import { getStaleness } from './read-cache';
import type {
  BankCapabilities,
  BankChallenge,
  BankId,
  CertificateOptions,
  ConnectorInput,
  ConnectorStatus,
  HistorySync,
  ListParams,
  PaymentInDoubt,
  WaitingPaymentHints,
} from './records';

/** By the catalogue's connector key. A connector is loaded on first use, and serves every client of its kind. */
const CONNECTOR_LOADERS: Record<'revolut' | 'wise', () => Promise<BankConnector>> = {
  revolut: async () => new (await import('./revolut/connection')).RevolutConnector(),
  wise: async () => new (await import('./wise/connection')).WiseConnector(),
};

const connectors = perRun(() => new Map<string, Promise<BankConnector>>());

async function connectorFor(kind: string): Promise<BankConnector> {
  if (isPortalKind(kind)) return portalConnector();
  const bank = bankSpec(kind);
  const load = bank?.family === 'api' ? CONNECTOR_LOADERS[bank.connector] : undefined;
  if (!load) throw notSupported(`${bankName(kind)} on this version of Tolvik (update the app)`);
  return getOrCreate(connectors(), kind, load);
}

function bankOf(mcId: number): Promise<BankConnector> {
  return connectorFor(bankKindOf(mcId));
}

/** The card operations, which portal banks alone have. */
function portalOnly(mcId: number, what: string): typeof portalCards {
  if (!isPortalKind(bankKindOf(mcId))) throw notSupported(what);
  return portalCards;
}

export async function getCapabilities(mcId: number): Promise<BankCapabilities> {
  const kind = bankKindOf(mcId);
  return isKnownBankKind(kind) ? (await connectorFor(kind)).capabilities(mcId) : unknownBankCapabilities(kind);
}

export async function connectorStatus(mcId: number): Promise<ConnectorStatus> {
  const kind = bankKindOf(mcId);
  if (isKnownBankKind(kind)) return (await connectorFor(kind)).status(mcId);
  const detail = `${bankName(kind)} can't be connected on this version of Tolvik — its ledger shows from ${SERVICE_NAME}. Update the app to connect it here.`;
  return { kind, configured: false, connected: false, environment: null, detail, expiresAt: null };
}

export async function connectorConfigure(mcId: number, input: ConnectorInput) {
  return (await bankOf(mcId)).configure(mcId, input);
}

export async function connectorAuthorize(mcId: number) {
  return (await bankOf(mcId)).authorize(mcId);
}

export async function connectorForget(mcId: number) {
  return (await bankOf(mcId)).forget(mcId);
}

export async function isLoggedIn(mcId: number) {
  return (await bankOf(mcId)).isLoggedIn(mcId);
}

export async function getSessionInfo(mcId: number) {
  return (await bankOf(mcId)).sessionInfo(mcId);
}

export async function pingSession(mcId: number) {
  return (await bankOf(mcId)).ping(mcId);
}

export async function logoutFromBank(mcId: number) {
  return (await bankOf(mcId)).logout(mcId);
}

export async function getCacheStaleness(mcId: number) {
  return getStaleness(mcId);
}

export async function getProfile(mcId: number) {
  return (await bankOf(mcId)).getProfile(mcId);
}

export async function listBankProfiles(mcId: number) {
  return (await bankOf(mcId)).listProfiles(mcId);
}

export async function useBankProfile(mcId: number, profileId: string) {
  return (await bankOf(mcId)).useProfile(mcId, profileId);
}

export async function generateBankCertificate(mcId: number, options: CertificateOptions = {}) {
  return (await bankOf(mcId)).generateCertificate(mcId, options);
}

export async function getHolderIdentity(mcId: number) {
  return (await bankOf(mcId)).getHolderIdentity(mcId);
}

export async function getAccounts(mcId: number, options?: { strict?: boolean }) {
  return (await bankOf(mcId)).getAccounts(mcId, options);
}

export async function getFundingInstructions(mcId: number, accountNumber: string) {
  return (await bankOf(mcId)).getFundingInstructions(mcId, accountNumber);
}

export async function getCards(mcId: number) {
  return (await bankOf(mcId)).getCards(mcId);
}

export async function getCardBalance(mcId: number, cardId: BankId) {
  return (await bankOf(mcId)).getCardBalance(mcId, cardId);
}

export async function getTransactions(mcId: number, params?: ListParams) {
  return (await bankOf(mcId)).getTransactions(mcId, params);
}

export async function getAccountTransactions(mcId: number, accountNumber: string, params?: ListParams) {
  return (await bankOf(mcId)).getAccountTransactions(mcId, accountNumber, params);
}

export async function getCardTransactions(mcId: number, cardId: BankId, params?: ListParams) {
  return (await bankOf(mcId)).getCardTransactions(mcId, cardId, params);
}

export async function getAllTransactions(mcId: number, params?: ListParams) {
  return (await bankOf(mcId)).getAllTransactions(mcId, params);
}

export async function getCombinedTransactions(mcId: number, params?: ListParams) {
  return (await bankOf(mcId)).getCombinedTransactions(mcId, params);
}

/** Reads the bank's history into the ledger. */
export async function syncBankHistory(mcId: number): Promise<HistorySync> {
  const { count } = await (await bankOf(mcId)).syncHistory(mcId);
  background('[accessEvents] recording the refresh', () => recordAccessEvent(mcId, 'bank.refresh', { rows: count }));
  if (count > 0) markDirtyLazy(mcId, 'bank');
  if (count > 0) kickInternalTransfers();
  return { count };
}

/** Reads a newly connected bank once. A failed read is left to the next refresh. */
export async function prefetchAll(mcId: number): Promise<void> {
  const bank = await bankOf(mcId);
  await attempt('[bank] first read', () => bank.syncHistory(mcId));
  markDirtyLazy(mcId, 'bank');
}

export async function getTransactionDetail(mcId: number, transferId: BankId) {
  return (await bankOf(mcId)).getTransactionDetail(mcId, transferId);
}

export async function getTransferAttachments(mcId: number, transferId: BankId) {
  return (await bankOf(mcId)).getTransferAttachments(mcId, transferId);
}

export async function downloadAttachment(mcId: number, attachmentId: BankId) {
  return (await bankOf(mcId)).downloadAttachment(mcId, attachmentId);
}

export async function lookupBeneficiaryBank(mcId: number, iban: string) {
  return (await bankOf(mcId)).lookupBeneficiaryBank(mcId, iban);
}

export async function lookupInternalRecipient(mcId: number, fromAccount: string, number: string) {
  return (await bankOf(mcId)).lookupInternalRecipient(mcId, fromAccount, number);
}

export async function getPaymentQuote(mcId: number, draft: PaymentDraft) {
  return (await bankOf(mcId)).getPaymentQuote(mcId, draft);
}

export async function submitPayment(
  mcId: number,
  draft: PaymentDraft,
  idempotencyKey: string,
  verificationToken?: string | null,
  existingTransferId?: string | null,
  inDoubtSince?: string | null,
) {
  const bank = await bankOf(mcId);
  return bank.submitPayment(mcId, draft, idempotencyKey, verificationToken, existingTransferId, inDoubtSince);
}

export async function tracePayment(mcId: number, payment: PaymentInDoubt) {
  return (await bankOf(mcId)).tracePayment(mcId, payment);
}

export async function ledgerIdOf(mcId: number, draft: PaymentDraft, transferId: string): Promise<string> {
  return (await bankOf(mcId)).ledgerIdOf?.(mcId, draft, transferId) ?? transferId;
}

export async function checkWaitingPayment(mcId: number, ref: string, hints: WaitingPaymentHints) {
  const bank = await bankOf(mcId);
  if (!bank.checkWaitingPayment) throw notSupported('reading a payment waiting at this bank');
  return bank.checkWaitingPayment(mcId, ref, hints);
}

export async function cancelWaitingPayment(mcId: number, ref: string) {
  const bank = await bankOf(mcId);
  if (!bank.cancelWaitingPayment) throw notSupported('calling off a payment waiting at this bank');
  return bank.cancelWaitingPayment(mcId, ref);
}

export async function resendPaymentChallenge(mcId: number, action: string, channel?: string) {
  return (await bankOf(mcId)).resendPaymentChallenge(mcId, action, channel);
}

export async function startCardChallenge(mcId: number, cardId: BankId, action: string) {
  return portalOnly(mcId, 'Card management').startCardChallenge(mcId, cardId, action);
}

export async function sendCardChallengeOtp(mcId: number, challenge: BankChallenge, channel: string) {
  return portalOnly(mcId, 'Card management').sendCardChallengeOtp(mcId, challenge, channel);
}

export async function confirmCardChallengeOtp(mcId: number, challenge: BankChallenge, otp: string) {
  return portalOnly(mcId, 'Card management').confirmCardChallengeOtp(mcId, challenge, otp);
}

export async function getCardDetailsAuthorised(mcId: number, cardId: BankId, token?: string) {
  return portalOnly(mcId, 'Card details').getCardDetailsAuthorised(mcId, cardId, token);
}

export async function getCardPinAuthorised(mcId: number, cardId: BankId, token?: string) {
  return portalOnly(mcId, 'Card PIN').getCardPinAuthorised(mcId, cardId, token);
}

export async function changeCardPinAuthorised(mcId: number, cardId: BankId, token: string, newPin: string) {
  return portalOnly(mcId, 'Card PIN').changeCardPinAuthorised(mcId, cardId, token, newPin);
}

export async function blockCard(mcId: number, cardId: BankId) {
  return portalOnly(mcId, 'Card blocking').blockCard(mcId, cardId);
}

export async function unblockCardAuthorised(mcId: number, cardId: BankId, token?: string) {
  return portalOnly(mcId, 'Card blocking').unblockCardAuthorised(mcId, cardId, token);
}

export async function getCardStatus(mcId: number, cardId: BankId) {
  return portalOnly(mcId, 'Card status').getCardStatus(mcId, cardId);
}

export async function getCardLinkedAccounts(mcId: number, cardId: BankId) {
  return portalOnly(mcId, 'Card accounts').getCardLinkedAccounts(mcId, cardId);
}

export async function unlinkAccountFromCard(mcId: number, cardId: BankId, accountId: BankId) {
  return portalOnly(mcId, 'Card accounts').unlinkAccountFromCard(mcId, cardId, accountId);
}

export async function linkAccountsToCard(mcId: number, cardId: BankId, accountIds: BankId[]) {
  return portalOnly(mcId, 'Card accounts').linkAccountsToCard(mcId, cardId, accountIds);
}

export async function getCardAvailableCurrenciesToLink(mcId: number, cardId: BankId) {
  return portalOnly(mcId, 'Card accounts').getCardAvailableCurrenciesToLink(mcId, cardId);
}

export async function setCardDefaultAccount(mcId: number, cardId: BankId, accountId: BankId) {
  return portalOnly(mcId, 'Card accounts').setCardDefaultAccount(mcId, cardId, accountId);
}

/** Opens the folder of the company's files in the file manager. */
export async function revealClientFolder(mcId: number): Promise<void> {
  await host().shell.openPath(ensureDir(clientFolder(mcId, 'files')));
}
