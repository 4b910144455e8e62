/** The core, not the page, refuses what a role may not do, and withholds what it may not see. */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { READER_VERSION } from '#core/ai/reading/version';
import { contextOf } from '#core/ask/records';
import { runTool } from '#core/ask/tools';
import { savePlan } from '#core/budget/by-category/plans';
import { keepBook } from '#core/cash/book/client/kept';
import { parseBook } from '#core/cash/book/records';
import { recomputeCompliance } from '#core/documents/compliance';
import { linkDocument } from '#core/documents/links';
import { listLinksForInvoice } from '#core/documents/links/lists';
import { attachLocalFile, linkCrmInvoice } from '#core/documents/transaction-links';
import { assignCounterparty } from '#core/ledger/counterparties/store';
import { saveWalletAccounts } from '#core/ledger/wallets';
import { recordIntent } from '#core/payments/intents';
import { saveContract } from '#core/payroll/contracts';
import { computeRun } from '#core/payroll/runs';
import { paymentRecordIdOf } from '#core/sharing/outbox/hooks/payments';
import { saveRecord } from '#core/sharing/records/local';
import { db } from '#core/store/db';
import { addAccount } from '#core/store/site-logins';
import { freezeVatRun } from '#core/vat/frozen-runs';
import { prepareVatRun } from '#core/vat/runs';
import { DEMO_COMPANIES, DEMO_PEOPLE } from '#sandbox/demo/people';
import { invoicePdf } from '#sandbox/model/samples';
import { errorText } from '#shared/errors';
import { toCents } from '#shared/money';
import { record, text } from '#shared/values';
import { walletAccount } from '#testing/fixtures/bank-records';
import { addDocument, addPayment } from '#testing/fixtures/documents';
import { FUEL_PAYMENT } from '#testing/fixtures/payments';
import { MATE } from '#testing/fixtures/payroll';
import { addCompanyBusiness, connectRevolut } from '#testing/fixtures/revolut';
import { statementRequest } from '#testing/fixtures/statements';
import { addLocalBank, insertRow } from '#testing/fixtures/store';
import { temporaryFolder } from '#testing/folder';
import { parameterNames, soundCalls } from '#testing/junk/calls';
import { outcomeOf } from '#testing/junk/faults';
import { signIn, startSignedIn } from '#testing/sign-in';
import { type Operations, operationTables } from './operations';

/**
 * The tests that use `test.for(SEATS)` run once for each of these, and `Seat` keeps the tables
 * below to these names.
 */
const SEATS = ['owner', 'manager', 'operator', 'captain', 'accountant', 'chef', 'deckhand'] as const;
type Seat = (typeof SEATS)[number];

const { uid: COMPANY } = DEMO_COMPANIES.aurelia;
const { uid: ENGINEER } = DEMO_PEOPLE.engineer;
/**
 * Who asked for the payment and when, in the form in which `recordIntent` receives it below.
 */
const ASKED = JSON.stringify({ by_person_uid: DEMO_PEOPLE.supplier.uid, at: '2026-06-14T10:00:00Z' });

/** What the company's data holds, and how it reads in major units, written out or in cents. */
const BALANCE = { amount: 76_543.21, pattern: /76,?543\.?21/ };
/**
 * Comma and point are optional, so the pattern finds 4,321.09 and 4321.09 as well as 432109, the
 * same sum in cents.
 */
const SPENT = { amount: 4321.09, pattern: /4,?321\.?09/ };
const VAT = { amount: 345.67, pattern: /345\.?67/ };
const PAY = { amount: 4567.89, pattern: /4,?567\.?89/ };
/**
 * The last zero is optional because JSON writes 1250.50 as 1250.5. The boundary at the end keeps
 * 1250.51 from matching.
 */
const PAYMENT = { pattern: /1,?250\.?50?\b/ };
/**
 * It finds 4300, 4,300 and 4300.00. The boundary keeps a longer number such as 43001 from
 * matching.
 */
const BILL = { total: 4300, pattern: /4,?300\b/ };
/** Of the company's papers, suppliers and people, and the numbers of the company and its yacht. */
const NAMES = { pattern: /INV-|Harbour Supplies|Riviera Bunkers|Ana Horvat|Helena Voss|C 54321|248111222/ };

