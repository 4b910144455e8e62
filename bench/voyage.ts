/** A season's voyage beside a large ledger. */
import { upsertTransactions } from '#core/ledger/transactions';
import { sql } from '#core/store/db';
import { isoOf, storePositions } from '#core/vessel/track/positions';
import { voyageTrack } from '#core/vessel/voyage';
import { range } from '#shared/collections';
import { addDays, DAY_MS, dayStart, utcDay } from '#shared/days';
import { MAX_VOYAGE_DAYS, TRACK_EVERY_MS, type VesselPosition } from '#shared/vessel/track';
import { runCore } from '#testing/core-run';
import { bankTransaction } from '#testing/fixtures/bank-records';
import { addLocalBank } from '#testing/fixtures/store';
import { type Benchmark, measure, watchStalls } from './frame/measure';

const LINES = 100_000;
const LEDGER_DAYS = 730;
/**
 * Turns an index into a time of day: index divided by this is the number of days since the start.
 */
const FIXES_A_DAY = DAY_MS / TRACK_EVERY_MS;

/** She lies in Antibes at night, and goes out and back by day. */
function fixAt(start: number, index: number): VesselPosition {
  // How far out she is, from 0 to 1. At midnight the cosine is 1, and the negative value is cut to
  // 0; from six in the morning it rises, reaches 1 at noon, which puts her at latitude 43.087, and
  // is back at 0 by six in the evening.
  const out = Math.max(0, -Math.cos((index / FIXES_A_DAY) * 2 * Math.PI));
  const motion = out > 0 ? { sog: 9, nav_status: 0 } : { sog: 0, nav_status: 5 };
  return {
    ts: isoOf(start + index * TRACK_EVERY_MS),
    lat: 43.587 - out / 2,
    lon: 7.128,
    cog: null,
    source: 'ais',
    ...motion,
  };
}

export const run: Benchmark = async (folder) => {
  const core = await runCore(folder, { jobs: false });
  try {
    const mcId = addLocalBank();
    // Both end days count, hence the 1: a season of 200 days starts 199 days before today.
    const season = { from: addDays(utcDay(), 1 - MAX_VOYAGE_DAYS), to: utcDay() };
    // Two years of ledger, with about 137 rows a day. They go back far beyond the season, so the
    // voyage has to pick its own days out of them.
    upsertTransactions(
      mcId,
      range(LINES).map((id) => bankTransaction({ id: `t${id}`, date: addDays(season.to, -(id % LEDGER_DAYS)) })),
    );
    // The fixes fill every day of the season at an even step, from the start of its first day to
    // one step before the end of today.
    storePositions(
      mcId,
      '256000001',
      range(MAX_VOYAGE_DAYS * FIXES_A_DAY).map((index) => fixAt(dayStart(season.from), index)),
    );
    const read = () => voyageTrack(mcId, season);
    // The plain reads that serve as floor: the bank's positions in order of time, and its
    // transactions from the first day of the season on.
    const selects = () => [
      sql('SELECT * FROM vessel_positions WHERE managed_client_id = ? ORDER BY ts').all(mcId),
      sql('SELECT * FROM bank_transactions WHERE managed_client_id = ? AND date >= ?').all(mcId, season.from),
    ];
    const value = await measure(read);
    // The watch starts after the measured runs and covers one more read, so a stall among those
    // runs does not count here.
    const longestStall = await watchStalls();
    await read();
    const stall = await longestStall();
    return [
      {
        name: '200 days of voyage on 100,000 transactions',
        value,
        floor: { name: 'its two SELECTs', value: await measure(selects) },
        target: { timesFloor: 5 },
      },
      { name: 'its longest turn', value: stall, target: { atMost: 50 } },
    ];
  } finally {
    await core.stop();
  }
};
