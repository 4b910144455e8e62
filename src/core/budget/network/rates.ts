/** Fetches the reference rates by which money is converted. */
import { perRun } from '#core/base/lifecycle';
import { log } from '#core/base/log';
import { budgetParts } from '#core/identity/features';
import { listEntities, primaryOf } from '#core/store/companies';
import { ecbRates, ecbTables, fetchedAt, keep as keepRates } from '#core/store/exchange-rates';
import { withTimeout } from '#shared/async';
import { RATE_LOOKBACK_DAYS } from '#shared/budget/engine/convert';
import { isRecent, now } from '#shared/clock';
import { addDays, DAY_MS, HOUR_MS, localDay, MINUTE_MS, makeDay, SECOND_MS } from '#shared/days';
import { parseStamp } from '#shared/stamps';
import { budgetChanged } from '../change-notice';
import { yearsOf } from '../store';
import { rates } from './client';
import { pilotOn } from './pilot';

/** The longest window that is asked for, today included. */
const MAX_DAYS = 400;
const EVERY_MS = HOUR_MS;
const FIRST_EVERY_MS = MINUTE_MS;
const FIRST_WAIT_MS = 10 * SECOND_MS;

const state = perRun(() => ({ lastTry: 0, fetching: null as Promise<boolean> | null }));

function pilotCompanies(): number[] {
  return listEntities().flatMap(({ id }) => (pilotOn(id) ? [id] : []));
}

/** `since` is the first day from which on all days have been asked for. */
async function fetchSpan(primary: number, from: string, to: string, since = ecbRates().since): Promise<boolean> {
  const answer = await rates(primary, from, to);
  if (answer.ok) keepRates(answer, [from, since ?? from].sort()[0]);
  else if (!answer.offline) log.info(`[budget] FX rates: ${answer.error}`);
  return answer.ok;
}

/** Payments of every planned year are converted, however long ago they were made. */
function firstNeeded(): string | null {
  const [firstYear] = pilotCompanies()
    .flatMap((id) => yearsOf(id).slice(0, 1))
    .sort();
  return firstYear === undefined ? null : addDays(makeDay(firstYear, 1, 1), -RATE_LOOKBACK_DAYS);
}

async function fetchEarlier(primary: number): Promise<void> {
  const first = firstNeeded();
  let { since } = ecbRates();
  while (first && since && first < since) {
    const [, from = first] = [first, addDays(since, -MAX_DAYS)].sort();
    if (!(await fetchSpan(primary, from, addDays(since, -1)))) return;
    since = from;
  }
}

/** The last kept day is read again, since the service may have completed its table since. */
async function fetchMissing(primary: number, today: string): Promise<boolean> {
  const earliest = addDays(today, 1 - MAX_DAYS);
  const before = Object.keys(ecbTables()).length;
  const { latest, since } = ecbRates();
  const from = latest && latest > earliest ? latest : earliest;
  // After so long away there is a gap before these days, which is read with the earlier ones.
  if (from > today || !(await fetchSpan(primary, from, today, from === earliest ? null : since))) return false;
  await fetchEarlier(primary);
  if (Object.keys(ecbTables()).length !== before) for (const id of pilotCompanies()) budgetChanged(id);
  return true;
}

/** Whether tables were fetched. There is one fetch at a time, whichever company asks. */
export function refresh(mcId: number, today = localDay()): Promise<boolean> {
  const fx = state();
  if (fx.fetching) return fx.fetching;
  fx.lastTry = now();
  fx.fetching = fetchMissing(primaryOf(mcId), today)
    .catch(() => false)
    .finally(() => {
      fx.fetching = null;
    });
  return fx.fetching;
}

/** Whether some of a year's money would be missing, since the rates are too old or the plan came after them. */
function lacksRates(): boolean {
  const { fetched_at, since } = ecbRates();
  if (!isRecent(parseStamp(fetched_at), RATE_LOOKBACK_DAYS * DAY_MS)) return true;
  return since !== null && (firstNeeded() ?? since) < since;
}

function isDue(at = now()): boolean {
  const waited = at - state().lastTry;
  return waited >= EVERY_MS || (waited >= FIRST_EVERY_MS && lacksRates());
}

/** On a new Mac the first figures wait for the rates. Without them, money in other currencies would be missing. */
export async function firstRates(mcId: number): Promise<void> {
  // The plan may be here before the service has said that the company has budget v2.
  const isPlanned = fetchedAt() === null && yearsOf(mcId).length > 0;
  if (isPlanned && (state().fetching || isDue())) await withTimeout(refresh(mcId), FIRST_WAIT_MS, () => false);
}

/** Through the first company that has budget v2, and at most once an hour. */
export async function refreshAfterSync(at = now()): Promise<boolean> {
  if (!budgetParts().budgetV2 || !isDue(at)) return false;
  const [company] = pilotCompanies();
  return company === undefined ? false : refresh(company);
}
