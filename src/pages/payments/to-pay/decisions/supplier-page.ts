/** The To Pay of a company that supplies others. */
import { button } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import { chip } from '#pages/kit/chip';
import { el } from '#pages/kit/el';
import { row } from '#pages/kit/layout';
import { list } from '#pages/kit/list';
import { repaint } from '#pages/kit/redraw/repaint';
import { emptyState } from '#pages/kit/states';
import { eyebrow, muted } from '#pages/kit/text';
import { type SupplierModel, supplierModel } from './models/supplier';
import { paintBill } from './screen/bill';
import { amountEl, billRow, billsCard, factsEl, logLine, paintHead } from './screen/parts';
import type { Live, Screen } from './screen/state';

/**
 * Draws the page of a supplier: the bills it has to pay, then what others owe it, and one of the
 * two in detail beside them. `paintSupplier` builds the model from the open bills and
 * `screen.incoming`, fills the main slot and then decides who draws the aside. A selected bill
 * goes to `paintBill`; otherwise `paintIncoming` shows the model's detail, or empties the aside
 * when there is none.
 */
function paintIncoming({ slots, classic }: Screen, detail: SupplierModel['detail']): void {
  if (!detail) {
    repaint(slots.aside);
    return;
  }
  const { label, chips, lead, facts, side, notes, act } = detail;
  repaint(
    slots.aside,
    row(
      { justify: 'space-between', wrap: true },
      eyebrow(label),
      row(
        { gap: 1 },
        chips.map((words) => chip(words)),
      ),
    ),
    el(
      'div',
      { class: 'tp-body' },
      el('h2', {}, lead),
      amountEl(detail),
      factsEl(facts),
      side.length > 0 && [eyebrow('On the client’s side'), factsEl(side)],
      notes.map((note) => el('p', {}, note)),
    ),
    el('div', { class: 'tp-actions' }, button(act, { onClick: () => classic('incoming') })),
  );
}

export function paintSupplier(screen: Screen, live: Live): void {
  const { seat, open, unlisted } = live;
  // `screen.incoming` is still null when its read has not succeeded, and the model is built from
  // that too. A later read that fails leaves the earlier answer in place.
  const model = supplierModel(open, screen.incoming, seat);
  const { upToDate, chip: company, dateChip, context, toPay, incoming, detail } = model;
  const bills = toPay.rows.map((listed) => billRow(listed, screen));
  const none = { title: 'Nothing to pay', text: `Bills ${seat.company} has to pay arrive here. There are none.` };
  paintHead(screen, seat, upToDate, { text: company, tone: 'line' }, { text: dateChip, tone: 'line' });
  // Only the bills to pay are drawn with the screen, which makes their rows open on a press. The
  // incoming rows are drawn without it and merely tell of a request.
  repaint(
    screen.slots.main,
    muted(context),
    card({ title: toPay.title, flush: bills.length > 0 }, bills.length > 0 ? list(bills) : emptyState(none)),
    billsCard(incoming.title, { footer: muted(incoming.note) }, list(incoming.rows.map((listed) => billRow(listed)))),
    logLine(seat, `From this Mac's log · ${upToDate}`),
  );
  // Nothing is selected by default here, unlike in `paintList`. With `selected` null no bill
  // matches, since a missing `unlisted` gives undefined and not null, and so the incoming detail
  // is shown.
  if (![...open, unlisted].some((bill) => bill?.bill === screen.selected)) paintIncoming(screen, detail);
  else paintBill(screen, live);
}
