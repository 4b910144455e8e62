/** What the bank panel and the transaction list share about reading and counting rows. */

import { txnKey } from '#shared/txn-key';
import { counted, formatCount } from '#shared/written-money';

export interface BankScope {
  /** The bank records in view. */
  ids: readonly number[];
  company: number | null;
  /** The one bank that is chosen. */
  bank: number | null;
}

export function isMultiBank(scope: Pick<BankScope, 'ids'>): boolean {
  return scope.ids.length > 1;
}

interface Counts {
  shown: number;
  total: number;
  loaded: number;
  filtering: boolean;
  multi?: boolean;
  bankName?: string | null;
}

/** The count line of the transaction list. */
export function countWords({ shown, total, loaded, filtering, multi, bankName }: Counts): string {
  const lines = (count: number) => counted(count, 'line');
  let words = lines(filtering ? shown : Math.max(total, loaded));
  if (filtering && shown !== loaded) words = `${formatCount(shown)} of ${lines(loaded)}`;
  return multi ? `${words} · ${bankName || 'all banks'}` : words;
}

interface WalletPick {
  accountNumber?: string | null;
  cardLast4?: string | null;
}

/** How to ask for the stored transactions of a scope. `pick` is the filter of the selected account or card. */
export function ledgerRead<Filter extends WalletPick & { bankMc?: number | string | null }>(
  scope: BankScope,
  base: Partial<Filter> | null | undefined,
  selectedBank: number | null,
  pick: Partial<Filter> | null | undefined,
): { id: number; company: boolean; filter?: Partial<Filter> } {
  const company = isMultiBank(scope);
  const id = (company ? (scope.company ?? scope.ids[0]) : (scope.ids[0] ?? scope.company)) ?? 0;
  const picksWallet = Boolean(pick?.accountNumber || pick?.cardLast4);
  const bankMc = company ? (scope.bank ?? (picksWallet ? selectedBank : null)) : null;
  const filter: Partial<Filter> = Object.assign({}, base, pick, bankMc === null ? {} : { bankMc });
  return Object.values(filter).some((value) => value !== undefined) ? { id, company, filter } : { id, company };
}

export interface RowMap<Row> {
  /** Replaces every row of one bank record with these, given by transfer id. */
  set(mcId: number, rows: Readonly<Record<string, Row>>): void;
  get(key: string): Row | undefined;
  has(key: string): boolean;
  drop(mcId: number): void;
  clear(): void;
  readonly size: number;
}

/** Something about each transaction of a company, under the transaction's key. */
export function buildRowMaps<Row>(): RowMap<Row> {
  const byKey = new Map<string, Row>();
  const drop = (mcId: number) => {
    const prefix = txnKey(mcId, '');
    for (const key of byKey.keys()) {
      if (key.startsWith(prefix)) byKey.delete(key);
    }
  };
  return {
    set(mcId, rows) {
      drop(mcId);
      for (const [transferId, row] of Object.entries(rows)) byKey.set(txnKey(mcId, transferId), row);
    },
    get: (key) => byKey.get(key),
    has: (key) => byKey.has(key),
    drop,
    clear: () => byKey.clear(),
    get size() {
      return byKey.size;
    },
  };
}
