import { execFileSync } from 'node:child_process';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, test } from 'vitest';
import { READER_VERSION } from '#core/ai/reading/version';
import { backgroundIdle } from '#core/base/background';
import { mergeDocumentInto } from '#core/documents/consolidate/fold';
import { documentRow } from '#core/documents/rows';
import { confirm } from '#core/identity/payment-key';
import { act } from '#core/identity/payment-key/act';
import { db, sql } from '#core/store/db';
import { updateConnectorSecrets } from '#core/store/secret-files';
import { freezeVatRun } from '#core/vat/frozen-runs';
import { prepareVatRun } from '#core/vat/runs';
import { DEMO_COMPANIES, DEMO_PEOPLE } from '#sandbox/demo/people';
import type { SampleFacts } from '#sandbox/model/samples/reading';
import { payeeWaitOf } from '#shared/bills/words';
import { range } from '#shared/collections';
import { DAY_MS, MINUTE_MS } from '#shared/days';
import type { JsonRecord } from '#shared/values';
import { inKeychain, setUpPaymentKey } from '#testing/addon';
import { startDevice } from '#testing/device';
import { addCompanyHolder, connectBank, signInToBank } from '#testing/fixtures/bank';
import { addDocument } from '#testing/fixtures/documents';
import { FROM_BANK } from '#testing/fixtures/paying';
import { FUEL_PAYMENT, pay } from '#testing/fixtures/payments';
import { EUR_ACCOUNT, USD_ACCOUNT } from '#testing/fixtures/portal';
import { addCompanyBusiness, connectRevolut, REVOLUT_IBAN } from '#testing/fixtures/revolut';
import { sampleFile } from '#testing/fixtures/sample-files';
import { answerWithPage } from '#testing/fixtures/stray-page';
import { MALTESE_CHARTER } from '#testing/fixtures/vat';
import { temporaryFolder } from '#testing/folder';
import { outboxRows } from '#testing/outbox';
import { type SignedInCore, signIn, startSignedIn } from '#testing/sign-in';
import { AURELIA } from '#testing/sync-log';
import { rememberOrdering } from '../to-pay/kept';
import { companyPeople } from './client/people';
import { refreshSummary } from './client/summary';
import { bringPaidBills, periodOf } from './filing';
import { type PayInput, payFromMac } from './pay';

/** Answers the bill as the service holds it. */
async function addBill({ bridge, clock, mcId, sandbox }: SignedInCore, facts: SampleFacts = {}) {
  const { added, errors } = await clock.run(bridge.billAddFiles(mcId, [await sampleFile(facts)]));
  const bill = sandbox.network.bills.find(AURELIA, added[0]?.bill ?? '');
  if (!bill) throw new Error(`No bill was added: ${JSON.stringify(errors)}`);
  return bill;
}

async function approvedBill(core: SignedInCore) {
  const bill = await addBill(core);
  await core.bridge.billAct(core.mcId, bill.id, 'decide', { decision: 'approve' });
  return bill;
}

/** By a colleague. */
function markPaid({ sandbox: { network } }: SignedInCore, bill: Awaited<ReturnType<typeof addBill>>): void {
  bill.body.payment = { method: 'card', paid_at: network.nowIso() };
  network.bills.move(bill, 'pay', 'paid', null);
}

async function paidBill(core: SignedInCore, facts: SampleFacts = {}) {
  const bill = await addBill(core, facts);
  markPaid(core, bill);
  return bill;
}