/** The person in that seat, on a Mac that holds the company's whole data because colleagues work on it too. */
async function startSeat(as: Seat) {
  // The same company data is laid down whichever seat signs in, so a difference between two seats
  // comes from their rights and not from what the Mac holds.
  const core = await startSignedIn({ as, companies: ['aurelia'] });
  const { bridge, clock, mcId, sandbox } = core;
  sandbox.network.budgetPilot.turnOn(COMPANY);
  const pdf = await invoicePdf({ number: 'KM-1', total: 100 });
  const { id: bill } = sandbox.network.bills.receive(COMPANY, 'KM-1.pdf', pdf, { channel: 'upload' });
  // The book counts in cents, so 76,543.21 is kept as 7654321, which `BALANCE.pattern` finds too.
  const book = parseBook({ boxes: [{ id: 'safe', balance_minor: toCents(BALANCE.amount) }] });
  if (book) keepBook(COMPANY, { book, fetchedAt: '2026-06-15T10:00:00Z' });
  const { id: client } = sandbox.network.invoicing.addClient(COMPANY, 'Azure Coast Charters');
  // The bill and the client were put at the service, so the refresh has to come after them. What
  // follows is written straight into the stores of this Mac, past the bridge and its rights.
  await clock.run(bridge.companiesRefresh());

  // The wallet holds the same sum as the cash box, so one pattern finds the balance from either
  // source.
  saveWalletAccounts(mcId, [walletAccount({ amount: BALANCE.amount })]);
  addPayment(mcId, 't-1', SPENT.amount);
  // A payment in an earlier quarter, on the date that the VAT determination below carries. Its
  // amount of 1 matches none of the patterns.
  addPayment(mcId, 'last quarter', 1, { date: '2026-02-10' });
  const note = { note_id: 'note', body: 'Which trip?', client_created_at: '2026-06-14T10:00:00Z' };
  // The note hangs on `t-1`, which is how the figures below can look for the spending in what is
  // told about a note.
  insertRow('transaction_notes', { ...note, managed_client_id: mcId, transfer_id: 't-1' });
  // The counterparty's row is inserted first, then `t-1` is assigned to it by its uid.
  insertRow('counterparties', { tolvik_uid: 'party', enrichment: '{}' });
  assignCounterparty(mcId, ['t-1'], 'party');
  // The net amount is 1, so that just the recoverable 345.67 is found by `VAT.pattern`.
  const line = { recovery: 'return', recoveryCountry: 'MT', net: 1, selfAssessed: 0, recoverable: VAT.amount };
  insertRow('vat_determinations', {
    managed_client_id: mcId,
    status: 'input',
    inputs_hash: '',
    engine_version: '',
    law_version: '',
    body: JSON.stringify({ direction: 'purchase', currency: 'EUR', date: '2026-02-10', totals: {}, lines: [line] }),
  });
  // The contract comes before the run, which is computed from the contracts of the company for
  // June 2026.
  const { employeeId } = saveContract(mcId, { ...MATE, monthlyAmount: PAY.amount });
  const { id: run, payslips } = computeRun(mcId, '2026-06');
  const payment = recordIntent(mcId, FUEL_PAYMENT, 'sent');
  // The second intent differs from the first in its key and in carrying `ASKED`, which makes it
  // the one that waits for an approval.
  const asked = recordIntent(mcId, FUEL_PAYMENT, 'asked', ASKED);
  // The approval is addressed by a record's identifier, which is derived from the intent's row,
  // its company and the same key, `asked`.
  const askedRecord = text(paymentRecordIdOf({ id: asked.id, managed_client_id: mcId, idempotency_key: 'asked' }));
  // Without a payslip in the run the identifier becomes 0, and the calls that open one would then
  // fail for want of it.
  const ids = { id: mcId, bill, client, run, payslip: payslips[0]?.id ?? 0, payment: payment.id, askedRecord };
  // The calls about people name a membership, not a person, so the crew member's membership of
  // this company is looked up.
  const { uid: colleague } = sandbox.network.directory.membership(DEMO_PEOPLE.crew, DEMO_COMPANIES.aurelia);
  return { core, bridge, clock, crewKey: `emp:${employeeId}`, colleague, ...ids };
}

/**
 * Each call makes a new document, so one entry of the tables can delete or unlink its own without
 * spoiling another's.
 */
function linkedDocument(mcId: number): number {
  const document = addDocument(mcId);
  linkDocument(document, 't-1');
  return document;
}

/**
 * Gives the link's own identifier, not the document's, and 0 if no link is listed.
 */
function linkOf(mcId: number): number {
  return listLinksForInvoice(linkedDocument(mcId))[0]?.id ?? 0;
}

type SeatWorld = Awaited<ReturnType<typeof startSeat>>;
/**
 * The calls are functions of the world, because the tables are written once while each seat gets a
 * world of its own.
 */
type Rule = { seats: readonly Seat[]; calls: Record<string, (world: SeatWorld) => Promise<unknown>> };

/**
 * The seats that may see pay. `ALL_BUT_CREW` adds the captain to them.
 */
const ASHORE = ['owner', 'manager', 'operator', 'accountant'] as const;

