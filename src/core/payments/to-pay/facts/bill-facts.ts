/** What a bill says of itself in the form in which the budget and provisioning take it. */
import type { BillDetail } from '#shared/bills/detail';

/** Null when the bill has no whole amount. */
export function minorOf(amount: string | null): number | null {
  return amount === null ? null : Number(amount);
}

/** Its issue day, or else the day on which it arrived. */
export function billDay({ money, createdAt }: BillDetail): string | null {
  return money.issueDate ?? createdAt?.slice(0, 10) ?? null;
}
