/** Suppliers by the names that people, bills and receipts write for them. */
import { normVendor } from '#core/documents/consolidate/keys';
import { nameKey } from '#shared/budget/rules/default-placement';

/** The fewest characters of a name that may match inside a longer one. */
const NAME_MIN = 4;

/** People write a supplier's name without the accents and the "S.r.l." of its bills. A name in other letters stays whole. */
export function supplierKey(name: string | null | undefined): string {
  return normVendor(name) || nameKey(name ?? '');
}

/** Takes two keys. */
export function namesMatch(one: string, other: string): boolean {
  const [shorter, longer] = one.length <= other.length ? [one, other] : [other, one];
  return shorter === longer || ([...shorter].length >= NAME_MIN && longer.includes(shorter));
}

/** Whether who was paid, or asks to be, is an order's supplier. */
export function isSupplier(payee: string | null | undefined, supplier: string | null | undefined): boolean {
  return Boolean(payee && supplier) && namesMatch(supplierKey(supplier), supplierKey(payee));
}