/** Who may do what. A call that is let through may still fail for want of a bank. */
const ACTS: readonly Rule[] = [
  {
    seats: ['manager', 'operator'],
    calls: {
      paymentExecute: ({ bridge, id }) => bridge.paymentExecute(id, FUEL_PAYMENT),
      billPay: ({ bridge, id, bill }) => bridge.billPay(id, bill),
      // The account to pay from is that of the fuel payment, since a bill does not name one here.
      toPayPay: ({ bridge, id, bill }) => bridge.toPayPay(id, bill, { fromAccount: FUEL_PAYMENT.fromAccount }),
      bankAddConnection: ({ bridge, id }) => bridge.bankAddConnection(id, 'wise'),
      bankConnectorConfigure: ({ bridge, id }) => bridge.bankConnectorConfigure(id, { apiToken: 'theirs' }),
      bankConnectorForget: ({ bridge, id }) => bridge.bankConnectorForget(id),
      bankLogout: ({ bridge, id }) => bridge.bankLogout(id),
      bankCredentialsClear: ({ bridge, id }) => bridge.bankCredentialsClear(id),
      bankRevolutConnect: ({ bridge, id }) => bridge.bankRevolutConnect(id, 'their-client'),
      bankRevolutClientId: ({ bridge, id }) => bridge.bankRevolutClientId(id, 'their-client'),
      bankRevolutReset: ({ bridge, id }) => bridge.bankRevolutReset(id),
      bankGenerateCertificate: ({ bridge, id }) => bridge.bankGenerateCertificate(id),
      // `startSeat` sets up no card. A listed seat may therefore get an error here, which passes
      // as long as its words are not those of `REFUSAL`.
      bankCardDetails: ({ bridge, id }) => bridge.bankCardDetails(id, 71),
      bankCardBlock: ({ bridge, id }) => bridge.bankCardBlock(id, 71),
      // Nothing with this identifier is queued by `startSeat`. A seat that is not listed must
      // still be told of its role, so the right has to be asked for before the cash call is looked
      // up.
      cashcallSend: ({ bridge, id }) => bridge.cashcallSend(id, 'queued:1', null),
      cashcallCancel: ({ bridge, id }) => bridge.cashcallCancel(id, 'queued:1', 'Not needed'),
      payrollContractSave: ({ bridge, id }) => bridge.payrollContractSave(id, MATE),
      payrollItemRemove: ({ bridge, id }) => bridge.payrollItemRemove(id, 1),
      payrollRunCompute: ({ bridge, id }) => bridge.payrollRunCompute(id, '2026-06'),
      payrollRunApprove: ({ bridge, id, run }) => bridge.payrollRunApprove(id, run),
      // The 0 names no payslip. For the seats that are not listed the words of refusal must come
      // all the same, not a complaint that the payslip is missing.
      payrollPayslipIssue: ({ bridge, id }) => bridge.payrollPayslipIssue(id, 0),
      payrollSettlementIssue: ({ bridge, id }) => bridge.payrollSettlementIssue(id, 0),
    },
  },
  {
    seats: ['manager', 'operator', 'captain'],
    calls: {
      // The keeper is the captain whoever asks, so the outcome turns on who creates the box and
      // not on who will hold it.
      cashBoxCreate: ({ bridge, id }) =>
        bridge.cashBoxCreate(id, { name: 'Galley', currency: 'EUR', keeper: DEMO_PEOPLE.captain.uid }),
    },
  },
  {
    seats: ['manager', 'operator', 'accountant'],
    calls: {
      // The client is the one that `startSeat` added at the service before the refresh.
      invCreate: ({ bridge, id, client }) =>
        bridge.invCreate(id, 'new:1', { currency: 'EUR', client: { id: client }, source: { type: 'manual' } }),
      invSend: ({ bridge, id }) => bridge.invSend(id, 1),
    },
  },
  {
    seats: ['manager', 'operator', 'captain', 'accountant'],
    calls: {
      paymentAskOwner: ({ bridge, id }) => bridge.paymentAskOwner(id, FUEL_PAYMENT),
      // Cancels the intent with the key `sent`. The asked one is left for `approvalDecide`.
      paymentCancel: ({ bridge, id, payment }) => bridge.paymentCancel(id, payment),
      beneficiariesAdd: ({ bridge, id }) =>
        bridge.beneficiariesAdd(id, { name: 'Riviera Bunkers', iban: text(FUEL_PAYMENT.beneficiaryIban) }),
      paymentRecordApproval: ({ bridge, payment }) => bridge.paymentRecordApproval(payment, ''),
      payreqCreate: ({ bridge, id }) => bridge.payreqCreate(id, { amount: '100', currency: 'EUR' }),
    },
  },
  {
    seats: ['owner', 'manager'],
    calls: {
      // Takes the record's identifier, where `paymentCancel` above takes the number of the
      // intent's row.
      approvalDecide: ({ bridge, id, askedRecord }) => bridge.approvalDecide(id, askedRecord, 'approved'),
      toPayDecide: ({ bridge, id, bill }) => bridge.toPayDecide(id, bill, 'approve', null, null, null),
      billAct: ({ bridge, id, bill }) => bridge.billAct(id, bill, 'decide', { decision: 'approve' }),
      invPayment: ({ bridge, id }) => bridge.invPayment(id, 1, { amount_minor: 1 }),
      payreqSetLimit: ({ bridge, id }) => bridge.payreqSetLimit(id, '100', 'EUR'),
      // One operation with several verbs. Each verb has an entry under a name of its own, which
      // serves just to report it when it goes wrong.
      inviteOfPeople: ({ bridge }) => bridge.peopleCall('invite', COMPANY, { email: 'nina@example.com', role: 'crew' }),
      updateOfPeople: ({ bridge, colleague }) => bridge.peopleCall('update', colleague, { role: 'captain' }),
      // The calls run in the order of the table, so the colleague's role is changed above before
      // the membership is ended here.
      endOfPeople: ({ bridge, colleague }) => bridge.peopleCall('end', colleague),
      department: ({ bridge, id }) => bridge.department(id, ENGINEER, 'deck', false),
      accountProfileSet: ({ bridge, id }) => bridge.accountProfileSet(id, { entityType: 'vessel' }),
      cashRules: ({ bridge, id }) => bridge.cashRules(id, { floor_minor: 100 }),
      reserve: ({ bridge, id }) => bridge.reserve(id, { target_annual_minor: 100 }),
    },
  },
  {
    seats: [...ASHORE, 'captain'],
    calls: {
      bankSetCategory: ({ bridge, id }) => bridge.bankSetCategory(id, 't-1', 'Insurance'),
      // The document is added straight to the store, so it exists also for a seat that may not add
      // one, and the call tests the linking alone.
      docLinksCreate: ({ bridge, id }) => bridge.docLinksCreate(addDocument(id), 't-1'),
      linksLinkInvoice: ({ bridge, id }) => bridge.linksLinkInvoice(id, 't-1', { id: 7, invoice_number: 'KM-7' }),
      // The link is made past the bridge for the same purpose: a seat that may not remove links
      // still has a real one to try on.
      linksRemove: ({ bridge, id }) => bridge.linksRemove(linkCrmInvoice(id, 't-1', { id: 8, invoice_number: '' }).id),
      invoiceUnlink: ({ bridge, id }) => bridge.invoiceUnlink(addDocument(id)),
      // The document has a payment linked to it, so this asks for more than the removal of a loose
      // paper.
      invoiceDelete: ({ bridge, id }) => bridge.invoiceDelete(linkedDocument(id)),
      reconcileStrictRun: ({ bridge, id }) => bridge.reconcileStrictRun(id),
      // The link belongs to a new document, so `linksRemove` and `invoiceDelete` above cannot have
      // taken it away.
      chainResolve: ({ bridge, id }) => bridge.chainResolve(linkOf(id), 'remove'),
      ownFundsAdd: ({ bridge, id }) => bridge.ownFundsAdd(id, { namePattern: 'Harbour Supplies' }),
      vatProfileSave: ({ bridge, id }) => bridge.vatProfileSave(id, { taxable: true }),
      vatRecompute: ({ bridge, id }) => bridge.vatRecompute(id),
      vatRunFreeze: ({ bridge, id }) => bridge.vatRunFreeze(id, 'shown'),
      taxesAccountantSet: ({ bridge, id }) => bridge.taxesAccountantSet(id, { firm: 'Theirs' }),
      taxesSetHomeCountry: ({ bridge, id }) => bridge.taxesSetHomeCountry(id, 'MT'),
      rereadRun: ({ bridge, id }) => bridge.rereadRun(id),
      rereadAll: ({ bridge, id }) => bridge.rereadAll(id, 1),
      readerCompanySet: ({ bridge, id }) => bridge.readerCompanySet(id, false),
      // The operation is `exportHistory`; the entry is named after the kind of paper that it
      // requests.
      certificate: ({ bridge, id }) =>
        bridge.exportHistory(statementRequest({ managedClientId: id, docType: 'account_certificate' })),
    },
  },
  { seats: ['owner'], calls: { budget2Approve: ({ bridge, id }) => bridge.budget2Approve(id, 2026, 1, '') } },
  {
    seats: ASHORE,
    calls: {
      // This payslip is a real one from the computed run, unlike the settlements below, whose 0
      // names none.
      payrollPayslipOpen: ({ bridge, id, payslip }) => bridge.payrollPayslipOpen(id, payslip),
      payrollPayslipPayDraft: ({ bridge, id, payslip }) => bridge.payrollPayslipPayDraft(id, payslip),
      payrollSettlementOpen: ({ bridge, id }) => bridge.payrollSettlementOpen(id, 0),
      payrollSettlementPayDraft: ({ bridge, id }) => bridge.payrollSettlementPayDraft(id, 0),
    },
  },
];

