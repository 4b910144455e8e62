/** Aurelia's invoices in each state, bills that her managers invoice on, and the supplier to whom yachts send orders. */
import { SUPPLIERS } from '#sandbox/model/samples/parties';
import type { Actor } from '#sandbox/network/bills/bills';
import { depositFor } from '#sandbox/network/invoicing/forms';
import { totalOf } from '#sandbox/network/invoicing/invoices';
import type { Invoice } from '#sandbox/network/invoicing/store';
import type { Sandbox } from '#sandbox/sandbox';
import { addDays, localDay } from '#shared/days';
import { EXEMPT_148A } from '#shared/invoicing/records';
import { ACCOUNTS } from './books/accounts';
import { CHARTERERS } from './books/traders';
import { at } from './funding';
import { DEMO_COMPANIES, DEMO_PEOPLE } from './people';

/**
 * Seeds invoices for three issuers: Aurelia, the company that manages the yachts, and a supplier.
 * Each invoice is made, sent and then followed up as of its own past day, through the helper that
 * shifts the sandbox's clock. As that clock is shared, everything is awaited in turn, never in
 * parallel. Most invoices are described as data and go through one writer; the charter's deposit
 * and the invoice built from bills take their own routes because their content comes from other
 * records.
 */
const { aurelia, boreas, holding, management, personal, supplier } = DEMO_COMPANIES;
const { manager } = DEMO_PEOPLE;
/**
 * Spread into the lines that bear tax. The other lines carry a note on why they are exempt.
 */
const TAXED = { tax_id: 1 };
const TERMS_DAYS = 30;

/**
 * Describes an invoice by its age, so that its dates follow the day of seeding. The client is
 * given either by its id in the issuer's list or by a company's uid.
 */
interface DemoInvoice {
  client: { id: number } | { tolvik_uid: string };
  daysAgo: number;
  lines: object[];
  currency?: string;
  isDraft?: boolean;
  /** What has happened to it on the day after it was sent. */
  later?(invoice: Invoice): unknown;
}

function daysAgo(days: number): string {
  return addDays(localDay(), -days);
}

/**
 * Makes and sends the invoice on its issue date, then runs the follow-up a day later. An invoice
 * with a follow-up should be at least one day old, or that step would land in the future.
 */
async function write(sandbox: Sandbox, companyUid: string, by: Actor, demo: DemoInvoice): Promise<void> {
  const { invoicing } = sandbox.network;
  const { client, lines, currency = 'EUR', isDraft, later } = demo;
  const issue_date = daysAgo(demo.daysAgo);
  const terms = { client, currency, issue_date, due: addDays(issue_date, TERMS_DAYS) };
  const body = { ...terms, lines, source: { type: 'manual' } };
  const invoice = await at(sandbox, issue_date, () => invoicing.make(companyUid, body, by));
  // A draft stops here, so it is neither sent nor followed up.
  if (isDraft) return;
  await at(sandbox, issue_date, () => invoicing.send(invoice, by));
  await at(sandbox, addDays(issue_date, 1), () => later?.(invoice));
}

/** The advance of the charter that lies ahead, issued with its balance and due on its first day. */
async function depositOfNextCharter(sandbox: Sandbox, client: Invoice['client']): Promise<void> {
  const { invoicing, provisioning } = sandbox.network;
  const charters = provisioning.of(aurelia.uid).all('rec.period');
  // Looks for a charter that must already be in the provisioning records. If it isn't there, no
  // deposit is made and the rest of the seeding goes on.
  const next = charters.find(({ body }) => body.name === 'Lindqvist family')?.body;
  if (!next) return;
  const { starts_on, ends_on, name } = next;
  const issueDate = daysAgo(7);
  // The due date is the charter's first day, not the usual 30 days after issue.
  const terms = { client, currency: 'EUR', issueDate, dueDate: starts_on, source: null, note: null };
  const lines = depositFor({ name: name ?? 'party', starts_on, ends_on }, 1_740_000);
  // Wrapped in a function so that the draft is made inside the shifted clock and not before it.
  const draft = () => invoicing.draft(aurelia.uid, null, manager, () => ({ ...terms, lines })).invoice;
  const invoice = await at(sandbox, issueDate, draft);
  await at(sandbox, issueDate, () => invoicing.send(invoice, manager));
  // Paid two days after it was issued: seven days ago against five.
  await at(sandbox, daysAgo(5), () => invoicing.payByLink(invoice));
}

