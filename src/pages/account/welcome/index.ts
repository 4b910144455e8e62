/** The scene shown while the person has nothing to work on yet. It frames one button. */
import { ArrowRight } from 'lucide';
import { type Action, button } from '#pages/kit/button';
import { type Content, classes, el, svg } from '#pages/kit/el';
import { reducedMotion } from '#pages/kit/theme';
import { pageEdition } from '#pages/navigation/edition';
import { STATEMENT_VERIFY_URL } from '#shared/addresses';
import { BANKS } from '#shared/bank-kinds';
import type { AppFlavor } from '#shared/edition';
import { mountCardFx, tolvikCardEl } from './card';
import { horizon, introLeaving, sky, wordmarkLayer } from './intro';

interface StageWords {
  badge: string;
  sentence: string;
  primaryLabel: string;
  hint: string | null;
}

interface StageOptions {
  app?: AppFlavor;
  primaryLabel?: string;
  /** Null removes the edition's hint. */
  hint?: string | null;
  /**
   * The stage attaches no meaning to the click: whoever renders it decides what the button does.
   */
  onPrimary: Action;
}

/**
 * The record is keyed by every flavour, so a new one without words does not compile.
 */
const COPY: Record<AppFlavor, StageWords> = {
  quendrill: {
    badge: 'Operator',
    sentence:
      'The companies you manage, live on this Mac — signed statements, reconciliation and payments, end-to-end encrypted.',
    primaryLabel: 'Add a company',
    hint: 'Moving from another Mac? Add the company with its Tolvik UID and its history comes back from the network service.',
  },
  thistlecomb: {
    badge: 'Workspace · Beta',
    sentence:
      'Every company you run, with every bank it uses — dashboards, payments, tax and documents, in one window.',
    primaryLabel: 'Open a company',
    hint: null,
  },
  lanternwick: {
    badge: 'View only',
    sentence:
      'A read-only view of your companies’ banking. Sign in to Tolvik and each company is read from the network service.',
    primaryLabel: 'Open a company',
    hint: null,
  },
};

/**
 * One entry per word, as each enters on its own delay; the line breaks after the second.
 */
const HEADLINE = ['Your', 'yacht', 'operating', 'system.'];

const PILLARS = [
  ['Accounts & cards', 'Personal and corporate accounts for owners, crew and companies — EU, UK and worldwide.'],
  ['Tax & compliance', 'Taxes and social security, filed automatically in any jurisdiction.'],
  ['Fleet & lifecycle', 'A whole fleet’s finances in one place, from acquisition to sale.'],
];

/** Where each layer's waves start, and the height and amplitude of each. */
const SEA = {
  back: { x0: -90, heights: [34, 76, 140, 230], amplitudes: [8, 14, 22, 32] },
  front: { x0: 0, heights: [18, 52, 104, 180, 286], amplitudes: [6, 10, 16, 24, 36] },
};
/**
 * Eleven arches of 180 make 1980 units, more than the 1800 of the view box. The back layer
 * therefore still reaches past the right edge, to 1890, although it starts at -90.
 */
const WAVE_LENGTH = 180;
const WAVES = 11;

/**
 * Kept for the life of the page, so the entrance plays on the first render and later ones appear
 * at once.
 */
let stagePlayed = false;

/**
 * Builds the whole stage, appends it to the host without clearing what is there, and then starts
 * the effects on the floating card. The card in the reflection is a still copy and never gets
 * them.
 */
export function renderWelcomeStage(host: HTMLElement, options: StageOptions): void {
  const copy = COPY[options.app ?? pageEdition()];
  // A default replaces only undefined, so an explicit null hint survives and removes the line.
  const { primaryLabel = copy.primaryLabel, hint = copy.hint, onPrimary } = options;
  // This must be read before `stagePlayed` is set, or even the first render would count as a
  // repeat.
  const isQuick = stagePlayed || reducedMotion();
  // Null when no intro is showing, in which case the stage enters without being held.
  const intro = isQuick ? null : introLeaving();
  stagePlayed = true;

  const card = tolvikCardEl();
  const stage = el(
    'div',
    { class: classes('tw-stage', isQuick && 'quick', intro && 'from-intro held') },
    sky(),
    el(
      'div',
      { class: 'tw-top' },
      entering('span', 'tw-badge', 2, copy.badge),
      hero({ ...copy, primaryLabel, hint }, onPrimary),
      el('div', { class: 'tw-float', 'aria-hidden': 'true' }, card),
    ),
    horizon(),
    bottom(),
    wordmarkLayer(),
  );
  // The `held` class goes when the intro starts to leave, not when it is gone, so the two overlap.
  void intro?.then(() => stage.classList.remove('held'));
  host.append(stage);
  mountCardFx(card);
}

