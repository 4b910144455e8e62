/** The tables in which both clients can have the same row, and which of the two then stands. */

import { isNetworkWalletId } from '#core/ledger/wallet-identity';
import { sql } from '#core/store/db';
import { type JsonRecord, parseJson, records, text } from '#shared/values';
import { resolveRowConflict } from '../vault/apply/conflicts';
import {
  count,
  deleteRow,
  differ,
  hasColumns,
  type Merge,
  moveRow,
  overwrite,
  type Row,
  rowsOf,
  setAside,
  twinOf,
} from './rows';

interface Twins {
  table: string;
  kept: JsonRecord;
  dropped: JsonRecord;
}

/** Answers the values that stand. */
type Rule = (merge: Merge, twins: Twins) => JsonRecord;

export interface KeyedTable {
  table: string;
  /** None: each client has one row. */
  keys: string[];
  rule: Rule;
  /** A difference in these alone is not worth setting a row aside. */
  derived?: string[];
  /** The columns of other tables that name a row of this one by its id. */
  namedBy?: [table: string, column: string][];
}

const keptWins: Rule = (_merge, { kept }) => kept;
const canonicalWins: Rule = (merge, { kept, dropped }) => (merge.dropIsCanonical ? dropped : kept);
const laterSyncWins: Rule = (_merge, { kept, dropped }) =>
  text(dropped.synced_at) > text(kept.synced_at) ? dropped : kept;
const vaultRule: Rule = (_merge, { table, kept, dropped }) => resolveRowConflict(table, kept, dropped);

/** The network's copies are not shown where the bank itself is read, so they never replace its own accounts. */
const ownWalletsWin: Rule = (merge, twins) => {
  const [keptOwn, droppedOwn] = [twins.kept, twins.dropped].map(({ accounts }) =>
    records(parseJson(text(accounts))).some(({ id }) => !isNetworkWalletId(id)),
  );
  if (keptOwn === droppedOwn) return vaultRule(merge, twins);
  return keptOwn ? twins.kept : twins.dropped;
};

const DERIVED_TRANSACTION_COLUMNS = [
  'first_seen_at',
  'updated_at',
  'category',
  'category_source',
  'counterparty_uid',
  'compliance_status',
  'compliance_source',
  'compliance_detail',
  'compliance_computed_at',
  'qzid',
  'unconfirmed',
];

export const BANK_TABLES: KeyedTable[] = [
  { table: 'bank_transactions', keys: ['transfer_id'], rule: vaultRule, derived: DERIVED_TRANSACTION_COLUMNS },
  { table: 'bank_wallets', keys: [], rule: ownWalletsWin },
  { table: 'network_txn_balance', keys: ['transfer_id'], rule: canonicalWins },
  { table: 'bank_attachment_probes', keys: ['transfer_id'], rule: canonicalWins },
  { table: 'compliance_marks', keys: ['transfer_id'], rule: vaultRule },
  { table: 'bank_sync_state', keys: [], rule: laterSyncWins },
];

/** Some of these name documents, so they follow when the documents are one. */
export const COMPANY_TABLES: KeyedTable[] = [
  { table: 'company_profile', keys: [], rule: vaultRule },
  { table: 'budget_plans', keys: ['fiscal_year'], rule: vaultRule },
  { table: 'saved_beneficiaries', keys: ['iban'], rule: canonicalWins },
  { table: 'lanternwick_uploads', keys: ['upload_id'], rule: canonicalWins },
  { table: 'external_receipts', keys: ['external_ref'], rule: canonicalWins },
  {
    table: 'payroll_runs',
    keys: ['period'],
    rule: canonicalWins,
    namedBy: [
      ['payroll_payslips', 'run_id'],
      ['payroll_settlements', 'run_id'],
    ],
  },
  { table: 'payroll_rule_verifications', keys: ['rule_pack', 'rule_version'], rule: canonicalWins },
  { table: 'record_sync_state', keys: ['kind', 'local_id'], rule: canonicalWins },
  { table: 'lanternwick_doc_publish_state', keys: ['doc_key'], rule: canonicalWins },
  { table: 'network_events', keys: ['seq'], rule: keptWins },
  { table: 'network_sync_state', keys: [], rule: keptWins },
  { table: 'network_pull_state', keys: [], rule: keptWins },
  { table: 'network_ledger_state', keys: [], rule: keptWins },
  { table: 'reconcile_sync_state', keys: [], rule: keptWins },
  { table: 'records_pull_state', keys: [], rule: keptWins },
  { table: 'lanternwick_publish_state', keys: [], rule: keptWins },
];

/** Two clients' payslips of a month name different contracts, so none collides in the one run that is left. */
function renameRow(names: KeyedTable['namedBy'], from: Row, to: Row): void {
  for (const [table, column] of names ?? []) {
    sql(`UPDATE ${table} SET ${column} = ? WHERE ${column} = ?`).run(to.rowId, from.rowId);
  }
}

function settleTwins(merge: Merge, { table, keys, rule, derived, namedBy }: KeyedTable, twin: Row, dropped: Row): void {
  // It goes first, or a unique value of it could not be written to its twin.
  deleteRow(table, dropped);
  renameRow(namedBy, dropped, twin);
  count(merge.same, table);
  if (!differ(twin, dropped)) return;
  const values = rule(merge, { table, kept: twin.values, dropped: dropped.values });
  if (values !== twin.values) overwrite(table, twin, values, keys);
  if (!differ(twin, dropped, derived)) return;
  const loser = differ(dropped, { ...dropped, values }, derived) ? dropped : twin;
  setAside(merge, table, loser, 'the same row on both accounts; the other copy was kept');
}

export function mergeKeyedTable(merge: Merge, spec: KeyedTable): void {
  const { table, keys } = spec;
  if (!hasColumns(table, ['managed_client_id', ...keys])) return;
  for (const row of rowsOf(table, merge.drop)) {
    const twin = twinOf(merge, table, keys, row);
    if (twin) {
      settleTwins(merge, spec, twin, row);
    } else {
      moveRow(merge, table, row);
      count(merge.moved, table);
    }
  }
}
