/** A company's VAT of one quarter in a few figures. */
import { existsSync, readdirSync } from 'node:fs';
import { eachInSteps, type Steps } from '#core/base/steps';
import { guarded, guardedSteps } from '#core/company/overview/guarded';
import { type Quarter, vatRunOf } from '#core/company/overview/needs';
import { mayRead } from '#core/identity/access';
import { placeholders, sql } from '#core/store/db';
import { clientFolder } from '#core/store/managed-clients';
import { keptFilings } from '#core/vat/frozen-runs';
import { glanceFilings } from '#core/vat/runs';
import type { DaySpan, HomeCompany, VatGlance } from '../records';

const ANSWERS_PER_STEP = 500;

/** Whether a bundle for exactly these days was made on this Mac. Its folder is named after them. */
export function preparedFor(ids: readonly number[], { from, to }: DaySpan): boolean {
  const folders = ids.map((id) => clientFolder(id, 'accountant')).filter((folder) => existsSync(folder));
  const bundles = folders.flatMap((folder) => guarded('the bundles', () => readdirSync(folder)) ?? []);
  return bundles.some((name) => name.startsWith(`${from}_${to}_`));
}

function* countToCheck(ids: readonly number[], { from, to }: DaySpan): Steps<number> {
  const dates = sql<string | null>(`
    SELECT iif(json_valid(body), body ->> 'date', NULL) FROM vat_determinations
    WHERE managed_client_id IN (${placeholders(ids)}) AND status IN ('review', 'not-read')
  `).pluck();
  let count = 0;
  yield* eachInSteps(dates.iterate(...ids), ANSWERS_PER_STEP, (date) => {
    if (date && date >= from && date <= to) count++;
  });
  return count;
}

/** Null when the company makes no returns. With `glance`, the filings of a quarter without a kept run are worked out now. Their amounts go with the transactions. */
export function* vatOf({ mcId, ids }: HomeCompany, quarter: Quarter, { glance = false } = {}): Steps<VatGlance | null> {
  if (!vatRunOf(mcId)) return null;
  const { label: period, from, to } = quarter;
  const run = guarded('the VAT run', () => keptFilings(ids, quarter));
  const filings =
    run ?? (glance && (yield* guardedSteps('the VAT of the quarter', () => glanceFilings(mcId, from, to))));
  const { returns = [], refunds = [] } = (mayRead(mcId, 'txn.read') && filings) || {};
  return {
    period,
    from,
    to,
    toCheck: (yield* guardedSteps('the documents to check', () => countToCheck(ids, quarter))) ?? 0,
    prepared: preparedFor(ids, quarter),
    kept: Boolean(run),
    signed: run?.signed ?? false,
    returns: returns.map(({ country, currency, netDue }) => ({ country, currency, netDue })),
    refunds: refunds.map(({ country, currency, vat }) => ({ country, currency, vat })),
  };
}
