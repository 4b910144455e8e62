/** A field for a quantity, in thousandths of a unit. */
import { textInput } from '#pages/kit/field';

interface QuantityOptions {
  label: string;
  milli: number;
  /** Null while the field holds no quantity. */
  onChange: (milli: number | null) => void;
}

export function quantityInput({ label, milli, onChange }: QuantityOptions): HTMLInputElement {
  const attributes = { min: 0, step: 0.1, class: 'p6-quantity' };
  const read = () => {
    const typed = input.valueAsNumber;
    onChange(Number.isFinite(typed) && typed >= 0 ? Math.round(typed * 1000) : null);
  };
  const input = textInput({ type: 'number', label, value: String(milli / 1000), attributes, onInput: read });
  return input;
}
