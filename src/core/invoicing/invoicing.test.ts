/*
 * Drives the invoicing calls of the bridge as a page would, against a sandboxed service, and
 * checks the answers beside what that service ended up holding. A fixture starts the device and
 * the sandbox, a fault is armed on the sandbox before the call that should meet it, and the call
 * is then repeated to see what a second try does. Sums are in cents throughout, and dates lean on
 * the sandbox's clock, which stands at 15 June 2026 until a test moves it. Where other people are
 * involved, a second device signs in to the same sandbox, so that both share one service but not
 * what each has kept.
 */
import { describe, expect, test } from 'vitest';
import { backgroundIdle } from '#core/base/background';
import { installBankHooks } from '#core/sync/bank-entries';
import { DEMO_COMPANIES, DEMO_PEOPLE } from '#sandbox/demo/people';
import { LABELS } from '#shared/labels';
import { inKeychain } from '#testing/addon';
import { startDevice } from '#testing/device';
import { connectBank } from '#testing/fixtures/bank';
import { logPlan } from '#testing/fixtures/budget';
import { startInvoicing } from '#testing/fixtures/invoicing';
import { EUR_ACCOUNT } from '#testing/fixtures/portal';
import { startProvisioning, succeeded } from '#testing/fixtures/provisioning';
import { readPdf } from '#testing/pdf';
import { signIn } from '#testing/sign-in';
import { AURELIA, HOLDING } from '#testing/sync-log';
import { actFingerprint } from './confirmation';
import { refusalWords } from './refusals';

/**
 * The quantity is in thousandths: 2500 is 2.5 hours, at 4,000 cents each 10,000 net. The draft is
 * expected to come to 12,000 with 2,000 of tax, so tax 1 stands for 20% here.
 */
const HOURS = { name: 'Deck hours', qty_milli: 2500, unit_price_minor: 4000, tax_id: 1 };

