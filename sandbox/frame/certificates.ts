/** A certificate authority made for this process, and a certificate under it for any host that is asked for. */
import 'reflect-metadata';
import { createHash, KeyObject, randomBytes } from 'node:crypto';
import { createSecureContext, type SecureContext } from 'node:tls';
import * as x509 from '@peculiar/x509';
import { getOrCreate } from '#shared/collections';

export interface Authority {
  /** Its own certificate, for a client to trust. */
  pem: string;
  /** The hash by which Chromium recognises the key of every host's certificate. */
  spki: string;
  contextFor(host: string): Promise<SecureContext>;
}

const ALGORITHM = { name: 'ECDSA', namedCurve: 'P-256', hash: 'SHA-256' };
const NAME = 'CN=Thistlecomb sandbox';
// The keys never leave this process, so the dates need only hold whatever the machine's clock says.
const VALIDITY = { notBefore: new Date('2000-01-01'), notAfter: new Date('2100-01-01') };

let shared: Promise<Authority> | undefined;

/** Every sandbox of a process has the same one, which makes starting another cheap. */
export function authority(): Promise<Authority> {
  shared ??= createAuthority();
  return shared;
}

const generateKeys = () => crypto.subtle.generateKey(ALGORITHM, true, ['sign', 'verify']);
const serialNumber = () => `01${randomBytes(15).toString('hex')}`;

async function createAuthority(): Promise<Authority> {
  const [rootKeys, hostKeys] = await Promise.all([generateKeys(), generateKeys()]);
  const root = await x509.X509CertificateGenerator.createSelfSigned({
    ...VALIDITY,
    serialNumber: serialNumber(),
    name: NAME,
    keys: rootKeys,
    signingAlgorithm: ALGORITHM,
    extensions: [
      new x509.BasicConstraintsExtension(true, 0, true),
      new x509.KeyUsagesExtension(x509.KeyUsageFlags.keyCertSign, true),
    ],
  });

  async function issue(host: string): Promise<SecureContext> {
    const certificate = await x509.X509CertificateGenerator.create({
      ...VALIDITY,
      serialNumber: serialNumber(),
      subject: [{ CN: [host] }],
      issuer: NAME,
      publicKey: hostKeys.publicKey,
      signingKey: rootKeys.privateKey,
      signingAlgorithm: ALGORITHM,
      extensions: [new x509.SubjectAlternativeNameExtension([{ type: 'dns', value: host }])],
    });
    const key = KeyObject.from(hostKeys.privateKey).export({ type: 'pkcs8', format: 'pem' });
    return createSecureContext({ key, cert: certificate.toString('pem') });
  }

  const contexts = new Map<string, Promise<SecureContext>>();
  const publicKey = KeyObject.from(hostKeys.publicKey).export({ type: 'spki', format: 'der' });
  return {
    pem: root.toString('pem'),
    spki: createHash('sha256').update(publicKey).digest('base64'),
    contextFor: (host) => getOrCreate(contexts, host, () => issue(host)),
  };
}
