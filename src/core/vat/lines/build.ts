/**
 * Cuts a document into the lines on which its VAT is judged. The items say what was bought, and the document's own sums what
 * was charged for it.
 */
import { minBy, sumBy } from '#shared/collections';
import { currencyDecimals, round2, smallestUnit } from '#shared/money';
import { abs, isFigure, rounderFor } from '../amounts';
import type { FiscalDocument, VatLineItem } from '../document';
import { tierProblems } from '../fiscal-validity/sums';
import { ONLY_AT_COST } from '../law/markers';
import { lessDiscounts, type PricedItem } from './discounts';

/** Amounts are never negative, even on a credit note: the sign belongs to the whole document. */
export interface BuiltLine {
  index: number;
  /** Without a description where the document lists no items. */
  line: VatLineItem;
  net: number;
  vat: number;
  rate: number | null;
  /** The rate was not printed, but computed from the amounts. */
  derived: boolean;
  /** No VAT is printed, and none can be told for certain from the rates. */
  isGuess?: boolean;
}

type SummedDocument = FiscalDocument & Pick<BuiltLine, 'isGuess'>;

/** Also of cash, in a country without small coins. */
const ROUNDING = 0.005;

interface Amounts {
  net: number;
  vat: number;
}

interface Charged extends Amounts {
  index: number;
  item: PricedItem;
}

/** From the line items where they serve, else from the VAT tiers, else one line for the whole document. */
export function buildLines(printed: FiscalDocument): BuiltLine[] {
  const items = (printed.lineItems ?? []).filter((item): item is PricedItem => abs(item.total) > 0);
  const document = withVat(printed, items);
  const lines = linesOf(document, items);
  return document.isGuess ? lines.map((line) => ({ ...line, isGuess: true })) : lines;
}

function linesOf(document: FiscalDocument, items: readonly PricedItem[]): BuiltLine[] {
  const charged = chargedItems(document, items);
  if (charged.length > 0) return linesOfItems(document, charged);
  // Lines have no sign of their own, so a discount made into a line would be added to what it reduces.
  const signs = (document.vatLines ?? []).map(({ taxable, tax }) => Math.sign(taxable || tax || 0));
  if (signs.includes(1) && signs.includes(-1)) return [lineOfWhole(withTotalsOfTiers(document))];
  const tiers = linesOfTiers(document);
  return tiers.length > 0 ? tiers : [lineOfWhole(document)];
}

/**
 * An amount that goes against the others is a discount, or a payment that lowers only what is left to pay. Without the payments,
 * the rates of the items come to the VAT, or the items nearest to the document's own sum.
 */
function chargedItems(document: FiscalDocument, items: readonly PricedItem[]): readonly PricedItem[] {
  const bought = boughtItems(document, items);
  if (pricedByRates(document, bought)) return bought;
  const net = netOf(document);
  const distance = (own: readonly PricedItem[]) => {
    const sum = abs(sumBy(own, ({ total }) => total));
    return Math.min(...[0, documentVat(document)].map((vat) => Math.abs(sum - (net ?? 0) - vat)));
  };
  return lessDiscounts((net && minBy(readingsOf(document, items), distance)) || items);
}

function boughtItems(document: FiscalDocument, items: readonly PricedItem[]): readonly PricedItem[] {
  const sign = Math.sign(document.subtotal || document.total || sumBy(items, ({ total }) => total));
  const ofItsSign = items.filter(({ total }) => Math.sign(total) === sign);
  return ofItsSign.length > 0 ? ofItsSign : items;
}

function readingsOf(document: FiscalDocument, items: readonly PricedItem[]): (readonly PricedItem[])[] {
  const bought = boughtItems(document, items);
  const taken = items.filter((item) => !bought.includes(item));
  return [items, ...taken.map((payment) => items.filter((item) => item !== payment)), bought];
}

/** The items that may be charged, where they have rates. A discount has the rate of what it lowers, and a payment none. */
function ratedReadings(document: FiscalDocument, items: readonly PricedItem[]): (readonly PricedItem[])[] {
  const whole = document.subtotal || document.total || 0;
  if (items.some((item) => isFigure(item.vatRate))) {
    return [items.filter((item) => isFigure(item.vatRate) || item.total * whole > 0)];
  }
  const listed = items.length > 0 ? items : [{ total: whole }];
  const rated = listed.map((item) => ({ ...item, vatRate: document.vatRate }));
  return readingsOf(document, rated).filter((own) => sumBy(own, (item) => item.total) * whole > 0);
}

