/** Set-up keys of Revolut and Wise connections, which become the secrets that their connectors read. */
import { attempt } from '#core/base/background';
import { signedCall } from '#core/network/company-calls';
import { primaryOf } from '#core/store/companies';
import { isDisconnected } from '#core/store/companies/disconnected';
import { accountForConnection } from '#core/store/companies/placing';
import { get } from '#core/store/managed-clients';
import {
  clearConnectorSecrets,
  loadConnectorSecrets,
  saveConnectorSecrets,
  updateConnectorSecrets,
} from '#core/store/secret-files';
import { now } from '#shared/clock';
import { type JsonRecord, record, text, textOrNull, trimmedOrNull } from '#shared/values';
import { type BankKeyKind, load, type SetupInfo, save } from './store';

const SET_UP = 'setup';

function textField(value: unknown): string | null {
  return trimmedOrNull(textOrNull(value));
}

function numberField(value: unknown): number | null {
  if (typeof value === 'number') return value;
  return typeof value === 'string' && /^\d+$/.test(value) ? Number(value) : null;
}

function environmentOf(box: JsonRecord): 'sandbox' | 'production' {
  return textField(box.environment) === 'sandbox' ? 'sandbox' : 'production';
}

function revolutSecrets(box: JsonRecord, stored: JsonRecord): JsonRecord | null {
  const clientId = textField(box.client_id);
  const privateKeyPem = textField(box.private_key_pem);
  const issuer = textField(box.issuer);
  if (!clientId || !privateKeyPem || !issuer) return null;
  const isSame = record(stored.revolut).clientId === clientId && stored.environment === environmentOf(box);
  const kept = isSame ? record(stored.revolut) : {};
  return {
    clientId,
    privateKeyPem,
    certificatePem: textField(box.certificate_pem) ?? undefined,
    issuer,
    redirectUri: textField(box.redirect_uri),
    accessToken: kept.accessToken ?? null,
    accessExpiresAt: kept.accessExpiresAt ?? null,
    refreshToken: textField(box.refresh_token) ?? kept.refreshToken ?? null,
    consentAt: numberField(box.consent_at) ?? kept.consentAt ?? null,
    refreshExpiresAt: numberField(box.refresh_expires_at) ?? kept.refreshExpiresAt ?? null,
  };
}

function wiseSecrets(box: JsonRecord, stored: JsonRecord): JsonRecord | null {
  const apiToken = textField(box.api_token);
  if (!apiToken) return null;
  const kept = record(stored.wise).apiToken === apiToken ? record(stored.wise) : {};
  return {
    apiToken,
    scaPrivateKeyPem: textField(box.sca_private_key_pem),
    profileId: numberField(box.profile_id) ?? kept.profileId ?? null,
    profileName: kept.profileName ?? null,
  };
}

/** A Revolut record without a client id holds only a certificate that this Mac made. */
function typedByPerson(secrets: JsonRecord, kind: BankKeyKind): boolean {
  return secrets.source !== SET_UP && (kind === 'wise' || textField(record(secrets.revolut).clientId) !== null);
}

/**
 * Answers the managed client that now has the key; null when the key is incomplete, the person typed one after `since`, or
 * they disconnected the bank.
 */
export function applyBank(
  primaryId: number,
  connectionUid: string,
  kind: BankKeyKind,
  box: JsonRecord,
  since: number,
): number | null {
  const mcId = accountForConnection(primaryId, { connection_uid: connectionUid, bank_kind: kind });
  if (isDisconnected(mcId)) return null;
  const stored = loadConnectorSecrets(mcId) ?? {};
  if (typedByPerson(stored, kind) && Date.parse(text(stored.updatedAt)) >= since) return null;
  const secrets = kind === 'revolut' ? revolutSecrets(box, stored) : wiseSecrets(box, stored);
  if (!secrets) return null;
  const paymentsMode = textField(box.payments) === 'bank_app' ? 'bank_app' : 'api';
  saveConnectorSecrets(mcId, { kind, environment: environmentOf(box), source: SET_UP, paymentsMode, [kind]: secrets });
  return mcId;
}

/** Whether the box carries the private key that the connection has already. */
export function holdsRevolutKey(mcId: number, box: JsonRecord): boolean {
  const held = textField(record(loadConnectorSecrets(mcId)?.revolut).privateKeyPem);
  return held !== null && held === textField(box.private_key_pem);
}

/** A colleague who took the bank over has ended the consent here, and may have handed the bank back since. */
export function lacksConsent(mcId: number, box: JsonRecord): boolean {
  const { refreshToken } = record(loadConnectorSecrets(mcId)?.revolut);
  return textField(box.refresh_token) !== null && !refreshToken;
}

export function bankSetUpByTolvik(mcId: number): boolean {
  return loadConnectorSecrets(mcId)?.source === SET_UP;
}

/** Secrets that the person typed stay. */
export function dropSetUpSecrets(mcId: number): void {
  if (bankSetUpByTolvik(mcId)) clearConnectorSecrets(mcId);
}

export function bankSetupInfo(mcId: number): { setAt: string | null; setBy: string | null; self: boolean } | null {
  const entry = Object.values(load().banks).find((bank) => bank.mcId === mcId);
  return entry ? { setAt: entry.setAt, setBy: entry.setBy, self: entry.selfAt !== undefined } : null;
}

/** The service has agreed to keep the Revolut keys that this Mac made. */
export function recordSelfSetUp(
  mcId: number,
  { setBy, setAt, fingerprint, consentGiven }: SetupInfo & { consentGiven: boolean },
): void {
  const connectionUid = get(mcId)?.connection_uid;
  if (!connectionUid) return;
  updateConnectorSecrets(mcId, (secrets) => {
    secrets.source = SET_UP;
  });
  // Without a fingerprint the next refresh applies the service's copy, which has the consent's refresh token.
  const info = { fingerprint: consentGiven ? '' : fingerprint, setBy, setAt };
  const keys = load();
  save({ ...keys, banks: { ...keys.banks, [connectionUid]: { ...info, kind: 'revolut', mcId, selfAt: now() } } });
}

/** After the person authorised a set-up Revolut connection here, so that their other devices need not. */
export function handBackBankToken(mcId: number): Promise<void> {
  return attempt('[setup] handing back the bank token', async () => {
    const secrets = loadConnectorSecrets(mcId);
    const connectionUid = get(mcId)?.connection_uid;
    const { refreshToken, consentAt = null, refreshExpiresAt = null } = record(secrets?.revolut);
    if (secrets?.source !== SET_UP || secrets.kind !== 'revolut' || !refreshToken || !connectionUid) return;
    await signedCall(primaryOf(mcId), 'POST', 'secrets', `secrets/revolut/${encodeURIComponent(connectionUid)}`, {
      refresh_token: refreshToken,
      consent_at: consentAt,
      refresh_expires_at: refreshExpiresAt,
    });
  });
}
