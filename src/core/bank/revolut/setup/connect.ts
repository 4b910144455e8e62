/** The guide's last step. Whatever fails, the keys and the Client ID stay, and the person presses Authorise again. */

import { attempt } from '#core/base/background';
import { log } from '#core/base/log';
import { refreshSetupKeys } from '#core/identity/provided-keys';
import { recordSelfSetUp } from '#core/identity/provided-keys/banks';
import { statusWords } from '#core/network/client';
import { clearDisconnected } from '#core/store/companies/disconnected';
import { SERVICE_NAME } from '#shared/addresses';
import type { BankRefusal } from '#shared/bank-refusal-words';
import { errorCode, errorText } from '#shared/errors';
import { joinPresent } from '#shared/text';
import { type JsonRecord, record, trimmedOrNull } from '#shared/values';
import { hasBankCode, WebbankError } from '../../errors';
import { guardBankConnection } from '../../lease';
import { afterBankLogin, ownershipPreflight } from '../../ownership/check';
import { refusalLine } from '../../ownership/standing';
import type { ConnectorStatus } from '../../records';
import { connectorAuthorize, connectorStatus } from '../../router';
import { bankConnected } from '../../sign-in';
import { revolutSecrets } from '../secrets';
import { clearWentToRevolut, revolutSaveClientId } from '.';
import { keptByNetwork, type MacOnlyWhy, selfOutcome, selfSetUp } from './self-set-up';

const LONGEST_FAILURE = 220;

interface ConnectFailure {
  ok: false;
  /**
   * Names the step of revolutConnect that stopped. "keys" comes from keepKeys, "lease" and
   * "consent" from admit, and "ownership" either from the preflight, before any key is touched, or
   * from the holder check after the login.
   */
  stage: 'keys' | 'lease' | 'consent' | 'ownership';
  text: string;
  /** Revolut needs a new certificate. */
  startAgain?: true;
  /** The failure may mean that the company's Revolut plan has no API. */
  plan?: boolean;
  /**
   * Set by notOwned alone, so it comes with the stage "ownership".
   */
  refusal?: BankRefusal;
}

/**
 * A "mac" answer without macOnlyWhy means that the network service was not asked. With it, the
 * service was asked and could not keep the keys.
 */
export type RevolutConnectAnswer =
  { ok: true; kept: 'mac' | 'network'; macOnlyWhy?: MacOnlyWhy; status: ConnectorStatus } | ConnectFailure;

/**
 * "already-connected" stays inside this module: it lets revolutConnect skip the lease and the
 * authorise step, and is reported to the caller as "network".
 */
type KeptKeys = { ok: true; kept: 'network' | 'already-connected' | 'mac'; why?: MacOnlyWhy };

/**
 * Records what the service answered, then decides whether the person must still authorise. With
 * consent already given it fetches the company's keys and reads the local record back, since only
 * a refresh token that has arrived here proves the connection.
 */
async function afterStored(mcId: number, data: JsonRecord): Promise<KeptKeys> {
  const consentGiven = trimmedOrNull(data.consent) === 'given';
  recordSelfSetUp(mcId, {
    setBy: trimmedOrNull(data.set_by),
    setAt: trimmedOrNull(data.set_at),
    fingerprint: trimmedOrNull(data.fingerprint) ?? '',
    consentGiven,
  });
  const facts = [
    data.new_connection ? 'new connection' : 'existing connection',
    Boolean(data.replaced) && 'replaced earlier keys',
    consentGiven && 'consent already given',
  ];
  log.info(`[revolut] mc=${mcId}: keys kept by ${SERVICE_NAME} for the company (${joinPresent(facts, ', ')})`);
  if (!consentGiven) return { ok: true, kept: 'network' };
  clearDisconnected(mcId);
  // A failed fetch does not stop the set-up: the record then still lacks a refresh token, the
  // answer is "network", and the person authorises in the usual way.
  await attempt(`[revolut] mc=${mcId}: fetching the company's keys`, () => refreshSetupKeys(mcId, true));
  return { ok: true, kept: revolutSecrets(mcId)?.revolut.refreshToken ? 'already-connected' : 'network' };
}