/** How the core, or the service that it asks, says that the person may not. The crew are told of no bill at all. */
const REFUSAL =
  /[Yy]our role|ask a manager|does not approve|person who manages people|Owners and Managers|yacht’s manager|Only the keeper|A manager or an owner|No such bill/;

/**
 * An operation may refuse in two ways, by an answer with an `error` or by a rejected promise. Both
 * are turned into words here and compared with `REFUSAL`.
 */
async function isRefused({ clock }: SeatWorld, answering: Promise<unknown>): Promise<boolean> {
  // An answer without an `error` gives no words to match, so it counts as let through. So does a
  // failure for any other cause, such as a missing bank.
  const words = await clock.run(answering.then((answer) => text(record(answer).error), errorText));
  return REFUSAL.test(words);
}

// Each seat has one world for all its calls, so what one entry changes is there for the next.
test.for(SEATS)('the core lets the %s do what the role may, and nothing else', async (seat) => {
  const world = await startSeat(seat);
  const wrong: string[] = [];
  for (const { seats, calls } of ACTS) {
    for (const [name, call] of Object.entries(calls)) {
      // Equal values are the mistake: refused although listed (true and true), or let through
      // although not listed (false and false). A captain who is refused a new cash box is the
      // first case.
      if ((await isRefused(world, call(world))) === seats.includes(seat)) wrong.push(name);
    }
  }
  expect(wrong).toEqual([]);
});

const DASHBOARDS: Rule['calls'] = {
  dashboardSummary: ({ bridge, id }) => bridge.dashboardSummary(id),
  // The sums are asked for June 2026, the month in which the demo data of `startSeat` has its pay
  // run.
  ownerHome: ({ bridge }) =>
    bridge.roleHomeFacts('owner', { mcIds: [], ranges: [{ from: '2026-06-01', to: '2026-06-30' }] }),
};
/**
 * The overviews are a superset of the dashboards, because the balance and the spending are looked
 * for in more places than the VAT is.
 */
const OVERVIEWS: Rule['calls'] = {
  ...DASHBOARDS,
  fleetHome: ({ bridge }) => bridge.roleHomeFacts('fleet'),
  todayHome: ({ bridge }) => bridge.roleHomeFacts('today'),
  overviewSummary: ({ bridge }) => bridge.overviewSummary(),
};
/**
 * The two crew seats, chef and deckhand, are the ones left out.
 */
const ALL_BUT_CREW = [...ASHORE, 'captain'] as const;

