/** A frozen run as files for the accountant: the whole run as JSON, and six tables. */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { ensureDir, inChosenFolder } from '#core/base/files';
import { asPlainCell } from '#shared/csv';
import { hasDayShape } from '#shared/days';
import type { TxnVatClassification } from '../bank-rows/record';
import type { DeterminationLine } from '../determinations';
import type { EcSaleEntry, OutsideFlow, RefundClaim, ReturnDraft, RunDocument } from '../runs/record';
import { getVatRun, VAT_RUN_FORMAT, verifyVatRun } from '.';

/**
 * Wider than text so that a column can hand over a number or an absent field as it is; csvCell
 * turns each into text.
 */
type Cell = string | number | null | undefined;

/** A table's columns by their headers. */
type Columns<Row> = Record<string, (row: Row) => Cell>;

/**
 * Held in memory only: `name` is a bare file name without a folder, and exportVatRun joins it to
 * one.
 */
export interface VatRunFile {
  name: string;
  text: string;
}

/** The name of each file of a run holds its id. */
export const RUN_ID = /VR-\d{8}-[0-9A-F]{8}/;

const yesOrNo = (flag: boolean) => (flag ? 'yes' : 'no');
/**
 * The default lets a return line without documents, such as the net due, pass through. Ids 12 and
 * 15 become `12 15`, which needs no quotes in a CSV.
 */
const joinIds = (ids: number[] = []) => ids.join(' ');
const joinTexts = (texts: string[]) => texts.join(' | ');

/**
 * The value is made plain first, so that the test for quotes sees the text that is really written.
 * A cell `a "b", c` comes out as `"a ""b"", c"`; a semicolon or line break also puts it in quotes.
 */
