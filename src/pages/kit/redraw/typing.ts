/** What the person has typed since their last act: no act can have taken it, so the next drawing goes on with it. */
type TextField = HTMLInputElement | HTMLTextAreaElement;

const TEXT_FIELD = 'textarea, input:not([type="checkbox"], [type="radio"], [type="file"])';

let typedIn = new WeakSet<Element>();
let isWatching = false;

function act(): void {
  typedIn = new WeakSet();
}

function watch(): void {
  if (isWatching) return;
  isWatching = true;
  const fieldOf = ({ target }: Event) => (target instanceof Element && target.matches(TEXT_FIELD) ? target : null);
  const note = (event: Event) => {
    const field = fieldOf(event);
    if (field) typedIn.add(field);
  };
  const isMove = (event: KeyboardEvent) =>
    fieldOf(event) ? !['Enter', 'Escape'].includes(event.key) : ['Tab', 'Shift'].includes(event.key);
  document.addEventListener('input', note, true);
  document.addEventListener('click', (event) => fieldOf(event) ?? act(), true);
  document.addEventListener('keydown', (event) => isMove(event) || act(), true);
}

/** A screen with names for its fields remembers itself what they hold. What is typed before the first call is not known. */
export function typedSinceAct(host: HTMLElement): TextField[] {
  watch();
  const fields = host.querySelectorAll<TextField>(`:is(${TEXT_FIELD}):not([data-field])`);
  return [...fields].filter((field) => typedIn.has(field));
}

/** As if the person had typed it there. */
export function typeInto(field: TextField, text: string): void {
  if (field.value === text) return;
  field.value = text;
  field.dispatchEvent(new Event('input', { bubbles: true }));
}
