/** Everybody's pay, whether a payslip or a payroll company's settlement is paid for it. */
import { scopeSql } from '#core/store/companies';
import { sql } from '#core/store/db';
import { isDay } from '#shared/days';
import { compactIban } from '#shared/iban';
import type { PaymentDraft } from '#shared/payment-draft';
import type { Table } from '../paid';

export interface Pay {
  table: Table;
  id: number;
  period: string;
  ref: string | null;
  documentId: number | null;
  cents: number;
  currency: string;
  /** As its paper names them. */
  payee: string | null;
  iban: string | null;
  /** As they are called, and where they bank, by now. */
  name: string | null;
  account: string | null;
  status: 'computed' | 'issued' | 'paid';
  transferId: string | null;
  /** Whoever knows it to be paid may know more: it was sent by the app, or what would tell of the payment is not here. */
  isGiven: number;
  /** Whether it counts as paid by whatever was paid, since somebody has said that nothing more is owed. */
  isRestDropped: number;
  /** Whether the month is approved. */
  isApproved: number;
}

type Payee = Pick<PaymentDraft, 'beneficiaryIban' | 'sourceInvoiceId'>;

export interface SentPay extends Pay {
  /** What is left to pay. */
  owed: number;
  /** What of it no certain payment has paid. */
  open: number;
  /** What of it was certainly paid otherwise than from the app. */
  byHand: number;
  /** Whether it is certain that all of it was paid. */
  isPaid: boolean;
  /** What of it each transfer has paid, by the names that the banks give that. */
  lines: { transfer: string; cents: number }[];
  /** The transfers that were advances on it, and so paid nothing of what these leave. */
  advances: string[];
}

/** The log tells of a person's new account at once, and the vault brings it minutes later. */
const HEARD_ACCOUNT = `(
  SELECT heard.body ->> '$.iban' FROM payroll_employees AS person
  JOIN record_sync_state AS state ON state.managed_client_id = person.managed_client_id
    AND state.kind = 'payroll_employee' AND state.local_id = CAST(person.id AS TEXT)
  JOIN records AS heard ON heard.record_id = state.record_id AND heard.deleted_at ISNULL
  WHERE person.id = contract.employee_id AND person.iban = employee_iban AND heard.body ->> '$.updated_at' > person.updated_at
)`;

/** A payroll company is paid its settlement, with taxes and fees, and not its people's net pay. */
export function payOf(mcId: number): Pay[] {
  const banks = scopeSql(mcId, 'txn.managed_client_id');
  const pay = sql<Pay>(`
    SELECT "table", pay.id, run.period, ref, document_id AS documentId, cents, upper(pay.currency) AS currency, pay.status,
      transfer_id AS transferId, run.status = 'approved' AS isApproved,
      iif(json_valid(parsed_json), parsed_json ->> '$.vendor.name', NULL) AS payee,
      iif(json_valid(parsed_json), parsed_json ->> '$.vendor.iban', NULL) AS iban, name, account,
      pay.status = 'paid' AND transfer_id ISNULL AS isRestDropped,
      pay.status = 'paid' AND transfer_id NOTNULL AND (payment_id NOTNULL
        OR document_id ISNULL OR document_id NOT IN (SELECT invoice_id FROM document_links UNION SELECT invoice_id FROM document_decisions)
        OR NOT EXISTS (SELECT 1 FROM bank_transactions AS txn WHERE txn.transfer_id = pay.transfer_id AND ${banks.sql})
        OR EXISTS (
          SELECT 1 FROM outgoing_payments AS payment
          WHERE source_invoice_id = document_id AND payment.status NOT IN ('failed', 'cancelled')
            AND round(payment.amount * 100) >= cents AND payment.currency = upper(pay.currency)
        )) AS isGiven
    FROM payroll_runs AS run JOIN (
      SELECT 'payroll_payslips' AS "table", slip.id, run_id, net_cents AS cents, slip.currency, slip.status, ref, document_id,
        payment_id, transfer_id, employee_name AS name, coalesce(${HEARD_ACCOUNT}, employee_iban) AS account
      FROM payroll_payslips AS slip LEFT JOIN payroll_contracts AS contract ON contract.id = contract_id
      WHERE settlement_id ISNULL OR settlement_id NOT IN (SELECT id FROM payroll_settlements)
      UNION ALL
      SELECT 'payroll_settlements', owed.id, run_id, total_cents, owed.currency, status, ref, document_id, payment_id,
        transfer_id, name, iban
      FROM payroll_settlements AS owed LEFT JOIN payroll_providers AS provider ON provider.id = provider_id
    ) AS pay ON pay.run_id = run.id LEFT JOIN parsed_invoices AS document ON document.id = document_id
    WHERE run.managed_client_id = ? AND (run.status = 'approved' OR pay.status <> 'computed')
    ORDER BY run.period, ref, pay.id
  `).all(...banks.args, mcId);
  return pay.filter(({ period }) => isDay(`${period}-01`));
}

/** Whether it goes to somebody whom payroll pays. */
export function isToPayee(mcId: number, { beneficiaryIban, sourceInvoiceId }: Payee): boolean {
  const named = compactIban(beneficiaryIban);
  return payOf(mcId).some(
    ({ documentId, account, iban }) =>
      (documentId !== null && documentId === sourceInvoiceId) ||
      (named && [account, iban].map(compactIban).includes(named)),
  );
}

/**
 * Whose payment would go to another account than payroll has for them by now. Their papers tell which accounts they had, so
 * that holds for an advance, too.
 */
export function paidElsewhere(mcId: number, { beneficiaryIban, sourceInvoiceId }: Payee): Pay | null {
  const named = compactIban(beneficiaryIban);
  const pay = named ? payOf(mcId).filter(({ account }) => account) : [];
  const own = pay.find(({ documentId }) => documentId !== null && documentId === sourceInvoiceId);
  const isTheirs = ({ account }: Pay) => compactIban(account) === named;
  if (own) return isTheirs(own) ? null : own;
  return (!pay.some(isTheirs) && pay.findLast(({ iban }) => compactIban(iban) === named)) || null;
}
