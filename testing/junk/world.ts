/** A company with something of everything, and the arguments that name it. */

import { join } from 'node:path';
import { ensureDir } from '#core/base/files';
import { DEMO_COMPANIES, DEMO_PEOPLE } from '#sandbox/demo/people';
import { invoicePdf } from '#sandbox/model/samples';
import { PORTAL_CODE } from '#sandbox/portal/records';
import { type JsonRecord, record } from '#shared/values';
import { setUpPaymentKey } from '../addon';
import { connectBank } from '../fixtures/bank';
import { logPlan } from '../fixtures/budget';
import { addDocument } from '../fixtures/documents';
import { startImport } from '../fixtures/imports';
import { FUEL_PAYMENT } from '../fixtures/payments';
import { CREW_AGENCY, MATE } from '../fixtures/payroll';
import { EUR_ACCOUNT, portalRows } from '../fixtures/portal';
import { addCompanyBusiness, connectRevolut, REVOLUT_IBAN } from '../fixtures/revolut';
import { connectWise, registerScaKey, WISE_IBAN } from '../fixtures/wise';
import { type SignedInCore, startSignedIn } from '../sign-in';
import { MARKUP } from './calls';

/**
 * One world grows from another by `grown`, which makes a new object around the same core. What a
 * step does to the core therefore stays for the steps after it, while the sound arguments of the
 * earlier world remain as they were.
 */
export interface JunkWorld {
  /**
   * Shared by all worlds grown from one start, never copied.
   */
  core: SignedInCore;
  /** A sound argument for each name that a handler gives a parameter. */
  sound: JsonRecord;
  /** The names that this world has and the one that it grew from has not, or has otherwise. */
  added: string[];
}

/**
 * A name in `more` wins over the same name in `sound`. `added` lists the names of this step alone:
 * a world that grew by way of another does not repeat what that other one added.
 */
function grown({ core, sound }: JunkWorld, more: JsonRecord): JunkWorld {
  return { core, sound: { ...sound, ...more }, added: Object.keys(more) };
}

/**
 * Fills a signed-in company with one of each thing that the sound arguments have to name, and then
 * answers the dialogs and the printer in place of a person. The order matters: a thing is made
 * first and then read back, because the handlers want its id.
 */
export async function startJunkWorld(): Promise<JunkWorld> {
  const core = await startSignedIn({ companies: ['aurelia'] });
  const { bridge, clock, host, mcId, sandbox } = core;
  await setUpPaymentKey(core);
  // Outsiders choose these two texts, so the markup goes in here, to be looked for by
  // `printedMarkup` in what is printed later.
  const rows = portalRows(3).map((row) => ({ ...row, partnerName: MARKUP, narrative: MARKUP }));
  const { holder } = await connectBank(core, { rows });
  const { transfers: transactions } = await bridge.bankStoredTransactions(mcId);
  const transferId = String(transactions[0]?.id);
  // The first document gets the link below and also serves as `documentId` and `proformaId`. The
  // second gets no link here and serves as `finalId`, so a handler that takes two documents is
  // given two.
  const [invoiceId, finalId] = [addDocument(mcId), addDocument(mcId)];
  await bridge.docLinksCreate(invoiceId, transferId);
  // Read back from the transfer, since `linkId` needs the id that the link was stored under.
  const [link] = await bridge.docLinksForTransfer(mcId, transferId);
  const note = await bridge.notesAdd(mcId, transferId, 'Berth for June');
  // The request has to be through before the list is read, or there would be no payment to take
  // the id from.
  await clock.run(bridge.paymentAskOwner(mcId, FUEL_PAYMENT));
  const [payment] = await bridge.paymentList(mcId);
  // Used twice: as the file of the bill that comes in, and as the answer to every print job.
  const pdf = await invoicePdf({ number: 'KM-1', total: 100 });
  const bill = sandbox.network.bills.receive(DEMO_COMPANIES.aurelia.uid, 'KM-1.pdf', pdf, { channel: 'upload' });
  await clock.run(bridge.syncLogNow(null));
  // Stops here, as a missing id would turn the calls that are meant to be sound into junk ones.
  if (!link || !payment) throw new Error('The company lacks its link or its payment.');

  // Both dialogs answer at once with a place in this folder, so an operation that asks where to
  // save does not wait for a person. Each save is given the same path, `saved`.
  const chosen = ensureDir(join(host.app.path('downloads'), 'chosen'));
  host.dialogs.chooseFolder = async () => chosen;
  host.dialogs.saveFile = async () => join(chosen, 'saved');
  // Hundreds of pages are made here, and the browser takes a third of a second for each.
  host.printToPdf = async (job) => {
    // The job must still be noted, though nothing is rendered: `printedMarkup` reads its pages
    // from this list.
    host.shown.printed.push(job);
    return pdf;
  };

  // Spread into `sound` as `from` and `to`, and into the statement too, so that both speak of the
  // same month.
  const period = { from: '2026-06-01', to: '2026-06-30' };
  // A handler may take this as `request`, or as `input`, which holds the fields both directly and
  // under `req`.
  const statement = { managedClientId: mcId, format: 'csv', ...period, rangeLabel: 'June', transactions };
  // The keys are the parameter names that the handlers use, so one value can stand under several.
  // A value that is a record is also spoilt field by field: `change` has two fields and three
  // kinds of spoiling, which makes 6 further calls beside the 19 of `junkValues`.
  const sound = {
    ...period,
    id: mcId,
    ids: [mcId],
    transferId,
    transactions,
    invoiceId,
    documentId: invoiceId,
    proformaId: invoiceId,
    finalId,
    linkId: link.id,
    noteId: record(note).id,
    paymentId: payment.id,
    draft: FUEL_PAYMENT,
    bill: bill.id,
    cardId: holder.state.cards[0]?.id,
    accountNumber: EUR_ACCOUNT.number,
    fromAccount: EUR_ACCOUNT.number,
    otp: PORTAL_CODE,
    change: { digest_hour: 9, muted_managed_client_ids: [] },
    request: statement,
    input: { ...statement, req: statement },
  };
  // It grew from no other world, so nothing counts as added.
  return { core, sound, added: [] };
}

