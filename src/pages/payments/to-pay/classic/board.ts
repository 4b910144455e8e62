/** The main side: the drop zone, the pills that choose a list, and the bills in their lanes. */
import { orRefusal } from '#pages/kit/answers';
import { bridge } from '#pages/kit/bridge';
import type { Content } from '#pages/kit/el';
import { repaint } from '#pages/kit/redraw/repaint';
import { tabs } from '#pages/kit/tabs';
import { SERVICE_NAME } from '#shared/addresses';
import type { BillRow } from '#shared/bills/row';
import { uniqueBy } from '#shared/collections';
import { localDay, startOfMonth } from '#shared/days';
import { joinPresent } from '#shared/text';
import { oneOf } from '#shared/values';
import { lanesOf } from '../lanes';
import { BILL_FILTERS, type BillFilter, plainMoney, rowSub, rowTitle, verdictChip } from '../words';
import { billDropZone } from './add-files';
import { setMode } from './aside';
import { openBill } from './bill';
import { flagOf } from './budget';
import { expectedList, loadExpected } from './orders';
import { boardRow, listing } from './parts';
import { loadRequests, requestList } from './requests';
import { type Screen, takeTurn } from './screen';

/** The orders are read in every mode: their pill counts them, and a step on a bill may have taken one away. */
export async function reload(screen: Screen): Promise<void> {
  // Not awaited: whoever waits for `reload` waits for the bills or the requests, but not for the
  // orders.
  void loadExpected(screen);
  if (screen.mode === 'expected') paintMain(screen);
  else await (screen.mode === 'incoming' ? loadRequests(screen) : loadBills(screen));
}

/**
 * Draws all three slots from what `screen` holds and reads nothing from the service itself, so it
 * can be called before a read, after it, and whenever a selection changes.
 */
export function paintMain(screen: Screen): void {
  if (screen.signal.aborted) return;
  const { slots, mode } = screen;
  repaint(slots.drop, mode === 'bills' && billDropZone(screen));
  repaint(slots.pills, pills(screen));
  repaint(slots.list, { bills: billList, expected: expectedList, incoming: requestList }[mode](screen));
}

/** Reads the first page, or with `more` the next, and then the open bill. */
async function loadBills(screen: Screen, more = false): Promise<void> {
  // `bills` is held across the wait although `chooseFilter` replaces `screen.bills`. That works
  // because a new filter is followed at once by a reload, whose turn makes this answer unwanted
  // before it could be written to the old object.
  const { mcId, bills, filter } = screen;
  const isWanted = takeTurn(screen, 'list');
  paintMain(screen);
  const answer = await orRefusal(bridge.billsList(mcId, { ...filter.query, cursor: more ? bills.cursor : null }));
  if (!isWanted()) return;
  bills.loading = false;
  if (!answer.ok) {
    bills.error = 'off' in answer ? 'To Pay is not on for this company yet.' : answer.error;
    return paintMain(screen);
  }
  bills.error = null;
  // The month is applied after the read, so a page of paid bills may add few rows or none while
  // the cursor still moves on.
  const listed = filter.id === 'paid' ? answer.bills.filter(isOfThisMonth) : answer.bills;
  // A bill that comes again on the next page is listed once: A and B followed by B and C make
  // three rows.
  bills.rows = more ? uniqueBy([...bills.rows, ...listed], ({ bill }) => bill) : listed;
  bills.cursor = answer.cursor;
  screen.counts = answer.counts;
  screen.mail = answer.mailAddress ?? screen.mail;
  // Only a first page selects, and only when nothing is selected yet. It takes the first row of
  // the first lane, which need not be the first row that the service sent.
  if (!more) bills.selected ??= lanesOf(bills.rows)[0]?.rows[0]?.bill ?? null;
  paintMain(screen);
  // The selected bill is read again even if the list no longer holds it, and keeps its place in
  // the aside.
  if (bills.selected) await openBill(screen, bills.selected, { scroll: false });
}

/** The service lists the paid bills of every month. */
function isOfThisMonth({ paidOn }: BillRow): boolean {
  // A bill without a paid date is kept. On 17 May the month starts on 1 May, so a bill paid on 30
  // April is left out and one paid on 1 May stays.
  return !paidOn || paidOn >= startOfMonth(localDay());
}

function pills(screen: Screen): HTMLElement {
  const { counts, reqCounts, qrOn, mode, filter, expected } = screen;
  // Two open, one claimed and three paid requests count as 6. A count of zero becomes undefined in
  // the pills below. "Expected" stays among them while it is the chosen mode, even when its last
  // order is gone.
  const underWay = reqCounts ? reqCounts.open + reqCounts.claimed + reqCounts.paid : 0;
  const choices = [
    ...BILL_FILTERS.map(({ id, label, count }) => ({ value: id, label, count: (count && counts[count]) || undefined })),
    ...(expected.length > 0 || mode === 'expected'
      ? [{ value: 'expected', label: 'Expected', count: expected.length || undefined }]
      : []),
    ...(qrOn ? [{ value: 'incoming', label: 'Incoming', count: underWay || undefined }] : []),
  ];
  return tabs(choices, {
    label: 'Which bills',
    value: mode === 'bills' ? filter.id : mode,
    onChange(value) {
      // Filters and modes share one row of tabs, so a value that is neither "expected" nor
      // "incoming" leads to the bills. Filter and mode must both be set before `reload`, which
      // chooses by them what to read.
      const chosen = BILL_FILTERS.find(({ id }) => id === value);
      if (chosen) chooseFilter(screen, chosen);
      setMode(screen, oneOf(value, ['expected', 'incoming']) ?? 'bills');
      void reload(screen);
    },
  });
}

function chooseFilter(screen: Screen, filter: BillFilter): void {
  screen.filter = filter;
  // Rows and cursor belong to the filter before and are dropped, while the selected bill is
  // carried over, so it stays open beside the new list.
  screen.bills = { ...screen.bills, rows: [], cursor: null, loading: true };
}

function billList(screen: Screen): Content {
  const text =
    screen.filter.id === 'all'
      ? 'Every bill of the company that waits to be reviewed or paid shows here — dropped, mailed, scanned or sent from Mossbinder.'
      : 'No bill in this list right now.';
  return listing(screen.bills, {
    lanes: lanesOf(screen.bills.rows),
    drawRow: (row) => billRow(screen, row),
    // With `more` the next page is added to the rows; without it the list is read from its start.
    load: (more) => loadBills(screen, more),
    reading: `Reading To Pay from ${SERVICE_NAME}…`,
    failed: 'To Pay could not be read',
    empty: { title: 'Nothing here', text },
  });
}

function billRow(screen: Screen, row: BillRow): HTMLElement {
  // A flag from `flagOf` takes the place of the verdict chip. It is also handed a way to paint the
  // board again.
  return boardRow({
    id: row.bill,
    title: rowTitle(row),
    subtitle: joinPresent([rowSub(row), row.order && 'From an order']),
    amount: plainMoney(row.amount, row.currency),
    chip: flagOf(screen, row, () => paintMain(screen)) ?? verdictChip(row),
    selected: row.bill === screen.bills.selected,
    // Opened by hand, a bill is scrolled to its top, unlike one that a reload reads again.
    onOpen: () => void openBill(screen, row.bill),
  });
}