describe('an invoice from draft to paid', () => {
  test('a draft whose answer was lost is made once', async () => {
    const { bridge, mcId, sandbox, typed } = await startInvoicing();
    // The key and the note stay the same for each call, so that only the body differs between a
    // first try and its repetition.
    const create = (body: object) => bridge.invCreate(mcId, 'new:manual:1', body, 'By hand');
    // The request still reaches the service, and only its answer is lost. The page is told it was
    // offline although a draft now exists.
    sandbox.dropNext('POST /invoices');
    expect(await create(typed({ lines: [HOURS] }))).toMatchObject({ ok: false, offline: true });
    // The repeated try finds the draft by its key, though the body now carries a draft_key of the
    // page's own. That one must not take the place of the key that the first try was sent with.
    const again = succeeded(await create(typed({ lines: [HOURS], draft_key: 'the page’s own' })));
    expect(again).toMatchObject({
      existing: true,
      invoice: { state: 'draft', total_minor: 12_000, tax_minor: 2000, lines: [{ quantity: 2.5 }] },
    });
    // One item, with AUR-0002 as the next number, proves that the two tries used up a single
    // number. The draft that was found again leaves no entry in the journal.
    const { list, facts } = succeeded(await bridge.invRead(mcId));
    expect(list).toMatchObject({ items: [{ number: 'AUR-0001' }], next_number: 'AUR-0002', kind: 'vessel' });
    expect(facts.journal).toEqual([]);
    // Once an answer has arrived the key no longer holds the page to that draft: the same key with
    // other lines makes a second one.
    expect(succeeded(await create(typed())).existing).toBe(false);
    // A line without a tax_id counts as a 0% line, and is refused until it says why no VAT is
    // charged.
    expect(await bridge.invCreate(mcId, 'x', typed({ lines: [{ name: 'a', amount_minor: 1 }] }))).toMatchObject({
      code: 2921,
      error: 'A 0% line needs its exemption note.',
    });
    // An empty key is refused as malformed input, since a lost answer could not be matched to a
    // later try without one.
    expect(await bridge.invCreate(mcId, '', typed())).toMatchObject({ code: 2889, error: 'Not a draft' });
  });

  test('a draft whose answer was lost and that was cancelled since is made anew', async () => {
    const { bridge, mcId, sandbox, typed } = await startInvoicing();
    sandbox.dropNext('POST /invoices');
    await bridge.invCreate(mcId, 'order:1', typed());
    // The page was never told the id, but the first invoice of a fresh sandbox has id 1.
    succeeded(await bridge.invCancel(mcId, 1));
    // Key and body are those of the lost try, yet the answer must be id 2: handing back the
    // cancelled invoice would leave the user with one that cannot be sent.
    expect(await bridge.invCreate(mcId, 'order:1', typed())).toMatchObject({ existing: false, invoice: { id: 2 } });
  });

  test('money that came by bank is recorded once it is confirmed, and never above what is due', async () => {
    const core = await startInvoicing();
    const { bridge, mcId, sandbox } = core;
    const { id } = await core.sent();
    // A number is taken as cents and a string as typed in whole units, so '500,00' means 50,000
    // cents. The blanks around the reference are there to be trimmed, which the journal shows at
    // the end.
    const pay = (amount_minor: number | string, paid_on = '2026-06-15') =>
      bridge.invPayment(mcId, id, { amount_minor, paid_on, reference: ' AZ 7 ' });
    const tooMuch = 'More than is due is refused: €1,500.00 is due.';
    // '1,500.01' is read as 150,001 cents, one more than the 150,000 due. The smallest possible
    // excess is used, so that a comparison off by one would show.
    expect(await pay('1,500.01')).toMatchObject({ code: 2924, error: tooMuch });
    // Nothing, a fraction of a cent, a point before a decimal comma, and a date without its zeros
    // are each malformed. The last has a good amount, so that only its date can be the cause.
    for (const refused of [await pay(0), await pay(12.5), await pay('1.250,00'), await pay(5, '2026-1-5')])
      expect(refused).toMatchObject({ code: 2889 });
    // Arms one refusal of the confirmation, as when the person dismisses the prompt.
    inKeychain(core, ({ refusals }) => refusals.push('canceled'));
    expect(await pay('500,00')).toMatchObject({ ok: false, canceled: true, code: null });
    // No request may have gone out, which proves that the confirmation comes before the call and
    // not after it.
    expect(sandbox.requests('/payments')).toEqual([]);
    sandbox.failNext(/\/payments/, { status: 422, body: { error: { innererror: { code: 2889 } } } });
    expect(await pay('500,00')).toMatchObject({ ok: false, code: 2889 });

    // Neither the dismissed prompt nor the service's refusal may count as a payment: 150,000 less
    // this first 50,000 leaves 100,000 due.
    expect(await pay('500,00')).toMatchObject({ via: 'touch_id', invoice: { state: 'partial', due_minor: 100_000 } });
    // The same sum, day and reference are taken as the same payment. Without this, a second click
    // would record the money twice and leave 50,000 due instead of 100,000.
    expect(succeeded(await pay('500,00')).existing).toBe(true);
    // An invoice on which money has been recorded can no longer be cancelled, even if only a part
    // was paid.
    expect(await bridge.invCancel(mcId, id, 'Too late')).toMatchObject({ code: 2922 });
    expect(await pay(100_000)).toMatchObject({ invoice: { state: 'paid', due_minor: 0 } });
    const { journal } = succeeded(await bridge.invShow(mcId, id)).facts;
    // Two payments, though three calls succeeded: the repeated one found the first and wrote no
    // entry of its own.
    expect(journal.map(({ act }) => act)).toEqual(['created', 'sent', 'payment', 'payment']);
    expect(journal[2]).toMatchObject({ method: 'bank transfer', reference: 'AZ 7', by: 'Marco Bellandi' });
  });

  test('sent to a company on the service it is a bill on their computers, and is paid with it', async () => {
    const core = await startInvoicing();
    const { bridge, mcId, sandbox } = core;
    // The uid is given in capitals while the client's own computers know it in small letters. The
    // invoice must reach them all the same.
    const { id, number } = await core.sent({ client: { tolvik_uid: HOLDING.toUpperCase() } });
    // The fixture has already sent it, so sending again answers with the existing one and makes no
    // second bill. The list below would otherwise hold two.
    expect(succeeded(await bridge.invSend(mcId, id)).existing).toBe(true);

    // A second device on the same sandbox plays the client. It shares the service with the first
    // but none of what the first has kept, so the bill it lists can only have come through the
    // service.
    const client = await startDevice(core);
    const holding = (await signIn(client, sandbox, 'accountant')).mcIdOf('holding');
    const { bills } = succeeded(await client.bridge.billsList(holding));
    expect(bills).toMatchObject([
      { amount: '150000', invoiceNumber: number, due: '2026-07-15', docs: 1, issuerStatus: 'sent' },
    ]);
    // Paid outside the app, so no bank is needed. The issuer records nothing: its invoice must
    // become paid through the bill alone.
    succeeded(await client.bridge.billPay(holding, bills[0]?.bill ?? '', { method: 'outside' }));

    // The payment is marked as coming from the service, and bears the reference by which the
    // client was asked to pay. The reference differs from run to run, so only its shape is
    // checked.
    const paid = { paid_on: '2026-06-15', tolvik: true, reference: expect.stringMatching(/^QZ-[0-9A-F]{6}$/) };
    expect(succeeded(await bridge.invRead(mcId)).details[id]).toMatchObject({
      state: 'paid',
      payments: [paid],
      mirror: { company: DEMO_COMPANIES.holding.name, bill_state: 'paid' },
    });
  });

  test('what its client pays by its reference, past To Pay, leaves the rest there, and then nothing', async () => {
    const core = await startInvoicing();
    const { bridge, clock, mcId, sandbox } = core;
    installBankHooks();
    const { holder } = await connectBank(core, { accounts: [EUR_ACCOUNT] });
    const { id } = await core.sent({ client: { tolvik_uid: HOLDING } });
    // The reference is made by the service when the invoice is sent, so it has to be read back
    // before a bank row can quote it.
    const { qz_ref } = succeeded(await bridge.invShow(mcId, id)).invoice.request ?? {};
    // The order matters: the row must be at the bank before the history is read, and the log is
    // synced before the invoice and the client's bill are looked at. Both sides are returned
    // together, so that one expectation shows whether they agree. The amount is in whole euros,
    // unlike the sums returned.
    const receive = async (amount: number, narrative: string) => {
      holder.addRows([{ account: EUR_ACCOUNT.number, date: '2026-06-15', amount, narrative }]);
      await clock.run(bridge.bankSyncHistory(mcId));
      await clock.run(bridge.syncLogNow(null));
      const { state, due_minor } = succeeded(await bridge.invShow(mcId, id)).invoice;
      const [bill] = sandbox.network.bills.of(HOLDING);
      return { state, due_minor, bill: bill?.state, asks: bill?.body.money.amount };
    };
    // Of 150,000 cents the first 100,000 have come, so 50,000 are due, and the client's bill must
    // ask for just that. The bill gives its amount as a string.
    const part = { state: 'partial', due_minor: 50_000, bill: 'to_review', asks: '50000' };
    expect(await receive(1000, `Berth ${qz_ref}`)).toEqual(part);
    // The sum is exactly what is still due, but the row lacks the reference. An amount alone must
    // not settle an invoice, so nothing moves.
    expect(await receive(500, 'Berth')).toEqual(part);
    expect(await receive(500, `${qz_ref}`)).toMatchObject({ state: 'paid', due_minor: 0, bill: 'paid' });
  });

  test('a cancelled one is withdrawn from its client, and keeps its number and the reason', async () => {
    const { bridge, mcId, sandbox, sent, drafted } = await startInvoicing();
    const { id } = await sent({ client: { tolvik_uid: HOLDING } });
    // The service refuses the first try, as it would if money had come in between. The invoice
    // must be left as it was, since the next call cancels it successfully.
    sandbox.failNext('/cancel', { status: 409, body: { error: { innererror: { code: 2922 } } } });
    expect(await bridge.invCancel(mcId, id, 'Wrong yacht')).toMatchObject({ ok: false, code: 2922 });
    // The reason has a blank before it and runs to about 365 characters, to show that it is
    // trimmed and cut.
    const cancelled = succeeded(await bridge.invCancel(mcId, id, ` Wrong ${'yacht '.repeat(60)}`));
    expect(cancelled).toMatchObject({ via: 'touch_id', invoice: { state: 'canceled', due_minor: 0 } });
    // Between 180 and 185 characters may follow 'Wrong ', so some 190 of the 365 are kept. Who
    // cancelled it and when must survive the cut, which is why the note is matched to its date.
    expect(cancelled.invoice.note).toMatch(/^Cancelled by Marco Bellandi · Wrong .{180,185} · 2026-06-15T/);
    expect(sandbox.network.bills.of(HOLDING)).toMatchObject([{ state: 'withdrawn' }]);
    const draft = await drafted();
    // A draft has asked nobody for money, so it is cancelled without a confirmation, and via is
    // null.
    expect(await bridge.invCancel(mcId, draft.id)).toMatchObject({ ok: true, via: null });
  });

  test('the fingerprint ends with the day, which a cancellation lacks', () => {
    const invoice = { id: 7, number: 'AUR-0007', currency: 'eur' };
    // The label is written out here rather than taken from the constant, so that changing it is
    // noticed.
    expect(LABELS.invoiceAct).toBe('tolvik-invoice-act|v1');
    // Three payments that differ only in their day, one of them empty, and a cancellation without
    // any day. Were the day left out, the three would fall together and the set below would hold
    // two instead of four.
    const days = ['2026-06-15', '2026-06-16', ''].map((day) => actFingerprint('payment', invoice, 1, day));
    expect(new Set([...days, actFingerprint('cancel', invoice, 1)]).size).toBe(4);
  });

  test('a refusal names the sum that is due, and is never without words', () => {
    // The words for this code take in the sum due, in the currency of the invoice. Without that
    // sum the service's own words stand, as the next line checks.
    expect(refusalWords(2924, '', { due_minor: 100_000 }, 'GBP')).toContain('£1,000.00');
    expect(refusalWords(2924, 'Too much.')).toBe('Too much.');
    // A code without words of its own keeps what the service said. With neither code nor words, a
    // general sentence fills in, so that no page shows an empty error.
    expect([refusalWords(2999, 'Its own.'), refusalWords(null, '')]).toEqual([
      'Its own.',
      'Tolvik Online could not do this just now.',
    ]);
  });
});

