/** The link by which whoever holds a document can check it on the maker's public page. */
import { base64url } from '#core/base/hash';
import { log } from '#core/base/log';
import type { StatementSigner } from '#core/identity/statement-keys';
import { STATEMENT_VERIFY_URL as VERIFY_BASE } from '#shared/addresses';
import type { StatementData, StatementMeta, StatementRequest, VerifyLink } from '../records';
import { verifyPayload } from './payload';

function unsignedLink({ ref, hash }: StatementMeta): VerifyLink {
  // Both values are escaped, as a character such as `&` or `#` would otherwise end the parameter
  // early.
  const url = `${VERIFY_BASE}/?ref=${encodeURIComponent(ref)}&h=${encodeURIComponent(hash)}`;
  return { url, signed: false, keyId: '', payload: '', signature: '' };
}

function signedLink(
  request: StatementRequest,
  meta: StatementMeta,
  data: StatementData,
  signer: StatementSigner,
): VerifyLink {
  const keyId = signer.kid;
  // The signature holds for exactly this string. The link must carry the same one, and serialising
  // the payload again with another key order would break the check.
  const payload = JSON.stringify(verifyPayload(request, meta, data, keyId));
  const signature = signer.sign(payload);
  // The certificate travels with its own signature. Without a delegation neither parameter is
  // added.
  const certified = data.delegation ? `&k=${base64url(data.delegation.cert)}&ks=${data.delegation.sig}` : '';
  const url = `${VERIFY_BASE}/?d=${base64url(payload)}&s=${signature}${certified}`;
  return { url, signed: true, keyId, payload, signature };
}

/** Never fails: a document that cannot be signed still goes out, and says so. */
export function buildVerifyPayload(request: StatementRequest, meta: StatementMeta, data: StatementData): VerifyLink {
  // Having no signer is an ordinary case and isn't logged.
  if (!data.signer) return unsignedLink(meta);
  // This covers the building of the payload as well as the signing, so an error in either leads to
  // the unsigned link.
  try {
    return signedLink(request, meta, data, data.signer);
  } catch (error) {
    log.error('[export] statement signing failed — emitting UNSIGNED verification link:', error);
    return unsignedLink(meta);
  }
}
