/** The split of each payment within a query over many. */
import type { SplitPart } from '#shared/spending';

/** Of a row of `bank_transactions AS txn`, for `splitOf`. */
export const STORED_SPLIT = `(
  SELECT json_group_array(json_array(part.category, amount_cents) ORDER BY amount_cents DESC, part.category)
  FROM category_allocations AS part
  WHERE part.managed_client_id = txn.managed_client_id AND part.transfer_id = txn.transfer_id
)`;

/** Largest part first. */
export function splitOf(stored: string): SplitPart[] {
  const parts: [string, number][] = stored === '[]' ? [] : JSON.parse(stored);
  return parts.map(([category, cents]) => ({ category, cents }));
}