describe('reading', () => {
  test('only a changed invoice is read again, and a list of several pages is one', async () => {
    const { bridge, mcId, sandbox, drafted } = await startInvoicing();
    // With one invoice to a page, the three drafts below need three pages, which the reading has
    // to join into one list with the newest first.
    sandbox.network.invoicing.settings.pageSize = 1;
    for (const note of ['a', 'b', 'c']) await drafted({ note });
    // Counts only the reads of single invoices: the pattern ends with an id, so the pages of the
    // list are left out.
    const details = () => sandbox.requests(/GET .*\/invoices\/\d+$/).length;
    expect(succeeded(await bridge.invRead(mcId)).list?.items.map(({ id }) => id)).toEqual([3, 2, 1]);
    expect(details()).toBe(3);
    await bridge.invRead(mcId);
    // Still three: an unchanged list brings no detail again.
    expect(details()).toBe(3);
    await bridge.invSend(mcId, 2);
    expect(succeeded(await bridge.invRead(mcId)).details[2]?.state).toBe('sent');
    // Sending changed one invoice, so one more is read: 3 + 1 = 4.
    expect(details()).toBe(4);
    await bridge.invRead(mcId, true);
    // The second argument asks for everything anew, changed or not: 4 + 3 = 7.
    expect(details()).toBe(7);

    // The older ones are owed all the same, and a draft that was deleted does not come back with them.
    const { invoicing } = sandbox.network;
    // Deleted at the service, so this Mac still keeps its details. The first page will then start
    // with invoice 2, and the failing second page is the one that would have brought invoice 1.
    invoicing.deleteDraft(invoicing.find(AURELIA, 3));
    sandbox.failNext(({ query }) => query.cursor === '1', { status: 503 });
    const { list, details: read } = succeeded(await bridge.invRead(mcId));
    // Invoice 2 comes from the page that was read and 1 from what was kept. Number 3 is kept too,
    // but it is newer than what the first page shows, so its absence there means that it is gone.
    expect(list?.items.map(({ id }) => id)).toEqual([2, 1]);
    expect(read[1]).toMatchObject({ id: 1 });
  });

  test('an invoice is listed once, also when another is made while the pages are read', async () => {
    const { bridge, mcId, sandbox, drafted } = await startInvoicing();
    sandbox.network.invoicing.settings.pageSize = 1;
    for (const note of ['a', 'b']) await drafted({ note });
    const isSecondPage = ({ query }: { query: Record<string, string> }) => query.cursor === '1';
    // Stops the reading between its first page and its second, the only moment at which a new
    // invoice can shift the rest.
    const held = sandbox.hold(isSecondPage);
    const reading = bridge.invRead(mcId);
    // Without this wait the draft might be made before the first page is read, and the test would
    // pass without trying anything.
    await held.arrived;
    // The new draft goes to the head of the list and pushes the others down by one, so the held
    // page can bring invoice 2 a second time. It must be listed once, and the newcomer waits for
    // the next reading.
    await drafted({ note: 'c' });
    held.release();
    expect(succeeded(await reading).list?.items.map(({ id }) => id)).toEqual([2, 1]);
  });

  test('without a connection the last read stands in, and acts are refused before any call', async () => {
    const { bridge, mcId, sandbox, host, drafted, typed } = await startInvoicing();
    host.machine.online = false;
    // Nothing has been read yet, so there is no list to stand in. Being offline is told by its own
    // flag and leaves the error null.
    expect(await bridge.invRead(mcId)).toMatchObject({
      list: null,
      details: {},
      readAt: null,
      offline: true,
      error: null,
    });
    host.machine.online = true;
    const { id } = await drafted();
    await bridge.invRead(mcId);
    host.machine.online = false;
    // Taken before the refused acts and compared after them, so that even a call which failed
    // quietly would show.
    const calls = sandbox.requests('/invoices').length;
    // For a line that is up and reaches nothing.
    host.machine.online = true;
    // The machine says it is online, yet this call answers from what is kept and says so by its
    // offline flag.
    expect(await bridge.invReadLast(mcId)).toMatchObject({ list: { items: [{ id }] }, offline: true });
    host.machine.online = false;
    const offline = { ok: false, offline: true, error: expect.stringContaining('invoices go when you are online') };
    expect(await bridge.invRead(mcId)).toMatchObject({ list: { items: [{ id }] }, offline: true, error: null });
    expect(await bridge.invShow(mcId, id)).toMatchObject({ invoice: { id }, offline: true });
    // An invoice that was not read before cannot be shown from what is kept, and the words say so
    // instead of claiming that it does not exist.
    expect(await bridge.invShow(mcId, 99)).toMatchObject({ ok: false, error: expect.stringContaining('has not read') });
    expect(await bridge.invCreate(mcId, 'x', typed())).toMatchObject(offline);
    expect(await bridge.invSend(mcId, id)).toMatchObject(offline);
    expect(await bridge.invCancel(mcId, id)).toMatchObject(offline);
    expect(sandbox.requests('/invoices')).toHaveLength(calls);

    host.machine.online = true;
    // The Mac believes that it is online, but the call reaches nothing. The kept list stands in as
    // before, only now with an error, since the person could not have expected it.
    sandbox.failNext(/GET .*\/invoices$/, { status: 0 });
    expect(await bridge.invRead(mcId)).toMatchObject({
      list: { items: [{ id }] },
      offline: true,
      error: offline.error,
    });
    // An answer without the expected list is treated like no answer: the kept one must not be
    // replaced by an empty one.
    sandbox.failNext(/GET .*\/invoices$/, { status: 200, body: { data: {} } });
    const unreadable = 'Tolvik Online answered something this Mac cannot read';
    expect(await bridge.invRead(mcId)).toMatchObject({ offline: true, error: unreadable });
  });

  test('who may not read the invoices gets none that another person’s reads left on this Mac', async () => {
    const core = await startInvoicing();
    const { bridge, clock, host } = core;
    const { id } = await core.drafted();
    await bridge.invRead(core.mcId);
    // What the first person read stays on this Mac after the sign-out, which is what the rest of
    // the test relies on.
    await clock.run(bridge.sessionSignOut());
    const { mcIdOf } = await signIn(core, core.sandbox, 'crew');
    const nothing = { list: null, details: {}, orders: null, readAt: null };
    const error = 'Your role in this company does not allow this.';
    // Online the service's refusal is passed on, and the kept list must not stand in for it as it
    // does when the line fails.
    expect(await bridge.invRead(mcIdOf('aurelia'))).toMatchObject({ ...nothing, error });
    host.machine.online = false;
    // Offline nobody can refuse, so the rights known on this Mac have to keep the list back. There
    // is no error, only the offline flag.
    expect(await bridge.invRead(mcIdOf('aurelia'))).toMatchObject({ ...nothing, offline: true });
    expect(await bridge.invShow(mcIdOf('aurelia'), id)).toMatchObject({ ok: false });
  });

  test('a company for which invoices are off loses the tab until a read succeeds', async () => {
    const { bridge, mcId, sandbox } = await startInvoicing();
    const isOn = async () => (await bridge.seatsState()).companies[mcId]?.invoices;
    expect(await isOn()).toBe(true);
    const { off } = sandbox.network.invoicing.settings;
    off.add(AURELIA);
    expect(await bridge.invRead(mcId)).toMatchObject({ code: 2918, error: 'Invoices are off for this company.' });
    // The tab is switched after the read has answered, in the background, so the state is settled
    // only once that is idle.
    await backgroundIdle();
    expect(await isOn()).toBe(false);
    off.clear();
    await bridge.invRead(mcId);
    await backgroundIdle();
    expect(await isOn()).toBe(true);
  });

  test('on a yacht the captain reads and the manager issues', async () => {
    const { bridge, mcId, clock, typed } = await startInvoicing({ as: 'captain' });
    await clock.run(bridge.syncLogNow(null));
    const { facts } = succeeded(await bridge.invRead(mcId));
    // Reading needs only one of two abilities, while issuing shuts out the captain whatever the
    // abilities are. Asking for a top-up needs the right to issue, so it falls with it.
    expect(facts).toMatchObject({ can: { issue: false, read: true, record: false, cancel: false, topup: false } });
    expect(facts).toMatchObject({ role: 'captain', issuer: 'Marco Bellandi', company: DEMO_COMPANIES.aurelia.name });
    expect(await bridge.invCreate(mcId, 'x', typed())).toMatchObject({ code: 2095 });
    expect(await bridge.invShow(mcId + 100, 1)).toMatchObject({ error: expect.stringContaining('not a member') });
  });
});

