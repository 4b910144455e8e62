/** The two ways in which a person gives a connection its key outside the guided set-up: typed, or made here. */
import { REVOLUT_REDIRECT_URI } from '#shared/addresses';
import { trimmedOrNull } from '#shared/values';
import { isRsaPrivateKey, misconfigured } from '../api-connector/credentials';
import type { BankCertificate, CertificateOptions, ConnectorInput } from '../records';
import { generateSelfSignedCertificate } from './certificate';
import { issuerOf, NO_TOKENS, revolutSecrets, saveRevolutSecrets } from './secrets';

/** An empty field keeps what is stored. The tokens stay only while client id, key and environment do. */
export function saveTypedCredentials(mcId: number, input: ConnectorInput): void {
  const stored = revolutSecrets(mcId);
  const before = stored?.revolut;
  // The environment typed now wins over the stored one; a first set-up without either is
  // production.
  const environment = input.environment ?? stored?.environment ?? 'production';
  const clientId = trimmedOrNull(input.clientId) ?? before?.clientId;
  const privateKeyPem = trimmedOrNull(input.privateKeyPem) ?? before?.privateKeyPem;
  const redirectUri = trimmedOrNull(input.redirectUri) ?? before?.redirectUri;
  // A typed issuer wins. Otherwise it is derived from the redirect address, typed or stored, so a
  // new address brings its own issuer along.
  const issuer = trimmedOrNull(input.issuer) ?? (redirectUri ? issuerOf(redirectUri) : before?.issuer);
  // The checks all come before the save, so refused input leaves the stored credentials untouched.
  if (!clientId) throw misconfigured('Client ID is required.');
  if (!privateKeyPem) throw misconfigured('The private key (PEM) is required.');
  if (!issuer || !redirectUri) throw misconfigured('Redirect URI is required (its domain is the JWT issuer).');
  if (!isRsaPrivateKey(privateKeyPem)) throw misconfigured('That is not a readable RSA private key (PEM).');

  // Trimmed on both sides, because a pasted key often differs from the stored one by a final line
  // break only. With nothing stored, the left side is undefined and the keys count as different.
  const isSameKey = before?.privateKeyPem.trim() === privateKeyPem.trim();
  const isSameIdentity = isSameKey && before.clientId === clientId && stored?.environment === environment;
  // The spread comes first, so the fields below it overwrite what it brings. The certificate is
  // kept only with its own key, since it contains that key's public half and would not fit
  // another.
  saveRevolutSecrets(mcId, {
    kind: 'revolut',
    environment,
    revolut: {
      ...(isSameIdentity ? before : NO_TOKENS),
      clientId,
      privateKeyPem,
      certificatePem: isSameKey ? before.certificatePem : undefined,
      issuer,
      redirectUri,
      refreshExpiresAt: null,
    },
  });
}

/** Replaces the key pair, and with it any consent. */
export function saveNewCertificate(mcId: number, options: CertificateOptions): BankCertificate {
  // The private key is split off here, so that the certificate returned to the caller does not
  // carry it.
  const { privateKeyPem, ...certificate } = generateSelfSignedCertificate({
    commonName: trimmedOrNull(options.commonName) ?? 'Tolvik Quendrill',
    organization: trimmedOrNull(options.organization) ?? undefined,
  });
  const redirectUri = trimmedOrNull(options.redirectUri) ?? REVOLUT_REDIRECT_URI;
  const stored = revolutSecrets(mcId);
  // Client ID and environment carry over from what is stored; without either, the id is empty,
  // which `authorize` refuses, and the environment is production.
  saveRevolutSecrets(mcId, {
    kind: 'revolut',
    environment: stored?.environment ?? 'production',
    revolut: {
      ...NO_TOKENS,
      clientId: stored?.revolut.clientId ?? '',
      privateKeyPem,
      certificatePem: certificate.certificatePem,
      issuer: issuerOf(redirectUri),
      redirectUri,
      refreshExpiresAt: stored?.revolut.refreshExpiresAt ?? null,
    },
  });
  return { ...certificate, redirectUri };
}
