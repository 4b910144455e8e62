/** The key pair by which Revolut knows this client, and the self-signed certificate that carries its public half. */
import { generateKeyPairSync, type KeyObject, randomBytes, sign, X509Certificate } from 'node:crypto';
import { now } from '#shared/clock';
import { MINUTE_MS } from '#shared/days';
import { clamp } from '#shared/values';
import type { BankCertificate } from '../records';

/**
 * Makes an RSA key pair and writes a self-signed X.509 certificate for it by hand, in DER. Small
 * helpers each answer a complete element of tag, length and value, and larger parts nest them up
 * to the body, which is then signed and wrapped as PEM. The result is parsed again and checked
 * against the key pair before it is handed out, and its description is taken from that parsed
 * copy. The same description can be had from PEM text alone.
 */
export type CertificateDescription = Omit<BankCertificate, 'redirectUri'>;

interface CertificateRequest {
  commonName: string;
  organization?: string;
  years?: number;
}

const DEFAULT_YEARS = 5;
/** So that a bank whose clock is a little behind takes the certificate at once. */
const BACKDATING_MS = 5 * MINUTE_MS;

/**
 * The last two are the numbered fields 0 and 3 of a certificate body, not general DER types.
 */
const TAG = {
  boolean: 0x01,
  integer: 0x02,
  bitString: 0x03,
  octetString: 0x04,
  null: 0x05,
  objectId: 0x06,
  utf8String: 0x0c,
  utcTime: 0x17,
  sequence: 0x30,
  set: 0x31,
  version: 0xa0,
  extensions: 0xa3,
} as const;

/** As DER writes them. */
const OBJECT_IDS = {
  commonName: '550403', // 2.5.4.3
  organization: '55040a', // 2.5.4.10
  keyUsage: '551d0f', // 2.5.29.15
  basicConstraints: '551d13', // 2.5.29.19
  sha256WithRsa: '2a864886f70d01010b', // 1.2.840.113549.1.1.11
} as const;

type ObjectName = keyof typeof OBJECT_IDS;

/**
 * Lengths below 128 take one byte; longer ones are preceded by 0x80 plus the number of length
 * bytes. So 127 is 7f, 128 is 81 80, and 300 is 82 01 2c.
 */
function derLength(length: number): Buffer {
  if (length < 0x80) return Buffer.of(length);
  const bytes: number[] = [];
  for (let rest = length; rest > 0; rest >>>= 8) bytes.unshift(rest & 0xff);
  return Buffer.of(0x80 + bytes.length, ...bytes);
}

function der(tag: keyof typeof TAG, ...content: Buffer[]): Buffer {
  const value = Buffer.concat(content);
  return Buffer.concat([Buffer.of(TAG[tag]), derLength(value.length), value]);
}

function objectId(name: ObjectName): Buffer {
  return der('objectId', Buffer.from(OBJECT_IDS[name], 'hex'));
}

function positiveInteger(bytes: Buffer): Buffer {
  let digits = Buffer.concat([Buffer.of(0), bytes]);
  // DER integers are signed and as short as possible. The zero in front stays only where the next
  // byte would read as negative: 00 80 is kept, 00 7f becomes 7f.
  while (digits.length > 1 && digits.readUInt8(0) === 0 && digits.readUInt8(1) < 0x80) digits = digits.subarray(1);
  return der('integer', digits);
}

function utcTime(moment: Date): Buffer {
  // Keeps two digits of the year and drops the fraction: 2031-04-05T06:07:08.000Z becomes
  // 310405060708Z. Readers of certificates take years from 50 on as 19xx, so this form serves up
  // to 2049.
  return der('utcTime', Buffer.from(`${moment.toISOString().slice(2, 19).replace(/\D/g, '')}Z`));
}

function attribute(name: ObjectName, value: string): Buffer {
  return der('set', der('sequence', objectId(name), der('utf8String', Buffer.from(value))));
}

/**
 * DER writes true as ff. A reader that does not know a critical extension must reject the
 * certificate.
 */
