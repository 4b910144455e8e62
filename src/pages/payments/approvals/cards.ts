/** One thing that waits in the inbox, and one that was decided today. */

import type { DoneItem } from '#core/payments/inbox/records';
import { amountText } from '#pages/kit/amount';
import { button, pressedOnce } from '#pages/kit/button';
import { chip } from '#pages/kit/chip';
import { el, flag } from '#pages/kit/el';
import { row, stack } from '#pages/kit/layout';
import { listRow } from '#pages/kit/list';
import { eyebrow, muted, strong, toned } from '#pages/kit/text';
import { toneOf } from '#pages/kit/tone';
import { capitalize } from '#shared/text';
import { money2 } from '#shared/written-money';
import type { InboxCard } from './model/cards';

/**
 * Taken from the card model, so the ids that a button may pass on follow the actions an InboxCard
 * can hold.
 */
export type Act = (action: InboxCard['actions'][number]['id']) => unknown;

export interface Openable {
  /** A move opens beside the list; an order or a bill has a page of its own. */
  isOpen?: boolean;
  toggle(): void;
}

/**
 * The model says 'amber' where the kit's word is 'warn'; every other tone goes to toneOf as it
 * stands.
 */
export function chipEl({ text, tone }: { text: string; tone: string }): HTMLElement {
  return chip(text, toneOf(tone === 'amber' ? 'warn' : tone));
}

function chipsEl({ chips, note }: InboxCard): HTMLElement | null {
  // Without chips or a note the card gets null here, not an empty row.
  if (chips.length === 0 && !note) return null;
  // Only the first coloured chip is drawn, so a card should carry at most one. It stands before
  // the note, and the neutral 'line' chips come after.
  const budget = chips.find(({ tone }) => tone !== 'line');
  const neutral = chips.filter(({ tone }) => tone === 'line');
  return row({ wrap: true }, budget && chipEl(budget), note && muted(note), neutral.map(chipEl));
}

/** Its buttons keep their own clicks. */
export function cardEl(card: InboxCard, { act, open }: { act: Act; open: Openable | null }) {
  const { id, tag, title, sub, cautions, meta, actions, amount_minor, currency, kind } = card;
  // An order without actions waits for someone else. Its sub then stands beside the title instead
  // of below it.
  const isOwnOrder = kind === 'order' && actions.length === 0;
  const heading = open
    ? el(
        'button',
        { type: 'button', class: 'ib-open', 'aria-expanded': open.isOpen?.toString(), 'data-key': id },
        title,
      )
    : strong(title);
  const element = el(
    'article',
    { class: 'ib-card', 'data-own': flag(actions.length === 0), 'data-open': flag(open?.isOpen), 'aria-label': title },
    stack(
      { gap: 1 },
      eyebrow(tag),
      row({ wrap: true }, heading, isOwnOrder && muted(sub)),
      !isOwnOrder && sub && el('div', {}, sub),
      chipsEl(card),
      cautions.map((words) => toned('warn', words)),
      actions.map(({ off }) => off && strong(off)),
      meta && muted(meta),
    ),
    stack(
      { gap: 2, align: 'end' },
      amountText(money2(amount_minor, currency)),
      actions.length > 0 &&
        row(
          { class: 'ib-acts' },
          actions.map((action) =>
            pressedOnce(
              button(action.label, {
                kind: action.primary && 'primary',
                disabled: Boolean(action.off),
                title: action.off ?? undefined,
                attributes: { 'data-key': `${id}:${action.id}` },
                onClick: () => act(action.id),
              }),
            ),
          ),
        ),
    ),
  );
  // The title button has no handler of its own: its click bubbles up to the article and toggles
  // there, which also covers the keyboard. A second handler on the title would toggle twice.
  // Clicks inside .ib-acts are left out, so that pressing Approve does not open the card as well.
  if (open) {
    element.addEventListener('click', ({ target }) => {
      if (target instanceof Element && !target.closest('.ib-acts')) open.toggle();
    });
  }
  return element;
}

/**
 * Without an open the row is neither selected nor given a handler. The toggle is handed over
 * detached from its object, so an implementation must not rely on "this". The "done:" key keeps a
 * decided move apart from a waiting card with the same id.
 */
export function doneRow(item: DoneItem, open: Openable | null): HTMLElement {
  const { kind, title, sub, amount_minor, currency, state, tone, id } = item;
  return listRow({
    start: eyebrow(capitalize(kind)),
    title,
    subtitle: sub,
    end: [amountText(money2(amount_minor, currency)), chipEl({ text: state, tone })],
    wrap: true,
    selected: open?.isOpen,
    key: `done:${id}`,
    onOpen: open?.toggle,
  });
}
