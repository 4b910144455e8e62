import { isShown } from './el';
import { swallow } from './keys';
import { modalLayers } from './sheets';

const TAB_STOPS = 'a[href], button, input:not([type="hidden"]), select, textarea, summary, [tabindex]';

let installed = false;

/** Keeps Tab inside the top dialog, and Enter from submitting a sign-in step that is not ready. */
export function initModalKeys(): void {
  if (installed) return;
  installed = true;
  document.addEventListener('keydown', trapTab, true);
  document.addEventListener('keydown', holdEnter, true);
}

function topDialog(): HTMLElement | null {
  const top = modalLayers().at(-1);
  return top?.getAttribute('aria-modal') === 'true' ? top : null;
}

function trapTab(event: KeyboardEvent): void {
  if (event.key !== 'Tab' || event.defaultPrevented || event.altKey || event.ctrlKey || event.metaKey) return;
  const dialog = topDialog();
  if (!dialog) return;
  const stops = [...dialog.querySelectorAll<HTMLElement>(TAB_STOPS)].filter(isTabStop);
  const [entry, exit] = event.shiftKey ? [stops.at(-1), stops[0]] : [stops[0], stops.at(-1)];
  const focused = document.activeElement;
  if (focused !== exit && stops.some((stop) => stop === focused)) return;
  // With nothing to focus, as in a busy sheet, the key still must not reach the page behind.
  event.preventDefault();
  entry?.focus();
}

function isTabStop(element: HTMLElement): boolean {
  if (element.tabIndex < 0 || element.matches(':disabled') || element.closest('[hidden], [inert]')) return false;
  return isShown(element) && !isSkippedRadio(element);
}

/** Tab visits only the chosen radio of a group. */
function isSkippedRadio(element: HTMLElement): boolean {
  if (!(element instanceof HTMLInputElement) || element.type !== 'radio' || element.checked) return false;
  return document.querySelector(`input[name="${CSS.escape(element.name)}"]:checked`) !== null;
}

function holdEnter(event: KeyboardEvent): void {
  if (event.key !== 'Enter' || event.defaultPrevented || !(event.target instanceof HTMLInputElement)) return;
  const dialog = topDialog();
  if (!dialog?.classList.contains('tc-signin')) return;
  for (let step = event.target.parentElement; step && dialog.contains(step); step = step.parentElement) {
    const primary = [...step.querySelectorAll('.tcs-btn.primary')].find(isShown);
    if (!primary) continue;
    if (primary.matches(':disabled, [aria-busy="true"]')) swallow(event);
    return;
  }
}
