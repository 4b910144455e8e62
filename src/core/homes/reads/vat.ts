/** A company's VAT of one quarter in a few figures. */
import { existsSync, readdirSync } from 'node:fs';
import type { Steps } from '#core/base/steps';
import { countRows, hasBooksBy, lastQuarter, type Quarter, vatRunOf } from '#core/company/overview/needs';
import { mayRead } from '#core/identity/access';
import { primaryOf } from '#core/store/companies';
import { guarded, guardedSteps } from '#core/store/guarded';
import { clientFolder } from '#core/store/managed-clients';
import { keptFilings } from '#core/vat/frozen-runs';
import { glanceFilings } from '#core/vat/runs';
import { countUndecided, isBeingJudged } from '#core/vat/runs/period';
import type { DaySpan, HomeCompany, VatGlance } from '../records';

/** Whether a bundle for exactly these days was made on this Mac. Its folder is named after them. */
export function preparedFor(ids: readonly number[], { from, to }: DaySpan): boolean {
  const folders = ids.map((id) => clientFolder(id, 'accountant')).filter((folder) => existsSync(folder));
  const bundles = folders.flatMap((folder) => guarded('the bundles', () => readdirSync(folder)) ?? []);
  return bundles.some((name) => name.startsWith(`${from}_${to}_`));
}

/**
 * Null when the company makes no returns. With `glance`, the filings of a quarter without a kept run are worked out now. Their
 * amounts go with the transactions.
 */
export function* vatOf({ mcId, ids }: HomeCompany, quarter: Quarter, { glance = false } = {}): Steps<VatGlance | null> {
  if (!vatRunOf(mcId)) return null;
  const { label: period, from, to } = quarter;
  const run = guarded('the VAT run', () => keptFilings(ids, quarter));
  const filings =
    run ?? (glance && (yield* guardedSteps('the VAT of the quarter', () => glanceFilings(mcId, from, to))));
  const { returns = [], refunds = [] } = (mayRead(mcId, 'txn.read') && filings) || {};
  // The accountant's folder may be from before the quarter's end, too.
  const wasLookedAt = !run && countRows(mcId, 'vat_runs', 'period_from = ? AND period_to = ?', from, to) > 0;
  const isComing = !run && guarded('the documents to judge', () => isBeingJudged(primaryOf(mcId), quarter));
  return {
    ...(isComing ? { isBeingJudged: true } : {}),
    period,
    from,
    to,
    toCheck: (yield* guardedSteps('the documents to check', () => countUndecided(primaryOf(mcId), quarter))) ?? 0,
    prepared: !wasLookedAt && preparedFor(ids, quarter),
    kept: Boolean(run),
    signed: run?.signed ?? false,
    returns,
    refunds,
  };
}

/** That of the last quarter. Null as well where the company's books begin after it. */
export function* lastVatOf(company: HomeCompany, time: number): Steps<VatGlance | null> {
  const quarter = lastQuarter(time);
  const beginsLater = guarded('the books', () => !hasBooksBy(company.mcId, quarter.to));
  return beginsLater ? null : yield* vatOf(company, quarter);
}
