import { CircleAlert, CircleCheck, Info, TriangleAlert, X } from 'lucide';
import { iconButton } from './button';
import { type Content, el } from './el';
import { type Icon, icon } from './icon';
import type { Tone } from './tone';

const ICONS: Record<Tone, Icon> = {
  neutral: Info,
  accent: Info,
  busy: Info,
  ok: CircleCheck,
  warn: TriangleAlert,
  bad: CircleAlert,
};

interface BannerOptions {
  tone?: Tone;
  icon?: Icon;
  title?: Content;
  text?: Content;
  actions?: Content;
  /** Gives the banner a button that takes it away. */
  onDismiss?: () => void;
}

/** A line may end between a sign and its currency, and "€3,150" at the next one's start would look like no loss. */
function withWholeAmounts(words: Content): Content {
  if (typeof words !== 'string') return words;
  const parts = words.split(/([−+-][A-Z]*\p{Sc}[\d,.]+)/u);
  return parts.map((part, place) => (place % 2 === 1 ? el('span', { class: 'k-banner-amount' }, part) : part));
}

/** Something the person should know before going on. */
export function banner(options: BannerOptions): HTMLElement {
  const { tone = 'neutral', title, text, actions, onDismiss } = options;
  const dismiss = () => {
    element.remove();
    onDismiss?.();
  };
  const element: HTMLElement = el(
    'div',
    { class: 'k-banner', 'data-tone': tone, role: tone === 'bad' ? 'alert' : 'status' },
    icon(options.icon ?? ICONS[tone]),
    el(
      'div',
      { class: 'k-banner-words' },
      title && el('strong', {}, withWholeAmounts(title)),
      text && el('div', {}, withWholeAmounts(text)),
    ),
    actions && el('div', { class: 'k-row' }, actions),
    onDismiss && iconButton(X, 'Dismiss', { size: 'small', onClick: dismiss }),
  );
  return element;
}
