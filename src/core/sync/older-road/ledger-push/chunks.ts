import { chunk, range } from '#shared/collections';
import type { JsonRecord } from '#shared/values';
import type {
  BankAccountEntry,
  DocumentEntry,
  ExpenseEntry,
  ReconcileSnapshot,
  TransactionEntry,
  TxnDocumentEntry,
} from '../snapshot/records';

const CHUNK_ROWS = 400;

export interface ChunkRows {
  /** All of them in every chunk, so that the service can place a chunk's transactions without the others. */
  bank_accounts: BankAccountEntry[];
  transactions: TransactionEntry[];
  expenses: ExpenseEntry[];
  documents: DocumentEntry[];
  txn_documents: TxnDocumentEntry[];
}

/** The body of one request. Employees and merges travel only in the first. */
export interface SnapshotChunk extends ChunkRows {
  schema: 'quendrill-reconcile-sync/v2';
  source: 'quendrill';
  tolvik_uid: string;
  managed_client_label: string;
  snapshot_at: string;
  connection?: JsonRecord;
  chunk: { index: number; total: number };
  employees: JsonRecord[];
  document_merges: { from_ref: string; into_ref: string; reason: string }[];
  /** Asks the service to drop whatever this chunk does not hold. */
  full_mirror: boolean;
}

/** An empty snapshot is still one chunk. A document's links travel with it. */
export function cutIntoChunks(snapshot: ReconcileSnapshot): ChunkRows[] {
  const transactions = chunk(snapshot.transactions, CHUNK_ROWS);
  const expenses = chunk(snapshot.expenses, CHUNK_ROWS);
  const documents = chunk(snapshot.documents, CHUNK_ROWS);
  const linksOf = Map.groupBy(snapshot.txnDocuments, (link) => link.document_external_ref);
  return range(Math.max(1, transactions.length, expenses.length, documents.length)).map((index) => ({
    bank_accounts: snapshot.bankAccounts,
    transactions: transactions[index] ?? [],
    expenses: expenses[index] ?? [],
    documents: documents[index] ?? [],
    txn_documents: documents[index]?.flatMap((document) => linksOf.get(document.external_ref) ?? []) ?? [],
  }));
}
