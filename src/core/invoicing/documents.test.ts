/*
 * Follows sales invoices from the sandbox's service into the company's books: the VAT return of
 * their period, the bank payments that settle them, and the copies that colleagues' devices hold.
 * Most tests send an invoice through the bridge, have a VAT run prepared or the invoices read so
 * that it is filed as a document, and then look at the return, the tables or a second device.
 * Payment tests do the filing first, because money is linked to a filed document.
 */
import { readFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { contextOf } from '#core/ask/records';
import { runTool } from '#core/ask/tools';
import { backgroundIdle } from '#core/base/background';
import { atOnce } from '#core/base/steps';
import { gatherExportData } from '#core/statements/export/gather';
import type { StatementRequest } from '#core/statements/records';
import { buildTaxPack } from '#core/statements/tax-pack';
import { sql } from '#core/store/db';
import { vatPassAfterSync } from '#core/vat/passes';
import { glanceFilings } from '#core/vat/runs';
import { DEMO_COMPANIES } from '#sandbox/demo/people';
import type { BankTransaction } from '#shared/bank-records';
import { MINUTE_MS, SECOND_MS } from '#shared/days';
import type { SalesInvoice } from '#shared/invoicing/records';
import { startDevice } from '#testing/device';
import { addPayment } from '#testing/fixtures/documents';
import { startInvoicing } from '#testing/fixtures/invoicing';
import { succeeded } from '#testing/fixtures/provisioning';
import { sampleFile } from '#testing/fixtures/sample-files';
import { addBank } from '#testing/fixtures/store';
import { addReadInvoice, MALTESE_CHARTER } from '#testing/fixtures/vat';
import { signIn } from '#testing/sign-in';
import { AURELIA } from '#testing/sync-log';
import { bookMoneyReceived } from './money-received';

/**
 * The whole second quarter, as the first and last day that a run takes.
 */
const JUNE = ['2026-04-01', '2026-06-30'] as const;
/**
 * 70,100 minor units are 701.00 net. At 20% that makes 140.20 of VAT and 841.20 in all, the
 * figures that recur below.
 */
const HOURS = { name: 'Deck hours', amount_minor: 70_100, tax_id: 1 };
/** The service's 20% is a French rate. */
const FRENCH = { country: 'FR', vatNumber: 'FR83404833048' };

async function startWithSale() {
  const core = await startInvoicing();
  const { bridge, mcId } = core;
  await bridge.vatProfileSave(mcId, { ...MALTESE_CHARTER, registrations: [FRENCH] });
  // Throws when the run is refused, so a test that compares the summary cannot mistake a refusal
  // for an empty return.
  const prepared = async () => {
    const answer = await bridge.vatRunPrepare(mcId, ...JUNE);
    if (!answer.ok) throw new Error(answer.error);
    return answer.preview.summary;
  };
  // The invoice is sent after the profile was saved, and the additions go onto the core object
  // itself.
  return Object.assign(core, { prepared, invoice: await core.sent({ lines: [HOURS] }) });
}

test('an issued invoice is in the return of its period, paid or not, and leaves it when it is cancelled', async () => {
  const { bridge, mcId, prepared, invoice } = await startWithSale();
  const sale = { country: 'FR', lines: [{ code: 'OUT_SALES', net: 701, vat: 140.2 }], netDue: 140.2 };
  expect(await prepared()).toMatchObject({ documents: 1, returns: [sale] });
  // The second run meets a document that is already filed and must not count it twice.
  expect(await prepared()).toMatchObject({ documents: 1, returns: [sale] });
  expect(await bridge.invCancel(mcId, invoice.id)).toMatchObject({ ok: true });
  // Nothing is read by hand after the cancellation; preparing the run has to notice it.
  expect(await prepared()).toMatchObject({ documents: 0, returns: [] });
});

test('what it passes on without VAT, and says why, keeps none of its VAT out of the return', async () => {
  const { sent, prepared } = await startWithSale();
  await sent({
    lines: [HOURS, { name: 'Berth', amount_minor: 6000, exempt_note: 'Paid in your name and for your account' }],
  });
  // Two lots of deck hours give 2 × 140.2 = 280.4. The berth adds nothing to that and leaves no
  // question in `review`.
  expect(await prepared()).toMatchObject({ documents: 2, returns: [{ netDue: 280.4 }], review: [] });
});

test('a run asks about the VAT that it deducts of a bill that was passed on without any', async () => {
  const { bridge, mcId, sandbox, sent } = await startInvoicing();
  const { bills } = sandbox.network;
  await bridge.vatProfileSave(mcId, MALTESE_CHARTER);
  // Both vendors have an invoice numbered 18, so the number alone cannot tell which purchase was
  // passed on. Only the first one's id is kept, for the answer further down.
  const [survey = 0] = [
    { name: 'Sliema Marine Ltd', countryCode: 'MT', vatId: 'MT15121333' },
    { name: 'Valletta Yards', countryCode: 'MT', vatId: 'MT16171823' },
  ].map((vendor) => addReadInvoice(mcId, { vendor, invoiceNumber: '18', line: 'Survey', rate: 18 }));
  const asked = async () =>
    succeeded(await bridge.vatRunPrepare(mcId, ...JUNE)).preview.summary.gaps.filter((gap) => gap.includes('at cost'));
  const money = { amount: '118000', currency: 'EUR', invoice_number: '18' };
  // The payee is written without the "Ltd" of the invoice that was read, so the two must be
  // matched although their names differ.
  const bill = bills.create(AURELIA, { source: { channel: 'api' }, payee: { name: 'Sliema Marine' }, money }, null);
  bills.move(bill, 'decide', 'approved', null);
  // An approved bill alone raises no question. It comes up once a sales invoice names the bill as
  // its source.
  expect(await asked()).toEqual([]);
  await sent({ source: { type: 'bills', bills: [bill.id] } });
  // One purchase and not two: the other vendor's invoice with the same number stays out.
  expect(await asked()).toEqual([expect.stringMatching(/^1 purchase was passed on .* \(18\)/)]);
  // Whatever a person answers, it is asked once.
  await bridge.vatDocOverrideSet(survey, { deductiblePct: 100 });
  expect(await asked()).toEqual([]);
});

// The note printed on the line is all that tells these sales apart, and each wording must lead to
// its own code.
test.each([
  ['Intra-Community supply, art. 138', 'SUP_EU_GOODS'],
  ['Export', 'SUP_EXEMPT_CREDIT'],
  ['Reverse charge, art. 196', 'SUP_EU_SERVICES'],
])(
  'what is sold without VAT as “%s” has its place in the return, though the client’s country is not known',
  async (exempt_note, code) => {
    const { sent, prepared } = await startWithSale();
    await sent({ lines: [HOURS, { name: 'Tender', amount_minor: 6000, exempt_note }] });
    // The gaps are taken out because they differ from case to case, while the rest of the summary
    // has the same shape.
    const { gaps, ...run } = await prepared();
    // The French return keeps the VAT of both lots of hours, 280.4. The tender's 6,000 minor units
    // appear as 60 net under Malta, though only a French registration was saved.
    expect(run).toMatchObject({
      returns: [{ netDue: 280.4 }, { country: 'MT', lines: [{ code, net: 60 }] }],
      review: [],
    });
    const isToList = code !== 'SUP_EXEMPT_CREDIT';
    // The tender is on the second invoice, as `startWithSale` sent AUR-0001. The export is the one
    // case that must not ask for the EC sales list.
    expect(gaps.some((gap) => gap.endsWith('(AUR-0002) — add it to the EC sales list by hand.'))).toBe(isToList);
  },
);

test('whatever shows the VAT of its period has it, whichever is opened first', async () => {
  const { bridge, mcId } = await startWithSale();
  const [from, to] = JUNE;
  const request: StatementRequest = {
    managedClientId: mcId,
    format: 'pdf',
    transactions: [],
    from,
    to,
    rangeLabel: 'Q2',
  };
  // Prepares nothing itself. The two entries that use it first run the work that has to have filed
  // the invoice, and a missing return gives undefined, which fails the comparison.
  const glance = async () => atOnce(glanceFilings(mcId, from, to))?.returns[0]?.netDue;
  // Each entry opens one place and picks the French VAT out of that place's own shape of answer.
  const first: Record<string, () => Promise<number | undefined>> = {
    report: async () => (await bridge.invoiceVatSummary(mcId, from, to)).positions[0]?.netDue,
    worksheet: async () => {
      const { vatReturn } = await gatherExportData({ ...request, docType: 'vat_return', vatReturnCountry: 'FR' });
      return vatReturn?.netDue;
    },
    pack: async () =>
      (await buildTaxPack(mcId, from, to, 'Q2')).countries.find(({ country }) => country === 'FR')?.vatReturn?.netDue,
    ask: async () => {
      const answer = await runTool(await contextOf(mcId), 'vat_summary', { date_from: from, date_to: to });
      return JSON.parse(answer.content).returns[0]?.net_due;
    },
    'home, after the invoices were read': async () => {
      await bridge.invRead(mcId);
      // Reading the invoices leaves work running in the background, and the glance would come too
      // early without this wait.
      await backgroundIdle();
      return glance();
    },
    'home, after a bank was read': async () => {
      await vatPassAfterSync(mcId);
      return glance();
    },
  };
  const netDue: Record<string, number | undefined> = {};
  for (const [place, open] of Object.entries(first)) {
    // Both tables are emptied before each place, so that each has to file the invoice again.
    // Otherwise the first would do the work for those after it.
    sql('DELETE FROM parsed_invoices').run();
    sql('DELETE FROM vat_determinations').run();
    netDue[place] = await open();
  }
  // Compared as one object keyed by place, so a failure shows which of them has another figure.
  expect(netDue).toEqual(Object.fromEntries(Object.keys(first).map((place) => [place, 140.2])));
});

test('what the computer that has the client, too, knows of them stands on those that do not', async () => {
  const core = await startInvoicing();
  const { bridge, mcId, mcIdOf } = core;
  const holding = mcIdOf('holding');
  await bridge.vatProfileSave(holding, {
    ...MALTESE_CHARTER,
    registrations: [{ country: 'MT', vatNumber: 'MT15121333' }],
  });
  // The client is given by its uid alone. Country and VAT number can therefore only come from the
  // profile that was saved for the holding on this computer.
  await core.sent({ client: { tolvik_uid: DEMO_COMPANIES.holding.uid }, lines: [HOURS] });
  const buyer = async () => {
    await bridge.vatRunPrepare(mcId, ...JUNE);
    return (await bridge.invoiceList(mcId))[0]?.buyer;
  };
  const known = { countryCode: 'MT', vatId: 'MT15121333' };
  expect(await buyer()).toMatchObject(known);
  // As on a colleague's, which has heard of the same document.
  sql("UPDATE parsed_invoices SET source = 'network', external_ref = NULL").run();
  // With the uid gone, the buyer can no longer be found through the holding, and the details must
  // outlast another run.
  sql('UPDATE managed_clients SET tolvik_uid = NULL WHERE id = ?').run(holding);
  expect(await buyer()).toMatchObject(known);
});

test('only who may add documents files it', async () => {
  const { bridge, mcId, prepared } = await startWithSale();
  // Done before the first run, so no document has been filed yet that could get into the return.
  sql("UPDATE account_access SET abilities = replace(abilities, 'docs.add', 'docs.read')").run();
  await bridge.invRead(mcId);
  await backgroundIdle();
  expect(await prepared()).toMatchObject({ documents: 0 });
  expect(sql('SELECT 1 FROM parsed_invoices').all()).toEqual([]);
});

test('the money that it brings is a sale, not funding', async () => {
  const { bridge, mcId, clock, prepared, invoice } = await startWithSale();
  await prepared();
  // Money that comes in has a negative amount in this fixture. The 841.2 is the invoice's full
  // total.
  addPayment(mcId, 'receipt', -841.2, { date: '2026-06-15', direction: 'in', reference: `Payment ${invoice.number}` });
  // The category is marked as the model's choice, which the invoice must be able to replace.
  sql("UPDATE bank_transactions SET category = 'Owner funding', category_source = 'ai'").run();
  bookMoneyReceived(mcId);
  // Each new link has the payment's split worked out again.
  await clock.advance(MINUTE_MS);
  expect(sql('SELECT category, category_source FROM bank_transactions').all()).toEqual([
    { category: 'Charter & revenue', category_source: 'invoice' },
  ]);
  expect((await prepared()).transactions.byType).toMatchObject([{ type: 'sale', amount: 841.2 }]);
  // "Match to payments" has the model look for the business that issued an invoice, and this money is its client's. Here it runs as
  // on a colleague's computer, which has the invoice from the log.
  sql("UPDATE parsed_invoices SET source = 'network'").run();
  // Zero means that the strict matching left the link between invoice and payment in place.
  expect(await clock.run(bridge.reconcileStrictRun(mcId))).toMatchObject({ ok: true, unlinked: 0 });
});

test('what a client pays in parts, or by the pay request’s reference, is a sale until it comes to more than is due', async () => {
  const { bridge, mcId, prepared, invoice, sent } = await startWithSale();
  const other = await sent();
  const refOf = async ({ id }: SalesInvoice) => succeeded(await bridge.invShow(mcId, id)).invoice.request?.qz_ref;
  const [ref, otherRef] = [await refOf(invoice), await refOf(other)];
  const toRecord = async () => succeeded(await bridge.invShow(mcId, invoice.id)).to_record_minor;
  await prepared();
  // With no payment linked yet, the whole amount due is offered for recording.
  expect(await toRecord()).toBe(84_120);
  // Only `first` and `second` may be linked: 400 + 441.2 = 841.2. The others name both invoices, a
  // longer number or none, carry the number outside the reference, are own funds, come from the
  // company itself, are in dollars, or exceed what is left.
  const received: Record<string, [number, unknown, Partial<BankTransaction>?]> = {
    first: [400, invoice.number],
    both: [60, `${invoice.number}, ${other.number}`],
    bothRequests: [60, `${ref} ${otherRef}`],
    longerNumber: [60, `${invoice.number}5`],
    elsewhere: [60, 'Deposit', { partnerAccount: invoice.number }],
    ownFunds: [60, invoice.number],
    fromOtherBank: [400, invoice.number, { partnerName: DEMO_COMPANIES.aurelia.name }],
    inDollars: [441.2, invoice.number, { currency: 'USD' }],
    second: [441.2, ref],
    topUp: [9, ''],
    twice: [441.2, invoice.number],
  };
  // The order of the entries matters, as each is booked before the next arrives: `twice` is
  // refused only because `second` has already paid the rest.
  for (const [id, [amount, reference, more]] of Object.entries(received)) {
    addPayment(mcId, id, -amount, { date: '2026-06-15', direction: 'in', reference: String(reference), ...more });
    // Has to precede the booking, which would otherwise see a plain payment with a matching
    // number.
    if (id === 'ownFunds') await bridge.complianceOverride(mcId, id, 'exempt_own_funds');
    // Gives each new payment a category first, so the last check shows which ones the booking
    // changed.
    sql("UPDATE bank_transactions SET category = 'Owner funding' WHERE category IS NULL").run();
    bookMoneyReceived(mcId);
    if (id === 'first') expect(await toRecord()).toBe(40_000);
  }
  // The same figure as at the start, but now it is the sum of the two linked receipts, 40,000 +
  // 44,120.
  expect(await toRecord()).toBe(84_120);
  const links = 'SELECT transfer_id AS id, allocated_amount AS part FROM document_links ORDER BY id';
  expect(sql(links).all()).toEqual([
    { id: 'first', part: 400 },
    { id: 'second', part: 441.2 },
  ]);
  const sales = "SELECT transfer_id FROM bank_transactions WHERE category = 'Charter & revenue' ORDER BY transfer_id";
  expect(sql(sales).pluck().all()).toEqual(['first', 'second']);
});

// 59,120 is what remains of 84,120 after the deposit. The 25,000 equals the deposit and must still
// count as new money.
test.each([59_120, 25_000])(
  'what came for an invoice is to be recorded whole, though its deposit of €250.00 was recorded without the bank: %i',
  async (minor) => {
    const { bridge, mcId, prepared, invoice } = await startWithSale();
    await prepared();
    await bridge.invPayment(mcId, invoice.id, { amount_minor: 25_000, paid_on: '2026-06-01' });
    addPayment(mcId, 'rest', -minor / 100, { date: '2026-06-15', direction: 'in', reference: invoice.number });
    bookMoneyReceived(mcId);
    expect(await bridge.invShow(mcId, invoice.id)).toMatchObject({ to_record_minor: minor });
  },
);

test('two receipts that were recorded in one sum are not to be recorded once more', async () => {
  const { bridge, mcId, prepared, invoice } = await startWithSale();
  await prepared();
  const arrives = (day: string, amount: number) => {
    addPayment(mcId, day, -amount, { date: day, direction: 'in', reference: invoice.number });
    bookMoneyReceived(mcId);
  };
  const toRecord = async () => succeeded(await bridge.invShow(mcId, invoice.id)).to_record_minor;
  arrives('2026-06-15', 100);
  arrives('2026-06-16', 200);
  // Both receipts are linked and neither is recorded: 10,000 + 20,000.
  expect(await toRecord()).toBe(30_000);
  await bridge.invPayment(mcId, invoice.id, { amount_minor: 30_000, paid_on: '2026-06-15' });
  // The single record covers both receipts, so the offer returns to what is still due: 84,120 −
  // 30,000.
  expect(await toRecord()).toBe(54_120);
  arrives('2026-06-17', 241.2);
  // Only the new receipt, without the two that were recorded together.
  expect(await toRecord()).toBe(24_120);
});

test('a client’s money that goes on to another of the company’s banks pays once, however that names the company', async () => {
  const { mcId, prepared, invoice } = await startWithSale();
  await prepared();
  // The same uid makes this a second bank of the same company.
  const other = addBank('Second bank', { tolvik_uid: AURELIA });
  const half = { date: '2026-06-15', reference: invoice.number };
  // The same 400 shows three times: in from the client, out of the first bank, into the second.
  // Only the first of these pays the invoice.
  addPayment(mcId, 'paid', -400, { ...half, direction: 'in' });
  addPayment(mcId, 'moved', 400, { ...half, partnerName: 'Aurelia Yachting' });
  addPayment(other, 'arrived', -400, { ...half, direction: 'in', partnerName: 'AURELIA YACHTING' });
  // What goes to a bank that is not here, just then, is not what the client pays.
  addPayment(mcId, 'put aside', 441.2, { date: '2026-06-15', partnerName: 'Aurelia Yachting' });
  // Equals the sum that was put aside on the same day, yet it is the client's remaining 441.2 and
  // has to be linked.
  addPayment(other, 'rest', -441.2, { ...half, direction: 'in' });
  // Called for the first bank only, yet the link to `rest` shows that the second bank's payments
  // are covered too.
  bookMoneyReceived(mcId);
  expect(sql('SELECT transfer_id FROM document_links ORDER BY 1').pluck().all()).toEqual(['paid', 'rest']);
});

test('a number that may be a date or a count names no invoice, and a client may bear the company’s name', async () => {
  const { bridge, mcId, sandbox, drafted } = await startInvoicing();
  for (const number of ['12', 'AUR-0013']) {
    const { id } = await drafted({ note: number });
    // The number is replaced while the invoice is still a draft, so it is sent and filed under the
    // new one.
    sandbox.network.invoicing.find(AURELIA, id).number = number;
    await bridge.invSend(mcId, id);
  }
  await bridge.invRead(mcId);
  await backgroundIdle();
  // Another legal form after the same name makes this payer a different business, so its money is
  // not taken for the company's own.
  const owner = { partnerName: DEMO_COMPANIES.aurelia.name.replace('Ltd', 'GmbH') };
  // "12" is a count in one reference and a day in the other. "AUR 0013" has a space where the
  // invoice has a hyphen and must match all the same.
  const received = { lunch: ['Lunch for 12', {}], week: ['AUR 0013, 12 June', owner] } as const;
  for (const [id, [reference, payer]] of Object.entries(received))
    addPayment(mcId, id, -60, { date: '2026-06-15', direction: 'in', reference, ...payer });
  bookMoneyReceived(mcId);
  expect(sql('SELECT transfer_id FROM document_links').pluck().all()).toEqual(['week']);
});

test.each([
  { colleague: 'has heard of it', pdfs: 'alike' },
  { colleague: 'has heard of it', pdfs: 'made anew' },
  { colleague: 'files it, too', pdfs: 'made anew' },
  { colleague: 'has added its file', pdfs: 'alike' },
])('it is one document on every device when a colleague $colleague, with PDFs $pdfs', async ({ colleague, pdfs }) => {
  const core = await startInvoicing({ as: 'operator' });
  const { clock, sandbox } = core;
  const { invoicing, log } = sandbox.network;
  await core.sent();
  const paper = await sampleFile();
  let made = 0;
  // "Made anew" adds a counter to the file, so each download has other bytes and the copies cannot
  // be recognised by their content.
  invoicing.pdf = async () => Buffer.concat([readFileSync(paper), Buffer.from(pdfs === 'alike' ? '' : `%${made++}`)]);
  const device = await startDevice(core);
  // The second device has its own id for the company, which is why the helpers below take a bridge
  // and an id together.
  const other = { ...device, mcId: (await signIn(device, sandbox, 'manager')).mcId };
  type Side = Pick<typeof other, 'bridge' | 'mcId'>;
  const read = async ({ bridge, mcId }: Side) => {
    await bridge.invRead(mcId);
    await clock.advance(SECOND_MS);
  };
  const share = async ({ bridge, mcId }: Side) => {
    for (const { id } of await bridge.invoiceList(mcId)) await clock.run(bridge.docPublishNow(id));
    await bridge.syncLogNow(null);
  };
  // Counts the distinct files that the company's log names, so a file that is announced twice
  // counts once.
  const files = () => new Set(log.entries(AURELIA).flatMap(({ type, object }) => (type === 'doc' ? object : []))).size;

  await read(core);
  if (colleague === 'files it, too') await read(other);
  if (colleague === 'has added its file') await clock.run(other.bridge.invoiceParse(other.mcId, paper));
  // The first device shares again at the end, so that it also takes in what the other has just
  // published.
  for (const side of [core, other, core]) await share(side);
  // The count after the first exchange is the baseline. Reading and sharing again on both sides
  // must not add a file to it.
  const shared = files();
  for (const side of [other, core, other]) {
    await read(side);
    await clock.advance(5 * SECOND_MS);
    await share(side);
  }
  for (const { bridge, mcId } of [core, other]) {
    // Both devices end with one document of the same source, even the one whose colleague had
    // added the file by hand.
    expect(await bridge.invoiceList(mcId)).toMatchObject([{ invoiceNumber: 'AUR-0001', source: 'network_invoice' }]);
  }
  expect(files()).toBe(shared);
});

test('an invoice of which a computer first heard from a colleague leaves it, too, when it is cancelled', async () => {
  const core = await startInvoicing();
  const { bridge, mcId, clock, sandbox } = core;
  const { id } = await core.sent({ lines: [HOURS] });
  await bridge.invRead(mcId);
  await clock.advance(SECOND_MS);
  for (const document of await bridge.invoiceList(mcId)) await clock.run(bridge.docPublishNow(document.id));
  await bridge.syncLogNow(null);
  const other = await startDevice(core);
  const { mcId: there } = await signIn(other, sandbox, 'accountant');
  await other.bridge.syncLogNow(null);
  // This device has not read the service's invoices itself, hence `network` and not
  // `network_invoice`.
  expect(await other.bridge.invoiceList(there)).toMatchObject([{ invoiceNumber: 'AUR-0001', source: 'network' }]);

  expect(await bridge.invCancel(mcId, id)).toMatchObject({ ok: true });
  // No log is fetched between the cancellation and this read, so the document goes because of what
  // the service says of the invoice.
  await other.bridge.invRead(there);
  await clock.advance(SECOND_MS);
  expect(await other.bridge.invoiceList(there)).toEqual([]);
});
