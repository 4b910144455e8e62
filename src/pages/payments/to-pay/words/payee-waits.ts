/** Remembers, across restarts, when the new payee of a bill becomes payable. */
import { readStoredJson, writeStored } from '#pages/kit/storage';
import { now } from '#shared/clock';
import { joinPresent } from '#shared/text';
import { record } from '#shared/values';

const STORAGE_KEY = 'topay:payee-waits';

interface PayeeOfBill {
  bill: string;
  payee: { iban: string | null };
}

let waits: Record<string, unknown> | undefined;

function payeeWaitsAt(payableAt: unknown, at: number): payableAt is string {
  return typeof payableAt === 'string' && Date.parse(payableAt) > at;
}

function knownWaits(): Record<string, unknown> {
  waits ??= record(readStoredJson(STORAGE_KEY));
  return waits;
}

/** Once the bill's account is corrected, its payee may be a known one. */
function keyOf({ bill, payee }: PayeeOfBill): string {
  return joinPresent([bill, payee.iban], ' ');
}

export function rememberPayeeWait(bill: PayeeOfBill, payableAt: string): void {
  const entries = Object.entries({ ...knownWaits(), [keyOf(bill)]: payableAt });
  waits = Object.fromEntries(entries.filter(([, time]) => payeeWaitsAt(time, now())));
  writeStored(STORAGE_KEY, JSON.stringify(waits));
}

/** Null once the wait is over. */
export function payeeWaitOfBill(bill: PayeeOfBill): string | null {
  const payableAt = knownWaits()[keyOf(bill)];
  return payeeWaitsAt(payableAt, now()) ? payableAt : null;
}
