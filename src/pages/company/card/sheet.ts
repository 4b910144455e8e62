/*
 * Builds the company card's modal sheet, shows it over the page and takes it down again. Escape,
 * the Done button and the backdrop all lead to `dismiss`, which passes `close` through `leaving`;
 * the screen inside calls `close` directly as its `onLeave`. `close` undoes what opening set up
 * and gives the focus back.
 */
import { button } from '#pages/kit/button';
import { el } from '#pages/kit/el';
import { openersPlace } from '#pages/kit/redraw/places';
import { backdrop, modalLayers } from '#pages/kit/sheets';
import { leaving } from '#pages/kit/unsaved';
import { companyCardScreen } from './screen';

/** It stays out of the kit's stack of sheets, whose Escape would close it from within an editor. */
export function openCompanyCardSheet(mcId: number): void {
  const returnFocus = openersPlace();
  const screen = companyCardScreen(mcId, { context: 'sheet', onLeave: close });
  const done = button('Done', { kind: 'primary', onClick: dismiss });
  const sheet = el(
    'div',
    { class: 'modal sheet cc-sheet', role: 'dialog', 'aria-modal': 'true', 'aria-label': 'Company card' },
    el('div', { class: 'sheet-body' }, screen.el),
    el('div', { class: 'sheet-footer' }, done),
  );
  const back = backdrop(sheet, dismiss);

  function onKey({ key, target }: KeyboardEvent): void {
    const isTyping = target instanceof Element && target.matches('input, textarea, select');
    // Only the last modal layer answers Escape, so a sheet opened over this one is not closed
    // together with it.
    if (key === 'Escape' && !isTyping && modalLayers().at(-1) === sheet) dismiss();
  }

  function dismiss(): void {
    leaving(sheet, close);
  }

  function close(): void {
    screen.dispose();
    back.remove();
    // The listener sits on the document, so it would outlive the sheet if it were not removed
    // here.
    document.removeEventListener('keydown', onKey);
    returnFocus();
  }

  document.addEventListener('keydown', onKey);
  document.body.append(back);
  done.focus();
}
