/** The close of an advance in a sheet over any other screen. */
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { el, fill } from '#pages/kit/el';
import { openSheet } from '#pages/kit/sheets';
import { loadingState } from '#pages/kit/states';
import { apaClose } from './close';
import type { ApaContext } from './context';

/**
 * Opens the close of an advance in a sheet: it reads the state, shows a loading body, then fills
 * it from apaClose. One context serves the first load and later reloads, so the same view is found
 * again.
 */
const WIDTH = 1080;

interface Opening {
  mcId: number;
  /** The yacht's name. */
  label?: string;
  /** The charter's id. */
  period: string;
  readOnly: boolean;
}

export async function openApaSheet({ mcId, label, period, readOnly }: Opening): Promise<void> {
  // Read before the sheet opens, so a failure here rejects without leaving an empty sheet behind.
  const st = await bridge.provState(mcId);
  const body = el('div', {}, loadingState());
  // `sheet` is assigned below; the handler runs on a click, after that.
  const close = button('Close', { onClick: () => sheet.close() });
  const card = el(
    'div',
    { class: 'modal sheet', style: `width: ${WIDTH}px` },
    el('div', { class: 'sheet-body' }, body),
    el('div', { class: 'sheet-footer' }, close),
  );
  const sheet = openSheet({ card, label: 'The charter’s APA', focus: close });
  const context: ApaContext = { mcId, label, st, readOnly, s: sheet, reload, leave: sheet.close };

  async function reload(): Promise<void> {
    fill(body, await apaClose(context, period));
  }
  await reload();
}
