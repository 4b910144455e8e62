/** The home of each role and a company's dashboard, over a large ledger at two banks. */
import { backgroundIdle } from '#core/base/background';
import { dashboardSummary } from '#core/homes/dashboard';
import { closeFacts } from '#core/homes/facts/close';
import { fleetFacts } from '#core/homes/facts/fleet';
import { ownerFacts } from '#core/homes/facts/owner';
import { todayFacts } from '#core/homes/facts/today';
import { upsertTransactions } from '#core/ledger/transactions';
import { saveWalletAccounts } from '#core/ledger/wallets';
import { sql, transaction } from '#core/store/db';
import { ensureFiscalCheck } from '#core/vat/fiscal-validity/pass';
import { saveVatProfile } from '#core/vat/profile';
import { now, sleep } from '#shared/clock';
import { range } from '#shared/collections';
import { addDays, DAY_MS, localDay } from '#shared/days';
import { runCore } from '#testing/core-run';
import { bankTransaction, walletAccount } from '#testing/fixtures/bank-records';
import { addBank, insertRow } from '#testing/fixtures/store';
import { addReadInvoice, CHARTER_COMPANY, LEGAL_FEES, MALTESE_CHARTER } from '#testing/fixtures/vat';
import { type Benchmark, type Figure, measure, watchStalls } from './frame/measure';

/**
 * At 35 lines a day, 50,000 lines reach back 1,428 days from today.
 */
const LINES_A_BANK = 50_000;
const LINES_A_DAY = 35;
const DOCUMENTS = 10_000;
const WAITING_PAYMENTS = 20;

/**
 * This and `iban` both repeat after 300, so a supplier keeps one account on its bank lines and on
 * the payments that wait for approval.
 */
const supplier = (index: number) => `Supplier ${index % 300}`;
const iban = (index: number) => `DE${String(index % 300).padStart(20, '0')}`;
/**
 * Index 0 is today and higher ones lie further back: with 35 a day, index 70 is two days ago.
 */
const dayOf = (index: number, aDay: number) => addDays(localDay(), -Math.floor(index / aDay));

function addFilledBank(): number {
  const mcId = addBank(CHARTER_COMPANY.name);
  saveWalletAccounts(mcId, [walletAccount()]);
  const lines = range(LINES_A_BANK).map((id) =>
    bankTransaction({
      id,
      date: dayOf(id, LINES_A_DAY),
      amount: id % 10 === 0 ? id + 1 : -(id % 700) - 0.5,
      partnerName: supplier(id),
      partnerAccount: iban(id),
      narrative: `Invoice ${id}`,
    }),
  );
  upsertTransactions(mcId, lines);
  return mcId;
}

function addDocuments(mcId: number): void {
  for (const index of range(DOCUMENTS)) {
    const id = addReadInvoice(mcId, { ...LEGAL_FEES, invoiceNumber: `2026-${index}`, issueDate: dayOf(index, 7) });
    const link = { managed_client_id: mcId, invoice_id: id, transfer_id: String(index) };
    // Indexes 0, 20, 40 and so on get no link, which leaves 500 of the 10,000 documents open. The
    // others name a bank line by its id, which exists because there are fewer documents than
    // lines.
    if (index % 20 > 0) insertRow('document_links', link);
  }
  // One statement sets the same total on all documents and makes each due 30 days after its issue.
  // With 7 issued a day, the newest 210 are not yet due and the rest are due today or earlier.
  sql(`UPDATE parsed_invoices SET due_date = date(issue_date, '+30 days'), total = 100, currency = 'EUR'`).run();
}

function askOwner(mcId: number): void {
  const documents = sql<number>('SELECT id FROM parsed_invoices LIMIT ?').pluck().all(WAITING_PAYMENTS);
  // Payments with an even index point to a stored document, the odd ones have none, so both kinds
  // wait for the owner.
  for (const [index, source] of documents.entries()) {
    insertRow('outgoing_payments', {
      managed_client_id: mcId,
      amount: 1000 + index,
      currency: 'EUR',
      status: 'awaiting_owner',
      approval_request_json: '{}',
      idempotency_key: `asked-${index}`,
      beneficiary_name: supplier(index),
      beneficiary_iban: iban(index),
      source_invoice_id: index % 2 === 0 ? source : null,
    });
  }
}

async function timed(name: string, read: () => Promise<unknown>, floor: Figure['floor']): Promise<Figure[]> {
  // The watch starts before the reading and is asked for its result after it, so that it spans
  // every run of the measurement.
  const longestStall = await watchStalls();
  const value = await measure(read, 3);
  const stall = await longestStall();
  // The reading is judged against the floor, the stall against a fixed 50 ms, since a block of the
  // event loop is felt whatever the size of the ledger.
  return [
    { name, value, floor, target: { timesFloor: 3 } },
    { name: `${name}: its longest stall`, value: stall, target: { atMost: 50 } },
  ];
}

export const run: Benchmark = async (folder) => {
  const core = await runCore(folder, { jobs: false });
  try {
    // The second call adds another bank with equally many lines. It gets no documents, but its
    // lines count in whatever reads the whole table, the floor included.
    const mcId = addFilledBank();
    addFilledBank();
    saveVatProfile(mcId, MALTESE_CHARTER, null);
    // One transaction for all inserts, instead of a commit for each row.
    transaction(() => addDocuments(mcId));
    await ensureFiscalCheck(mcId);
    // The check starts the passes that follow from it on a later turn.
    await sleep(10);
    // Work still running in the background would otherwise fall into the measurements below.
    await backgroundIdle();
    askOwner(mcId);
    // Each line is first seen on the morning of its own date. The window that opens a day ago then
    // holds just the newest lines, not all 100,000. One row in ten lacks its papers.
    sql(`
      UPDATE bank_transactions SET category = 'Other', first_seen_at = date || ' 08:00:00',
        compliance_status = iif(rowid % 10 = 0, 'missing', 'complete')
    `).run();

    // The floor parses the JSON of every line at both banks once, so a home within three times the
    // floor does little more than a few passes over the ledger.
    const scan = () => sql("SELECT data ->> 'partnerName' FROM bank_transactions").pluck().all();
    const floor = { name: 'reading one field of each line', value: await measure(scan, 3) };
    const time = now();
    const since = new Date(time - DAY_MS).toISOString();
    const ranges = [{ from: addDays(localDay(), -90), to: localDay() }];
    // The awaits inside the array run one after another, so no home is timed while another is
    // being read.
    return [
      ...(await timed('the owner’s home', () => ownerFacts({ ranges }, time), floor)),
      ...(await timed('the manager’s home', () => fleetFacts({ since }, time), floor)),
      ...(await timed('the operator’s home', () => todayFacts({ since }, time), floor)),
      ...(await timed('the accountant’s home', () => closeFacts({}, time), floor)),
      ...(await timed('a company’s dashboard', () => dashboardSummary(mcId), floor)),
    ];
  } finally {
    // Runs after a failed reading too, so the core is not left running.
    await core.stop();
  }
};
