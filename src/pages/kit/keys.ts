const ARROWS = {
  horizontal: { back: 'ArrowLeft', forward: 'ArrowRight' },
  vertical: { back: 'ArrowUp', forward: 'ArrowDown' },
};

/** Where an arrow, Home or End leads in a run of items, wrapping at the ends; -1 for any other key. */
export function indexAfterKey(key: string, index: number, count: number, axis: keyof typeof ARROWS): number {
  if (key === 'Home') return 0;
  if (key === 'End') return count - 1;
  if (key === ARROWS[axis].forward) return (index + 1) % count;
  if (key === ARROWS[axis].back) return (index <= 0 ? count : index) - 1;
  return -1;
}

/** Keeps a key from the browser and from every other listener. */
export function swallow(event: Event): void {
  event.preventDefault();
  event.stopImmediatePropagation();
}

/** Whether this is Command or Control with the letter, and with neither Shift nor Option. */
export function isShortcut(event: KeyboardEvent, letter: string): boolean {
  return (event.metaKey || event.ctrlKey) && !event.shiftKey && !event.altKey && event.key?.toLowerCase() === letter;
}
