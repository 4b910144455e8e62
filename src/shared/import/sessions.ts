/** An import under way: what was found for each line, what the person decided, and what came of it. */
import type { Direction } from '#shared/bank-records';
import type { ImportLine } from './lines';
import type { Platform } from './platforms';

/** A file that waits with its line until the import is committed. */
export interface StagedFile {
  path: string;
  name: string;
  sha256: string;
  mime: string;
  bytes: number;
  /** Fetched from the export's link, found in the receipts folder, or added by the person. */
  origin: 'link' | 'folder' | 'drop';
  /** The link it came from, or why the folder's file was matched. */
  why: string | null;
}

export const IMPORT_ACTIONS = [
  'match',
  'no-payment',
  'cash',
  'skip',
  'not-ours',
  'duplicate',
  'enrich',
  'bill',
] as const;

export type ImportAction = (typeof IMPORT_ACTIONS)[number];

export interface LineDecision {
  action: ImportAction;
  /** The chosen payment: "<managed-client id>:<transfer id>". */
  transferKey?: string;
  /** The chosen payment as it was shown. */
  transferLabel?: string;
  /** The held document that the line is, or adds to. */
  invoiceId?: number;
  /** The To Pay bill that the line already is. */
  billUid?: string;
  /** Made by accepting the clear matches. */
  auto?: boolean;
  /** Set by the core. */
  at?: string;
}

export type DuplicateRule = 'ref' | 'content' | 'number+supplier' | 'amount+date';

/** A held document that may be the line's. */
export interface Duplicate {
  invoiceId: number;
  rule: DuplicateRule;
  strength: 'same' | 'maybe';
  words: string;
  label: string;
  source: string | null;
  /** What the line would add to it. */
  adds: string[];
}

export type MatchStrength = 'strong' | 'good' | 'possible' | 'weak';

export interface PaymentCandidate {
  /** "<managed-client id>:<transfer id>". */
  key: string;
  label: string;
  date: string | null;
  /** Without its sign. */
  amount: number;
  currency: string | null;
  direction: Direction;
  /** Only when the company has several banks. */
  bankName: string | null;
  score: number;
  /** To the cent, in a currency that fits, at most 12 days from the document's day or the one on which it was due. */
  exact: boolean;
  /** It has an invoice or receipt. */
  documented: boolean;
  /** The index of another line that chose it. */
  claimedBy: number | null;
  strength: MatchStrength;
  words: string[];
}

/** Neither documented nor chosen for another line. */
export function isFree({ documented, claimedBy }: PaymentCandidate): boolean {
  return !documented && claimedBy === null;
}

export interface BillCandidate {
  bill: string;
  payee: string | null;
  /** In main units. */
  amount: number | null;
  currency: string | null;
  due: string | null;
  invoiceNumber: string | null;
  state: string;
  words: string;
}

export interface LineView {
  sessionId: string;
  index: number;
  /** How many lines there are. */
  total: number;
  line: ImportLine;
  decision: LineDecision | null;
  file: StagedFile | null;
  files: StagedFile[];
  fileState: 'ok' | 'fetching' | 'failed' | 'none';
  fileError: string | null;
  /** How many the export links to, without those that the person took away. */
  wantedFiles: number;
  duplicates: Duplicate[];
  candidates: PaymentCandidate[];
  bills: BillCandidate[];
  /** The key of the one payment that is clear enough to accept unasked. */
  clear: string | null;
  suggested: ImportAction;
}

/** Counts of lines. */
export interface ImportCounts {
  match: number;
  noPayment: number;
  skip: number;
  notOurs: number;
  duplicate: number;
  bill: number;
  cash: number;
  enrich: number;
  undecided: number;
  withFile: number;
  /** Decided by accepting the clear matches. */
  auto: number;
  /** Invoices that can go to To Pay. */
  unpaid: number;
  /** Those that would, but for their missing file. */
  unpaidWithoutFile: number;
}

export interface UnsentReceipt {
  /** The line's. */
  index: number;
  /** The sentence that says why. */
  words: string;
}

/** What a commit did, in lines unless it says otherwise. */
export interface CommitResult {
  /** Documents written. */
  imported: number;
  matched: number;
  noPayment: number;
  skipped: number;
  duplicates: number;
  bills: number;
  notOurs: number;
  withoutFile: number;
  /** Their document was held already. */
  merged: number;
  enriched: number;
  toPay: number;
  cash: number;
  /** New receipts at the network service. */
  receipts: number;
  mergedReceipts?: number;
  /** Sentences about possible duplicates. */
  warnings?: string[];
  problems: string[];
  /** The receipts that the network service still has to get. */
  unsent?: UnsentReceipt[];
  /** The documents written or touched. */
  invoiceIds: number[];
  at: string;
}

export interface ImportSummary {
  id: string;
  /** The company's primary managed client. */
  mcId: number;
  companyLabel: string;
  platform: Platform;
  platformLabel: string;
  fileName: string;
  lines: number;
  cursor: number;
  status: 'open' | 'committed' | 'undone';
  counts: ImportCounts;
  /** Whether any payment of the company is known. Until then no line can find its own. */
  isBankRead: boolean;
  /** The day with which the known payments begin, if an unpaid invoice is older: a bank that isn't connected may have paid it. */
  paymentsSince: string | null;
  /** Whether the person may see the company's payments. */
  seesPayments: boolean;
  /** Whether the company has To Pay, as far as that is known. */
  hasToPay: boolean;
  /** A commit is under way. */
  isWriting: boolean;
  /** The lines of which something is written. While the import is open, that is by a commit that was interrupted. */
  written: number;
  /** The documents held before that an import linked to payments, which taking it back leaves linked. */
  stillLinked: number;
  autoAccept: boolean;
  /** Null until the person has answered. */
  unpaidToPay: boolean | null;
  createdAt: string;
  updatedAt: string;
  result: CommitResult | null;
  /** The lines that can still be taken back; null unless committed. */
  notSentYet: number | null;
}

/** How far a commit, or the reading of a folder's files, has come. */
export interface ImportProgress {
  sessionId: string;
  phase: 'reading' | 'fetching' | 'writing' | 'linking' | 'done';
  done: number;
  total: number;
  message: string;
}

/** A file for the window to show. */
export interface ImportFilePreview {
  mime: string;
  base64: string;
}

/** Of a larger folder the rest is left out. */
export const MOST_FOLDER_FILES = 5000;

/** What came of matching or reading the files of a folder. */
export interface FolderAnswer {
  folder: string;
  files: number;
  matched: { index: number; name: string; why: string }[];
  /** The names of the files that no line took. */
  unmatched: string[];
}
