/** The amount of a payment as a person types it: in the form, and again before it is sent. */
import { fmtMoney } from '#pages/kit/format';
import { fromMinor, toMinor } from '#shared/money';
import { typedInAnyMarks } from '#shared/typed-amount';

/** "1,234.56", "1.234,56" and "EUR 1'234.56" are one amount; "1.500" is fifteen hundred, but one and a half in dinars. */
export function parseTypedAmount(typed: string, currency: string): number | null {
  const minor = typedInAnyMarks(typed, currency, { allowSign: true });
  return minor === null ? null : fromMinor(minor, currency);
}

export function typedAmountMatches(typed: string, amount: number, currency: string): boolean {
  const read = parseTypedAmount(typed, currency);
  return read !== null && toMinor(read, currency) === toMinor(amount, currency);
}

export function typedAmountHint(typed: string, amount: number, currency: string, verb: string): string {
  if (!typed.trim()) return '';
  const read = parseTypedAmount(typed, currency);
  const asked = fmtMoney(amount, currency);
  if (read === null) return `Type the amount in figures, for example ${asked}.`;
  if (typedAmountMatches(typed, amount, currency)) return `That is the amount — press ${verb}.`;
  return `That reads as ${fmtMoney(read, currency)} — this payment is ${asked}.`;
}
