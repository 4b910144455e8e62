/** The payment card that floats over the welcome stage. */
import { tolvikWordmark } from '#pages/kit/brand';
import { classes, el } from '#pages/kit/el';
import { reducedMotion } from '#pages/kit/theme';
import { mountShader, TEX } from './backdrop';

interface CardOptions {
  last4?: string;
  holder?: string;
  secondLine?: string;
  /** A copy that is never animated. */
  still?: boolean;
}

const TILT_DEGREES = 9;

/**
 * The gradient shares the shader's colours, so the card has a similar face before the canvas is
 * drawn, or without it. The defaults are placeholders, not anyone's details.
 */
export function tolvikCardEl(options: CardOptions = {}): HTMLElement {
  const { last4 = '0000', holder = 'CARDHOLDER NAME', secondLine = 'M/Y YACHT', still } = options;
  const style = `background: linear-gradient(135deg, ${TEX.light}, ${TEX.middle} 45%, ${TEX.dark})`;
  return el(
    'div',
    { class: classes('tw-card', still && 'still'), style },
    el('div', { 'aria-hidden': 'true' }, tolvikWordmark()),
    el('div', { class: 'tw-card-chip' }),
    el('div', { class: 'tw-card-number' }, `•••• •••• •••• ${last4}`),
    el(
      'div',
      { class: 'tw-card-foot' },
      el('div', {}, holder, el('small', {}, secondLine)),
      el('div', { class: 'tw-card-scheme' }, 'VISA', el('small', {}, 'Business')),
    ),
  );
}

/**
 * Reduced motion still gets the marble, as one motionless frame, but no tilt. A touch screen gets
 * the flow without the tilt, as it has no hovering pointer.
 */
export function mountCardFx(card: HTMLElement): void {
  const reduced = reducedMotion();
  mountShader(card, reduced);
  if (!reduced && matchMedia('(hover: hover) and (pointer: fine)').matches) followPointer(card);
}

function followPointer(card: HTMLElement): void {
  let frame = 0;
  const tilt = ({ clientX, clientY }: PointerEvent) => {
    const { left, top, width, height } = card.getBoundingClientRect();
    // Both offsets run from -0.5 to 0.5 with 0 at the centre. At the right edge dx is 0.5, which
    // turns the card 9 degrees and puts the spot at 100%.
    const dx = (clientX - left) / width - 0.5;
    const dy = (clientY - top) / height - 0.5;
    card.style.transform = `perspective(1200px) rotateX(${-2 * dy * TILT_DEGREES}deg) rotateY(${2 * dx * TILT_DEGREES}deg) scale(1.03)`;
    card.style.setProperty('--spot', `${(dx + 0.5) * 100}% ${(dy + 0.5) * 100}%`);
  };
  card.append(el('div', { class: 'tw-glare' }));
  card.addEventListener('pointerenter', (event) => {
    card.classList.add('hovered');
    tilt(event);
  });
  // Several moves within one frame cost one layout read and one style change, because each
  // replaces the tilt still waiting.
  card.addEventListener('pointermove', (event) => {
    cancelAnimationFrame(frame);
    frame = requestAnimationFrame(() => tilt(event));
  });
  // The waiting tilt must be cancelled before the reset, or it would tilt the card again after the
  // pointer has gone.
  card.addEventListener('pointerleave', () => {
    cancelAnimationFrame(frame);
    card.classList.remove('hovered');
    card.style.transform = '';
  });
}
