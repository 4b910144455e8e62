/** Which tables the vault carries, and how. The vault knows a table only through its spec. */

import type { Area } from '#core/network/vault/state';
import { type JsonRecord, text } from '#shared/values';

interface FileReference {
  kind: 'file';
  dir: string;
  /** The columns that say what the file holds. A file that holds anything else is not the row's. */
  hashes: readonly string[];
}

/** A column that holds a local id or path, and what travels in its place. */
export type Reference = { kind: 'uid'; table: string } | FileReference | { kind: 'run' | 'payment' | 'bank' };

export type ConflictRule =
  'fill' | 'rev' | 'updated' | 'bank' | 'reading' | 'payment' | 'payroll' | 'upload' | 'verified';

export interface TableSpec {
  table: string;
  area: Area;
  /** One copy for the company, written on its primary managed client, or one for each bank connection. */
  level: 'company' | 'bank';
  /** Null for a table that all companies on the device share. */
  mcCol: string | null;
  /** What identifies a row on every device. Empty when the company has a single row. */
  key: readonly string[];
  /** The local columns that find the twin of an incoming row. */
  find: readonly string[];
  /** Tried in turn after `find`, so that a row made here before the vault was shared is adopted and not doubled. */
  fallback?: readonly (readonly string[])[];
  refs?: Readonly<Record<string, Reference>>;
  /** Columns that stay on this device. */
  skip?: readonly string[];
  neverDelete?: true;
  /** A row means nothing without the document that its `invoice_id` names. */
  needsDocument?: true;
  /** The log tells whether a row may be taken. */
  needsLog?: true;
  /** Of a row that several devices made, the vault keeps the first to arrive, and each device its own. */
  firstStands?: true;
  /** Settles a row that both sides changed, unless people type in it (`sharing/typed-tables.ts`). Without a rule the local row stays. */
  conflict?: ConflictRule;
  bucket?: (row: JsonRecord) => string;
  /** The company's rows of a shared table; "%MC%" stands for its managed-client ids. */
  select?: string;
}

/** The member of a bank-level portable row that holds its connection uid. */
export const BANK = '__bank';
const MC = 'managed_client_id';

type Rules = Omit<TableSpec, 'table' | 'area' | 'level' | 'mcCol'> & Partial<Pick<TableSpec, 'mcCol'>>;

function perCompany(area: Area, table: string, rules: Rules): TableSpec {
  return { table, area, level: 'company', mcCol: MC, ...rules };
}

function perBank(area: Area, table: string, rules: Rules): TableSpec {
  return { table, area, level: 'bank', mcCol: MC, ...rules };
}

/** For a column that is unique on the whole device. */
function keyedBy(column: string) {
  return { key: [column], find: [column] };
}

/** For columns that are unique within a managed client. */
function keyedInClient(...columns: string[]) {
  return { key: columns, find: [MC, ...columns] };
}

function keyedInBank(...columns: string[]) {
  return { key: [BANK, ...columns], find: [MC, ...columns] };
}

/** For rows that have only a local id. */
function keyedByUid(...fallback: string[][]) {
  return { ...keyedBy('vault_uid'), fallback };
}

function file(dir: string, ...hashes: string[]): Reference {
  return { kind: 'file', dir, hashes };
}

function rowOf(table: string): Reference {
  return { kind: 'uid', table };
}

function year(row: JsonRecord): string {
  return text(row.date || row.issued_at).slice(0, 4) || 'undated';
}

function month(row: JsonRecord): string {
  return text(row.ts).slice(0, 7) || 'undated';
}

const DOCUMENT = rowOf('parsed_invoices');
const OF_DOCUMENT = { refs: { invoice_id: DOCUMENT }, needsDocument: true } as const;
const PAID_IN_RUN: Record<string, Reference> = {
  run_id: { kind: 'run' },
  document_id: DOCUMENT,
  payment_id: { kind: 'payment' },
  pdf_path: file('payroll'),
};

