/** The company's bank rows, as the voyage reads them. Whoever may not see transactions gets her track without them. */
import { perRun } from '#core/base/lifecycle';
import { mapInSteps, type Steps } from '#core/base/steps';
import { mayStillRead } from '#core/identity/access';
import { scopeIds } from '#core/store/companies';
import { sql } from '#core/store/db';
import { getOrCreate } from '#shared/collections';
import { compareText } from '#shared/text';
import { type JsonRecord, numberOrNull, parseJson, record, textOrNull } from '#shared/values';
import type { Point } from '#shared/vessel/track';

/**
 * The aliases must match the fields of LedgerRow, because rows are used as they come, with only
 * `data` parsed afterwards.
 */
const COLS = `managed_client_id AS mcId, transfer_id AS transferId, date, time, amount, currency, direction, category,
  counterparty_uid AS counterpartyUid, data`;
const ROWS_PER_STEP = 500;

export interface LedgerRow {
  mcId: number;
  transferId: string;
  /** With `time`, on the bank's own clock. */
  date: string;
  time: string | null;
  amount: number | null;
  currency: string | null;
  direction: string | null;
  category: string | null;
  counterpartyUid: string | null;
  data: JsonRecord;
}

type StoredRow = Omit<LedgerRow, 'data'> & { data: string | null };

export type Geo = Point & { label: string | null };

/**
 * Kept by counterparty, so that a merchant paid many times is not looked up for each payment.
 */
const points = perRun(() => new Map<string, Geo | null>());

function readGeo(uid: string): Geo | null {
  const stored = sql<string | null>('SELECT enrichment FROM counterparties WHERE tolvik_uid = ?').pluck().get(uid);
  const geo = record(record(parseJson(stored)).geo);
  // Both coordinates are needed, and they are compared with null so that a 0, on the equator or
  // the prime meridian, still counts as a place.
  const [lat, lon] = [numberOrNull(geo.lat), numberOrNull(geo.lon)];
  return lat === null || lon === null ? null : { lat, lon, label: textOrNull(geo.label) };
}

export function counterpartyGeo(uid: string | null): Geo | null {
  return uid ? getOrCreate(points(), uid, () => readGeo(uid)) : null;
}

function toLedger(row: StoredRow): LedgerRow {
  return { ...row, data: record(parseJson(row.data)) };
}

/** Null also for a row without a date. */
export function ledgerRow(mcId: number, transferId: string): LedgerRow | null {
  // Permission is checked before the query, so a caller cannot tell a forbidden row from one that
  // does not exist.
  if (!mayStillRead(mcId, 'txn.read')) return null;
  const row = sql<StoredRow>(
    `SELECT ${COLS} FROM bank_transactions WHERE managed_client_id = ? AND transfer_id = ? AND date <> ''`,
  ).get(mcId, transferId);
  return row ? toLedger(row) : null;
}

/** By date and time. Each bank is read in its index's order, since the database cannot pause while it sorts. */
export function* ledgerRows(mcId: number, fromDay: string, toDay: string): Steps<LedgerRow[]> {
  const ofBanks: LedgerRow[][] = [];
  // Each company in scope is checked on its own: one that may not be read adds no rows, and the
  // others still do.
  for (const bank of scopeIds(mcId).filter((id) => mayStillRead(id, 'txn.read'))) {
    const rows = sql<StoredRow>(
      `SELECT ${COLS} FROM bank_transactions WHERE managed_client_id = ? AND date BETWEEN ? AND ? ORDER BY date, time`,
    ).iterate(bank, fromDay, toDay);
    // The rows are drawn from an open iterator 500 at a time, not loaded at once, which leaves
    // room to pause between the steps.
    ofBanks.push(yield* mapInSteps(rows, ROWS_PER_STEP, toLedger));
  }
  // Each bank's rows are sorted already, but joining them breaks the order across banks. A row
  // without a time sorts first in its day. charterText relies on this order to find the latest
  // income.
  return ofBanks.flat().sort((a, b) => compareText(a.date, b.date) || compareText(a.time ?? '', b.time ?? ''));
}
