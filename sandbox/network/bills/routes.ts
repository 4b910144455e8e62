/** To Pay. */
import { randomBytes } from 'node:crypto';
import { NETWORK_DOMAIN } from '#shared/addresses';
import { BILL_ACTIONS, type BillAction } from '#shared/bills/vocabulary';
import { getOrCreate } from '#shared/collections';
import { DAY_MS } from '#shared/days';
import { isKeyOf, isRecord, type JsonRecord, records, textOrNull, texts } from '#shared/values';
import type { badgeRoutes } from '../badges';
import type { BudgetPilot } from '../budget/pilot';
import type { CompanyCall, Network } from '../network';
import { pageOf } from '../paging';
import { refuse, requiredText } from '../refusals';
import type { Vaults } from '../vault/routes';
import { ACTIONS, type Desk, requireCan } from './actions';
import { type Actor, type Bill, Bills, type NewBill, OPEN } from './bills';
import { fileInVault } from './files';
import { followBankLines } from './matching';
import { followPayments, pay, placeOrder } from './paying';
import { readInto } from './reading';
import { canOf, countsOf, detailOf, isAskedOf, movedOf, rowOf } from './views';

/** Words that name several states. */
const GROUPS = { open: OPEN, paid: ['paid', 'filed'] };
const TAKEN_BACK_SHOWN_MS = 30 * DAY_MS;
/**
 * An id is exactly 36 lowercase hex digits and hyphens, so words such as "filed" or "mail-address"
 * in the same place are not taken for one.
 */
const BILL_PATH = 'bills/:id{[0-9a-f-]{36}}';

/** Everyone sees for a while that a supplier has taken an invoice back. */
function isJustTakenBack(bill: Bill, now: number): boolean {
  // The time runs from the bill's last update, since this test looks at no date of the withdrawal
  // itself.
  return bill.body.withdrawn?.why === 'issuer_canceled' && now - Date.parse(bill.updatedAt) < TAKEN_BACK_SHOWN_MS;
}

function isListed(bill: Bill, call: CompanyCall, now: number): boolean {
  // Without `from` the empty string sorts before each day, and without `to` there is no upper end.
  // Both ends are included.
  const { state = 'open', asked, from = '', to } = call.query;
  // The query may mix groups and plain states: "paid,approved" becomes paid, filed and approved. A
  // word that is no group stands for itself, so an unknown one matches no bill.
  const states = state.split(',').flatMap((word) => (isKeyOf(word, GROUPS) ? GROUPS[word] : word));
  // A bill with a payment date is filtered by that day, any other by the day it was created. ISO
  // days of ten characters compare correctly as strings.
  const day = (bill.body.payment?.paid_at ?? bill.createdAt).slice(0, 10);
  // Invoices taken back join only when the whole query is "open" or is left out, not when "open"
  // is one word of several.
  const isInState = state === 'all' || states.includes(bill.state) || (state === 'open' && isJustTakenBack(bill, now));
  return isInState && (!asked || isAskedOf(bill, call)) && day >= from && (!to || day <= to);
}

/**
 * Without the right to read documents, a person still sees the bills that she created, and those
 * on which her advice is asked for as long as they are in review.
 */
function isVisible(bill: Bill, call: Pick<CompanyCall, 'person' | 'can'>): boolean {
  return call.can('docs.read') || bill.createdBy?.uid === call.person.uid || isAskedOf(bill, call);
}

function listBills(desk: Desk, call: CompanyCall): JsonRecord {
  const { network, bills, settings } = desk;
  // The counts are made from all visible bills, not the listed ones, so they stay the same
  // whichever filter or page is asked for.
  const visible = bills.of(call.company.uid).filter((bill) => isVisible(bill, call));
  const listed = visible.filter((bill) => isListed(bill, call, network.now()));
  const { items, cursor } = pageOf(listed, call.query.cursor, settings.pageSize);
  const rows = items.map((bill) => rowOf(desk, bill, call));
  return { bills: rows, cursor, counts: countsOf(visible, call, network.nowIso().slice(0, 7)) };
}

function read({ network, bills, vaults }: Desk, bill: Bill): void {
  // Only the first document is read; further ones are merely kept with the bill.
  const file = vaults.of(bill.companyUid).blobs.get(bill.docs[0]?.sha256 ?? '');
  const earlier = bills.of(bill.companyUid).filter((other) => other !== bill);
  readInto(bill, file?.bytes, earlier, network.nowIso());
  // The bill goes to review even if its file could not be read, as a person can then fill it in.
  // No person did this, hence the null.
  bills.move(bill, 'read', 'to_review', null);
}

