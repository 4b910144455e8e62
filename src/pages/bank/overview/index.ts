/** Every company on this computer at a glance, from the local archive alone. */
import './overview.css';
import type { OverviewRow, OverviewSummary } from '#core/company/overview/summary';
import { amountText } from '#pages/kit/amount';
import { avatar } from '#pages/kit/avatar';
import { bridge } from '#pages/kit/bridge';
import { card, figureStrip } from '#pages/kit/card';
import { chip } from '#pages/kit/chip';
import { type Child, classes, el, fill } from '#pages/kit/el';
import { fmtMoney } from '#pages/kit/format';
import { grid, page, pageHeader, row, section, stack } from '#pages/kit/layout';
import { skeletonRows } from '#pages/kit/progress';
import { emptyState, failedState } from '#pages/kit/states';
import { muted, truncated } from '#pages/kit/text';
import { openInShell } from '#pages/shell/routes/open-in-shell';
import { setSelectedManagedClient } from '#pages/shell/selection';
import { sumBalances } from '#shared/balances';
import { sumBy } from '#shared/collections';
import { joinPresent, plural } from '#shared/text';
import { bySize, totalsText } from '../totals';

/**
 * Puts placeholder rows in the host, then replaces them with the page or the failure notice. The
 * rejection becomes null, so a caller that awaits this does not have to handle a failed read.
 */
export async function renderOverview(host: HTMLElement): Promise<void> {
  fill(host, skeletonRows());
  const summary = await bridge.overviewSummary().catch(() => null);
  fill(host, summary ? overview(summary) : failedState('Could not load the overview.'));
}

/**
 * Builds the whole page from one summary without further reads. The rows feed the flows and the
 * cards, while the total position comes ready-made in `totalsByCurrency`.
 */
function overview({ clients, totalsByCurrency }: OverviewSummary): HTMLElement {
  const undocumented = sumBy(clients, (company) => company.undocumented);
  // One figure per currency, with no conversion between them. An empty record gives an empty
  // array, which the section below answers with the hint to connect an account.
  const totals = bySize(totalsByCurrency).map(([currency, amount]) => ({
    label: '',
    value: fmtMoney(amount, currency),
    note: `${currency} · across all accounts`,
  }));
  return page(
    {},
    pageHeader({
      title: 'Overview',
      subtitle: `${plural(clients.length, 'account')} · balances and this month, from your local archive`,
    }),
    section(
      { title: 'Total position' },
      totals.length > 0
        ? figureStrip(totals)
        : card({}, emptyState({ compact: true, text: 'Connect an account to see balances.' })),
    ),
    flows(clients),
    section(
      { title: undocumented > 0 ? `Accounts · ${undocumented} transactions need documents` : 'Accounts' },
      grid({ min: 280 }, clients.map(companyCard)),
    ),
  );
}

/**
 * Gives false when no company moved money this month, so the section is left out together with its
 * title.
 */
function flows(clients: readonly OverviewRow[]): Child {
  const moneyIn = sumBalances(clients.map(({ inByCcy }) => inByCcy));
  const moneyOut = sumBalances(clients.map(({ outByCcy }) => outByCcy));
  // The union of both records' keys. A currency found in only one of them still gets a line, and
  // the `?? 0` in `flow` fills the other side. The sign in front of each amount is written by
  // `flow` and does not come from the sum.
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
    section({ title: 'In / out this month' }, el('div', { class: 'k-card' }, currencies.map(flow)))
  );
}

/**
 * Shared by the cards and the bank lines, which differ only in the screen and in whose id they
 * pass.
 */
function open(screen: 'overview' | 'bank', id: number): void {
  // Falls back to setting the selection when `openInShell` returns false.
  if (!openInShell(screen, id)) setSelectedManagedClient(id);
}

/**
 * The card as a whole is the click target. The name is a real button without a listener of its
 * own: its click bubbles up to the card, which makes the card reachable from the keyboard too.
 * Bank lines appear only from two banks on, as a single one would repeat the card's own balances.
 */
function companyCard(company: OverviewRow): HTMLElement {
  const { id, label, accountCount, cardCount, undocumented, overdrawn, banks = [] } = company;
  const balances = bySize(company.balances).map(([currency, amount]) => amountText(fmtMoney(amount, currency)));
  // The card count joins only above zero, so two accounts without cards read as accounts alone.
  // The line is dropped when there are balances but both counts are zero, where it would speak of
  // no accounts beside real money.
  const counts = joinPresent([plural(accountCount, 'account'), cardCount > 0 && plural(cardCount, 'card')]);
  const element = el(
    'div',
    { class: classes('k-card k-tile overview-company', overdrawn && 'overdrawn') },
    el(
      'button',
      { type: 'button', class: 'overview-name' },
      avatar(label, { size: 24, square: true }),
      truncated(label),
    ),
    el('div', { class: 'overview-balances' }, balances.length > 0 ? balances : muted('Not connected')),
    row(
      { wrap: true },
      (accountCount + cardCount > 0 || balances.length === 0) && muted(counts),
      undocumented > 0 && chip(`${undocumented} undocumented`, 'warn'),
      overdrawn && chip('overdrawn', 'bad'),
    ),
    banks.length > 1 && stack({ gap: 0, class: 'overview-banks' }, banks.map(bankLine)),
  );
  // Catches clicks from everything inside the card. Any inner control with an action of its own
  // has to stop its click from arriving here, as `bankLine` does.
  element.addEventListener('click', () => open('overview', id));
  return element;
}

/**
 * Typed as one element of the optional `banks` array. The `id` belongs to that bank, so the click
 * opens the bank itself and not the company of the card.
 */
function bankLine({ id, bank, balances, overdrawn }: NonNullable<OverviewRow['banks']>[number]): HTMLElement {
  const line = el(
    'button',
    { type: 'button', class: classes('overview-bank', overdrawn && 'overdrawn'), title: `Open ${bank}` },
    el('span', {}, bank),
    el('span', { class: 'k-truncate' }, totalsText(balances) || 'Not connected'),
  );
  line.addEventListener('click', (event) => {
    // The line sits inside the card. Without this, one click would open the bank and then bubble
    // up to the card's listener, which would open the overview over it.
    event.stopPropagation();
    open('bank', id);
  });
  return line;
}