test('the forms offer clients, rates, bills and the owner’s weeks, also without a connection', async () => {
  const core = await startInvoicing({ companies: ['aurelia', 'personal'] });
  const { bridge, mcId, sandbox, clock, host, drafted, typed } = core;
  const { network } = sandbox;
  const { uid } = DEMO_COMPANIES.personal;
  network.invoicing.addClient(AURELIA, 'Helena Marine Ltd', { tolvik_uid: HOLDING });
  // Added before the owner herself, so that a plain comparison of beginnings would pick this
  // client. 'Helena Voss' is followed by a letter here, which rules it out. The company above
  // would match the first name alone, which is tried only if no client bears the full one.
  network.invoicing.addClient(AURELIA, 'Helena Vossberg', { tolvik_uid: DEMO_COMPANIES.boreas.uid });
  network.invoicing.addClient(AURELIA, 'Helena Voss', { tolvik_uid: uid });
  const bill = (currency: string | null, amount = '9000') => {
    const made = network.bills.create(AURELIA, { source: { channel: 'api' }, money: { amount, currency } }, null);
    network.bills.move(made, 'decide', 'approved', null);
    return made.id;
  };
  const dollars = bill('USD');
  // A bill without a currency cannot be put on an invoice, so it must be missing from the form
  // below.
  bill(null);
  // The form has the bills of every page.
  network.bills.settings.pageSize = 1;
  const week = {
    kind: 'owner_trip',
    name: 'Hvar',
    starts_on: '2026-06-10',
    ends_on: '2026-06-17',
    owner_charter: true,
  };
  network.log.write(AURELIA, { type: 'rec.period', object: 'qz:rec:week', state: week });
  // The name would set the prototype of an object instead of a key. It is left out, but the
  // charter must still be found by its number, CH-7.
  const charter = { ...week, owner_charter: false, kind: 'charter', name: '__proto__', source: { charter_no: 'CH-7' } };
  network.log.write(AURELIA, { type: 'rec.period', object: 'qz:rec:charter', state: charter });
  await clock.run(bridge.syncLogNow(null));
  expect(Object.keys(succeeded(await bridge.invRead(mcId)).facts.charters)).toEqual(['CH-7']);

  const bills = succeeded(await bridge.invNewData(mcId, 'bills')).data;
  expect(bills.clients.map(({ name }) => name)).toEqual([
    'Azure Coast Charters',
    'Helena Marine Ltd',
    'Helena Voss',
    'Helena Vossberg',
  ]);
  expect(bills.taxes.map(({ rate_percent }) => rate_percent)).toEqual(['20.00', '10.00', '5.50']);
  expect(bills.bills).toMatchObject([
    { bill: dollars, payee: 'A bill', amount_minor: 9000, currency: 'USD', invoiced: null },
  ]);
  const { data } = succeeded(await bridge.invNewData(mcId, 'owner_charter'));
  expect(data.owner).toEqual({ name: 'Helena Voss', tolvik_uid: uid });
  expect(data.periods).toMatchObject([{ name: 'Hvar', nights: 7 }]);

  // If the bills or the form cannot be read, the form still opens with what there is, and the
  // error tells that something may be missing.
  for (const unread of [/^GET .*\/bills$/, /^GET .*\/invoices\/form$/]) {
    sandbox.failNext(unread, { status: 503 });
    expect(succeeded(await bridge.invNewData(mcId, 'bills')).data).toMatchObject({ error: expect.any(String) });
  }

  const reinvoice = { source: { type: 'bills', bills: [dollars] } };
  // The bill is passed on once, and the form is then expected to show the number of that invoice
  // beside it.
  const passedOn = await drafted({ ...reinvoice, currency: 'USD' });
  expect(passedOn).toMatchObject({ currency: 'USD', tax_minor: 0 });
  expect(succeeded(await bridge.invNewData(mcId, 'bills')).data.bills).toMatchObject([{ invoiced: passedOn.number }]);
  // A colleague's form may have been opened before.
  const passOn = (told: string[]) =>
    bridge.invCreate(mcId, 'new:bills:other', typed({ ...reinvoice, currency: 'USD' }), null, told);
  const { number } = passedOn;
  // With nothing told, the bill that is already on an invoice stops the act. The answer carries
  // that number in told, to be given back if the person goes on.
  expect(await passOn([])).toMatchObject({ error: `Invoiced meanwhile: A bill on ${number}`, told: [number] });
  // The number is now among those told, so the same act goes through and makes a second invoice
  // for the bill.
  expect(await passOn([number])).toMatchObject({ ok: true, existing: false });
  await bridge.invRead(mcId);
  host.machine.online = false;
  const kept = succeeded(await bridge.invNewData(mcId, 'manual')).data;
  // Offline, the choices come from invoices already read. Those bear no positive rate, so taxes is
  // empty; EUR is offered by default, and USD comes from the invoices; the three clients without
  // an invoice are missing.
  expect(kept).toMatchObject({ taxes: [], currencies: ['EUR', 'USD'], clients: [{ name: 'Azure Coast Charters' }] });
});

