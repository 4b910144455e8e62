/** The payments of the day, each with its one button. */
import { Check, FileText } from 'lucide';
import type { HomeExtra } from '#core/homes/records';
import { wholeMoney } from '#pages/charts/words';
import { can } from '#pages/companies/access';
import { amountText } from '#pages/kit/amount';
import { avatar, iconTile } from '#pages/kit/avatar';
import { figureStrip } from '#pages/kit/card';
import { el } from '#pages/kit/el';
import { list, listRow } from '#pages/kit/list';
import { repaint } from '#pages/kit/redraw/repaint';
import { navigate } from '#pages/navigation/routes';
import { byLargest } from '#shared/balances';
import { minBy } from '#shared/collections';
import { dayStart } from '#shared/days';
import { joinPresent, plural } from '#shared/text';
import { dayAndMonth } from '#shared/written-days';
import { actLink, card, cardHead, chip, goLink } from '../blocks/pieces';
import { homeButton } from '../frame/header';
import { TO_PAY_UNREAD } from '../models/day';
import { type HomeMoney, paidThisWeek } from '../rules/money';
import { sumByCurrency } from '../rules/words';
import type { PayRow, TodayCompany } from './rows';

const SHOWN = 6;
/** No other screen lists what was read and is not paid yet: To Pay has the bills alone, and Payments what was prepared. */
let isUnfolded = false;

/**
 * Keyed by a row's action, so buttonOf can look the button up directly; the literal types keep
 * each kind usable as a button kind.
 */
const BUTTONS = {
  pay: { label: 'Pay', kind: 'pri' },
  send: { label: 'Send', kind: 'wine' },
  ask: { label: 'Ask the owner', kind: 'glass' },
} as const;

/** A captain prepares payments, which somebody else sends. */
export function buttonOf({ action, sheetMc }: PayRow) {
  // The right is checked for the client under which the sheet opens, not the company's primary
  // one. Without it, a row to send becomes "Open", and both other actions become "Ask the owner".
  if (can(sheetMc, 'payments.execute')) return BUTTONS[action];
  return action === 'send' ? ({ label: 'Open', kind: 'glass' } as const) : BUTTONS.ask;
}

interface PayOptions {
  companies: readonly TodayCompany[];
  money: HomeMoney;
  runRow(row: PayRow): unknown;
  onAdd(): void;
  bills: ToPayBills | null;
  isUnread: boolean;
}

/** The bills in To Pay, and the company that has most of them for the person. */
type ToPayBills = { open: number; companies: number; first: number };

export function openToPay({ first }: ToPayBills): void {
  navigate({ mcId: first, module: 'topay' });
}

function billsLink(bills: ToPayBills | null): HTMLElement | null {
  if (!bills || bills.open === 0) return null;
  // False for a single company, which joinPresent leaves out: "4 bills in To Pay", or "4 bills in
  // To Pay of 2 companies".
  const where = bills.companies > 1 && `of ${bills.companies} companies`;
  return goLink(joinPresent([`${plural(bills.open, 'bill')} in To Pay`, where], ' '), () => openToPay(bills));
}

export function payCard(rows: readonly PayRow[], options: PayOptions): HTMLElement {
  if (rows.length === 0) {
    const head = cardHead('To pay', 'from the invoices read and not paid yet');
    return card('th-pay', 'To pay', head, calm(options), billsLink(options.bills));
  }
  // Amounts are added within a currency and never across: EUR 300 and GBP 50 stay two sums joined
  // by a plus sign.
  const sums = byLargest(sumByCurrency(rows, ({ amount }) => amount)).map(([code, sum]) => wholeMoney(sum, code));
  // One approved payment among the rows is enough to call them all payments, since "invoice" would
  // not fit it.
  const noun = rows.some(({ action }) => action === 'send') ? 'payment' : 'invoice';
  const head = cardHead(
    'To pay',
    `${plural(rows.length, noun)}${options.bills?.open ? ' outside To Pay' : ''} · ${sums.join(' + ')}`,
  );
  const element = card('th-pay', 'To pay');
  // Repaints the same card element, so unfolding does not redraw the home. The heading is built
  // once, as its count and sums cover the hidden rows too.
  function paint(): void {
    // Eight rows show the first six and "Show 2 more"; six or fewer show no link.
    const shown = isUnfolded ? rows : rows.slice(0, SHOWN);
    const lines = shown.map((row) => payLine(row, options.runRow));
    repaint(element, head, list(lines), rows.length > SHOWN && foldLink(rows.length, paint), billsLink(options.bills));
  }
  paint();
  return element;
}

