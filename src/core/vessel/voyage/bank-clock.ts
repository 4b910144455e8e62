/** What a bank's clock shows is learnt by comparing when this app sent a payment with when the bank booked it. */
import { bankKindOf } from '#core/bank/capabilities';
import { perRun } from '#core/base/lifecycle';
import { sql } from '#core/store/db';
import * as managed from '#core/store/managed-clients';
import { now } from '#shared/clock';
import { countBy, maxBy } from '#shared/collections';
import { hasDayShape, MINUTE_MS } from '#shared/days';
import { parseStamp } from '#shared/stamps';
import { isOneOf } from '#shared/values';

const MIN_EVIDENCE = 2;
const MIN_SHARE = 0.6;
const MAX_EVIDENCE = 60;
const TTL_MS = 10 * MINUTE_MS;
const MAX_OFFSET_MIN = 14 * 60;
const QUARTER_MIN = 15;
const TOLERANCE_MIN = 5;
const ON_UTC = ['revolut', 'wise'];

interface BankTime {
  date: string | null;
  time: string | null;
}

type Evidence = BankTime & { executed_at: string };

const learnt = perRun(() => new Map<string, { offset: number | null; at: number }>());

/** To the minute, as if the bank kept UTC. */
function readingOf({ date, time }: BankTime): number {
  return hasDayShape(date) && time ? Date.parse(`${date}T${time.slice(0, 5)}:00Z`) : Number.NaN;
}

function voteOf(row: Evidence): number | [] {
  const minutes = (readingOf(row) - parseStamp(row.executed_at)) / MINUTE_MS;
  const quarter = Math.round(minutes / QUARTER_MIN) * QUARTER_MIN || 0;
  return Math.abs(minutes) <= MAX_OFFSET_MIN && Math.abs(minutes - quarter) <= TOLERANCE_MIN ? quarter : [];
}

export function offsetFromEvidence(rows: readonly Evidence[]): number | null {
  const votes = rows.flatMap(voteOf);
  const [offset, count] = maxBy(countBy(votes), ([, each]) => each) ?? [null, 0];
  return count >= MIN_EVIDENCE && count / votes.length >= MIN_SHARE ? offset : null;
}

function learnOffset(host: string): number | null {
  const rows = sql<Evidence>(
    `SELECT sent.executed_at, booked.date, booked.time FROM outgoing_payments sent
     JOIN managed_clients client ON client.id = sent.managed_client_id
     JOIN bank_transactions booked
       ON booked.managed_client_id = sent.managed_client_id AND booked.transfer_id = sent.bank_transfer_id
     WHERE sent.executed_at IS NOT NULL AND booked.date IS NOT NULL AND booked.time IS NOT NULL
       AND instr(lower(client.bank_url), ?) > 0
     ORDER BY sent.executed_at DESC LIMIT ?`,
  ).all(host, MAX_EVIDENCE);
  return offsetFromEvidence(rows);
}

/** The minutes by which the bank's clock is ahead of UTC; null until enough payments agree. */
export function bankClockOffset(mcId: number): number | null {
  if (isOneOf(bankKindOf(mcId), ON_UTC)) return 0;
  const address = managed.get(mcId)?.bank_url ?? '';
  const host = (/:\/\/([^/]*)/.exec(address)?.[1] ?? address).toLowerCase();
  const known = learnt().get(host);
  if (known && now() - known.at < TTL_MS) return known.offset;
  const offset = learnOffset(host);
  learnt().set(host, { offset, at: now() });
  return offset;
}

/** When a row was booked, in milliseconds; null without its time or its bank's offset. */
export function bankInstant(row: BankTime & { mcId: number }): number | null {
  const reading = readingOf(row);
  const offset = Number.isNaN(reading) ? null : bankClockOffset(row.mcId);
  return offset === null ? null : reading - offset * MINUTE_MS;
}
