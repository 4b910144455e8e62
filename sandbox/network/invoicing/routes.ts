/** Sales invoices: the routes under `invoices`, and a charter's top-up, which is one. */
import { ANSWER_CODES } from '#shared/answer-codes';
import { isDay } from '#shared/days';
import { FORMS_OF_KIND, type InvoiceClient, type InvoiceKind } from '#shared/invoicing/records';
import { LABELS } from '#shared/labels';
import { isPositiveInteger, type JsonRecord, text, textOrNull, trimmedOrNull } from '#shared/values';
import type { Actor } from '../bills/bills';
import { requireConfirmation } from '../confirmations';
import { hashHex } from '../crypto';
import type { CompanyCall } from '../network';
import { pageOf } from '../paging';
import { Books } from '../provisioning/books';
import { advanceIdOf } from '../provisioning/charters/account';
import { changeAdvance } from '../provisioning/charters/closing';
import { refuse } from '../refusals';
import { editPage } from './edit-page';
import { addClient, CURRENCIES, clientsOf, invoiceFrom, taxesOf, topUpFor, UNUSABLE } from './forms';
import { type Desk, Invoices, totalOf } from './invoices';
import { ordersTo } from './orders';
import { type Invoice, invoicingState } from './store';

/**
 * Answers requests about a company's sales invoices, from the list and the form to drafting,
 * sending, payment, cancelling and the PDF, and a charter's top-up request. Routes made with route
 * are refused while invoices are off for the company, and it checks the right to read for GET; the
 * POST handlers check the caller's role themselves. invoiceRoute also finds the invoice by its id
 * and the caller's company. The handlers share one Invoices object, and those that change an
 * invoice read its detail afterwards, so the answer shows the new state.
 */
const READERS = ['payments.request', 'sales.read'] as const;

/**
 * The never type tells the compiler that nothing runs after a call to this.
 */
function refuseRole(): never {
  refuse(403, ANSWER_CODES.roleRefused, 'Your role in this company does not allow this.');
}

/** What the person has confirmed must be this act on the invoice as the service holds it. */
function requireAct(
  { office: { network } }: Desk,
  call: CompanyCall,
  { id, number, currency }: Invoice,
  { what, minor, day = '' }: { what: 'payment' | 'cancel'; minor: number; day?: string },
): void {
  // The hash covers amount, currency and day, so a confirmation for 12000 has another fingerprint
  // than one for 15000. The order of the parts matters, and a cancellation leaves the last one
  // empty.
  const fingerprint = hashHex([LABELS.invoiceAct, what, id, number, minor, currency, day].join('|'));
  const act = {
    kind: `invoice.${what}`,
    company_uid: call.company.uid,
    record_id: `qz:invoice:${id}`,
    fp_v2: fingerprint,
    decision: what === 'payment' ? 'paid' : 'cancelled',
  };
  requireConfirmation(network, call, act, call.body.confirm);
}

/** On a yacht the captain reads the invoices, and an administrator passing through writes nothing. */
function issuerIn({ membership, person, can }: CompanyCall): Actor {
  // The captain is refused by role, even where can would allow the request.
  if (!membership || membership.role === 'captain' || !can('payments.request')) refuseRole();
  return { uid: person.uid, name: person.name };
}

function keyIn({ draft_key }: JsonRecord): string {
  // With || an empty key is refused as well as a missing one; ?? would let the empty one through.
  return textOrNull(draft_key) || refuse(422, UNUSABLE, 'A draft needs its key.');
}

function takePayment(desk: Desk, invoices: Invoices, invoice: Invoice, call: CompanyCall): JsonRecord {
  const { amount_minor, paid_on, method, reference } = call.body;
  if (!call.membership || !call.can('payments.approve')) refuseRole();
  // The values are checked before the confirmation because its fingerprint is made from them.
  if (!isPositiveInteger(amount_minor) || !isDay(paid_on)) refuse(422, UNUSABLE, '');
  requireAct(desk, call, invoice, { what: 'payment', minor: amount_minor, day: paid_on });
  const gateway = method === 'bank' ? 'Offline' : text(method);
  const payment = { amount_minor, paid_on, gateway, reference: trimmedOrNull(reference), by_label: call.person.name };
  // The spread runs first, so the payment is recorded by the time detail reads the invoice.
  // Swapping the two would answer the state before the payment.
  return { ...invoices.record(invoice, payment), invoice: invoices.detail(invoice) };
}

