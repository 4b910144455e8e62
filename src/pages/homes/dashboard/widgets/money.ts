/** The money widgets. Currencies stand side by side, the largest first, and are never added. */
import type { FiledFigures } from '#core/vat/runs/record';
import { cashChartCard } from '#pages/charts/cards/cash';
import { categoryChartCard } from '#pages/charts/cards/category';
import { flowChartCard } from '#pages/charts/cards/flow';
import type { MoneyCardOptions } from '#pages/charts/cards/state';
import { can } from '#pages/companies/access';
import { amount as amountOf, amountText } from '#pages/kit/amount';
import { type Content, el, flag } from '#pages/kit/el';
import { spacer } from '#pages/kit/layout';
import { truncated } from '#pages/kit/text';
import { isViewOnlyEdition } from '#pages/navigation/edition';
import { when } from '#pages/payments/to-pay/lanes';
import { clockOrDay } from '#pages/sync/time-words';
import { SERVICE_NAME } from '#shared/addresses';
import { type Balances, sumBalances } from '#shared/balances';
import type { ChartFacts } from '#shared/chart-facts';
import { now } from '#shared/clock';
import { sumBy } from '#shared/collections';
import { countryName } from '#shared/countries';
import { joinPresent, plural } from '#shared/text';
import { FILED } from '#shared/vat-words';
import { byMagnitude, money } from '../figures';
import type { DashboardView, WidgetSize } from '../view';
import { amountFigure, cashCount, figure, li, line, notSharedYet, owned, ph, rows, sub } from './pieces';

/** The choices made on the charts of one company last as long as the page. */
function chartOptions({ mcId, ledger }: DashboardView, facts: ChartFacts): MoneyCardOptions {
  const wrap = el('div', { class: 'db-chart' });
  // The cash, flow and category cards of a company all get this same key, while the wrapper is a
  // new element on each call.
  return { key: `ov:${mcId}`, facts, wrap, title: false, height: 'fill', openLedger: ledger };
}

function moreCurrencies(count: number): string {
  return `+ ${plural(count, 'more currency', 'more currencies')}`;
}

/**
 * The default words apply only to undefined, which is why owedBody() turns null or empty words
 * into undefined before it calls this.
 */
function notRead(words = 'Not read yet'): Content {
  return [ph(words), line('It is read again when you open the Overview.')];
}

/**
 * Tells three states apart before it shows a sum: null is still being read, a null model could not
 * be read, and an empty model was read and holds nothing.
 */
export function owedBody({ owed }: DashboardView, size: WidgetSize): Content {
  if (!owed) return ph('Reading what your companies owe you…');
  if (!owed.model) return notRead(owed.words || undefined);
  const { companies, owing, totals, empty } = owed.model;
  const large = size !== 's';
  if (empty) return [figure('—', { large }), line('Nothing is owed to you right now.')];
  // The small size lists no company, the medium up to 3 and the large up to 5.
  const shown = companies.slice(0, { s: 0, m: 3, l: 5 }[size]);
  // A company that owes something shows that sum in rose. One that owes nothing shows the cash
  // held for it, under a plain label.
  const lines = shown.map(({ name, owedText, heldText }) =>
    li(owedText ? 'rose' : 'label', name, amountText(owedText || heldText)),
  );
  return [
    figure(totals.owedText || '—', { large, title: totals.owedText }),
    owing > 0 ? sub(`from ${plural(owing, 'company', 'companies')}`) : line('Nothing is owed to you right now.'),
    totals.heldText && line(`You hold ${totals.heldText} of their cash`),
    lines.length > 0 && rows(lines),
  ];
}

/**
 * The small size shows one currency, the medium two with a few accounts, and the large the chart.
 * Cash that was not read and cash without any currency are answered first, with different words,
 * since only the second calls for connecting a bank.
 */
export function cashBody(view: DashboardView, size: WidgetSize): Content {
  const { cash, balance, charts } = view.d;
  if (!cash) return notRead();
  const [main, second, ...others] = byMagnitude(cash.byCurrency);
  if (!main) return noBalances(view);
  const large = size !== 's';
  const headline = amountFigure(main[1], main[0], large ? 16 : 13, { large });
  if (!large) {
    // Counts the currencies besides the headline: EUR, USD and GBP leave one in others and one in
    // second, so 2. With a single currency its code stands there instead.
    const more = others.length + (second ? 1 : 0);
    return [
      headline,
      sub(more > 0 ? moreCurrencies(more) : main[0]),
      spacer(),
      cash.asOf && line(`From the bank at ${when(cash.asOf)}`),
    ];
  }
  const figures = el(
    'div',
    { class: 'db-figures' },
    headline,
    second && amountFigure(second[1], second[0], 14, { dim: true }),
  );
  // A large widget without chart facts goes on to the medium layout below.
  if (size === 'l' && charts) return [figures, cashChartCard(chartOptions(view, charts))];

  const accounts = balance?.accounts ?? [];
  // Counts different banks, not accounts: three accounts at one bank still read as "bank".
  const banks = new Set(accounts.map(({ bank }) => bank)).size > 1 ? 'banks' : 'bank';
  const readAt = clockOrDay(cash.asOf, now());
  // The second currency has a figure of its own by now, so only those after it are counted here,
  // unlike in the small size.
  const held = joinPresent([
    cashCount(cash),
    others.length > 0 && plural(others.length, 'more currency', 'more currencies'),
  ]);
  const listed = accounts
    .slice(0, 2)
    .map(({ bank, label, amount, currency }) => li('ok', `${bank} · ${label}`, amountOf(amount, currency)));
  // The summary of what is held moves to the foot when accounts are listed, and takes their place
  // when there are none. It is shown once either way.
  return [
    figures,
    listed.length > 0 ? rows(listed) : line(held),
    spacer(),
    el(
      'div',
      { class: 'db-foot' },
      listed.length > 0 && line(held),
      line(joinPresent([readAt && `From the ${banks} at ${readAt}`, 'each currency on its own'])),
    ),
  ];
}

