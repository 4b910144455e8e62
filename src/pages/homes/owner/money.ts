/** What the owner's companies hold, and the question to Tolvik beside it. */
import { ArrowUp } from 'lucide';
import { wholeMoney } from '#pages/charts/words';
import { headlineAmount } from '#pages/kit/amount';
import { iconButton } from '#pages/kit/button';
import { el } from '#pages/kit/el';
import { textInput } from '#pages/kit/field';
import { row } from '#pages/kit/layout';
import { muted, truncated } from '#pages/kit/text';
import { isViewOnlyEdition } from '#pages/navigation/edition';
import { getModule } from '#pages/navigation/modules';
import { navigate } from '#pages/navigation/routes';
import { byLargest } from '#shared/balances';
import { joinPresent } from '#shared/text';
import { card, cardHead } from '../blocks/pieces';
import { placeholder } from '../frame/header';
import { type CashAcross, type CashLine, cashAsOfWords } from './words/cash';

/**
 * Sums in different currencies are never added up: one becomes the headline and the others are
 * named beneath it. The lines below then give the companies one by one.
 */
export function moneyCard(across: CashAcross, now: number): HTMLElement {
  const head = cardHead('Money in banks across your companies');
  const [largest, ...others] = byLargest(across.totals).map(([currency, amount]) => wholeMoney(amount, currency));
  // No totals means that no balance is known, so the card shows the placeholder without any
  // company lines.
  if (!largest) {
    const nothing = 'No bank copy yet — balances appear once a bank of your companies has been read.';
    return card('oh-money', 'Money in banks', head, placeholder(nothing));
  }
  // With a single currency this is false and only the words on the time of reading remain. With
  // three it reads "and … and …, kept apart".
  const apart = others.length > 0 && `and ${others.join(' and ')}, kept apart`;
  return card(
    'oh-money',
    'Money in banks',
    head,
    headlineAmount(largest, { large: true }),
    muted(joinPresent([apart, cashAsOfWords(across, now)])),
    el('ul', { class: 'oh-lines' }, across.lines.map(cashRow)),
  );
}

/**
 * A known amount carries its stale words as a small addition without the leading "bank ", so "bank
 * read yesterday" becomes "read yesterday". An unknown amount has those words in its place, such
 * as "no bank copy yet".
 */
function cashRow({ label, amount, currency, stale }: CashLine): HTMLElement {
  const isKnown = amount !== null && currency !== null;
  const title = isKnown && stale ? `${label}: ${stale} — counted in the total as it was then` : undefined;
  return el(
    'li',
    { title, 'data-stale': stale ? '' : undefined },
    truncated(label),
    el(
      'span',
      { class: 'k-amount' },
      isKnown ? wholeMoney(amount, currency) : stale,
      isKnown && stale && el('small', {}, ` · ${stale.replace(/^bank /, '')}`),
    ),
  );
}

/** Null in the edition that only reads, and without a company to ask about. */
export function askCard(mcId: number | undefined): HTMLElement | null {
  // The module is checked as well, because asking means navigating to it.
  if (mcId === undefined || isViewOnlyEdition() || !getModule('ask')) return null;
  // Shared by the Enter key and the button. It may name the input declared below, as it runs only
  // after both exist. A question of spaces alone clears the field and goes nowhere.
  const ask = () => {
    const question = input.value.trim();
    // The assistant has it from here.
    input.value = '';
    if (question) navigate({ mcId, module: 'ask', params: { q: question } });
  };
  const input = textInput({ label: 'Ask Tolvik', placeholder: 'How much did the yard cost this year?', onEnter: ask });
  const send = iconButton(ArrowUp, 'Send', { onClick: ask });
  return card('oh-ask', 'Ask', cardHead('Ask Tolvik'), row({}, input, send));
}
