/** Remembers, across restarts, when the new payee of a bill becomes payable. */
import { readStoredJson, writeStored } from '#pages/kit/storage';
import { now } from '#shared/clock';
import { record } from '#shared/values';

const STORAGE_KEY = 'topay:payee-waits';

let waits: Record<string, unknown> | undefined;

function payeeWaitsAt(payableAt: unknown, at: number): payableAt is string {
  return typeof payableAt === 'string' && Date.parse(payableAt) > at;
}

function knownWaits(): Record<string, unknown> {
  waits ??= record(readStoredJson(STORAGE_KEY));
  return waits;
}

export function rememberPayeeWait(bill: string, payableAt: string): void {
  const entries = Object.entries({ ...knownWaits(), [bill]: payableAt });
  waits = Object.fromEntries(entries.filter(([, time]) => payeeWaitsAt(time, now())));
  writeStored(STORAGE_KEY, JSON.stringify(waits));
}

/** Null once the wait is over. */
export function payeeWaitOfBill(bill: string): string | null {
  const payableAt = knownWaits()[bill];
  return payeeWaitsAt(payableAt, now()) ? payableAt : null;
}
