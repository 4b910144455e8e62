/** Suppliers by the names that people, bills and receipts write for them. */
import { normVendor } from '#core/documents/consolidate/keys';
import { nameKey } from '#shared/budget/rules/default-placement';
import { indexBy } from '#shared/collections';
import type { OrderBody } from '#shared/provisioning/records';
import { suppliersOf } from './store/records';

/** The fewest characters of a name that may match inside a longer one. */
const NAME_MIN = 4;

/** People write a supplier's name without the accents and the "S.r.l." of its bills. A name in other letters stays whole. */
export function supplierKey(name: string | null | undefined): string {
  return normVendor(name) || nameKey(name ?? '');
}

/** Takes two keys. */
export function namesMatch(one: string, other: string): boolean {
  const [shorter, longer] = one.length <= other.length ? [one, other] : [other, one];
  return shorter === longer || (longer.includes(shorter) && [...shorter].length >= NAME_MIN);
}

/** Whether who was paid, or asks to be, is an order's supplier. */
export function isSupplier(payee: string | null | undefined, supplier: string | null | undefined): boolean {
  return Boolean(payee && supplier) && namesMatch(supplierKey(supplier), supplierKey(payee));
}

/** Tells who the company's orders are from. */
export function supplierReader(mcId: number): (order: OrderBody) => string | null {
  const suppliers = indexBy(suppliersOf(mcId), ({ qzid }) => qzid);
  return ({ supplier, supplier_name }) => suppliers.get(supplier ?? '')?.body.name ?? supplier_name ?? null;
}
