/** The small marks that provisioning's cards and tables share. */
import type { OrderDetail } from '#core/provisioning/orders/reads';
import { chip } from '#pages/kit/chip';
import { type Content, el } from '#pages/kit/el';
import { row } from '#pages/kit/layout';
import { muted } from '#pages/kit/text';
import type { Tone } from '#pages/kit/tone';
import { joinPresent } from '#shared/text';
import { allergenText } from '../words/preferences';

type GuestAllergy = OrderDetail['answer']['allergens'][number]['guests'][number];

function levelTone(level: string): Tone {
  if (level === 'over') return 'bad';
  return level === 'amber' || level === 'unbudgeted' ? 'warn' : 'ok';
}

/** What an order does to its budget line, and the words on it. */
export function checkLine(label: string, level: string, note: Content): HTMLElement {
  return row({ wrap: true }, chip(label, levelTone(level), { dot: true }), muted(note));
}

/** A guest must not have what the line holds. */
export function guestBadge({ guest, allergen, severity }: GuestAllergy): HTMLElement {
  const what = allergen ? allergenText(allergen) : 'an allergen';
  return chip('Guest allergy', 'bad', { title: `${guest}: ${joinPresent([what, severity], ', ')}` });
}

/** A titled part of a card or a sheet. */
export function part(title: string, ...content: Content[]): HTMLElement {
  return el('section', { class: 'p6-part' }, el('h4', {}, title), ...content);
}

/** A table's cell with a note under its words. */
export function twoLines(words: Content, note: Content): HTMLElement {
  return el('div', { class: 'p6-two-lines' }, words, note);
}
