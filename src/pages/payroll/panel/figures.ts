import { field } from '#pages/kit/field';
import type { PackParameter } from '#shared/payroll/records';
import { numberIn, numberInput, rateInput } from './forms';

/** A field for each figure of a rule pack, holding the given one or else the pack's own. */
export function figureFields(params: Record<string, PackParameter>, given: Record<string, number> = {}) {
  const figures = Object.entries(params).map(([name, { label, unit, hint, default: usual }]) => {
    const input = (unit === '%' ? rateInput : numberInput)(given[name] ?? usual);
    return { name, usual, input, element: field(`${label} (${unit})`, input, { hint }) };
  });
  return {
    elements: figures.map(({ element }) => element),
    /** The first field without a number in it. */
    unread: () => figures.find(({ input }) => numberIn(input) === null)?.input,
    /** What differs from the pack. */
    changed(): Record<string, number> {
      return Object.fromEntries(
        figures.flatMap(({ name, usual, input }) => {
          const typed = numberIn(input);
          return typed === null || typed === usual ? [] : [[name, typed]];
        }),
      );
    },
  };
}