test('the PDF opens as a file of its own, and the draft’s page in the browser', async () => {
  const { bridge, mcId, host, sent, sandbox } = await startInvoicing();
  const { id, number } = await sent();
  const { path } = succeeded(await bridge.invPdf(mcId, id));
  expect(host.shown.paths).toEqual([{ how: 'open', path }]);
  expect((await readPdf(path)).pages[0]).toContain(number);
  sandbox.failNext(/\/pdf/, { status: 409, body: { error: { innererror: { code: 2922 } } } });
  expect(await bridge.invPdf(mcId, id)).toMatchObject({ error: 'Tolvik Online did not give the PDF (2922)' });
  const { url } = succeeded(await bridge.invEdit(mcId, id));
  expect(url).toMatch(/^https:\/\/.*\/account\/invoices\/1\/edit$/);
  // The page is opened in the browser, so the address must be the one made for people and not the
  // one for calls.
  expect(url).not.toContain('/api/');
});

test('a charterer is asked once for what the yacht has spent past the advance', async () => {
  const core = await startProvisioning('manager');
  const { bridge, mcId, sandbox, clock } = core;
  const manager = sandbox.network.provisioning.of(AURELIA, DEMO_PEOPLE.manager.uid);
  const broker = { name: 'Azure Coast Charters', email: 'ap@azure.example' };
  const charter = {
    kind: 'charter',
    name: 'Lindqvist',
    starts_on: '2026-06-01',
    ends_on: '2026-06-08',
    charter: { broker },
  };
  const period = manager.put('rec.period', 'qz:rec:june', charter).qzid;
  manager.payIn(period, { minor: 1_200_000 });
  const money = { amount: '1500000', currency: 'EUR', issue_date: '2026-06-03' };
  const budget = { line: core.lines.O03, funding: 'apa', period };
  const bill = sandbox.network.bills.create(AURELIA, { source: { channel: 'api' }, money, budget }, null);
  sandbox.network.bills.move(bill, 'decide', 'approved', null);

  const before = succeeded(await clock.run(bridge.invTopupData(mcId, period)));
  // Spent 1,500,000 less the 1,200,000 received leaves 300,000 to ask for.
  expect(before.data).toMatchObject({ received_minor: 1_200_000, spent_minor: 1_500_000, topup_minor: 300_000 });
  expect(before.data).toMatchObject({ to: broker.name, invoice: null });
  // What is kept here from before may lack what a colleague has asked for since.
  sandbox.failNext('GET /charters/');
  expect(await clock.run(bridge.invTopup(mcId, period, 300_000))).toMatchObject({ ok: false, offline: true });
  expect(sandbox.network.invoicing.of(AURELIA)).toEqual([]);
  // This time the invoice is made and only the answer is lost. The third try must find it, since a
  // charterer who got two requests might pay both.
  sandbox.dropNext('topup-request');
  expect(await clock.run(bridge.invTopup(mcId, period, 300_000))).toMatchObject({ ok: false, offline: true });
  const { invoice } = succeeded(await clock.run(bridge.invTopup(mcId, period, 300_000)));
  expect(invoice).toMatchObject({ total_minor: 300_000, sent: true, tax_minor: 0, source: { label: 'Lindqvist' } });
  expect(sandbox.network.invoicing.of(AURELIA)).toHaveLength(1);
  const { facts, data } = succeeded(await clock.run(bridge.invTopupData(mcId, period)));
  expect(data.invoice?.number).toBe(invoice?.number);
  const note = 'Created and sent from the Lindqvist APA (Ask for €3,000) with a pay request';
  expect(facts.journal).toMatchObject([
    { act: 'created', note },
    { act: 'sent', at: facts.journal[0]?.at },
  ]);
  expect(await bridge.invTopup(mcId, period, 0)).toMatchObject({ code: 2889 });

  // Once it is paid, what is spent after it can be asked for as well.
  manager.payIn(period, { minor: 300_000, number: invoice?.number }, 'topups');
  const later = sandbox.network.bills.create(AURELIA, { source: { channel: 'api' }, money, budget }, null);
  sandbox.network.bills.move(later, 'decide', 'approved', null);
  const again = succeeded(await clock.run(bridge.invTopupData(mcId, period)));
  // The second bill brings the spending to 3,000,000, and 1,500,000 has been received, so
  // 1,500,000 is open. The paid invoice no longer counts as the one that asks for it.
  expect(again.data).toMatchObject({ topup_minor: 1_500_000, invoice: null });

  succeeded(await clock.run(bridge.invTopup(mcId, period, 1_500_000)));
  const { invoicing } = sandbox.network;
  const cancelNewest = () => {
    const [newest] = invoicing.of(AURELIA);
    if (newest) invoicing.cancel(newest, DEMO_PEOPLE.manager, 'Wrong broker');
  };
  cancelNewest();
  expect(succeeded(await clock.run(bridge.invTopupData(mcId, period))).data.invoice).toBeNull();
  // Nor does a try whose answer was lost stand in the way, once its invoice is cancelled.
  sandbox.dropNext('topup-request');
  await clock.run(bridge.invTopup(mcId, period, 1_500_000));
  cancelNewest();
  expect(await clock.run(bridge.invTopup(mcId, period, 1_500_000))).toMatchObject({ invoice: { state: 'sent' } });
  // Nor once it is paid, when as much is asked for again.
  sandbox.dropNext('topup-request');
  // This is refused before the request goes out, because 1,500,000 is still unpaid. The lost
  // answer armed above therefore waits for the next try, the one that passes on what it was told.
  const unasked = await clock.run(bridge.invTopup(mcId, period, 500_000));
  expect(unasked).toMatchObject({ ok: false, error: expect.stringContaining('€15,000.00 of it is still to come') });
  const told = unasked.ok ? [] : unasked.told;
  await clock.run(bridge.invTopup(mcId, period, 500_000, told));
  const [lost] = invoicing.of(AURELIA);
  const paid = { amount_minor: 500_000, paid_on: '2026-06-15', by_label: null, gateway: 'Offline', reference: null };
  if (lost) invoicing.record(lost, paid);
  expect(await clock.run(bridge.invTopup(mcId, period, 500_000, told))).toMatchObject({ invoice: { state: 'sent' } });

  const made = invoicing.of(AURELIA).map(({ number }) => number);
  const colleague = await startDevice(core);
  const theirs = await signIn(colleague, sandbox, 'operator');
  // Nobody is asked by a computer that cannot learn what was asked for already.
  sandbox.failNext('GET /charters/');
  expect(await clock.run(colleague.bridge.invTopup(theirs.mcId, period, 600_000))).toMatchObject({ ok: false });
  expect(invoicing.of(AURELIA)).toHaveLength(made.length);

  // Two people who ask at the same time make one invoice.
  const ours = bridge.invTopup(mcId, period, 700_000, made);
  const both = Promise.all([ours, colleague.bridge.invTopup(theirs.mcId, period, 750_000, made)]);
  const answers = await clock.run(both);
  // Whichever comes first wins, so the answers are sorted before they are compared.
  expect(answers.map(({ ok }) => ok).sort()).toEqual([false, true]);
  expect(invoicing.of(AURELIA)).toHaveLength(made.length + 1);
});

