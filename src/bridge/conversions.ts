/** The few arguments that the bridge converts before it sends them. Every other one goes as it is. */

type Conversion = [position: number, convert: (value: unknown) => unknown];

/**
 * Only true itself counts; the text "true" and the number 1 become false.
 */
const exactlyTrue = (value: unknown) => value === true;
/**
 * Replaces undefined and null alone, so an empty text, 0 or false stays as given. The two below do
 * the same.
 */
const orNull = (value: unknown) => value ?? null;
const orEmptyRecord = (value: unknown) => value ?? {};
const orZero = (value: unknown) => value ?? 0;

/**
 * By operation, with one conversion at most for each. Positions count from 0 and leave out the
 * sender.
 */
export const CONVERSIONS: Record<string, Conversion> = {
  badges: [0, exactlyTrue],
  inbox: [0, exactlyTrue],
  toPayView: [1, exactlyTrue],
  invRead: [1, exactlyTrue],
  cashcalls: [1, exactlyTrue],
  invShow: [2, exactlyTrue],
  invSend: [2, exactlyTrue],
  payreqCompanyQr: [1, exactlyTrue],
  counterpartyEnrich: [2, Boolean],
  invCreate: [3, orNull],
  p3Priced: [2, orNull],
  payreqDocument: [2, orNull],
  cashMoves: [2, orNull],
  importOpenWindow: [0, orNull],
  importSessions: [0, orNull],
  importDetach: [2, orNull],
  b0250Dept: [3, orEmptyRecord],
  syncAllNow: [0, orEmptyRecord],
  importRead: [1, orEmptyRecord],
  importFilePreview: [2, orZero],
};

export function convertArguments(operation: string, args: unknown[]): unknown[] {
  const conversion = CONVERSIONS[operation];
  if (!conversion) return args;
  const [position, convert] = conversion;
  // Reaches to the converted position even when fewer arguments were given: importFilePreview with
  // "s" alone becomes "s", undefined, 0.
  const length = Math.max(args.length, position + 1);
  return Array.from({ length }, (_, index) => (index === position ? convert(args[index]) : args[index]));
}