/** Of what the items may come to at their rates, with or without VAT in them, the nearest to the printed sum. */
function sumAtRates(document: FiscalDocument, items: readonly PricedItem[], net: number | null) {
  const sums = ratedReadings(document, items).flatMap((charged) =>
    [true, false].map((gross) => {
      const own = totalOf(pricedItems(lessDiscounts(charged), gross));
      const due = own.net + own.vat - abs(document.total);
      const paid = abs(sumBy(items, (item) => item.total) - sumBy(charged, (item) => item.total));
      const distances = net === null ? [due, due - paid] : [own.net - net];
      return { ...own, offBy: Math.min(...distances.map(Math.abs)) };
    }),
  );
  return minBy(sums, ({ offBy }) => offBy);
}

/**
 * A small invoice may print rates in place of the VAT. Its total includes it, and its items come to that as they stand or
 * once VAT is added.
 */
function withVat(document: FiscalDocument, items: readonly PricedItem[]): SummedDocument {
  const { subtotal, total, vatRate } = document;
  if (isFigure(document.vatAmount) || document.vatLines?.length || !isFigure(total)) return document;
  if (![...items, { vatRate }].some((item) => printedRate(item) > 0)) return document;
  // A till calls what includes VAT a subtotal, too.
  const net = isFigure(subtotal) && subtotal !== total ? abs(subtotal) : null;
  const sum = sumAtRates(document, items, net);
  const share = sum?.net ? sum.vat / sum.net : 0;
  if (net !== null) return { ...document, vatAmount: net * share };
  const isNear = sum && sum.offBy <= Math.max(ROUNDING, abs(total) * ROUNDING);
  const charged = isNear ? (Math.sign(total) || 1) * sum.net : total / (1 + share);
  return { ...document, subtotal: charged, vatAmount: charged * share, isGuess: !isNear };
}

function documentVat({ vatAmount, vatLines }: FiscalDocument): number {
  return abs(isFigure(vatAmount) ? vatAmount : sumBy(vatLines ?? [], ({ tax }) => tax || 0));
}

function netOf(document: FiscalDocument): number | null {
  const { subtotal, total } = document;
  if (isFigure(subtotal)) return abs(subtotal);
  return isFigure(total) ? Math.max(0, abs(total) - documentVat(document)) : null;
}

function printedRate(item: VatLineItem): number {
  return isFigure(item.vatRate) && item.vatRate > 0 ? item.vatRate : 0;
}

function computedRate(net: number, vat: number): number | null {
  return net > 0 && vat > 0 ? round2((vat / net) * 100) : null;
}

/** Till receipts print their items with VAT, invoices without; the items' sum tells which. */
function includeVat(items: readonly PricedItem[], document: FiscalDocument): boolean {
  const [net, vat] = [netOf(document), documentVat(document)];
  return Boolean(net && vat) && sumBy(items, ({ total }) => abs(total)) > (net ?? 0) + vat / 2;
}

function ownVat(item: PricedItem, gross: boolean): number {
  if (isFigure(item.vatAmount)) return abs(item.vatAmount);
  const rate = printedRate(item);
  return (abs(item.total) * rate) / (gross ? 100 + rate : 100);
}

function pricedItems(items: readonly PricedItem[], gross: boolean): Charged[] {
  return items.map((item, index) => {
    const vat = ownVat(item, gross);
    return { index, item, net: Math.max(0, abs(item.total) - (gross ? vat : 0)), vat };
  });
}

/** For amounts that follow each other, and together come to their own sum to the cent. */
function sumRounder(currency: string | null | undefined): (amount: number) => number {
  const rounded = rounderFor(currency);
  let sum = 0;
  return (amount) => {
    const before = rounded(sum);
    sum += amount;
    return rounded(rounded(sum) - before);
  };
}

/** Where only the document prints a rate, its items have that one, but for what is repaid at cost. */
function withRates({ vatRate }: FiscalDocument, items: readonly PricedItem[]): readonly PricedItem[] {
  if (items.some((item) => printedRate(item) > 0)) return items;
  return items.map((item) => ({
    ...item,
    vatRate: item.vatRate ?? (ONLY_AT_COST.test(item.description) ? 0 : vatRate),
  }));
}

/**
 * The items with or without their VAT, if their rates come to the VAT that was charged. Then they tell the net, too: a subtotal may
 * leave out what has no VAT, such as a charter's provisions, and a total what was paid.
 */
function pricedByRates(document: FiscalDocument, items: readonly PricedItem[]): Charged[] | null {
  const vat = documentVat(document);
  if (vat === 0) return null;
  const rounding = items.length * 10 ** -currencyDecimals(document.currency);
  const offBy = (own: Charged[]) => Math.abs(sumBy(own, ({ item, net }) => (net * printedRate(item)) / 100) - vat);
  const readings = [false, true].map((gross) => pricedItems(withRates(document, items), gross));
  return minBy(
    readings.filter((own) => offBy(own) <= rounding),
    offBy,
  );
}

