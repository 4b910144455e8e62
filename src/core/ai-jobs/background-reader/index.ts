/** Reads due documents by itself, a small batch at a time, and stops before the month's spending would pass a cap. */
import { emit } from '#bridge/events';
import { isConfigured } from '#core/ai/credentials';
import { WAITING_WORDS } from '#core/ai/errors';
import { background, backgroundAfter, backgroundEvery } from '#core/base/background';
import { perRun } from '#core/base/lifecycle';
import { log } from '#core/base/log';
import { getSettings, setSettings } from '#core/store/settings';
import { now, steadyNow } from '#shared/clock';
import { sumBy } from '#shared/collections';
import { HOUR_MS, MINUTE_MS, SECOND_MS } from '#shared/days';
import { errorText, READING_NOT_SET_UP } from '#shared/errors';
import { round2, round6 } from '#shared/money';
import { clamp } from '#shared/values';
import { failedTooOften } from '../reread/batch';
import { type RereadResult, rereadBatch, rereadStatus } from '../reread/run';
import { monthSpendUsd, overallPerDocumentUsd, readThisMonth } from '../reread/spending';
import { deviceCapUsd, type ReaderChoice, readerCompanies } from './companies';

const FIRST_MS = 90 * SECOND_MS;
const EVERY_MS = 2 * MINUTE_MS;
/**
 * Long enough that a refusing service is not asked again at each tick. Switching reading on ends
 * the pause early.
 */
const PAUSE_MS = HOUR_MS;
/**
 * Serves both as the size of a batch and as the number of documents that `wouldPass` reckons with,
 * so the two cannot drift apart.
 */
const PER_BATCH = 20;
const HIGHEST_CAP_USD = 1000;
const CAP_REACHED =
  'this month’s cap is reached — reading resumes next month, and until then a document is read when someone asks';

/**
 * A snapshot worked out afresh by `readerState` at each call or broadcast. Changing it has no
 * effect on the reader.
 */
export interface ReaderState {
  /** Whether any company reads automatically. */
  auto: boolean;
  /** This device's monthly cap; 0 for none. */
  capUsd: number;
  spentUsd: number;
  remaining: number;
  unreadable: number;
  estimateUsd: number;
  running: boolean;
  pausedUntil: string | null;
  note: string | null;
  /** `isCapped` where the company's own cap keeps its due documents unread. */
  companies: (ReaderChoice & { spentUsd: number; remaining: number; isCapped: boolean })[];
  readThisMonth: number;
  setUp: boolean;
}

export interface ReaderPatch {
  auto?: boolean;
  capUsd?: number;
}

/**
 * What the reader remembers between ticks. `pausedUntil` is a point on the `steadyNow` clock, not
 * a date, and 0 means no pause. `note` comes from the last batch or error, `planNote` from
 * `setPlanNote`.
 */
interface Memory {
  started: boolean;
  busy: boolean;
  pausedUntil: number;
  note: string | null;
  planNote: string | null;
}

const memory = perRun<Memory>(() => ({ started: false, busy: false, pausedUntil: 0, note: null, planNote: null }));

/**
 * Picks one message by urgency: no key, then the device's cap, then what the last tick left
 * behind. The plan note comes last and needs documents that are still due.
 */
function noteFor({ setUp, capUsd, remaining }: Pick<ReaderState, 'setUp' | 'capUsd' | 'remaining'>): string | null {
  if (!setUp) return READING_NOT_SET_UP;
  if (capUsd > 0 && wouldPass(capUsd)) return CAP_REACHED;
  return memory().note ?? (remaining > 0 ? memory().planNote : null);
}

/** A key may be set up for one company alone. */
function isSetUp(): boolean {
  return isConfigured() || readerCompanies().some(({ mcId }) => isConfigured(mcId));
}

export function readerState(): ReaderState {
  const { busy, pausedUntil } = memory();
  // The pause is kept on the steady clock, so what is left of it is added to the wall clock to get
  // a date. With 600,000 ms left at 14:00 the state says 14:10, and at zero or below it says null.
  const pausedMs = pausedUntil - steadyNow();
  // `mcIds` and `switchKey` are taken out so that they do not travel with the state. The status is
  // fetched once per company here and used again for the sums and the lines below.
  const lines = readerCompanies().map(({ mcIds, switchKey, ...choice }) => ({
    choice,
    status: rereadStatus(choice.mcId),
  }));
  const remaining = sumBy(lines, ({ status }) => status.remaining);
  // Gathered first because `noteFor` needs the same three values that go into the state.
  const facts = { setUp: isSetUp(), capUsd: deviceCapUsd(), remaining };
  return {
    ...facts,
    auto: lines.some(({ choice }) => choice.auto),
    spentUsd: round2(monthSpendUsd()),
    unreadable: sumBy(lines, ({ status }) => status.unreadable),
    estimateUsd: round2(remaining * overallPerDocumentUsd()),
    running: busy,
    pausedUntil: pausedMs > 0 ? new Date(now() + pausedMs).toISOString() : null,
    note: noteFor(facts),
    companies: lines.map(({ choice, status }) => ({
      ...choice,
      spentUsd: round2(monthSpendUsd(choice.mcId)),
      remaining: status.remaining,
      isCapped: status.remaining > 0 && choice.capUsd !== null && wouldPass(choice.capUsd, choice.mcId),
    })),
    readThisMonth: readThisMonth(),
  };
}

function broadcast(): void {
  // A failure here must not escape: `tick` broadcasts in its `finally`, where an error would turn
  // a finished tick into a failed one.
  try {
    emit('readerState', readerState());
  } catch (error) {
    log.debug(`[reader] state not sent — ${errorText(error, 160)}`);
  }
}