/** In the order in which parts are applied: a table comes before those that point at it. */
export const SPECS: readonly TableSpec[] = [
  perBank('company', 'account_fields', { ...keyedInBank(), conflict: 'fill', neverDelete: true }),
  perCompany('company', 'company_settings', { ...keyedInClient('name'), neverDelete: true }),
  perBank('ledger', 'bank_settings', { ...keyedInBank('name'), neverDelete: true }),
  perCompany('company', 'company_profile', { ...keyedInClient(), skip: ['pushed_at'], conflict: 'rev' }),
  perCompany('company', 'records', { ...keyedBy('record_id'), skip: ['synced_rev', 'synced_at'], conflict: 'rev' }),
  perCompany('company', 'vat_profiles', keyedInClient()),

  perCompany('ledger', 'vessel_positions', { ...keyedInClient('mmsi', 'ts'), neverDelete: true, bucket: month }),
  perCompany('ledger', 'vessel_track', {
    ...keyedInClient(),
    skip: ['covered_from', 'covered_to', 'fetched_at', 'note'],
    conflict: 'fill',
    neverDelete: true,
  }),
  perBank('ledger', 'bank_transactions', {
    ...keyedInBank('transfer_id'),
    skip: ['compliance_computed_at', 'qzid', 'unconfirmed'],
    conflict: 'bank',
    neverDelete: true,
    bucket: year,
  }),
  perBank('ledger', 'bank_wallets', {
    ...keyedInBank(),
    skip: ['qzids', 'unconfirmed'],
    conflict: 'updated',
    neverDelete: true,
  }),
  perBank('ledger', 'network_txn_balance', { ...keyedInBank('transfer_id'), neverDelete: true }),
  perBank('ledger', 'bank_attachment_probes', { ...keyedInBank('transfer_id'), neverDelete: true }),
  perCompany('ledger', 'counterparties', {
    ...keyedBy('tolvik_uid'),
    mcCol: null,
    select: `SELECT * FROM counterparties WHERE tolvik_uid IN
      (SELECT counterparty_uid FROM bank_transactions WHERE managed_client_id IN (%MC%))`,
    skip: ['synced_at'],
    conflict: 'updated',
    neverDelete: true,
  }),
  perCompany('ledger', 'merchant_categories', {
    ...keyedBy('norm_key'),
    mcCol: null,
    conflict: 'updated',
    neverDelete: true,
  }),
  perBank('ledger', 'vat_txn_overrides', keyedInBank('transfer_id')),
  perBank('ledger', 'compliance_marks', { ...keyedInBank('transfer_id'), conflict: 'updated', neverDelete: true }),
  perCompany('ledger', 'own_counterparties', keyedByUid([MC, 'kind', 'iban', 'name_pattern'])),

  perBank('documents', 'transaction_links', {
    ...keyedByUid(
      [MC, 'transfer_id', 'link_type', 'bank_attachment_id'],
      [MC, 'transfer_id', 'link_type', 'crm_invoice_id'],
    ),
    refs: { file_path: file('files') },
  }),
  perBank('documents', 'parsed_invoices', {
    ...keyedByUid(['capability_id'], [MC, 'file_hash']),
    refs: { file_path: file('invoices', 'content_sha256', 'file_hash') },
    skip: [
      'linked_transfer_id',
      'linked_transfer_mc',
      'download_attempts',
      'host_attempts',
      'vat_claim_computed_at',
      'qzid',
      'payee_iban',
    ],
    conflict: 'reading',
  }),
  perBank('documents', 'hosted_documents', {
    ...keyedBy('invoice_id'),
    ...OF_DOCUMENT,
    // Each device checks by itself what is published.
    skip: ['attempts', 'last_error', 'content_size', 'verified_at', 'verify_status', 'verify_error'],
  }),
  perBank('documents', 'vat_doc_overrides', { ...keyedBy('invoice_id'), ...OF_DOCUMENT }),
  perBank('documents', 'document_aliases', { ...keyedInClient('ref'), ...OF_DOCUMENT }),
  perBank('documents', 'document_links', {
    key: ['invoice_id', BANK, 'transfer_id'],
    find: ['invoice_id', MC, 'transfer_id'],
    refs: { invoice_id: DOCUMENT, superseded_by_invoice_id: DOCUMENT },
    needsDocument: true,
  }),
  perBank('documents', 'document_decisions', {
    key: ['invoice_id', BANK, 'transfer_id', 'decision'],
    find: ['invoice_id', MC, 'transfer_id', 'decision'],
    ...OF_DOCUMENT,
  }),
  perCompany('documents', 'lanternwick_uploads', {
    ...keyedInClient('upload_id'),
    refs: { invoice_id: DOCUMENT, file_path: file('uploads') },
    conflict: 'upload',
  }),
  perCompany('documents', 'external_receipts', {
    ...keyedInClient('external_ref'),
    refs: { invoice_id: DOCUMENT },
    skip: ['attempts', 'last_error', 'next_attempt_at'],
  }),
  perCompany('documents', 'company_documents', {
    ...keyedBy('external_ref'),
    fallback: [[MC, 'file_hash']],
    refs: { file_path: file('company') },
  }),
  perCompany('documents', 'vat_runs', { ...keyedBy('run_id'), neverDelete: true, needsLog: true }),
  perCompany('documents', 'vessel_paper_reads', { ...keyedBy('file_hash'), neverDelete: true }),
  perBank('documents', 'statement_archive', {
    ...keyedBy('hash'),
    skip: ['uploaded', 'attempts', 'last_error', 'uploaded_at', 'saved_to', 'files_json', 'qzid'],
    // Whoever issues the same document again signs it anew.
    firstStands: true,
    bucket: year,
  }),

  perBank('notes', 'transaction_notes', {
    ...keyedBy('note_id'),
    skip: ['own', 'author_uid', 'synced_at'],
    conflict: 'rev',
  }),
  perCompany('budget', 'budget_plans', { ...keyedInClient('fiscal_year'), conflict: 'rev' }),

  perBank('payments', 'outgoing_payments', {
    ...keyedBy('idempotency_key'),
    refs: { source_invoice_id: DOCUMENT, document_path: file('payments') },
    skip: ['own_transfer_id', 'beneficiary_address', 'beneficiary_city', 'beneficiary_zip'],
    conflict: 'payment',
  }),
  perCompany('payments', 'saved_beneficiaries', keyedInClient('iban')),

  perCompany('payroll', 'payroll_employees', {
    ...keyedByUid([MC, 'full_name', 'date_of_birth']),
  }),
  perCompany('payroll', 'payroll_providers', keyedByUid([MC, 'name'])),
  perCompany('payroll', 'payroll_contracts', {
    ...keyedByUid([MC, 'employee_id', 'start_date']),
    refs: {
      employee_id: rowOf('payroll_employees'),
      provider_id: rowOf('payroll_providers'),
      contract_file_path: file('payroll'),
    },
  }),
  perCompany('payroll', 'payroll_runs', { ...keyedInClient('period'), conflict: 'payroll' }),
  perCompany('payroll', 'payroll_pay_items', {
    ...keyedByUid([MC, 'contract_id', 'period', 'kind', 'label', 'amount']),
    refs: { contract_id: rowOf('payroll_contracts') },
  }),
  perCompany('payroll', 'payroll_settlements', {
    ...keyedByUid(['run_id', 'provider_id']),
    refs: { ...PAID_IN_RUN, provider_id: rowOf('payroll_providers') },
    conflict: 'payroll',
  }),
  perCompany('payroll', 'payroll_payslips', {
    ...keyedByUid(['run_id', 'contract_id']),
    refs: { ...PAID_IN_RUN, contract_id: rowOf('payroll_contracts'), settlement_id: rowOf('payroll_settlements') },
    conflict: 'payroll',
  }),
  perCompany('payroll', 'payroll_rule_verifications', {
    ...keyedInClient('rule_pack', 'rule_version'),
    conflict: 'verified',
  }),
  perCompany('payroll', 'payroll_certificates', {
    // One that the crew's phone app sent was taken in by each device under a uid of its own.
    ...keyedByUid(['network_record_id'], [MC, 'employee_id', 'type', 'name', 'number', 'issued_on', 'expires_on']),
    refs: { employee_id: rowOf('payroll_employees'), file_path: file('payroll') },
  }),
];

/** The tables whose rows are known everywhere by a random UUID. */
export const UID_TABLES: readonly string[] = SPECS.filter(({ key }) => key.join() === 'vault_uid').map(
  ({ table }) => table,
);