describe('adding files', () => {
  test('a PDF added twice makes one bill, and a bad file stops no other', async () => {
    const { bridge, clock, mcId, events } = await startSignedIn({ as: 'crew' });
    const pdf = await sampleFile({ total: 1180 }, 'spares.PDF');
    const empty = join(temporaryFolder(), 'empty.png');
    writeFileSync(empty, '');
    const endless = join(temporaryFolder(), 'endless.pdf');
    execFileSync('mkfifo', [endless]);
    const answer = await clock.run(bridge.billAddFiles(mcId, ['scan.tiff', pdf, empty, 'gone.pdf', endless, pdf]));
    const bill = answer.added[0]?.bill ?? '';
    expect(answer).toEqual({
      ok: false,
      added: [{ bill, name: 'spares.PDF', state: 'received' }],
      duplicates: [{ bill, name: 'spares.PDF' }],
      errors: [
        { name: 'scan.tiff', error: 'Add a PDF or a photo (JPEG, PNG, HEIC)' },
        { name: 'empty.png', error: 'The file is empty' },
        { name: 'gone.pdf', error: 'The file could not be read' },
        { name: 'endless.pdf', error: 'The file could not be read' },
      ],
    });
    expect(events('billsChanged')).toEqual([[mcId]]);
    expect(await bridge.billsList(mcId)).toMatchObject({ bills: [{ bill, state: 'to_review', amount: '118000' }] });
  });

  test.each([
    ['after the restart', 0],
    ['once the network is back', 10],
  ])('a file that the end of the app cuts off is in To Pay %s', async (_when, offlineMinutes) => {
    const { clock, sandbox } = await startSignedIn({ companies: ['aurelia'] });
    const device = await startDevice({ clock, sandbox }, { jobs: true });
    const { mcId } = await signIn(device, sandbox, 'manager');
    const sending = sandbox.hold('PUT /vault/blobs');
    const cutOff = expect(device.bridge.billAddFiles(mcId, [await sampleFile()])).rejects.toThrow('has stopped');
    await clock.run(sending.arrived);
    await device.restart();
    await cutOff;
    sending.release();
    sandbox.setOffline(offlineMinutes > 0);
    await clock.advance(offlineMinutes * MINUTE_MS);
    sandbox.setOffline(false);
    await clock.advance(6 * MINUTE_MS);
    expect(await device.bridge.billsList(mcId)).toMatchObject({ bills: [{ state: expect.any(String) }] });
    expect(await device.bridge.invoiceList(mcId)).toEqual([]);
  });

  test.each([
    ['somebody who adds bills has signed in', 'captain', 'then'],
    ['the next person had signed in before it failed', 'captain', 'before'],
    ['the same person had signed in again before it failed', 'manager', 'before'],
  ] as const)('a file that a sign-out cuts off is in To Pay once %s', async (_when, next, order) => {
    const { clock, sandbox } = await startSignedIn({ companies: ['aurelia'] });
    const device = await startDevice({ clock, sandbox }, { jobs: true });
    const { mcId } = await signIn(device, sandbox, 'manager');
    await clock.advance(MINUTE_MS);
    const sending = sandbox.hold('PUT /vault/blobs');
    const adding = device.bridge.billAddFiles(mcId, [await sampleFile()]);
    await clock.run(sending.arrived);
    await clock.run(device.bridge.sessionSignOut());
    if (order === 'before') await clock.run(signIn(device, sandbox, next));
    sending.release();
    expect(await clock.run(adding)).toMatchObject({ ok: false });
    if (order === 'then') await clock.run(signIn(device, sandbox, next));
    await clock.advance(5 * MINUTE_MS);
    expect(await device.bridge.billsList(mcId)).toMatchObject({ bills: [{ state: expect.any(String) }] });
    expect(await device.bridge.invoiceList(mcId)).toEqual([]);
  });

  test('a file that waits to be sent stays a bill when the sign-in ends', async () => {
    const { clock, sandbox } = await startSignedIn({ companies: ['aurelia'] });
    const device = await startDevice({ clock, sandbox }, { jobs: true });
    const { mcId } = await signIn(device, sandbox, 'manager');
    const sending = sandbox.hold('PUT /vault/blobs');
    const cutOff = expect(device.bridge.billAddFiles(mcId, [await sampleFile()])).rejects.toThrow('has stopped');
    await clock.run(sending.arrived);
    for (const signedIn of sandbox.network.devices.of(DEMO_PEOPLE.manager)) signedIn.state = 'ended';
    await device.restart();
    await cutOff;
    sending.release();
    await clock.advance(6 * MINUTE_MS);
    expect(await device.bridge.sessionStatus()).toMatchObject({ state: 'expired' });
    await clock.run(signIn(device, sandbox, 'manager'));
    await clock.advance(MINUTE_MS);
    expect(await device.bridge.billsList(mcId)).toMatchObject({ bills: [{ state: expect.any(String) }] });
    expect(await device.bridge.invoiceList(mcId)).toEqual([]);
  });

  test('more files than are taken at once are told of', async () => {
    const { bridge, mcId } = await startSignedIn();
    const { errors } = await bridge.billAddFiles(mcId, Array(23).fill('gone.pdf'));
    expect(errors).toHaveLength(21);
    expect(errors.at(-1)?.error).toBe('3 more files were not added — add at most 20 at a time');
  });

  test('a file is shown from its copy, and fetched again when the copy is damaged', async () => {
    const core = await startSignedIn();
    const { id, docs } = await addBill(core);
    const sha256 = docs[0]?.sha256 ?? '';
    const show = (digest: string) => core.clock.run(core.bridge.billDocument(core.mcId, id, digest));
    const shown = await show(sha256);
    expect(shown).toMatchObject({ kind: 'pdf', dataUrl: expect.stringMatching(/^data:application\/pdf;base64,JVBER/) });
    expect(core.sandbox.requests('GET /vault/blobs')).toHaveLength(0);
    writeFileSync(
      join(core.userData, 'managed-clients', String(core.mcId), 'bills', `${sha256.slice(0, 16)}.pdf`),
      'torn',
    );
    expect(await show(sha256)).toEqual(shown);
    expect(await show('a'.repeat(64))).toEqual({ ok: false, error: 'This file is not on the bill' });
    expect(await show('../x')).toEqual({ ok: false, error: 'No such file' });
  });
});

