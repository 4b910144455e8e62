/** The signed-in person's statement key, which the network service certifies for one company and one holder. */
import { generateKeyPairSync, type KeyObject } from 'node:crypto';
import { sha256Hex } from '#core/base/hash';
import { log } from '#core/base/log';
import { signedCall, uidOf } from '#core/network/company-calls';
import { publicKeyB64, signB64 } from '#core/network/ed25519';
import { primaryOf } from '#core/store/companies';
import { jsonSetting } from '#core/store/settings';
import { now } from '#shared/clock';
import { DAY_MS } from '#shared/days';
import { errorText } from '#shared/errors';
import { type JsonRecord, record, text } from '#shared/values';
import { personModeFor } from '../access';
import { encryptionAvailable, personFileName, readKeyFile, removeIdentityFiles, writeKeyFile } from '../sealed-files';
import { currentPersonUid } from '../session-store';
import { certMatches, holderLine, notCertifiedWhy } from './holder';
import { keyIdOf } from './install-key';

const FILE_PREFIX = 'statement-';
/**
 * Renewal starts while the old certificate still works, so a failed request in the last three days
 * does no harm yet.
 */
const RENEW_BEFORE_MS = 3 * DAY_MS;

export interface StatementSigner {
  kid: string;
  sign(message: string): string;
}

/** The service's certificate, a JSON text, and its signature of that text. */
export interface Delegation {
  cert: string;
  sig: string;
}

export type CertifiedSigner = { signer: StatementSigner; delegation: Delegation } | { notCertified: string };

interface Certificate extends Delegation {
  /**
   * Read with Date.parse.
   */
  exp: string;
  /** The statement key that it certifies. */
  pub: string;
}

/**
 * All four fields must be non-empty; one that is missing makes the whole certificate null.
 */
function parseCertificate(value: unknown): Certificate | null {
  const { cert, sig, exp, pub } = record(value);
  const certificate = { cert: text(cert), sig: text(sig), exp: text(exp), pub: text(pub) };
  return Object.values(certificate).every(Boolean) ? certificate : null;
}

function certificateSetting(companyUid: string, holder: string) {
  // Each pair of company and holder has its own setting, so changing the holder does not overwrite
  // the other certificate. The hash keeps the holder's name out of the setting's key.
  return jsonSetting(`stmt_cert:${companyUid}:${sha256Hex(holder).slice(0, 16)}`, parseCertificate);
}

function newStatementKey(fileName: string): KeyObject {
  const { privateKey } = generateKeyPairSync('ed25519');
  writeKeyFile(fileName, privateKey.export({ type: 'pkcs8', format: 'der' }));
  return privateKey;
}

/** A file that cannot be read is replaced: the service certifies the new key at the next issue. */
export function statementKey(personUid: string): { key: KeyObject; pub: string } | null {
  if (!encryptionAvailable()) return null;
  const fileName = personFileName(FILE_PREFIX, personUid);
  const stored = readKeyFile(fileName);
  // The type test matters as much as the read: a readable key of another kind is also replaced.
  const key = stored?.asymmetricKeyType === 'ed25519' ? stored : newStatementKey(fileName);
  return { key, pub: publicKeyB64(key) };
}

function certRequestBody(pub: string, holder: string, companyUid: string): JsonRecord {
  return { statement_pubkey: pub, holder, tolvik_uid: companyUid };
}

/** Empty when the service gave no certificate, for whatever reason. */
async function askForCertificate(mcId: number, body: JsonRecord): Promise<JsonRecord> {
  // A rejected call becomes null and is treated like any status other than 200, so the caller can
  // fall back on a kept certificate.
  const answer = await signedCall(mcId, 'POST', 'statement-cert', 'statement-cert', body).catch(() => null);
  return answer?.status === 200 ? record(answer.data) : {};
}

/**
 * A certificate with two days left fails for three days and passes for zero. An `exp` that does
 * not parse gives NaN, and the comparison is then false.
 */
function lastsFor(certificate: Certificate | null, ms: number): boolean {
  return certificate !== null && Date.parse(certificate.exp) - now() > ms;
}

/** Without a signer the caller signs with the install key, and shows `notCertified` beside the document. */
export async function certifiedSigner(mcId: number, holderName: string): Promise<CertifiedSigner | null> {
  const primaryId = primaryOf(mcId);
  const companyUid = uidOf(primaryId)?.toLowerCase();
  const personUid = currentPersonUid();
  // The mode is tested first because statementKey may create a key file, which should not happen
  // for a company outside person mode.
  const own = companyUid && personUid && personModeFor(primaryId) ? statementKey(personUid) : null;
  if (!companyUid || !own) return null;

  const holder = holderLine(holderName);
  const kept = certificateSetting(companyUid, holder);
  // A certificate for an earlier statement key is refused here, as after the key file was
  // replaced, and so is one whose text names another holder or company.
  const ifUsable = (found: Certificate | null) =>
    found?.pub === own.pub && certMatches(found.cert, holder, companyUid) ? found : null;
  let certificate = ifUsable(kept.get());
  let notCertified: string | null = null;
  if (!lastsFor(certificate, RENEW_BEFORE_MS)) {
    const issued = await askForCertificate(primaryId, certRequestBody(own.pub, holder, companyUid));
    // Our own key is filled in over any `pub` in the answer, so the key test passes by
    // construction; the holder and company are still checked against the certificate's text.
    const renewed = ifUsable(parseCertificate({ ...issued, pub: own.pub }));
    if (renewed) kept.set(renewed);
    else if (issued.cert) notCertified = notCertifiedWhy(text(issued.cert), holder, companyUid);
    // If renewal failed, a kept certificate that is still valid goes on serving.
    certificate = renewed ?? certificate;
  }
  // The second test asks only for time left. With two days remaining and no renewal the signer is
  // still returned, and any refusal reason is dropped; the reason comes back only when nothing
  // usable is left.
  if (!certificate || !lastsFor(certificate, 0)) return notCertified ? { notCertified } : null;
  return {
    signer: { kid: keyIdOf(own.pub), sign: (message) => signB64(own.key, message) },
    delegation: { cert: certificate.cert, sig: certificate.sig },
  };
}

/** A failure must not keep the person from signing out. */
export function clearStatementKeys(): void {
  try {
    // The install key also has a name with this prefix, but it is a .json file outside the
    // identity folder, so it stays.
    removeIdentityFiles(FILE_PREFIX);
  } catch (error) {
    log.warn(`[identity] statement keys not removed: ${errorText(error, 120)}`);
  }
}