function noBalances({ mcId }: DashboardView): Content {
  // The view-only edition is answered first, as its reader cannot connect a bank there. Then the
  // right to hold the bank decides between telling the person to connect it and telling them who
  // can.
  if (isViewOnlyEdition()) return notSharedYet('balances');
  const how = can(mcId, 'bank.hold')
    ? 'Open Banking to connect this account — the Overview reads the local mirror only.'
    : 'They show here once a manager or an operator has connected the bank.';
  return [ph('No balances on this Mac yet'), line(how)];
}

/**
 * Adds the balances of this company and those it owns, currency by currency and without
 * converting. Owned companies count in full whatever the share, as the last line tells the reader.
 */
export function consolidatedBody(view: DashboardView, size: WidgetSize): Content {
  const { company, label, cash } = view.d;
  // This company is kept in the list even when its cash was not read. It then adds nothing to the
  // totals.
  const entities: { name: string; balances: Balances }[] = [
    { name: company.legalName || label, balances: cash?.byCurrency ?? {} },
    ...owned(view).map((child) => ({ name: child.label, balances: child.cashByCurrency })),
  ];
  const totals = byMagnitude(sumBalances(entities.map(({ balances }) => balances)));
  if (totals.length === 0) {
    const how = 'Connect the group companies in Banking; each currency is shown on its own.';
    return [ph('No balances on this Mac yet'), line(how)];
  }
  const shown = totals.slice(0, size === 'l' ? 3 : 2);
  // Lists who holds the currency. A company without an entry for it is left out, but one with a
  // balance of zero stays.
  const holders = (currency: string) =>
    entities.flatMap(({ name, balances: { [currency]: amount } }) =>
      amount === undefined ? [] : el('li', {}, truncated(name), amountOf(amount, currency)),
    );
  // Each currency gives a figure and perhaps its holders, as a pair inside the mapped list.
  // Flattening by two levels brings them into one row of children with the lines that follow.
  return [
    shown.map(([currency, total]) => [
      el('div', { class: 'db-figures' }, amountFigure(total, currency, 18), sub(currency)),
      size === 'l' && rows(holders(currency)),
    ]),
    totals.length > shown.length && line(moreCurrencies(totals.length - shown.length)),
    spacer(),
    line('Each currency on its own · owned companies in full, not by share'),
  ].flat(2);
}

export function monthBody({ d: { month } }: DashboardView, size: WidgetSize): Content {
  if (!month) return notRead();
  const { inByCurrency, outByCurrency } = month;
  // Weighs a currency by in and out together, so 500 in and 700 out make 1200 and come before a
  // currency with 1000 in alone. This relies on the amounts going out being positive. A currency
  // in which nothing moved is dropped.
  const moved = byMagnitude(sumBalances([inByCurrency, outByCurrency])).filter(([, weight]) => weight > 0);
  if (moved.length === 0) {
    const isShared = isViewOnlyEdition();
    const source = isShared ? `From the company on ${SERVICE_NAME}.` : 'From the local ledger.';
    return [ph('Nothing moved yet this month'), line(source)];
  }
  const shown = moved.slice(0, size === 's' ? 1 : 3);
  const others = moved.length - shown.length;
  // Two rows for each currency, in and then out. A side without an entry shows as zero, so the
  // pairs stay whole.
  const lines = shown.flatMap(([currency]) => [
    movedRow(amountFigure(inByCurrency[currency] ?? 0, currency, 13), 'in'),
    movedRow(amountFigure(outByCurrency[currency] ?? 0, currency, 13), 'out'),
  ]);
  return [
    el('div', { class: 'db-moved', 'data-many': flag(shown.length > 1) }, lines),
    others > 0 && line(`+ ${plural(others, 'other currency', 'other currencies')}`),
  ];
}

function movedRow(amount: HTMLElement, word: 'in' | 'out'): HTMLElement {
  return el('div', { class: 'db-figures', 'data-moved': word }, amount, sub(word));
}

/**
 * The large size hands over to the chart card. The others add up the weeks themselves and show two
 * totals.
 */
