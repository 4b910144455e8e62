/** The rules that say whether one transaction is documented. */

import { isOwnAccountMove, normString } from '#core/ledger/categorize/rules';
import type { TransactionRow } from '#core/ledger/transactions';
import { type BankTransaction, type ComplianceStatus, isUnfunded } from '#shared/bank-records';
import { FEE_EXEMPT_CATEGORIES, FUNDING_CATEGORIES } from '#shared/categories';
import { sumBy } from '#shared/collections';
import { round6 } from '#shared/money';
import { isSpending } from '#shared/spending';
import { isOneOf } from '#shared/values';
import type { VatInvoiceVerdict } from '../links/verdict';
import type { LinkRole } from '../rows';
import { compactAccount, type OwnFundsContext } from './own-funds';

export interface ComplianceDetail {
  rule?: string;
  covered?: number;
  required?: number;
  missingRoles?: LinkRole[];
  peerClientLabel?: string;
}

export interface Decision {
  status: ComplianceStatus;
  detail: ComplianceDetail;
}

/** An active link, with what its document says. */
export interface Cover {
  role: LinkRole;
  allocated: number | null;
  /** In the payment's currency, as far as the day's rate is known. */
  total: number | null;
  verdict: VatInvoiceVerdict;
  /** The link's verification failed, or more of the document is allocated than it is worth. */
  failed: boolean;
  hasHighDiscrepancy: boolean;
}

/** All that the rules read of the bank's record. */
export const TXN_FACTS = [
  'partnerName',
  'merchant',
  'partnerAccount',
  'sameProfile',
  'type',
  'typeLabel',
  'narrative',
  'reference',
  'state',
  'fee',
] as const;

export type TxnFacts = Partial<Pick<BankTransaction, (typeof TXN_FACTS)[number]>>;

export interface Case {
  row: Pick<TransactionRow, 'amount' | 'direction' | 'wallet_kind' | 'category' | 'category_source'>;
  /** Null when the stored record cannot be read. */
  txn: TxnFacts | null;
  covers: readonly Cover[];
  isOwnBankTransfer: boolean;
  /** By its sum and day it brought a charterer's advance. */
  isAdvance: boolean;
}

/** Whether `amount` is above `limit` by more than the tolerance of `basis`. Rounding keeps the boundary itself inside. */
function exceeds(amount: number, limit: number, basis: number): boolean {
  return round6(amount - limit - Math.max(0.01, basis * 0.005)) > 0;
}

export function isOverAllocated(allocated: number, total: number): boolean {
  return exceeds(allocated, Math.abs(total), Math.abs(total));
}

function ownFunds(rule: string, peerClientLabel?: string): Decision {
  return { status: 'exempt_own_funds', detail: { rule, peerClientLabel } };
}

/**
 * Between two companies too, a purchase or a sale has an invoice. Only a person can say that it is one: what the merchant is
 * known for would hold for its loans as well.
 */
function isTrade({ category, category_source }: Case['row']): boolean {
  if (category_source !== 'manual' || category === 'Other') return false;
  return category === 'Charter & revenue' || isSpending({ category });
}

function counterpartyExemption(row: Case['row'], txn: TxnFacts, own: OwnFundsContext): Decision | null {
  const account = compactAccount(txn.partnerAccount);
  const kind = own.accounts.get(account);
  if (kind !== undefined) return ownFunds(kind);
  const peer = own.groupAccounts.get(account);
  if (peer !== undefined && !isTrade(row)) return ownFunds('intra-group', peer);
  if (own.names.length === 0) return null;
  const name = normString(txn.partnerName || txn.merchant);
  const named = own.names.find(({ pattern }) => name.includes(pattern));
  return named ? ownFunds(named.kind) : null;
}

const CHARTERERS_MONEY: Decision = { status: 'not_required', detail: { rule: 'charterers-money' } };