async function keepKeys(mcId: number, clientId: string): Promise<KeptKeys | ConnectFailure> {
  // The Client ID is saved first because selfSetUp sends the stored one. A changed ID also drops
  // the "setup" source, so the next check cannot mistake the old hand-over for a current one.
  const saved = revolutSaveClientId(mcId, clientId);
  if (!saved.ok) return { ok: false, stage: 'keys', text: saved.error };
  const secrets = revolutSecrets(mcId);
  if (secrets?.source === 'setup') return { ok: true, kept: 'network' };
  // Without a certificate, or where the network service may not keep these keys, no request is
  // made and the set-up goes on with this Mac's own keys.
  if (!secrets?.revolut.certificatePem || !keptByNetwork(mcId)) return { ok: true, kept: 'mac' };

  const answer = await selfSetUp(mcId, secrets);
  const outcome = selfOutcome(answer);
  if (outcome.kind === 'stored') return afterStored(mcId, record(answer.data));
  if (outcome.kind === 'mac-only') {
    log.info(`[revolut] mc=${mcId}: ${SERVICE_NAME} cannot keep the keys (${outcome.why}) — kept on this Mac`);
    return { ok: true, kept: 'mac', why: outcome.why };
  }
  log.warn(`[revolut] mc=${mcId}: ${SERVICE_NAME} did not keep the keys (${statusWords(answer)})`);
  // The spread adds startAgain only when it is true, so otherwise the field is absent, not false.
  return { ok: false, stage: 'keys', text: outcome.text, ...(outcome.startAgain && { startAgain: true }) };
}

/**
 * A WebbankError with status 403 counts, one with status 500 does not. A consent that was closed
 * or denied counts by its bank code, whatever the status.
 */
function mayBePlanTooSmall(error: unknown): boolean {
  const isRefused = error instanceof WebbankError && [400, 401, 403].includes(error.status);
  return isRefused || hasBankCode(error, 'CONSENT_CLOSED', 'CONSENT_DENIED');
}

function notOwned(refusal: BankRefusal): ConnectFailure {
  return { ok: false, stage: 'ownership', text: refusalLine(refusal), refusal };
}

async function checkHolder(mcId: number): Promise<ConnectFailure | null> {
  const check = await afterBankLogin(mcId);
  return check.ok ? null : notOwned(check.refusal);
}

/** The lease, the owner's consent and the ownership check, in that order. Null when all three went well. */
async function admit(mcId: number): Promise<ConnectFailure | null> {
  // Without the lease the function returns here, before connectorAuthorize is called.
  const lease = await guardBankConnection(mcId);
  if (!lease.ok) return { ok: false, stage: 'lease', text: lease.message };
  try {
    const { connected, detail } = await connectorAuthorize(mcId);
    if (!connected) return { ok: false, stage: 'consent', text: detail ?? 'Not connected.' };
  } catch (error) {
    log.warn(`[revolut] mc=${mcId}: authorise did not finish (${errorCode(error) ?? 'error'})`);
    // Only a thrown error is weighed for the plan hint; an answer that merely says "not connected"
    // carries its own detail and no hint.
    return { ok: false, stage: 'consent', text: errorText(error, LONGEST_FAILURE), plan: mayBePlanTooSmall(error) };
  }
  // Stands outside the try, so an error thrown by the ownership check reaches the caller and is
  // not reported as a failed consent.
  return checkHolder(mcId);
}

export async function revolutConnect(mcId: number, clientId: string): Promise<RevolutConnectAnswer> {
  // Runs before keepKeys, so a refusal here leaves the Client ID unsaved and sends nothing to the
  // network service.
  const refusal = ownershipPreflight(mcId);
  if (refusal) return notOwned(refusal);
  const keys = await keepKeys(mcId, clientId);
  if (!keys.ok) return keys;
  // The service takes a consent before its holder is checked, so even one that it already holds may be a stranger's.
  const failure = await (keys.kept === 'already-connected' ? checkHolder(mcId) : admit(mcId));
  if (failure) return failure;

  // Reached only after the holder check has passed; any earlier failure keeps the mark, and with
  // it the guide's progress.
  clearWentToRevolut(mcId);
  bankConnected(mcId, 'Revolut setup sheet');
  const kept = keys.kept === 'mac' ? 'mac' : 'network';
  return { ok: true, kept, ...(keys.why && { macOnlyWhy: keys.why }), status: await connectorStatus(mcId) };
}