/** A charter in June whose advance was €10,000, and what an approved bill has taken of it, in cents. */
function charterThatSpent({ sandbox, aboard, lines }: Awaited<ReturnType<typeof startProvisioning>>, amount: string) {
  const captain = aboard('captain');
  const charter = { kind: 'charter', starts_on: '2026-06-01', ends_on: '2026-06-08', charter: { terms: 'myba_wmt' } };
  const period = captain.put('rec.period', 'qz:rec:june', charter).qzid;
  captain.payIn(period, { minor: 1_000_000 });
  const money = { amount, currency: 'EUR', issue_date: '2026-06-03' };
  const budget = { line: lines.O03, funding: 'apa', period };
  const bill = sandbox.network.bills.create(AURELIA, { source: { channel: 'api' }, money, budget }, null);
  sandbox.network.bills.move(bill, 'decide', 'approved', null);
  return { captain, period };
}

test('what a charterer has paid since the statement is not asked for again', async () => {
  const core = await startProvisioning('captain');
  const { bridge, mcId, clock } = core;
  const { captain, period } = charterThatSpent(core, '1300000');
  captain.tickChecklist(period);
  succeeded(await clock.run(bridge.provApaStep(mcId, period, 'send', { email: 'ap@azure.example' })));
  const due = async () => succeeded(await clock.run(bridge.invTopupData(mcId, period))).data.topup_minor;
  expect(await due()).toBe(300_000);
  captain.payIn(period, { minor: 200_000 }, 'topups');
  // The statement asked for 300,000, and 200,000 has come since, so only 100,000 may be asked for.
  expect(await due()).toBe(100_000);
});

