/** What a person's iPhone is sent when it asks for an API bank connection that this Mac holds. */
import { sha256Hex } from '#core/base/hash';
import type { BankAccessGrant } from '#core/identity/access-grants';
import { type JsonRecord, record, text, trimmedOrNull } from '#shared/values';
import { describeCertificate } from '../revolut/certificate';

/**
 * With no flags on the pattern, a stray space or trailing newline in the stored ID makes it fail,
 * as do IDs shorter than 16 or longer than 128 characters.
 */
const SENDABLE_CLIENT_ID = /^[A-Za-z0-9_-]{16,128}$/;

/** `payload` is sealed for the phone. `body` is all that the network service can read. */
type BuiltGrant = { ok: true; payload: JsonRecord; body: JsonRecord } | { ok: false; why: string };

const cannot = (why: string): BuiltGrant => ({ ok: false, why });

/**
 * Colons and case are taken out so that both ends compare one spelling: "AB:0F" becomes "ab0f".
 * The optional chain makes an undescribable certificate null, which revolutGrant turns into a
 * refusal.
 */
function certificateFingerprint(pem: string): string | null {
  return describeCertificate(pem)?.fingerprintSha256.replaceAll(':', '').toLowerCase() ?? null;
}

function tokenFingerprint(token: string): string {
  return sha256Hex(token.trim());
}

/**
 * The private key and the refresh token go into the payload alone, because the body leaves this
 * Mac unsealed. A missing refresh token does not stop the grant: it is sent as null. The checks
 * run from "not set up" to "malformed", so the person is told the most basic obstacle first.
 */
function revolutGrant(section: JsonRecord, relayOn: boolean): BuiltGrant {
  const client_id = text(section.clientId);
  const private_key_pem = text(section.privateKeyPem);
  const certificate_pem = text(section.certificatePem);
  if (!client_id || !private_key_pem) return cannot('Revolut isn’t set up on this Mac for this company.');
  if (!certificate_pem) {
    return cannot('This Mac doesn’t keep the Revolut certificate — set Revolut up on the iPhone instead.');
  }
  const fingerprint = certificateFingerprint(certificate_pem);
  if (!fingerprint) return cannot('The Revolut certificate on this Mac can’t be read.');
  if (!SENDABLE_CLIENT_ID.test(client_id)) return cannot('The Revolut Client ID on this Mac doesn’t look right.');
  return {
    ok: true,
    payload: { client_id, private_key_pem, certificate_pem, refresh_token: section.refreshToken ?? null },
    body: { fingerprint, certificate_pem, client_id, whitelist_ticked: relayOn },
  };
}

/**
 * The defaults turn absent optional fields into explicit nulls, so those keys survive
 * JSON.stringify. A token of blanks counts as none. The body describes the token by its hash and
 * last four characters, without the token itself.
 */
function wiseGrant({ apiToken, scaPrivateKeyPem = null, profileId = null }: JsonRecord): BuiltGrant {
  const token = trimmedOrNull(apiToken);
  if (!token) return cannot('Wise isn’t set up on this Mac for this company.');
  return {
    ok: true,
    payload: { api_token: token, sca_private_key_pem: scaPrivateKeyPem, profile_id: profileId },
    body: { fingerprint: tokenFingerprint(token), last4: token.slice(-4) },
  };
}

/**
 * Any kind other than 'revolut' is built as Wise, so a further kind needs its own branch here. The
 * environment is production unless the secrets say exactly 'sandbox', also when there are no
 * secrets. The grant's ids stand in the sealed payload too, which ties the secrets to this one
 * request.
 */
export function buildGrant(request: BankAccessGrant, secrets: JsonRecord | null, relayOn: boolean): BuiltGrant {
  const { kind, grant_id, company_uid, connection_uid } = request;
  const section = record(secrets?.[kind]);
  const built = kind === 'revolut' ? revolutGrant(section, relayOn) : wiseGrant(section);
  if (!built.ok) return built;
  const env = secrets?.environment === 'sandbox' ? 'sandbox' : 'production';
  return {
    ok: true,
    payload: { v: 1, kind, grant_id, company_uid, connection_uid, env, ...built.payload },
    body: { grant_id, ...built.body, env },
  };
}
