import { type Attributes, type Content, classes, el, flag, uniqueId } from './el';
import { type Icon, icon } from './icon';
import { splitSign } from './sign';
import { toastError } from './toast';

/**
 * What a control does. While an answered promise is pending the control is busy and takes no second
 * press; a failure is shown as a toast.
 */
export type Action = () => unknown;

export interface ButtonOptions {
  /**
   * One primary button in view. `danger` is the last word on something that cannot be undone, and `caution` the
   * button that leads to that question. `quiet` has no outline until it is hovered.
   */
  kind?: 'primary' | 'danger' | 'caution' | 'quiet';
  size?: 'small' | 'large';
  icon?: Icon;
  /** An icon after the label, such as a chevron. */
  endIcon?: Icon;
  title?: string;
  disabled?: boolean;
  /** The label while the action runs, such as "Saving…". */
  busyLabel?: string;
  onClick?: (button: HTMLButtonElement) => unknown;
  attributes?: Attributes;
}

/** Why a button cannot be pressed. With a reason it is disabled, and comes in a box with the reason beside it. */
type Off = { off: string | null | undefined };

export function button(label: Content, options: ButtonOptions & Off): HTMLElement;
export function button(label: Content, options?: ButtonOptions): HTMLButtonElement;
export function button(label: Content, options: ButtonOptions & Partial<Off> = {}): HTMLElement {
  const { sign, words } = splitSign(label, 14);
  const control = buttonOf(
    'btn-sm',
    options,
    options.icon ? icon(options.icon) : sign,
    el('span', { class: 'k-button-label' }, words),
    options.endIcon && icon(options.endIcon, { size: 14 }),
  );
  return options.off ? turnedOff(control, options.off) : control;
}

/** Disables a control and says why, beside it. */
export function turnedOff(control: HTMLButtonElement, reason: string): HTMLElement {
  const words = el('span', { class: 'k-muted', id: uniqueId('reason') }, reason);
  control.disabled = true;
  control.title = reason;
  control.setAttribute('aria-describedby', words.id);
  return el('span', { class: 'k-off' }, control, words);
}

/** A button that shows only an icon; its label is spoken and shown as a hint. */
export function iconButton(drawing: Icon, label: string, options: ButtonOptions = {}): HTMLButtonElement {
  const attributes = { 'aria-label': label, ...options.attributes };
  return buttonOf('btn-sm k-icon-button', { kind: 'quiet', title: label, ...options, attributes }, icon(drawing));
}

/** An action that reads as a link, for use inside a line of text. */
export function linkButton(label: Content, onClick: Action, options: ButtonOptions = {}): HTMLButtonElement {
  const { sign, words } = splitSign(label, 12);
  return buttonOf('k-link', { ...options, onClick }, sign, sign && ' ', el('span', { class: 'k-button-label' }, words));
}

export function setButtonLabel(control: HTMLButtonElement, label: string): void {
  labelOf(control).textContent = label;
}

/** Runs a control's action by the rules of `Action`. The control keeps the focus while it is busy. */
export async function runAction(control: HTMLElement, action: Action, busyLabel?: string): Promise<void> {
  if (control.getAttribute('aria-busy') === 'true') return;
  let rest: (() => void) | undefined;
  try {
    const answer = action();
    if (!(answer instanceof Promise)) return;
    rest = markBusy(control, busyLabel);
    await answer;
  } catch (error) {
    toastError(error);
  } finally {
    rest?.();
  }
}

/** For what leaves its place to the next one at once: the second half of a double click would decide that, too. */
export function pressedOnce(control: HTMLButtonElement): HTMLButtonElement {
  control.addEventListener('click', (event) => event.detail > 1 && event.stopImmediatePropagation(), { capture: true });
  return control;
}

/** Shows a control as busy and answers the action that puts it back. */
export function markBusy(control: HTMLElement, busyLabel?: string): () => void {
  const label = labelOf(control);
  const resting = [...label.childNodes];
  control.setAttribute('aria-busy', 'true');
  if (busyLabel) label.replaceChildren(busyLabel);
  return () => {
    control.removeAttribute('aria-busy');
    if (busyLabel && label.textContent === busyLabel) label.replaceChildren(...resting);
  };
}

function labelOf(control: HTMLElement): Element {
  return control.querySelector('.k-button-label') ?? control;
}

function buttonOf(base: string, options: ButtonOptions, ...content: Content[]): HTMLButtonElement {
  const { kind, size, title, disabled, onClick, busyLabel, attributes } = options;
  const names = classes(base, kind, attributes?.class?.toString());
  const element = el(
    'button',
    { type: 'button', title, disabled: flag(disabled), 'data-size': size, ...attributes, class: names },
    ...content,
  );
  if (onClick) element.addEventListener('click', () => runAction(element, () => onClick(element), busyLabel));
  return element;
}
