/*
 * Builds the control for one field node and ties it to the screen's handlers. A check carries its
 * label and hint itself, while other inputs are set into a labelled field. The control is then
 * marked with its name and bound to a reader of its value. Its events fire that reader, which
 * hands the value to handlers.input and tells whether it is final.
 */
import { checkbox } from '../choice';
import type { Content } from '../el';
import { amountInput, field, select, textArea, textInput } from '../field';
import { bind, fire } from '../redraw/redraw';
import { committing } from '../redraw/timing';
import { muted } from '../text';
import type { FieldInput, FieldNode, Handlers } from './nodes';

type Control = HTMLInputElement | HTMLSelectElement | HTMLTextAreaElement;

/** `hint` is the node's hint, already drawn. */
export function drawField<Act>(node: FieldNode<Act>, hint: Content, handlers: Handlers<Act>): HTMLElement {
  const { label, name, input, sub, width } = node;
  let element: HTMLElement;
  if (input.t === 'check') {
    const tick = checkbox(input.s, { checked: input.value, disabled: input.disabled, hint });
    wire(tick.input, name, handlers);
    element = tick;
  } else {
    const control = controlOf(input);
    wire(control, name, handlers);
    element = field(label, control, { hint });
    // An element without a parent ignores before(), so this has to follow the call that sets the
    // control into its field.
    if (sub) control.before(muted(sub));
  }
  if (width) element.dataset.width = width;
  return element;
}

function controlOf(input: Exclude<FieldInput, { t: 'check' }>): Control {
  if (input.t === 'select') {
    const choices = input.options.map(([value, label]) => ({ value, label }));
    return select(choices, { value: input.value });
  }
  const { value, placeholder, max: maxLength } = input;
  const text = { value, placeholder, maxLength, attributes: { spellcheck: 'false' } };
  if (input.t === 'textarea') return textArea({ ...text, rows: input.rows ?? 2 });
  const line = { ...text, readOnly: input.readonly };
  return input.t === 'money' || input.t === 'qty' ? amountInput(line) : textInput({ ...line, type: input.t });
}

function wire<Act>(control: Control, name: string, handlers: Handlers<Act>): void {
  control.dataset.field = name;
  bind(control, (source, final) => {
    if (source.hasAttribute('readonly')) return;
    if (source instanceof HTMLInputElement && source.type === 'checkbox') handlers.input(name, source.checked, final);
    else if ('value' in source) handlers.input(name, String(source.value), final);
  });
  // A drawing asked for during this report waits until the click or Tab that ended the typing has
  // landed.
  control.addEventListener('change', () => committing(() => fire(control)));
  const isTyped = !control.matches('select, [type="checkbox"]');
  // Selects and checkboxes are left out, as they send "input" together with "change" and would
  // report twice.
  if (isTyped) control.addEventListener('input', () => fire(control, false));
}
