/** The stored documentation statuses, as screens, dashboards and statements ask for them. */
import { mayRead } from '#core/identity/access';
import { parseStoredOrNull, type TransactionRow } from '#core/ledger/transactions';
import { lite, scopeIds } from '#core/store/companies';
import { placeholders, sql } from '#core/store/db';
import type { ComplianceStatus } from '#shared/bank-records';
import { minBy } from '#shared/collections';
import { addDays, daysBetween, utcDay } from '#shared/days';
import { compareText } from '#shared/text';
import { isKeyOf, parseJson, recordOrNull } from '#shared/values';
import { type DocumentLinkDto, listLinksForTransfer } from '../links/lists';
import { withoutPayslipAddresses } from '../rights';
import type { DocumentRow, LinkRole, LinkRow } from '../rows';
import type { ComplianceDetail } from './decide';

export const COMPLIANCE_STATUSES = [
  'complete',
  'partial',
  'missing',
  'unverified',
  'exempt_own_funds',
  'exempt_fee',
  'not_required',
] as const satisfies ComplianceStatus[];

/** In the order in which one of them is chosen to stand for a payment's documents. */
const ROLE_WORDS = {
  invoice: 'Invoice',
  receipt: 'Receipt',
  payslip: 'Payslip',
  credit_note: 'Credit note',
  payment_proof: 'Payment proof',
  proforma: 'Pro-forma',
  other: 'Document',
} satisfies Record<LinkRole, string>;

const NARRATIVE_LENGTH = 60;
const GRACE_DAYS = 7;
const MAX_MISSING_ITEMS = 60;

const IN_PERIOD = '(@from IS NULL OR date >= @from) AND (@to IS NULL OR date <= @to)';

export interface TxnCompliance {
  status: ComplianceStatus;
  source: 'auto' | 'manual';
  detail: ComplianceDetail | null;
  links: DocumentLinkDto[];
}

/** Both days are included; one that is missing leaves that side open. */
export interface CompliancePeriod {
  from?: string | null;
  to?: string | null;
}

export interface ComplianceSummary {
  /** Without sums, as the transactions may be in several currencies. */
  byStatus: Partial<Record<ComplianceStatus, { count: number }>>;
  total: number;
}

export interface ComplianceException {
  transferId: string;
  date: string | null;
  counterparty: string;
  amount: number | null;
  currency: string | null;
  status: ComplianceStatus;
  reason: string;
}

export interface MissingDocItem {
  managedClientId: number;
  clientLabel: string;
  transferId: string;
  party: string;
  /** Always negative. */
  amount: number;
  currency: string;
  date: string;
  isCard: boolean;
  ageDays: number;
}

type LabelRow = Pick<LinkRow, 'transfer_id' | 'role'> & Pick<DocumentRow, 'invoice_number' | 'vendor_name'>;

type RowWithStatus = TransactionRow & { compliance_status: ComplianceStatus };

function detailOf(row: TransactionRow | undefined): ComplianceDetail | null {
  return recordOrNull(parseJson(row?.compliance_detail));
}

export function getTxnCompliance(mcId: number, transferId: string): TxnCompliance {
  const query = 'SELECT * FROM bank_transactions WHERE managed_client_id = ? AND transfer_id = ?';
  const row = sql<TransactionRow>(query).get(mcId, transferId);
  return {
    status: row?.compliance_status ?? 'not_required',
    source: row?.compliance_source === 'manual' ? 'manual' : 'auto',
    detail: detailOf(row),
    links: withoutPayslipAddresses(mcId, listLinksForTransfer(mcId, transferId)),
  };
}

/** With `from`, only those of that day and later. */
export function complianceStatusByTransfer(mcId: number, from: string | null = null): Record<string, ComplianceStatus> {
  const rows = sql<Pick<RowWithStatus, 'transfer_id' | 'compliance_status'>>(`
    SELECT transfer_id, compliance_status FROM bank_transactions
    WHERE managed_client_id = @mcId AND compliance_status IS NOT NULL ${from ? 'AND date >= @from' : ''}
  `).all({ mcId, from });
  return Object.fromEntries(rows.map((row) => [row.transfer_id, row.compliance_status]));
}

function roleWord({ role }: LabelRow): string {
  return ROLE_WORDS[isKeyOf(role, ROLE_WORDS) ? role : 'other'];
}

function labelOf(link: LabelRow): string {
  if (link.invoice_number) return `${roleWord(link)} ${link.invoice_number}`;
  return link.vendor_name ? `${roleWord(link)} · ${link.vendor_name}` : roleWord(link);
}

/** Each transfer's strongest document in a few words: "Invoice 2026-17". With `from`, only those of that day or later. */
export function primaryDocLabelByTransfer(mcId: number, from: string | null = null): Record<string, string> {
  const recent = 'SELECT transfer_id FROM bank_transactions WHERE managed_client_id = @mcId AND date >= @from';
  const rows = sql<LabelRow>(`
    SELECT link.transfer_id, link.role, doc.invoice_number, doc.vendor_name
    FROM document_links AS link JOIN parsed_invoices AS doc ON doc.id = link.invoice_id
    WHERE link.managed_client_id = @mcId AND link.status = 'active' ${from ? `AND link.transfer_id IN (${recent})` : ''}
    ORDER BY link.created_at, link.id
  `).all({ mcId, from });
  const strongestFirst = Object.values(ROLE_WORDS);
  const labels = [...Map.groupBy(rows, (row) => row.transfer_id)].flatMap(([transferId, links]) => {
    const strongest = minBy(links, (link) => strongestFirst.indexOf(roleWord(link)));
    return strongest ? [[transferId, labelOf(strongest)] as const] : [];
  });
  return Object.fromEntries(labels);
}