describe('paying', () => {
  test('the payment that the bank executes marks its bill paid, also where the bank demands the invoice', async () => {
    const core = await startSignedIn({ companies: ['aurelia'], jobs: true });
    const { holder } = await connectBank(core);
    holder.state.documentsMandatoryFrom = 0;
    const bill = await approvedBill(core);
    const paid = await core.clock.run(core.bridge.billPay(core.mcId, bill.id, FROM_BANK));
    if (!paid.ok || !paid.payment) throw new Error(JSON.stringify(paid));
    const { payment } = paid;
    expect(payment).toMatchObject({ status: 'pending', amount: 1180, reference: '2026-0412' });
    const byCard = await core.clock.run(core.bridge.billPay(core.mcId, bill.id, { method: 'card' }));
    expect(byCard).toMatchObject({ ok: false, code: 2602 });
    expect(documentRow(payment.sourceInvoiceId ?? 0)).toMatchObject({ source: 'bill', external_ref: bill.id });
    expect(outboxRows('pay')).toEqual([]);

    await pay(core, core, core.mcId, payment, payment.idempotencyKey);
    await core.clock.advance(MINUTE_MS);
    expect(holder.state.transfers).toMatchObject([{ authorised: true, amount: 1180 }]);
    expect(bill.state).toBe('paid');
    expect(await core.bridge.toPaySummary([core.mcId])).toMatchObject([{ counts: { open: 0, paid_this_month: 1 } }]);
  });

  const BANKS = {
    async portal(core: SignedInCore) {
      const { id } = await connectBank(core);
      return { id, fromAccount: EUR_ACCOUNT.number, paying: 'PATCH /authorize', reading: 'GET /transactions/' };
    },
    async Revolut(core: SignedInCore) {
      const id = await connectRevolut(core, core.mcId, addCompanyBusiness(core).business);
      return {
        id,
        fromAccount: REVOLUT_IBAN,
        paying: 'POST /api/1.0/pay',
        reading: 'GET /api/1.0/transactions',
      };
    },
  };
  /** For what is new, and for the payment. */
  const READS = 2;

  /** A bill without a filed document, whose payment was cancelled after the bank's answer was lost. */
  async function cancelledInDoubt(bank: keyof typeof BANKS, { wasPaid }: { wasPaid: boolean }) {
    const core = await startSignedIn({ companies: ['aurelia'], jobs: true });
    const { id, fromAccount, paying, reading } = await BANKS[bank](core);
    const bill = await approvedBill(core);
    const press = (input: PayInput = { method: 'bank', fromAccount, bankMc: id }) =>
      core.clock.run(core.bridge.billPay(core.mcId, bill.id, input));
    const ordered = await press();
    if (!ordered.ok || !ordered.payment) throw new Error(JSON.stringify(ordered));
    if (wasPaid) core.sandbox.dropNext(paying);
    else core.sandbox.failNext(paying);
    await pay(core, core, id, ordered.payment, ordered.payment.idempotencyKey);
    sql('UPDATE outgoing_payments SET source_invoice_id = NULL').run();
    await core.bridge.paymentCancel(core.mcId, ordered.payment.id);
    await core.clock.advance(MINUTE_MS);
    expect(bill.state).toBe('approved');
    return { core, id, bill, press, reading };
  }

  const refusal = (words: string) => ({ ok: false, error: expect.stringContaining(words) });

  test.each(['portal', 'Revolut'] as const)(
    'a bill whose payment was cancelled after %s had paid it is not paid again',
    async (bank) => {
      const { core, id, press, reading } = await cancelledInDoubt(bank, { wasPaid: true });
      for (let read = 1; read <= READS; read++) answerWithPage(core.sandbox, reading);
      expect(await press()).toMatchObject(refusal('did not say what became of it'));
      expect(await press()).toMatchObject(refusal('€1,180.00 was paid from'));
      expect(await core.bridge.paymentList(id)).toMatchObject([{ status: 'executed' }]);
      expect(await press()).toMatchObject(refusal('€1,180.00 was paid from'));
      expect(await press({ method: 'outside' })).toMatchObject({ ok: true, state: 'paid' });
    },
  );

  test('a device that has that payment only from the log does not pay the bill either', async () => {
    const { core, bill } = await cancelledInDoubt('portal', { wasPaid: true });
    const another = await addBill(core, { number: 'KM-7002', total: 77 });
    await core.bridge.billAct(core.mcId, another.id, 'decide', { decision: 'approve' });
    const device = await startDevice(core);
    const { mcId } = await signIn(device, core.sandbox, 'operator');
    expect(await device.bridge.paymentList(mcId)).toEqual([]);
    const press = (id: string) => core.clock.run(device.bridge.billPay(mcId, id, FROM_BANK));
    expect(await press(bill.id)).toMatchObject(refusal('another device'));
    expect(await press(another.id)).toMatchObject({ ok: true, state: 'paying' });
  });

  test.each([
    ['portal', () => ({ state: 'PROCESSING' })],
    ['Revolut', (request_id: unknown) => [{ id: 'slow', state: 'pending', request_id }]],
  ] as const)('a bill is paid anew once %s neither has paid it nor is paying it', async (bank, onItsWay) => {
    const { core, id, press, reading } = await cancelledInDoubt(bank, { wasPaid: false });
    const [cancelled] = await core.bridge.paymentList(id);
    core.sandbox.failNext(reading, { status: 200, body: onItsWay(cancelled?.idempotencyKey), times: READS });
    expect(await press()).toMatchObject(refusal('still making'));
    expect(await press()).toMatchObject({ ok: true, state: 'paying', payment: { status: 'pending' } });
  });

  test('a bill whose invoice was paid from Banking is not paid again', async () => {
    const core = await startSignedIn({ companies: ['aurelia'] });
    await connectBank(core);
    const { id } = await approvedBill(core);
    const { invoiceId } = await core.clock.run(core.bridge.billToRecords(core.mcId, id));
    const press = () => core.clock.run(core.bridge.billPay(core.mcId, id, FROM_BANK));
    const invoice = { ...FUEL_PAYMENT, sourceInvoiceId: invoiceId, amount: 1180 };
    const asked = await core.bridge.paymentAskOwner(core.mcId, invoice);
    expect(await press()).toMatchObject(refusal('already under way'));
    await core.bridge.paymentCancel(core.mcId, asked.ok ? asked.paymentId : 0);
    expect((await pay(core, core, core.mcId, invoice)).status).toBe('executed');
    expect(await press()).toMatchObject(refusal('mark it as paid instead'));
  });

  test('a lost answer and a second press leave one payment', async () => {
    const core = await startSignedIn({ companies: ['aurelia', 'boreas'] });
    const { id } = await approvedBill(core);
    const press = (input: object) => core.clock.run(core.bridge.billPay(core.mcId, id, { method: 'bank', ...input }));
    expect(await press({})).toEqual({ ok: false, code: 2605, error: 'Pick the account to pay from' });
    core.sandbox.dropNext('POST /pay');
    expect(await press(FROM_BANK)).toMatchObject({ ok: false, error: expect.stringContaining('can’t be reached') });
    const paid = await press({ ...FROM_BANK, bankMc: core.mcIdOf('boreas') });
    expect(await press({ fromAccount: 'another' })).toEqual(paid);
    expect(sql('SELECT managed_client_id AS id FROM outgoing_payments').all()).toEqual([{ id: core.mcId }]);
    expect(core.sandbox.requests('POST /pay')).toHaveLength(2);
  });

  test.each([
    ['api', 'POST /api/1.0/pay'],
    ['bank_app', 'POST /payment-drafts'],
  ])(
    'what Revolut (%s) paid for a Mac that was then lost is not paid again weeks later',
    async (paymentsMode, paying) => {
      const core = await startSignedIn({ companies: ['aurelia'] });
      const { business, euros } = addCompanyBusiness(core);
      const bankMc = await connectRevolut(core, core.mcId, business);
      updateConnectorSecrets(bankMc, (secrets) => Object.assign(secrets, { paymentsMode }));
      const { id } = await approvedBill(core);
      async function send(told?: string[]) {
        const ordered = await core.clock.run(
          core.bridge.billPay(core.mcId, id, { method: 'bank', fromAccount: REVOLUT_IBAN, bankMc }),
        );
        const payment = (ordered.ok && ordered.payment) || expect.unreachable();
        return pay(core, core, bankMc, payment, payment.idempotencyKey, told);
      }
      core.sandbox.dropNext(paying);
      await send();
      if (paymentsMode === 'bank_app') business.sendDraft();
      // Another device has no row of it.
      sql('DELETE FROM outgoing_payments').run();
      sql("DELETE FROM record_sync_state WHERE kind = 'payment'").run();
      // After two weeks Revolut takes the same request for a new one.
      await core.clock.jump(20 * DAY_MS);
      await core.clock.run(core.bridge.companiesRefresh());
      const asked = await send();
      const outcome = asked.status === 'paid_before' ? await send(asked.told) : asked;
      expect(outcome).toMatchObject({ status: 'executed' });
      expect([euros.balance, business.state.drafts]).toEqual([10_000 - 1180, []]);
    },
  );

  test.each(['billPay', 'toPayPay'] as const)(
    '%s opens the payment whose order was lost with the answer',
    async (pays) => {
      const core = await startSignedIn({ companies: ['aurelia'] });
      const { id } = await approvedBill(core);
      core.sandbox.dropNext('POST /pay');
      expect(await core.clock.run(core.bridge.billPay(core.mcId, id, FROM_BANK))).toMatchObject({ ok: false });
      await core.clock.run(core.bridge.syncLogNow(null));
      // As when a colleague has cancelled what this Mac ordered, and ordered it anew.
      rememberOrdering(core.mcId, id, { fromAccount: USD_ACCOUNT.number });
      const open = async (): Promise<object> =>
        core.bridge[pays](core.mcId, id, { method: 'bank', what: '', seen: null });
      const opened = await core.clock.run(open());
      expect(opened).toMatchObject({ ok: true, payment: { status: 'pending', fromAccount: FROM_BANK.fromAccount } });
    },
  );

  test('a payment whose order was lost with its Mac is sent from another', async () => {
    const core = await startSignedIn({ companies: ['aurelia'] });
    const { holder } = await addCompanyHolder(core);
    const bill = await approvedBill(core);
    core.sandbox.dropNext('POST /pay');
    expect(await core.clock.run(core.bridge.billPay(core.mcId, bill.id, FROM_BANK))).toMatchObject({ ok: false });
    expect(bill.state).toBe('paying');

    const device = await startDevice(core);
    const { mcId } = await signIn(device, core.sandbox, 'operator');
    await signInToBank(core, device, mcId, holder);
    await core.clock.run(device.bridge.syncLogNow(null));
    const opened = await core.clock.run(device.bridge.billPay(mcId, bill.id, { method: 'bank' }));
    expect(opened).toMatchObject({ ok: true, payment: { fromAccount: FROM_BANK.fromAccount } });
    const payment = (opened.ok && opened.payment) || expect.unreachable();
    expect(await pay(core, device, mcId, payment, payment.idempotencyKey)).toMatchObject({ status: 'executed' });
    await core.clock.run(device.bridge.syncLogNow(null));
    expect(bill.state).toBe('paid');
  });

  test('what could not be sent is refused before the bill counts as being paid', async () => {
    const core = await startSignedIn({
      prepare({ network }) {
        network.directory.company(DEMO_COMPANIES.aurelia).rules = { payment_limit: { amount: 1180, currency: 'EUR' } };
      },
    });
    const bill = await approvedBill(core);
    const name = 'Gulfstream Marine';
    const press = () => core.clock.run(payFromMac(core.mcId, bill.id, FROM_BANK));
    bill.body.payee = { name, account_number: '4400128876', bic: 'GSMEUS33' };
    expect(await press()).toMatchObject(refusal('Only an IBAN'));
    bill.body.payee = { name, iban: 'DE89' };
    expect(await press()).toMatchObject(refusal('A valid beneficiary IBAN is required.'));
    bill.body.payee = { name };
    expect(await press()).toMatchObject(refusal('Fill in the amount'));
    bill.body.payee = { name, iban: 'de89 3704 0044 0532 0130 00' };
    bill.body.money.amount = '118001';
    expect(await press()).toMatchObject(refusal('above Aurelia Yachting Ltd’s limit'));
    bill.body.money.amount = '118000';
    const setAbilities = sql('UPDATE account_access SET abilities = ?');
    setAbilities.run('["payments.execute"]');
    expect(await press()).toMatchObject(refusal('hold this company’s bank connection'));
    expect(bill.state).toBe('approved');
    setAbilities.run('["payments.execute", "bank.hold"]');
    const payment = { beneficiaryIban: 'DE89370400440532013000' };
    expect(await press()).toMatchObject({ ok: true, state: 'paying', payment });
  });

  test('a bill is not ordered from an account in another currency, which no bank would convert', async () => {
    const core = await startSignedIn({ companies: ['aurelia'] });
    await connectBank(core);
    const bill = await approvedBill(core);
    const payFrom = ({ number }: typeof EUR_ACCOUNT) =>
      core.clock.run(core.bridge.billPay(core.mcId, bill.id, { method: 'bank', fromAccount: number }));
    expect(await payFrom(USD_ACCOUNT)).toMatchObject(refusal('pay from an account in EUR'));
    expect(bill.state).toBe('approved');
    expect(await payFrom(EUR_ACCOUNT)).toMatchObject({ ok: true, state: 'paying' });
  });

  test('a bill that was ordered from such an account before that was known does not count as being paid for good', async () => {
    const core = await startSignedIn({ companies: ['aurelia'], jobs: true });
    const bill = await approvedBill(core);
    const press = () =>
      core.clock.run(core.bridge.billPay(core.mcId, bill.id, { method: 'bank', fromAccount: USD_ACCOUNT.number }));
    core.sandbox.dropNext('POST /pay');
    expect(await press()).toMatchObject({ ok: false });
    await connectBank(core);
    const opened = await press();
    const payment = (opened.ok && opened.payment) || expect.unreachable();
    expect(await pay(core, core, core.mcId, payment, payment.idempotencyKey)).toMatchObject({ status: 'failed' });
    await core.clock.advance(MINUTE_MS);
    expect(bill.state).toBe('approved');
  });

  test('refusals carry their details, and a confirmation travels with the payment', async () => {
    const core = await startSignedIn();
    await setUpPaymentKey(core);
    const bill = await approvedBill(core);
    bill.payeeAddedAt = '2026-06-15T08:00:00.000Z';
    const early = await payFromMac(core.mcId, bill.id, FROM_BANK);
    expect(!early.ok && payeeWaitOf(early)).toMatchObject({ payableAt: '2026-06-16T08:00:00.000Z' });

    bill.payeeAddedAt = undefined;
    core.sandbox.network.bills.settings.confirmsEveryAct = true;
    expect(await payFromMac(core.mcId, bill.id, FROM_BANK)).toMatchObject({ code: 2930, details: { why: 'missing' } });
    const confirmed = await confirm(
      act('bill.pay', AURELIA, bill.id, bill.approvals[0]?.fingerprint, null, 'paid'),
      'pay',
    );
    if (!confirmed.ok) throw new Error(confirmed.error);
    expect(await core.clock.run(payFromMac(core.mcId, bill.id, FROM_BANK, confirmed))).toMatchObject({
      state: 'paying',
    });
  });

  test('what the service wants confirmed is confirmed with the payment key', async () => {
    const core = await startSignedIn();
    const { bridge, mcId, clock } = core;
    await setUpPaymentKey(core);
    const [approved, declined] = [await addBill(core), await addBill(core, { number: '2026-0413' })];
    core.sandbox.network.bills.settings.confirmsEveryAct = true;
    const decide = ({ id }: typeof approved, body: object) =>
      clock.run(bridge.billAct(mcId, id, 'decide', body as JsonRecord));
    expect(await decide(approved, { decision: 'approve' })).toMatchObject({ moved: { state: 'approved' } });
    expect(await decide(declined, { decision: 'deny', reason: 'Not ours' })).toMatchObject({ ok: true });
    inKeychain(core, ({ refusals }) => refusals.push('canceled'));
    const markPaid = () => clock.run(bridge.billPay(mcId, approved.id, { method: 'outside' }));
    expect(await markPaid()).toMatchObject({ ok: false, canceled: true });
    expect(await markPaid()).toMatchObject({ ok: true, state: 'paid' });
  });

  test('a captain may say that a bill was paid, with a proof, but may not pay it', async () => {
    const core = await startSignedIn({ as: 'captain' });
    const bill = await addBill(core);
    expect(await core.bridge.billPay(core.mcId, bill.id, FROM_BANK)).toMatchObject({ ok: false, code: null });
    const input = { method: 'outside', proofPath: await sampleFile({}, 'slip.jpg') };
    expect(await core.clock.run(core.bridge.billPay(core.mcId, bill.id, input))).toEqual({
      ok: true,
      state: 'paid',
      payment: null,
    });
    expect(bill.docs[1]).toMatchObject({ role: 'proof', name: 'slip.jpg' });
  });
});

