/** Proposes for every row of a previewed Dext export what to do with it. Nothing is written. */
import { promptly, type Steps } from '#core/base/steps';
import { matchReceipt, type ReceiptCandidate, type ReceiptMatch, UNKNOWN_GAP } from '#core/reconcile/receipt-match';
import { companyBanks } from '#core/store/companies';
import { fromSnapshot } from '#core/store/db';
import { partyName } from '#shared/bank-records';
import { countBy, getOrCreate, range } from '#shared/collections';
import { round2, toCents } from '#shared/money';
import { joinPresent } from '#shared/text';
import { documentedKeys, type LedgerPayment, readPayments } from '../sessions/company-records';
import { heldReceipt } from './documents';
import { sessionOf, type WizardRow, type WizardSession } from './wizard';

export interface DextCandidate {
  /** "<managed-client id>:<transfer id>". */
  transferId: string;
  label: string;
  /** Without its sign. */
  amount: number;
  currency: string | null;
  /** From 0 to 1. */
  nameScore: number;
  /**
   * In whole days; null when the matcher reports the gap as unknown.
   */
  dayGap: number | null;
  /**
   * Whether the payment had its document when the scan began. A claim by an earlier row of the
   * same export does not show here.
   */
  documented: boolean;
}

/**
 * The proposal for one row. Rows that the preview could not parse get none, so the indexes can
 * have gaps and must not be taken for places in the list.
 */
export interface DextScanRow {
  index: number;
  receiptId: string;
  supplier: string;
  invoiceNumber: string | null;
  date: string | null;
  total: number | null;
  currency: string | null;
  hasImage: boolean;
  status: 'duplicate' | 'no-image' | ReceiptMatch['status'];
  /**
   * Anything but 'none' goes with the status 'ready' alone, which is why the two ready counts of
   * the scan add up to its total of ready rows.
   */
  confidence: 'supplier+amount' | 'amount-only' | 'none';
  reason: string;
  transferId: string | null;
  transferLabel: string | null;
  /** The best first. */
  candidates: DextCandidate[];
  action: 'link' | 'import' | 'skip';
}

/**
 * Each row has exactly one status, so ready, ambiguous, alreadyDocumented, noMatch, duplicates and
 * noImage together make the number of rows.
 */
export interface DextScan {
  token: string;
  rows: DextScanRow[];
  ready: number;
  readySupplierConfirmed: number;
  readyAmountOnly: number;
  ambiguous: number;
  alreadyDocumented: number;
  noMatch: number;
  duplicates: number;
  noImage: number;
  /** How many transactions the rows were compared with. */
  ledgerSize: number;
}

const MAX_CANDIDATES = 5;
const LONGEST_NAME = 60;
/** Amounts that agree to the cent can differ by two once both are rounded. */
const CENTS_AROUND = 2;

/**
 * Only a match that settled on one payment is proposed for linking. The type demands an entry for
 * each status of the matcher, so a new one does not compile until an action is chosen for it here.
 */
const ACTIONS = {
  ready: 'link',
  'already-documented': 'skip',
  'no-match': 'import',
  ambiguous: 'import',
} as const satisfies Record<ReceiptMatch['status'], DextScanRow['action']>;

/**
 * What the rows of one scan share. The payments and their index stay as they are, while claimed
 * and receipts grow from row to row, so the order of the rows affects the result.
 */
interface Ledger {
  payments: readonly LedgerPayment[];
  /** By the amount in cents, where in the list the payments are. */
  places: ReadonlyMap<number, number[]>;
  documented: ReadonlySet<string>;
  /** The payments that earlier rows were given. */
  claimed: Set<string>;
  /** The ids of the receipts that earlier rows brought. */
  receipts: Set<string>;
  /**
   * True when the company has more than one bank, as only then does a label need to tell them
   * apart.
   */
  namesBank: boolean;
}

function ledgerOf(mcId: number, payments: readonly LedgerPayment[]): Ledger {
  const places = new Map<number, number[]>();
  payments.forEach(({ amount }, place) => {
    // The sign is dropped, so a payment of -45.00 and a refund of 45.00 both stand under 4500. The
    // direction passed to the matcher is what distinguishes them.
    getOrCreate(places, toCents(Math.abs(amount)), () => []).push(place);
  });
  const namesBank = companyBanks(mcId).length > 1;
  return { payments, places, documented: documentedKeys(mcId), claimed: new Set(), receipts: new Set(), namesBank };
}

/** In the order of the ledger, by which equal matches are told apart. */
function paymentsNear({ payments, places }: Ledger, total: number | null): LedgerPayment[] {
  // A total of zero is treated like a missing one: no payment is near it, and the matcher gets an
  // empty list.
  if (!total) return [];
  // For a total of 45.00 the lowest is 4498, and the five steps cover 4498 to 4502.
  const lowest = toCents(Math.abs(total)) - CENTS_AROUND;
  const near = range(2 * CENTS_AROUND + 1).flatMap((step) => places.get(lowest + step) ?? []);
  // The places were gathered amount by amount, so they are sorted as numbers to bring back the
  // ledger's order.
  return near.sort((one, other) => one - other).flatMap((place) => payments[place] ?? []);
}

