/** The invoices of a yacht, or of a firm on shore: by state, with a preview of one. */
import { card, chip, money, p, span } from '#pages/kit/screens/nodes';
import { groupsOf, sumBy, unique } from '#shared/collections';
import { daysBetween } from '#shared/days';
import type { InvoiceList, SalesInvoice } from '#shared/invoicing/records';
import { compareText, joinPresent } from '#shared/text';
import { dateLong, dayTime, nearDayLong } from '#shared/written-days';
import { money2 } from '#shared/written-money';
import { dayOf, zoneCity } from '#shared/zones';
import type { InvoiceContext, InvoiceNode, InvoiceNodes } from '../context';
import { isCancelLine, isPaidByRequest, lastPaidOn, numberAfter, shortName } from '../derived-facts';
import { firstAct } from '../journal';
import { stateChip } from '../marks';
import { iw, timeOf } from '../words/fill';
import { clientName, kindLabel, sourceWords, stateWord } from '../words/invoice';
import { emptyNote, filterOf, type ListData, leftOutWords, STATES, tabs } from './filter';
import { menuCard } from './menu';
import { previewCard } from './preview';

/**
 * Lays out the invoices of a yacht or a shore firm: tabs, lines on what is shown and when, tiles
 * of sums, then the invoices grouped by state beside the menu and a preview. Tabs and tiles count
 * all the items, while the groups hold only what the filter lets through. Acts on tiles and rows
 * carry a state or an id, and the filter and selection come back in through the data. A list that
 * is null leaves the menu alone on the screen.
 */
export function yachtList(ctx: InvoiceContext, data: ListData, items: SalesInvoice[]): InvoiceNodes {
  const { filter, selected, details, list } = data;
  // Orders are passed as null, so the menu never marks an order option as empty here.
  const menu = menuCard(ctx, list, `New invoice · ${ctx.company} is a ${kindLabel(ctx.kind)}`, null);
  // Sums of nothing would say that the company has no invoices.
  if (!list) return [menu];
  const shown = filterOf(items, filter);
  // Words on what was left out take the place of "All … shown", which would otherwise claim too
  // much. Under another filter the line counts instead, such as "3 of 12 shown".
  const all = leftOutWords(data) ?? `All ${items.length} shown · pick a tab to filter`;
  const counted = filter === 'all' ? all : `${shown.length} of ${items.length} shown`;
  const nothing = [p(iw('list.empty'), 'lead'), p(emptyNote(ctx), 'note')];
  const main = card(
    `Invoices · ${ctx.company} · ${items.length}`,
    [...(items.length > 0 ? groups(ctx, data, shown) : nothing), numberingNote(list, items)],
    { right: [items.length > 0 && span('newest first', 'cd')] },
  );
  // Searched among all the items, so a chosen invoice stays in the preview when a tab hides its
  // row. With none chosen, the first invoice from an APA deposit is shown, below the menu instead
  // of above it; with no such invoice there is no preview.
  const chosen = items.find(({ id }) => id === selected);
  const previewed = chosen ?? items.find(({ source }) => source?.type === 'apa');
  // The detail is preferred because the list row may have no lines.
  const preview = previewed && previewCard(ctx, details[previewed.id] ?? previewed, chosen !== undefined);
  return [
    tabs(data, items),
    p(counted, 'muted'),
    p(asOfWords(ctx), 'muted'),
    tiles(items),
    { k: 'grid', main: [main], side: chosen ? [preview, menu] : [menu, preview] },
  ];
}

function asOfWords({ now, tz, me, role }: InvoiceContext): string {
  const place = zoneCity(tz);
  return joinPresent([
    `As of ${dateLong(now, tz)}, ${timeOf(now, tz)} ${place}`,
    'Thistlecomb',
    joinPresent([me, role], ', '),
    role === 'captain' && 'you read them here',
  ]);
}

/**
 * One tile: which invoices it counts, what it adds up and what it says beneath.
 */
