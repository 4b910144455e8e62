import { clamp } from '#shared/values';

/** The point that a key moves to, or null for a key that does not move. With no current point (-1) it counts from the last. */
export function stepIndex(key: string, current: number, n: number, alt = false): number | null {
  if (n <= 0) return null;
  const arrow = alt ? 7 : 1;
  const steps: Record<string, number> = {
    ArrowLeft: -arrow,
    ArrowRight: arrow,
    PageUp: -30,
    PageDown: 30,
    Home: -n,
    End: n,
  };
  const step = steps[key];
  return step === undefined ? null : clamp((current < 0 ? n - 1 : current) + step, 0, n - 1);
}

export function isPickKey(event: KeyboardEvent): boolean {
  return event.key === 'Enter' || event.key === ' ';
}

/** Keeps a key that a chart has used from the rest of the page. */
export function takeKey(event: Event): void {
  event.preventDefault();
  event.stopPropagation();
}

/** In `calendar` the days run down a column and the weeks across. */
type RovingKeys = 'vertical' | 'horizontal' | 'grid' | 'calendar';

function rovingSteps(keys: RovingKeys, cols: number): Record<string, number> {
  return {
    vertical: { ArrowDown: 1, ArrowUp: -1 },
    horizontal: { ArrowRight: 1, ArrowLeft: -1 },
    grid: { ArrowDown: cols, ArrowUp: -cols, ArrowRight: 1, ArrowLeft: -1 },
    calendar: { ArrowDown: 1, ArrowUp: -1, ArrowRight: 7, ArrowLeft: -7 },
  }[keys];
}

/** Makes a list one Tab stop, walked with the arrow keys. Answers the function that moves the focus to an index. */
export function roving(
  items: readonly (HTMLElement | SVGElement)[],
  { keys = 'vertical', cols = 1, onMove }: { keys?: RovingKeys; cols?: number; onMove?: (index: number) => void } = {},
): (index: number) => void {
  const steps = rovingSteps(keys, cols);
  const setTabStop = (stop: Element | undefined) => {
    for (const item of items) item.tabIndex = item === stop ? 0 : -1;
  };
  const moveTo = (index: number) => {
    const item = items[index];
    if (!item) return;
    setTabStop(item);
    item.focus();
    onMove?.(index);
  };

  setTabStop(items.find((item) => item.matches('[aria-selected="true"], [aria-pressed="true"]')) ?? items[0]);
  for (const [index, item] of items.entries()) {
    const stepsFromHere: Record<string, number> = { ...steps, Home: -index, End: items.length - 1 - index };
    item.addEventListener('keydown', (event) => {
      const step = event instanceof KeyboardEvent ? stepsFromHere[event.key] : undefined;
      if (step === undefined || !items[index + step]) return;
      takeKey(event);
      moveTo(index + step);
    });
  }
  return moveTo;
}

/** Binds Cmd or Ctrl with plus and minus. A key without an action is left to the page. */
export function zoomKeys(
  element: HTMLElement,
  { zoomIn, zoomOut }: { zoomIn?: () => void; zoomOut?: () => void },
): void {
  const actions: Record<string, (() => void) | undefined> = { '+': zoomIn, '=': zoomIn, '-': zoomOut, _: zoomOut };
  element.addEventListener('keydown', (event) => {
    const action = event.metaKey || event.ctrlKey ? actions[event.key] : undefined;
    if (!action) return;
    event.preventDefault();
    action();
  });
}
