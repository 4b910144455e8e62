/*
 * Draws a screen of figures, a payments table and some facts about accounts, people and an
 * invoice, all from constants in the module. The table is the one live piece: the search box
 * filters the constant rows and pushes the result back into the table that ledger holds. The
 * columns read the same rows for their cells, their sorting and the net total. Other callbacks
 * answer with a toast or open a small menu, and no payment is ever changed.
 */
import { Calendar, Download, FileText, Landmark, Plus } from 'lucide';
import { amount } from '#pages/kit/amount';
import { avatar, iconTile } from '#pages/kit/avatar';
import { button, linkButton } from '#pages/kit/button';
import { card, figure, figureStrip, tile } from '#pages/kit/card';
import { chip, filterPill } from '#pages/kit/chip';
import { copyButton } from '#pages/kit/copy-button';
import type { Content } from '#pages/kit/el';
import { searchInput } from '#pages/kit/field';
import { dayWord, fmtMoney, ibanGrouped, keepVesselName, periodWords } from '#pages/kit/format';
import { keyValues } from '#pages/kit/key-values';
import { grid, row, section, spacer, toolbar, withAside } from '#pages/kit/layout';
import { disclosure, list, listRow } from '#pages/kit/list';
import { moreButton, openMenu } from '#pages/kit/menu';
import { emptyState } from '#pages/kit/states';
import { type Column, table } from '#pages/kit/table';
import { mono, muted, prose, toned, truncated } from '#pages/kit/text';
import { toast } from '#pages/kit/toast';
import { sumBy } from '#shared/collections';

interface Payment {
  /**
   * A calendar day as year-month-day text, such as 2026-10-19. The table groups by the word made
   * from it, so rows with the same text land under the same heading.
   */
  day: string;
  party: string;
  category: string;
  documented: boolean;
  /**
   * Signed, in whole euros with decimals and not in cents: money that leaves is negative, money
   * that arrives is positive.
   */
  amount: number;
}

/**
 * Kept without spaces. The invoice card groups it for reading but gives this raw form to the copy
 * button.
 */
const IBAN = 'MT84MALT011000012345';
/**
 * The rows agree with the figures typed by hand in dataSection: the one positive row is the
 * 150,000 of money in, and 12,480 + 38,214.60 + 2,906.15 makes the 53,600.75 of money out. Change
 * a row and those figures, and the "4 lines" in the toolbar, have to follow by hand.
 */
const PAYMENTS: Payment[] = [
  { day: '2026-10-19', party: 'Port Vauban', category: 'Berthing', documented: true, amount: -12_480 },
  { day: '2026-10-19', party: 'Everdeen Holdings Ltd', category: 'Owner funding', documented: true, amount: 150_000 },
  {
    day: '2026-10-16',
    party: 'Société Méditerranéenne d’Avitaillement et de Soutage des Navires de Plaisance',
    category: 'Fuel',
    documented: false,
    amount: -38_214.6,
  },
  { day: '2026-10-16', party: 'Riviera Provisions', category: 'Provisioning', documented: true, amount: -2906.15 },
];

/**
 * Has to stand below PAYMENTS, because the net total is summed while the module loads. That sum is
 * 150,000 − 53,600.75 = 96,399.25, and it is formatted once, so the text given here stays the same
 * when a search hides rows.
 */
const COLUMNS: Column<Payment>[] = [
  {
    title: 'Counterparty',
    grow: true,
    // The name is wrapped in truncated because this column grows and one sample party is far
    // longer than the rest.
    cell: ({ party }) => row({ gap: 3 }, avatar(party, { size: 24, square: true }), truncated(party)),
    // The cell yields an element, so sorting needs the bare name given separately.
    sortBy: ({ party }) => party,
    total: 'Net',
  },
  { title: 'Category', cell: ({ category }) => toned('neutral', category) },
  { title: 'Documents', cell: ({ documented }) => (documented ? chip('Documented', 'ok') : chip('Missing', 'warn')) },
  {
    title: 'Amount',
    numeric: true,
    cell: (payment) => amount(payment.amount, 'EUR', { flow: true }),
    // Sorts by the signed number rather than by the formatted text, so −38,214.60 ranks below
    // −2,906.15.
    sortBy: (payment) => payment.amount,
    total: fmtMoney(sumBy(PAYMENTS, (payment) => payment.amount)),
  },
  {
    title: 'Actions',
    titleHidden: true,
    // The label carries the party, so the otherwise identical buttons of the rows can be told
    // apart by a screen reader. The entries come from a function, not from a ready list.
    cell: ({ party }) =>
      moreButton(`More for ${party}`, () => [
        { label: 'Documents…', icon: FileText, onSelect: () => toast('Documents') },
      ]),
  },
];

