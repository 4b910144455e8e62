/** What every home begins and ends with. */
import './frame.css';
import { button, linkButton } from '#pages/kit/button';
import { type Content, classes, el } from '#pages/kit/el';

const KINDS = { glass: undefined, pri: 'primary', wine: undefined } as const;

interface HomeHeader {
  /** Written in capitals. */
  eyebrow: string;
  title: Content;
  lead?: Content;
  side?: Content;
}

export function homeHeader({ eyebrow, title, lead, side }: HomeHeader): HTMLElement {
  const beside = [side].flat().filter(Boolean);
  return el(
    'header',
    { class: 'rh-head' },
    el(
      'div',
      { class: 'rh-titles' },
      el('div', { class: 'rh-eb' }, eyebrow.toUpperCase()),
      el('h1', { class: 'rh-h1' }, title),
      el('p', { class: 'rh-lead' }, lead),
    ),
    beside.length > 0 && el('div', { class: 'rh-side' }, beside),
  );
}

/** `pri` is the one thing to do; `wine` stands out beside it. A click does not open the card under the button. */
export function homeButton(
  label: string,
  { kind = 'glass', small, onClick }: { kind?: keyof typeof KINDS; small?: boolean; onClick?: () => unknown } = {},
): HTMLButtonElement {
  const control = button(label, {
    kind: KINDS[kind],
    size: small ? 'small' : undefined,
    onClick,
    attributes: { class: classes('rh-btn', kind) },
  });
  control.addEventListener('click', (event) => event.stopPropagation());
  return control;
}

export function placeholder(text: string): HTMLElement {
  return el('p', { class: 'rh-ph' }, text);
}

/** All that a home shows when its facts cannot be read. */
export function unreadable(): HTMLElement {
  return placeholder('The companies could not be read on this computer just now.');
}

export function overviewLink(showOverview: () => void): HTMLElement {
  return linkButton('Every company at a glance →', showOverview, { attributes: { class: 'rh-lnk rh-alt' } });
}
