/** The ways of signing in that the account has. They are changed in the browser, so a return to the window reads them again. */
import { ExternalLink, KeyRound, Mail, Smartphone } from 'lucide';
import { orRefusal } from '#pages/kit/answers';
import { bridge } from '#pages/kit/bridge';
import { button, linkButton } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import { el, fill } from '#pages/kit/el';
import { icon } from '#pages/kit/icon';
import { row } from '#pages/kit/layout';
import { list, listRow } from '#pages/kit/list';
import { sheetNote } from '#pages/kit/sheets/card';
import { muted } from '#pages/kit/text';
import { SERVICE_NAME } from '#shared/addresses';
import { now } from '#shared/clock';
import { SECOND_MS } from '#shared/days';
import { providerMark } from '../../controls';
import { sheet } from '../../light-sheet';
import { askingLine, emptyLine } from '../window/blocks';
import { type MethodLine, signInMethodLines } from './words';

const TITLE = 'Sign-in methods';
const HINT = `The ways into your account. You change them on ${SERVICE_NAME}.`;
const UNREACHABLE = `${SERVICE_NAME} cannot be reached just now.`;
/**
 * The gap is measured from the start of one read to the start of the next, not from its end.
 */
const READ_GAP_MS = 5 * SECOND_MS;
/**
 * Holds only the methods without a provider's mark. `methodRow` sorts out Google and Apple before
 * it looks in here.
 */
const ICONS = { password: Mail, passkeys: KeyRound, authenticator: Smartphone };

interface MethodsBlock {
  lines: HTMLElement;
  manage: HTMLElement;
  /** Reads now, and on each return to the window until the signal fires. */
  start(signal: AbortSignal): void;
}

export function signinMethodsCard(signal: AbortSignal): HTMLElement {
  // The callback names `element` before it is declared. That works because it can run only after a
  // read has been answered, and `start` comes once the card exists; an earlier start would break
  // this order.
  const { lines, manage, start } = methodsBlock(() => element.remove());
  const element: HTMLElement = card({ title: TITLE, subtitle: HINT, actions: manage, flush: true }, lines);
  start(signal);
  return element;
}

export function openSignInMethodsSheet(): void {
  const { lines, manage, start } = methodsBlock(() => opened.close());
  const opened = sheet(TITLE, 500, [sheetNote(HINT), lines, row({}, manage)]);
  // The sheet's own signal ends the focus listener, so a closed sheet does not go on reading.
  start(opened.signal);
}

function methodsBlock(onHidden: () => void): MethodsBlock {
  const asListItem = (line: HTMLElement) => Object.assign(line, { role: 'listitem' });
  const lines = Object.assign(list(asListItem(askingLine())), { role: 'list', ariaLabel: TITLE, ariaLive: 'polite' });
  let isReading = false;
  // Tells whether real methods have been shown, which decides what a later failure may overwrite.
  let hasLines = false;
  let startedAt = 0;

  async function read(): Promise<void> {
    // Moving in and out of the window quickly must not send a request each time. After a read at
    // second 0, a focus at second 3 is ignored and one at second 6 reads again, unless the first
    // is still waiting.
    if (isReading || now() - startedAt < READ_GAP_MS) return;
    isReading = true;
    startedAt = now();
    const answer = await orRefusal(bridge.signinMethods(), UNREACHABLE);
    isReading = false;
    if (answer.ok) {
      fill(lines, signInMethodLines(answer.methods).map(methodRow).map(asListItem));
      hasLines = true;
    } else if ('hidden' in answer && answer.hidden) {
      // A hidden answer takes the whole block away: the card removes itself and the sheet closes.
      onHidden();
    } else if (!hasLines) {
      // The error is shown only while there is nothing better. Once methods are listed, a failed
      // read leaves them standing.
      fill(lines, asListItem(emptyLine(answer.error || UNREACHABLE)));
    }
  }

  return {
    lines,
    manage: button('Manage in your browser', { endIcon: ExternalLink, onClick: manageInBrowser }),
    // The signal removes the listener but does not cancel a read that is already waiting for its
    // answer.
    start(signal) {
      void read();
      window.addEventListener('focus', read, { signal });
    },
  };
}

function manageInBrowser(): Promise<boolean> {
  return bridge.signinMethodsOpen();
}

/**
 * Only a missing password gets a link, since its words are an invitation to set one. Other methods
 * show their state as plain text, muted when off.
 */
function methodRow({ id, name, words, on }: MethodLine): HTMLElement {
  const state = on ? el('span', {}, words) : muted(words);
  return listRow({
    start: id === 'google' || id === 'apple' ? providerMark(id) : icon(ICONS[id]),
    title: name,
    end:
      id === 'password' && !on
        ? linkButton(words, manageInBrowser, { title: `Opens ${SERVICE_NAME} in your browser` })
        : state,
  });
}
