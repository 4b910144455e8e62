/** How the suppliers are described. */
import type { bridge } from '#pages/kit/bridge';
import { pct } from '#shared/budget/words/formats';
import { say0250 } from '#shared/budget/words/screen-formats';
import { capitalize, joinPresent, plural } from '#shared/text';
import { isKeyOf, isPresent } from '#shared/values';
import { dayLong } from '#shared/written-days';
import { money0, money2 } from '#shared/written-money';
import { languageWord } from '../words/order';

/**
 * Taken from the bridge's answer, so a change to that answer shows up here as type errors.
 */
export type SupplierRow = Awaited<ReturnType<typeof bridge.provSuppliers>>['suppliers'][number];

/** Shorter than what an order says of its supplier. */
const TYPE_WORDS = {
  provisioner: 'provisioner',
  chandler: 'chandler',
  oem: 'OEM',
  parts_house: 'parts house',
  service: 'service',
  forwarder: 'forwarder',
  agent: 'agent',
  bonded: 'bonded',
};

/** The kinds that are offered, in this order. */
export const KINDS = ['chandler', 'parts_house', 'oem', 'provisioner', 'bonded', 'service'] as const;

export const TERMS_WORDS = { on_account: 'On account', card: 'Card', cash: 'Cash', proforma: 'Pro-forma' };

export function typeWord(type: string): string {
  // A kind without words of its own is still readable: "dry_dock" becomes "dry dock".
  return isKeyOf(type, TYPE_WORDS) ? TYPE_WORDS[type] : type.replaceAll('_', ' ');
}

/** "on account, 30 days" */
function accountWords({ terms, payment_days: days }: SupplierRow): string | null {
  // Days are told only for an account; a card supplier with payment days gets null.
  return terms === 'on_account' && isPresent(days) ? say0250('prov.terms_days', { days }) : null;
}

export function termsWords(row: SupplierRow): string {
  // The fallback when there are no account words: "On account" without its days, and a dash for
  // null or unknown terms.
  const known = isKeyOf(row.terms, TERMS_WORDS) ? TERMS_WORDS[row.terms] : '—';
  return capitalize(accountWords(row) ?? known);
}

/** "parts house · service · French · on account, 30 days" */
export function supplierSub(row: SupplierRow): string {
  const isPartsHouse = (type: string) => type === 'parts_house';
  // Puts the parts house first. The sort is stable, so the other kinds keep their sequence, and
  // toSorted leaves the row's list alone.
  const types = row.types.toSorted((a, b) => Number(isPartsHouse(b)) - Number(isPartsHouse(a)));
  return joinPresent([...types.map(typeWord), languageWord(row.language), accountWords(row)]);
}

/** The last order's number, and its day and amount. */
export function lastOrderWords({ last_order: last }: SupplierRow): [string, string] | null {
  if (!last) return null;
  // Whole amounts lose their decimals: 120,000 minor units leave no remainder and read US$1,200,
  // while 120,050 goes to money2.
  const money = last.est_minor % 100 === 0 ? money0 : money2;
  return [
    last.number || 'Not numbered yet',
    joinPresent([last.on && dayLong(last.on), money(last.est_minor, last.currency)]),
  ];
}

/** A share of the deliveries, in whole percent. */
export function shareWords(bp: number | null): string | null {
  // Rounds to a whole percent while staying in basis points: 6667 becomes 66.67, then 67, then
  // 6700, which reads 67%.
  return bp === null ? null : pct(Math.round(bp / 100) * 100);
}

export function deliveriesWords({ deliveries, on_time_bp }: SupplierRow): string {
  // Without deliveries there is no share to tell, so this comes first.
  if (deliveries === 0) return 'No deliveries yet';
  const onTime = shareWords(on_time_bp);
  return joinPresent([plural(deliveries, 'delivery', 'deliveries'), onTime && `${onTime} on time`]);
}
