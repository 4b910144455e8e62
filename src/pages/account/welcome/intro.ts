/** The word mark over a horizon, with which the window opens. */
import './welcome.css';
import { tolvikWordmark } from '#pages/kit/brand';
import { el, svg, uniqueId } from '#pages/kit/el';
import { reducedMotion } from '#pages/kit/theme';

const SHOWN_MS = 1650;
const FADE_MS = 520;

let introPlayed = false;
let leaving: Promise<void> | null = null;

/** While the intro shows, answers when it starts to leave. */
export function introLeaving(): Promise<void> | null {
  return leaving;
}

/** Plays once in a page's life, and answers when it starts to leave: by itself, or at the first click or key. */
export function playLaunchIntro(): Promise<void> {
  const isSkipped = introPlayed || reducedMotion();
  introPlayed = true;
  if (isSkipped) return Promise.resolve();

  const overlay = el('div', { class: 'tw-intro', role: 'presentation' }, sky(), horizon(), wordmarkLayer());
  const { promise, resolve } = Promise.withResolvers<void>();
  const showing = new AbortController();
  const finish = () => {
    if (showing.signal.aborted) return;
    showing.abort();
    overlay.classList.add('leaving');
    resolve();
    setTimeout(() => {
      overlay.remove();
      leaving = null;
    }, FADE_MS);
  };
  overlay.addEventListener('click', finish);
  window.addEventListener('keydown', finish, { capture: true, signal: showing.signal });
  setTimeout(finish, SHOWN_MS);
  document.body.append(overlay);
  leaving = promise;
  return promise;
}

/** The sky, with a grain that keeps its gradient from banding. */
export function sky(): HTMLElement {
  const id = uniqueId('grain');
  const noise = svg('feTurbulence', { type: 'fractalNoise', baseFrequency: 0.9, numOctaves: 2, stitchTiles: 'stitch' });
  const grain = svg(
    'svg',
    { class: 'tw-grain', 'aria-hidden': 'true' },
    svg('filter', { id }, noise),
    svg('rect', { width: '100%', height: '100%', filter: `url(#${id})` }),
  );
  return el('div', { class: 'tw-sky' }, grain);
}

export function horizon(): HTMLElement {
  return el('div', { class: 'tw-horizon' });
}

export function wordmarkLayer(): HTMLElement {
  return el('div', { class: 'tw-mark', 'aria-hidden': 'true' }, tolvikWordmark());
}
