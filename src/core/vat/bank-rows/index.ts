/** The VAT types of a company's bank rows. Only what a person sets is stored. */

import { eachInSteps, mapInSteps, type Steps } from '#core/base/steps';
import { FISCAL_TYPES } from '#core/documents/rows';
import type { TransactionRow } from '#core/ledger/transactions';
import { transferOfRow } from '#core/payments/booked';
import { sentPay } from '#core/payroll/sent';
import { markDirtyLazy } from '#core/sharing/changed';
import { companyBanks, primaryOf, scopeSql } from '#core/store/companies';
import { sql } from '#core/store/db';
import { hasLeftSql } from '#core/store/has-left';
import { crossBankOwnTransfers } from '#core/store/own-transfers';
import { indexBy } from '#shared/collections';
import { namespacedId } from '#shared/connection-uid';
import { compactIban } from '#shared/iban';
import { personKey } from '#shared/person-names';
import { clip } from '#shared/text';
import { txnKey } from '#shared/txn-key';
import { isKeyOf, isOneOf, list, oneOf, parseJson, record, textOrNull } from '#shared/values';
import { groupLabelOf, isIssuedByCompany, knownParties } from '../company-identity';
import { linkedDocuments } from '../linked-documents';
import { partyOf } from '../stored-reading';
import { classifyTxnVat } from './classify';
import type { LinkedVatDocument, TxnFacts, TxnVatClassification, TxnVatInput } from './record';
import { TYPE_RULES } from './type-rules';

/**
 * The three override fields are null together when no person has set a type, as the join then
 * finds no match.
 */
interface TypedRow
  extends Pick<
    TransactionRow,
    | 'managed_client_id'
    | 'transfer_id'
    | 'amount'
    | 'currency'
    | 'direction'
    | 'category'
    | 'category_source'
    | 'compliance_status'
    | 'compliance_source'
    | 'compliance_detail'
    | 'data'
  > {
  date: string;
  override_type: string | null;
  override_reason: string | null;
  override_by: string | null;
}

/**
 * Contract values below these lengths, counted after normalising, are left out of the sets, so a
 * blank or a fragment cannot make strangers look like employees.
 */
const SHORTEST_IBAN = 10;
const SHORTEST_NAME = 5;
const ROWS_PER_STEP = 700;

/**
 * Ends before any WHERE, so each caller adds its own. The left join keeps rows without an
 * override, and USING lets the two shared key columns be named without a table.
 */
const TYPED_ROWS = `
  SELECT managed_client_id, transfer_id, date, amount, currency, direction, category, category_source, compliance_status,
    compliance_source, compliance_detail, data, o.type AS override_type, o.reason AS override_reason, o.set_by AS override_by
  FROM bank_transactions LEFT JOIN vat_txn_overrides o USING (managed_client_id, transfer_id)`;

function txnFactsOf(data: string): TxnFacts {
  const txn = record(parseJson(data));
  return {
    narrative: textOrNull(txn.narrative),
    reference: textOrNull(txn.reference),
    typeLabel: textOrNull(txn.typeLabel) ?? '',
    partnerName: textOrNull(txn.partnerName),
    merchant: textOrNull(txn.merchant),
    partnerAccount: textOrNull(txn.partnerAccount),
    feeName: textOrNull(txn.feeName),
    type: textOrNull(txn.type),
    sameProfile: Boolean(txn.sameProfile),
  };
}

/**
 * Loads the period's links once and returns a lookup by transaction key. A key with no links gives
 * an empty list, which byDocuments treats as nothing to go on.
 */
