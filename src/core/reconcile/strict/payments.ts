/** The company's payments as one strict run sees them: found by amount, and each held by at most one document. */

import { unlinkedPayments } from '#core/documents/links/decisions';
import type { LinkRow } from '#core/documents/rows';
import { returnOfListed } from '#core/ledger/returned';
import { scopeSql } from '#core/store/companies';
import { sql } from '#core/store/db';
import type { CompanyTransaction } from '#shared/bank-records';
import { minBy } from '#shared/collections';
import { txnKey } from '#shared/txn-key';
import { billingOf } from '../billing';
import { AMOUNT_EPS, scoreCurrency, scoreDirection } from '../candidates';
import type { DocumentToMatch } from '../documents';
import { NEAR_LINKS } from '../near-links';
import { type Distance, distanceIn, seriesOf } from '../timing';

function cents(amount: number): number {
  return Math.round(Math.abs(amount) * 100);
}

/**
 * Which document holds each transaction, by `txnKey`. With `isFirm`, mere guesses with another amount are left out, since they give
 * way to a document that agrees exactly.
 */
export function loadClaims(mcId: number, { isFirm = false } = {}): Map<string, number> {
  const scope = scopeSql(mcId);
  const links = sql<Pick<LinkRow, 'managed_client_id' | 'transfer_id' | 'invoice_id'>>(`
    SELECT managed_client_id, transfer_id, invoice_id FROM document_links
    WHERE ${scope.sql} AND status = 'active' AND role IN ('invoice', 'receipt', 'payslip')
      ${isFirm ? `AND id NOT IN (SELECT id FROM (${NEAR_LINKS}))` : ''}
    ORDER BY id
  `).all(...scope.args);
  return new Map(links.map((link) => [txnKey(link.managed_client_id, link.transfer_id), link.invoice_id]));
}

/** The payments, by `txnKey`, that have a slip without its invoice or an invoice without a slip. */
export function loadHalves(mcId: number): Map<string, 'invoice' | 'receipt'> {
  const scope = scopeSql(mcId);
  const halves = sql<{ bank: number; transferId: string; role: 'invoice' | 'receipt' }>(`
    SELECT managed_client_id AS bank, transfer_id AS transferId, min(role) AS role FROM document_links
    WHERE ${scope.sql} AND status = 'active' AND role IN ('invoice', 'receipt')
    GROUP BY 1, 2 HAVING min(role) = max(role)
  `).all(...scope.args);
  return new Map(halves.map(({ bank, transferId, role }) => [txnKey(bank, transferId), role]));
}

/** The payments, by `txnKey`, that were made on a pro forma. */
export function loadDeposits(mcId: number): Set<string> {
  const scope = scopeSql(mcId);
  const links = sql<Pick<LinkRow, 'managed_client_id' | 'transfer_id'>>(
    `SELECT managed_client_id, transfer_id FROM document_links WHERE ${scope.sql} AND status = 'active' AND role = 'proforma'`,
  ).all(...scope.args);
  return new Set(links.map((link) => txnKey(link.managed_client_id, link.transfer_id)));
}

/** Leaves out payments that came back, if the payee was then paid anew. */
function withoutReturned(payments: CompanyTransaction[]): CompanyTransaction[] {
  const isRepeated = (txn: CompanyTransaction) =>
    payments.some(
      (other) => other !== txn && seriesOf(other) === seriesOf(txn) && (other.date ?? '') >= (txn.date ?? ''),
    );
  return payments.filter((txn) => !isRepeated(txn) || returnOfListed(txn) === null);
}

export class Payments {
  readonly #claims: Map<string, number>;
  readonly #byCents: Map<number, { txn: CompanyTransaction; place: number }[]>;
  readonly #unlinked: ReturnType<typeof unlinkedPayments>;
  readonly #distance: Distance;

  constructor(mcId: number, transactions: readonly CompanyTransaction[]) {
    this.#distance = distanceIn(transactions, billingOf(mcId, transactions));
    this.#unlinked = unlinkedPayments(mcId);
    const placed = transactions.map((txn, place) => ({ txn, place }));
    this.#byCents = Map.groupBy(placed, ({ txn }) => cents(txn.amount));
    this.#claims = loadClaims(mcId, { isFirm: true });
  }

  /** The free transactions of exactly the document's amount, currency and direction whose day fits, newest first. */
  exactCandidates(document: DocumentToMatch): CompanyTransaction[] {
    const total = Math.abs(document.total ?? 0);
    if (total === 0) return [];
    const exact = [-1, 0, 1]
      .flatMap((step) => this.#byCents.get(cents(total) + step) ?? [])
      .sort((one, other) => one.place - other.place)
      .map(({ txn }) => txn)
      .filter((txn) => txn.id !== null && Math.abs(Math.abs(txn.amount) - total) <= AMOUNT_EPS)
      .filter((txn) => scoreCurrency(document, txn) > 0 && scoreDirection(document, txn) > 0)
      .filter((txn) => this.isFreeFor(document.id, txn) && Number.isFinite(this.#distance(document, txn)));
    return withoutReturned(exact);
  }

  /**
   * The payment to link once the model has chosen one. The model tells businesses apart, but not one month's payment to them from
   * the next. So this is the nearest free payment of the same series.
   */
  nearestLike(document: DocumentToMatch, chosen: CompanyTransaction, candidates: readonly CompanyTransaction[]) {
    const alike = candidates.filter((txn) => seriesOf(txn) === seriesOf(chosen) && this.isFreeFor(document.id, txn));
    return minBy(alike, (txn) => this.#distance(document, txn));
  }

  distance(document: DocumentToMatch, txn: CompanyTransaction): number {
    return this.#distance(document, txn);
  }

  /** Whether no other document has the payment, and no person has taken this one off it. */
  isFreeFor(documentId: number, txn: CompanyTransaction): boolean {
    if (this.#unlinked.get(documentId)?.has(txnKey(txn.bankMc, txn.id))) return false;
    return (this.#claims.get(txnKey(txn.bankMc, txn.id)) ?? documentId) === documentId;
  }

  moveClaim(documentId: number, txn: CompanyTransaction): void {
    this.release(documentId);
    this.#claims.set(txnKey(txn.bankMc, txn.id), documentId);
  }

  release(documentId: number): void {
    for (const [key, holder] of this.#claims) if (holder === documentId) this.#claims.delete(key);
  }
}
