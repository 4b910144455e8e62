/** How the cash book words a failure. */
import { SERVICE_NAME } from '../addresses';

export const CASH_OFF = 2650;
export const NO_ANSWER = `${SERVICE_NAME} did not answer — try again in a moment`;

/** A message as long as this is a trace or a page, not a sentence. */
const LONG_MESSAGE = 200;

const CODE_WORDS: Partial<Record<number, string>> = {
  [CASH_OFF]: 'The cash book is not switched on for this company yet',
  2651: 'This cash box is closed',
  2652: 'Only the keeper of this cash box can do this',
  2653: 'This difference needs an approval first',
  2654: 'An exchange needs both sides — the money out and the money in',
  2655: 'That currency does not belong in this cash box',
  2656: 'This entry is already void',
  2657: 'Check what you entered',
  2658: 'This cash box or entry is no longer there',
  2659: 'This bank line cannot move into the cash book',
  2660: 'Someone other than the person who counted must approve this',
  2661: 'This account cannot become the cash book',
};

export function cashErrorWords(code: number | null, message = ''): string {
  const said = message.trim();
  return CODE_WORDS[code ?? 0] ?? (said && said.length < LONG_MESSAGE ? said : NO_ANSWER);
}
