/** Tells the windows that a company's bills or payment requests changed. */
import { emit } from '#bridge/events';

export function billsChanged(mcId: number): void {
  emit('billsChanged', mcId);
}

export function payreqsChanged(mcId: number): void {
  emit('payreqsChanged', mcId);
}