test('what an unpaid top-up left out is asked for apart, also when it is as much again', async () => {
  const core = await startProvisioning('manager');
  const { bridge, mcId, clock } = core;
  const { captain, period } = charterThatSpent(core, '1100000');
  const first = succeeded(await clock.run(bridge.invTopup(mcId, period, 50_000))).invoice;
  const read = async () => succeeded(await clock.run(bridge.invTopupData(mcId, period))).data;
  // Of the 100,000 overspent, half has been asked for. The invoice stays null while the other half
  // is still open.
  expect(await read()).toMatchObject({ topup_minor: 50_000, asked_minor: 50_000, invoice: null });

  const told = [first?.number ?? ''];
  // The same sum again could be a repeated click or the second half. Both devices must refuse and
  // name the first invoice, and only a try that passes its number on makes another.
  for (const mac of [core, await core.secondDevice('manager')])
    expect(await clock.run(mac.bridge.invTopup(mac.mcId, period, 50_000))).toMatchObject({ ok: false, told });
  const second = succeeded(await clock.run(bridge.invTopup(mcId, period, 50_000, told))).invoice;
  expect(second?.number).not.toBe(first?.number);
  expect(await read()).toMatchObject({ topup_minor: 100_000, asked_minor: 0, invoice: { number: second?.number } });

  captain.tickChecklist(period);
  succeeded(await clock.run(bridge.provApaStep(mcId, period, 'send', { email: 'ap@azure.example' })));
  for (const number of [first?.number, second?.number]) captain.payIn(period, { minor: 50_000, number }, 'topups');
  const { detail } = succeeded(await clock.run(bridge.provCharter(mcId, period)));
  // The advance and both top-ups make 1,100,000, exactly what was spent, so nothing is left to
  // refund.
  expect(detail.apa).toMatchObject({ state: 'closed', refund: { state: 'matched' } });
});

