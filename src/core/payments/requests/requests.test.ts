/*
 * Drives payment requests through the bridge of a signed-in core, against a sandboxed service
 * whose state the tests read and change directly. Each test starts its own core, so marks, notes
 * and notices do not carry over. A test that needs a request to be made publishes the receiving
 * account first. The numeric codes expected are the ones the bridge hands on with a refusal.
 */
import { expect, test } from 'vitest';
import { ACCOUNTS } from '#sandbox/demo/books/accounts';
import { DEMO_COMPANIES } from '#sandbox/demo/people';
import { qrLimitInSettings } from '#shared/bills/words';
import { MINUTE_MS } from '#shared/days';
import { addDocument } from '#testing/fixtures/documents';
import { sampleFile } from '#testing/fixtures/sample-files';
import { type SignedInCore, startSignedIn } from '#testing/sign-in';

const { aurelia, boreas } = DEMO_COMPANIES;
/**
 * Written as a person might type it: "1.250,50" has to arrive as 125050 hundredths, and "eur" has
 * to pass as a currency.
 */
const REQUEST = { amount: '1.250,50', currency: 'eur', reference: 'Shared berth' };

function publishAccount({ sandbox }: SignedInCore): void {
  const account = { iban: ACCOUNTS.aurelia.main.iban, bic: null, bank_name: null, currency: 'EUR', label: null };
  sandbox.network.payDirectory.put(aurelia.uid, aurelia.name, [account]);
}

test('a request is refused until the account is published, then lands in the other company’s To Pay', async () => {
  const core = await startSignedIn({ companies: ['aurelia', 'boreas'] });
  const { bridge, clock, mcId } = core;
  const payer = core.mcIdOf('boreas');
  expect(await bridge.payreqTargets(mcId)).toEqual([{ uid: boreas.uid, name: boreas.name }]);
  // The uid is in capitals to show that its spelling does not matter.
  const input = { ...REQUEST, toUid: boreas.uid.toUpperCase(), files: [{ path: await sampleFile() }] };
  // This refusal carries a code, so `createPayreq` ends its note, and the same input below goes
  // out as a new request.
  expect(await clock.run(bridge.payreqCreate(mcId, input))).toEqual({
    ok: false,
    code: 2706,
    error:
      'Publish your receiving account on Tolvik first (Pay by UID) — a request needs it. You find it in Bank, under “Account holder”',
  });

  publishAccount(core);
  const made = await clock.run(bridge.payreqCreate(mcId, input));
  if (!made.ok) throw new Error(made.error);
  expect(made.payreq).toMatchObject({ amount: '125050', assuranceWords: 'Tolvik-verified', url: expect.any(String) });
  // The payer, not the maker, opens the attachment, and does so by a digest in capitals.
  const digest = made.payreq.docs[0]?.doc.toUpperCase() ?? '';
  expect(await clock.run(bridge.payreqDocument(payer, digest))).toMatchObject({ ok: true, kind: 'pdf' });
  expect((await bridge.payreqAttachables(payer)).bills).toMatchObject([{ label: `${aurelia.name} · EUR 1250.50` }]);

  const bill = core.sandbox.network.bills.of(boreas.uid)[0]?.id ?? '';
  const onePress = () => clock.run(bridge.billPay(payer, bill, { method: 'bank', fromAccount: '42153678' }));
  const above = await onePress();
  expect(!above.ok && qrLimitInSettings(above)).toBe(true);
  // Exactly the sum of 1250.50. The payment then goes through, so the limit itself is still within
  // the limit.
  await bridge.payreqSetLimit(payer, '125050', 'EUR');
  expect(await onePress()).toMatchObject({
    state: 'paying',
    payment: { amount: 1250.5, beneficiaryIban: ACCOUNTS.aurelia.main.iban },
  });
  expect(await bridge.payreqGet(mcId, made.payreq.request)).toMatchObject({ payreq: { state: 'claimed' } });
  // Once the payer's payment is under way the request is claimed, and cancelling is refused.
  expect(await bridge.payreqCancel(mcId, made.payreq.request)).toMatchObject({ code: 2711 });
});

test('a supplier’s To Pay counts what is owed in hundredths, as it does bills, also in yen', async () => {
  const core = await startSignedIn();
  publishAccount(core);
  await core.bridge.payreqCreate(core.mcId, { amount: '5000', currency: 'JPY' });
  // Yen have no hundredths, yet 5000 becomes 5000 × 100 = 500,000, the scale that To Pay uses for
  // every currency.
  expect(await core.bridge.toPayIncoming(core.mcId)).toMatchObject({ incoming: [{ amountMinor: 500_000 }] });
});