/** Who is shown which figure. */
const FIGURES: readonly (Rule & { what: string; pattern: RegExp })[] = [
  { what: 'the balance', pattern: BALANCE.pattern, seats: ALL_BUT_CREW, calls: OVERVIEWS },
  { what: 'the spending', pattern: SPENT.pattern, seats: ALL_BUT_CREW, calls: OVERVIEWS },
  {
    what: 'the spending',
    pattern: SPENT.pattern,
    seats: ALL_BUT_CREW,
    calls: { vesselDay: ({ bridge, id }) => bridge.vesselDay(id, '2026-06-10') },
  },
  {
    what: 'how many payments lack their papers',
    pattern: /"undocumented":[1-9]/,
    seats: ALL_BUT_CREW,
    calls: {
      // The count comes from stored results, so they are recomputed first. That goes straight to
      // the core, so it happens for each seat alike.
      overviewSummary: ({ bridge, id }) => {
        recomputeCompliance(id);
        return bridge.overviewSummary();
      },
    },
  },
  {
    what: 'the documents answered for VAT',
    pattern: /"typed":[1-9]/,
    seats: ALL_BUT_CREW,
    calls: { dashboardSummary: ({ bridge, id }) => bridge.dashboardSummary(id) },
  },
  {
    what: 'the payment of a note',
    pattern: SPENT.pattern,
    seats: ALL_BUT_CREW,
    calls: { closeHome: ({ bridge }) => bridge.roleHomeFacts('close') },
  },
  {
    what: 'the payment that waits for the owner',
    pattern: PAYMENT.pattern,
    seats: ALL_BUT_CREW,
    calls: { fleetHome: ({ bridge }) => bridge.roleHomeFacts('fleet') },
  },
  { what: 'the VAT', pattern: VAT.pattern, seats: ALL_BUT_CREW, calls: DASHBOARDS },
  {
    what: 'whether the pay is late',
    pattern: /"payroll":\{/,
    seats: ASHORE,
    calls: {
      // The pattern needs an opening brace, so `"payroll":null` counts as not shown.
      fleetHome: ({ bridge }) => bridge.roleHomeFacts('fleet'),
      todayHome: ({ bridge }) => bridge.roleHomeFacts('today'),
    },
  },
  {
    what: 'the VAT run to prepare',
    pattern: /VAT run — prepare/,
    seats: ALL_BUT_CREW,
    calls: { dashboardSummary: ({ bridge, id }) => bridge.dashboardSummary(id) },
  },
  {
    what: 'the pay',
    pattern: PAY.pattern,
    seats: ASHORE,
    calls: {
      dashboardSummary: ({ bridge, id }) => bridge.dashboardSummary(id),
      payrollContractsList: ({ bridge, id }) => bridge.payrollContractsList(id),
      payrollRunsList: ({ bridge, id }) => bridge.payrollRunsList(id),
      // The key is built from the employee that the contract in `startSeat` created.
      crewProfile: ({ bridge, id, crewKey }) => bridge.crewProfile(id, crewKey),
      // The assistant's tool is run directly, without the bridge, so the rule about pay has to
      // hold in the tool or in its context as well.
      askPayroll: async ({ id }) => runTool(await contextOf(id), 'payroll_summary', {}),
    },
  },
];

// It works both ways: a figure that leaks to a seat is reported, and so is one that is missing for
// a seat that may see it.
test.for(SEATS)('the core shows the %s the money and the pay that the role may see, and no other', async (seat) => {
  const world = await startSeat(seat);
  const wrong: string[] = [];
  for (const { what, pattern, seats, calls } of FIGURES) {
    for (const [name, call] of Object.entries(calls)) {
      // The whole answer is searched as text, so a figure is found at any depth. A call that
      // rejects ends the test, so these operations have to answer each seat, if need be without
      // the figure.
      const shown = JSON.stringify(await world.clock.run(call(world)));
      // A mismatch in either direction is reported: a captain who sees the pay (true and false),
      // or an owner who does not (false and true).
      if (pattern.test(shown) !== seats.includes(seat)) wrong.push(`${what} in ${name}`);
    }
  }
  expect(wrong).toEqual([]);
});

/** The crew share the Mac with those who may see it. */
test.for(['deckhand', 'supplier', 'person who has signed out'] as const)(
  'no operation shows a %s what it knows of the company’s accounts and payments',
  async (as) => {
    // The world starts with the deckhand in all three cases. The supplier signs in afterwards on
    // the same Mac, and the third person signs out once the data is in place.
    const { core, bridge, clock, id, crewKey } = await startSeat('deckhand');
    // Who has no part in the company at all, on a Mac where others do.
    if (as === 'supplier') await signIn(core, core.sandbox, as);
    // Just the deckhand belongs to the company. What is hidden below, and what may still be
    // opened, depends on this.
    const isMember = as === 'deckhand';
    // The frozen run covers the whole year, so it takes in the determination of 2026-02-10 and
    // keeps its VAT in one more place.
    await freezeVatRun(id, await prepareVatRun(id, '2026-01-01', '2026-12-31'), 'Ana');
    // The columns that the rows below have in common. Each row spreads them and adds its own.
    const written = { managed_client_id: id, client_created_at: '2026-06-14T10:00:00Z' };
    // The sum stands in free text, so hiding the fields that hold amounts is not enough to pass.
    insertRow('transaction_notes', { ...written, note_id: 'sum', transfer_id: 't-1', body: `Paid ${SPENT.amount}` });
    // The news repeats the total of a payslip, so the pay could also be told through an event and
    // not just through payroll.
    const told = { kind: 'quendrill.document', document_type: 'payslip', total: PAY.amount };
    insertRow('network_events', { ...written, seq: 1, kind: 'document.added', payload: JSON.stringify(told) });
    // This event carries the spending and the name of a supplier, which the people outside the
    // company may not see either.
    const receipt = { kind: 'varnholt.receipt', supplier_name: 'Riviera Bunkers', total: SPENT.amount };
    insertRow('network_events', { ...written, seq: 2, kind: 'document.added', payload: JSON.stringify(receipt) });
    // Its likely payment is 't-1'.
    const bill = addDocument(id, {
      bytes: await invoicePdf({ number: 'KM-2', total: BILL.total }),
      parsed_json: JSON.stringify({ total: BILL.total, currency: 'EUR' }),
    });
    // A colleague's payslip, filed with its payment.
    const invoiceId = addDocument(id, {
      source: 'payslip',
      document_type: 'payslip',
      reader_version: READER_VERSION,
      parsed_json: JSON.stringify({ total: PAY.amount, currency: 'EUR' }),
    });
    // The payment is 10, which matches no pattern. If this operation's answer is reported, it is
    // for the payslip's own total.
    linkDocument(invoiceId, addPayment(id, 't-2', 10));
    // Ties `t-1` to a category inside a JSON column, a further place from which the company's
    // payments could be read.
    const categories = JSON.stringify([{ mc: id, t: 't-1', category: 'Crew' }]);
    insertRow('reread_baseline', { invoice_id: invoiceId, managed_client_id: id, categories });
    const body = { status: 'claimable', currency: 'EUR', review: [], totals: { deductibleInReturn: VAT.amount } };
    // The company's number here and the yacht's number below are both part of `NAMES`, which is
    // hidden from those outside the company.
    insertRow('company_profile', { managed_client_id: id, registration_number: 'C 54321' });
    const yacht = { record_id: 'yacht', kind: 'vessel_particulars', body: JSON.stringify({ mmsi: '248111222' }) };
    insertRow('records', { ...written, ...yacht });
    // A share in the company with its holder's name. The last check of this test counts this
    // relation.
    const share = JSON.stringify({ kind: 'owns', toLabel: 'Helena Voss', shareBp: 6000 });
    insertRow('records', { ...written, record_id: 'share', kind: 'relation', body: share });
    const versions = { inputs_hash: '', engine_version: '', law_version: '' };
    insertRow('vat_determinations', {
      ...versions,
      invoice_id: invoiceId,
      managed_client_id: id,
      status: 'claimable',
      body: JSON.stringify(body),
    });
    // The values are keyed by the names that handlers give their parameters. The identifiers are
    // real ones, so an operation finds something to show if it does not withhold it.
    const sound = {
      id,
      invoiceId,
      documentId: invoiceId,
      ids: [id],
      crewKey,
      draft: FUEL_PAYMENT,
      transferId: 't-1',
      from: '2026-01-01',
      to: '2026-12-31',
      year: 2026,
      period: '2026-06',
    };
    // Taken from the tables themselves, so an operation that is added later is tried here without
    // a further entry.
    const operations = operationTables().flatMap((table: Operations) => Object.entries(table));
    // The crew find their receipts among the documents.
    const hidden = [BALANCE, SPENT, VAT, PAY, PAYMENT, ...(isMember ? [] : [BILL, NAMES])];
    // Last of the preparation, so that the data of the company is on the Mac when nobody is signed
    // in.
    if (as === 'person who has signed out') await clock.run(bridge.sessionSignOut());
    const wrong: string[] = [];
    // Signing out, deleting or removing would take away the person or the rows that later calls
    // look for. The pattern ignores case and, except for `session`, matches anywhere in the name.
    for (const [name, handler] of operations.filter(
      ([operation]) => !/^session|SignOut|delete|remove/i.test(operation),
    )) {
      // Goes through the bridge as a page does. The handler is used just for its parameter names.
      const ask = (_sender: unknown, ...args: unknown[]) => Reflect.apply(Reflect.get(bridge, name), bridge, args);
      // One call for each operation, the first that can be built from `sound`. If there is none,
      // it is called without arguments.
      const [args = []] = soundCalls(parameterNames(handler), [sound]);
      // A rejection becomes an outcome too, so one operation that refuses does not end the loop.
      const shown = JSON.stringify(await outcomeOf(core, ask, args));
      if (hidden.some(({ pattern }) => pattern.test(shown))) wrong.push(name);
    }
    expect(wrong).toEqual([]);
    // The payslip stays closed to all three, the deckhand included.
    expect(await bridge.docPreview(invoiceId)).toMatchObject({ ok: false });
    // The bill opens for the deckhand and is null for the other two.
    expect((await bridge.invoiceGet(bill)) === null).toBe(!isMember);
    const relations = [await bridge.recordsList(id, 'relation'), await bridge.recordsListAll('relation')];
    // The one relation is listed for the deckhand, both by company and across companies. The
    // others get empty lists and not an error.
    expect(relations.map(({ length }) => length)).toEqual(isMember ? [1, 1] : [0, 0]);
  },
);

test('whoever pays sees the accounts to pay from and what was paid, also where the rest is switched off', async () => {
  const { bridge, clock, id, payment } = await startSeat('operator');
  // Replaces the operator's abilities with a single one, in which reading transactions is not
  // included.
  db().exec(`UPDATE account_access SET abilities = '["payments.execute"]'`);
  expect(JSON.stringify(await clock.run(bridge.paymentSources(id)))).toMatch(BALANCE.pattern);
  expect((await bridge.paymentList(id)).map((listed) => listed.id)).toContain(payment);
  // `startSeat` stored payments for this company, so a total of 0 means that they are withheld and
  // not that there are none.
  expect(await bridge.bankStoredTransactions(id)).toMatchObject({ total: 0 });
});

test('whoever sees a wage payment but no documents is given nothing that opens its payslip', async () => {
  const { bridge, id } = await startSeat('captain');
  // Two payslips with different sums: 3000 is linked below to the payment of 3000, while 3100
  // stays without a link.
  const [filed, waiting] = [3000, 3100].map((total) => {
    const reading = { parsed_json: JSON.stringify({ total, currency: 'EUR' }), total };
    return addDocument(id, { source: 'payslip', document_type: 'payslip', ...reading });
  });
  linkDocument(filed ?? 0, addPayment(id, 'wage', 3000));
  // A payment of the same sum as the waiting payslip, so that the two are a likely match and the
  // payslip gets into the queue.
  addPayment(id, 'next', 3100);
  // A function, because the same five ways to a payslip are tried before and after the abilities
  // are cut.
  const shown = async () => ({
    code: (await bridge.docQrSvg(filed ?? 0)) !== '',
    state: (await bridge.docHostStateOf(filed ?? 0)).url !== null,
    chain: (await bridge.complianceGet(id, 'wage')).links.map(({ doc }) => doc.capabilityUrl !== null),
    links: (await bridge.docLinksForTransfer(id, 'wage')).map(({ doc }) => doc.capabilityUrl !== null),
    queued: (await bridge.reconcileQueue(id)).some(({ invoice }) => invoice.id === waiting),
  });
  // All five must show the payslip first. Without this the refusals below could pass merely
  // because there was nothing to show.
  expect(await shown()).toEqual({ code: true, state: true, chain: [true], links: [true], queued: true });
  db().exec(`UPDATE account_access SET abilities = '["txn.read"]'`);
  // The lists still have one entry each: the link to the payment is told, and just the address of
  // its document is withheld.
  expect(await shown()).toEqual({ code: false, state: false, chain: [false], links: [false], queued: false });
});

test('a captain is shown none of the papers that payroll issues, and exports no address of one', async () => {
  const { core, bridge, id } = await startSeat('captain');
  // The document counts as uploaded and has an address, so there is something that a list or an
  // export could give away.
  const hosted = { host_status: 'uploaded', capability_url: 'https://files.example/payslip' } as const;
  // Of what is set here, the number is the one thing that marks the paper as issued by payroll.
  // Neither its type nor its source is given.
  const invoiceId = addDocument(id, { invoice_number: 'QZY-1-202606-1', ...hosted });
  linkDocument(invoiceId, addPayment(id, 'wage', 3000));
  const savedTo = join(temporaryFolder(), 'june.csv');
  // The captain may read the payments. They are handed back in the export request below, as a page
  // would do.
  const { transfers: transactions } = await bridge.bankStoredTransactions(id);
  const shown = async () => {
    const request = statementRequest({ managedClientId: id, format: 'csv', transactions });
    // Each export takes one answer from this queue as the place to save, so a path is pushed for
    // each run of `shown`. The second run writes to the same path, and the file is read directly
    // after.
    core.host.answers.saveFile.push(savedTo);
    expect(await core.clock.run(bridge.exportHistory(request))).toMatchObject({ ok: true });
    const links = (await bridge.docLinksForTransfer(id, 'wage')).map(({ doc }) => doc);
    return {
      listed: (await bridge.invoiceBriefs(id)).some((listed) => listed.id === invoiceId),
      opened: (await bridge.invoiceGet(invoiceId)) !== null,
      linked: links.map(({ capabilityUrl }) => capabilityUrl !== null),
      // The page offers no "Unlink" that is refused.
      closed: links.map(({ isClosed = false }) => isClosed),
      exported: readFileSync(savedTo, 'utf8').includes(hosted.capability_url),
    };
  };
  // The link itself stays listed, without its address and marked as closed.
  expect(await shown()).toEqual({ listed: false, opened: false, linked: [false], closed: [true], exported: false });
  const error = expect.stringContaining('your role');
  // This operation refuses by its answer and does not reject.
  expect(await bridge.invoiceOpenInQuickLook(invoiceId)).toEqual({ ok: false, error });
  expect((await core.clock.run(bridge.payreqAttachables(id))).documents).toEqual([]);
  // The page was not offered this document, but a request can still name its identifier. The core
  // has to refuse that too, and does so as if the document belonged elsewhere.
  const request = { amount: '100', currency: 'EUR', files: [{ invoiceId }] };
  expect(await core.clock.run(bridge.payreqCreate(id, request))).toMatchObject({
    error: 'That document is not this company’s',
  });
  // The same captain with `payroll.read`: each of the five results turns round, which shows that
  // this ability decides and not the role's name.
  db().exec(`UPDATE account_access SET abilities = '["txn.read", "docs.read", "payroll.read"]'`);
  expect(await shown()).toEqual({ listed: true, opened: true, linked: [true], closed: [false], exported: true });
});

test('a captain opens no payslip by the copy that hangs on its payment, nor by the news of it', async () => {
  const { core, bridge, id } = await startSeat('captain');
  // The filed payslip and the file on disk get these same bytes, since the copy carries no other
  // sign of what it is.
  const bytes = '%PDF-1.4 payslip';
  const [payslip, receipt] = [join(temporaryFolder(), 'payslip.pdf'), join(temporaryFolder(), 'receipt.pdf')];
  addDocument(id, { bytes, invoice_number: 'QZY-1-202606-1', document_type: 'payslip', source: 'payslip' });
  writeFileSync(payslip, bytes);
  // Other bytes, which match no filed document. This file has to open in both rounds.
  writeFileSync(receipt, '%PDF-1.4 receipt');
  const file = { managed_client_id: id, transfer_id: 'wage', link_type: 'bank_attachment', bank_attachment_id: '7' };
  // The copy is put in as a bank's attachment with the path of the payslip, so it names no
  // document of the company.
  insertRow('transaction_links', { ...file, file_path: payslip });
  const opened = async () => {
    const links = [payslip, receipt].map((path) => bridge.linksOpen(attachLocalFile(id, 'wage', path).id));
    // The results keep this order: the bank's attachment, the payslip attached by hand, the
    // receipt.
    const answers = await core.clock.run(Promise.all([bridge.linksOpenBankAttachment(id, 'wage', '7'), ...links]));
    return answers.map(({ ok }) => ok);
  };
  const told = { document_type: 'payslip', doc_number: 'QZY-1-202606-1', capability_url: 'https://files.example/p' };
  const news = { seq: 9001, kind: 'document.added', entity_id: 'doc:p', payload: JSON.stringify(told) };
  insertRow('network_events', { managed_client_id: id, ...news });
  // Null means either that the event is not listed or that it comes without its payload. Both keep
  // the address from the captain.
  const heard = async () => (await bridge.networkEvents(id)).find(({ seq }) => seq === news.seq)?.payload ?? null;
  // The two copies of the payslip stay closed and the receipt opens, so it is the content that
  // decides and not the way in which a file was attached.
  expect([await opened(), await heard()]).toEqual([[false, false, true], null]);
  db().exec(`UPDATE account_access SET abilities = '["txn.read", "docs.read", "payroll.read"]'`);
  // The payload went in as JSON text and comes back as an object, so it is compared with `told`
  // itself.
  expect([await opened(), await heard()]).toEqual([[true, true, true], told]);
});

test('whoever files papers but sees no pay cannot say that a salary was paid', async () => {
  const { bridge, id } = await startSeat('manager');
  const payslip = addDocument(id, { document_type: 'payslip', invoice_number: 'QZY-1-202606-1' });
  // Enough to file and link papers, but without `payroll.read`.
  db().exec(`UPDATE account_access SET abilities = '["docs.add", "docs.read", "txn.read"]'`);
  await expect(bridge.invoiceLink(payslip, 't-1')).rejects.toThrow('Only people who see payroll');
  // An ordinary document is linked to the same payment with the same abilities, so the refusal
  // above is due to the payslip.
  await bridge.invoiceLink(addDocument(id), 't-1');
});

test('a holding does not tell how much of a company’s budget is used to those who may not see that budget', async () => {
  const { bridge, clock, id } = await startSeat('manager');
  // The plan is 40_000 cents, or 400.00 for the year, so there is a budget of which a used part
  // can be told.
  savePlan(id, { fiscalYear: 2026, currency: 'EUR', lines: [{ category: 'Other', annualCents: 40_000 }] });
  const holding = addLocalBank('Halcyon Holdings');
  // The relation makes the company a child of the holding. Without it `children` would have no
  // entry to look at.
  saveRecord(holding, 'relation', { body: { kind: 'owns', toUid: COMPANY } });
  const budgetUsed = async () => (await clock.run(bridge.dashboardSummary(holding))).children[0]?.budgetUsed;
  expect(await budgetUsed()).toBeTypeOf('number');
  db().exec(`UPDATE account_access SET abilities = '["txn.read"]'`);
  // Null and not undefined: the company is still listed under the holding, just without its
  // figure.
  expect(await budgetUsed()).toBeNull();
});

test('the read-only copy that a manager keeps of a company still shows its money, but no pay', async () => {
  const { bridge, clock, id } = await startSeat('manager');
  // Changes the state and leaves the abilities as they are, so what is refused below is refused
  // for the frozen copy alone.
  db().exec("UPDATE account_access SET state = 'frozen'");
  const shown = JSON.stringify(await clock.run(bridge.dashboardSummary(id)));
  // In the order of the list: balance, spending and VAT are shown, the pay is not, although a
  // manager sees it in a live company.
  expect([BALANCE, SPENT, VAT, PAY].map(({ pattern }) => pattern.test(shown))).toEqual([true, true, true, false]);
  // The document is added straight to the store, so it is the deletion that is refused and not the
  // adding.
  await expect(bridge.invoiceDelete(addDocument(id))).rejects.toThrow('read-only copy');
  await expect(bridge.complianceOverride(id, 't-1', 'complete')).rejects.toThrow('read-only copy');
});

test('what a colleague may not see of the ledger is not read from the bank for him either', async () => {
  const core = await startSignedIn({ as: 'manager', companies: ['aurelia'] });
  const { business, euros } = addCompanyBusiness(core);
  // The transaction is placed at the bank. The test puts no copy of it into the store of this Mac.
  business.addTransaction({ type: 'topup', legs: [{ account_id: euros.id, amount: SPENT.amount, currency: 'EUR' }] });
  const id = await connectRevolut(core, core.mcId, business);
  // An answer and a rejection both become text, so a refusal and an answer without the transaction
  // are equally acceptable below.
  const read = () => core.clock.run(core.bridge.bankAllTransactions(id).then(JSON.stringify, errorText));
  // Shows first that the sum does arrive from the bank while the manager may read transactions.
  expect(await read()).toMatch(SPENT.pattern);
  db().exec(`UPDATE account_access SET abilities = '["docs.add"]'`);
  expect(await read()).not.toMatch(SPENT.pattern);
});

test('on a Mac that colleagues share, a company’s saved logins are for those who may hold its banks', async () => {
  const { bridge, mcId } = await startSignedIn({ as: 'deckhand', companies: ['aurelia'] });
  const login = { label: 'Port', username: 'anna', url: 'https://port.example' };
  // One login belongs to the company and the next, with null in place of a company, to whoever
  // uses the Mac.
  const ours = await addAccount({ ...login, managed_client_id: mcId, password: 'hunter2' });
  const everyones = await addAccount({ ...login, managed_client_id: null });
  // The company's login is left out of the list without an error, while the calls that name it
  // below are refused aloud.
  expect((await bridge.listAccounts(null)).map(({ id }) => id)).toEqual([everyones.id]);
  await expect(bridge.copyPassword(ours.id)).rejects.toThrow('hold this company’s bank connection');
  await expect(bridge.deleteAccount(ours.id)).rejects.toThrow('hold this company’s bank connection');
});

test('who only sends receipts sees and takes back their own, also on a Mac that holds everybody’s', async () => {
  const { bridge, mcId } = await startSignedIn({ as: 'deckhand', companies: ['aurelia'] });
  // Who added a document is told by the sync log and not by the document, so each one gets a log
  // entry with that person as its actor.
  const addedBy = (who: 'captain' | 'deckhand', seq: number) => {
    const id = addDocument(mcId);
    // The log names a document by its `qzid`, not by the row number that the bridge uses. `pluck`
    // gives the bare value instead of a row.
    const object = db().prepare('SELECT qzid FROM parsed_invoices WHERE id = ?').pluck().get(id);
    const entry = {
      company_uid: COMPANY,
      seq,
      evt: `evt-${seq}`,
      type: 'doc',
      op: 'upsert',
      rev: 1,
      hash: '',
      applied: 'applied',
    };
    const actor = `qz:person:${DEMO_PEOPLE[who].uid}`;
    insertRow('sync_entries', { ...entry, object: text(object), actor, at: '2026-06-14T10:00:00Z' });
    return id;
  };
  const [invoice, receipt] = [addedBy('captain', 1), addedBy('deckhand', 2)];
  // It has no log entry yet, as when a receipt was added a moment ago and has not been synced. It
  // still has to count as the deckhand's own.
  const justAdded = addDocument(mcId);
  // The log never tells of an import without files.
  const ofTheCompany = (['network_invoice', 'xero_csv'] as const).map((source) => addDocument(mcId, { source }));
  const listed = await bridge.invoiceBriefs(mcId);
  expect(listed.map(({ id }) => id).sort()).toEqual([receipt, justAdded]);
  expect([await bridge.invoiceGet(invoice), await bridge.invoiceGet(receipt)]).toEqual([
    null,
    expect.objectContaining({ id: receipt }),
  ]);
  // A colleague's paper and the imported ones cannot be deleted, even when the caller knows their
  // identifiers.
  for (const id of [invoice, ...ofTheCompany]) {
    await expect(bridge.invoiceDelete(id)).rejects.toThrow('doesn’t allow you to add');
  }
  // The deckhand's own receipt is deleted with the same rights, after which the one without a log
  // entry is all that is listed.
  await bridge.invoiceDelete(receipt);
  expect((await bridge.invoiceBriefs(mcId)).map(({ id }) => id)).toEqual([justAdded]);
});
