/** Everybody's pay: their payslips and, for those whom a payroll company pays, its settlements. */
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
  /** The payee and the account that its paper names. */
  payee: string | null;
  iban: string | null;
  /** What payroll has by now as their name and account. */
  name: string | null;
  account: string | null;
  status: 'computed' | 'issued' | 'paid';
  transferId: string | null;
  /**
   * Set where it counts as paid whatever the lines here say: the app has sent it, or what would tell of its payment is not here.
   */
  isGiven: number;
  /** Whether somebody has said that nothing more is owed. Then it counts as paid, however much of it was. */
  isRestDropped: number;
  /** Whether the month is approved. */
  isApproved: number;
}

type Payee = Pick<PaymentDraft, 'beneficiaryIban' | 'sourceInvoiceId'>;

export interface SentPay extends Pay {
  /** What is left to pay. */
  owed: number;
  /** The part that no certain payment has paid. */
  open: number;
  /** The part that was certainly paid, but not from the app. */
  byHand: number;
  /** Whether it is certain that all of it was paid. */
  isPaid: boolean;
  /** How much of it each transfer has paid. These go by the names that the banks give them. */
  lines: { transfer: string; cents: number }[];
  /** The transfers that were advances on it. The payslip has taken these off already, so they pay nothing of its net pay. */
  advances: string[];
}

/**
 * A colleague's change of somebody's account. The log tells of it at once, and the vault brings the contract itself minutes later.
 */
const HEARD_ACCOUNT = `(
  SELECT heard.body ->> '$.iban' FROM payroll_employees AS person
  JOIN record_sync_state AS state ON state.managed_client_id = person.managed_client_id
    AND state.kind = 'payroll_employee' AND state.local_id = CAST(person.id AS TEXT)
  JOIN records AS heard ON heard.record_id = state.record_id AND heard.deleted_at ISNULL
  WHERE person.id = contract.employee_id AND person.iban = employee_iban AND heard.body ->> '$.updated_at' > person.updated_at
)`;

/**
 * All pay that is approved or issued. Of people whom a payroll company pays, it has the settlement, which includes taxes and fees,
 * and not their payslips.
 */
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

/** Whether a payment goes to somebody whom payroll pays. */
export function isToPayee(mcId: number, { beneficiaryIban, sourceInvoiceId }: Payee): boolean {
  const named = compactIban(beneficiaryIban);
  return payOf(mcId).some(
    ({ documentId, account, iban }) =>
      (documentId !== null && documentId === sourceInvoiceId) ||
      (named && [account, iban].map(compactIban).includes(named)),
  );
}

/**
 * The pay that would go to another account than payroll has for that person by now. An advance is sent without a payslip, but
 * earlier papers tell which accounts somebody had, so it is found as well.
 */
export function paidElsewhere(mcId: number, { beneficiaryIban, sourceInvoiceId }: Payee): Pay | null {
  const named = compactIban(beneficiaryIban);
  const pay = named ? payOf(mcId).filter(({ account }) => account) : [];
  const own = pay.find(({ documentId }) => documentId !== null && documentId === sourceInvoiceId);
  const isTheirs = ({ account }: Pay) => compactIban(account) === named;
  if (own) return isTheirs(own) ? null : own;
  return (!pay.some(isTheirs) && pay.findLast(({ iban }) => compactIban(iban) === named)) || null;
}
