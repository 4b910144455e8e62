/** The head's control that brings the company on screen, or every company, up to date. */
import './header-refresh.css';
import { RotateCw } from 'lucide';
import { onIdentity } from '#pages/account/identity';
import { bridge } from '#pages/kit/bridge';
import { button, setButtonLabel } from '#pages/kit/button';
import { el } from '#pages/kit/el';
import { isShortcut } from '#pages/kit/keys';
import { sparingTypedText } from '#pages/kit/redraw/unasked';
import { onHeadRefreshNote } from '#pages/kit/refresh-note';
import { isModalOpen } from '#pages/kit/sheets';
import { region } from '#pages/navigation/frame';
import { getRoute, navigate } from '#pages/navigation/routes';
import { now } from '#shared/clock';
import { localDay, SECOND_MS } from '#shared/days';
import { type RefreshStatus, refreshWords } from './words';

const REPAINT_MS = 30 * SECOND_MS;
const RESTORE_SCROLL_MS = 50;
const NEVER_REFRESHED: RefreshStatus = {
  running: false,
  at: null,
  ok: null,
  failedFiles: 0,
  error: null,
  needsSignIn: false,
  bank: null,
};
const HINT_ALL = 'Bring every company up to date from the network service (⌘R)';
const HINT_ONE =
  'Bring this company up to date from the network service — its bank too, if it is already signed in (⌘R)';

/** Forms that are being filled in. */
export const UNSAVED = '[data-unsaved], [data-lasting] :is(input, textarea)';

let control: { box: HTMLElement; line: HTMLElement; press: HTMLButtonElement; redraw: () => void } | undefined;
let mcId: number | null = null;
let status: RefreshStatus | null = null;
let note: string | null = null;
/** The day on which the screen was drawn. It may offer this quarter or say "today", and be left open overnight. */
let drawnOn = localDay();
const pressedAt = new Map<number | null, number>();

export function initHeadRefresh(): void {
  if (control) return;
  const line = el('span', { class: 'tc-refresh-line', 'aria-live': 'polite' });
  const pressButton = button('Refresh', { kind: 'quiet', icon: RotateCw, onClick: () => void press() });
  const box = el('div', { id: 'tc-refresh', hidden: '' }, line, pressButton);
  control = { box, line, press: pressButton, redraw: sparingTypedText(region('tc-panel'), redrawScreen) };
  region('tc-actions').after(box);

  document.addEventListener('keydown', (event) => {
    // Banking has a refresh of its own on the same keys.
    if (!isShortcut(event, 'r') || isModalOpen() || region('tc-panel').hidden || !isOffered()) return;
    event.preventDefault();
    void press();
  });
  onHeadRefreshNote((words) => {
    note = words;
    paint();
  });
  bridge.onCompanyRefreshChanged(readStatus);
  const followStatus = () => {
    if (!status?.running) void readStatus();
  };
  bridge.onNetworkSyncChanged(followStatus);
  onIdentity(followStatus);
  const followDay = () => localDay() !== drawnOn && redrawUnlessWriting();
  setInterval(() => {
    paint();
    followDay();
  }, REPAINT_MS);
  // After a night's sleep the timer is late, and would take away what the person has ticked by then.
  window.addEventListener('pointerover', followDay);
}

/** Shows the control for a company, or with null for all of them. */
export function setHeadRefresh(company: number | null, { hidden }: { hidden: boolean }): void {
  note = null;
  drawnOn = localDay();
  if (!control) return;
  control.box.hidden = hidden;
  if (company !== mcId) status = null;
  mcId = company;
  paint();
  void readStatus();
}

function isOffered(): boolean {
  return control?.box.hidden === false;
}

async function readStatus(): Promise<void> {
  if (!isOffered()) return;
  const company = mcId;
  const answer = await bridge.companyRefreshStatus(company).catch(() => null);
  if (company !== mcId) return;
  // What failed for want of a sign-in is no news after it.
  if (status?.needsSignIn && !answer?.needsSignIn) pressedAt.clear();
  status = answer;
  paint();
}

function paint(): void {
  if (!control || !isOffered()) return;
  const words = refreshWords(status, pressedAt.get(mcId), now());
  const line = note && !status?.at && words.tone === 'quiet' ? note : words.line;
  // A live region speaks whatever is written into it, changed or not.
  if (control.line.textContent !== line) control.line.textContent = line;
  control.line.dataset.tone = words.tone;
  setButtonLabel(control.press, words.button);
  control.press.disabled = words.tone === 'busy';
  control.press.setAttribute('aria-busy', String(words.tone === 'busy'));
  control.press.title = mcId === null ? HINT_ALL : HINT_ONE;
}

async function press(): Promise<void> {
  if (!isOffered() || status?.running) return;
  const company = mcId;
  const before = status ?? NEVER_REFRESHED;
  pressedAt.set(company, now());
  status = { ...before, running: true };
  paint();
  const answer = await bridge.companyRefresh(company).catch(() => null);
  if (company !== mcId) return;
  const error = 'The network service could not be reached';
  status = answer ?? { ...NEVER_REFRESHED, at: before.at, ok: false, error };
  paint();
  // Drawing again reads the status again, which would wipe out a failure that the core never heard of.
  if (answer) control?.redraw();
}

/** For news that concerns every screen, as when the person has signed in again, or a new day has begun. */
export function redrawUnlessWriting(): void {
  control?.redraw();
}

/**
 * Not while something is being filled in, on the screen or in a sheet over it: that would be lost. Such a screen takes up
 * what is new by itself, as Banking does.
 */
function redrawScreen(): void {
  const panel = region('tc-panel');
  if (panel.hidden || isModalOpen() || panel.querySelector(UNSAVED)) return;
  const scroller = () => region('tc-body').querySelector('.tc-module');
  const top = scroller()?.scrollTop ?? 0;
  navigate(getRoute(), 'event');
  setTimeout(() => scroller()?.scrollTo({ top }), RESTORE_SCROLL_MS);
}