interface TileSpec {
  name: string;
  /** The state that the tile filters by. */
  state: string;
  /**
   * In minor units of the invoice's own currency.
   */
  amountOf(invoice: SalesInvoice): number;
  /** Said after the numbers. */
  ending?: string;
  /**
   * Stands in place of the numbers when no invoice is in the state.
   */
  none: string;
}

/**
 * Shown in this order. Drafts and paid invoices add up their totals, sent and overdue ones only
 * what is still due.
 */
const TILES: readonly TileSpec[] = [
  { name: 'Draft', state: 'draft', amountOf: ({ total_minor }) => total_minor, ending: 'not sent', none: 'none' },
  {
    name: 'Sent · unpaid',
    state: 'sent',
    // For a part payment the total would overstate what is awaited: with 100000 invoiced and 60000
    // still due, 60000 is added.
    amountOf: ({ due_minor }) => due_minor,
    ending: 'waiting',
    none: 'nothing waiting',
  },
  { name: 'Paid', state: 'paid', amountOf: ({ total_minor }) => total_minor, none: 'none' },
  { name: 'Overdue', state: 'overdue', amountOf: ({ due_minor }) => due_minor, none: 'none' },
];

/** Money of different currencies is never added, so each has a sum of its own. */
function tiles(items: readonly SalesInvoice[]): InvoiceNode {
  return {
    k: 'tiles',
    items: TILES.map(({ name, state, amountOf, ending, none }) => {
      // The same filter as the list uses, with the same state as the tile's act, so the count
      // agrees with the rows that the tile leads to.
      const found = filterOf(items, state);
      const byCurrency = groupsOf(found, ({ currency }) => [currency]);
      // Two invoices in EUR of 100000 and 50000 and one in USD of 20000 give two sums, 150000 and
      // 20000. A group holds at least one invoice, so its first can name the currency.
      const sums = byCurrency.map((some) => money(sumBy(some, amountOf), some[0].currency, true));
      // The map makes a new array, so sorting in place leaves the items as they were.
      const numbers = found.map(({ number }) => number).sort(compareText);
      // With nothing found the tile shows a zero, in the currency of the first invoice, or in EUR
      // when there are none.
      return {
        k: [found.length > 0 ? `${name} · ${found.length}` : name],
        v: sums.length > 0 ? sums : [money(0, items[0]?.currency ?? 'EUR', true)],
        sub: [found.length > 0 ? joinPresent([numbers.join(' + '), ending]) : none],
        act: { a: 'filter', state },
      };
    }),
  };
}

function groups(ctx: InvoiceContext, { details, selected }: ListData, shown: readonly SalesInvoice[]): InvoiceNode[] {
  const byState = new Map(groupsOf(shown, ({ state }) => [state]).map((some) => [some[0].state, some]));
  // STATES sets the order of the groups. A state it does not list comes after them, so its
  // invoices are still shown, and unique keeps a state found in both from being drawn twice.
  return unique([...STATES, ...byState.keys()]).flatMap((state): InvoiceNode[] => {
    const invoices = byState.get(state);
    if (!invoices) return [];
    const rows = invoices.map((invoice) => ({
      main: [`${invoice.number} · ${clientName(invoice)}`],
      sub: [yachtRowSub(ctx, invoice, details[invoice.id])],
      amt: [money(invoice.total_minor, invoice.currency, true)],
      end: [stateChip(invoice), invoice.source?.type === 'apa_topup' && chip(sourceWords(invoice) ?? '', 'line')],
      act: { a: 'select', id: invoice.id } as const,
      on: invoice.id === selected,
    }));
    return [p(`${stateWord(state)} · ${invoices.length}`, 'lbl'), { k: 'list', rows }];
  });
}