function labelOf(payment: LedgerPayment, { namesBank }: Ledger): string {
  const { date, narrative, ownBankName } = payment;
  const name = (partyName(payment) || narrative || '').slice(0, LONGEST_NAME);
  return `${date ?? ''} · ${joinPresent([name, namesBank && ownBankName])}`;
}

function candidateOf({ t: payment, name, gap }: ReceiptCandidate<LedgerPayment>, ledger: Ledger): DextCandidate {
  return {
    transferId: payment.key,
    label: labelOf(payment, ledger),
    amount: Math.abs(payment.amount),
    currency: payment.currency,
    nameScore: round2(name),
    dayGap: gap === UNKNOWN_GAP ? null : Math.round(gap),
    documented: ledger.documented.has(payment.key),
  };
}

type Proposal = Omit<DextScanRow, 'index' | 'receiptId' | 'supplier' | 'invoiceNumber' | 'date' | 'total' | 'currency'>;

function skipped(status: 'duplicate' | 'no-image', reason: string, hasImage: boolean): Proposal {
  const none = { transferId: null, transferLabel: null, candidates: [] };
  return { ...none, hasImage, status, confidence: 'none', reason, action: 'skip' };
}

/**
 * Decides one row and records in the ledger what it took, so it must run once per row and in the
 * order of the export. The tests that skip a row come before any matching, and a receipt that is
 * already held counts as a duplicate even when its row has no image.
 */
function propose(
  mcId: number,
  { receiptId, image }: WizardRow,
  parsed: NonNullable<WizardRow['parsed']>,
  ledger: Ledger,
): Proposal {
  if (heldReceipt(mcId, receiptId) !== null) {
    return skipped('duplicate', 'already imported from a previous export', Boolean(image));
  }
  if (!image) return skipped('no-image', 'the export has no document link for this row', false);
  // One receipt makes one document, which must not pass for the proof of two payments.
  if (ledger.receipts.has(receiptId)) return skipped('duplicate', 'the same receipt as an earlier row', true);
  // Noted only after the image test: a row without a link does not turn a later row of the same
  // receipt, which has one, into a duplicate.
  ledger.receipts.add(receiptId);

  const { total, currency, issueDate, documentType, vendor } = parsed;
  // A credit note is looked for among money coming in, everything else among money going out.
  const direction = documentType === 'credit_note' ? 'in' : 'out';
  const spec = {
    amount: total,
    currency,
    direction,
    date: issueDate,
    supplier: vendor.name ?? '',
    cardLast4: null,
  } as const;
  const { documented, claimed } = ledger;
  const match = matchReceipt(spec, paymentsNear(ledger, total), { documented, claimed, keyOf: ({ key }) => key });
  const { status, scored, reason } = match;
  const target = match.target?.t ?? null;
  const sureness = match.confidence === 'supplier+amount' ? 'supplier+amount' : 'amount-only';
  // Only a ready match claims its payment. After an ambiguous row, its candidates stay open to the
  // rows that follow.
  if (status === 'ready' && target) claimed.add(target.key);
  return {
    hasImage: true,
    status,
    confidence: status === 'ready' ? sureness : 'none',
    reason,
    transferId: target?.key ?? null,
    transferLabel: target && labelOf(target, ledger),
    candidates: scored.slice(0, MAX_CANDIDATES).map((candidate) => candidateOf(candidate, ledger)),
    action: ACTIONS[status],
  };
}

/**
 * Yields after each row, so that a long export can be worked through in pieces rather than in one
 * stretch.
 */
function* scan({ mcId, rows }: WizardSession, ledger: Ledger): Steps<DextScanRow[]> {
  const scanned: DextScanRow[] = [];
  for (const row of rows) {
    const { index, receiptId, parsed } = row;
    if (!parsed) continue;
    const { vendor, invoiceNumber, issueDate: date, total, currency } = parsed;
    const facts = { index, receiptId, supplier: vendor.name ?? '', invoiceNumber, date, total, currency };
    scanned.push({ ...facts, ...propose(mcId, row, parsed, ledger) });
    yield;
  }
  return scanned;
}

/**
 * Finds the session first, which also tests the person's role, then reads the payments and matches
 * the rows against them. Each call builds a new ledger, so scanning again starts without the
 * claims of the scan before.
 */
export async function dextScan(token: string): Promise<DextScan> {
  const session = sessionOf(token);
  const payments = await promptly(fromSnapshot(readPayments(session.mcId)));
  const rows = await promptly(scan(session, ledgerOf(session.mcId, payments)));
  const statuses = countBy(rows.map(({ status }) => status));
  const sureness = countBy(rows.map(({ confidence }) => confidence));
  return {
    token,
    rows,
    ready: statuses.get('ready') ?? 0,
    readySupplierConfirmed: sureness.get('supplier+amount') ?? 0,
    readyAmountOnly: sureness.get('amount-only') ?? 0,
    ambiguous: statuses.get('ambiguous') ?? 0,
    alreadyDocumented: statuses.get('already-documented') ?? 0,
    noMatch: statuses.get('no-match') ?? 0,
    duplicates: statuses.get('duplicate') ?? 0,
    noImage: statuses.get('no-image') ?? 0,
    ledgerSize: payments.length,
  };
}