function addBill(desk: Desk, { company, person, body }: CompanyCall): Response {
  const { bills, vaults, settings } = desk;
  // A file that is not in the vault refuses the whole request here, before a bill exists.
  const docs = records(body.docs).map((sent) => fileInVault(vaults, company.uid, sent));
  if (docs.length === 0) refuse(422, null, 'A bill needs a file.');
  // The first file sent is looked for among all files of the company's bills, not just their first
  // ones, and the refusal names the bill that holds it.
  const holder = bills.of(company.uid).find((held) => held.docs.some(({ sha256 }) => sha256 === docs[0]?.sha256));
  if (holder) refuse(409, 2601, 'Duplicate file.', { error: { details: { bill: holder.id } } });
  const source = { channel: requiredText(body, 'channel'), by: person.uid };
  const by = { uid: person.uid, name: person.name };
  const bill = bills.create(company.uid, { source, docs, note: textOrNull(body.note) }, by);
  // The answer is taken before the reading, so it tells the state in which the bill was created,
  // although read may have moved it on by the time the answer leaves.
  const data = { ...movedOf(bill), created: true };
  if (settings.readsAtOnce) read(desk, bill);
  return Response.json({ message: 'OK', data }, { status: 201 });
}

/** Takes a PDF in as if it had been uploaded or mailed. It is read unless its sender is unknown. */
function receive(
  desk: Desk,
  companyUid: string,
  name: string,
  pdf: Uint8Array,
  source: NewBill['source'],
  by: Actor | null = null,
): Bill {
  const { bills, vaults } = desk;
  // The PDF has to be put into the vault first, because fileInVault refuses a blob that it does
  // not find there. Unlike addBill, this does not look for an earlier bill with the same file.
  const sent = { blob: vaults.putFile(companyUid, pdf), name, mime: 'application/pdf', role: 'invoice' };
  const bill = bills.create(companyUid, { source, docs: [fileInVault(vaults, companyUid, sent)] }, by);
  // A source without mail is read too, as only the exact word 'unknown' holds a bill back. Such a
  // bill is read in takeAction, once an action brings it to 'reading'.
  if (source.mail?.trust !== 'unknown') read(desk, bill);
  return bill;
}

/** Notes which bills a VAT run holds. Only a paid one can be filed. */
function fileBills({ bills }: Desk, { company, person, body }: CompanyCall): JsonRecord {
  // Both fields are required before the loop starts, so a request that lacks one files nothing.
  // The bills filed together share this one object.
  const filing = { vat_run: requiredText(body, 'vat_run'), period: requiredText(body, 'period') };
  const filed: string[] = [];
  const skipped: JsonRecord[] = [];
  for (const id of texts(body.bills)) {
    const bill = bills.find(company.uid, id);
    // One unfit bill does not stop the others. An id that the company does not have is reported
    // with the state null, and a bill filed by an earlier request with 'filed'.
    if (bill?.state !== 'paid') {
      skipped.push({ bill: id, state: bill?.state ?? null });
      continue;
    }
    bill.body.filing = filing;
    bills.move(bill, 'filed', 'filed', person);
    filed.push(id);
  }
  return { filed, skipped };
}

function takeAction(desk: Desk, action: BillAction, bill: Bill, call: CompanyCall): JsonRecord {
  const { note, reason, what, question, from } = call.body;
  // The first field that is neither null nor missing is taken, so an empty note still hides a
  // reason sent along with it.
  const said = textOrNull(note ?? reason ?? what ?? question);
  // The action runs as an argument, before the move, and returns the state to move to. If it
  // refuses, the bill is not moved.
  desk.bills.move(bill, action, ACTIONS[action](bill, call, desk), call.person, said);
  // A supplier answers by a link in an e-mail.
  const moved = { ...movedOf(bill), ...(action === 'info' && from === 'supplier' && { link_sent: true }) };
  // The answer above was made before this reading and therefore still says 'reading', while the
  // bill itself is already in 'to_review'.
  if (bill.state === 'reading') read(desk, bill);
  return moved;
}

function payBill(desk: Desk, bill: Bill, call: CompanyCall): JsonRecord {
  const { proof } = call.body;
  // The proof is looked up before paying, so that a missing file refuses the request while no
  // payment has been made. Its role is set last and wins over any that was sent.
  const file = isRecord(proof) && fileInVault(desk.vaults, bill.companyUid, { ...proof, role: 'proof' });
  const answer = pay(desk, bill, call);
  // Added only after pay has returned, so a refused payment leaves the documents as they were.
  if (file) bill.docs.push(file);
  return answer;
}

