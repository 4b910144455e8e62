/** The pieces that every page of To Pay is drawn with. */
import { amountText, headlineAmount } from '#pages/kit/amount';
import { linkButton } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import { chip, plainDot } from '#pages/kit/chip';
import type { Content } from '#pages/kit/el';
import { keyValues } from '#pages/kit/key-values';
import { row, stack } from '#pages/kit/layout';
import { listRow } from '#pages/kit/list';
import { setHeadRefreshNote } from '#pages/kit/refresh-note';
import { eyebrow, mono, muted } from '#pages/kit/text';
import { toneOf } from '#pages/kit/tone';
import { money2 } from '#shared/written-money';
import type { Chip, Fact, Seat } from '../models/records';
import type { ToPayRow } from '../models/row';
import { type Screen, select } from './state';

/** Bills count hundredths in every currency. */
export function amountEl({ amountMinor, currency }: Pick<ToPayRow, 'amountMinor' | 'currency'>): HTMLElement | null {
  return amountMinor === null ? null : headlineAmount(money2(amountMinor, currency), { large: true });
}

export function chipEl({ text, tone }: Chip): HTMLElement {
  return chip(text, toneOf(tone));
}

export function factsEl(facts: readonly Fact[]): HTMLElement | null {
  if (facts.length === 0) return null;
  return keyValues(facts.map(({ label, value, mono: isMono }) => [label, isMono ? mono(value) : value]));
}

/** A row that opens its bill beside the list. Without a screen it only tells of it. */
export function billRow({ bill, title, sub, chips, amountMinor, currency }: ToPayRow, screen?: Screen): HTMLElement {
  const amount = amountMinor !== null && amountText(money2(amountMinor, currency));
  const end = stack({ gap: 1, align: 'end' }, amount, row({ gap: 1, wrap: true, justify: 'end' }, chips.map(chipEl)));
  const opening = screen && { selected: bill === screen.selected, onOpen: () => select(screen, bill) };
  return listRow({ title, subtitle: sub, end, ...opening, key: bill, wrap: true });
}

/** Bills under a title, as a region of the page. */
export function billsCard(
  title: string,
  options: Omit<Parameters<typeof card>[0], 'title'>,
  rows: Content,
): HTMLElement {
  const element = card({ ...options, title, flush: true }, rows);
  element.setAttribute('aria-label', title);
  return element;
}

/** The way back from a page to the list. */
export function backBar(screen: Screen, title: string): HTMLElement {
  const back = linkButton('‹ To Pay', () => {
    screen.page = { kind: 'list' };
    screen.paint();
  });
  return row({ gap: 3 }, back, eyebrow(title));
}

/** The window's head has a refresh button of its own, and says beside it how fresh the figures are. */
export function paintHead({ surface }: Screen, { offline }: Seat, upToDate: string, ...chips: Chip[]): void {
  const shown: Chip[] = offline ? [...chips, { text: upToDate, tone: 'warn' }] : chips;
  surface.setHeader?.({ chips: shown.map(chipEl) });
  setHeadRefreshNote(upToDate);
}

/** Where the figures come from. */
export function logLine({ offline }: Seat, words: string): HTMLElement {
  return row({ gap: 2 }, plainDot(offline ? 'warn' : 'ok'), muted(words));
}
