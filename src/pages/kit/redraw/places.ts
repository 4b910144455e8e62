/**
 * Where the person is in what is about to be drawn anew: each function notes a place, and answers the action that brings them back
 * there. Their control is known again by its name, key or words.
 */
import { typedSinceAct, typeInto } from './typing';

const CONTROLS = 'button, input, select, textarea, tr[tabindex]';

/** Notes what is being typed in the host, and answers the action that goes on with it in the fields' successors. */
export function typingPlace(host: HTMLElement): () => void {
  const fields = typedSinceAct(host);
  const typed = fields.map((field) => ({ text: field.value, successor: successorOf(host, field) }));
  const returnFocus = fields.some((field) => field === document.activeElement) ? focusPlace(host) : null;
  return () => {
    for (const { text, successor } of typed) {
      const field = successor();
      if (field) typeInto(field, text);
    }
    returnFocus?.();
  };
}

/** Notes how far a page and its `boxes`, a selector, are scrolled, and answers the action that scrolls them there again. */
export function scrollPlace(page: HTMLElement, boxes?: string): () => void {
  const { scrollTop } = page;
  const inside = () => (boxes ? [...page.querySelectorAll(boxes)] : []);
  const lefts = inside().map((box) => box.scrollLeft);
  return () => {
    page.scrollTop = scrollTop;
    for (const [index, box] of inside().entries()) if (lefts[index]) box.scrollLeft = lefts[index];
  };
}

/**
 * Notes which control of the host has the focus, and answers the action that gives it to that control's successor. A button whose
 * row has gone has none: of several "Approve" the next one has moved up, and the Space that scrolls would approve another payment.
 */
export function focusPlace(host: HTMLElement, toRow = rowPlace(host)): () => void {
  const focused = document.activeElement;
  if (!(focused instanceof HTMLElement) || !host.contains(focused)) return () => {};
  const successorOfIt = successorOf(host, focused);
  const count = alikeIn(host, focused).length;
  const isPressed = focused.matches('button, tr');
  const caret = caretOf(focused);
  return () => {
    if (document.activeElement !== document.body) return;
    if (isPressed && !focused.isConnected && alikeIn(host, focused).length !== count) return toRow();
    const successor = successorOfIt();
    successor?.focus({ preventScroll: true });
    if (successor) setCaret(successor, caret);
    else if (focused.matches(ROWS)) toRow();
  };
}

const ROWS = 'article, tr, .k-list-row';

/** Notes which row has the focus, and answers the action that gives it to the one in its place: Tab then goes on from there. */
export function rowPlace(host: HTMLElement): () => void {
  const focused = document.activeElement;
  const rows = () => [...host.querySelectorAll<HTMLElement>(ROWS)];
  const place = rows().findLastIndex((row) => row.contains(focused));
  return () => {
    const row = place < 0 ? null : (rows()[place] ?? rows().at(-1));
    if (row && !row.hasAttribute('tabindex')) {
      row.setAttribute('tabindex', '-1');
      // A later drawing has to find it unchanged, or it takes a button away while that is pressed.
      row.addEventListener('blur', () => row.removeAttribute('tabindex'), { once: true });
    }
    row?.focus({ preventScroll: true });
  };
}

/**
 * For a layer over the page, which may be drawn anew under it: as `focusPlace`. Where the control has no successor, as once a
 * bill is approved, Tab goes on beside where it stood, and not from the top of the window.
 */
export function openersPlace(): () => void {
  const opener = document.activeElement;
  if (!(opener instanceof HTMLElement) || opener === document.body) return () => {};
  const around = pathTo(opener, document.body).slice(0, -1);
  const returnFocus = focusPlace(document.body, () => {});
  return () => {
    returnFocus();
    const nearest = around.findLast((part) => part.isConnected);
    if (document.activeElement === document.body && nearest instanceof HTMLElement) tabOnFrom(nearest);
  };
}

/** The browser goes on from what had the focus last. */
function tabOnFrom(part: HTMLElement): void {
  const own = part.getAttribute('tabindex');
  part.tabIndex = -1;
  part.focus({ preventScroll: true });
  part.blur();
  if (own === null) part.removeAttribute('tabindex');
  else part.setAttribute('tabindex', own);
}

/** Answers how to find, after a drawing, the control that has taken this one's place. */
function successorOf<Control extends HTMLElement>(host: HTMLElement, control: Control): () => Control | undefined {
  const place = alikeIn(host, control).indexOf(control);
  return () => (control.isConnected ? control : alikeIn(host, control)[place]);
}

function alikeIn<Control extends HTMLElement>(host: HTMLElement, control: Control): Control[] {
  const identity = identityOf(control);
  return [...host.querySelectorAll<Control>(CONTROLS)].filter((each) => identityOf(each) === identity);
}

function identityOf(control: HTMLElement): string {
  const { field, act, key } = control.dataset;
  const words = isTyped(control) ? labelOf(control) : (control.ariaLabel ?? control.textContent);
  return `${control.tagName} ${field ?? act ?? key ?? words}`;
}

/** With the key of what the field belongs to, such as a supplier. */
function labelOf(field: HTMLElement): string {
  const label = field.ariaLabel ?? field.closest('.sheet-field')?.querySelector('label')?.textContent;
  return `${field.closest('[data-key]')?.getAttribute('data-key')} ${label}`;
}

/** From the host's child down to the element; empty when it lies elsewhere. */
export function pathTo(element: Element, host: Element): Element[] {
  const path: Element[] = [];
  for (let step: Element | null = element; step; step = step.parentElement) {
    if (step === host) return path;
    path.unshift(step);
  }
  return [];
}

export function isTyped(element: Element): element is HTMLInputElement | HTMLTextAreaElement {
  return element instanceof HTMLInputElement || element instanceof HTMLTextAreaElement;
}

/** "all" when what is typed next takes the place of the whole text. */
type Caret = 'all' | [start: number, end: number | null] | null;

/** Dates, e-mail addresses and ticks have none that can be read or set. */
export function caretOf(element: Element): Caret {
  if (!isTyped(element) || element.selectionStart === null) return null;
  const { selectionStart: start, selectionEnd: end, value, dataset } = element;
  // A figure that arrives in an empty field must not join the one that is typed next.
  const isAll = start === 0 && end === value.length && (value !== '' || 'amount' in dataset);
  return isAll ? 'all' : [start, end];
}

export function setCaret(element: Element, caret: Caret): void {
  if (!caret || !isTyped(element) || !caretOf(element)) return;
  if (caret === 'all') element.select();
  else element.setSelectionRange(...caret);
}
