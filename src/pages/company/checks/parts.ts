/** What every screen of checks shares: the chips, and the ways of handing the provider's link to someone. */
import { bridge } from '#pages/kit/bridge';
import { type Action, button } from '#pages/kit/button';
import { wordsChip } from '#pages/kit/chip';
import { copyAndSay } from '#pages/kit/copy-button';
import { type Content, el, fill } from '#pages/kit/el';
import { ipcErrorText } from '#pages/kit/format';
import { until } from '#pages/kit/lifetime';
import { qrPicture } from '#pages/kit/qr';
import { openSheet } from '#pages/kit/sheets';
import { sheetCard, sheetNote } from '#pages/kit/sheets/card';
import { toast } from '#pages/kit/toast';
import type { Verification } from '#shared/company/verification';
import { amlWords, stateWords } from './words';

/**
 * A missing check still gets a chip, 'Not verified'.
 */
export function stateChip(check: Verification | null | undefined): HTMLElement {
  return wordsChip(stateWords(check));
}

/**
 * Unlike `stateChip`, this gives nothing without a screening, so a line about someone never
 * screened does not mention AML.
 */
export function amlChip(screening: Verification | null | undefined): HTMLElement | null {
  return screening ? wordsChip(amlWords(screening)) : null;
}

export function smallButton(label: string, onClick: Action, kind?: 'primary'): HTMLButtonElement {
  return button(label, { size: 'small', kind, onClick });
}

/** Opens a check in the provider's window, and answers what to say once that has closed. */
export async function runHere(url: string, title: string): Promise<string> {
  try {
    const { finished, closed } = await bridge.verificationOpen(url, title);
    // With neither flag set the window is still open, so nothing is said about the outcome. If
    // both are set, `finished` decides.
    if (!finished && !closed) return 'The check is open in its own window.';
    return finished
      ? 'Done — Didit is deciding; the result shows here as soon as it is in.'
      : 'Closed before the end — the check waits; continue it any time.';
  } catch (error) {
    // A failure is turned into words as well, so callers can put the result in a note or a toast
    // without catching anything.
    return ipcErrorText(error);
  }
}

export function copyLink(url: string): Promise<void> {
  return copyAndSay(url, 'Link copied', 'Could not copy');
}

export function linkActions({ url }: Verification): Content {
  if (!url) return null;
  // The toast waits for `runHere`, so its words describe how the window was left and not that it
  // was opened.
  return [
    smallButton('Open the check', async () => toast(await runHere(url, 'Company check'))),
    smallButton('Copy link', () => copyLink(url)),
  ];
}

/** Shows a link as a QR code, until the person closes it. Without `who` it is for their own phone. */
export function phoneSheet(url: string, who = ''): Promise<void> {
  const code = el('div', { class: 'tca-qr cc-qr', role: 'img', 'aria-label': 'QR code of the verification link' });
  // Not awaited: the sheet opens with an empty frame, and the picture is put in when it is ready.
  void qrPicture(url).then((picture) => fill(code, picture));
  // `sheet` is declared further down, which works because the handler reads it only on a click,
  // after `openSheet` has returned. Calling it while the card is being built would throw.
  const done = button('Done', { kind: 'primary', onClick: () => sheet.close() });
  const card = sheetCard({
    title: who ? `Scan with ${who}’s phone` : 'Scan with your phone',
    body: [
      code,
      sheetNote(
        'Open the phone’s camera and point it at the code. The check runs on the phone; this page can be closed — the result shows here when Didit has decided. The link works for seven days.',
      ),
    ],
    footer: [button('Copy link', { onClick: () => copyLink(url) }), done],
    width: 400,
  });
  const sheet = openSheet({ card, focus: done });
  // Tied to the signal of the sheet, not to the Done button. Callers wait for this before they
  // read the checks again, so a promise that settled early would make them reload with the code
  // still on screen.
  return new Promise((resolve) => until(sheet.signal, resolve));
}
