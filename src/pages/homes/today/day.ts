/** What is left before evening; for a new company, what is left to set up. */
import { el } from '#pages/kit/el';
import { joinPresent } from '#shared/text';
import { doneRing } from '../blocks/done-ring';
import { actLink, card, cardHead, mark } from '../blocks/pieces';
import { canSetUp, goSetup } from '../company-cards/set-up';
import type { DayItem } from '../models/day';
import type { SetupRow } from '../rules/set-up';

/**
 * Shared by both cards, so the ring keeps its size when one takes the other's place.
 */
const RING = { size: 150, band: 13 };

/**
 * The common shape into which both cards turn their entries, so that ringCard needs to know
 * neither day items nor setup steps.
 */
interface ListItem {
  done: boolean;
  title: string;
  detail: string;
  /**
   * Changes the colour of the detail and nothing else.
   */
  isLate?: boolean;
  action?: { label: string; run: () => unknown };
}

export function dayCard(items: readonly DayItem[], goTo: (key: DayItem['key']) => unknown): HTMLElement {
  const ring = doneRing(items, { ...RING, open: 'warn', word: 'CLEAR', spoken: 'things clear today' });
  const list = items.map(({ key, done, title, detail, tone, action }): ListItem => {
    // An item without an action gets no link. The others hand their key to `goTo`, which leaves
    // the destination to the caller.
    const link = action === undefined ? undefined : { label: action, run: () => goTo(key) };
    return { done, title, detail, isLate: tone === 'warn', action: link };
  });
  return ringCard('Your day', 'what is left before evening', ring, list, 'open');
}

/**
 * `companies` is the number of companies the steps are spread over; it decides whether a step has
 * to say where it is still open.
 */
export function setupCard(steps: readonly SetupRow[], companies: number): HTMLElement {
  const isSeveral = companies > 1;
  const ring = doneRing(steps, { ...RING, open: 'ghost', word: 'DONE', spoken: 'setup steps done' });
  const list = steps.map(({ key, done, title, doneTitle, detail, action, open }): ListItem => {
    // The link leads to the first open company in which this person can do the step. If there is
    // none, the line has no link and says that a manager does it.
    const first = open.find(({ mcId }) => canSetUp(key, mcId));
    // A finished step returns early and so carries no link.
    if (done) return { done, title: doneTitle, detail: isSeveral ? 'every company' : 'Done' };
    // With 3 companies and the step open in 2, their labels are listed; open in all 3, it says
    // "every company". A single company leaves this out of the detail.
    const where = open.length === companies ? 'every company' : open.map(({ label }) => label).join(', ');
    return {
      done,
      title,
      detail: joinPresent([detail, isSeveral && where, !first && 'a manager does this']),
      action: first && { label: action, run: () => goSetup(key, first.mcId) },
    };
  });
  return ringCard('Getting set up', 'each step fills a part of this page', ring, list, 'ghost');
}

/**
 * `open` is the mark for entries that are not done; done ones get the same mark in both cards.
 */
function ringCard(
  title: string,
  meta: string,
  ring: HTMLElement,
  items: readonly ListItem[],
  open: 'open' | 'ghost',
): HTMLElement {
  const lines = items.map(({ done, title: what, detail, isLate, action }) =>
    el(
      'li',
      {},
      mark(done ? 'done' : open),
      el(
        'div',
        {},
        el('b', {}, what),
        el('span', { class: isLate ? 'rh-warn' : 'k-muted' }, detail),
        action && actLink(action.label, action.run),
      ),
    ),
  );
  return card('th-day', title, cardHead(title, meta), el('div', { class: 'th-day-body' }, ring, el('ul', {}, lines)));
}
