import type { Operations, Sender } from '#bridge/operations';
import { attempt } from '#core/base/background';
import { refreshSetupKeys } from '#core/identity/provided-keys';
import { countStored } from '#core/ledger/transaction-lists';
import { clearStored } from '#core/ledger/transactions';
import { walletAccounts } from '#core/ledger/wallets';
import { clearDisconnected, isDisconnected } from '#core/store/companies/disconnected';
import { loadConnectorSecrets, saveConnectorSecrets } from '#core/store/secret-files';
import type { BankRefusal } from '#shared/bank-refusal-words';
import { nowIso } from '#shared/clock';
import { idOf, type JsonRecord, oneOf, record, text, textOrNull } from '#shared/values';
import { recordAccessEvent } from '../access-events';
import { guardBankConnection, releaseBankConnection } from '../lease';
import { afterBankLogin, ownershipPreflight } from '../ownership/check';
import { refusalLine } from '../ownership/standing';
import { clearForClient } from '../read-cache';
import type { ConnectorInput, ConnectorStatus } from '../records';
import * as router from '../router';
import { bankConnected } from '../sign-in';
import { holdersBank } from './cards';
import { offeredProfiles } from './profiles';

/** With `refusal`, the bank is not the company's, or that could not be checked. */
export type Authorisation = ConnectorStatus & { refusal?: BankRefusal };

/** With `refusal`, the connection and its ledger are as they were before the choice. */
interface ProfileChoice {
  status: ConnectorStatus;
  /** How many stored rows went. */
  cleared: number;
  refusal?: BankRefusal;
}

function parseInput(value: unknown): ConnectorInput {
  const given = record(value);
  const field = (name: keyof ConnectorInput) => textOrNull(given[name]) ?? undefined;
  return {
    environment: oneOf(given.environment, ['production', 'sandbox']) ?? undefined,
    clientId: field('clientId'),
    privateKeyPem: field('privateKeyPem'),
    redirectUri: field('redirectUri'),
    issuer: field('issuer'),
    apiToken: field('apiToken'),
    scaPrivateKeyPem: field('scaPrivateKeyPem'),
  };
}

function refused(status: ConnectorStatus, refusal: BankRefusal): Authorisation {
  return { ...status, connected: false, detail: refusalLine(refusal), refusal };
}

async function takeLease(mcId: number): Promise<void> {
  const lease = await guardBankConnection(mcId);
  if (!lease.ok) throw new Error(lease.message);
}

/**
 * The keys that were set up for the company stay away from a bank that was disconnected here. Now they come back, and with
 * Revolut's consent among them nobody has to give it again.
 */
async function connect(mcId: number): Promise<ConnectorStatus> {
  if (!isDisconnected(mcId)) return router.connectorAuthorize(mcId);
  clearDisconnected(mcId);
  await refreshSetupKeys(mcId, true);
  const status = await router.connectorStatus(mcId);
  return status.connected || !status.configured ? status : router.connectorAuthorize(mcId);
}

async function authorize(mcId: number): Promise<Authorisation> {
  const refusal = ownershipPreflight(mcId);
  if (refusal) return refused(await router.connectorStatus(mcId), refusal);
  await takeLease(mcId);
  const status = await connect(mcId);
  if (!status.connected) return status;
  const check = await afterBankLogin(mcId);
  if (!check.ok) return refused(await router.connectorStatus(mcId).catch(() => status), check.refusal);
  bankConnected(mcId, 'API connector');
  return status;
}

async function forget(mcId: number): Promise<{ ok: true }> {
  await router.connectorForget(mcId);
  recordAccessEvent(mcId, 'bank.disconnect', { via: 'connector removed' });
  await releaseBankConnection(mcId);
  return { ok: true };
}

async function refusedChoice(mcId: number, refusal: BankRefusal): Promise<ProfileChoice> {
  return { status: await router.connectorStatus(mcId), cleared: 0, refusal };
}

/** A refusal signs out, which for a token means forgetting it. A wrong choice must cost neither it nor the last choice. */
async function undoChoice(mcId: number, before: JsonRecord | null): Promise<void> {
  if (before) saveConnectorSecrets(mcId, before);
  clearForClient(mcId);
  if (await router.isLoggedIn(mcId)) await guardBankConnection(mcId);
}

/**
 * Another profile is another holder: it is admitted like any sign-in, and only then does the last one's ledger go. With a new
 * token, and on a colleague's computer, only its accounts tell whose that ledger is.
 */
async function switchProfile(mcId: number, profileId: string): Promise<ProfileChoice> {
  const refusal = ownershipPreflight(mcId);
  if (refusal) return refusedChoice(mcId, refusal);
  const chosen = (await offeredProfiles(mcId)).find(({ id }) => id === profileId);
  if (chosen?.refusal) throw new Error(chosen.refusal);
  await takeLease(mcId);
  const before = loadConnectorSecrets(mcId);
  const known = new Set(walletAccounts(mcId).map(({ number }) => number));
  const startedAt = nowIso();
  const status = await router.useBankProfile(mcId, profileId);
  const check = await afterBankLogin(mcId, { isNewHolder: true });
  if (!check.ok) {
    await undoChoice(mcId, before);
    return refusedChoice(mcId, check.refusal);
  }
  const isSameHolder = walletAccounts(mcId).some(({ number, readAt = '' }) => readAt >= startedAt && known.has(number));
  const cleared = isSameHolder ? 0 : countStored(mcId);
  if (!isSameHolder) clearStored(mcId);
  clearForClient(mcId);
  // The balances that the check read went with the old ledger.
  await attempt('[bank] accounts of the new profile', () => router.getAccounts(mcId));
  bankConnected(mcId, 'API connector');
  return { status, cleared };
}

/** Setting up and ending an API bank's connection, and any bank's session. */
export const bankConnectorOperations = {
  bankConnectorConfigure: (_sender: Sender, id: number, input: ConnectorInput) =>
    router.connectorConfigure(holdersBank(id), parseInput(input)),
  bankConnectorAuthorize: (_sender: Sender, id: number) => authorize(idOf(id)),
  bankConnectorForget: (_sender: Sender, id: number) => forget(holdersBank(id)),
  bankUseProfile: (_sender: Sender, id: number, profileId: string) => switchProfile(idOf(id), text(profileId)),
  bankSessionInfo: (_sender: Sender, id: number) => router.getSessionInfo(idOf(id)),
  bankPingSession: (_sender: Sender, id: number) => router.pingSession(idOf(id)),
} satisfies Operations;