test.each([
  ['a second press', () => undefined],
  ['a restart', (core: SignedInCore) => core.restart()],
])('a lost answer and %s make one request, also where this Mac’s clock is ahead', async (_then, meanwhile) => {
  const core = await startSignedIn({
    prepare({ network }) {
      // The service is five minutes behind. Measured by this Mac's clock, its `createdAt` would
      // fall outside the one minute that `isMade` allows, so the note has to use the service's
      // time.
      network.clockSkewMs = -5 * MINUTE_MS;
    },
  });
  const { clock, mcId, sandbox } = core;
  publishAccount(core);
  const press = (input = REQUEST) => clock.run(core.bridge.payreqCreate(mcId, input));
  // Only the answer is lost; the request itself is made, as the later press finds it.
  sandbox.dropNext('POST /payreqs');
  expect(await press()).toMatchObject({ ok: false, error: expect.stringContaining('can’t be reached') });
  // Other content in between gets a request of its own and must not end the note on the first.
  expect(await press({ ...REQUEST, amount: '7' })).toMatchObject({ created: true });
  await meanwhile(core);
  expect(await press()).toMatchObject({ ok: true, created: false });
  // The note ended with the press before, so the same content is now meant as a further request.
  expect(await press()).toMatchObject({ ok: true, created: true });
  // The one whose answer was lost, the one of 7, and the last.
  expect(sandbox.network.payreqs.of(aurelia.uid)).toHaveLength(3);
});

test('what cannot be attached refuses the request, and nothing is sent', async () => {
  const core = await startSignedIn({ companies: ['aurelia', 'boreas'] });
  const refusals = [
    [{ bill: '../people' }, 'That bill has no file to attach'],
    [{ blob: 'abc' }, 'No such file'],
    [{ invoiceId: addDocument(core.mcIdOf('boreas')) }, 'That document is not this company’s'],
    [{ path: 'scan.tiff' }, 'scan.tiff: add a PDF or a photo (JPEG, PNG, HEIC)'],
  ] as const;
  // Counted after sign-in, so that only calls made by the refused attempts would show.
  const sent = core.sandbox.requests(/quendrill/).length;
  for (const [file, error] of refusals) {
    expect(await core.bridge.payreqCreate(core.mcId, { ...REQUEST, files: [file] })).toEqual({
      ok: false,
      code: 2712,
      error,
    });
  }
  expect(core.sandbox.requests(/quendrill/)).toHaveLength(sent);
});

test('a document that arrives damaged is not shown', async () => {
  const { bridge, clock, mcId, sandbox } = await startSignedIn();
  const sha256 = sandbox.network.vault.putFile(aurelia.uid, '%PDF-1.7');
  // The length stays the same and only the content changes, so the bytes no longer fit the digest
  // they are asked by.
  sandbox.network.vault.of(aurelia.uid).blobs.get(sha256)?.bytes.fill(0);
  expect(await clock.run(bridge.payreqDocument(mcId, sha256))).toEqual({
    ok: false,
    error: 'The file did not arrive whole — try again',
  });
});

test('QR pay off is told once, and the next success clears it', async () => {
  const { bridge, mcId, sandbox, events } = await startSignedIn({ as: 'owner' });
  sandbox.network.payreqs.settings.off.add(aurelia.uid);
  expect(await bridge.payreqCompanyQr(mcId)).toMatchObject({ code: 2700, off: true });
  // Both ask for state "all", one by default and one in words, so they share a key and a single
  // call.
  await Promise.all([bridge.payreqsList(mcId), bridge.payreqsList(mcId, { state: 'all' })]);
  expect(sandbox.requests('GET /payreqs')).toHaveLength(1);
  expect(await bridge.payreqCan(mcId)).toEqual({ on: false, request: false, rotate: false, limit: false });
  // Two calls were told that QR pay is off, but the mark changes only once, and so does the
  // notice.
  expect(events('payreqsChanged')).toHaveLength(1);

  sandbox.network.payreqs.settings.off.clear();
  await bridge.payreqsList(mcId);
  expect(await bridge.payreqCan(mcId)).toEqual({ on: true, request: false, rotate: true, limit: true });
  // Refused by role within the core, though an owner may rotate and set the limit.
  expect(await bridge.payreqCreate(mcId, REQUEST)).toMatchObject({ code: 2709 });
  // The second notice is for the mark being cleared; the refused creation adds none.
  expect(events('payreqsChanged')).toHaveLength(2);
});

test('the company code stays until it is renewed, and a request can be cancelled', async () => {
  const core = await startSignedIn();
  const { bridge, mcId } = core;
  publishAccount(core);
  const code = await bridge.payreqCompanyQr(mcId);
  expect(code).toMatchObject({ qr: { payable: true, qrLimit: { amountMinor: '100000' } } });
  expect(await bridge.payreqCompanyQr(mcId)).toEqual(code);
  // The old short code serves as the pattern that the new one must not match.
  expect(await bridge.payreqCompanyQr(mcId, true)).toMatchObject({
    qr: { short: expect.not.stringMatching(code.ok ? code.qr.short : '') },
  });
  const made = await bridge.payreqCreate(mcId, REQUEST);
  expect(await bridge.payreqCancel(mcId, made.ok ? made.payreq.request : '')).toMatchObject({
    payreq: { state: 'cancelled' },
  });
});
