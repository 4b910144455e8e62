/**
 * Matching 1,000 unlinked documents of 10,000 against 100,000 transactions. Before that, the trial: months of papers of which
 * it is known what paid them, with a model that always names the right business.
 */
import { deepStrictEqual } from 'node:assert';
import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import { atOnce } from '#core/base/steps';
import { consolidateNow } from '#core/documents/consolidate';
import { putBankCopiesSecond } from '#core/documents/launch';
import { listLinksForInvoice } from '#core/documents/links/lists';
import { documentRow, insertDocument } from '#core/documents/rows';
import { allStoredCompany, getStoredOne } from '#core/ledger/transaction-lists';
import { upsertTransactions } from '#core/ledger/transactions';
import { autoReconcile } from '#core/reconcile/auto';
import { reconcileQueue } from '#core/reconcile/queue';
import { resetStrict, runStrictReconcile } from '#core/reconcile/strict';
import { transaction } from '#core/store/db';
import { keep as keepRates } from '#core/store/exchange-rates';
import { readingMark, type SampleReading } from '#sandbox/model/samples/reading';
import { startSandbox } from '#sandbox/sandbox';
import type { BankTransaction } from '#shared/bank-records';
import { setClock, systemClock } from '#shared/clock';
import { range } from '#shared/collections';
import { dayStart } from '#shared/days';
import { runCore } from '#testing/core-run';
import { addDocument } from '#testing/fixtures/documents';
import { addLocalBank, insertRow } from '#testing/fixtures/store';
import { scoreEveryPair } from '#testing/reconcile';
import { type Benchmark, type Figure, measure } from './frame/measure';
import { MONTHS, type Paper, papersOf } from './frame/papers';
import { paymentsOf } from './frame/payments';

const ROWS = 100_000;
const DOCUMENTS = 1000;
const LINKED_DOCUMENTS = 9000;
/** Scoring every pair takes minutes, so only some documents are compared. */
const COMPARED = 10;
/**
 * The ledger and the documents in `speed` are made from this one function, so a document made from
 * index 97 names what row 97 of the ledger holds.
 */
const payment = paymentsOf(499_979);

/** One document in five names an amount that was never paid. */
function addInvoice(mcId: number, index: number): void {
  // Steps of 97 spread the documents over the ledger: the last, 999, uses payment 96,903. Beyond
  // 1,031 documents the index would pass the 100,000 rows stored.
  const { amount, date, partnerName } = payment(index * 97);
  // A payment's amount has the opposite sign to the document's total, hence the minus.
  const total = index % 5 === 0 ? 90_000 : -amount;
  const reading = { total, currency: 'EUR', issueDate: date, vendor: { name: partnerName } };
  insertDocument({ managed_client_id: mcId, file_path: '', total, parsed_json: JSON.stringify(reading) });
}

/** Its payment is none of those that `addInvoice` names. */
function addLinkedDocument(mcId: number, index: number): void {
  // Nine payments follow each multiple of 97: indexes 0 to 8 give payments 1 to 9, and index 9
  // gives 98. None is itself a multiple of 97, which is what keeps them apart from the unlinked
  // documents.
  const { id, amount } = payment(Math.floor(index / 9) * 97 + (index % 9) + 1);
  // The link is written twice, on the document and as a row of its own, and both must name the
  // same transaction.
  const invoiceId = insertDocument({ managed_client_id: mcId, total: -amount, linked_transfer_id: String(id) });
  insertRow('document_links', { managed_client_id: mcId, invoice_id: invoiceId, transfer_id: String(id) });
}

type Outcome = 'right' | 'wrong' | 'open' | 'lost';

interface Filed extends Paper {
  id: number;
  managed_client_id: number;
}

function file(mcId: number, paper: Paper): Filed {
  const { reading } = paper;
  // The random id makes the bytes of each file differ, even for two papers that read the same. The
  // mark carries the reading, which the scripted model answers from.
  const id = addDocument(mcId, {
    bytes: `%PDF-1.4\n% ${randomUUID()} ${readingMark(reading as SampleReading)}`,
    parsed_json: JSON.stringify(reading),
    vendor_name: reading.vendor.name,
    supplier_vat_id: reading.vendor.vatId ?? null,
    invoice_number: reading.invoiceNumber,
    issue_date: reading.issueDate,
    total: reading.total,
    currency: reading.currency,
    document_type: reading.documentType,
  });
  return { ...paper, id, managed_client_id: mcId };
}

/** Only a further photograph of a slip may be folded. What the bank has yet to show cannot be matched. */
function outcomeOf({ id, managed_client_id: mcId, paidBy, isCopy }: Filed): Outcome {
  // The order of these checks matters. A missing document has no links left to judge, and one link
  // to a foreign transaction makes the paper wrong, whatever else it is linked to.
  if (!documentRow(id)) return isCopy ? 'right' : 'lost';
  const payments = listLinksForInvoice(id).filter(({ status }) => status === 'active');
  if (payments.some(({ transferId }) => !paidBy.includes(transferId))) return 'wrong';
  // A paper without links is open only if one of its payments is already stored. If its payment is
  // still to come, or nothing paid it, having no link is right. One correct link is enough, even
  // where several payments belong to it.
  const isPaid = paidBy.some((transferId) => getStoredOne(mcId, transferId));
  return payments.length > 0 || !isPaid ? 'right' : 'open';
}