describe('the client', () => {
  test('sends only well-formed ids and filters', async () => {
    const { bridge, mcId, sandbox } = await startSignedIn();
    expect(await bridge.billGet(mcId, '../people')).toEqual({ ok: false, code: null, error: 'No such bill' });
    await bridge.billsList(mcId, { state: 'paid,filed', from: '2026-1-5', to: '2026-06-30' });
    expect(sandbox.requests('/bills')).toHaveLength(1);
    expect(sandbox.requests('/bills')[0]?.query).toEqual({ state: 'paid,filed', to: '2026-06-30' });
  });

  test('a company is asked once while its state is unknown, and To Pay off is remembered', async () => {
    const { bridge, mcId, sandbox } = await startSignedIn();
    sandbox.network.bills.settings.off.add(AURELIA);
    expect(await bridge.toPaySummary([mcId, mcId])).toMatchObject([{ mcId, on: null }]);
    await bridge.toPaySummary([mcId]);
    await backgroundIdle();
    expect(await refreshSummary([mcId])).toMatchObject([{ on: false }]);
    expect(sandbox.requests('GET /bills')).toHaveLength(1);
    sandbox.network.bills.settings.off.clear();
    expect(await bridge.toPaySummary([mcId], true)).toMatchObject([{ on: true }]);
  });

  test('what waits for one person is not told to the next who signs in on this Mac', async () => {
    const core = await startSignedIn({ companies: ['aurelia'], as: 'owner' });
    const { bridge, mcId, sandbox } = core;
    const bill = await addBill(core);
    bill.body.review.asked.push({ who: DEMO_PEOPLE.owner.uid, at: '', note: null });
    expect(await bridge.toPaySummary([mcId], true)).toMatchObject([{ on: true, counts: { asked_of_me: 1 } }]);
    await signIn(core, sandbox, 'captain');
    expect(await bridge.toPaySummary([mcId])).toMatchObject([{ on: null, counts: { asked_of_me: 0 } }]);
    await backgroundIdle();
    expect(await bridge.toPaySummary([mcId])).toMatchObject([{ on: true, counts: { open: 1, asked_of_me: 0 } }]);
  });

  test('failed probes back off, also when forced', async () => {
    const { clock, mcId, sandbox } = await startSignedIn();
    sandbox.failNext('GET /bills', { status: 500, times: 9 });
    for (const [index, minutes] of [1, 2, 4, 8, 15, 15].entries()) {
      await refreshSummary([mcId], true);
      await clock.jump(minutes * MINUTE_MS - 1);
      await refreshSummary([mcId], true);
      expect(sandbox.requests('GET /bills')).toHaveLength(index + 1);
      await clock.jump(1);
    }
  });

  test('every company gets its turn at the two slots', async () => {
    const core = await startSignedIn({ companies: ['aurelia', 'boreas', 'holding', 'management'] });
    const ids = (['aurelia', 'boreas', 'holding', 'management'] as const).map(core.mcIdOf);
    expect((await refreshSummary(ids)).map(({ on }) => on)).toEqual([true, true, true, true]);
  });

  test('the people are remembered for when the service is away', async () => {
    const { bridge, mcId, sandbox } = await startSignedIn();
    const askable = await bridge.billPeople(mcId);
    expect(askable).toContainEqual({
      uid: DEMO_PEOPLE.owner.uid,
      name: 'Helena Voss',
      role: 'owner',
      canApprove: true,
      isMe: false,
    });
    const people = await companyPeople(mcId);
    sandbox.setOffline(true);
    expect(await companyPeople(mcId)).toEqual(people);
    expect(await bridge.billPeople(mcId)).toEqual(askable);
  });
});