function exemption({ row, txn, covers, isOwnBankTransfer, isAdvance }: Case, own: OwnFundsContext): Decision | null {
  if (row.direction !== 'in' && row.direction !== 'out') return { status: 'not_required', detail: { rule: 'neutral' } };
  if (isOwnBankTransfer) return ownFunds('own-bank');
  // It settles the charter's own statement, and nobody sends an invoice for it.
  if (row.direction === 'out' && row.category === 'Charter & revenue') return CHARTERERS_MONEY;
  if (isOneOf(row.category, FEE_EXEMPT_CATEGORIES)) return { status: 'exempt_fee', detail: { rule: row.category } };
  const isStructuralMove = row.category === 'Internal transfer' && row.category_source === 'structural';
  if (isStructuralMove || (txn && isOwnAccountMove(txn))) return ownFunds('internal');
  const ofTheirs = txn && counterpartyExemption(row, txn, own);
  // Whoever linked an invoice to it knows better.
  if (ofTheirs || covers.length > 0) return ofTheirs;
  if (isAdvance) return CHARTERERS_MONEY;
  // Not everybody's Mac has the owner's own company, by whose accounts the others know it. Only the category says so here, and a
  // kind of counterparty as the rule would settle the VAT, too.
  return row.direction === 'in' && isOneOf(row.category, FUNDING_CATEGORIES) ? ownFunds(row.category) : null;
}

/** How far a link can be relied on. A payslip is no VAT invoice and need not be one. A refund's own paper is a credit note. */
function standing({ role, verdict }: Cover, direction: Case['row']['direction']): VatInvoiceVerdict {
  if (role === 'payslip') return 'valid';
  const isRefund = role === 'credit_note' && direction === 'in';
  return role === 'invoice' || role === 'receipt' || isRefund ? verdict : 'invalid';
}

function coverage(covers: readonly Cover[], required: number): number {
  const shareOf = ({ allocated, total }: Cover) =>
    allocated === null ? Math.min(Math.abs(total ?? required), required) : Math.abs(allocated);
  return round6(sumBy(covers, shareOf));
}

function rolesWanted(row: Case['row']): LinkRole[] {
  return [row.wallet_kind === 'card' ? 'receipt' : 'invoice'];
}

function missing(row: Case['row'], required: number): Decision {
  return { status: 'missing', detail: { missingRoles: rolesWanted(row), covered: 0, required } };
}

function documentation({ row, txn, covers }: Case): Decision {
  const required = Math.abs(row.amount ?? 0);
  // Most of a long ledger has no document at all.
  if (covers.length === 0 && exceeds(required, 0, required)) {
    return isUnfunded(txn?.state) ? { status: 'not_required', detail: { rule: 'unfunded' } } : missing(row, required);
  }
  const withStanding = (wanted: VatInvoiceVerdict) =>
    covers.filter((cover) => standing(cover, row.direction) === wanted);
  const [awaiting, toCheck] = [withStanding('pending'), withStanding('review')];
  const covered = coverage(withStanding('valid'), required);
  const unsettled = coverage([...awaiting, ...toCheck], required);
  // Wise adds its fee to what the invoice asks.
  const billed = required - (txn?.fee?.amount ?? 0);
  const suffices = (amount: number) => !exceeds(billed, amount, required);
  const unverified = (rule: string): Decision => ({ status: 'unverified', detail: { rule, covered, required } });

  if (covers.some((cover) => cover.failed)) return unverified('verification-failed');
  if (suffices(covered)) {
    if (covers.some((cover) => cover.hasHighDiscrepancy)) return unverified('ai-discrepancy');
    if (exceeds(covered, required, required)) return unverified('over-covered');
    return { status: 'complete', detail: { covered, required } };
  }
  if (suffices(covered + unsettled)) return unverified(awaiting.length > 0 ? 'fiscal-unverified' : 'fiscal-review');

  const hasCoverage = covered + unsettled > 0;
  if (hasCoverage || covers.some((cover) => cover.role === 'proforma')) {
    const rule = hasCoverage ? 'under-covered' : 'proforma-only';
    return { status: 'partial', detail: { rule, covered, required, missingRoles: rolesWanted(row) } };
  }
  return missing(row, required);
}

export function decide(facts: Case, own: OwnFundsContext): Decision {
  return exemption(facts, own) ?? documentation(facts);
}
