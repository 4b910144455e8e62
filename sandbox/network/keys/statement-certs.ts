/** Certificates for people's statement keys. */
import { createPublicKey, generateKeyPairSync, sign } from 'node:crypto';
import { DAY_MS } from '#shared/days';
import { text } from '#shared/values';
import type { Network } from '../network';
import { refuse, requiredText } from '../refusals';

const CERTIFICATE_LIFE_MS = 30 * DAY_MS;

export function statementCertRoutes(network: Network) {
  /** By company uid: the holder that its certificates name. Without one they name the holder that was asked for. */
  const holders = new Map<string, string>();
  const root = () =>
    network.keep('network.statement-root', () => ({
      pem: text(generateKeyPairSync('ed25519').privateKey.export({ type: 'pkcs8', format: 'pem' })),
    }));

  network.companyRoute('POST', 'statement-cert', 'member', ({ body, company }) => {
    const pub = requiredText(body, 'statement_pubkey');
    if (!/^[\w-]{43}$/.test(pub) || body.tolvik_uid !== company.uid) refuse(422, null, 'The request is not valid.');
    const holder = holders.get(company.uid) ?? requiredText(body, 'holder');
    const exp = new Date(network.now() + CERTIFICATE_LIFE_MS).toISOString();
    const cert = JSON.stringify({
      v: 1,
      kid: pub.slice(0, 8),
      pub,
      holder,
      uid: company.uid,
      iat: network.nowIso(),
      exp,
    });
    return { cert, sig: sign(null, Buffer.from(cert), root().pem).toString('base64url'), exp };
  });

  return {
    holders,
    /** The raw Ed25519 key that signs the certificates' texts. */
    publicKey: () => text(createPublicKey(root().pem).export({ format: 'jwk' }).x),
  };
}
