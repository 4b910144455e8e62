/*
 * Drives payments through the router against a sandbox portal and checks both what the caller gets
 * and what the portal then holds. A payment takes two submits: the first creates the transfer and
 * brings back a challenge, and the second carries the token for the confirmed code together with
 * the transfer's id. The tests build their own core and holder through setUp, so balances, planned
 * failures and request counts start afresh. The table at the end checks attachment names without a
 * portal.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, test } from 'vitest';
import { PORTAL_CODE } from '#sandbox/portal/records';
import type { PaymentDraft } from '#shared/payment-draft';
import { startCore } from '#testing/core';
import { bankOrder } from '#testing/fixtures/payments';
import { connectPortal, EUR_ACCOUNT, USD_ACCOUNT } from '#testing/fixtures/portal';
import type { PaymentSubmitResult } from '../records';
import * as router from '../router';
import { primeAccounts } from './accounts';
import { cleanAttachmentName } from './attachments';

/**
 * The base that the tests vary by spreading over it. Its accented letters, the № sign and the
 * spaced lower-case IBAN are there to be rewritten: the portal must receive 'Marina Sibenik',
 * 'Racun No7' and HR1210010051863000160.
 */
const SEPA: PaymentDraft = {
  type: 'sepa',
  fromAccount: EUR_ACCOUNT.number,
  amount: 250,
  currency: 'EUR',
  reference: 'Račun №7',
  beneficiaryName: 'Marina Šibenik',
  beneficiaryIban: 'hr12 1001 0051 8630 0016 0',
};

async function setUp() {
  const core = await startCore();
  const { id, holder } = await connectPortal(core);
  // Bound, because it is called without its clock from here on and would lose its this.
  const run = core.clock.run.bind(core.clock);
  // The idempotency key is the same for every submit of a test, so a repeated submit stands for
  // the same payment. Without a token and a transfer id it is a first attempt.
  const submit = (draft: PaymentDraft, verificationToken: string | null = null, transferId: string | null = null) =>
    run(
      router.submitPayment(
        id,
        bankOrder(draft, { idempotencyKey: 'key-1', verificationToken, existingTransferId: transferId }),
      ),
    );
  // The second half of a payment: trades the code for a token and submits again. Passing the
  // transfer's id on is what makes this the same transfer and not another.
  async function authorise(draft: PaymentDraft, { challenge, bankTransferId }: PaymentSubmitResult) {
    // Stops here with a clear message, since a payment without a challenge has nothing to confirm.
    if (!challenge) throw new Error('The bank asked for no code.');
    return submit(draft, await run(router.confirmCardChallengeOtp(id, challenge, PORTAL_CODE)), bankTransferId);
  }
  return { core, id, holder, run, submit, authorise };
}