/** The printed pages, of which each shows what outsiders wrote. Markup that stands in one was read as such. */
export function printedMarkup({ host }: Pick<SignedInCore, 'host'>) {
  // Header and body come in `html`, and the footer apart from it, so both are searched. The search
  // starts at the opening bracket and ends before the closing one, so it does not matter how a
  // page writes the quote and the bracket that `MARKUP` begins with. Without a printed page both
  // answers are false: `asMarkup` tells something only when `asText` shows that the text got
  // there.
  const pages = host.shown.printed.map(({ html, footerHtml }) => html + footerHtml);
  return {
    asText: pages.some((page) => page.includes('&lt;marquee')),
    asMarkup: pages.some((page) => page.includes('<marquee')),
  };
}

/** The same with a colleague's seat and the person's own account. */
async function withPeople(world: JunkWorld): Promise<JunkWorld> {
  const { core } = world;
  // The account has to be open before the state is read, for its id is found only among the keys
  // of `byMc`.
  await core.bridge.personalCall('open', 'EUR');
  // Keys of an object are strings, and the handlers are given the id as a number.
  const [personalId] = Object.keys((await core.bridge.personalState()).byMc).map(Number);
  if (!personalId) throw new Error('The personal account was not opened.');
  // One seat gives three sound arguments that belong together: the company, the membership and the
  // person.
  const seat = core.sandbox.network.directory.membership(DEMO_PEOPLE.crew, DEMO_COMPANIES.aurelia);
  return grown(world, {
    personalId,
    companyUid: seat.companyUid,
    membershipUid: seat.uid,
    personUid: seat.personUid,
    address: 'nina@example.com',
    invited: { email: 'nina@example.com', role: 'crew', title: 'Deckhand' },
    seat: { role: 'crew', title: 'Deckhand', status: 'active', switches: [] },
  });
}

