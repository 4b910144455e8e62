/** What a company has already, for its import's lines to be compared with. */
import { eachInSteps, type Steps } from '#core/base/steps';
import { eachStored } from '#core/ledger/transaction-lists';
import { listBills } from '#core/payments/bills/client';
import { toPayOn } from '#core/payments/bills/client/remembered';
import { companyBanks, scopeSql } from '#core/store/companies';
import { reportedKind } from '#core/store/companies/connections';
import { sql } from '#core/store/db';
import { bankName } from '#shared/bank-kinds';
import type { BankTransaction } from '#shared/bank-records';
import type { BillRow } from '#shared/bills/row';
import { SECOND_MS } from '#shared/days';
import { round2 } from '#shared/money';
import { compareText } from '#shared/text';
import { txnKey } from '#shared/txn-key';
import type { HeldDocument } from '../candidates/duplicates';
import type { Payment } from '../candidates/payments';

/** The part of a stored transaction that the import needs: a whole ledger is kept of them. */
export interface LedgerPayment extends Payment {
  /** Its key, "<managed-client id>:<transfer id>". */
  key: string;
  /** The company's bank that it went through. */
  ownBankName: string;
}

const BILLS_TIMEOUT_MS = 8 * SECOND_MS;
const MOST_BILL_PAGES = 200;

/** What the other side paid or got. Revolut takes its fee beside the amount that it books, and other banks within it. */
function withoutFee({ amount, currency, direction, fee }: BankTransaction, kind: string | null): number {
  if (!fee || fee.currency !== currency || direction !== 'out' || kind === 'revolut') return amount;
  return round2(Math.sign(amount) * (Math.abs(amount) - fee.amount));
}

/** It grows when a bank is read. */
export function countPayments(mcId: number): number {
  const scope = scopeSql(mcId);
  const query = `SELECT count(*) FROM bank_transactions WHERE ${scope.sql}`;
  return (
    sql<number>(query)
      .pluck()
      .get(...scope.args) ?? 0
  );
}

/** Every bank's transactions, newest first. */
export function* readPayments(mcId: number): Steps<LedgerPayment[]> {
  const stored: { payment: LedgerPayment; at: string }[] = [];
  const banks = companyBanks(mcId);
  for (const bank of banks) {
    const ownBankName = bankName(reportedKind(bank));
    yield* eachInSteps(eachStored(bank.id), 500, (txn) => {
      const { id, date, currency, direction, partnerName, merchant, narrative, reference, typeLabel } = txn;
      // Without its bank's id nothing can be linked to it.
      if (id === null) return;
      const names = { partnerName, merchant, narrative, reference, typeLabel };
      const amount = withoutFee(txn, bank.bank_kind);
      const payment = { key: txnKey(bank.id, id), id, date, amount, currency, direction, ...names, ownBankName };
      stored.push({ payment, at: `${date ?? ''} ${txn.time ?? ''}` });
    });
  }
  if (banks.length > 1) stored.sort((one, other) => compareText(other.at, one.at));
  return stored.map(({ payment }) => payment);
}

/**
 * The company's bills in every state, as far as the service answers, and whether it did. None when To Pay is known to be off.
 */
export async function readBills(mcId: number): Promise<{ bills: BillRow[]; isAnswered: boolean }> {
  const bills: BillRow[] = [];
  if (toPayOn(mcId) === false) return { bills, isAnswered: true };
  let cursor: string | null = null;
  for (let page = 0; page < MOST_BILL_PAGES; page++) {
    const answer = await listBills(mcId, { state: 'all', cursor }, BILLS_TIMEOUT_MS);
    if (!answer.ok) return { bills, isAnswered: answer.off === true };
    bills.push(...answer.bills);
    cursor = answer.cursor;
    if (!cursor) break;
  }
  return { bills, isAnswered: true };
}

/** The day of the first known payment. */
export function firstPaymentDay(mcId: number): string | null {
  const scope = scopeSql(mcId);
  const find = sql<string | null>(`SELECT min(date) FROM bank_transactions WHERE ${scope.sql}`).pluck();
  return find.get(...scope.args) ?? null;
}

type HeldRow = Omit<HeldDocument, 'hasFile' | 'linked'> & { hasFile: number; linked: number };

/** Every document of the company. Only imported ones have a category of their own, so the other readings stay unparsed. */
export function readHeld(mcId: number): HeldDocument[] {
  const scope = scopeSql(mcId, 'doc.managed_client_id');
  const rows = sql<HeldRow>(`
    SELECT id, vendor_name AS vendor, invoice_number AS number, total, currency, issue_date AS date, due_date AS due,
      vat_amount AS vat, content_sha256 AS sha, file_hash AS fileHash, external_ref AS ref, source,
      iif((instr(parsed_json, '"import"') OR instr(parsed_json, '"dext"')) AND json_valid(parsed_json),
        coalesce(parsed_json ->> '$.import.category', parsed_json ->> '$.dext.category'), NULL) AS category,
      coalesce(file_path, '') <> '' AND download_status IS 'ok' AS hasFile,
      coalesce(linked_transfer_id, '') <> '' OR EXISTS (
        SELECT 1 FROM document_links AS link WHERE link.invoice_id = doc.id AND link.status = 'active'
      ) AS linked
    FROM parsed_invoices AS doc WHERE ${scope.sql} ORDER BY id
  `).all(scope.args);
  return rows.map((row) => ({ ...row, hasFile: row.hasFile === 1, linked: row.linked === 1 }));
}

/** The keys of the company's payments that have an invoice or receipt. */
export function documentedKeys(mcId: number): Set<string> {
  const scope = scopeSql(mcId);
  const query = `
    SELECT managed_client_id || ':' || transfer_id FROM document_links
    WHERE ${scope.sql} AND status = 'active' AND role IN ('invoice', 'receipt')`;
  return new Set(sql<string>(query).pluck().all(scope.args));
}