function linesOfItems(document: FiscalDocument, items: readonly PricedItem[]): BuiltLine[] {
  const byRates = pricedByRates(document, items);
  const priced = byRates ?? pricedItems(items, includeVat(items, document));
  const whole = byRates ? { ...totalOf(byRates), vat: documentVat(document) } : wholeOf(document, totalOf(priced));
  const rounded = rounderFor(document.currency);
  const inSum = sumRounder(document.currency);
  return asCharged(document, priced, whole).map(({ index, item, net, vat }) => {
    const rate = isFigure(item.vatRate) ? item.vatRate : (computedRate(net, vat) ?? 0);
    return { index, line: item, net: rounded(net), vat: inSum(vat), rate, derived: !isFigure(item.vatRate) };
  });
}

const totalOf = (amounts: readonly Amounts[]): Amounts => ({
  net: sumBy(amounts, ({ net }) => net),
  vat: sumBy(amounts, ({ vat }) => vat),
});

/** The sums that the document prints for its rates, where they are sound. */
function sumsByRate(document: FiscalDocument): Map<number | null, Amounts> {
  const unit = smallestUnit(document.currency);
  const tiers = Map.groupBy(document.vatLines ?? [], ({ rate }) => rate ?? null);
  const sums = [...tiers].map(([rate, own]) => {
    const [taxable, tax] = [abs(sumBy(own, (tier) => tier.taxable || 0)), abs(sumBy(own, (tier) => tier.tax || 0))];
    const isSound = isFigure(rate) && taxable > 0 && tierProblems({ rate, taxable, tax }, unit).length === 0;
    return [rate, isSound ? { net: taxable, vat: tax } : null] as const;
  });
  return new Map(sums.flatMap(([rate, sum]) => (sum ? [[rate, sum]] : [])));
}

/** What the whole document charges. What it does not say is taken from its items. */
function wholeOf(document: FiscalDocument, items: Amounts): Amounts {
  const net = netOf(document) ?? items.net;
  const isVatKnown = isFigure(document.vatAmount) || Boolean(document.vatLines?.length);
  return { net, vat: isVatKnown ? documentVat(document) : items.net && (items.vat * net) / items.net };
}

/** By the amounts that they have. VAT goes to the parts with VAT, or to all when none has any. */
export function sharedOut<Part extends Amounts>(sum: Amounts, parts: readonly Part[]): Part[] {
  const own = totalOf(parts);
  return parts.map((part) => {
    const share = own.net > 0 ? part.net / own.net : 1 / parts.length;
    return { ...part, net: sum.net * share, vat: sum.vat * (own.vat > 0 ? part.vat / own.vat : share) };
  });
}

/** The items of a rate share the sum printed for it, and the others what is left of the whole. */
function asCharged(document: FiscalDocument, items: readonly Charged[], whole: Amounts): Charged[] {
  const sums = sumsByRate(document);
  const someHaveRates = items.some(({ item }) => printedRate(item) > 0);
  const groups = Map.groupBy(items, ({ item }) => {
    const rate = item.vatRate ?? (someHaveRates ? 0 : null);
    return sums.has(rate) ? rate : null;
  });
  const told = totalOf([...groups.keys()].flatMap((rate) => sums.get(rate) ?? []));
  const rest = { net: whole.net - told.net, vat: whole.vat - told.vat };
  const rounding = items.length * 10 ** -currencyDecimals(document.currency);
  const addsUp = groups.has(null) ? rest.net > 0 && rest.vat > -rounding : Math.abs(rest.vat) <= rounding;
  if (!addsUp) return sharedOut(whole, items);
  return [...groups].flatMap(([rate, own]) => sharedOut(sums.get(rate) ?? rest, own)).sort((a, b) => a.index - b.index);
}

function linesOfTiers(document: FiscalDocument): BuiltLine[] {
  const rounded = rounderFor(document.currency);
  return (document.vatLines ?? [])
    .filter(({ taxable, tax }) => abs(taxable) > 0 || abs(tax) > 0)
    .map(({ taxable, tax, rate }, index) => ({
      index,
      line: { description: null },
      net: rounded(abs(taxable)),
      vat: rounded(abs(tax)),
      rate: isFigure(rate) ? rate : null,
      derived: false,
    }));
}

function lineOfWhole(document: FiscalDocument): BuiltLine {
  const { vatRate } = document;
  const [net, vat] = [netOf(document) ?? 0, documentVat(document)];
  const rounded = rounderFor(document.currency);
  const rate = isFigure(vatRate) ? vatRate : computedRate(net, vat);
  return {
    index: 0,
    line: { description: null },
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
