/** Writes back what the safety copies hold of thin rows and of the sources of categories. */
import { lite } from '#core/store/companies';
import { sql, transaction } from '#core/store/db';
import { nowIso } from '#shared/clock';
import { countBy, maxBy, unique } from '#shared/collections';
import { trimmedOrNull } from '#shared/values';
import { isMarked, marker } from './markers';
import { consultSafetyCopies, type OverwrittenSource, overwrittenSourcesOf, type ThinRow, thinRowsOf } from './plan';
import { readsBankHere } from './reads-here';
import { backupWords, type RepairCounts, type RepairReport, reportWords } from './report';
import { askForReread } from './reread';
import type { Restore } from './restore';

/** Each list is null when that repair is not due for the bank. */
interface BankRepair {
  mcId: number;
  label: string;
  thinRows: ThinRow[] | null;
  sources: OverwrittenSource[] | null;
}

/**
 * The column's day holds unless the plan brings the bank's own record or a moved date. With
 * 2024-03-05 in the column and 2024-03-04 in a plan that moved the date, the answer is 2024-03-04.
 * The row's update and the re-read both use it, so they agree on the day.
 */
function dayOf({ date, plan }: ThinRow): string | null {
  return plan?.wholesale || plan?.dateMoved ? (trimmedOrNull(plan.record.date) ?? date) : date;
}

function writeRestore(row: ThinRow, { record, wholesale }: Restore): void {
  // When gaps are filled, a column that has a value keeps it. A wholesale record decides alone: if
  // it names no wallet, the column becomes null.
  const detail = (column: string | null, field: unknown) => (wholesale ? null : column) || trimmedOrNull(field);
  // The other way round: only a wholesale record may replace the value, and where it has none the
  // column's stays.
  const movement = (column: string | null, field: unknown) => (wholesale ? trimmedOrNull(field) : null) ?? column;
  // The amount is not among the columns set, as a restored record keeps the current amount too.
  sql(`
    UPDATE bank_transactions SET data = @data, date = @date, time = @time, wallet_kind = @walletKind,
      wallet_label = @walletLabel, currency = @currency, direction = @direction, updated_at = CURRENT_TIMESTAMP
    WHERE managed_client_id = ? AND transfer_id = ?
  `).run(row.managed_client_id, row.transfer_id, {
    data: JSON.stringify(record),
    date: dayOf(row),
    time: detail(row.time, record.time),
    walletKind: detail(row.wallet_kind, record.walletKind),
    walletLabel: detail(row.wallet_label, record.walletLabel),
    currency: movement(row.currency, record.currency),
    direction: movement(row.direction, record.direction),
  });
}

function restoreRows(mcId: number, rows: ThinRow[]): RepairCounts {
  for (const row of rows) {
    if (row.plan) writeRestore(row, row.plan);
  }
  // Left out are only the rows that are held and have no plan. A row restored just now is asked
  // for as well, under the day it was given.
  const reread = rows
    .filter(({ plan, finding }) => plan || finding !== 'held')
    .map((row) => ({ key: row.transfer_id, day: dayOf(row) }));
  askForReread(mcId, reread);
  const plans = rows.flatMap(({ plan }) => plan ?? []);
  const findings = countBy(rows.map(({ finding }) => finding));
  return {
    rebuilt: rows.length,
    restored: plans.length,
    wholesale: plans.filter(({ wholesale }) => wholesale).length,
    datesMoved: plans.filter(({ dateMoved }) => dateMoved).length,
    keys: Object.fromEntries(countBy(plans.flatMap(({ fields }) => fields))),
    changed: findings.get('changed') ?? 0,
    unheld: findings.get('unheld') ?? 0,
    reread: reread.length,
  };
}

/** Answers how many rows got their source back. */
function giveSourcesBack(mcId: number, rows: OverwrittenSource[]): number {
  // The category and the source are compared again on writing, so a row that was filed differently
  // since is left alone and not counted.
  const update = sql(`
    UPDATE bank_transactions SET category_source = ?
    WHERE managed_client_id = ? AND transfer_id = ? AND category = ? AND category_source = 'network'
  `);
  const given: string[] = [];
  for (const { earlierSource, transfer_id, category } of rows) {
    if (earlierSource && update.run(earlierSource, mcId, transfer_id, category).changes > 0) given.push(earlierSource);
  }
  const bySource = Object.fromEntries(countBy(given));
  // Set even when no row got a source back, since the marker is what keeps this repair from being
  // due again.
  marker('categorySources', mcId).set({ at: nowIso(), sources: given.length, by_source: bySource });
  return given.length;
}

function repairBank({ mcId, label, thinRows, sources }: BankRepair): RepairReport | null {
  // A repair that is not due passes an empty list, which writes nothing and gives zero counts for
  // the report.
  const counts = restoreRows(mcId, thinRows ?? []);
  const sourceCount = sources ? giveSourcesBack(mcId, sources) : 0;
  const copies = unique(thinRows?.flatMap(({ plan }) => plan?.from ?? []) ?? []);
  // A due repair is marked and reported even if no thin row was found. Without one, a bank is
  // reported only if a source was given back.
  if (thinRows) marker('thinRows', mcId).set({ at: nowIso(), ...counts, backups: copies.map(({ name }) => name) });
  else if (sourceCount === 0) return null;
  const newest = maxBy(copies, ({ writtenAt }) => writtenAt);
  const report = { mcId, label, ...counts, sources: sourceCount, backup: newest && backupWords(newest.writtenAt) };
  return { ...report, words: reportWords(report) };
}

/** A mirror's thin rows are left to the Mac that reads the bank. */
export function repairThinRows(): RepairReport[] {
  // The lists are gathered for all banks first, so that the safety copies are consulted in one
  // call. A mirror gets null without being marked, so its thin rows fall due if this device comes
  // to read the bank. Sources are looked for on mirrors too.
  const banks = lite().map(({ id, label }) => ({
    mcId: id,
    label,
    thinRows: !isMarked('thinRows', id) && readsBankHere(id) ? thinRowsOf(id) : null,
    sources: isMarked('categorySources', id) ? null : overwrittenSourcesOf(id),
  }));
  consultSafetyCopies(
    banks.flatMap(({ thinRows }) => thinRows ?? []),
    banks.flatMap(({ sources }) => sources ?? []),
  );
  // Each bank has a transaction of its own, so its rows and the markers that call them done are
  // stored together or not at all. Banks with nothing to report drop out.
  return banks.flatMap((bank) => transaction(() => repairBank(bank)) ?? []);
}
