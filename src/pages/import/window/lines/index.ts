/** The second step: what each line of the export becomes, one after another, by button or by key. */
import { ArrowLeft, ArrowRight } from 'lucide';
import { type ButtonOptions, button, iconButton } from '#pages/kit/button';
import { toggle } from '#pages/kit/choice';
import { type Child, el, fill } from '#pages/kit/el';
import { spacer } from '#pages/kit/layout';
import { emptyState, loadingState } from '#pages/kit/states';
import type { ImportAction, LineView } from '#shared/import/sessions';
import type { ImportPage } from '../context';
import { lineCard } from './line-card';
import { decisionButton, matches } from './matches';
import { entered, freePayment } from './model';
import { acceptClearMatches, decideLine, moveBy, showLine } from './open';

/**
 * Paints the step in which lines are decided: the line's card on the left, what was found for it
 * on the right, and the decisions in the foot. paintLines is run by the page's paint and draws
 * from the shared state, while the buttons hand their work to the functions that move and decide.
 * Painting is frequent, as choosing a payment triggers it, so the left card is kept between paints
 * and only the right side is refilled.
 */
const CLEAR_TITLE = 'Accept every line with one clear match (one exact payment, ≥ 0.9, well ahead of the rest)';

/** What the left card was drawn from. It stays while only the payments change, since a new frame loads its PDF anew. */
let drawn: { view: LineView; filePlace: number; element: HTMLElement } | null = null;

function keptLineCard(page: ImportPage, view: LineView): HTMLElement {
  const { filePlace } = page.state;
  // The view is compared by identity, so a line read again gets a new card even at the same index.
  // A card that another step has pushed out of the document is not used again.
  if (drawn?.view === view && drawn.filePlace === filePlace && drawn.element.isConnected) return drawn.element;
  drawn = { view, filePlace, element: lineCard(page, view) };
  return drawn.element;
}

function footer(page: ImportPage, view: LineView): Child[] {
  const canMatch = freePayment(page.state) !== null;
  const leading = entered(page.state);
  // The primary button is the action that Enter would take. Only the match can be barred from
  // leading, so that a disabled button is not marked as primary.
  const decide = (action: ImportAction, mayLead = true): ButtonOptions => ({
    kind: mayLead && leading === action ? 'primary' : undefined,
    onClick: () => decideLine(page, action),
  });
  // The index counts from zero: of five lines, the one at index 4 has no next.
  return [
    iconButton(ArrowLeft, 'Previous line (←)', { disabled: view.index === 0, onClick: () => moveBy(page, -1) }),
    iconButton(ArrowRight, 'Next line (→)', {
      disabled: view.index >= view.total - 1,
      onClick: () => moveBy(page, 1),
    }),
    el(
      'span',
      { title: CLEAR_TITLE },
      toggle('Accept clear matches', {
        checked: page.state.session?.autoAccept,
        onChange: (on) => acceptClearMatches(page, on),
      }),
    ),
    spacer(),
    decisionButton('Match to this payment', leading === 'match' && '⏎', {
      ...decide('match', canMatch),
      disabled: !canMatch,
    }),
    decisionButton('Paid in cash', 'C', decide('cash')),
    decisionButton('No payment yet', 'N', decide('no-payment')),
    decisionButton('Skip line', 'S', decide('skip')),
    decisionButton('Not ours', 'X', decide('not-ours')),
    button('Sync…', { title: 'What will happen, then Sync', onClick: () => page.go('sync') }),
  ];
}

function withoutView(page: ImportPage): HTMLElement {
  // No view while work runs means that the line is still loading; otherwise reading it has failed,
  // and the session's cursor tells which line to try again.
  if (page.state.busy) return loadingState('Loading the line…');
  const retry = button('Try again', { onClick: () => showLine(page, page.state.session?.cursor ?? 0) });
  return emptyState({ text: 'The line could not be read.', actions: retry });
}

export function paintLines(page: ImportPage): void {
  const { body, foot, state } = page;
  const { view } = state;
  if (!view) {
    fill(body, withoutView(page));
    return;
  }
  const line = keptLineCard(page, view);
  // A kept card still has its side column next to it, which is reused. A new card has no neighbour
  // and gets a new column.
  const side = (line.isConnected && line.nextElementSibling) || el('div', { class: 'iw-side' });
  fill(side, matches(page, view));
  // Filling the body again would take the kept card out of the document and load its PDF anew.
  if (!line.isConnected) fill(body, el('div', { class: 'iw-halves iw-desk' }, line, side));
  fill(foot, footer(page, view));
}
