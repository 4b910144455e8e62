/** The frame that the Sync centre and the sync log's sheet share. */
import './sheet.css';
import { button } from '#pages/kit/button';
import { type Content, el } from '#pages/kit/el';
import { row } from '#pages/kit/layout';
import { dismissFirstSheet, openSheet } from '#pages/kit/sheets';
import { muted } from '#pages/kit/text';

export interface SyncSheet {
  summary: HTMLElement;
  body: HTMLElement;
  signal: AbortSignal;
  close(): void;
}

/** Takes the place of the sheet that is open. */
export function openSyncSheet({
  lede,
  footNote,
  action,
}: {
  lede: string;
  footNote: string;
  action: Content;
}): SyncSheet {
  dismissFirstSheet();
  const summary = row({ wrap: true, class: 'sync-summary' });
  summary.setAttribute('role', 'status');
  const body = el('div', { class: 'sheet-body' });
  const close = button('Close', { onClick: () => sheet.close() });
  const card = el(
    'div',
    { class: 'modal sheet sync-sheet' },
    el('div', { class: 'sheet-head' }, el('h3', {}, 'Sync')),
    el('div', { class: 'sheet-subtitle' }, lede),
    summary,
    body,
    el('div', { class: 'sheet-footer split' }, muted(footNote), close, action),
  );
  const sheet = openSheet({ card, focus: close });
  return { summary, body, signal: sheet.signal, close: sheet.close };
}

export function framedRows(rows: Content): HTMLElement {
  return el('div', { class: 'k-list sync-rows' }, rows);
}

/** Lets a row that opens something keep the focus through a repaint. */
export function keyed(listed: HTMLElement, key: string): HTMLElement {
  listed.querySelector('button')?.setAttribute('data-key', key);
  return listed;
}
