/** The service refuses a bank's facts while it doubts whose bank it is. The bank's other rows then wait too. */

import { markForRecheck } from '#core/bank/ownership/check';
import { isPushStopCode, stopBankPush } from '#core/bank/ownership/standing';
import { log } from '#core/base/log';
import { BANK_FACT_TYPES } from '#core/sharing/outbox/lanes';
import type { ReceiptSummary } from '#core/sharing/outbox/receipts';
import { sql } from '#core/store/db';
import { SERVICE_NAME } from '#shared/addresses';
import { uniqueBy } from '#shared/collections';
import { isOneOf, parseJson, record, textOrNull } from '#shared/values';

const HOLDER_IN_REVIEW = 2290;
const HOLDER_UNCHECKED = 2291;

/**
 * One bank whose rows must wait. The uid is in lower case, and conn is null when the refused row's
 * body names no connection.
 */
interface BankStop {
  mcId: number;
  uid: string;
  conn: string | null;
  code: number;
}

/**
 * The uid must come in lower case, since only the column is lowered in the query. IS instead of =
 * lets a null conn match a null column. Without a match, min yields null.
 */
function bankOfLane({ uid, conn }: Pick<BankStop, 'uid' | 'conn'>): number | null {
  const find = sql<number | null>(
    'SELECT min(id) FROM managed_clients WHERE lower(trim(tolvik_uid)) = ? AND connection_uid IS ?',
  );
  return find.pluck().get(uid, conn) ?? null;
}

/**
 * Many refused rows of one company and connection give a single stop: 40 txn rows of one
 * connection become one entry. Refusals with other codes or of other types are passed over, and so
 * is a lane that matches no client here.
 */
export function bankStopsOf(refused: ReceiptSummary['refused']): BankStop[] {
  const lanes = refused.flatMap(({ row, code }) => {
    if (code === null || !isPushStopCode(code) || !isOneOf(row.type, BANK_FACT_TYPES)) return [];
    return { uid: row.company_uid.toLowerCase(), conn: textOrNull(record(parseJson(row.body)).connection_uid), code };
  });
  return uniqueBy(lanes, ({ uid, conn }) => `${uid}|${conn}`).flatMap((lane) => {
    const mcId = bankOfLane(lane);
    return mcId === null ? [] : { ...lane, mcId };
  });
}

export function applyBankStops(refused: ReceiptSummary['refused']): void {
  for (const { mcId, uid, conn, code } of bankStopsOf(refused)) {
    stopBankPush(mcId, code, { uid, conn });
    // Only this code asks for a new check; the other one merely changes the wording of the log
    // line.
    if (code === HOLDER_UNCHECKED) markForRecheck(mcId);
    log.warn(
      `[sync] entries: mc=${mcId} — ${SERVICE_NAME} refused this bank's entries (${code}); its bank entries wait ` +
        `until the bank is signed in again${code === HOLDER_IN_REVIEW ? ' or Tolvik confirms its holder' : ''}`,
    );
  }
}
