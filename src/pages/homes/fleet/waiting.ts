/** The payments that the owners have to decide on, beside the figures. */
import { User } from 'lucide';
import { wholeMoney } from '#pages/charts/words';
import { amountText } from '#pages/kit/amount';
import { el } from '#pages/kit/el';
import { icon } from '#pages/kit/icon';
import { truncated } from '#pages/kit/text';
import { payeeWords } from '#pages/payments/approval-cards/words';
import { agoWords, localDaysAgo } from '#shared/stamps';
import { joinPresent, plural } from '#shared/text';
import { doneRing } from '../blocks/done-ring';
import { card, cardHead } from '../blocks/pieces';
import { NOT_KNOWN_YET } from '../frame/arrivals';
import type { SetupRow } from '../rules/set-up';
import { type FleetCompany, largestSum } from './company';

const TITLE = 'Waiting for owners';
/**
 * Limits the lines only; the count and the sum in the head cover all that waits.
 */
const SHOWN = 4;

/**
 * Has three outcomes: a list, a quiet line that nothing waits, or one that this is not known yet
 * while other companies are arriving.
 */
export function waitingCard(companies: readonly FleetCompany[], now: number, areOthersArriving: boolean): HTMLElement {
  // Each payment takes its company's label along, since the lines are no longer grouped. They
  // follow the order of the companies, so the first company alone may fill the card.
  const waiting = companies.flatMap(({ label, waitingOwner }) =>
    waitingOwner.map((payment) => ({ ...payment, label })),
  );
  // Has to come before the plain check for an empty list, which would otherwise announce that no
  // payment waits while some may still arrive.
  if (waiting.length === 0 && areOthersArriving) {
    return card('fh-waiting', TITLE, cardHead(TITLE, ''), quietLine(NOT_KNOWN_YET));
  }
  if (waiting.length === 0) {
    const quiet =
      'No payment waits for an owner. One an operator asks about lands here — who asked, why, and since when.';
    return card('fh-waiting', TITLE, cardHead(TITLE, 'no payment'), quietLine(quiet));
  }
  // One record per payment, so that two payments in the same currency do not overwrite each other
  // under one key.
  const sum = largestSum(waiting.map(({ amount, currency }) => ({ [currency]: amount })));
  const lines = waiting.slice(0, SHOWN).map((payment) => {
    const { amount, currency, reference, askedAt, askNote, firstToPayee, label } = payment;
    // Null where the day of asking is not known; the line then says just "Asked".
    const days = localDaysAgo(askedAt, now);
    const asked = days === null ? 'Asked' : `Asked ${agoWords(days)}`;
    // A first payment to a payee takes precedence over the note, as in the rows of what needs
    // someone. With neither, the part drops out.
    const why = firstToPayee ? 'first payment to this payee' : askNote && `“${askNote}”`;
    return el(
      'li',
      {},
      el('b', {}, truncated(payeeWords(payment))),
      amountText(wholeMoney(amount, currency)),
      el('span', { class: 'k-muted' }, joinPresent([label, reference])),
      el('span', { class: 'rh-warn' }, joinPresent([asked, why])),
    );
  });
  // With six payments this says "6 payments" above four lines.
  const meta = `${plural(waiting.length, 'payment')} · ${sum}`;
  return card('fh-waiting', TITLE, cardHead(TITLE, meta), el('ul', {}, lines));
}

/**
 * Takes the place of `waitingCard` during set-up, under the same title and class. It reads only
 * the steps, no payments, and its ring shows how many of them are done.
 */
export function setupWaitingCard(steps: readonly SetupRow[]): HTMLElement {
  const ring = doneRing(steps, { size: 132, band: 12, open: 'ghost', word: 'SET UP', spoken: 'setup steps done' });
  return card(
    'fh-waiting',
    TITLE,
    cardHead(TITLE, 'nothing yet'),
    ring,
    el(
      'p',
      {},
      'Each step fills a part of this page — the figures, the glance, the budgets, the map and the calendar.',
    ),
    quietLine(
      'Once an owner is invited, every payment an operator asks about waits here — who asked, why, and since when.',
    ),
  );
}

/**
 * The words in place of a list, shared by both cards.
 */
function quietLine(words: string): HTMLElement {
  return el('p', { class: 'fh-quiet' }, icon(User), words);
}