/** The same with budget v2 on, and a draft of this year. */
async function withBudget(world: JunkWorld): Promise<JunkWorld> {
  // The pilot and the plan are set on the network's side. The core learns of them by the two
  // refreshes, which must therefore come before the question whether the budget is on.
  const { sandbox, bridge, clock, mcId } = world.core;
  sandbox.network.budgetPilot.turnOn(DEMO_COMPANIES.aurelia.uid);
  // The answer is keyed like the plan, and `line` is what stands under `P09`. Its 1,200,000 minor
  // units are 12,000 euros for the year.
  const { P09: line } = logPlan(sandbox, { P09: { annual_minor: 1_200_000 } });
  await clock.run(bridge.companiesRefresh());
  await clock.run(bridge.syncLogNow(null));
  if (!(await bridge.budget2State(mcId)).on) throw new Error('Budget v2 did not come on.');
  const plan = { fiscalYear: 2025, currency: 'EUR', startMonth: 1, lines: [] };
  // From here on `bill` is a record, where the first world has the id of a received bill under
  // that name.
  const bill = { amountMinor: 100, currency: 'EUR', date: '2026-06-01', line };
  const period = { kind: 'charter', starts_on: '2026-06-01', ends_on: '2026-06-08', guests: 8, fee_minor: 100 };
  const newLine = { name: 'Toys', bucket: 'operational', method: 'monthly', annual_minor: 100 };
  const edits = { line, amount: 100, month: 3, target: 2_000_000, newLine, period };
  return grown(world, { ...edits, year: 2026, plan, bill });
}

/** The same with an import that waits for its decisions. */
async function withImport(world: JunkWorld): Promise<JunkWorld> {
  // The first row names the columns, and the two others are the lines of the import.
  const rows = ['Date,Supplier,Number,Total,Currency', '01/06/2026,Chandlery,5,60,EUR', '01/06/2026,Market,8,5,EUR'];
  const { id: sessionId } = await startImport(world.core.mcId, rows);
  // `decision` is a record here and a plain word in the world with a crew.
  return grown(world, { sessionId, lineIndex: 1, decision: { action: 'no-payment' } });
}

/** The same with a cash box, and one expense paid from it. */
async function withCash(world: JunkWorld): Promise<JunkWorld> {
  const { bridge, mcId } = world.core;
  const keeper = DEMO_PEOPLE.captain.uid;
  await bridge.cashBoxCreate(mcId, { name: 'Safe', currency: 'EUR', keeper });
  // The box is read back from the book, because its id is needed for the expense and for `box`.
  const read = await bridge.cashBook(mcId);
  const box = read.ok ? read.book.boxes[0]?.id : null;
  if (!box) throw new Error('The cash box was not made.');
  // The amount is in minor units: 4500 is 45.00 euros.
  await bridge.cashMoveAdd(mcId, box, { kind: 'expense', amountMinor: 4500, category: 'Payroll & crew' });
  const moves = await bridge.cashMoves(mcId, box);
  // If the moves can't be read, `move` is null but still counts as a name with a sound argument.
  return grown(world, { box, keeper, move: moves.ok ? moves.items[0]?.id : null });
}

/** The same with a month's run for one employee of a payroll company and one paid directly. */
async function withPayroll(world: JunkWorld): Promise<JunkWorld> {
  const { bridge, mcId } = world.core;
  // A month as text. The worlds with a budget have a record under `period`, and the one with an
  // invoice has an id.
  const period = '2026-06';
  const provider = await bridge.payrollProviderSave(mcId, { ...CREW_AGENCY, name: MARKUP });
  // Name and role are free text that ends up on payroll papers, so both carry the markup, as the
  // provider's name does.
  const mate = { ...MATE, employeeName: MARKUP, role: MARKUP };
  // This contract names no provider of its own making here, and it is the one that the item and
  // the sound arguments refer to. The next line saves the same terms again with the provider's id.
  const contract = await bridge.payrollContractSave(mcId, mate);
  await bridge.payrollContractSave(mcId, { ...mate, providerId: provider?.id });
  // `as const` keeps `kind` as the word `bonus` and not any string, which the typed bridge could
  // refuse.
  const item = { contractId: contract.id, period, kind: 'bonus', label: 'Tip', amount: 50 } as const;
  const [employee] = await bridge.payrollEmployeesList(mcId);
  // Saving the item answers the whole run, from which the ids of the run, its first settlement and
  // its first payslip are taken.
  const { id: runId, settlements, payslips } = await bridge.payrollItemSave(mcId, item);
  const pack = { packId: 'hr-2026', version: '2026-01', by: 'Anton' };
  const ids = { contractId: contract.id, runId, settlementId: settlements[0]?.id, payslipId: payslips[0]?.id };
  return grown(world, { ...pack, ...ids, period, provider, contract, employee, item });
}

