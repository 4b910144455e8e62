/** A pro-forma may exceed its payment by this share, or by a cent, and still count as paid in full. */
const TOLERATED_SHARE = 0.005;

/** Whether a pro-forma asks for more than was paid, so that the payment settles only a part of it. */
export function exceedsPayment(total: number, payment: number): boolean {
  const paid = Math.abs(payment);
  return Math.abs(total) > paid + Math.max(0.01, paid * TOLERATED_SHARE);
}