function criticalExtension(name: ObjectName, value: Buffer): Buffer {
  return der('sequence', objectId(name), der('boolean', Buffer.of(0xff)), der('octetString', value));
}

/**
 * Stands both in the signed body and beside the signature, and the two must be identical.
 */
function signatureAlgorithm(): Buffer {
  return der('sequence', objectId('sha256WithRsa'), der('null'));
}

function validity(years: number): Buffer {
  const notBefore = new Date(now() - BACKDATING_MS);
  const notAfter = new Date(notBefore);
  // Counted in calendar years from the backdated start, so a request for 25 years gets 10. A start
  // on 29 February may end on 1 March.
  notAfter.setUTCFullYear(notBefore.getUTCFullYear() + clamp(years, 1, 10));
  return der('sequence', utcTime(notBefore), utcTime(notAfter));
}

function certificateBody({ commonName, organization, years }: CertificateRequest, publicKey: KeyObject): Buffer {
  const owner = organization ? [attribute('organization', organization)] : [];
  // Used as issuer and as subject, which makes the certificate self-signed.
  const name = der('sequence', ...owner, attribute('commonName', commonName));
  // The empty sequence leaves the authority flag at its default, false.
  const notAnAuthority = criticalExtension('basicConstraints', der('sequence'));
  // Seven unused bits, then only the first bit set: digital signatures.
  const signaturesOnly = criticalExtension('keyUsage', der('bitString', Buffer.of(7, 0x80)));
  // X.509 fixes this order. Version 2 means v3, as counting starts at 0, and only v3 may carry
  // extensions.
  return der(
    'sequence',
    der('version', der('integer', Buffer.of(2))),
    positiveInteger(randomBytes(16)),
    signatureAlgorithm(),
    name,
    validity(years ?? DEFAULT_YEARS),
    name,
    publicKey.export({ type: 'spki', format: 'der' }),
    der('extensions', der('sequence', notAnAuthority, signaturesOnly)),
  );
}

function toPem(certificate: Buffer): string {
  // The last, shorter line gets its line break too, so the end marker starts on a line of its own.
  const lines = certificate.toString('base64').replace(/.{1,64}/g, '$&\n');
  return `-----BEGIN CERTIFICATE-----\n${lines}-----END CERTIFICATE-----\n`;
}

function describe(certificatePem: string, certificate: X509Certificate): CertificateDescription {
  // Node puts each part of the name on its own line; this makes one line of them, such as
  // O=Example, CN=Client.
  return {
    certificatePem,
    subject: certificate.subject.replaceAll('\n', ', '),
    notAfter: certificate.validTo,
    fingerprintSha256: certificate.fingerprint256,
  };
}

/** Synchronous, so that two callers can never make two pairs for one connection. */
export function generateSelfSignedCertificate(
  request: CertificateRequest,
): CertificateDescription & { privateKeyPem: string } {
  const { privateKey, publicKey } = generateKeyPairSync('rsa', { modulusLength: 2048 });
  const body = certificateBody(request, publicKey);
  // The leading zero says that no bits of the signature are unused. It covers the exact bytes of
  // `body`, which must go into the certificate unchanged.
  const signature = der('bitString', Buffer.of(0), sign('sha256', body, privateKey));
  const certificatePem = toPem(der('sequence', body, signatureAlgorithm(), signature));

  const readBack = new X509Certificate(certificatePem);
  if (!readBack.verify(publicKey)) throw new Error('generated certificate failed self-verification');
  // The check before shows that the signature fits the key; this one, that the key written into
  // the certificate is the same.
  if (!readBack.publicKey.equals(publicKey)) throw new Error('generated certificate carries a different key');
  const privateKeyPem = `${privateKey.export({ type: 'pkcs8', format: 'pem' }).toString().trim()}\n`;
  return { privateKeyPem, ...describe(certificatePem, readBack) };
}

/** Null when the text is no certificate. */
export function describeCertificate(certificatePem: string): CertificateDescription | null {
  try {
    return describe(certificatePem, new X509Certificate(certificatePem));
  } catch {
    return null;
  }
}
