/** The cards that show one figure, or one share. */
import { type Content, el } from '#pages/kit/el';
import { actLink, type CardAction, card, cardHead, chip, goLink, type HomeTone } from './pieces';
import { type Arc, arcRing } from './ring';

const RING_SIZE = 124;
const RING_BAND = 11;

export interface DocumentCounts {
  /** "Q2 2026". */
  quarter: string;
  filed: number;
  toCheck: number;
  total: number;
  readThisWeek: number;
  /** The company whose documents the link opens, where several have some to check. */
  first?: { label: string; toCheck: number };
}

export interface KpiCardInput {
  label: string;
  figure: string;
  sub: string;
  chip: string;
  tone: HomeTone;
  /** There is nothing to count yet. */
  ghost?: boolean;
  action?: CardAction;
}

export function kpiCard({ label, figure, sub, chip: word, tone, ghost, action }: KpiCardInput): HTMLElement {
  const head = el(
    'div',
    { class: 'hb-head' },
    el('div', { class: 'hb-caption' }, label.toUpperCase()),
    chip(word, tone, tone === 'ok' || tone === 'warn'),
  );
  const element = card(
    'hb-kpi',
    label,
    head,
    el('div', { class: 'k-figure-value' }, figure),
    el('div', { class: 'k-muted' }, sub),
    action && actLink(action.label, action.run),
  );
  element.toggleAttribute('data-ghost', ghost ?? false);
  return element;
}

/** How many of the quarter's payments are filed with their document. */
export function docsCard(docs: DocumentCounts | null, onOpen: () => unknown, onAdd: () => unknown): HTMLElement {
  const counts = docs && docs.total > 0 ? docs : null;
  const quarter = docs?.quarter.split(' ')[0];
  return card(
    'hb-docs',
    'Documents',
    cardHead('Documents', quarter ? `this quarter · ${quarter}` : 'this quarter'),
    el('div', { class: 'hb-docs-body' }, filedRing(counts), el('ul', { class: 'hb-lines' }, documentLines(counts))),
    documentsLink(counts, onOpen, onAdd),
  );
}

function filedRing(counts: DocumentCounts | null): HTMLElement {
  const share = counts ? counts.filed / counts.total : 0;
  const percent = Math.floor(share * 100);
  const centre: Content = [el('b', {}, `${percent}`, counts && el('small', {}, '%')), el('span', {}, 'FILED')];
  if (!counts) {
    return arcRing([{ from: 2, to: 358, tone: 'ghost' }], RING_SIZE, RING_BAND, centre, 'No documents yet');
  }
  const { filed, total } = counts;
  const end = Math.max(2, share * 360 - 2);
  const arcs: Arc[] = [{ from: 2, to: end, tone: 'ok' }];
  if (filed < total) arcs.push({ from: Math.min(358, end + 4), to: 358, tone: 'warn' });
  const label = `${filed} of ${total} payments filed with their document, ${total - filed} to check`;
  return arcRing(arcs, RING_SIZE, RING_BAND, centre, label);
}

function documentLines(counts: DocumentCounts | null): HTMLElement[] {
  const { filed, total, readThisWeek } = counts ?? { filed: 0, total: 0, readThisWeek: 0 };
  const read = counts
    ? `${readThisWeek} read this week by Tolvik’s reader`
    : 'Invoices, receipts and papers, read by Tolvik as they arrive';
  return [`${filed} filed with their payment`, `${total - filed} to check`, read].map((words) => el('li', {}, words));
}

function documentsLink(counts: DocumentCounts | null, onOpen: () => unknown, onAdd: () => unknown): HTMLElement {
  if (!counts) return goLink('Drop the first documents', onAdd);
  const { total, filed, first } = counts;
  const words = first ? `Open the ${first.toCheck} to check of ${first.label}` : `Open the ${total - filed} to check`;
  return goLink(total > filed ? words : 'Open the documents', onOpen);
}
