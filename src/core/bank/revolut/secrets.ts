/** What this Mac keeps of a Revolut connection. It is read afresh each time, because the set-up writes it too. */
import { loadConnectorSecrets, saveConnectorSecrets } from '#core/store/secret-files';
import { numberOrNull, oneOf, recordOrNull, text, textOrNull } from '#shared/values';
import type { BankEnvironment } from '../records';

export interface RevolutSection {
  /** Empty until Revolut has shown it. */
  clientId: string;
  privateKeyPem: string;
  certificatePem?: string;
  /** Of the client assertions: the host of the redirect address. */
  issuer: string;
  redirectUri: string;
  accessToken: string | null;
  /** Milliseconds since the epoch, like the other two times. */
  accessExpiresAt: number | null;
  /** Having one is what "connected" means. */
  refreshToken: string | null;
  consentAt: number | null;
  refreshExpiresAt: number | null;
}

export interface RevolutSecrets {
  kind: 'revolut';
  environment: BankEnvironment;
  /** Present when the network service keeps these keys for the company. */
  source?: 'setup';
  paymentsMode?: 'api' | 'bank_app';
  revolut: RevolutSection;
}

export const NO_TOKENS = {
  accessToken: null,
  accessExpiresAt: null,
  refreshToken: null,
  consentAt: null,
  refreshExpiresAt: null,
} as const;

export function revolutSecrets(mcId: number): RevolutSecrets | null {
  const stored = loadConnectorSecrets(mcId);
  const section = recordOrNull(stored?.revolut);
  if (stored?.kind !== 'revolut' || !section) return null;
  return {
    kind: 'revolut',
    environment: stored.environment === 'sandbox' ? 'sandbox' : 'production',
    source: oneOf(stored.source, ['setup']) ?? undefined,
    paymentsMode: oneOf(stored.paymentsMode, ['api', 'bank_app']) ?? undefined,
    revolut: {
      clientId: text(section.clientId),
      privateKeyPem: text(section.privateKeyPem),
      certificatePem: textOrNull(section.certificatePem) || undefined,
      issuer: text(section.issuer),
      redirectUri: text(section.redirectUri),
      accessToken: textOrNull(section.accessToken) || null,
      accessExpiresAt: numberOrNull(section.accessExpiresAt),
      refreshToken: textOrNull(section.refreshToken) || null,
      consentAt: numberOrNull(section.consentAt),
      refreshExpiresAt: numberOrNull(section.refreshExpiresAt),
    },
  };
}

export function saveRevolutSecrets(mcId: number, secrets: RevolutSecrets): void {
  saveConnectorSecrets(mcId, secrets);
}

/** Without a record nothing is written. */
export function updateRevolutSection(mcId: number, changes: Partial<RevolutSection>): void {
  const secrets = revolutSecrets(mcId);
  if (secrets) saveRevolutSecrets(mcId, { ...secrets, revolut: { ...secrets.revolut, ...changes } });
}

export function paymentsMode(mcId: number): 'api' | 'bank_app' {
  return revolutSecrets(mcId)?.paymentsMode ?? 'api';
}

/** Empty when the address cannot be read. */
export function issuerOf(redirectUri: string): string {
  return URL.parse(redirectUri)?.hostname ?? '';
}