test('the owner’s week is offered until it is invoiced, and again once that draft is deleted on its page', async () => {
  const { bridge, mcId, sandbox, clock } = await startProvisioning('manager');
  const { invoicing, provisioning, routes } = sandbox.network;
  const client = invoicing.addClient(AURELIA, 'Helena Voss');
  const week = { kind: 'owner_trip', starts_on: '2026-06-10', ends_on: '2026-06-17', owner_charter: true };
  const period = provisioning.of(AURELIA).put('rec.period', 'qz:rec:week', week).qzid;
  const offered = async () => succeeded(await clock.run(bridge.invNewData(mcId, 'owner_charter'))).data.periods;
  expect(await offered()).toEqual([
    { qzid: period, name: null, starts_on: '2026-06-10', ends_on: '2026-06-17', nights: 7 },
  ]);

  const terms = { currency: 'EUR', issue_date: '2026-06-15', due: '2026-06-15', client: { id: client.id } };
  const source = { type: 'owner_charter', period, amount_minor: 4_000_000 };
  const body = { ...terms, source, exempt_note: 'Owner charter · no VAT' };
  const { invoice } = succeeded(await bridge.invCreate(mcId, 'new:owner_charter:1', body));
  expect(invoice.lines).toMatchObject([{ name: 'Owner charter 10–17 Jun 2026', amount_minor: 4_000_000 }]);
  expect(await offered()).toEqual([]);

  const { url } = succeeded(await bridge.invEdit(mcId, invoice.id));
  // The draft is deleted on its web page, past the bridge, so the Mac can learn of it only by
  // asking again.
  await routes.request(url, { method: 'POST', body: new URLSearchParams({ do: 'delete' }) });
  expect(await offered()).toHaveLength(1);
  expect(succeeded(await bridge.invRead(mcId))).toMatchObject({ list: { items: [] }, details: {} });

  // A week of last December is often invoiced in January.
  logPlan(sandbox, {}, { fiscal_year: 2025 });
  provisioning.of(AURELIA).put('rec.period', 'qz:rec:winter', {
    ...week,
    starts_on: '2025-12-27',
    ends_on: '2026-01-03',
  });
  expect(await offered()).toMatchObject([{ qzid: 'qz:rec:winter' }, { qzid: period }]);

  // The weeks of a year that has no budget yet are known only here.
  const next = { ...week, starts_on: '2027-01-02', ends_on: '2027-01-09' };
  provisioning.of(AURELIA).put('rec.period', 'qz:rec:next', next);
  // The service has no budget for 2027 and so does not give this week. It has to reach the Mac
  // through the log first.
  await clock.run(bridge.syncLogNow(null));
  expect(await offered()).toMatchObject([{ qzid: 'qz:rec:winter' }, { qzid: period }, { qzid: 'qz:rec:next' }]);
  succeeded(await bridge.invCreate(mcId, 'new:owner_charter:2', body));
  await clock.jump(Date.parse('2027-01-02T12:00:00Z') - clock.now());
  // In 2027 the years asked for begin with 2026, so the week of December 2025 drops out, and the
  // June week has been invoiced.
  expect(await offered()).toMatchObject([{ qzid: 'qz:rec:next' }]);
});

test('a supplier invoices what was received, and again once that invoice is cancelled', async () => {
  const core = await startProvisioning('captain');
  const { sandbox, clock } = core;
  const supplier = DEMO_COMPANIES.supplier;
  const { network } = sandbox;
  network.directory.addCompany({ uid: supplier.uid, name: supplier.name, type: 'shore_based' });
  network.directory.addMember(DEMO_PEOPLE.supplier, supplier, 'manager');
  network.invoicing.suppliers.add(supplier.uid);
  const captain = core.aboard('captain');
  captain.put('prov.supplier', core.supplier, { name: supplier.name, counterparty: supplier.uid });
  const order = await core.order(10_000);
  captain.step(order, 'send', { via: ['email'] });
  captain.receive(order, { lines: [{ n: 1, outcome: 'short', received_milli: 7000 }] });

  await clock.run(core.bridge.sessionSignOut());
  const { mcIdOf } = await signIn(core, sandbox, 'supplier');
  const mcId = mcIdOf('supplier');
  const { orders, list } = succeeded(await core.bridge.invRead(mcId));
  expect(list?.menu).toContain('order');
  expect(orders).toMatchObject([{ order, as_received: true, invoiced: null, lines: [{ received_milli: 7000 }] }]);
  const body = { source: { type: 'order', order, yacht: AURELIA }, exempt_note: 'Exempt, art. 148(a) — supplies' };
  // No amount is given: the invoice follows what was received, 7,000 of an order for 10,000.
  const { invoice } = succeeded(await core.bridge.invCreate(mcId, `order:${order}`, body));
  expect(invoice).toMatchObject({ total_minor: 7000, source: { order: { order } }, client: { tolvik_uid: AURELIA } });
  // Another key does not help, since the order itself may stand on only one invoice at a time.
  // Cancelling that one frees it again.
  expect(await core.bridge.invCreate(mcId, 'another', body)).toMatchObject({ code: 2923 });
  succeeded(await core.bridge.invCancel(mcId, invoice.id, 'Wrong price'));
  expect(succeeded(await core.bridge.invRead(mcId)).orders).toMatchObject([{ invoiced: null }]);
  expect(succeeded(await core.bridge.invCreate(mcId, `order:${order}`, body)).existing).toBe(false);
});