/** What the person's "Match" and a launch do. */
async function matchAll(mcId: number): Promise<void> {
  await consolidateNow();
  putBankCopiesSecond();
  // A pass may leave work over, so it repeats until none remains. A failed pass throws, as a
  // half-finished match would spoil the score.
  for (;;) {
    const result = await runStrictReconcile(mcId);
    if (!result.ok) throw new Error(result.error);
    if (result.remaining === 0) return;
  }
}

async function trial(folder: string): Promise<Figure[]> {
  // The sandbox captures this process before the core starts, so that the core's first call
  // already meets it.
  const sandbox = await startSandbox();
  sandbox.captureThisProcess();
  const core = await runCore(folder, { jobs: false });
  try {
    await core.window.end.bridge.claudeSetKey(sandbox.model.apiKey);
    const mcId = addLocalBank();
    sandbox.model.script('merchant match', ({ text, files }) => {
      // The answer is a position among the listed parties, so the lines must be numbered from 0
      // without gaps. With "A" at 0 and "B" at 1, a paper from "B" gets 1. A vendor that is not
      // listed gives -1, which becomes null.
      const parties = [...text.matchAll(/^\[\d+\] paid_to="(.*?)"/gm)].map(([, party]) => party);
      const match = parties.indexOf(files[0]?.reading?.vendor.name);
      return { merchant: files[0]?.reading?.vendor.name, match: match < 0 ? null : match, confidence: 0.95 };
    });
    const filed: Filed[] = [];
    // The months are generated here and once more in the loop, so `papersOf` must give the same
    // papers and payments both times. Payments without a date add no day.
    const days = range(MONTHS).flatMap((month) => papersOf(month).payments.flatMap(({ date }) => date ?? []));
    keepRates({ latest: days.at(-1) ?? null, tables: Object.fromEntries(days.map((day) => [day, { USD: '1.087' }])) });
    let coming: BankTransaction[] = [];
    for (const month of range(MONTHS)) {
      const { papers, payments, lastDay } = papersOf(month);
      // A document waits again once the bank has shown a payment since, which the database tells to the second.
      setClock({ ...systemClock, now: () => dayStart(lastDay) });
      filed.push(...papers.map((paper) => file(mcId, paper)));
      // Days compare as text. A payment dated after the month's last day waits in `coming` for a
      // later round, and one without a date is stored at once. What still waits after the last
      // month is never stored, and `outcomeOf` allows for that.
      const known = Map.groupBy([...coming, ...payments], ({ date }) => (date ?? '') <= lastDay);
      upsertTransactions(mcId, known.get(true) ?? []);
      coming = known.get(false) ?? [];
      for (const _time of range(2)) await matchAll(mcId);
    }
    // One more matching from a reset state, now that every month's papers and payments are there.
    resetStrict(mcId);
    await matchAll(mcId);
    const outcomes = Map.groupBy(filed, outcomeOf);
    const share = (outcome: Outcome) => (100 * (outcomes.get(outcome)?.length ?? 0)) / filed.length;
    // Given as a count, not a share, so that a single such paper already misses the target of 0.
    const needless = (outcomes.get('open') ?? []).filter(({ mayStayOpen }) => !mayStayOpen);
    return [
      { name: `of ${filed.length} papers: right`, value: share('right'), unit: '%' },
      { name: 'wrong', value: share('wrong'), unit: '%', target: { atMost: 2 } },
      { name: 'open', value: share('open'), unit: '%' },
      { name: 'open, though a person would know', value: needless.length, unit: 'papers', target: { atMost: 0 } },
      { name: 'lost', value: share('lost'), unit: '%', target: { atMost: 0 } },
    ];
  } finally {
    // The clock is shared by the whole process, and `speed` runs in it next.
    setClock(systemClock);
    await core.stop();
    await sandbox.stop();
  }
}

async function speed(folder: string): Promise<Figure[]> {
  const core = await runCore(folder, { jobs: false });
  try {
    const mcId = addLocalBank();
    upsertTransactions(mcId, range(ROWS).map(payment));
    transaction(() => {
      for (const index of range(DOCUMENTS)) addInvoice(mcId, index);
      for (const index of range(LINKED_DOCUMENTS)) addLinkedDocument(mcId, index);
    });
    const ledger = allStoredCompany(mcId);
    for (const { invoice, candidates } of atOnce(reconcileQueue(mcId, COMPARED))) {
      // The queue must give exactly what scoring every pair gives, or the benchmark throws before
      // it times anything. The minimum score and the limit have to match those that the queue
      // itself uses.
      deepStrictEqual(candidates, scoreEveryPair(invoice, ledger, { minScore: 0.55, limit: 5 }));
    }

    const floor = { name: 'reading the ledger', value: await measure(() => allStoredCompany(mcId), 3) };
    const queueMs = await measure(() => atOnce(reconcileQueue(mcId)), 3);
    // Timed by hand and only once: reconciling links documents, so a second run would find less to
    // do. For the same reason the queue is measured before it.
    const start = performance.now();
    const { linked } = await autoReconcile(mcId);
    return [
      { name: 'the queue of 1,000 documents', value: queueMs, floor },
      { name: `reconciling them, ${linked} linked`, value: performance.now() - start, floor, target: { atMost: 5000 } },
    ];
  } finally {
    await core.stop();
  }
}

/**
 * One after the other, each in a folder of its own, so that the trial's papers are not in the
 * database that is timed.
 */
export const run: Benchmark = async (folder) => [
  ...(await trial(join(folder, 'trial'))),
  ...(await speed(join(folder, 'speed'))),
];