function summarize(mcIds: number[], period: CompliancePeriod | null | undefined): ComplianceSummary {
  const groups = sql<{ status: ComplianceStatus; count: number }>(`
    SELECT compliance_status AS status, count(*) AS count FROM bank_transactions
    WHERE managed_client_id IN (${placeholders(mcIds)}) AND compliance_status IS NOT NULL AND ${IN_PERIOD}
    GROUP BY managed_client_id, compliance_status
  `).all(...mcIds, { from: period?.from || null, to: period?.to || null });
  const summary: ComplianceSummary = { byStatus: {}, total: 0 };
  // By bank, as the index has them: to group them by status alone, SQLite would sort every transaction.
  for (const { status, count } of groups) {
    summary.byStatus[status] = { count: (summary.byStatus[status]?.count ?? 0) + count };
    summary.total += count;
  }
  return summary;
}

export function complianceSummary(mcId: number, period?: CompliancePeriod | null): ComplianceSummary {
  return summarize([mcId], period);
}

/** Over all the company's banks. */
export function companyComplianceSummary(mcId: number, period?: CompliancePeriod | null): ComplianceSummary {
  return summarize(scopeIds(mcId), period);
}

/** How many of those banks' transactions still want something. */
export function countUndocumented(mcIds: readonly number[], from?: string): number {
  const query = `
    SELECT count(*) FROM bank_transactions
    WHERE managed_client_id IN (${placeholders(mcIds)}) AND compliance_status IN ('missing', 'partial', 'unverified')
      ${from ? 'AND date >= ?' : ''}`;
  return (
    sql<number>(query)
      .pluck()
      .get(...mcIds, ...(from ? [from] : [])) ?? 0
  );
}

/** How many of those banks' transactions have been judged at all. */
export function countJudged(mcIds: readonly number[]): number {
  const query = `
    SELECT count(*) FROM bank_transactions
    WHERE managed_client_id IN (${placeholders(mcIds)}) AND compliance_status IS NOT NULL`;
  return (
    sql<number>(query)
      .pluck()
      .get(...mcIds) ?? 0
  );
}

function toException(row: RowWithStatus): ComplianceException {
  const txn = parseStoredOrNull(row.data);
  const detail = detailOf(row);
  return {
    transferId: row.transfer_id,
    date: row.date,
    counterparty: txn?.partnerName || txn?.merchant || txn?.narrative?.slice(0, NARRATIVE_LENGTH) || '',
    amount: row.amount,
    currency: row.currency,
    status: row.compliance_status,
    reason: detail?.missingRoles?.length ? `missing: ${detail.missingRoles.join(', ')}` : (detail?.rule ?? ''),
  };
}

/** The transactions of the period that still want something, newest first. */
export function complianceExceptions(mcId: number, from?: string | null, to?: string | null): ComplianceException[] {
  return sql<RowWithStatus>(`
    SELECT * FROM bank_transactions
    WHERE managed_client_id = @mcId AND compliance_status IN ('missing', 'partial', 'unverified') AND ${IN_PERIOD}
    ORDER BY date DESC, time DESC, transfer_id DESC
  `)
    .all({ mcId, from: from || null, to: to || null })
    .map(toException);
}

/** The payments that have gone a week or more without their document, newest first, of every company shown to the person. */
export function missingDocItems(): MissingDocItem[] {
  const today = utcDay();
  // Each bank's newest of each status come off the index. One query over them all would sort every such row,
  // and by the index of dates a rare status takes a walk through the whole ledger.
  const newest = sql<TransactionRow & { date: string; label: string }>(`
    SELECT txn.*, client.label FROM bank_transactions AS txn INDEXED BY idx_bank_txns_compliance
    JOIN managed_clients AS client ON client.id = txn.managed_client_id
    WHERE txn.managed_client_id = ? AND txn.compliance_status = ? AND txn.date <= ?
    ORDER BY txn.date DESC, txn.time DESC, txn.rowid LIMIT ${MAX_MISSING_ITEMS}
  `);
  const rows = lite()
    .filter(({ id }) => mayRead(id, 'txn.read'))
    .flatMap(({ id }) =>
      ['missing', 'partial'].flatMap((status) => newest.all(id, status, addDays(today, -GRACE_DAYS))),
    )
    .sort((one, other) => compareText(other.date, one.date) || compareText(other.time ?? '', one.time ?? ''))
    .slice(0, MAX_MISSING_ITEMS);
  return rows.map((row) => {
    const txn = parseStoredOrNull(row.data);
    return {
      managedClientId: row.managed_client_id,
      clientLabel: row.label,
      transferId: row.transfer_id,
      party: txn?.partnerName || txn?.merchant || txn?.narrative || '(no counterparty)',
      amount: -Math.abs(row.amount ?? 0),
      currency: row.currency || 'EUR',
      date: row.date,
      isCard: row.wallet_kind === 'card',
      ageDays: daysBetween(row.date, today) || 0,
    };
  });
}