describe('portal payments', () => {
  test('a payment to a payee whose bank is known costs four requests, of the 120 an hour', async () => {
    const { core, id, run, submit, authorise } = await setUp();
    // The accounts and the payee's bank are asked for before the count begins, so the four
    // requests are those of the payment alone.
    await run(router.getAccounts(id));
    await run(router.lookupBeneficiaryBank(id, SEPA.beneficiaryIban ?? ''));
    const asked = () => core.sandbox.requests('/api/client').length;
    const before = asked();
    await authorise(SEPA, await submit(SEPA));
    expect(asked() - before).toBe(4);
  });

  test('the balance is read anew after a payment, also where the sign-in had just read it', async () => {
    const { id, run, submit, authorise } = await setUp();
    // Hands the accounts over as a reading just made. If the payment did not discard it, the next
    // read would still show 250,000 and not 249,750.
    primeAccounts(id, await run(router.getAccounts(id)));
    await authorise(SEPA, await submit(SEPA));
    expect(await run(router.getAccounts(id))).toMatchObject([{ amount: 249_750 }, {}]);
  });

  test('a transfer is created with its document, and moves money only once authorised', async () => {
    const { core, id, holder, run, submit, authorise } = await setUp();
    // The prefix, the # and the capital extension are there to be cleaned: the same file is
    // downloaded below as 'Invoice 42.pdf'.
    const documentPath = join(core.userData, '1750000000000-Invoice #42.PDF');
    writeFileSync(documentPath, '%PDF-1.7');
    // Puts the payment of 250 above the limit from which the portal insists on a document.
    holder.state.documentsMandatoryFrom = 100;

    const created = await submit({ ...SEPA, documentPath });
    expect(created).toMatchObject({ executed: false, documentAttached: true, challenge: { channel: 'nativeApp' } });
    expect(holder.state.transfers[0]?.request).toMatchObject({
      beneficiary_details: { company: 'Marina Sibenik', address: 'Domovinskog rata 61' },
      beneficiary_account: { iban: 'HR1210010051863000160', swift: 'DALBHR22' },
      transfer_details: { amount: '250.00', narrative: 'Racun No7', express: false },
    });
    // Creating the transfer leaves the balance alone; the 250 goes after the code is confirmed.
    expect(holder.account(EUR_ACCOUNT.number).amount).toBe(250_000);

    const { bankTransferId } = created;
    expect(await run(router.resendPaymentChallenge(id, `payment_${bankTransferId}`, 'sms'))).toMatchObject({
      channels: ['sms'],
    });
    // The draft has no document this time, though one is mandatory: the transfer already holds it
    // from the first submit.
    expect(await authorise(SEPA, created)).toEqual({ executed: true, bankTransferId, challenge: null });
    expect(holder.account(EUR_ACCOUNT.number).amount).toBe(249_750);

    const [attachment] = await run(router.getTransferAttachments(id, bankTransferId ?? ''));
    expect(await run(router.downloadAttachment(id, attachment?.id ?? ''))).toEqual({
      bytes: Buffer.from('%PDF-1.7'),
      contentType: 'application/pdf',
      filename: 'Invoice 42.pdf',
    });
    await expect(run(router.downloadAttachment(id, 1))).rejects.toThrow('HTTP 404');
  });

  test.each([
    ['KWD', 10.125, '10.125'],
    ['JPY', 5000, '5000.00'],
  ])('a payment in %s leaves with its own digits', async (currency, amount, sent) => {
    const { holder, submit, authorise } = await setUp();
    // The account has the payment's own currency, because a differing one is refused with
    // FX_NOT_SUPPORTED.
    const account = holder.addAccount({ number: '40030033', name: currency, currency, amount: 9000 });
    const draft: PaymentDraft = { ...SEPA, type: 'swift', currency, amount, fromAccount: account.number };
    await authorise(draft, await submit(draft));
    // KWD keeps its third decimal, where rounding to two would change the sum. JPY goes out with
    // two decimals although it has no smaller unit.
    expect(holder.state.transfers.at(-1)?.request).toMatchObject({ transfer_details: { amount: sent } });
    expect(account.amount).toBe(9000 - amount);
  });

  test('an internal transfer reaches the other account', async () => {
    const { core, id, holder, run, submit, authorise } = await setUp();
    const reserve = holder.addAccount({ number: '40030033', name: 'Reserve', currency: 'EUR', amount: 0 });
    const lookUp = (number: string) => run(router.lookupInternalRecipient(id, EUR_ACCOUNT.number, number));
    expect(await lookUp('4003 0033')).toEqual({ found: true, currency: 'EUR' });
    // An unknown number is an answer and not an error, unlike the 503 below, which must not pass
    // for "not found".
    expect(await lookUp('1')).toEqual({ found: false, currency: null });

    const draft: PaymentDraft = { ...SEPA, type: 'internal', amount: 12.5, toAccount: '4003 0033' };
    await authorise(draft, await submit(draft));
    expect(reserve.amount).toBe(12.5);

    // Planned for nine requests, so that a repeated attempt would meet the failure too.
    core.sandbox.failNext('account-identification', { status: 503, times: 9 });
    await expect(lookUp('40030033')).rejects.toMatchObject({ status: 503 });
  });

  test('what cannot be sent is refused before anything is created', async () => {
    const { core, submit } = await setUp();
    // Each case changes the valid draft in one respect, so that the code can be traced to that
    // change.
    const cases: [Partial<PaymentDraft>, string][] = [
      [{ type: 'fx' }, 'ROUTE_NOT_AVAILABLE'],
      [{ fromAccount: USD_ACCOUNT.number }, 'FX_NOT_SUPPORTED'],
      [{ fromAccount: '1' }, 'NO_ACCOUNT_ID'],
      [{ type: 'internal', toAccount: ' ' }, 'NO_RECIPIENT'],
      [{ beneficiaryIban: 'SA0380000000608010167519' }, 'NO_COUNTRY_ID'],
    ];
    for (const [change, code] of cases) await expect(submit({ ...SEPA, ...change })).rejects.toMatchObject({ code });
    // The error codes alone would not show that the refusal came in time; the empty list of POST
    // requests does.
    expect(core.sandbox.requests('POST /api/client')).toEqual([]);
  });

  test('every failure after the create names the transfer, and resuming makes no second one', async () => {
    const { core, holder, submit, authorise } = await setUp();
    holder.state.documentsMandatoryFrom = 100;
    // Turns the rejection into a value, because its id has to be compared with the transfer that
    // the portal created in spite of the failure.
    const failure = await submit(SEPA).catch((error) => error);
    const bankTransferId = String(holder.state.transfers[0]?.id);
    expect(failure).toMatchObject({ code: 'DOCUMENT_REQUIRED', bankTransferId });
    // No transfer id is passed here, yet the error must name the first transfer.
    await expect(submit({ ...SEPA, documentPath: join(core.userData, 'gone.pdf') })).rejects.toMatchObject({
      bankTransferId,
    });
    await expect(submit(SEPA, 'stale token', bankTransferId)).rejects.toMatchObject({ status: 400, bankTransferId });

    const documentPath = join(core.userData, 'late.pdf');
    writeFileSync(documentPath, '%PDF-1.7');
    // With the id but no token, the submit takes up the existing transfer: it adds the late
    // document and brings a new challenge.
    const resumed = await submit({ ...SEPA, documentPath }, null, bankTransferId);
    expect(resumed).toMatchObject({ executed: false, bankTransferId });
    expect(await authorise(SEPA, resumed)).toMatchObject({ executed: true });
    // The match also checks the length of the list, so a second transfer from one of the five
    // submits would fail here.
    expect(holder.state.transfers).toMatchObject([{ documents: [{ name: 'late.pdf' }] }]);
  });

  test('an optional document that cannot be sent does not stop the payment', async () => {
    const { core, submit } = await setUp();
    // The file is missing as in the test before, but no limit makes it mandatory here, so the
    // failure is reported beside the challenge and not thrown.
    expect(await submit({ ...SEPA, documentPath: join(core.userData, 'gone.pdf') })).toMatchObject({
      challenge: { challenge: 'plainOtp' },
      documentAttached: false,
      documentError: expect.stringContaining('gone.pdf'),
    });
  });

  test('the payee’s bank is found even when the list of countries is not', async () => {
    const { core, id, run } = await setUp();
    const lookUp = () => run(router.lookupBeneficiaryBank(id, SEPA.beneficiaryIban ?? ''));
    // Fails one request. The second lookup must then find the country's name, which shows that the
    // failed list was not kept as an empty one.
    core.sandbox.failNext('dictionary/countries', { status: 404 });
    expect(await lookUp()).toMatchObject({ bic: 'DALBHR22', countryId: null, countryIso: 'HR' });
    expect(await lookUp()).toMatchObject({ countryName: 'Croatia' });
  });
});

// The second column holds the first bytes as hex, which decide when the name has no known
// extension. 'constructor' is a trap, because a lookup in a plain object would find an inherited
// property under that name. A name with no usable character becomes 'invoice', and 60 letters are
// cut to 40 before the extension is added.
test.each([
  ['Račun 7.heic', '', 'Rac un 7.heic', 'image/heic'],
  ['scan', '89504e470d', 'scan.png', 'image/png'],
  ['photo.constructor', 'ffd8ffe0', 'photo.jpg', 'image/jpeg'],
  ['#!?', '00000000', 'invoice.pdf', 'application/pdf'],
  [`${'a'.repeat(60)}.pdf`, '', `${'a'.repeat(40)}.pdf`, 'application/pdf'],
])('the attachment %s gets a name that the portal accepts', (rawName, hex, name, contentType) => {
  expect(cleanAttachmentName(rawName, Buffer.from(hex, 'hex'))).toEqual({ name, contentType });
});
