/** What the other tabs of the budget say of Cash. */
import type { BudgetContext } from '#pages/budget/frame/context';
import { labelled, note } from '#pages/budget/parts/text';
import { linkButton } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import { type Content, el, fill } from '#pages/kit/el';
import { row, stack } from '#pages/kit/layout';
import { nowIso } from '#shared/clock';
import { runnerOf } from '../funding/acts';
import { actButton, amountRow, quietly } from '../parts';
import { cashPage } from './model';
import { go, heldOf, loadWhenDue, stateOf } from './state';

/**
 * This text is also the key by which the card is found among the week's figure cards, so it has to
 * equal the label that weekCards gives it. If one changes alone, the card reports that there is
 * nothing to ask.
 */
const TITLE = 'Next top-up';

export function nextTopUpCard(ctx: BudgetContext): HTMLElement {
  const body = stack({});
  const fillCard = () => {
    loadWhenDue(ctx);
    fill(body, nextTopUp(ctx));
  };
  // Leaves a way to redraw in the shared state. It does nothing once the body has left the
  // document. The first fill is called directly below, because the new body is not attached yet
  // and the check would stop it.
  stateOf(ctx).fillCard = () => body.isConnected && fillCard();
  fillCard();
  return labelled(TITLE, card({ title: TITLE, class: 'b2-bucket' }, body));
}

function nextTopUp(ctx: BudgetContext): Content {
  const held = heldOf(ctx);
  const { read, loading } = stateOf(ctx);
  // The figures need weekly periods, so an answer by day or month counts as none here. An error is
  // shown once loading has ended.
  if (held?.answer.by !== 'week') return !loading && read?.error && note(read.error);
  const { cards, belowShort, banner } = cashPage({ ...held, now: nowIso(), zoom: 'week' });
  const next = cards.find(({ label }) => label === TITLE);
  // Without a floor nothing is proposed, which does not mean that nothing is needed.
  if (!next) return note(banner?.title ?? 'Nothing to ask the owner in the next 13 weeks.');
  const warning = belowShort ?? banner?.title;
  return [
    amountRow(next.value, next.chip ?? null),
    el('p', {}, next.sub),
    warning && note(warning),
    row(
      { wrap: true, justify: 'space-between' },
      next.act && actButton(quietly(next.act), runnerOf(ctx)),
      linkButton('Cash', () => go(ctx, { kind: 'cash' })),
    ),
  ];
}
