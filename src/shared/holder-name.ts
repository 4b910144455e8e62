/** Stands in the place of the company's name until its card or its bank tells it. */
export const NAMELESS = 'Account holder';

/** Whether a document can name whom it is about. */
export function isHolderName(name: string): boolean {
  return !['', 'Tolvik', NAMELESS].includes(name);
}
