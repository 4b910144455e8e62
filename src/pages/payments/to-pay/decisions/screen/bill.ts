/** The selected bill, beside the list. */
import { banner } from '#pages/kit/banner';
import { button, linkButton } from '#pages/kit/button';
import { type Content, el } from '#pages/kit/el';
import { section as block, row, stack } from '#pages/kit/layout';
import { repaint } from '#pages/kit/redraw/repaint';
import { emptyState } from '#pages/kit/states';
import { eyebrow, muted } from '#pages/kit/text';
import { lwFundingPage } from '../funding';
import { detailModel } from '../models/detail';
import type { Act } from '../models/detail/acts';
import type { Section } from '../models/detail/sections';
import type { Bill, Seat } from '../models/records';
import { amountEl, chipEl, factsEl } from './parts';
import { billIn, type Live, type Screen } from './state';

/**
 * Paints the selected bill into the aside slot. paintBill looks the bill up in the live data, and
 * detailModel supplies the words that billEl lays out, unless a funding page takes their place.
 * The buttons change no bill themselves: an act is handed to screen.start, and the order link sets
 * the page and paints again. That link is missing for a proposed order, whose page would leave
 * this bill out.
 */
function orderLink(screen: Screen, { bill, order }: Bill): Content {
  if (!order || order.link === 'proposed') return null;
  return linkButton(`The bills of ${order.number ?? 'its order'}`, () => {
    screen.page = { kind: 'order', order: order.order, focus: bill };
    screen.paint();
  });
}

/**
 * Only the section with the key "link" gets the way to the order's other bills. A section without
 * a title is headed "Order".
 */
function sectionEl(screen: Screen, bill: Bill, { key, title, chip, lines, rows }: Section): HTMLElement {
  return block(
    { title: title ?? 'Order', chips: chip && chipEl(chip) },
    factsEl(rows),
    lines.map((line) => el('p', {}, line)),
    key === 'link' && orderLink(screen, bill),
  );
}

/**
 * Primary wins over caution: a "reject" that is also primary is drawn as primary. The id serves
 * both as the data-key attribute and as the act to start.
 */
function actButton(screen: Screen, bill: Bill, { id, label, primary, disabled }: Act): HTMLElement {
  return button(label, {
    kind: primary ? 'primary' : id === 'reject' || id === 'discard' ? 'caution' : undefined,
    off: disabled,
    attributes: { 'data-key': id },
    onClick: () => screen.start(bill.bill, id),
  });
}

/**
 * The actions bar is built only when there are acts, so a bill without them shows no empty bar.
 * The explicit comparison yields false there, where the bare length would put a 0 among the
 * contents.
 */
function billEl(screen: Screen, bill: Bill, seat: Seat): Content[] {
  const model = detailModel(bill, seat);
  const { label, chips, payee, status, warning, facts, sections, notes, acts, stop, foot } = model;
  return [
    row({ justify: 'space-between', wrap: true }, eyebrow(label), row({ gap: 1 }, chips.map(chipEl))),
    el(
      'div',
      { class: 'tp-body' },
      stack({ gap: 0 }, el('h2', {}, payee), amountEl(model), status && muted(status)),
      warning && banner({ tone: 'bad', text: warning }),
      factsEl(facts),
      sections.map((section) => sectionEl(screen, bill, section)),
      notes.map((note) => muted(note)),
      stop && banner({ tone: 'warn', text: stop }),
      foot && muted(foot),
    ),
    acts.length > 0 &&
      el(
        'div',
        { class: 'tp-actions' },
        row(
          { wrap: true },
          acts.map((act) => actButton(screen, bill, act)),
        ),
      ),
  ];
}

export function paintBill(screen: Screen, live: Live): void {
  const { slots, selected } = screen;
  const bill = billIn(live, selected);
  // The selected bill may have left the live data since the last paint. The slot is then repainted
  // with the hint, so that no outdated bill stays with its buttons.
  if (!bill) {
    repaint(slots.aside, emptyState({ text: 'Each bill opens beside the list.', compact: true }));
    return;
  }
  // Null here means the ordinary detail, which is also the fallback when the funding page has
  // nothing for this bill.
  const funding = live.seat.lanternwick ? lwFundingPage(bill, live.seat) : null;
  repaint(slots.aside, ...(funding ? [funding] : billEl(screen, bill, live.seat)));
}