async function invoicesOfAurelia(sandbox: Sandbox): Promise<void> {
  const { invoicing } = sandbox.network;
  const addClient = (name: string, more: object) => invoicing.addClient(aurelia.uid, name, more);
  const broker = addClient(CHARTERERS.broker.name, { email: 'charters@azure-coast.example', language: 'fr' });
  const overseas = addClient(CHARTERERS.overseas.name, { email: 'ap@pelican-bay.example' });
  addClient(personal.name, { tolvik_uid: personal.uid });

  // Records an offline payment dated the day after issue, the same day on which the follow-up
  // runs. The invoice's own number serves as the reference.
  function receive(invoice: Invoice, amount_minor: number): void {
    const paid_on = addDays(invoice.issueDate, 1);
    const by = { gateway: 'Offline', by_label: manager.name, reference: invoice.number };
    invoicing.record(invoice, { amount_minor, paid_on, ...by });
  }

  // Each entry ends differently. The first was due 18 days ago (48 − 30) and has no payment, so it
  // is overdue. The others are cancelled, part paid, paid in full, open and still a draft.
  const invoices: DemoInvoice[] = [
    {
      client: overseas,
      daysAgo: 48,
      currency: 'USD',
      lines: [{ name: 'Gratuity handling', amount_minor: 50_000, exempt_note: 'Outside the scope of VAT' }],
    },
    {
      client: broker,
      daysAgo: 33,
      lines: [{ name: 'Tender and water toys', amount_minor: 310_000, ...TAXED }],
      later: (invoice) => invoicing.cancel(invoice, manager, 'The toys were part of the charter fee'),
    },
    {
      client: broker,
      daysAgo: 21,
      lines: [
        { name: 'Charter extras', amount_minor: 420_000, ...TAXED },
        { name: 'Late return, per hour', qty_milli: 2500, unit_price_minor: 40_000, ...TAXED },
      ],
      // The lines come to 520,000 before tax, so 250,000 leaves more than half unpaid.
      later: (invoice) => receive(invoice, 250_000),
    },
    {
      client: { tolvik_uid: holding.uid },
      daysAgo: 12,
      lines: [{ name: 'The yacht for the board’s meeting', amount_minor: 850_000, ...TAXED }],
      // Uses the invoice's computed total, so tax is included and nothing remains due.
      later: (invoice) => receive(invoice, totalOf(invoice)),
    },
    {
      client: broker,
      daysAgo: 4,
      lines: [{ name: 'Berth at Port Vauban', amount_minor: 150_000, exempt_note: 'Disbursement at cost · no VAT' }],
    },
    {
      client: overseas,
      daysAgo: 1,
      isDraft: true,
      lines: [{ name: 'Photo shoot on board', amount_minor: 275_000, ...TAXED }],
    },
  ];
  await depositOfNextCharter(sandbox, broker);
  for (const invoice of invoices) await write(sandbox, aurelia.uid, manager, invoice);
}

/** Meridian pays for its yachts, and invoices them at cost. */
async function invoicesOfMeridian(sandbox: Sandbox): Promise<void> {
  const { bills, invoicing } = sandbox.network;
  // The order matters: the invoice below goes to the first client in this list, Boreas.
  const clients = [boreas, aurelia].map(({ name, uid }) =>
    invoicing.addClient(management.uid, name, { tolvik_uid: uid }),
  );
  // Oldest first, because the invoice takes the first two bills by position.
  const paid = [
    { payee: SUPPLIERS.agent, number: 'JYA-3377', minor: 118_000, days: 19 },
    { payee: SUPPLIERS.telecom, number: 'NS-77630', minor: 64_500, days: 16 },
    { payee: SUPPLIERS.marina, number: 'PSC-10511', minor: 92_000, days: 8 },
  ];
  const ids: string[] = [];
  for (const { payee, number, minor, days } of paid) {
    const issue_date = daysAgo(days);
    const money = { amount: String(minor), currency: 'EUR', invoice_number: number, issue_date };
    const { name, iban } = payee;
    await at(sandbox, issue_date, () => {
      const terms = { payee: { name, iban }, money: { ...money, due: addDays(issue_date, 14) } };
      const bill = bills.create(management.uid, { source: { channel: 'api' }, ...terms }, null);
      // The payment details go onto the bill before it moves to paid. The time is read inside the
      // shifted clock, so it falls on the bill's issue date.
      bill.body.payment = { method: 'outside', paid_at: sandbox.network.nowIso() };
      bills.move(bill, 'pay', 'paid', manager);
      ids.push(bill.id);
    });
  }
  const issue_date = daysAgo(6);
  const terms = { client: { id: clients[0]?.id }, currency: 'EUR', issue_date, due: addDays(issue_date, 30) };
  // Takes 118,000 and 64,500, which is 182,500 at cost. The third bill stays paid but not yet
  // invoiced on. All the bills must exist by now, since their ids are collected in the loop above.
  const source = { type: 'bills', bills: ids.slice(0, 2) };
  const invoice = await at(sandbox, issue_date, () => invoicing.make(management.uid, { ...terms, source }, manager));
  await at(sandbox, issue_date, () => invoicing.send(invoice, manager));
}

/** One of Aurelia's orders has come short, and waits to be invoiced. */
async function invoicesOfTheSupplier(sandbox: Sandbox): Promise<void> {
  const { invoicing, payDirectory } = sandbox.network;
  const { iban, currency, name: label } = ACCOUNTS.supplier.main;
  // The supplier's account is listed before its invoice is sent and paid by link.
  payDirectory.put(supplier.uid, supplier.name, [{ iban, currency, label, bic: null, bank_name: 'Tolvik' }]);
  invoicing.suppliers.add(supplier.uid);
  const yacht = invoicing.addClient(supplier.uid, 'M/Y Sirocco', { email: 'purser@sirocco.example' });
  await write(sandbox, supplier.uid, DEMO_PEOPLE.supplier, {
    client: yacht,
    daysAgo: 15,
    lines: [{ name: 'Provisions, week 2', amount_minor: 238_450, exempt_note: EXEMPT_148A }],
    // Runs 14 days ago, the day after the invoice was sent.
    later: (invoice) => invoicing.payByLink(invoice),
  });
}

export async function seedInvoices(sandbox: Sandbox): Promise<string[]> {
  await invoicesOfAurelia(sandbox);
  await invoicesOfMeridian(sandbox);
  await invoicesOfTheSupplier(sandbox);
  return [];
}
