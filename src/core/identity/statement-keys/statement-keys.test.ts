/*
 * Runs statement signing end to end on a core started inside the test, either signed in to a
 * sandbox network or offline. The signed-in tests get a signer and its certificate, then move the
 * clock, sign out or change the holder to see when signing is still allowed. The offline ones use
 * key files in the user data folder, so a restart or a damaged file shows what rests on disk. The
 * last test merges plain issuer records and needs no core.
 */
import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { verifyB64 } from '#core/network/ed25519';
import { DEMO_COMPANIES } from '#sandbox/demo/people';
import { DAY_MS } from '#shared/days';
import { LABELS } from '#shared/labels';
import { startOfflineCore } from '#testing/core';
import { signIn, startSignedIn } from '#testing/sign-in';
import { certifiedSigner } from '.';
import { getOrCreateClientSigningBundle } from './delegated-keys';
import { notCertifiedWhy } from './holder';
import { getStatementPublicKey, signStatementMessage } from './install-key';
import { ISSUER_DEFAULTS, mergeIssuer } from './issuer';

const CERT_ROUTE = 'POST /statement-cert';

test('a certificate is reused, renewed in its last days, and never signs after it has expired', async () => {
  const { mcId, sandbox, clock, bridge } = await startSignedIn({ companies: ['aurelia'] });
  const first = await certifiedSigner(mcId, ' Aurelia   Ltd');
  // The result may also be null or a reason for not being certified, so this check narrows the
  // type before the delegation is read.
  if (!first || !('signer' in first)) throw new Error('Not certified.');
  const { cert, sig } = first.delegation;
  expect(verifyB64(cert, sig, sandbox.network.statementCerts.publicKey())).toBe(true);
  expect(verifyB64('statement', first.signer.sign('statement'), JSON.parse(cert).pub)).toBe(true);

  // Both failures must be used up by day 30, or the last call below could not get a new
  // certificate.
  sandbox.failNext(CERT_ROUTE, { status: 503, times: 2 });
  async function signerAfter(days: number) {
    await clock.jump(days * DAY_MS);
    await bridge.companiesRefresh();
    return certifiedSigner(mcId, 'Aurelia Ltd');
  }
  // The extra spaces in the first name don't matter: on day 26 the same certificate serves, with
  // no second request.
  expect(await signerAfter(26)).toMatchObject({ delegation: { cert } });
  expect(sandbox.requests(CERT_ROUTE)).toHaveLength(1);
  expect(await signerAfter(2)).toMatchObject({ delegation: { cert } });
  // Day 30 is past the certificate's end, and with renewal failing there is no signer at all. The
  // next call succeeds with the same key.
  expect(await signerAfter(2)).toBeNull();
  expect(await signerAfter(0)).toMatchObject({ signer: { kid: first.signer.kid } });
});

test('signing out removes the key, and a certificate for another holder is explained', async () => {
  const core = await startSignedIn({ companies: ['aurelia'] });
  await certifiedSigner(core.mcId, 'Aurelia Ltd');
  await core.bridge.sessionSignOut();
  expect(readdirSync(join(core.userData, 'identity')).filter((name) => name.startsWith('statement-'))).toEqual([]);
  expect(await certifiedSigner(core.mcId, 'Aurelia Ltd')).toBeNull();

  await signIn(core, core.sandbox);
  core.sandbox.network.statementCerts.holders.set(DEMO_COMPANIES.aurelia.uid, 'Boreas Ltd');
  expect(await certifiedSigner(core.mcId, 'Aurelia Ltd')).toEqual({
    notCertified: expect.stringContaining('this document names Aurelia Ltd, the company card names Boreas Ltd.'),
  });
  // Width, case and spacing of the name are ignored, and a certificate without a uid is not
  // refused for that.
  expect(notCertifiedWhy('{"holder":"ＡURELIA  ltd"}', 'Aurelia Ltd', 'a')).toBeNull();
  expect(notCertifiedWhy('{"holder":"Aurelia Ltd","uid":"b"}', 'Aurelia Ltd', 'a')).toContain('another company');
});

test('a delegated key lasts, follows its holder, and is not stored in the clear', async () => {
  const core = await startOfflineCore();
  const first = getOrCreateClientSigningBundle(1, 'Aurelia Ltd');
  await core.restart();
  // A blank name keeps the stored holder, and equality after the restart shows that the bundle was
  // read back from disk.
  expect(getOrCreateClientSigningBundle(1, ' ')).toEqual(first);
  const renamed = getOrCreateClientSigningBundle(1, 'Boreas Ltd');
  expect(renamed.privPkcs8B64).toBe(first.privPkcs8B64);
  expect(JSON.parse(renamed.delegationCert)).toMatchObject({ holder: 'Boreas Ltd', rootKid: first.rootKid });
  // The signature covers the label followed by the certificate text, so checking the certificate
  // alone would fail.
  const signed = LABELS.statementDelegation + renamed.delegationCert;
  expect(verifyB64(signed, renamed.delegationSig, getStatementPublicKey())).toBe(true);
  expect(readFileSync(join(core.userData, 'client-signing-keys.json'), 'utf8')).not.toContain(first.privPkcs8B64);
});

test.each([
  ['client-signing-keys.json', () => getOrCreateClientSigningBundle(1, 'Aurelia Ltd')],
  ['statement-signing-key.json', () => signStatementMessage('statement')],
])('a damaged %s fails the operation and is left as it is', async (name, use) => {
  const file = join((await startOfflineCore()).userData, name);
  // JSON cut off in the middle. Writing a fresh key over it would lose the old one, hence the
  // check of the content afterwards.
  writeFileSync(file, '{"1": {"pri');
  expect(use).toThrow('cannot be read');
  expect(readFileSync(file, 'utf8')).toBe('{"1": {"pri');
});

test('only the network’s issuer clears a default, and the sources are not mixed', () => {
  const blanks = { legalName: ' ', registrationNumber: '' };
  expect(mergeIssuer(blanks, { bic: 'LOCAL' })).toEqual({ ...ISSUER_DEFAULTS, registrationNumber: '' });
  // Without a network issuer the local bic counts; above, it was dropped although the network gave
  // none.
  expect(mergeIssuer(null, { ...blanks, bic: 'LOCAL' })).toEqual({ ...ISSUER_DEFAULTS, bic: 'LOCAL' });
});
