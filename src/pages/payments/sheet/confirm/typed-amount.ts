/** Reading a payment's amount as a person types it: in the form, and again before it is sent. */
import { toCents } from '#shared/money';

function bareFigures(typed: string): string {
  return typed
    .replace(/[\s'’]/g, '')
    .replace(/^[a-z]{3}|[a-z]{3}$/gi, '')
    .replace(/[€$£¥₣₤₺₽]/g, '');
}

/** Of two kinds of mark the last; a lone mark only when at most two digits follow it. */
function decimalMark(figures: string): string | null {
  const marks = figures.match(/[.,]/g) ?? [];
  const last = marks.at(-1);
  if (!last) return null;
  const hasBothKinds = new Set(marks).size > 1;
  return hasBothKinds || (marks.length === 1 && /[.,]\d{1,2}$/.test(figures)) ? last : null;
}

/** "1,234.56", "1.234,56" and "EUR 1'234.56" are one amount; "1.500" is fifteen hundred. */
export function parseTypedAmount(typed: string | null | undefined): number | null {
  const figures = bareFigures(typed ?? '');
  const mark = decimalMark(figures);
  const [whole = '', cents = '0', ...more] = mark ? figures.split(mark) : [figures];
  const isWellGrouped = /^(\d+|[1-9]\d{0,2}([.,]\d{3})+)$/.test(whole);
  if (!isWellGrouped || !/^\d{1,2}$/.test(cents) || more.length > 0) return null;
  const amount = Number(`${whole.replace(/[.,]/g, '')}.${cents}`);
  return Number.isFinite(amount) ? amount : null;
}

export function typedAmountMatches(typed: string, amount: number): boolean {
  const read = parseTypedAmount(typed);
  return read !== null && toCents(read) === toCents(amount);
}

export function typedAmountHint(typed: string, amount: number, money: (amount: number) => string): string {
  if (!typed.trim()) return '';
  const read = parseTypedAmount(typed);
  if (read === null) return `Type the amount in figures, for example ${money(amount)}.`;
  if (typedAmountMatches(typed, amount)) return 'That is the amount — press Send.';
  return `That reads as ${money(read)} — this payment is ${money(amount)}.`;
}
