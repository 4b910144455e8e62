/** The small pieces that the people screens share. */
import './people.css';
import { avatar } from '#pages/kit/avatar';
import { chip } from '#pages/kit/chip';
import { type Content, el } from '#pages/kit/el';
import { type Icon, icon } from '#pages/kit/icon';
import type { Tone } from '#pages/kit/tone';
import type { Member } from './members';
import { roleLabel } from './roles';
import { displayName, initials } from './words';

/**
 * A role that is not here, such as crew, looks up undefined, and its chip is made without a tone.
 */
const ROLE_CHIP = new Map<string, Tone>([
  ['owner', 'ok'],
  ['manager', 'busy'],
  ['captain', 'accent'],
]);

export function roleChip(role: string): HTMLElement {
  return chip(roleLabel(role), ROLE_CHIP.get(role));
}

export function personAvatar(member: Member, { big = false } = {}): HTMLElement {
  const { name, emails, uid } = member.person;
  return avatar(displayName(member), { size: big ? 40 : 28, letters: initials(name, emails[0]?.email ?? uid ?? '') });
}

/**
 * The words share one span, so they stay a single item beside the icon.
 */
export function iconNote(drawing: Icon, ...words: Content[]): HTMLElement {
  return el('div', { class: 'pp-note' }, icon(drawing), el('span', {}, ...words));
}
