/** Cuts a document into the lines on which its VAT is judged. */
import { sumBy } from '#shared/collections';
import { round2 } from '#shared/money';
import { isPresent } from '#shared/values';
import { abs, isFigure, rounderFor } from '../amounts';
import type { FiscalDocument, VatLineItem } from '../document';
import { natureByCategory, natureByWords } from '../natures';

/** Amounts are never negative, even on a credit note: the sign belongs to the whole document. */
export interface BuiltLine {
  index: number;
  /** Without a description where the line stands for items of several kinds, or for none. */
  line: VatLineItem;
  net: number;
  vat: number;
  rate: number | null;
  /** The rate was not printed, but computed from the amounts. */
  derived: boolean;
}

type PricedItem = VatLineItem & { total: number };

const HALF_CENT = 0.005;

/** From the line items where they serve, else from the VAT tiers, else one line for the whole document. */
export function buildLines(document: FiscalDocument): BuiltLine[] {
  const items = (document.lineItems ?? []).filter((item): item is PricedItem => abs(item.total) > 0);
  const mixedSigns = hasBothSigns(items.map(({ total }) => total));
  const priced = mixedSigns ? lessDiscounts(items) : items;
  if (priced.length > 0) return linesOfItems(document, priced);
  if (hasBothSigns((document.vatLines ?? []).map(({ taxable, tax }) => taxable || tax || 0))) {
    return [lineOfWhole(withTotalsOfTiers(document), items)];
  }
  const tiers = linesOfTiers(document, items);
  if (tiers.length > 0) return tiers;
  return [lineOfWhole(mixedSigns ? withTotalsOfItems(document, items) : document, items)];
}

/** Lines have no sign of their own, so a discount made into a line would be added to what it reduces. */
function hasBothSigns(amounts: readonly number[]): boolean {
  return amounts.some((amount) => amount > 0) && amounts.some((amount) => amount < 0);
}

function natureOf({ description, category }: VatLineItem) {
  return natureByWords(description) ?? natureByCategory(category);
}

function bySide(items: readonly PricedItem[]): { charged?: PricedItem[]; taken?: PricedItem[] } {
  const sign = Math.sign(sumBy(items, ({ total }) => total));
  return Object.groupBy(items, (item) => (Math.sign(item.total) === sign ? 'charged' : 'taken'));
}

/** What a discount is taken off: the items of the kind that it names, of those the ones at its rate. */
function reducedBy(discount: PricedItem, items: readonly PricedItem[]): readonly PricedItem[] {
  const matching = (pool: readonly PricedItem[], isMatch: (item: PricedItem) => boolean) => {
    const found = pool.filter(isMatch);
    return found.length > 0 ? found : pool;
  };
  const kind = natureOf(discount);
  const ofItsKind = kind ? matching(items, (item) => natureOf(item) === kind) : items;
  return matching(ofItsKind, ({ vatRate }) => vatRate === discount.vatRate);
}

/**
 * Items of several kinds, each less its share of the discounts: on one line, a meal's VAT would be deducted with the
 * berth's. Empty where one line can stand for all, or where a discount leaves nothing of what it is taken off.
 */
function lessDiscounts(items: readonly PricedItem[]): PricedItem[] {
  const { charged = [], taken = [] } = bySide(items);
  if (new Set(charged.map(natureOf)).size < 2) return [];
  let left = charged;
  for (const discount of taken) {
    const reduced = reducedBy(discount, left);
    const share = 1 + discount.total / sumBy(reduced, (item) => item.total);
    if (share <= 0) return [];
    left = left.map((item) =>
      reduced.includes(item)
        ? { ...item, total: item.total * share, vatAmount: isFigure(item.vatAmount) ? item.vatAmount * share : null }
        : item,
    );
  }
  return left;
}

/** What a line that stands for these items is: what each of them is, but for discounts. */
function itemFor(items: readonly PricedItem[]): VatLineItem {
  const { charged = [], taken = [] } = bySide(items);
  const natures = new Set([...charged.map(natureOf), ...taken.map(natureOf).filter(isPresent)]);
  const [first] = charged;
  if (!first || natures.size > 1 || !natureOf(first)) return { description: null };
  return { description: first.description, category: first.category };
}

function documentVat({ vatAmount, vatLines }: FiscalDocument): number {
  return abs(isFigure(vatAmount) ? vatAmount : sumBy(vatLines ?? [], ({ tax }) => tax || 0));
}