/**
 * Returns a list of blocks without a wrapper; the layout between them is left to whoever places
 * the content.
 */
export function dataSection(): Content {
  return [
    figureStrip([
      { label: 'Cash at the banks', value: fmtMoney(412_906.44), note: '3 banks · 7 accounts' },
      { label: 'Money in', value: fmtMoney(150_000), tone: 'ok', note: periodWords('2026-10-01', '2026-10-19') },
      { label: 'Money out', value: fmtMoney(53_600.75), note: '41 payments' },
      { label: 'To pay', value: fmtMoney(18_240), note: toned('warn', '2 bills overdue') },
    ]),
    ledger(),
    withAside([accounts(), people()], facts(), { width: 360 }),
  ];
}

function ledger(): HTMLElement {
  // Kept in a constant because the search handler below needs the same table to call setRows on.
  const lines = table({
    label: 'Payments',
    columns: COLUMNS,
    rows: PAYMENTS,
    groupBy: ({ day }) => dayWord(day),
    onOpen: ({ party }) => toast(`Opened ${party}`),
    empty: emptyState({ compact: true, text: 'No matches for current filters.' }),
  });
  // Filters the full constant list each time and not the rows now shown, so deleting letters
  // brings rows back. Both sides are lower-cased: "RIV" leaves Riviera Provisions alone. An empty
  // box matches every row, and words that match nothing hand the table an empty list.
  const search = (words: string) =>
    lines.setRows(PAYMENTS.filter(({ party }) => party.toLowerCase().includes(words.toLowerCase())));
  const onClear = () => toast('Cleared');
  // Both filter pills share this handler; the menu hangs on the pill that passed itself as the
  // anchor. Choosing the entry runs the same toast as clearing.
  const onOpen = (anchor: HTMLElement) =>
    openMenu(anchor, [{ label: 'All', checked: true, hint: '4', onSelect: onClear }], { label: 'Filter' });
  const actions = [button('Export', { icon: Download }), button('New payment', { kind: 'primary', icon: Plus })];
  return section(
    { title: 'Payments', actions },
    toolbar(
      searchInput({ placeholder: 'Search the history', onInput: search }),
      filterPill({ name: 'Category', value: 'All', active: false, onOpen, onClear }),
      filterPill({ name: 'Date', icon: Calendar, value: 'This month', active: true, onOpen, onClear }),
      spacer(),
      muted('4 lines · all banks'),
    ),
    card({ flush: true }, lines),
  );
}

function accounts(): HTMLElement {
  // Selection is fixed by the argument: a click raises a toast with the name and does not move the
  // mark to another tile.
  const account = (name: string, value: string, selected: boolean) =>
    tile(
      { selected, onClick: () => toast(name) },
      row({ gap: 3 }, iconTile(Landmark, { size: 36 }), figure({ label: name, value })),
    );
  return grid(
    { columns: 2 },
    account('Operating', fmtMoney(318_420.1), true),
    account('Charter', fmtMoney(102_115, 'USD'), false),
  );
}

function people(): HTMLElement {
  // The end slot takes any content, which lets one row close with a chip and the next with muted
  // words.
  const person = (name: string, subtitle: string, end: Content) =>
    listRow({ start: avatar(name), title: name, subtitle, end, onOpen: () => toast(name) });
  return card(
    { title: 'People', flush: true, actions: linkButton('Invite…', () => toast('Invite')) },
    list(
      person('Marta Keane', 'Captain', chip('Approves', 'accent')),
      person('Jonas Lindqvist', 'Chief engineer', muted('Seen 2 h ago')),
    ),
  );
}

/**
 * The sums hold together: 20% of 10,400 is 2,080, and the two make the 12,480 of the total. The
 * 'Order' pair is passed with null to show a fact that has no value.
 */
function facts(): HTMLElement {
  return card(
    { title: 'Invoice 2026-0412', chips: chip('Paid', 'ok') },
    keyValues([
      ['For', keepVesselName('M/Y Everdeen')],
      ['IBAN', [mono(ibanGrouped(IBAN)), copyButton(IBAN, { what: 'IBAN' })]],
      ['Order', null],
    ]),
    disclosure({ summary: 'How it was matched' }, prose('The amount, the reference and the day agree.')),
    keyValues(
      [
        ['Net', amount(10_400, 'EUR')],
        ['VAT 20%', amount(2080, 'EUR')],
      ],
      { spread: true, total: ['Total', amount(12_480, 'EUR')] },
    ),
  );
}
