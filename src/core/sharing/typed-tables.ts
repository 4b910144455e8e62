/** The tables that people type in, and how a row is joined when two people changed it. */
import { isRecord, parseJson, textOrNull } from '#shared/values';
import type { JoinRules, Row } from './join';
import { BANK_DETAILS } from './join-rules';

/** How the vault calls a row of which a company has only one. */
export const WHOLE_COMPANY = 'company';

/** What the app notes of a row. */
const STAMPS = `
  vault_uid rev created_at updated_at added_at enriched_at last_used_at set_by updated_by hosted_url sources
  extraction_confidence setBy setAt __record`
  .trim()
  .split(/\s+/);

/** `inner` and `lists` also name the columns that hold them as JSON. */
const TYPED: Readonly<Record<string, Omit<JoinRules, 'stamps'>>> = {
  company_settings: { inner: ['value'] },
  company_profile: { inner: ['sources'] },
  company_documents: { together: [['file_path', 'file_hash', 'mime_type', 'facts_json']] },
  own_counterparties: {},
  saved_beneficiaries: { together: [BANK_DETAILS] },
  vat_profiles: {
    together: [
      ['activity', 'deduction', 'proRataPct'],
      ['source', 'derivedFrom', 'rulesOnly'],
    ],
    inner: ['body'],
    lists: { supplierRules: 'name', registrations: 'country' },
    // A row that somebody made for the rules of suppliers is no profile yet.
    blanks: { rulesOnly: true },
  },
  vat_txn_overrides: { together: [['type', 'reason', 'set_by']] },
  vat_doc_overrides: { inner: ['line_natures'] },
  payroll_employees: { together: [BANK_DETAILS] },
  payroll_providers: {
    together: [BANK_DETAILS, ['currency', 'fee_per_employee', 'management_fee', 'other_fees_json']],
  },
  payroll_contracts: {
    together: [
      ['employee_iban', 'employee_bic'],
      ['basis', 'monthly_amount', 'currency'],
      ['start_date', 'end_date', 'status'],
      ['rule_pack', 'rule_version', 'rule_params_json'],
    ],
    lists: { allowances_json: 'label', deductions_json: 'label' },
  },
  payroll_pay_items: { together: [['kind', 'amount', 'taxable']] },
  payroll_certificates: {
    together: [
      ['file_path', 'file_sha256', 'mime_type'],
      ['status', 'confirmed_by', 'confirmed_at'],
    ],
  },
};

/** Computed from what people typed. */
const COMPUTED = ['payroll_runs', 'payroll_payslips', 'payroll_settlements'];

export function isTyped(table: string): boolean {
  return Object.hasOwn(TYPED, table);
}

export function joinRulesOf(table: string): JoinRules {
  return { ...(isTyped(table) && TYPED[table]), stamps: STAMPS };
}

/** Whether a row is a choice, which people take back and make again on purpose. */
export function isChoice(table: string): boolean {
  return table === 'vat_txn_overrides' || table === 'vat_doc_overrides';
}

/** The tables of which each row is kept as it was last agreed, and not only its hash. */
export const KEPT_TABLES: ReadonlySet<string> = new Set([...Object.keys(TYPED), ...COMPUTED]);

function jsonColumns({ inner = [], lists = {} }: JoinRules): string[] {
  return [...inner, ...Object.keys(lists)];
}

/** The row as it is joined: its JSON columns as what they hold. */
export function withoutJson(row: Row, rules: JoinRules): Row {
  if (!row) return null;
  const parsed = jsonColumns(rules)
    .map((column) => [column, parseJson(textOrNull(row[column]))] as const)
    .filter(([, value]) => isRecord(value) || Array.isArray(value));
  return { ...row, ...Object.fromEntries(parsed) };
}

/** The row as its table holds it. */
export function withJson(row: Row, rules: JoinRules): Row {
  if (!row) return null;
  const parsed = jsonColumns(rules).filter((column) => isRecord(row[column]) || Array.isArray(row[column]));
  return { ...row, ...Object.fromEntries(parsed.map((column) => [column, JSON.stringify(row[column])])) };
}