function csvCell(cell: Cell): string {
  const written = asPlainCell(cell);
  return /[",;\r\n]/.test(written) ? `"${written.replaceAll('"', '""')}"` : written;
}

/**
 * Headers and cells both follow the key order of `columns`, so they stay aligned, and moving an
 * entry moves its column. Without rows the header line is still written, and the last line ends
 * with a line break too.
 */
function csv<Row>(columns: Columns<Row>, rows: Row[]): string {
  const readers = Object.values(columns);
  const table = [Object.keys(columns), ...rows.map((row) => readers.map((read) => read(row)))];
  return table.map((cells) => `${cells.map(csvCell).join(',')}\n`).join('');
}

/**
 * Pairs a line with its whole draft, because every row of the table repeats the draft's country,
 * currency and period.
 */
interface ReturnRow {
  draft: ReturnDraft;
  line: { code: string; label: string; vat: number; net?: number; documents?: number[]; cite?: string };
}

/**
 * Adds the net due as a last row, so a draft with three lines gives four rows and one without
 * lines still gives one. That row has no net, documents or law.
 */
function returnRows(draft: ReturnDraft): ReturnRow[] {
  const netDue = { code: 'NET_DUE', label: 'Net VAT payable (+) / refundable (−)', vat: draft.netDue };
  return [...draft.lines, netDue].map((line) => ({ draft, line }));
}

const RETURNS: Columns<ReturnRow> = {
  country: ({ draft }) => draft.country,
  vat_number: ({ draft }) => draft.vatNumber,
  currency: ({ draft }) => draft.currency,
  from: ({ draft }) => draft.from,
  to: ({ draft }) => draft.to,
  line: ({ line }) => line.code,
  label: ({ line }) => line.label,
  net: ({ line }) => line.net,
  vat: ({ line }) => line.vat,
  documents: ({ line }) => joinIds(line.documents),
  law: ({ line }) => line.cite,
};

const REFUNDS: Columns<RefundClaim> = {
  country: (claim) => claim.country,
  route: (claim) => claim.route,
  currency: (claim) => claim.currency,
  vat: (claim) => claim.vat,
  deadline: (claim) => claim.deadline,
  // A boolean is no Cell, so it has to become a word here.
  below_minimum: (claim) => yesOrNo(claim.belowMinimum),
  documents: (claim) => joinIds(claim.documents),
  conditions: (claim) => claim.conditions,
  law: (claim) => claim.cite,
};

const EC_SALES: Columns<EcSaleEntry> = {
  customer_vat: (sale) => sale.customerVat,
  country: (sale) => sale.country,
  kind: (sale) => sale.kind,
  net: (sale) => sale.net,
  documents: (sale) => joinIds(sale.documents),
  currency: (sale) => sale.currency,
};

/**
 * `line` is absent for a document that has no lines, hence the optional access in the columns that
 * read it.
 */
interface DocumentLineRow {
  document: RunDocument;
  line?: DeterminationLine;
}

/**
 * A document with three lines gives three rows. One without lines gives a single row, or flatMap
 * would drop it from the table.
 */
function documentRows(document: RunDocument): DocumentLineRow[] {
  return document.lines.length > 0 ? document.lines.map((line) => ({ document, line })) : [{ document }];
}

/**
 * Columns read from `document` repeat on each of its lines, so rows are not a count of documents;
 * `invoice_id` tells which belong together.
 */
const DOCUMENTS: Columns<DocumentLineRow> = {
  invoice_id: ({ document }) => document.invoiceId,
  ref: ({ document }) => document.ref,
  date: ({ document }) => document.date,
  direction: ({ document }) => document.direction,
  supplier: ({ document }) => document.vendor,
  number: ({ document }) => document.number,
  supplier_vat: ({ document }) => document.supplierVat,
  supplier_country: ({ document }) => document.supplierCountry,
  customer_vat: ({ document }) => document.customerVat,
  currency: ({ document }) => document.currency,
  status: ({ document }) => document.status,
  line: ({ line }) => line?.index,
  description: ({ line }) => line?.description,
  nature: ({ line }) => line?.nature,
  net: ({ line }) => line?.net,
  vat: ({ line }) => line?.vat,
  rate: ({ line }) => line?.rate,
  place_of_supply: ({ line }) => line?.placeOfSupply,
  rule: ({ line }) => line?.placeRule,
  treatment: ({ line }) => line?.treatment,
  vat_correct: ({ line }) => line?.vatCorrect,
  deductible_pct: ({ line }) => line?.deductiblePct,
  recovery: ({ line }) => line?.recovery,
  recovery_country: ({ line }) => line?.recoveryCountry,
  recoverable: ({ line }) => line?.recoverable,
  self_assessed: ({ line }) => line?.selfAssessed,
  summary: ({ document }) => document.summary,
  to_check: ({ document }) => joinTexts(document.review),
  // The line's own citations come first; those of the document are used only when it has no lines.
  law: ({ document, line }) => joinTexts((line ?? document).cites.map(({ ref }) => ref)),
  inputs_hash: ({ document }) => document.inputsHash,
};

const TRANSACTIONS: Columns<TxnVatClassification> = {
  ref: (row) => row.ref,
  date: (row) => row.date,
  direction: (row) => row.direction,
  amount: (row) => row.amount,
  currency: (row) => row.currency,
  counterparty: (row) => row.counterparty,
  narrative: (row) => row.narrative,
  vat_type: (row) => row.type,
  scope: (row) => row.scope,
  confidence: (row) => row.confidence,
  source: (row) => row.source,
  documented: (row) => yesOrNo(row.documented),
  evidence_needed: (row) => row.evidenceNeeded,
  reason: (row) => row.reason,
  signals: (row) => joinTexts(row.signals),
  law: (row) => row.cite?.ref,
};

const OUTSIDE_FLOWS: Columns<OutsideFlow> = {
  vat_type: (flow) => flow.type,
  counterparty: (flow) => flow.counterparty,
  currency: (flow) => flow.currency,
  inflow: (flow) => flow.inflow,
  outflow: (flow) => flow.outflow,
  movements: (flow) => flow.count,
};

/**
 * Builds all texts without touching the disk. An unknown run gives null, while a damaged period or
 * id throws.
 */
export function vatRunFiles(runId: string): VatRunFile[] | null {
  const run = getVatRun(runId);
  if (!run) return null;
  const { summary, items } = run;
  // A run may have come from another device, and these three become file names.
  if (!hasDayShape(summary.from) || !hasDayShape(summary.to) || RUN_ID.exec(runId)?.[0] !== runId) {
    // RUN_ID is not anchored and would also match inside a longer text. Comparing the match with
    // the whole id refuses anything before or after it, and lower-case hex digits as well.
    throw new Error('This VAT run has a damaged period or id, so it cannot be exported.');
  }
  const base = `tolvik-vat-run-${summary.from}-${summary.to}-${runId}`;
  // The verification is made at the time of export and goes into the JSON only, not into the
  // tables.
  const whole = { format: VAT_RUN_FORMAT, summary, verification: verifyVatRun(runId), items };
  return [
    { name: `${base}.json`, text: JSON.stringify(whole, null, 2) },
    { name: `${base}-returns.csv`, text: csv(RETURNS, summary.returns.flatMap(returnRows)) },
    { name: `${base}-refunds.csv`, text: csv(REFUNDS, summary.refunds) },
    { name: `${base}-ec-sales.csv`, text: csv(EC_SALES, summary.ecSales) },
    { name: `${base}-documents.csv`, text: csv(DOCUMENTS, items.documents.flatMap(documentRows)) },
    { name: `${base}-transactions.csv`, text: csv(TRANSACTIONS, items.transactions) },
    { name: `${base}-outside-vat-flows.csv`, text: csv(OUTSIDE_FLOWS, summary.transactions.outsideFlows) },
  ];
}

/** Writes the run's files into a folder, replacing those of the same names, and answers their paths. */
export function exportVatRun(runId: string, folder: string): string[] {
  // Comes before the folder is made, so an unknown or damaged run leaves nothing on disk.
  const files = vatRunFiles(runId);
  if (!files) throw new Error('No such VAT run');
  inChosenFolder(() => ensureDir(folder));
  return files.map(({ name, text }) => {
    const path = join(folder, name);
    inChosenFolder(() => writeFileSync(path, text));
    return path;
  });
}