function printedRate(item: VatLineItem): number {
  return isFigure(item.vatRate) && item.vatRate > 0 ? item.vatRate : 0;
}

function computedRate(net: number, vat: number): number | null {
  return net > 0 && vat > 0 ? round2((vat / net) * 100) : null;
}

/** Till receipts print their items with VAT, invoices without; the items' sum tells which. */
function itemsIncludeVat(document: FiscalDocument, itemsSum: number): boolean {
  const { total, subtotal } = document;
  if (!isFigure(total) || !isFigure(subtotal) || documentVat(document) === 0) return false;
  return Math.abs(itemsSum - abs(total)) < Math.abs(itemsSum - abs(subtotal));
}

function ownVat(item: PricedItem, gross: boolean): number {
  if (isFigure(item.vatAmount)) return abs(item.vatAmount);
  const rate = printedRate(item);
  return (abs(item.total) * rate) / (gross ? 100 + rate : 100);
}

function linesOfItems(document: FiscalDocument, items: readonly PricedItem[]): BuiltLine[] {
  const itemsSum = sumBy(items, ({ total }) => abs(total));
  const gross = itemsIncludeVat(document, itemsSum);
  // VAT that no item accounts for goes to the items with a rate, or to all when none has one.
  const unassigned = documentVat(document) - sumBy(items, (item) => ownVat(item, gross));
  const someHaveRates = items.some((item) => printedRate(item) > 0);
  const weightOf = (item: PricedItem) => (someHaveRates && printedRate(item) === 0 ? 0 : abs(item.total));
  const wholeWeight = sumBy(items, weightOf);

  const rounded = rounderFor(document.currency);
  return items.map((item, index) => {
    const vat = ownVat(item, gross) + (unassigned > HALF_CENT ? (unassigned * weightOf(item)) / wholeWeight : 0);
    const net = Math.max(0, abs(item.total) - (gross ? vat : 0));
    const rate = isFigure(item.vatRate) ? item.vatRate : (computedRate(net, vat) ?? 0);
    return { index, line: item, net: rounded(net), vat: rounded(vat), rate, derived: !isFigure(item.vatRate) };
  });
}

function linesOfTiers(document: FiscalDocument, items: readonly PricedItem[]): BuiltLine[] {
  const rounded = rounderFor(document.currency);
  const itemsAt = (rate: number | null | undefined) => {
    const own = items.filter(({ vatRate }) => vatRate === rate);
    return own.length > 0 ? own : items;
  };
  return (document.vatLines ?? [])
    .filter(({ taxable, tax }) => abs(taxable) > 0 || abs(tax) > 0)
    .map(({ taxable, tax, rate }, index) => ({
      index,
      line: itemFor(itemsAt(rate)),
      net: rounded(abs(taxable)),
      vat: rounded(abs(tax)),
      rate: isFigure(rate) ? rate : null,
      derived: false,
    }));
}

function lineOfWhole(document: FiscalDocument, items: readonly PricedItem[]): BuiltLine {
  const { subtotal, total, vatRate } = document;
  const vat = documentVat(document);
  const rounded = rounderFor(document.currency);
  const net = isFigure(subtotal) ? abs(subtotal) : Math.max(0, abs(total) - vat);
  const rate = isFigure(vatRate) ? vatRate : computedRate(net, vat);
  return {
    index: 0,
    line: itemFor(items),
    net: rounded(net),
    vat: rounded(vat),
    rate,
    derived: !isFigure(vatRate),
  };
}

function withTotalsOfTiers(document: FiscalDocument): FiscalDocument {
  if (isFigure(document.subtotal) || isFigure(document.total)) return document;
  return { ...document, subtotal: sumBy(document.vatLines ?? [], ({ taxable }) => taxable || 0) };
}

/** Supplies the totals that the document does not print from its items, each with its sign. */
function withTotalsOfItems(document: FiscalDocument, items: readonly PricedItem[]): FiscalDocument {
  const hasAmount = isFigure(document.subtotal) || isFigure(document.total);
  return {
    ...document,
    subtotal: hasAmount ? document.subtotal : sumBy(items, ({ total }) => total),
    vatAmount: document.vatAmount ?? sumBy(items, (item) => Math.sign(item.total) * ownVat(item, false)),
  };
}
