/** A period's bank rows, summed by what they are for VAT. */
import { groupsOf } from '#shared/collections';
import { HALF_CENT, round2 } from '#shared/money';
import { supplierKey } from '#shared/supplier-names';
import { compareText } from '#shared/text';
import type { VatType } from '#shared/vat-words';
import type { TxnVatClassification } from '../bank-rows/record';
import { MISSING, type Movements, type OutsideFlow } from './record';

type Row = TxnVatClassification;

/** For these types the run shows from whom the money came, or to whom it went. */
const FLOW_TYPES: ReadonlySet<VatType> = new Set([
  'intra_group',
  'capital_contribution',
  'owner_funding',
  'owner_withdrawal',
  'dividend',
  'shareholder_loan',
  'director_loan',
  'intercompany_loan',
  'loan',
  'own_funds',
  'deposit',
  'apa',
  'insurance_claim',
  'unknown',
]);

/**
 * Rows without a currency form a group of their own under `MISSING`, so they are never added to a
 * sum in a known one.
 */
const currencyOf = (row: Row) => row.currency ?? MISSING;
const counterpartyOf = (row: Row) => row.counterparty ?? MISSING;
/**
 * Any value other than 'in' or 'out' becomes 'none', which keeps such rows apart in `byType`
 * instead of passing them off as incoming or outgoing.
 */
const directionOf = ({ direction }: Row) => (direction === 'in' || direction === 'out' ? direction : 'none');

/**
 * Sums sizes, not a balance: -50 and 20 give 70, so rows must be split by direction first where
 * that matters. Rounding after each step keeps binary fractions from piling up. No rows give 0, on
 * which a flow in one direction relies.
 */
function amountOf(rows: Row[]): number {
  return rows.reduce((total, row) => round2(total + Math.abs(row.amount)), 0);
}

/**
 * The rows must already share a currency, since only the first one's is read.
 */
function tally(rows: [Row, ...Row[]]) {
  return { currency: currencyOf(rows[0]), count: rows.length, amount: amountOf(rows) };
}

/** Whether a purchase has no document. Sales without an invoice are left out, as the run names them separately. */
function lacksDocument({ scope, documented, type, direction, amount }: Row): boolean {
  // A sale is excused only when the money comes in. One that goes out still counts as lacking its
  // document.
  if (type === 'payroll_settlement' || (type === 'sale' && direction === 'in')) return false;
  return scope === 'supply' && !documented && Math.abs(amount) >= HALF_CENT;
}

/**
 * The name shown is that of the group's first row, as names with the same key are merged. Flows
 * are ordered by both directions together, so 100 in and 80 out comes before 150 in. Currencies
 * are not converted for this.
 */
function outsideFlows(rows: Row[]): OutsideFlow[] {
  const traced = rows.filter(({ type }) => FLOW_TYPES.has(type));
  return groupsOf(traced, (row) => [row.type, supplierKey(row.counterparty), currencyOf(row)])
    .map((flow) => ({
      type: flow[0].type,
      counterparty: counterpartyOf(flow[0]),
      currency: currencyOf(flow[0]),
      inflow: amountOf(flow.filter(({ direction }) => direction === 'in')),
      outflow: amountOf(flow.filter(({ direction }) => direction === 'out')),
      count: flow.length,
    }))
    .sort((a, b) => b.inflow + b.outflow - (a.inflow + a.outflow));
}

export function movementsOf(rows: Row[]): Movements {
  // Each scope needs its key here, as counting up a missing one would give NaN.
  const byScope = { supply: 0, exempt: 0, outside: 0, review: 0 };
  for (const { scope } of rows) byScope[scope]++;
  const byType = groupsOf(rows, (row) => [row.type, directionOf(row), currencyOf(row)])
    .map((group): Movements['byType'][number] => ({
      type: group[0].type,
      direction: directionOf(group[0]),
      ...tally(group),
    }))
    .sort((a, b) => compareText(a.type, b.type) || compareText(a.direction, b.direction));
  // These parts overlap: a row in `outsideFlows` is also in `byType`, so their amounts must not be
  // added up.
  return {
    count: rows.length,
    byScope,
    byType,
    undocumentedSupplies: groupsOf(rows.filter(lacksDocument), (row) => [currencyOf(row)]).map(tally),
    toType: byScope.review,
    outsideFlows: outsideFlows(rows),
  };
}