export function flowBody(view: DashboardView, size: WidgetSize): Content {
  const { charts, flow } = view.d;
  if (!charts) return notRead();
  if (size === 'l') return flowChartCard(chartOptions(view, charts));
  // The cents are added first and divided by 100 once, so that no fractions build up over the
  // weeks.
  const moneyIn = sumBy(flow?.weeks ?? [], ({ inCents }) => inCents) / 100;
  const moneyOut = sumBy(flow?.weeks ?? [], ({ outCents }) => outCents) / 100;
  // Missing weeks and weeks without movement get the same words. Money on one side alone is enough
  // to show both figures.
  if (!flow || (moneyIn === 0 && moneyOut === 0)) {
    return [ph('No transactions in the last 13 weeks'), line('The bank’s history fills this in as it arrives.')];
  }
  const inFull = (amount: number) => figure(money(amount, flow.currency));
  return [
    el('div', { class: 'db-moved' }, movedRow(inFull(moneyIn), 'in'), movedRow(inFull(moneyOut), 'out')),
    spacer(),
    line('The last 13 weeks'),
  ];
}

export function spendBody(view: DashboardView, size: WidgetSize): Content {
  const { charts } = view.d;
  // The chart card serves all sizes here, and only the medium one asks for its compact form.
  return charts ? categoryChartCard({ ...chartOptions(view, charts), compact: size === 'm' }) : notRead();
}

/**
 * Null needs mean that nothing was read, which is kept apart from a count of zero.
 */
export function paymentsBody({ d: { needs }, has }: DashboardView): Content {
  if (!needs) return ph('Not read yet');
  if (needs.paymentsWaiting === 0) {
    // To Pay keeps a list of its own, which is not read here.
    const none = has('topay') ? 'nothing outside To Pay' : 'nothing waiting';
    return [figure('—'), sub(none), spacer(), line('Payments you start appear here until they are sent')];
  }
  // The default covers payments that wait while no amount is given for them; the headline is then
  // zero in EUR.
  const [[currency, amount] = ['EUR', 0], ...others] = Object.entries(needs.paymentsAmount);
  const rest = others.map(([code, waiting]) => money(waiting, code));
  // To Pay takes the place of the tab, and lists only bills.
  const how = has('payments')
    ? 'Approve in Payments, then send with the bank’s code'
    : 'They are under “Payments…” in Banking';
  // The last line names the sums in further currencies when there are any, and otherwise tells
  // where to approve. With EUR and USD waiting, EUR is the headline and the USD sum takes the
  // place of the advice.
  return [
    amountFigure(amount, currency, 13),
    sub(`${needs.paymentsWaiting} to approve or send`),
    spacer(),
    line(rest.length > 0 ? `+ ${rest.join(' · ')}` : how),
  ];
}

/**
 * Puts one return in the headline and presses the rest into the last line: other returns with
 * something due, then refunds from abroad.
 */
export function taxBody({ d: { vat } }: DashboardView): Content {
  if (!vat) return [ph('Not prepared yet'), line('The VAT tab prepares the quarter from what is read and checked.')];
  // toSorted() leaves the list in the view as it was and sorts a copy.
  const [filing, ...others] = vat.returns.toSorted(leadingFirst);
  // Only the first of these is written out and the others are counted. Two further returns and one
  // refund give the first return and "+2". Returns with nothing due are not counted.
  const [next, ...more] = [
    ...others
      .filter(({ netDue }) => netDue !== 0)
      .map((other) => `${money(Math.abs(other.netDue), other.currency)} ${returnWords(other)}`),
    ...vat.refunds.map(
      (refund) => `${money(refund.vat, refund.currency)} to reclaim from ${countryName(refund.country)}`,
    ),
  ];
  const foot = next
    ? joinPresent([next, more.length > 0 && `+${more.length}`])
    : vat.kept
      ? 'The run is kept'
      : 'Nothing to reclaim abroad';
  // The amount goes without its sign, as returnWords() says whether it is to pay or to reclaim.
  return [
    filing ? amountFigure(Math.abs(filing.netDue), filing.currency, 13) : figure('—'),
    sub(filing ? returnWords(filing) : 'no return for the quarter'),
    spacer(),
    line(foot),
  ];
}

type VatReturn = FiledFigures['returns'][number];

/** A company may be registered in several states. Those that take no return for the quarter come last. */
function leadingFirst(one: VatReturn, other: VatReturn): number {
  const isOther = ({ otherFiling }: VatReturn) => Number(Boolean(otherFiling));
  // The first difference is -1, 0 or 1, and the amounts decide only at 0. Dues of 100 and -900,
  // and one of 5000 with another filing, come out as -900, 100, 5000. Size counts without the
  // sign, so a large reclaim can lead.
  return isOther(one) - isOther(other) || Math.abs(other.netDue) - Math.abs(one.netDue);
}

function returnWords({ netDue, country, otherFiling }: VatReturn): string {
  // Above zero the company owes the tax and below zero it gets it back. What was filed instead is
  // added only where there is such a filing.
  const due = netDue === 0 ? 'nothing to pay' : netDue > 0 ? 'to pay' : 'to reclaim';
  return joinPresent([`${due} in the ${countryName(country)} return`, otherFiling && FILED[otherFiling]]);
}
