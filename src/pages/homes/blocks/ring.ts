/*
 * Draws a ring whose band is a CSS conic gradient around a centre. Tones first become equal arcs
 * in degrees, and the arcs then become colour stops, so a caller with uneven arcs can start at the
 * second step. The label is the accessible name of the whole, since the band carries no text.
 */
import { type Content, el } from '#pages/kit/el';
import type { HomeTone } from './pieces';

const COLOURS: Partial<Record<HomeTone, string>> = { ok: 'var(--ok)', warn: 'var(--warn)' };
const FAINT = 'var(--wash-strong)';

/** Part of a ring's band, in degrees from the top. */
export interface Arc {
  from: number;
  to: number;
  tone: HomeTone;
}

/** One segment for each thing, done or not. */
export function ring(
  tones: readonly HomeTone[],
  size: number,
  band: number,
  centre: Content,
  label: string,
): HTMLElement {
  return arcRing(segmentsOf(tones), size, band, centre, label);
}

export function segmentsOf(tones: readonly HomeTone[]): Arc[] {
  const width = 360 / (tones.length || 1);
  // Taken from both ends of a segment: four tones are 90° wide each, so the first runs from 2.5°
  // to 87.5°, 5° before its neighbour.
  const gap = tones.length > 6 ? 2 : 2.5;
  return tones.map((tone, place) => ({ from: place * width + gap, to: (place + 1) * width - gap, tone }));
}

export function arcRing(arcs: readonly Arc[], size: number, band: number, centre: Content, label: string): HTMLElement {
  const stops = arcs.flatMap(({ from, to, tone }) => {
    const colour = COLOURS[tone] ?? FAINT;
    const [start, end] = [`${from.toFixed(2)}deg`, `${to.toFixed(2)}deg`];
    // Two stops at the same angle make a hard edge; with one, the colour would fade into the gap.
    return [`transparent ${start}`, `${colour} ${start}`, `${colour} ${end}`, `transparent ${end}`];
  });
  const ground = stops.length > 0 ? `conic-gradient(${stops.join(', ')})` : 'none';
  const bandElement = el('div', { class: 'hb-ring-band', style: `background: ${ground}` });
  return el(
    'div',
    { class: 'hb-ring', role: 'img', 'aria-label': label, style: `--size: ${size}px; --band: ${band}px` },
    bandElement,
    el('div', { class: 'hb-ring-centre' }, centre),
  );
}