function vatDocumentFinder(
  mcId: number,
  from: string,
  to: string,
): (key: string, direction: string | null) => LinkedVatDocument[] {
  const parties = knownParties(mcId);
  // The json_valid guard keeps one malformed document from failing the whole query. With two paths
  // json_extract returns a JSON array, seller first and buyer second, with null for one that is
  // absent.
  const linked = linkedDocuments<{ type: string | null; seller: string | null; parties: string | null }>(
    mcId,
    `d.document_type AS type, d.vendor_name AS seller,
      CASE WHEN json_valid(d.parsed_json) THEN json_extract(d.parsed_json, '$.vendor', '$.buyer') END AS parties`,
    '',
    from,
    to,
  );
  return (key, direction) =>
    (linked.get(key) ?? []).flatMap(({ type, seller, parties: stored }) => {
      if (!isOneOf(type, FISCAL_TYPES)) return [];
      const [read = null, buyer = null] = list(parseJson(stored)).map(partyOf);
      // When the stored reading gives no vendor, the name in the document's own column stands in,
      // so the issuer can still be compared with the known parties.
      const vendor = read ?? partyOf({ name: seller });
      const issuedByCompany = isIssuedByCompany({ type, vendor, buyer, direction }, parties);
      // A group label is looked up only when the company did not issue the document itself, so the
      // two answers never both hold.
      return { type, issuedByCompany, issuedByGroup: issuedByCompany ? null : groupLabelOf(vendor, parties) };
    });
}

/** By transfer id alone: payroll is kept on the primary bank, whichever bank paid. */
function payrollMarks(mcId: number): Map<string, TxnVatInput['payroll']> {
  // Unpaid runs are left out, so a transfer merely prepared for payroll does not mark a bank row.
  const paid = sentPay(mcId).filter(({ isPaid }) => isPaid);
  return new Map(
    paid.flatMap(({ table, lines }) =>
      lines.map(({ transfer }) => [transfer, table === 'payroll_settlements' ? 'settlement' : 'payslip'] as const),
    ),
  );
}

/**
 * Each stored pair yields two entries, one per side, so either row finds its match. The stored
 * pairs are not limited to this company or period; the key lookup picks out what is needed.
 */
function pairedRows(mcId: number, from: string, to: string): Map<string, TxnVatInput['pair']> {
  const sides = sql<{ kind: 'own-bank' | 'inter-company'; bank: number; transferId: string }>(`
    WITH pairs AS (SELECT * FROM internal_transfers WHERE kind IN ('own-bank', 'inter-company'))
    SELECT kind, out_mc AS bank, out_transfer_id AS transferId FROM pairs UNION ALL SELECT kind, in_mc, in_transfer_id FROM pairs
  `).all();
  const pairs = new Map(sides.map(({ kind, bank, transferId }) => [txnKey(bank, transferId), kind]));
  // Written last on purpose: a key already held as 'inter-company' becomes 'own-bank', which turns
  // the reading from intra_group into own_transfer.
  for (const key of crossBankOwnTransfers(mcId, from, to)) pairs.set(key, 'own-bank');
  return pairs;
}

/**
 * Either the account or the name is enough. Both sides of each comparison go through the same
 * normalising, compactIban or personKey, and must keep doing so to match.
 */
function employeeTest(mcId: number): (txn: TxnFacts) => boolean {
  const scope = scopeSql(mcId);
  const employees = sql<{ name: string; iban: string | null }>(
    `SELECT employee_name AS name, employee_iban AS iban FROM payroll_contracts WHERE ${scope.sql}`,
  ).all(...scope.args);
  const ibans = new Set(employees.map(({ iban }) => compactIban(iban)).filter((iban) => iban.length >= SHORTEST_IBAN));
  const names = new Set(employees.map(({ name }) => personKey(name)).filter((name) => name.length >= SHORTEST_NAME));
  return (txn) => ibans.has(compactIban(txn.partnerAccount)) || names.has(personKey(txn.partnerName));
}

/**
 * Without a status the whole result is null, so a rule left in the detail is not read and cannot
 * put the row on the own-funds list.
 */
function complianceOf(row: TypedRow): TxnVatInput['compliance'] {
  if (!row.compliance_status) return null;
  const rule = textOrNull(record(parseJson(row.compliance_detail)).rule);
  return { status: row.compliance_status, rule, source: row.compliance_source };
}

function overrideOf({
  override_type: type,
  override_reason: reason,
  override_by: by,
}: TypedRow): TxnVatInput['override'] {
  // A stored type that TYPE_RULES does not know counts as no override, and the row is read by the
  // other rules.
  return isKeyOf(type, TYPE_RULES) ? { type, reason, by } : null;
}