export function billRoutes(
  network: Network,
  vaults: Vaults,
  badges: ReturnType<typeof badgeRoutes>,
  pilot: BudgetPilot,
) {
  const bills = new Bills(network);
  const mailAddresses = network.keep('network.bill-addresses', () => new Map<string, string>());
  const settings = { pageSize: 50, confirmsEveryAct: false, readsAtOnce: true, off: new Set<string>() };
  const desk: Desk = { network, bills, pilot, vaults, settings };
  network.features.add('to_pay');
  followPayments(desk);
  followBankLines(desk);

  // The address is drawn when first asked for, with eight random hex digits, and then stays the
  // same until it is deleted.
  function mailAddressOf(companyUid: string): JsonRecord {
    const newAddress = () => `bills-${randomBytes(4).toString('hex')}@${NETWORK_DOMAIN}`;
    return { address: getOrCreate(mailAddresses, companyUid, newAddress), mail_on: true };
  }

  // The switch is looked up on each call, so a company put into `settings.off` loses all these
  // routes at once, without registering them anew.
  function route(method: 'GET' | 'POST', path: string, handler: (call: CompanyCall) => unknown): void {
    network.companyRoute(method, path, 'member', (call) =>
      settings.off.has(call.company.uid) ? refuse(404, 2600, 'Not found.') : handler(call),
    );
  }

  // A bill that the person may not see gets the same 404 as one that does not exist. The handlers
  // can count on a visible bill, but what may be done with it is still theirs to check.
  function billRoute(method: 'GET' | 'POST', step: string, handler: (bill: Bill, call: CompanyCall) => unknown): void {
    route(method, `${BILL_PATH}${step}`, (call) => {
      const bill = bills.find(call.company.uid, call.param('id'));
      return bill && isVisible(bill, call) ? handler(bill, call) : refuse(404, null, 'No such bill.');
    });
  }

  const allowed = (call: CompanyCall, need: Parameters<Network['inCompany']>[2]) =>
    network.inCompany(call, call.company.uid, need);

  route('GET', 'bills', (call) => ({
    ...listBills(desk, call),
    mail_address: mailAddressOf(call.company.uid).address,
  }));
  route('POST', 'bills', (call) => addBill(desk, allowed(call, ['docs.add', 'receipts.add'])));
  route('POST', 'bills/filed', (call) => fileBills(desk, allowed(call, 'docs.add')));
  route('GET', 'bills/mail-address', ({ company }) => mailAddressOf(company.uid));
  route('POST', 'bills/mail-address', (call) => {
    const { company } = allowed(call, ['payments.approve', 'people.admin']);
    // With the old address gone, the next line draws a new one.
    mailAddresses.delete(company.uid);
    return mailAddressOf(company.uid);
  });

  billRoute('GET', '', (bill, call) => detailOf(desk, bill, call));
  for (const action of BILL_ACTIONS) {
    billRoute('POST', `/${action}`, (bill, call) => takeAction(desk, action, bill, call));
  }
  billRoute('POST', '/pay', (bill, call) => payBill(desk, bill, call));
  billRoute('POST', '/order-match/dismiss', (bill, call) => {
    requireCan(bill, call, 'edit');
    // The present state is passed on, so the dismissal is recorded as a move but leaves the bill
    // where it is.
    bills.move(bill, 'order_match_dismissed', bill.state, call.person, textOrNull(call.body.reason));
    return { order_match_dismissed: { at: network.nowIso(), by_label: call.person.name } };
  });

  // A bill counts once, even for somebody who may both approve and pay it. The check for
  // 'approved' is needed because canOf also lets a bill be paid while it is 'paying', when nothing
  // waits for this person.
  badges.counters.push(({ company, can }, { person }) => {
    const steps = bills.of(company.uid).map((bill) => ({ bill, ...canOf(bill, { person, can }) }));
    return { to_pay: steps.filter((step) => step.approve || (step.pay && step.bill.state === 'approved')).length };
  });

  // The rest of the sandbox gets the store itself with these functions tied to its desk.
  // `settings` is the very object that the routes read, so a change to it works from the next
  // request on.
  return Object.assign(bills, {
    settings,
    read: read.bind(null, desk),
    receive: receive.bind(null, desk),
    placeOrder: placeOrder.bind(null, desk),
  });
}
