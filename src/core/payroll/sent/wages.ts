/** The lines of the bank that are wages, or may be, before anybody has said whom they paid. */
import { isKeptOff } from '#core/documents/links/decisions';
import { IS_WAGES_PAPER } from '#core/documents/rights';
import { isGratuity, isTax } from '#core/ledger/categorize/rules';
import { type LedgerPayment, paymentsWhere } from '#core/payments/earlier/ledger';
import { sql } from '#core/store/db';
import { paymentWords } from '#shared/bank-records';
import { addMonths, endOfMonth } from '#shared/days';
import { isOfSum, isWith } from './money';
import type { Pay, SentPay } from './pay';

/** A smaller part of somebody's pay repays their taxis and tools, unless the line says that it is an advance. */
const LEAST_PART = 0.1;
const ADVANCE = /\b(advance|avance|acompte|acconto|anticipo|vorschuss|voorschot|akontacij[ae]|predujam|avans)\b/i;

export function isPartOfPay(amount: number, pay: number, words = ''): boolean {
  return amount > pay * LEAST_PART || ADVANCE.test(words);
}

/** By which part a payroll company's own invoice may differ from its settlement. */
const INVOICE_DIFFERS = 0.25;

const plain = (account: string) => `upper(replace(replace(${account}, ' ', ''), '-', ''))`;

const PROVIDERS = `SELECT ${plain('iban')} FROM payroll_providers WHERE iban <> ''
  UNION ALL SELECT ${plain('name')} FROM payroll_providers`;

/**
 * Whether a line goes to one of these accounts or names. The name is enough, since people change their bank, and some banks tell no
 * account.
 */
const goesTo = (payees: string) => `iif(json_valid(txn.data), ${plain("txn.data ->> '$.partnerAccount'")} IN (${payees})
  OR ${plain("txn.data ->> '$.partnerName'")} IN (${payees}), NULL)`;

/** Whatever goes to the crew may be pay: it may not have been filed as such yet, or have been filed wrongly. */
const WAGES = `(txn.category = 'Payroll & crew' OR ${goesTo(`
  SELECT ${plain('employee_iban')} FROM payroll_contracts WHERE employee_iban <> ''
  UNION ALL SELECT ${plain('employee_name')} FROM payroll_contracts UNION ALL ${PROVIDERS}`)})`;

/** Nobody has said what the line was for, and the app couldn't tell. */
const IS_UNFILED = `(coalesce(txn.category, 'Other') = 'Other' AND txn.category_source IS NOT 'manual')`;

/**
 * A pass may take one month's pay for the next. So a payslip that is tied to a line tells whom that paid only if a person has tied
 * it, the line bears the payslip's number, or the app has sent it.
 */
const IS_KNOWN = `(link.created_by = 'manual' OR instr(txn.data, document.invoice_number)
  OR EXISTS (SELECT 1 FROM outgoing_payments WHERE source_invoice_id = document.id))`;

/** Whether the line is tied to such a paper. A bank's confirmation of the payment says nothing of whom it paid. */
const isTiedTo = (paper: string) => `EXISTS (
  SELECT 1 FROM document_links AS link JOIN parsed_invoices AS document ON document.id = link.invoice_id
  WHERE link.managed_client_id = txn.managed_client_id AND link.transfer_id = txn.transfer_id AND link.status = 'active'
    AND link.role <> 'payment_proof' AND ${paper})`;

/**
 * An invoice shows that a line was no pay. Payslips don't, nor do scans of them or those in whose place another device's stands.
 */
const HAS_INVOICE = isTiedTo(`document.document_type IS NOT 'payslip' AND NOT ${IS_WAGES_PAPER}`);

/** Whether the line is known to have paid none of these payslips and settlements. */
const isWithout = (pay: string) =>
  `NOT ${isTiedTo(`${IS_KNOWN} AND document.id IN (
  SELECT document_id FROM payroll_payslips WHERE ${pay} UNION ALL SELECT document_id FROM payroll_settlements WHERE ${pay})`)}`;

/** Some lines are filed as crew pay, but their words say that they were a tax or a gratuity. These are left out. */
function wagesWhere(mcId: number, condition: string, ...args: unknown[]): LedgerPayment[] {
  return paymentsWhere(mcId, condition, ...args).filter(({ txn }) => !isTax(txn) && !isGratuity(paymentWords(txn)));
}

/**
 * The wages that nobody has tied to their pay. A payroll company's own invoice may be tied to one, as it asks for what its
 * settlement does.
 */
export function unmatchedWages(mcId: number, sincePeriod: string): LedgerPayment[] {
  const isPay = `(NOT ${HAS_INVOICE} OR ${goesTo(PROVIDERS)})`;
  const unmatched = `txn.date >= ? AND ${WAGES} AND ${isWithout('true')} AND ${isPay}`;
  return wagesWhere(mcId, unmatched, `${sincePeriod}-01`);
}

/** Whether somebody has said that the line is for something else. */
export function isTakenOff({ documentId }: Pay, line: LedgerPayment): boolean {
  return documentId !== null && isKeptOff(documentId, line.mcId, line.key);
}

/**
 * What may have been a part of this pay: it went to the payee by the end of the next month, and is filed as pay, not filed at all,
 * or just as much as is owed. A pass may have tied it to something else. An advance is among them only if it is as much as all that
 * is owed.
 */
export function perhapsPay(mcId: number, pay: SentPay, advances: ReadonlySet<string>): LedgerPayment[] {
  const filed = `txn.date >= ? AND txn.date <= ? AND ${isWithout("status = 'paid'")}
    AND (txn.category = 'Payroll & crew' OR ${IS_UNFILED} OR round(-txn.amount * 100) = ?)
    AND (NOT ${HAS_INVOICE} OR abs(txn.amount / ? + 1) < ?)`;
  const until = endOfMonth(addMonths(`${pay.period}-01`, 1));
  const whole = pay.cents / 100;
  const sent = wagesWhere(mcId, filed, `${pay.period}-01`, until, pay.owed, whole, INVOICE_DIFFERS);
  const isPart = ({ amount, txn }: LedgerPayment) => isPartOfPay(amount, whole, paymentWords(txn));
  const isOther = (line: LedgerPayment) => isTakenOff(pay, line) || (advances.has(line.key) && !isOfSum(pay, line));
  return sent.filter((line) => isPart(line) && isWith(pay, line) && !isOther(line));
}

/** Whether a person or a rule has filed the line as something else, such as cash for the yacht or a guest's gratuity. */
export function isFiledOtherwise({ mcId, key }: LedgerPayment): boolean {
  const filed = `SELECT 1 FROM bank_transactions WHERE managed_client_id = ? AND transfer_id = ?
    AND category <> 'Payroll & crew' AND category_source NOT IN ('ai', 'cache')`;
  return sql(filed).get(mcId, key) !== undefined;
}
