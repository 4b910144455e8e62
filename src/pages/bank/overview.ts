/** Every company on this computer at a glance, from the local archive alone. */
import './overview.css';
import type { OverviewRow } from '#core/company/overview/summary';
import { can } from '#pages/companies/access';
import { amountText, headlineAmount } from '#pages/kit/amount';
import { avatar } from '#pages/kit/avatar';
import { bridge } from '#pages/kit/bridge';
import { card } from '#pages/kit/card';
import { chip } from '#pages/kit/chip';
import { type Child, classes, el, fill } from '#pages/kit/el';
import { fmtMoney } from '#pages/kit/format';
import { page, section, stack } from '#pages/kit/layout';
import { coalesced, debounced, until } from '#pages/kit/lifetime';
import { list, listRow } from '#pages/kit/list';
import { skeletonRows } from '#pages/kit/progress';
import { emptyState, failedState } from '#pages/kit/states';
import { muted } from '#pages/kit/text';
import { openInShell } from '#pages/navigation/routes/open-in-shell';
import { setSelectedManagedClient } from '#pages/navigation/selection';
import { byLargest, sumBalances } from '#shared/balances';
import { sumBy } from '#shared/collections';
import { joinPresent, plural } from '#shared/text';
import { totalsText } from './totals';

/**
 * Milliseconds handed to `debounced` in `followOverview`. A restore or a sync can report many
 * changes in a row, and each redraw asks the bridge about the companies again, so the events are
 * gathered first.
 */
const SETTLE_MS = 400;

type Company = OverviewRow & { /** How many wait for the person. */ orders: number };

/**
 * Reads the summary once, then adds the order count to the companies side by side. A failed
 * summary rejects, and both callers turn that into null. A failed count is caught for its own
 * company and becomes 0, so one bad answer does not cost the whole page.
 */
async function readOverview() {
  const summary = await bridge.overviewSummary();
  const withOrders = async (company: OverviewRow): Promise<Company> => {
    // Only the crew have no home that would tell them.
    const waiting = can(company.id, 'bank.read') ? null : await bridge.provWaiting(company.id).catch(() => null);
    // Flattens the lists under all keys and counts the entries: `{ a: [x, y], b: [z] }` gives 3.
    // Null, from a skipped or failed read, becomes an empty object and counts 0.
    return { ...company, orders: Object.values(waiting ?? {}).flat().length };
  };
  return { ...summary, clients: await Promise.all(summary.clients.map(withOrders)) };
}

/**
 * Draws once, with placeholder rows in place until the read settles. Later changes reach the host
 * only through `followOverview`.
 */
export async function renderOverview(host: HTMLElement): Promise<void> {
  fill(host, skeletonRows());
  const summary = await readOverview().catch(() => null);
  fill(host, summary ? overview(summary) : failedState('Could not load the overview.'));
}

/** Keeps a drawn overview true while ledgers arrive, as they do after a sign-in on a new computer. */
export function followOverview(host: HTMLElement, signal: AbortSignal): void {
  // Holds the facts of the last redraw made here, not those of the first drawing by
  // `renderOverview`, so the first redraw may repeat what is already on screen.
  let drawn = '';
  const redraw = coalesced(async () => {
    const summary = await readOverview().catch(() => null);
    // The summary is compared as text, since every read builds new objects and an identity check
    // would report a change each time.
    const facts = JSON.stringify(summary);
    // A failed read leaves the last good page standing instead of replacing it with an error.
    // Unchanged facts also stop here, so the rows that someone is using are not rebuilt for
    // nothing.
    if (!summary || facts === drawn) return;
    drawn = facts;
    fill(host, overview(summary));
  });
  const soon = debounced(signal, SETTLE_MS, redraw);
  // The four subscriptions are handed over together with `signal`, so that they share the lifetime
  // of the page. A new source of change belongs in this list and should call `soon`, not `redraw`,
  // to keep the pause.
  until(
    signal,
    bridge.onRecordsChanged(() => soon()),
    bridge.onRestoreProgress(() => soon()),
    bridge.onNetworkSyncChanged(() => soon()),
    bridge.onMoneyChanged(() => soon()),
  );
}

/**
 * Takes its type from `readOverview`, so the clients carry `orders` here, which a plain
 * `OverviewRow` lacks.
 */