describe('filing', () => {
  test('a VAT run takes the paid bills, and files those that wait for no answer or other return', async () => {
    const core = await startSignedIn();
    const [untaxed, taxed] = [
      await paidBill(core, { number: 'A', total: 500, vatRate: 0, note: 'Reverse charge' }),
      await paidBill(core, { number: 'B', total: 590, vatRate: 18 }),
    ];
    await addBill(core);
    await core.bridge.billsList(core.mcId);
    const registrations = [{ country: 'MT', filing: 'quarterly' }] as const;
    await core.bridge.vatProfileSave(core.mcId, { ...MALTESE_CHARTER, registrations: [...registrations] });
    const keep = async (from: string, to: string) => {
      const run = await core.clock.run(prepareVatRun(core.mcId, from, to));
      const { runId } = await freezeVatRun(core.mcId, run, null);
      await core.clock.advance(1);
      await backgroundIdle();
      return runId;
    };
    const month = ['2026-06-01', '2026-06-30'] as const;
    await keep(...month);
    const papers = sql<{ id: number }>('SELECT id, total, vat_scheme FROM parsed_invoices ORDER BY total').all();
    expect(papers).toMatchObject([{ total: 500, vat_scheme: 'reverse_charge' }, { total: 590 }]);
    expect([untaxed.state, taxed.state]).toEqual(['paid', 'paid']);
    for (const { id } of papers) await core.bridge.vatDocOverrideSet(id, { deductiblePct: 100 });
    await keep(...month);
    expect([untaxed.state, taxed.state]).toEqual(['filed', 'paid']);
    const runId = await keep('2026-04-01', '2026-06-30');
    expect(taxed).toMatchObject({ state: 'filed', body: { filing: { vat_run: runId, period: '2026-Q2' } } });
    expect(await core.bridge.billAct(core.mcId, taxed.id, 'withdraw')).toMatchObject({ code: 2607 });
  });

  test('a VAT run takes the paid bills that came in before one that could not be stored', async () => {
    const core = await startSignedIn();
    for (const number of ['A', 'B']) await paidBill(core, { number });
    await core.bridge.billsList(core.mcId);
    db().exec(`
      CREATE TRIGGER disk_is_full BEFORE INSERT ON parsed_invoices WHEN EXISTS (SELECT 1 FROM parsed_invoices)
      BEGIN SELECT raise(ABORT, 'disk full'); END
    `);
    const { summary } = await core.clock.run(prepareVatRun(core.mcId, '2026-04-01', '2026-06-30'));
    expect(summary.documents).toBe(1);
  });

  test('a file that is here keeps its own reading, and one that is lost leaves a document without it', async () => {
    const core = await startSignedIn();
    const [here, lost] = [await paidBill(core, { number: 'A' }), await paidBill(core, { number: 'B' })];
    const own = addDocument(core.mcId, { file_hash: here.docs[0]?.sha256, total: 7 });
    core.sandbox.network.vault.of(AURELIA).blobs.clear();
    const bring = () => core.clock.run(bringPaidBills(core.mcId));
    expect(await bring()).toEqual({ bills: 0, added: 0 });

    core.sandbox.network.bills.settings.pageSize = 1;
    await core.bridge.billsList(core.mcId);
    expect(await bring()).toEqual({ bills: 2, added: 2 });
    expect(documentRow(own)?.total).toBe(7);
    expect(await core.bridge.invoiceList(core.mcId)).toHaveLength(2);
    sql("UPDATE parsed_invoices SET due_date = '2026-06-20'").run();
    const { companies } = await core.bridge.roleHomeFacts('today');
    expect(companies.flatMap(({ toPay }) => toPay)).toEqual([]);
    const gone = sql("DELETE FROM parsed_invoices WHERE external_ref = ? AND download_status = 'missing'").run(lost.id);
    expect(gone.changes).toBe(1);
    expect(await bring()).toEqual({ bills: 2, added: 1 });

    const again = sql<number>('SELECT id FROM parsed_invoices WHERE external_ref = ?').pluck().get(lost.id) ?? 0;
    expect(mergeDocumentInto(own, again, 'the same invoice')).toBe(true);
    expect(await bring()).toEqual({ bills: 2, added: 0 });
  });

  test('a bill that came before hundreds of others becomes a document once it is paid', async () => {
    const core = await startSignedIn();
    const old = await addBill(core, { number: 'old' });
    for (const number of range(5).map(String)) await paidBill(core, { number });
    core.sandbox.network.bills.settings.pageSize = 1;
    await core.bridge.billsList(core.mcId);
    const bring = () => core.clock.run(bringPaidBills(core.mcId));
    expect(await bring()).toEqual({ bills: 5, added: 5 });
    await core.clock.jump(200 * DAY_MS);
    markPaid(core, old);
    expect(await bring()).toEqual({ bills: 6, added: 1 });
  });

  test('a bill that a colleague filed keeps what was read from its file', async () => {
    const core = await startSignedIn();
    const bill = await paidBill(core);
    const parsed_json = JSON.stringify({ buyer: { name: 'Aurelia Yachting Ltd' } });
    const reading = { parsed_json, reader_version: READER_VERSION, vat_amount: 7 };
    const filed = addDocument(core.mcId, { source: 'bill', file_hash: bill.docs[0]?.sha256, ...reading });
    await core.bridge.billsList(core.mcId);
    expect(await core.clock.run(bringPaidBills(core.mcId))).toEqual({ bills: 1, added: 1 });
    expect(documentRow(filed)).toMatchObject(reading);
  });

  test('the document of a bill that was corrected follows it, unless its file has been read', async () => {
    const core = await startSignedIn();
    const { bridge, clock, mcId } = core;
    const bill = await paidBill(core, { number: 'A' });
    await bridge.billsList(mcId);
    const bring = () => clock.run(bringPaidBills(mcId));
    expect(await bring()).toEqual({ bills: 1, added: 1 });
    const document = () => documentRow(sql<number>('SELECT id FROM parsed_invoices').pluck().get() ?? 0);
    const correct = async (money: object, payee = {}) => {
      const fields = { money, payee };
      expect(await clock.run(bridge.billAct(mcId, bill.id, 'reopen'))).toMatchObject({ ok: true });
      expect(await clock.run(bridge.billAct(mcId, bill.id, 'edit', { fields }))).toMatchObject({ ok: true });
      markPaid(core, bill);
      await clock.run(bridge.syncLogNow(null));
      return bring();
    };
    expect(await correct({ amount: '4200', invoice_number: 'A-1' })).toEqual({ bills: 1, added: 1 });
    expect(document()).toMatchObject({ total: 42, invoice_number: 'A-1', vat_amount: null });
    expect(await correct({ currency: 'USD' })).toEqual({ bills: 1, added: 1 });
    expect(document()).toMatchObject({ total: 42, currency: 'USD' });
    for (const [money, payee] of [[{}, { name: 'Kalkara Supplies' }], [{ issue_date: '2026-05-02' }]] as const) {
      expect(await correct(money, payee)).toEqual({ bills: 1, added: 1 });
      expect(await bring()).toEqual({ bills: 1, added: 0 });
    }
    expect(document()).toMatchObject({ vendor_name: 'Kalkara Supplies', issue_date: '2026-05-02' });
    sql('UPDATE parsed_invoices SET reader_version = ?').run(READER_VERSION);
    expect(await correct({ amount: '4300' })).toEqual({ bills: 1, added: 0 });
    expect(document()).toMatchObject({ total: 42 });
  });

  test('a paid bill without file and VAT is read again only as a later revision', async () => {
    const core = await startSignedIn();
    const { bills } = core.sandbox.network;
    const bill = bills.create(AURELIA, { source: { channel: 'api' }, payee: { name: 'Port office' }, money: {} }, null);
    bills.move(bill, 'pay', 'paid', null);
    await core.bridge.billsList(core.mcId);
    const bring = () => core.clock.run(bringPaidBills(core.mcId));
    for (const _time of [1, 2]) expect(await bring()).toEqual({ bills: 0, added: 0 });
    expect(core.sandbox.requests(`/bills/${bill.id}`)).toHaveLength(1);

    bill.body.vat = { lines: [{ rate: '25', base: '7200', vat: '1800' }] };
    bills.move(bill, 'edit', 'paid', null);
    expect(await bring()).toEqual({ bills: 1, added: 1 });
  });

  test('the proof of payment of a bill without a file is not taken for its document', async () => {
    const core = await startSignedIn();
    const { bills } = core.sandbox.network;
    const money = { amount: '7000', currency: 'EUR', issue_date: '2026-06-01' };
    const bill = bills.create(AURELIA, { source: { channel: 'api' }, payee: { name: 'Port office' }, money }, null);
    bill.docs.push({ ...(await addBill(core)).docs[0], role: 'proof' } as (typeof bill.docs)[number]);
    markPaid(core, bill);
    await core.bridge.billsList(core.mcId);
    expect(await core.clock.run(bringPaidBills(core.mcId))).toEqual({ bills: 1, added: 1 });
    expect(await core.bridge.invoiceList(core.mcId)).toMatchObject([{ total: 70, downloadStatus: 'missing' }]);
  });

  test.each([
    ['2024-02-01', '2024-02-29', '2024-02'],
    ['2024-02-01', '2024-02-28', '2024-02-01'],
    ['2025-07-01', '2025-09-30', '2025-Q3'],
    ['2025-01-01', '2025-12-31', '2025'],
    ['2025-01-01', '2025-06-30', '2025-01-01'],
    ['2025-01-01', '2026-03-31', '2025-01-01'],
  ])('%s to %s is the period %s', (from, to, period) => {
    expect(periodOf(from, to)).toBe(period);
  });
});