function cancel(desk: Desk, invoices: Invoices, invoice: Invoice, call: CompanyCall): JsonRecord {
  const { person, membership, can, body } = call;
  if (!membership || !(can('payments.approve') || can('people.admin'))) refuseRole();
  // A confirmation is asked for just when the invoice has been sent and still stands. A draft, or
  // one already cancelled, goes on to cancel without it. This must be read before that call.
  const isWithClient = invoice.sent && !invoice.cancelled;
  if (isWithClient) requireAct(desk, call, invoice, { what: 'cancel', minor: totalOf(invoice) });
  const cancelled = invoices.cancel(invoice, person, trimmedOrNull(body.reason));
  return { ...cancelled, invoice: invoices.detail(invoice) };
}

async function pdfAnswer(invoices: Invoices, invoice: Invoice, { query }: CompanyCall): Promise<Response> {
  // The query must repeat the number and the total with two decimals: 123450 needs 1234.50, and
  // 1234.5 is refused. A mismatch gets a 404, as if there were no such invoice.
  const amount = (totalOf(invoice) / 100).toFixed(2);
  if (query.reference !== invoice.number || query.amount !== amount) refuse(404, null, 'No such invoice.');
  const headers = {
    'content-type': 'application/pdf',
    'content-disposition': `attachment; filename="${invoice.number}.pdf"`,
  };
  return new Response(new Uint8Array(await invoices.pdf(invoice)), { headers });
}

/** Makes and sends the invoice in one step. Where invoices are off, the yacht gets a text for the broker instead. */
async function askTopUp({ office }: Desk, invoices: Invoices, call: CompanyCall, isOn: boolean): Promise<JsonRecord> {
  const { company, body, param } = call;
  // A top-up needs both rights, payments.request here and sales.read on the next line.
  const by = issuerIn(call);
  if (!call.can('sales.read')) refuseRole();
  const [minor, period] = [body.amount_minor, param('period')];
  if (!isPositiveInteger(minor)) refuse(422, UNUSABLE, '');
  // A function, so that both paths can use it: with invoices off it supplies the words of the text
  // and nothing is drafted, otherwise it is handed to draft.
  const made = () => topUpFor(office, company.uid, period, minor);
  if (!isOn) {
    const { client, currency, lines } = made();
    return { text: `${client.name}: please pay ${currency} ${(minor / 100).toFixed(2)} for the ${lines[0]?.name}.` };
  }
  const { invoice } = invoices.draft(company.uid, keyIn(body), by, made);
  const { existing } = await invoices.send(invoice, by);
  const detail = invoices.detail(invoice);
  // A repeated request whose invoice already exists skips this, so the charter does not list the
  // same request twice.
  if (!existing) {
    const books = new Books(office, company.uid, call.person.uid);
    const asked = { minor, at: books.now(), number: invoice.number, invoice: invoice.id };
    const request = { ...asked, reference: detail.request?.qz_ref ?? null };
    // The new request is added to a copy of the stored list. Without a record or a list it starts
    // from an empty one.
    const { topup_requests = [] } = books.find('apa.charter', advanceIdOf(period))?.body ?? {};
    changeAdvance(books, period, { topup_requests: [...topup_requests, request] });
  }
  return { invoice: detail };
}

