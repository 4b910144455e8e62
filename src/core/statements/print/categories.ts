/** Income and spending by category, reconciled to the ledger's gross totals. */
import { FUNDING_CATEGORIES } from '#shared/categories';
import { type CategoryRow, foldCategories, INCOME_SLOTS, SPEND_SLOTS } from '#shared/chart-series/categories';
import { getOrCreate, sumBy } from '#shared/collections';
import { currencyDecimals, round2, roundTo } from '#shared/money';
import { joinPresent, plural } from '#shared/text';
import { isOneOf } from '#shared/values';
import type { StatementRow } from '../records';
import { countedRows, type Flow, flowOf, internalTotals, type OwnMovements, returnedRows } from '../rows';
import { absoluteAmount, byCurrency, currencyOf, fmtNum, signed } from '../vocabulary';
import { block, type Html, html } from './html';
import { flowWords, hasMoney, netTone } from './tables';
import { section, slotPrintColor } from './vocabulary';

const NOTE = `How money moved by category over the period — income and spending with external parties only. Movements between the holder’s own accounts (bank sweeps, own-funds transfers, card top-ups) are neither, so they are excluded here and stated beneath each currency’s band so the figures reconcile to the gross ledger totals. Percentages are of that currency's external money in / out, with adaptive precision so even the smallest real amount reads truthfully and never as "0%".`;

/**
 * The keys double as the values that barsCard compares with a transaction's direction, so they
 * must stay the same as those of Flow.
 */
const CARDS = {
  out: { title: 'Money out', foot: 'Exact total · OUT', slots: SPEND_SLOTS },
  in: { title: 'Money in', foot: 'Exact total · IN', slots: INCOME_SLOTS },
};

/**
 * A floor for the drawn bar only. With a largest value of 1000, an amount of 5 would fill 0.5% of
 * the track and is drawn at 1.5%; its printed figures stay exact.
 */
const SHORTEST_BAR_PERCENT = 1.5;

/** The smaller the share, the more decimals: a real amount never reads as 0%. */
export function fmtPct(fraction: number): string {
  // For example, 0.123 gives 12%, 0.0342 gives 3.4%, 0.00256 gives 0.26% and 0.00004 gives <0.01%.
  const percent = fraction * 100;
  // Written as a negation so that NaN lands here too, along with zero and negative shares.
  if (!(percent > 0)) return '0%';
  if (percent >= 10) return `${Math.round(percent)}%`;
  if (percent >= 1) return `${roundTo(percent, 1)}%`;
  const rounded = round2(percent);
  return rounded >= 0.01 ? `${rounded.toFixed(2)}%` : '<0.01%';
}

/**
 * Shared by the rows of one card. Both numbers are divisors in barRow: the largest value scales
 * the bars, and the total gives the percentages.
 */
interface BarsCard {
  currency: string;
  largest: number;
  total: number;
}

function barRow({ label, value, slot, members = [] }: CategoryRow, card: BarsCard): Html {
  const { currency, largest, total } = card;
  const color = slotPrintColor(slot);
  const length = Math.max(SHORTEST_BAR_PERCENT, (value / largest) * 100).toFixed(2);
  // Members are spelled out only when a row stands for several categories.
  const folded =
    members.length > 1 && members.map((member) => `${member.category} ${fmtNum(member.value, currency)}`).join(' · ');
  return html`<div class="bar-row">
    <div><i class="dot" style="background: ${color}"></i>${label}</div>
    <div class="bar-track"><div style="width: ${length}%; background: ${color}"></div></div>
    <b class="num">${fmtNum(value, currency)}</b>
    <div class="num dim">${fmtPct(value / total)}</div>
    ${block('sub', folded)}
  </div>`;
}

/**
 * Adds up the parts of each row, not the row itself, so a payment of 100 split into 70 and 30
 * feeds two categories. Rows of zero are skipped before they can add a category to the count in
 * the card's head.
 */
function barsCard(direction: keyof Flow, rows: readonly StatementRow[], currency: string): Html | null {
  const { title, foot, slots } = CARDS[direction];
  const amounts = new Map<string, { a: number; n: number }>();
  for (const { txn, parts } of rows) {
    if (txn.direction !== direction || absoluteAmount(txn) === 0) continue;
    for (const { category, amount } of parts) getOrCreate(amounts, category, () => ({ a: 0, n: 0 })).a += amount;
  }
  const entries = foldCategories(amounts, null, slots);
  // Has to come before the maximum below, which would be -Infinity for an empty list.
  if (entries.length === 0) return null;

  // Summed from the same entries that are drawn, so the shares belong to the total in the card's
  // foot. With 600, 300 and 100, the second bar is half the length of the first but reads 30%.
  const total = sumBy(entries, (entry) => entry.value);
  const largest = Math.max(...entries.map((entry) => entry.value));
  // An element with the image role is read out by its label alone, so the label has to carry the
  // figures.
  const spoken = entries.map((entry) => `${entry.label} ${fmtNum(entry.value, currency)}`).join(', ');
  return html`<div class="panel">
    <div class="panel-head"><b>${title}</b>${block('sub', plural(amounts.size, 'category', 'categories'))}</div>
    <div role="img" aria-label="${title} by category, ${currency}: ${spoken}">
      ${entries.map((entry) => barRow(entry, { currency, largest, total }))}
    </div>
    <div class="panel-foot">${block('label', foot)}<b>${fmtNum(total, currency)} ${currency}</b></div>
  </div>`;
}