function numberingNote(list: InvoiceList | null, items: readonly SalesInvoice[]): InvoiceNode | null {
  // No next number, or no list, means no note.
  const next = list?.next_number;
  if (!next) return null;
  // A draft in the list adds the number that follows the next one.
  const after = items.some(({ state }) => state === 'draft') && numberAfter(next);
  const until = iw('numbering.until', { number: next });
  // The closing full stop is cut so that the sentence can run on: words that end in "7." go on as
  // "7, then 8."
  const first = after ? `${until.replace(/\.$/, '')}, then ${after}.` : until;
  return p(`${first} ${iw('numbering.from_tolvik')}`, 'note');
}

/** What is invoiced, as the row says it. */
function contentWords({ source, currency }: SalesInvoice, detail: SalesInvoice | undefined): string[] {
  const { lines = [], note } = detail ?? {};
  // An invoice that is not from bills is described by its line only when it has exactly one.
  // Without a detail there are no lines, so it says nothing.
  if (source?.type !== 'bills') return lines.length === 1 ? [lines[0]?.name ?? ''] : [];
  const parts = lines.map(({ name, amount_minor }) => `${shortName(name)} ${money2(amount_minor, currency)}`);
  // The first line of the note that is neither blank nor about a cancellation.
  const reason = note?.split('\n').find((line) => line.trim() && !isCancelLine(line)) ?? '';
  // Shortens the reason to its heading: "The engine service: two filters" becomes "engine
  // service".
  const said = reason.replace(/^The /, '').replace(/:.*$/, '').trim();
  return [parts.length > 0 ? `From bills · ${parts.join(' + ')}` : '', said];
}

/** When a draft was made, and by whom. */
function draftWords(ctx: InvoiceContext, { id, issue_date, due_date }: SalesInvoice) {
  const created = firstAct(ctx, id, 'created');
  const made = created && `draft created ${dayTime(created.at, ctx.tz)}${created.by ? ` by ${created.by}` : ''}`;
  // A missing due date counts as due on issue. With issue on 1 June and due on 15 June the row
  // says 14 days.
  const isDueLater = due_date && due_date !== issue_date;
  const due = isDueLater ? `due ${daysBetween(issue_date, due_date)} days after issue` : 'due on issue';
  return [made, due, 'not sent'];
}

function issuedWords(ctx: InvoiceContext, invoice: SalesInvoice, detail: SalesInvoice | undefined) {
  const { id, state, issue_date, due_date, source, request } = invoice;
  const { tz, now } = ctx;
  const sent = firstAct(ctx, id, 'sent');
  // The time stands right after the issue date, so it is given only when the sending fell on that
  // same day in the company's zone.
  const sentTime = sent && dayOf(sent.at, tz) === issue_date ? timeOf(sent.at, tz) : '';
  // Unlike a draft, an issued invoice with no due date says nothing about when it is due.
  const due = due_date === issue_date ? 'due on issue' : due_date && `due ${nearDayLong(due_date, tz, now)}`;
  // The date of payment is read from the detail, so until that is there a paid row shows no date.
  const paidOn = state === 'paid' && detail ? lastPaidOn(detail) : undefined;
  const isMatched = source?.type === 'apa_topup' && detail && isPaidByRequest(detail);
  return [
    joinPresent([`issued ${nearDayLong(issue_date, tz, now)}`, sentTime], ' '),
    state !== 'canceled' && due,
    paidOn && `paid ${nearDayLong(paidOn, tz, now)}${isMatched ? ', matched' : ''}`,
    request?.qz_ref,
  ];
}

/**
 * Joins what is invoiced with how far it has come. The helpers leave gaps as empty or missing
 * values and rely on this join to drop them.
 */
function yachtRowSub(ctx: InvoiceContext, invoice: SalesInvoice, detail: SalesInvoice | undefined): string {
  const life = invoice.state === 'draft' ? draftWords(ctx, invoice) : issuedWords(ctx, invoice, detail);
  return joinPresent([...contentWords(invoice, detail), ...life]);
}