/** The same with provisioning on, an order that has gone out, and a charter that has ended. */
async function withProvisioning(plain: JunkWorld): Promise<JunkWorld> {
  // Grows by way of the budget world, so its names are in `sound` too. In the whole world the
  // budget step has run before and runs again here.
  const world = await withBudget(plain);
  const { sandbox, bridge, clock, mcId } = world.core;
  sandbox.network.provisioning.turnOn(DEMO_COMPANIES.aurelia.uid);
  const captain = sandbox.network.provisioning.of(DEMO_COMPANIES.aurelia.uid, DEMO_PEOPLE.captain.uid);
  const named = { name: 'Flour', email: 'orders@example.com' };
  // The three types stand in the order of the three names on the left. Changing one side alone
  // would give a supplier's id where a place is meant.
  const [place, supplier, item] = (['prov.location', 'prov.supplier', 'prov.item'] as const).map(
    (type) => captain.add(type, named).qzid,
  );
  // The estimate has to agree with the line: 10,000 thousandths are 10 units, and 10 times 200 is
  // 2000.
  const lines = [{ n: 1, item, text: 'Flour', qty_milli: 10_000, price_minor: 200, est_minor: 2000 }];
  const orderDraft = { dept: 'galley', kind: 'provisions', funding: 'owner', currency: 'EUR', supplier, lines };
  // The order is the draft with a state and its total. `orderDraft` itself stays without them, as
  // something that could still be saved.
  const order = captain.add('prov.order', { ...orderDraft, state: 'sent', est_minor: 2000 }).qzid;
  const charter = { kind: 'charter', starts_on: '2026-06-01', ends_on: '2026-06-08' };
  // The id is fixed, so a second run of this step puts the same period again, where `add` is given
  // no id.
  const trip = captain.put('rec.period', 'qz:rec:charter-in-june', charter).qzid;
  // The records were written on the network's side, and the core has to fetch the company and its
  // log before it can know of them.
  await clock.run(bridge.companiesRefresh());
  await clock.run(bridge.syncLogNow(null));
  if (!(await bridge.provState(mcId)).on) throw new Error('Provisioning did not come on.');
  const records = { place, supplier, item, order, trip, suppliers: [supplier], named, orderDraft };
  const steps = {
    stepName: 'supplier-reply',
    closingStep: 'send',
    differences: [{ n: 1, outcome: 'to_follow', received_milli: 1 }],
    picture: { b64: 'eA==', mime: 'image/png' },
    wishes: { guest: 'Ann', diet: ['Vegan'], allergies: [{ allergen: 'milk' }] },
    par: { par_min_milli: 1000, par_max_milli: 2000 },
    mark: { how: 'phone' },
  };
  return grown(world, { ...records, ...steps });
}

/** The same with an invoice that has been sent, in a company that can ask for a charter's top-up. */
async function withInvoice(plain: JunkWorld): Promise<JunkWorld> {
  // The provisioning world comes first because `period` below is its `trip`.
  const world = await withProvisioning(plain);
  const { core, sound } = world;
  const client = core.sandbox.network.invoicing.addClient(DEMO_COMPANIES.aurelia.uid, 'Azure Coast Charters');
  const lines = [{ name: 'Berth', amount_minor: 100, exempt_note: 'Outside the scope' }];
  const terms = { currency: 'EUR', issue_date: '2026-06-15', due: '2026-07-15', client: { id: client.id } };
  const body = { ...terms, source: { type: 'manual' }, lines };
  // The form is `new:1`, and `formKind` below is `new:2`, so the sound call does not come with the
  // form that this invoice was made from.
  const made = await core.bridge.invCreate(core.mcId, 'new:1', body);
  if (!made.ok) throw new Error(`No invoice was made: ${made.error}`);
  await core.bridge.invSend(core.mcId, made.invoice.id);
  // A payment of 1 against a line of 100, far less than the invoice asks for.
  const received = { amount_minor: 1, paid_on: '2026-06-15', method: 'bank', reference: 'AZ 7' };
  const named = { invoice: made.invoice.id, formKind: 'new:2', body, received, period: sound.trip, amount: 100 };
  return grown(world, named);
}

/**
 * The employee is saved first, since the certificate and the crew key are both made from that id:
 * for an id of 7 the key is `emp:7`.
 */
