/** Keeps the To Pay counts of many companies known, asking about only a few at a time. */
import { perRun } from '#core/base/lifecycle';
import { mayRead } from '#core/identity/access';
import { hasFeature } from '#core/identity/features';
import { uidOf } from '#core/network/company-calls';
import { type BillCounts, NO_COUNTS } from '#shared/bills/vocabulary';
import { errorText } from '#shared/errors';
import { countedAnew } from '../money-back';
import { listBills } from '.';
import { isBackingOff, PROBE_TIMEOUT_MS, probeFailed, probeHeard, wasJustHeard } from './probe-times';
import { lastCounts, toPayOn } from './remembered';

const PROBES_AT_ONCE = 2;
const LONGEST_REASON = 60;

export interface SummaryRow {
  mcId: number;
  /** Null while it is not known. */
  on: boolean | null;
  counts: BillCounts;
}

interface Probes {
  inFlight: Map<number, Promise<void>>;
  waiting: { mcId: number; start(): void }[];
  running: number;
}

const state = perRun<Probes>(() => ({ inFlight: new Map(), waiting: [], running: 0 }));

async function takeSlot(probes: Probes, mcId: number): Promise<void> {
  if (probes.running < PROBES_AT_ONCE) probes.running++;
  else await new Promise<void>((start) => probes.waiting.push({ mcId, start }));
}

function freeSlot(probes: Probes): void {
  const next = probes.waiting.shift();
  if (next) next.start();
  else probes.running--;
}

/** The companies asked about last are those on screen, so their probes go first. */
function bump({ waiting }: Probes, mcIds: number[]): void {
  const rank = (mcId: number) => (mcIds.includes(mcId) ? mcIds.indexOf(mcId) : mcIds.length);
  waiting.sort((one, other) => rank(one.mcId) - rank(other.mcId));
}

async function probe(probes: Probes, mcId: number): Promise<void> {
  await takeSlot(probes, mcId);
  try {
    const listed = await listBills(mcId, { state: 'open' }, PROBE_TIMEOUT_MS);
    if (listed.ok || listed.off) probeHeard(mcId);
    else probeFailed(mcId, listed.code === null ? listed.error.slice(0, LONGEST_REASON) : `code ${listed.code}`);
  } catch (error) {
    probeFailed(mcId, errorText(error, LONGEST_REASON));
  } finally {
    probes.inFlight.delete(mcId);
    freeSlot(probes);
  }
}

/** Without `all`, only a company is due of whose To Pay nothing is known, or not what waits there for this person. */
export function probeDue(mcId: number, all = false): boolean {
  if (state().inFlight.has(mcId) || isBackingOff(mcId)) return false;
  const on = toPayOn(mcId);
  if (all) return true;
  return on === null ? !wasJustHeard(mcId) : on && lastCounts(mcId) === null && mayRead(mcId, 'member');
}

export function summaryRows(mcIds: number[]): SummaryRow[] {
  return mcIds.map((mcId) => {
    // A company that is only on this Mac has no To Pay, and nobody is asked about it.
    const [on, counts] = [uidOf(mcId) ? toPayOn(mcId) : false, lastCounts(mcId)];
    return { mcId, on: on && !counts ? null : on, counts: countedAnew(mcId, counts ?? NO_COUNTS) };
  });
}

/** Answers once the probes that are due or under way have ended. */
export async function probeCompanies(mcIds: number[], all = false): Promise<void> {
  if (!hasFeature('to_pay')) return;
  const probes = state();
  for (const mcId of mcIds) {
    if (uidOf(mcId) && probeDue(mcId, all)) probes.inFlight.set(mcId, probe(probes, mcId));
  }
  bump(probes, mcIds);
  await Promise.all(mcIds.map((mcId) => probes.inFlight.get(mcId)));
}

/** The summary as the service tells it now. */
export async function refreshSummary(mcIds: number[], all = false): Promise<SummaryRow[]> {
  await probeCompanies(mcIds, all);
  if (!hasFeature('to_pay')) return mcIds.map((mcId) => ({ mcId, on: false, counts: { ...NO_COUNTS } }));
  return summaryRows(mcIds);
}
