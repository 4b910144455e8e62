/**
 * What the person has typed and not saved. Whatever would take it away asks first: another screen, Escape, a click beside a sheet or
 * the end of the window. Only "Cancel" is answer enough.
 */
const FIELD = 'textarea, input';
/** Soon given again, or a search. */
const PASSING = ['checkbox', 'radio', 'file', 'date', 'month', 'time', 'password', 'search'];
/**
 * A form that ends with being saved. It counts once anything was typed in it, wherever that stands by now, and with the value
 * "filled" from the start.
 */
const FORM = '[data-form]';
/** What is typed within goes without a question: it is kept, or soon typed again. A form that is being saved loses nothing, either. */
const LET_GO = '[data-let-go], [data-form][aria-busy="true"]';

const typedIn = new WeakSet<Element>();
/** What has outlived its screen. Only the end of the window takes it away. */
const outlasting = new Set<() => boolean>();
let confirmLeaving: (() => Promise<boolean>) | null = null;

/** `confirm` asks whether what is typed may be lost. */
export function initUnsaved(confirm: () => Promise<boolean>): void {
  confirmLeaving = confirm;
  const note = ({ target }: Event) => {
    if (target instanceof Element && isLasting(target)) typedIn.add(target.closest(FORM) ?? target);
  };
  document.addEventListener('input', note, true);
  // The browser then asks, since no sheet of ours holds up the closing of a window.
  window.addEventListener('beforeunload', (event) => {
    const { body } = document;
    const outlasts = () => body.checkVisibility() && [...outlasting].some((isUnsaved) => isUnsaved());
    if (unsavedIn(body).length > 0 || outlasts()) event.preventDefault();
  });
}

function isLasting(field: Element): boolean {
  return field.matches(FIELD) && !(field instanceof HTMLInputElement && PASSING.includes(field.type));
}

function unsavedIn(part: Element): Element[] {
  const isKept = (each: Element) => part.contains(each.closest(LET_GO));
  return [part, ...part.querySelectorAll(`${FORM}, ${FIELD}`)].filter((each) => {
    const isTyped = typedIn.has(each) && !('value' in each && each.value === '');
    return (isTyped || each.matches('[data-form="filled"]')) && each.checkVisibility() && !isKept(each);
  });
}

/** Takes a step that takes this part away, unless the person wants to stay with what they have typed there. */
export function leaving(part: Element | null | undefined, step: () => unknown): void {
  // A payment on its way keeps its form itself.
  const unsaved = !part || part.matches('[inert]') ? [] : unsavedIn(part);
  if (unsaved.length === 0 || !confirmLeaving) return void step();
  void confirmLeaving().then((isLeaving) => {
    if (!isLeaving) return;
    // Another part may be asked about on the same way.
    for (const each of unsaved) typedIn.delete(each);
    step();
  });
}

/** What is typed in the part has been saved, and is drawn anew in a moment. */
export function settle(part: Element): void {
  for (const each of unsavedIn(part)) typedIn.delete(each);
}

export function leavingScreen(step: () => void): void {
  if (confirmLeaving) leaving(document.body, step);
  else step();
}

/** Also asks before the window closes while this is so. */
export function askBeforeClosing(isUnsaved: () => boolean): void {
  outlasting.add(isUnsaved);
}