async function withCrew(world: JunkWorld): Promise<JunkWorld> {
  const { bridge, mcId } = world.core;
  const employeeId = (await bridge.payrollEmployeeSave(mcId, { fullName: 'Ana Horvat' }))?.id;
  // The employee's id is set after the spread, so the record names its owner whatever the answer
  // held.
  const certificate = { ...(await bridge.crewCertificateSave(mcId, { employeeId, type: 'visa' })), employeeId };
  const ids = { employeeId, certificateId: certificate.id, crewKey: `emp:${employeeId}` };
  return grown(world, { ...ids, certificate, decision: 'confirmed', email: 'ana@aurelia.example' });
}

/**
 * `startWholeWorld` takes these in the order written, and a later one wins where two add the same
 * name. Each can also grow straight from the first world, for those that need another call it
 * themselves.
 */
export const FURTHER_WORLDS = {
  'a cash box and an expense': withCash,
  'a colleague and a personal account': withPeople,
  'a budget that is on': withBudget,
  'an import under way': withImport,
  'a payroll with a run': withPayroll,
  'provisioning that is on': withProvisioning,
  'an invoice that was sent': withInvoice,
  'a crew with a certificate': withCrew,
};

/** All of them in one. Answers the sound arguments of each, since two can have the same name for different things. */
export async function startWholeWorld(): Promise<{ core: SignedInCore; soundEach: JsonRecord[] }> {
  let world = await startJunkWorld();
  const soundEach = [world.sound];
  // One after the other and not at once, since all of them change the same core. Steps that call
  // others repeat them: the budget is set up three times and provisioning twice, so those two must
  // bear being run again.
  for (const grow of Object.values(FURTHER_WORLDS)) {
    world = await grow(world);
    // Kept after each step, because the last world alone would lose arguments: `bill` is an id in
    // the first set and a record from the budget on. That makes nine sets, and `soundCalls` drops
    // the calls that come out the same.
    soundEach.push(world.sound);
  }
  return { core: world.core, soundEach };
}

/** Each connects a bank with one card payment, and answers its managed client and its account. */
const API_BANKS = {
  // The card comes before the transaction that names it, and the connection comes last:
  // `withApiBank` asks for no further sync before it reads the stored payment.
  async revolut(core: SignedInCore) {
    const { business, euros } = addCompanyBusiness(core);
    const card = business.addCard('Callum', 'Reid', '7730', euros);
    business.addTransaction({
      type: 'card_payment',
      card,
      legs: [{ account_id: euros.id, amount: -9, currency: 'EUR' }],
    });
    return { id: await connectRevolut(core, core.mcId, business), account: REVOLUT_IBAN };
  },
  async wise(core: SignedInCore) {
    const profile = core.sandbox.wise.addProfile(DEMO_COMPANIES.aurelia.name);
    const euros = profile.addBalance({ currency: 'EUR', value: 10_000, iban: WISE_IBAN });
    profile.addCard('Callum Reid', '7730');
    profile.addEntry(euros, { type: 'CARD', amount: -9, partner: 'Bakery' });
    // The token covers this one profile, and the key below is registered for the same token, so
    // the two have to be handed over together.
    const { secret, token } = core.sandbox.wise.addToken([profile]);
    const keys = { apiToken: secret, scaPrivateKeyPem: registerScaKey(token) };
    return { id: await connectWise(core, core.mcId, profile, keys), account: WISE_IBAN };
  },
};

/** The same, but its sound arguments name a further bank of the company. */
export async function withApiBank(world: JunkWorld, kind: keyof typeof API_BANKS): Promise<JunkWorld> {
  const { core } = world;
  const { id, account } = await API_BANKS[kind](core);
  // The first card and the first stored payment will do, as each bank above was given just one of
  // both.
  const [card] = await core.clock.run(core.bridge.bankCards(id));
  const [transfer] = (await core.bridge.bankStoredTransactions(id)).transfers;
  if (!card || !transfer) throw new Error('The bank lacks its card or its payment.');
  // Only these names and `draft` move to the further bank. `ids`, `transactions`, `request` and
  // `input` still speak of the first one.
  const more = { id, cardId: card.id, transferId: String(transfer.id), accountNumber: account, fromAccount: account };
  // The draft is copied with the new account, so that it agrees with `fromAccount` and
  // `FUEL_PAYMENT` itself stays unchanged.
  return grown(world, { ...more, draft: { ...FUEL_PAYMENT, fromAccount: account } });
}