export function invoicingRoutes(desk: Desk) {
  const { office } = desk;
  const { network, pilot } = office;
  const invoices = new Invoices(desk);
  // This same object is handed out at the end, so a uid put in off takes effect at that company's
  // next request.
  const settings = { pageSize: 50, off: new Set<string>() };
  network.features.add('invoices');

  function kindOf(companyUid: string): InvoiceKind {
    // The supplier set is asked first, so a yacht company listed there counts as a supplier.
    if (invoicingState(network).suppliers.has(companyUid)) return 'supplier';
    return network.directory.company(companyUid).type === 'yacht_spv' ? 'vessel' : 'shore';
  }

  function isOn(companyUid: string): boolean {
    return network.features.has('invoices') && !settings.off.has(companyUid);
  }

  function route(method: 'GET' | 'POST', path: string, handler: (call: CompanyCall) => unknown): void {
    network.companyRoute(method, `invoices${path}`, 'member', (call) => {
      // Runs at each request, not when the route is set up, so switching invoices on or off needs
      // no new routes.
      if (!isOn(call.company.uid)) refuse(404, 2918, '');
      // Either of the two rights is enough.
      if (method === 'GET' && !READERS.some(call.can)) refuseRole();
      return handler(call);
    });
  }

  function invoiceRoute(
    method: 'GET' | 'POST',
    step: string,
    handler: (invoice: Invoice, call: CompanyCall) => unknown,
  ): void {
    // The id must be digits, which keeps /form and /orders from being taken for an invoice.
    route(method, `/:id{[0-9]+}${step}`, (call) =>
      handler(invoices.find(call.company.uid, Number(call.param('id'))), call),
    );
  }

  function offerTo(companyUid: string): JsonRecord {
    const kind = kindOf(companyUid);
    return { kind, menu: FORMS_OF_KIND[kind], next_number: invoices.nextNumber(companyUid) };
  }

  route('GET', '', ({ company: { uid }, query }) => {
    const rows = invoices.of(uid).map((invoice) => invoices.row(invoice));
    // Filtering comes before paging, so a page is cut from matching rows and the cursor counts
    // within them.
    const listed = rows.filter(({ state }) => !query.state || state === query.state);
    return { ...pageOf(listed, query.cursor, settings.pageSize), ...offerTo(uid) };
  });

  route('GET', '/form', ({ company: { uid } }) => {
    const currencies = CURRENCIES.map((code) => ({ code }));
    return { clients: clientsOf(office, uid), taxes: taxesOf(office, uid), currencies, ...offerTo(uid) };
  });

  route('GET', '/orders', ({ company: { uid }, query }) => {
    const orders = ordersTo(office, uid);
    // Orders that already have a standing invoice are left out unless the query says all=1.
    return { items: query.all === '1' ? orders : orders.filter(({ invoiced }) => !invoiced) };
  });

  route('POST', '', (call) => {
    const { company, body } = call;
    const by = issuerIn(call);
    const { invoice, existing } = invoices.draft(company.uid, keyIn(body), by, () =>
      invoiceFrom(office, company.uid, body),
    );
    return { invoice: invoices.detail(invoice), existing };
  });

  invoiceRoute('GET', '', (invoice) => ({ invoice: invoices.detail(invoice) }));

  invoiceRoute('GET', '/pdf', (invoice, call) => pdfAnswer(invoices, invoice, call));
  invoiceRoute('POST', '/send', async (invoice, call) => {
    // issuerIn is worked out before send is called, so a caller without the right is refused
    // before anything goes out.
    const { existing, request_error } = await invoices.send(invoice, issuerIn(call));
    const detail = invoices.detail(invoice);
    return { invoice: detail, existing, request: detail.request, request_error };
  });

  invoiceRoute('POST', '/payments', (invoice, call) => takePayment(desk, invoices, invoice, call));
  invoiceRoute('POST', '/cancel', (invoice, call) => cancel(desk, invoices, invoice, call));

  // Set up outside route because invoices being off is no refusal here: askTopUp then answers a
  // text.
  network.companyRoute('POST', 'charters/:period/apa/topup-request', 'member', (call) => {
    pilot.requirePilot(call);
    return askTopUp(desk, invoices, call, isOn(call.company.uid));
  });

  editPage(invoices);
  // Adds to the Invoices object that the routes use, so what is made through it shows up in their
  // answers. make passes null as the draft key, as no form is behind it.
  return Object.assign(invoices, {
    settings,
    /** The companies that sell to yachts, by uid. */
    suppliers: invoicingState(network).suppliers,
    /** A draft, as its form would make it. */
    make: (companyUid: string, body: JsonRecord, by: Actor) =>
      invoices.draft(companyUid, null, by, () => invoiceFrom(office, companyUid, body)).invoice,
    addClient: (companyUid: string, name: string, more: Partial<InvoiceClient> = {}) =>
      addClient(office, companyUid, { name, tolvik_uid: null, ...more }),
  });
}