/**
 * One object stands in for every currency without own movements, so it must not be changed.
 */
const NO_MOVES: OwnMovements = { in: 0, out: 0, n: 0 };

/** What the figures leave out. */
interface LeftOut {
  own: OwnMovements;
  /** Payments that came back, and the money by which they did. */
  returned: Flow;
}

/** With the ledger's gross totals, to which the figures lead. */
function leftOutLine(currency: string, total: Flow, { own, returned }: LeftOut): string {
  // The gross is the counted money plus both kinds left out: 900 counted, 100 own and 50 returned
  // give 1050 in. That holds only while no row falls into two of the three groups.
  const [grossIn, grossOut] = [total.in + own.in + returned.in, total.out + own.out + returned.out];
  return joinPresent(
    [
      hasMoney(own) &&
        `Excluded as movements between the holder’s own accounts (${plural(own.n, 'row')}, marked OWN TRANSFER in the ledger): ${flowWords(own, currency)}.`,
      hasMoney(returned) && `Excluded as payments that came back: ${flowWords(returned, currency)}.`,
      `Gross ledger totals: +${fmtNum(grossIn, currency)} in · −${fmtNum(grossOut, currency)} out ${currency}.`,
    ],
    ' ',
  );
}

/**
 * Takes funding out of both sides before subtracting. With 1000 in, of which 400 is funding, and
 * 500 out, of which 100 is funding, the operating result is 600 − 400 = 200, although the net is
 * 500.
 */
function fundingLine(currency: string, total: Flow, funding: Flow): string {
  const operating = total.in - funding.in - (total.out - funding.out);
  return `Of which owner funding / shareholder loans (equity and loan movements, not trading income or expense): ${flowWords(funding, currency)} ${currency}. Operating result excluding them: ${signed(operating, currency)} ${currency}.`;
}

function catSummaryBand(currency: string, total: Flow, leftOut: LeftOut, funding: Flow): Html {
  const cell = (label: string, amount: number, tone: string) => html`<div class="card">
    ${block('label', label)}<div class="figure ${tone}">${signed(amount, currency)} <span class="unit">${currency}</span></div>
  </div>`;
  // Rounding to the currency's own decimals clears floating-point residue. Without it, 0.3 in
  // against 0.1 + 0.2 out could leave a tiny negative number, miss the test for zero below and be
  // coloured as a loss.
  const net = roundTo(total.in - total.out, currencyDecimals(currency));
  return html`<div class="cards">
      ${cell('Income (external)', total.in, 'good')}
      ${cell('Spending (external)', total.out, 'bad')}
      ${cell('Net result', net, net === 0 ? '' : netTone(net))}
    </div>
    ${block('note', Object.values(leftOut).some(hasMoney) && leftOutLine(currency, total, leftOut))}
    ${block('note', hasMoney(funding) && fundingLine(currency, total, funding))}`;
}

/**
 * The rows must already be without own and returned movements, which arrive separately in leftOut.
 * A currency whose counted rows hold no money gets no block, whatever was left out of it.
 */
function currencyBlock(currency: string, rows: readonly StatementRow[], leftOut: LeftOut): Html | null {
  const total = flowOf(rows);
  if (!hasMoney(total)) return null;
  const funding = flowOf(rows.filter((row) => isOneOf(row.txn.category, FUNDING_CATEGORIES)));
  return html`<div class="category-block">
    <div class="keep">
      <div class="category-head"><b>${currency}</b> <span class="dim">Money movement by category · this period</span></div>
      ${catSummaryBand(currency, total, leftOut, funding)}
    </div>
    ${barsCard('out', rows, currency)}${barsCard('in', rows, currency)}
  </div>`;
}

/**
 * Own movements are totalled once over all the rows and looked up by currency; counted and
 * returned rows are picked from each currency's share. Amounts in different currencies are
 * therefore never added together.
 */
export function renderCategoryCharts(rows: readonly StatementRow[]): Html | null {
  const own = internalTotals(rows);
  const blocks = byCurrency(rows, (row) => currencyOf(row.txn)).flatMap(([currency, held]) => {
    const leftOut = { own: own.get(currency) ?? NO_MOVES, returned: flowOf(returnedRows(held)) };
    // A null block becomes an empty list, which flatMap drops, so the length test below counts
    // real blocks only.
    return currencyBlock(currency, countedRows(held), leftOut) ?? [];
  });
  return blocks.length > 0 ? section('Categories', NOTE, blocks) : null;
}
