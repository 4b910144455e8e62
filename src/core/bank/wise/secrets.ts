/** What this Mac keeps of a Wise connection. It is read afresh each time, because the key set-up writes it too. */
import { loadConnectorSecrets, saveConnectorSecrets, updateConnectorSecrets } from '#core/store/secret-files';
import { numberOrNull, oneOf, record, recordOrNull, text, textOrNull, trimmedOrNull } from '#shared/values';
import { isRsaPrivateKey, misconfigured } from '../api-connector/credentials';
import { WebbankError } from '../errors';
import type { BankEnvironment, ConnectorInput } from '../records';

interface WiseSection {
  apiToken: string;
  /** Answers Wise's challenges for Strong Customer Authentication. */
  scaPrivateKeyPem: string | null;
  /** Null until the person has said which of the token's companies this is. */
  profileId: number | null;
  profileName: string | null;
}

export interface WiseSecrets {
  kind: 'wise';
  environment: BankEnvironment;
  /** Present when the network service keeps these keys for the company. */
  source?: 'setup';
  paymentsMode?: 'api' | 'bank_app';
  wise: WiseSection;
}

export function wiseSecrets(mcId: number): WiseSecrets | null {
  const stored = loadConnectorSecrets(mcId);
  const section = recordOrNull(stored?.wise);
  if (stored?.kind !== 'wise' || !section) return null;
  return {
    kind: 'wise',
    environment: stored.environment === 'sandbox' ? 'sandbox' : 'production',
    source: oneOf(stored.source, ['setup']) ?? undefined,
    paymentsMode: oneOf(stored.paymentsMode, ['api', 'bank_app']) ?? undefined,
    wise: {
      apiToken: text(section.apiToken),
      scaPrivateKeyPem: textOrNull(section.scaPrivateKeyPem) || null,
      profileId: numberOrNull(section.profileId),
      profileName: textOrNull(section.profileName) || null,
    },
  };
}

/** An empty field keeps what is stored. The chosen profile stays only while token and environment do. */
export function saveTypedToken(mcId: number, input: ConnectorInput): void {
  const stored = wiseSecrets(mcId);
  const environment = input.environment ?? stored?.environment ?? 'production';
  const apiToken = trimmedOrNull(input.apiToken) ?? stored?.wise.apiToken;
  const scaPrivateKeyPem = trimmedOrNull(input.scaPrivateKeyPem) ?? stored?.wise.scaPrivateKeyPem ?? null;
  if (!apiToken) throw misconfigured('The Wise API token is required.');
  if (scaPrivateKeyPem && !isRsaPrivateKey(scaPrivateKeyPem)) {
    throw misconfigured('The SCA key is not a readable RSA private key (PEM).');
  }
  const isSameAccess = stored?.environment === environment && stored.wise.apiToken === apiToken;
  const profile = isSameAccess ? stored.wise : { profileId: null, profileName: null };
  const wise = { ...profile, apiToken, scaPrivateKeyPem };
  saveConnectorSecrets(mcId, { kind: 'wise', environment, wise } satisfies WiseSecrets);
}

export function saveProfile(mcId: number, profile: Pick<WiseSection, 'profileId' | 'profileName'>): void {
  updateConnectorSecrets(mcId, (secrets) => Object.assign(record(secrets.wise), profile));
}

/** The chosen profile, with which every read and payment begins. */
export function profileId(mcId: number): number {
  const chosen = wiseSecrets(mcId)?.wise.profileId;
  if (!chosen) throw new WebbankError('Wise is not connected.', 401, 'SESSION_DEAD');
  return chosen;
}

export function paymentsMode(mcId: number): 'api' | 'bank_app' {
  return wiseSecrets(mcId)?.paymentsMode ?? 'api';
}