function overview({ clients, totalsByCurrency }: Awaited<ReturnType<typeof readOverview>>): HTMLElement {
  const undocumented = sumBy(clients, (company) => company.undocumented);
  // One block per currency. Amounts in different currencies are not converted or added together.
  const totals = byLargest(totalsByCurrency).map(([currency, amount]) =>
    stack(
      { gap: 0 },
      headlineAmount(fmtMoney(amount, currency), { large: true }),
      muted(`${currency} · across all accounts`),
    ),
  );
  const missingWords = plural(undocumented, 'transaction needs documents', 'transactions need documents');
  // True only when there are companies and not one of them grants `bank.read`; one readable
  // company out of three makes it false. The length check matters because `some` is false for an
  // empty list, and a computer without companies would then be told that its role is the obstacle.
  const isWithheld = clients.length > 0 && !clients.some(({ id }) => can(id, 'bank.read'));
  const missing = isWithheld ? 'Your role does not include bank balances.' : 'Connect an account to see balances.';
  const position = totals.length > 0 ? totals : emptyState({ compact: true, text: missing });
  return page(
    {},
    section(
      {
        title: 'Overview',
        subtitle: isWithheld
          ? 'Open a company to see what you can do there'
          : `${plural(clients.length, 'company', 'companies')} · balances and this month, from your local archive`,
      },
      el(
        'div',
        { class: 'overview-sums' },
        card({ title: 'Total position' }, el('div', { class: 'overview-totals' }, position)),
        flows(clients),
      ),
    ),
    section(
      { title: joinPresent(['Accounts', undocumented > 0 && missingWords]) },
      card({ flush: true }, list(clients.map(companyRow))),
    ),
  );
}

/**
 * Adds up the month's income and spending over all companies, currency by currency. Without any
 * currency it gives false instead of an empty card.
 */
function flows(clients: readonly OverviewRow[]): Child {
  const moneyIn = sumBalances(clients.map(({ inByCcy }) => inByCcy));
  const moneyOut = sumBalances(clients.map(({ outByCcy }) => outByCcy));
  // Spreading both records gives the union of their currencies, so one that only came in or only
  // went out still gets a line. Income of EUR 50 and spending of USD 20 make two lines, each with
  // a zero on its other side. Sorting keeps the order independent of the order of the companies.
  const currencies = Object.keys({ ...moneyIn, ...moneyOut }).sort();
  const flow = (currency: string) =>
    el(
      'div',
      { class: 'overview-flow' },
      muted(currency),
      amountText(`+ ${fmtMoney(moneyIn[currency] ?? 0, currency)}`, { isIn: true }),
      amountText(`− ${fmtMoney(moneyOut[currency] ?? 0, currency)}`),
    );
  return (
    currencies.length > 0 &&
    card({ title: 'In / out this month' }, el('div', { class: 'overview-flows' }, currencies.map(flow)))
  );
}

function open(screen: 'overview' | 'bank', id: number): void {
  // The selection is set directly only when `openInShell` reports that it did not take the
  // request.
  if (!openInShell(screen, id)) setSelectedManagedClient(id);
}

function companyRow(company: Company): HTMLElement {
  const { id, label, accountCount, cardCount, undocumented, overdrawn, orders, banks = [] } = company;
  const balances = byLargest(company.balances).map(([currency, amount]) => amountText(fmtMoney(amount, currency)));
  const counts = joinPresent([plural(accountCount, 'account'), cardCount > 0 && plural(cardCount, 'card')]);
  // Decided per company, unlike the flag in `overview`. Balances that did arrive are shown
  // whatever the rights say; only their absence together with a missing right hides the counts,
  // the balances and the bank lines.
  const isWithheld = balances.length === 0 && !can(id, 'bank.read');
  return el(
    'div',
    { class: 'overview-company' },
    listRow({
      start: avatar(label, { size: 32, square: true }),
      title: label,
      subtitle: !isWithheld && (accountCount + cardCount > 0 || balances.length === 0) && counts,
      end: [
        orders > 0 && chip(plural(orders, 'order waits for you', 'orders wait for you'), 'warn'),
        undocumented > 0 && chip(`${undocumented} undocumented`, 'warn'),
        overdrawn && chip('overdrawn', 'bad'),
        !isWithheld &&
          el('div', { class: 'overview-balances' }, balances.length > 0 ? balances : muted('Not connected')),
      ],
      // The row leads to the company's overview, while the lines beneath it lead to a single bank.
      // Those lines are siblings of the row, not children, so their clicks do not pass through it.
      onOpen: () => open('overview', id),
    }),
    banks.length > 1 && !isWithheld && stack({ gap: 0, class: 'overview-banks' }, banks.map(bankLine)),
  );
}

/**
 * The parameter type is one element of the optional `banks` array. The `id` is the bank's own
 * entry, not the one of the company row above, and it is what `open` receives.
 */
function bankLine({ id, bank, balances, overdrawn }: NonNullable<OverviewRow['banks']>[number]): HTMLElement {
  const line = el(
    'button',
    { type: 'button', class: classes('overview-bank', overdrawn && 'overdrawn'), title: `Open ${bank}` },
    el('span', {}, bank),
    el('span', { class: 'k-truncate' }, totalsText(balances) || 'Not connected'),
  );
  line.addEventListener('click', () => open('bank', id));
  return line;
}
