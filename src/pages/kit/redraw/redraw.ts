/**
 * Draws a record again under the person's hands. The focused field and its ancestors are never detached, which keeps
 * the caret, the undo history and a half-typed date; all that stands around them is replaced. Fields that have no name in
 * `data-field` are new ones, and take over what was typed since the person's last act.
 */
import { type Content, el } from '../el';
import { caretOf, focusPlace, isTyped, pathTo, setCaret, typingPlace } from './places';

type Report = (source: HTMLElement, final: boolean) => unknown;

/** What each control reports. One that outlives a redraw takes over the report of its newer twin. */
const reports = new WeakMap<Element, Report>();
let isRedrawing = false;

export function bind(control: Element, report: Report): void {
  reports.set(control, report);
}

export function fire(control: HTMLElement, final = true): unknown {
  // A field that is removed while it is edited says "change" from inside the removal.
  return isRedrawing ? undefined : reports.get(control)?.(control, final);
}

/** A field can lose the focus from inside a redraw, and its successor then gets it. */
export const isBeingRedrawn = () => isRedrawing;

export function redraw(host: HTMLElement, build: () => Content): void {
  const focused = document.activeElement;
  const returnFocus = focusPlace(host);
  const typeOn = typingPlace(host);
  isRedrawing = true;
  try {
    const next = el('div', {}, build());
    const pairs = focused && twinPath(pathTo(focused, host), next);
    if (pairs) graft(host, next, pairs);
    else host.replaceChildren(...next.childNodes);
  } finally {
    isRedrawing = false;
  }
  typeOn();
  returnFocus();
}

type Twins = { kept: Element; twin: Element };

/** Pairs a field and its ancestors with those of the same field in the new drawing, if that is built alike. */
function twinPath(path: Element[], next: Element): Twins[] | null {
  const name = path.at(-1)?.getAttribute('data-field');
  const field = name && next.querySelector(`[data-field="${CSS.escape(name)}"]`);
  const twins = field ? pathTo(field, next) : [];
  const pairs = twins.flatMap((twin, depth) => {
    const kept = path[depth];
    return kept?.tagName === twin.tagName && reports.has(kept) === reports.has(twin) ? { kept, twin } : [];
  });
  return field && pairs.length === path.length && pairs.length === twins.length ? pairs : null;
}

function graft(host: Element, next: Element, pairs: Twins[]): void {
  let parents: Twins = { kept: host, twin: next };
  for (const pair of pairs) {
    const { kept, twin } = pair;
    const siblings = [...parents.twin.childNodes];
    const place = siblings.indexOf(twin);
    for (const old of [...parents.kept.childNodes]) if (old !== kept) old.remove();
    kept.before(...siblings.slice(0, place));
    kept.after(...siblings.slice(place + 1));
    copyAttributes(pair);
    const report = reports.get(twin);
    if (report) reports.set(kept, report);
    parents = pair;
  }
  copyValue(parents);
}

function copyAttributes({ kept, twin }: Twins): void {
  for (const name of kept.getAttributeNames()) if (!twin.hasAttribute(name)) kept.removeAttribute(name);
  for (const { name, value } of twin.attributes) if (kept.getAttribute(name) !== value) kept.setAttribute(name, value);
}

function copyValue({ kept, twin }: Twins): void {
  if (kept instanceof HTMLSelectElement && twin instanceof HTMLSelectElement) {
    const { value } = twin;
    // New options would close the list while the person reads it.
    if (!kept.isEqualNode(twin)) kept.replaceChildren(...twin.childNodes);
    kept.value = value;
  }
  if (kept instanceof HTMLInputElement && twin instanceof HTMLInputElement) kept.checked = twin.checked;
  // A half-typed date has no value yet, and any value given to it would wipe what was typed.
  if (!isTyped(kept) || !isTyped(twin) || kept.value === twin.value || kept.validity.badInput) return;
  const caret = caretOf(kept);
  kept.value = twin.value;
  setCaret(kept, caret);
}