/** Whether one more batch would pass a cap: a company's or, without `mcId`, this device's. */
function wouldPass(capUsd: number, mcId?: number): boolean {
  // Reckons with a full batch even if fewer documents are due. At $0.03 a document a batch is
  // $0.60: with $49.40 spent and a cap of $50 the sum is exactly 50 and may go ahead, with $49.41
  // it may not. Rounding keeps floating-point dust from tipping the equal case.
  return round6(monthSpendUsd(mcId) + PER_BATCH * overallPerDocumentUsd()) > capUsd;
}

/**
 * Here null means that the company has no cap, while 0 is a real cap that any estimated cost
 * passes. The device's cap differs, as 0 stands for none there.
 */
function wantsBatch({ mcId, auto, capUsd }: ReaderChoice): boolean {
  return (
    auto && isConfigured(mcId) && (capUsd === null || !wouldPass(capUsd, mcId)) && rereadStatus(mcId).remaining > 0
  );
}

function judgeBatch(reader: Memory, mcId: number, batch: RereadResult): void {
  const { read, failed, remaining } = batch;
  const tried = read + failed;
  // Cleared first, so that a batch without trouble takes away the note of an earlier one.
  reader.note = null;
  if (failedTooOften(batch)) {
    // Set on the same clock that `tick` compares with. The pause holds for all companies, not just
    // the one whose batch failed.
    reader.pausedUntil = steadyNow() + PAUSE_MS;
    reader.note = `paused for an hour — ${failed} of ${tried} documents could not be read`;
    log.warn(`[reader] ${reader.note}`);
  }
  // A batch that tried nothing still clears the note above, but writes no line to the log.
  if (tried === 0) return;
  const spend = monthSpendUsd().toFixed(2);
  log.info(`[reader] mc=${mcId}: ${read} read, ${failed} failed, ${remaining} left · $${spend} this month`);
}

/** A company that has to wait for another device gives its turn to the next. */
async function serveOneCompany(reader: Memory): Promise<void> {
  // At most one company gets its documents read per tick, in the order of the list. A later one
  // has its turn once those before it are done, capped, switched off or waiting.
  for (const company of readerCompanies()) {
    if (!wantsBatch(company)) continue;
    broadcast();
    const batch = await rereadBatch(company.mcId, PER_BATCH, 'auto');
    // Returning ends the loop after a batch that ran. A waiting company leaves its reason as the
    // note, and the note stays unless a later company's batch replaces it.
    if (!batch.waiting) return judgeBatch(reader, company.mcId, batch);
    reader.note = WAITING_WORDS[batch.waiting];
  }
}

/**
 * Timers and switching on both call this, so it may be called at any moment. It returns without
 * doing anything while a batch runs, during a pause, without a key or when the device's cap would
 * be passed.
 */
export async function tick(): Promise<void> {
  const reader = memory();
  if (reader.busy || steadyNow() < reader.pausedUntil || !isSetUp()) return;
  const capUsd = deviceCapUsd();
  if (capUsd > 0 && wouldPass(capUsd)) return;
  // Set before the first `await`, so a second tick cannot slip in between the check and the batch.
  reader.busy = true;
  try {
    await serveOneCompany(reader);
  } catch (error) {
    reader.note = errorText(error, 160);
  } finally {
    // Lowered before the broadcast, or the state sent would still say that the reader is running.
    reader.busy = false;
    broadcast();
  }
}

export function startAutoReader(): void {
  // Later calls in the same run do nothing, otherwise each would add another set of timers.
  if (memory().started) return;
  memory().started = true;
  backgroundAfter(FIRST_MS, '[reader] tick', tick);
  backgroundEvery(EVERY_MS, '[reader] tick', tick);
}

function afterSwitching(switchedOn: boolean): ReaderState {
  broadcast();
  // Started in the background rather than awaited, so the person who flips the switch does not
  // wait for a batch.
  if (switchedOn) background('[reader] tick', tick);
  return readerState();
}

/** Switching all companies clears the choice of each. */
export function setReader({ auto, capUsd = Number.NaN }: ReaderPatch): ReaderState {
  // A cap left out arrives as NaN and fails the finite test, so the stored one stays. 1200.4 is
  // rounded to 1200 and held to 1000; a negative number becomes 0, which means no cap.
  const patch = {
    ...(auto !== undefined && { reader_auto: auto, reader_auto_companies: {} }),
    ...(Number.isFinite(capUsd) && { reader_monthly_cap_usd: clamp(Math.round(capUsd), 0, HIGHEST_CAP_USD) }),
  };
  if (Object.keys(patch).length > 0) setSettings(patch);
  // Someone who switches reading on expects it to begin, so a running pause is dropped before the
  // tick that follows.
  if (auto) memory().pausedUntil = 0;
  return afterSwitching(auto === true);
}

/** Changes nothing for a company that the maker has locked. */
export function setCompanyReader(mcId: number, auto: boolean): ReaderState {
  // One entry can stand for several ids. The choice is therefore stored under the entry's
  // `switchKey` and not under the id that was passed.
  const company = readerCompanies().find(({ mcIds }) => mcIds.includes(mcId));
  if (company && !company.lockedByTolvik) {
    // The other companies' choices are spread in first, because the setting is written as one
    // whole object.
    setSettings({ reader_auto_companies: { ...getSettings().reader_auto_companies, [company.switchKey]: auto } });
    if (auto) memory().pausedUntil = 0;
  }
  return afterSwitching(auto);
}

/** Shown while documents are due and there is nothing more pressing to say. */
export function setPlanNote(words: string | null): void {
  memory().planNote = words;
  broadcast();
}
