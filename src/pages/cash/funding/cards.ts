/** A funding request as a card, and the working behind its amount. */
import { labelled, note } from '#pages/budget/parts/text';
import { headlineAmount } from '#pages/kit/amount';
import { linkButton } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import { copyAndSay } from '#pages/kit/copy-button';
import { keyValues } from '#pages/kit/key-values';
import { row } from '#pages/kit/layout';
import { eyebrow } from '#pages/kit/text';
import { actButton, chipEl, historyEl, kvRows, type RunAct, stepsEl } from '../parts';
import type { RequestCard } from './card-model';
import type { Working } from './working';

/**
 * The card shows a shortened link, so the copy is made from the whole one, which is handed in
 * apart from the model.
 */
function copyLink(url: string): HTMLElement {
  const copy = () => copyAndSay(url, 'The pay link is copied', 'Could not copy');
  return row({ justify: 'end' }, linkButton('Copy', copy, { title: 'Copy the pay link' }));
}

export function requestCardEl(
  model: RequestCard,
  run: RunAct,
  { payUrl, next }: { payUrl?: string | null; next?: string | null },
): HTMLElement {
  const { title, facts, acts } = model;
  // Depends on the wording of the facts: a cancelled request has a 'Pay link' too, but with the
  // value 'closed', and must not offer a copy. The copy button also needs `payUrl`.
  const hasOpenLink = facts.some(({ k, v }) => k === 'Pay link' && v !== 'closed');
  // False without acts, so that the card is not given an empty footer.
  const footer = acts.length > 0 && acts.map((act) => actButton(act, run));
  const element = card(
    { title, chips: [chipEl(model.chip), chipEl(model.conf)], footer, class: 'cf-request' },
    headlineAmount(model.amount),
    stepsEl(model.steps),
    kvRows(facts),
    hasOpenLink && payUrl && copyLink(payUrl),
    historyEl(model.timeline),
    model.note && note(model.note),
    next && keyValues([['Next', next]]),
  );
  return labelled(title, element);
}

/**
 * The total belongs to the second list, the breakdown; the rounding note stands under the first
 * and is left out when there is none.
 */
export function workingEl({ title, kvs, rounded, breakdownTitle, rows, total }: Working): HTMLElement {
  return card(
    { title, class: 'cf-working' },
    kvRows(kvs),
    rounded && note(rounded),
    eyebrow(breakdownTitle),
    kvRows(rows, total),
  );
}
