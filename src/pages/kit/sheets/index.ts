import { el, isShown } from '../el';
import { swallow } from '../keys';
import { closePopover, isPopoverOpen } from '../popover';
import { openersPlace } from '../redraw/places';
import { leaving } from '../unsaved';

const FOCUSABLE = [
  'input:not([type="hidden"]):not(:disabled)',
  'textarea:not(:disabled)',
  'select:not(:disabled)',
  'button:not(:disabled)',
  'a[href]',
  '[tabindex]:not([tabindex="-1"])',
].join(', ');

interface SheetOptions {
  card: HTMLElement;
  /** What Escape and a click beside it do, once the person was asked about what they have typed. They close it unless this is given. */
  onDismiss?: () => void;
  label?: string;
  focus?: HTMLElement;
  /** A function is asked at each click. */
  backdropCloses?: boolean | (() => boolean);
}

export interface SheetHandle {
  back: HTMLElement;
  card: HTMLElement;
  /** Fires when the sheet closes. */
  signal: AbortSignal;
  close(): void;
  /** What Escape does, for a button that is as easily pressed. */
  dismiss(): void;
  /** A busy sheet cannot be dismissed. */
  setBusy(busy: boolean): void;
  isBusy(): boolean;
}

interface SheetEntry {
  busy: boolean;
  dismiss: () => void;
  back: HTMLElement;
  opener: Element | null;
  returnFocus: () => void;
}

/** The open sheets, oldest first. */
const sheets: SheetEntry[] = [];
let sheetSeq = 0;
let escapeInstalled = false;

export function nextSheetId(part: 'sheet-title-' | 'sheet-field-'): string {
  sheetSeq += 1;
  return `${part}${sheetSeq}`;
}

/** Shows a card as a modal sheet, above any that are open. */
export function openSheet({ card, onDismiss, label, focus, backdropCloses = true }: SheetOptions): SheetHandle {
  installEscape();
  closePopover();
  markAsDialog(card, label);
  const back = backdrop(card, () => {
    const closes = typeof backdropCloses === 'function' ? backdropCloses() : backdropCloses;
    if (closes && !entry.busy) dismiss();
  });
  const opener = document.activeElement;
  const life = new AbortController();
  const close = () => {
    if (life.signal.aborted) return;
    removeSheet(entry);
    life.abort();
  };
  const dismiss = () => leaving(card.querySelector('[data-form]') ?? card, onDismiss ?? close);
  const entry: SheetEntry = { busy: false, dismiss, back, opener, returnFocus: openersPlace() };
  card.addEventListener('keydown', ignoreHeldEnter, true);
  sheets.push(entry);
  document.body.append(back);
  setTimeout(() => {
    if (sheets.at(-1) === entry) giveFirstFocus(card, focus);
  }, 0);

  return {
    back,
    card,
    signal: life.signal,
    close,
    dismiss,
    setBusy(busy) {
      entry.busy = busy;
      card.setAttribute('aria-busy', String(busy));
    },
    isBusy: () => entry.busy,
  };
}

/** The dimmed ground of a modal layer. Every one has the id "modal-back": screens look for it. */
export function backdrop(card: HTMLElement, onClick?: () => void): HTMLElement {
  const back = el('div', { id: 'modal-back' }, card);
  // Selecting text in the card and letting go beside it also clicks the backdrop, and must not lose the form.
  let pressedInCard = false;
  back.addEventListener('pointerdown', (event) => {
    pressedInCard = event.target !== back;
  });
  back.addEventListener('click', (event) => {
    // The second click of a double click on the button that opened it must not close it again.
    if (event.target === back && !pressedInCard && event.detail < 2) onClick?.();
    pressedInCard = false;
  });
  return back;
}

/** Asks every open sheet to go, newest first, except a busy one and those whose card matches `spared`. */
export function dismissSheets(spared: string): void {
  for (const { busy, back, dismiss } of sheets.toReversed()) {
    if (!busy && !back.querySelector(spared)) dismiss();
  }
}

/** Asks the oldest open sheet to leave, for a sheet that takes its place. A busy one stays. */
export function dismissFirstSheet(): void {
  const [first] = sheets;
  if (first && !first.busy) first.dismiss();
}

export function isModalOpen(): boolean {
  return document.getElementById('modal-back') !== null;
}

/** The backdrops and modal dialogs that are shown, bottom first. */
export function modalLayers(): HTMLElement[] {
  return [...document.querySelectorAll<HTMLElement>('[id="modal-back"], [aria-modal="true"]')].filter(isShown);
}

/** What Escape does: go on to other handlers, stop at a busy sheet, or dismiss the top one. */
export function sheetEscape(top: { busy: boolean } | undefined, onTop: boolean): 'pass' | 'hold' | 'dismiss' {
  if (!top || !onTop) return 'pass';
  return top.busy ? 'hold' : 'dismiss';
}

function installEscape(): void {
  if (escapeInstalled) return;
  escapeInstalled = true;
  const onKey = (event: KeyboardEvent) => {
    if (event.key !== 'Escape' || isPopoverOpen()) return;
    const top = sheets.at(-1);
    const decision = sheetEscape(top, top !== undefined && onTopOfPage(top.back));
    if (decision !== 'pass') swallow(event);
    if (decision === 'dismiss') top?.dismiss();
  };
  window.addEventListener('keydown', onKey, true);
}

function onTopOfPage(back: HTMLElement): boolean {
  const last = modalLayers().findLast((layer) => !back.contains(layer));
  return !last || !(back.compareDocumentPosition(last) & Node.DOCUMENT_POSITION_FOLLOWING);
}

/** Enter repeats while it is held: the press that opened a sheet would go on to answer it. */
function ignoreHeldEnter(event: KeyboardEvent): void {
  if (event.key === 'Enter' && event.repeat && !(event.target instanceof HTMLTextAreaElement)) swallow(event);
}

function markAsDialog(card: HTMLElement, label: string | undefined): void {
  card.setAttribute('role', 'dialog');
  card.setAttribute('aria-modal', 'true');
  const heading = card.querySelector('h1, h2, h3');
  if (label) {
    card.setAttribute('aria-label', label);
  } else if (heading) {
    heading.id ||= nextSheetId('sheet-title-');
    card.setAttribute('aria-labelledby', heading.id);
  }
}

function giveFirstFocus(card: HTMLElement, wanted: HTMLElement | undefined): void {
  const first = [...card.querySelectorAll<HTMLElement>(FOCUSABLE)].find(isShown);
  const chosenRadio = first?.closest('[role="radiogroup"]')?.querySelector<HTMLElement>(':checked:enabled');
  const target = wanted ?? chosenRadio ?? first ?? card;
  if (target === card) card.tabIndex = -1;
  target.focus();
}

function removeSheet(entry: SheetEntry): void {
  const index = sheets.indexOf(entry);
  sheets.splice(index, 1);
  if (entry.back.querySelector('.k-popover')) closePopover();
  const above = sheets[index];
  // A sheet that closes under a newer one leaves the focus there, and hands on where it goes back to.
  if (above && entry.back.contains(above.opener)) {
    const { opener, returnFocus } = entry;
    Object.assign(above, { opener, returnFocus });
  }
  entry.back.remove();
  if (!above) entry.returnFocus();
}