/** Gathers once what the company's rows of a period are read against. */
function classifierOf(mcId: number, from: string, to: string): (row: TypedRow) => TxnVatClassification {
  // Documents, payroll, pairs and employees are looked up from the primary bank, even when the
  // caller asks for another one. The reading itself keeps the id of the bank that booked the row.
  const primary = primaryOf(mcId);
  const documentsOf = vatDocumentFinder(primary, from, to);
  const banks = indexBy(companyBanks(primary), ({ id }) => id);
  const payroll = payrollMarks(primary);
  const pairs = pairedRows(primary, from, to);
  const isEmployee = employeeTest(primary);
  return (row) => {
    const { managed_client_id: bank, transfer_id: transferId } = row;
    const key = txnKey(bank, transferId);
    const txn = txnFactsOf(row.data);
    // Payroll is tried under the row's own id and then under the id that transferOfRow derives
    // from it. A missing amount is passed on as 0.
    const reading = classifyTxnVat({
      mcId: bank,
      transferId,
      date: row.date,
      amount: row.amount ?? 0,
      currency: row.currency,
      direction: oneOf(row.direction, ['in', 'out', 'neutral']),
      category: row.category,
      categorySource: row.category_source,
      compliance: complianceOf(row),
      txn,
      documents: documentsOf(key, row.direction),
      payroll: payroll.get(transferId) ?? payroll.get(transferOfRow(transferId)) ?? null,
      pair: pairs.get(key) ?? null,
      counterpartyIsEmployee: isEmployee(txn),
      override: overrideOf(row),
    });
    return { ...reading, ref: namespacedId(banks.get(bank)?.connection_uid, transferId, bank === primary) };
  };
}

/** What the company's banks booked in a period, both days included, by date and then transfer id. */
export function* classifyCompanyTxns(mcId: number, from: string, to: string): Steps<TxnVatClassification[]> {
  const scope = scopeSql(mcId);
  // The placeholders are bound as the scope's arguments, then from and to; a further condition
  // with a placeholder must keep that order.
  const query = `${TYPED_ROWS}
    WHERE ${scope.sql} AND date BETWEEN ? AND ?${hasLeftSql(scope.args)} ORDER BY date, transfer_id`;
  const rows = sql<TypedRow>(query).iterate(...scope.args, from, to);
  return yield* mapInSteps(rows, ROWS_PER_STEP, classifierOf(mcId, from, to));
}

/** Hands over one bank's rows of a period, each as it is classified. */
export function* classifyBankTxns(
  mcId: number,
  from: string,
  to: string,
  take: (row: TxnVatClassification) => void,
): Steps {
  // The lookups are built once, before the first row is read. The query below sets no order, so
  // take must not count on dates arriving in sequence.
  const classify = classifierOf(mcId, from, to);
  const rows = sql<TypedRow>(`${TYPED_ROWS} WHERE managed_client_id = ? AND date BETWEEN ? AND ?`).iterate(
    mcId,
    from,
    to,
  );
  yield* eachInSteps(rows, ROWS_PER_STEP, (row) => take(classify(row)));
}

/** Sets a person's type for a row of this bank; without a type it clears it. */
export function setTxnType(
  mcId: number,
  transferId: string,
  type: string | null,
  reason: string | null,
  by: string | null,
): void {
  if (!type) {
    sql('DELETE FROM vat_txn_overrides WHERE managed_client_id = ? AND transfer_id = ?').run(mcId, transferId);
  } else {
    // Checked before anything is written, so an unknown type leaves the earlier choice in place
    // and marks nothing as changed. The clip keeps a long value from flooding the message.
    if (!isKeyOf(type, TYPE_RULES)) throw new Error(`Unknown VAT type: ${clip(type, 60)}`);
    sql(`
      INSERT OR REPLACE INTO vat_txn_overrides (managed_client_id, transfer_id, type, reason, set_by, updated_at)
      VALUES (?, ?, ?, ?, ?, CURRENT_TIMESTAMP)
    `).run(mcId, transferId, type, reason, by);
  }
  // Reached after setting and after clearing alike, since both can change how the row reads.
  markDirtyLazy(mcId, 'vat');
}
