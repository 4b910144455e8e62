/** Money in, money out and their net by period, with movements between own accounts left out. */
import { compareText } from '#shared/text';
import type { StatementRow } from '../records';
import { countedRows, type Flow, flowOf, ownRows, returnedRows } from '../rows';
import { byCurrency } from '../vocabulary';
import { type Html, html } from './html';
import { flowCells, flowWords, hasMoney, table, totalCells, wideRow } from './tables';
import { UNDATED } from './vocabulary';

/**
 * One currency's table. Amounts in different currencies are not converted or added together.
 */
export interface CurrencyPnl {
  currency: string;
  /** Newest first, then the undated rows. */
  periods: { key: string; flow: Flow }[];
  /**
   * Taken from the currency's counted rows as a whole, not added up from the periods.
   */
  total: Flow;
  own: Flow;
  returned: Flow;
}

/**
 * An undated key gives 1 or −1 in the first term and so goes last; two dated keys give 0 and fall
 * through to the reversed text order. The keys must therefore sort by time as text, as 2025-03 and
 * 2025-04 do.
 */
function newestFirst(left: string, right: string): number {
  return Number(left === UNDATED) - Number(right === UNDATED) || compareText(right, left);
}

/**
 * Rows without a currency count as EUR. Periods are formed before the uncounted rows are dropped,
 * so a period that holds nothing but own transfers still has its line.
 */
export function groupPnl(rows: readonly StatementRow[], keyOf: (day: string) => string): CurrencyPnl[] {
  return byCurrency(rows, ({ txn }) => txn.currency || 'EUR').map(([currency, held]) => ({
    currency,
    periods: [...Map.groupBy(held, ({ txn }) => (txn.date ? keyOf(txn.date) : UNDATED))]
      .map(([key, inPeriod]) => ({ key, flow: flowOf(countedRows(inPeriod)) }))
      .sort((left, right) => newestFirst(left.key, right.key)),
    total: flowOf(countedRows(held)),
    own: flowOf(ownRows(held)),
    returned: flowOf(returnedRows(held)),
  }));
}

/**
 * labelOf receives the keys made by keyOf, never the undated one, which is labelled here.
 */
function pnlTable({ currency, periods, total, own, returned }: CurrencyPnl, labelOf: (key: string) => string): Html {
  const exclusion = `Excludes movements between own accounts: ${flowWords(own, currency)} (shown in the ledger as OWN TRANSFER).`;
  const cameBack = `Excludes payments that came back: ${flowWords(returned, currency)}.`;
  // The notes span 4 columns: the period and three figures.
  const rows = [
    periods.map(
      ({ key, flow }) =>
        html`<tr><td>${key === UNDATED ? 'Undated' : labelOf(key)}</td>${flowCells(flow, currency)}</tr>`,
    ),
    html`<tr class="total"><td>Total</td>${totalCells(total, currency)}</tr>`,
    hasMoney(own) && wideRow('aside', 4, exclusion),
    hasMoney(returned) && wideRow('aside', 4, cameBack),
  ];
  return table({ caption: currency, heads: ['Period'], figures: ['Money in', 'Money out', 'Net'], rows });
}

/**
 * A currency with nothing but own or returned movements keeps its table, because the notes under
 * it are where those amounts appear.
 */
export function renderPnlTables(currencies: readonly CurrencyPnl[], labelOf: (key: string) => string): Html[] {
  const hasMoved = ({ total, own, returned }: CurrencyPnl) => [total, own, returned].some(hasMoney);
  return currencies.filter(hasMoved).map((pnl) => pnlTable(pnl, labelOf));
}