function foldLink(total: number, paint: () => void): HTMLElement {
  const link = actLink(isUnfolded ? `Show the first ${SHOWN}` : `Show ${total - SHOWN} more`, () => {
    // The flag belongs to the module, not to this card, so a redraw of the home that builds a new
    // card keeps the list as the person left it. Painting afterwards also builds a link with the
    // other label.
    isUnfolded = !isUnfolded;
    paint();
  });
  link.dataset.key = 'more-to-pay';
  return link;
}

function payLine(row: PayRow, runRow: PayOptions['runRow']): HTMLElement {
  const { name, sub, note, noteTone, amount, currency } = row;
  const { label, kind } = buttonOf(row);
  const control = homeButton(label, { kind, small: true, onClick: () => runRow(row) });
  // Several rows share the word "Pay", so the name is added for whoever hears the buttons read
  // out.
  control.setAttribute('aria-label', `${label} — ${name}`);
  // The letter falls back with || because charAt gives an empty string, not null, for a blank
  // name.
  return listRow({
    start: avatar(name, { letters: name.trim().charAt(0).toUpperCase() || '·' }),
    title: name,
    subtitle: sub,
    end: [chip(note, noteTone), amountText(wholeMoney(amount, currency)), control],
  });
}

/**
 * What the card says when no row is left. It tells apart a home that has no invoices yet, one with
 * bills waiting in To Pay, one whose To Pay could not be read, and one with nothing left to pay.
 */
function calm({ companies, money, onAdd, bills, isUnread }: PayOptions): HTMLElement {
  const extras = companies.flatMap(({ extra }) => extra ?? []);
  // With no extra facts at all, it is not known whether an invoice ever came in, so the card does
  // not claim that there are none. Otherwise one open bill or one invoice ever read is enough.
  const hasDocuments =
    Boolean(bills?.open) || extras.length === 0 || extras.some(({ invoicesEver }) => invoicesEver > 0);
  const clear = isUnread ? TO_PAY_UNREAD : 'All clear';
  const [title, text] = hasDocuments
    ? [
        bills?.open ? 'Nothing else to pay' : clear,
        'No invoice read here is due within 45 days, and no approved payment waits to be sent.',
      ]
    : [
        'No invoices yet',
        'Drop a PDF or a photo — Tolvik reads the supplier, the amount, the due date and the VAT, and puts it here when it is due.',
      ];
  // The tick needs both documents and a To Pay that was read; an unread one gets the plain file
  // icon, so that it does not look settled.
  return el(
    'div',
    { class: 'th-calm' },
    hasDocuments && !isUnread ? iconTile(Check, { tone: 'ok', size: 40 }) : iconTile(FileText, { size: 40 }),
    el('div', {}, el('b', {}, title), el('p', { class: 'k-muted' }, text)),
    figureStrip([paidFigure(extras, money), dueFigure(companies, hasDocuments)]),
    !hasDocuments && homeButton('Add the first invoices', { kind: 'pri', small: true, onClick: onAdd }),
  );
}

function paidFigure(extras: readonly HomeExtra[], { historyFrom }: HomeMoney) {
  const { count, sums } = paidThisWeek(extras);
  // Without a start of the bank's history, an empty week cannot be told as one in which nothing
  // went out.
  const nothing = historyFrom ? 'nothing went out this week' : 'counted from the bank’s first week';
  return {
    label: 'PAID THIS WEEK',
    value: sums ?? '—',
    note: count > 0 ? plural(count, 'payment') : nothing,
  };
}

function dueFigure(companies: readonly TodayCompany[], hasDocuments: boolean) {
  const due = companies.flatMap(({ label, extra }) => (extra?.nextDue ? { ...extra.nextDue, label } : []));
  // Picks the earliest day across the companies: due on 3 July and 28 June, the second is shown.
  // Its company is named when there are several.
  const next = minBy(due, ({ dueDate }) => dayStart(dueDate));
  const label = 'NEXT DUE';
  if (!next) {
    const note = hasDocuments ? 'no invoice read here is due later' : 'appears with the first invoice';
    return { label, value: '—', note };
  }
  const note = joinPresent([next.supplier, companies.length > 1 && next.label]);
  return { label, value: `${wholeMoney(next.amount, next.currency)} · ${dayAndMonth(next.dueDate)}`, note };
}