/** An element that enters after its own delay, in seconds. */
function entering(tag: 'div' | 'span' | 'p', name: string, delay: number, ...content: Content[]): HTMLElement {
  return el(tag, { class: classes('tw-in', name), style: `--delay: ${delay.toFixed(2)}s` }, ...content);
}

function hero({ sentence, primaryLabel, hint }: StageWords, onClick: Action): HTMLElement {
  // The words start at 2.05, 2.13, 2.21 and 2.29 seconds, before the sentence at 2.5. The plain
  // space between the spans keeps the headline readable as text.
  const words = HEADLINE.flatMap((word, place) => [
    entering('span', 'tw-word', 2.05 + 0.08 * place, word),
    ' ',
    place === 1 && el('br'),
  ]);
  return el(
    'div',
    { class: 'tw-hero' },
    entering('p', 'tw-eyebrow', 2, 'Marine-industry banking'),
    el('h1', {}, words),
    entering('p', 'tw-sentence', 2.5, sentence),
    entering(
      'div',
      'tw-action',
      2.65,
      button(primaryLabel, { kind: 'primary', size: 'large', endIcon: ArrowRight, onClick }),
    ),
    hint && entering('p', 'tw-hint', 2.8, hint),
  );
}

function bottom(): HTMLElement {
  // The pillars follow one another at 3, 3.12 and 3.24 seconds.
  const pillars = PILLARS.map(([title, line], place) =>
    entering('div', 'tw-pillar', 3 + 0.12 * place, el('strong', {}, title), el('p', {}, line)),
  );
  // A dot comes before each bank but the first, so none is left hanging at the end. It enters just
  // ahead of its name: for the second bank at 3.46 and 3.50 seconds.
  const banks = BANKS.flatMap(({ name }, place) => [
    place > 0 && entering('span', 'tw-dot', 3.34 + 0.12 * place, '·'),
    entering('span', 'tw-bank', 3.38 + 0.12 * place, name),
  ]);
  const verifyAt = STATEMENT_VERIFY_URL.replace('https://', '');
  return el(
    'div',
    { class: 'tw-bottom' },
    sea('back'),
    sea('front'),
    el(
      'div',
      { class: 'tw-reflection', 'aria-hidden': 'true' },
      tolvikCardEl({ still: true }),
      el('div', { class: 'tw-ripple' }),
    ),
    el('div', { class: 'tw-pillars' }, pillars),
    el(
      'div',
      { class: 'tw-foot' },
      el('p', { class: 'tw-banks' }, entering('span', 'tw-label', 3.3, 'Banks'), banks),
      entering('p', '', 3.8, `End-to-end encrypted · statements verify at ${verifyAt}`),
    ),
  );
}

/**
 * Draws one path per height, pairing heights and amplitudes by place, so both lists of a layer
 * must be equally long.
 */
function sea(layer: keyof typeof SEA): SVGSVGElement {
  const { x0, heights, amplitudes } = SEA[layer];
  const lines = heights.map((y, place) => {
    // The first back line is `M-90 34q90 -8 180 0` followed by ten `t180 0`. Each `t` mirrors the
    // previous control point, so crests and troughs alternate without being spelled out. A
    // quadratic curve reaches half its control height, here 4 units.
    const first = `M${x0} ${y}q${WAVE_LENGTH / 2} -${amplitudes[place]} ${WAVE_LENGTH} 0`;
    return svg('path', { d: first + `t${WAVE_LENGTH} 0`.repeat(WAVES - 1) });
  });
  // The sea stretches to whatever box the stylesheet gives it, as its aspect ratio is not
  // preserved.
  const frame = {
    class: `tw-sea ${layer}`,
    viewBox: '0 0 1800 360',
    preserveAspectRatio: 'none',
    'aria-hidden': 'true',
  };
  return svg('svg', frame, lines);
}
