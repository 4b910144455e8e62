/** Keeps the crew's phone receipts moving: from the log to the importer, and on to their payments as those arrive. */
import { backgroundAfter, backgroundEvery } from '#core/base/background';
import { perRun } from '#core/base/lifecycle';
import { log } from '#core/base/log';
import { canAct } from '#core/identity/access';
import { onFeaturesChanged } from '#core/identity/features';
import type { LogEntry } from '#core/network/entry';
import { receiptQueueError } from '#core/reconcile/events/list';
import { type ReceiptEvent, receiptEventFromEntry } from '#core/reconcile/receipt-match/payload';
import type { CompanyContext } from '#core/sharing/context';
import { primaryOf } from '#core/store/companies';
import { companyUidOf } from '#core/store/managed-clients';
import { textSetting } from '#core/store/settings';
import { nowIso } from '#shared/clock';
import { MINUTE_MS, SECOND_MS } from '#shared/days';
import type { FeatureFlags } from '#shared/features';
import { plural } from '#shared/text';
import { isPresent } from '#shared/values';
import { type AppliedEntry, stateOf } from '../apply/result';
import { broadcastReceipts, processExternalReceipts, rematchSoon } from '../phone-receipts';
import { companiesWithReceiptWork, enqueueReceiptsVisibly, requeueReceiptsFromLog } from '../phone-receipts/queue';
import { backfillServerReceipts, filedOnServer, storedExpenses } from './filed-receipts';
import { isReceiptDoc, isReceiptLink, serverFilesReceipts } from './filed-receipts/bodies';
import { returnToImporter } from './filed-receipts/rows';
import { activeCompanies, CompanyJobs, guarded, isActive, warnFailed } from './steps';

const RECEIPTS_DEBOUNCE_MS = 2 * SECOND_MS;
/**
 * Picks up rows whose earlier run was skipped or failed, as long as the queue still reports work
 * for their company.
 */
const RECEIPTS_TICK_MS = 3 * MINUTE_MS;
const LAUNCH_DELAY_MS = 8 * SECOND_MS;

interface ReceiptsDeps {
  companies(): string[];
  online(): boolean;
}

interface State {
  /** Null until the consumer has started. */
  deps: ReceiptsDeps | null;
  jobs: CompanyJobs;
  /**
   * Companies whose queue was rebuilt in this run of the app; the lasting counterpart is
   * `backfillMark`.
   */
  requeued: Set<number>;
}

const state = perRun((): State => ({ deps: null, jobs: new CompanyJobs('[receipts] run', work), requeued: new Set() }));

/** Set once the stored receipts have been queued. Clearing it asks for that again at the next launch. */
const backfillMark = (mcId: number) => textSetting(`receipts_log_backfill:${mcId}`);

const about = (mcId: number, what: string) => `[receipts] mc=${mcId}: ${what}`;

async function work(mcId: number): Promise<void> {
  // Returning here loses nothing, since the receipts stay in their table until a later request or
  // tick.
  if (!state().deps?.online() || !isActive(mcId)) return;
  // Filed without the ledger, a receipt would reach the others unmatched, and they would take it as done.
  if (!canAct(mcId, 'txn.read')) return;
  // The error ends here, so in `receiptsTick` one company's failure does not reject the
  // `Promise.all` over the others.
  try {
    await processExternalReceipts(mcId);
  } catch (error) {
    warnFailed(about(mcId, 'receipts not worked'), error);
  }
}

function kick(mcId: number): void {
  if (state().deps) state().jobs.request(mcId, RECEIPTS_DEBOUNCE_MS);
}

/** A receipt may now find its payment. */
export function receiptsLedgerGrew(mcId: number): void {
  // The id may be that of a bank, while receipts are worked under the company's primary id.
  if (state().deps) kick(primaryOf(mcId));
}

/** How many were added; null when they could not be queued. */
function enqueue(mcId: number, events: readonly ReceiptEvent[]): number | null {
  const failure = `the receipt consumer did not load (${events.length} receipt(s) wait for the next launch)`;
  // Null comes about in two ways: the call throws, or it returns but the queue reports an error. A
  // count of 0 is a success, and callers must not treat it as a failure.
  return guarded(about(mcId, failure), () => {
    const added = enqueueReceiptsVisibly(mcId, events);
    return receiptQueueError(mcId) ? null : added;
  });
}

function isServersFiling(entry: LogEntry): boolean {
  // A delete carries no body that would show whether the link was a receipt's, so every deleted
  // link counts. The cost is at most one needless broadcast.
  if (entry.type === 'rec.link') return entry.op === 'delete' || isReceiptLink(stateOf(entry));
  return entry.type === 'doc' && isReceiptDoc(stateOf(entry));
}

/**
 * Splits the expenses of a batch between the service and the importer. Those filed by the service
 * need only a broadcast here; the rest become receipt events in the queue. Entries that were not
 * applied are left out of both.
 */
export function receiptsAfterBatch(
  { primaryId: mcId }: CompanyContext,
  results: readonly AppliedEntry[],
  ownDevice: string | null,
): void {
  if (!state().deps || mcId === null || results.length === 0 || !isActive(mcId)) return;
  const applied = results.filter(({ result }) => result.applied === 'applied').map(({ entry }) => entry);
  const expenses = applied.filter((entry) => entry.type === 'rec.expense' && entry.device !== ownDevice);
  const toImport = expenses.filter((entry) => !filedOnServer(stateOf(entry)));
  // With three expenses of which the service filed one, `toImport` holds two, and 2 < 3 asks for
  // the broadcast. Documents and links count only while the service files receipts.
  if (toImport.length < expenses.length || (serverFilesReceipts() && applied.some(isServersFiling))) {
    broadcastReceipts(mcId, true);
  }
  const events = toImport.map((entry) => receiptEventFromEntry(entry)).filter(isPresent);
  // The batch will not come again, so a failed enqueue clears the mark and the next launch reads
  // the stored expenses once more.
  if (events.length > 0 && enqueue(mcId, events) === null) backfillMark(mcId).clear();
  // Uses all applied entries, this device's own included: a new transaction may be the payment
  // that an older receipt waits for.
  if (applied.some(({ type }) => type === 'txn' || type === 'rec.expense')) kick(mcId);
}

async function receiptsTick(): Promise<void> {
  const { deps, jobs } = state();
  if (!deps?.online()) return;
  // A queue that cannot be read counts as empty, and the next tick tries again.
  const due = guarded('[receipts]: receipt queue not read', companiesWithReceiptWork) ?? [];
  await Promise.all(due.map((mcId) => jobs.runNow(mcId)));
}

/**
 * The mark is set last, after both the read and the enqueue have succeeded. Set earlier, it would
 * hide the receipts of a failed pass from later launches.
 */
function backfillFromRecords(uid: string, mcId: number): void {
  const mark = backfillMark(mcId);
  if (mark.get() !== null) return;
  const expenses = guarded(about(mcId, 'filed receipts not read'), () => storedExpenses(uid, mcId));
  if (!expenses) return;
  const events = expenses.map((entry) => receiptEventFromEntry(entry)).filter(isPresent);
  // With no events there is nothing to queue, but the pass still counts as done and the mark is
  // set.
  const added = events.length > 0 ? enqueue(mcId, events) : 0;
  if (added === null) return;
  mark.set(nowIso());
  if (added > 0) log.info(about(mcId, `${added} receipt(s) the log brought earlier queued for Documents`));
}

function fileStoredReceipts(uid: string, mcId: number): void {
  guarded(about(mcId, 'the filing by the network service not completed'), () => {
    // The broadcast is sent only when the filing reports a count above zero.
    if (backfillServerReceipts(uid, mcId) > 0) broadcastReceipts(mcId, true);
  });
}

/** The service may have linked a receipt to a payment of a bank that has its place here only now. */
export function fileReceiptsAgain(bankId: number): void {
  const mcId = primaryOf(bankId);
  const uid = companyUidOf(mcId);
  // Without a company uid there are no log records to read, so nothing is filed.
  if (uid) fileStoredReceipts(uid, mcId);
}

/** Queues again whatever an earlier launch may have missed. */
function receiptsAtLaunch(uids: readonly string[]): void {
  const { requeued } = state();
  for (const { uid, mcId } of activeCompanies(uids)) {
    if (!requeued.has(mcId)) {
      requeued.add(mcId);
      // Guarded apart from the filing below, so a failure here does not keep the service's
      // receipts from being filed.
      guarded(about(mcId, 'stored receipt events not queued again'), () => requeueReceiptsFromLog(mcId));
      fileStoredReceipts(uid, mcId);
    }
    // Outside the once-per-run block because its stored mark already stops a repeat, while a pass
    // that failed may be tried again.
    backfillFromRecords(uid, mcId);
    kick(mcId);
  }
}

function handBackToImporter(): void {
  const mcIds = guarded('[receipts]: receipts not handed back to the importer', returnToImporter) ?? [];
  if (mcIds.length === 0) return;
  log.info(
    `[receipts] the service stopped filing receipts: ${plural(mcIds.length, 'company queue')} worked here again`,
  );
  // The rows of inactive companies have been returned as well; they are just not worked now.
  // `rematchSoon` is for receipts already imported without a payment, `kick` for those still
  // pending.
  for (const mcId of mcIds.filter(isActive)) {
    rematchSoon(mcId);
    kick(mcId);
  }
}

function companies(): string[] {
  return state().deps?.companies() ?? [];
}

function serverReceiptsSwitched(flags: FeatureFlags, before: FeatureFlags): void {
  // A missing flag and false count as the same, so going from undefined to false hands nothing
  // back.
  if (Boolean(flags.server_receipts) === Boolean(before.server_receipts)) return;
  if (!flags.server_receipts) handBackToImporter();
  else for (const { uid, mcId } of activeCompanies(companies())) fileStoredReceipts(uid, mcId);
}

/** A later call only replaces `deps`. */
export function startReceipts(deps: ReceiptsDeps): void {
  // Read before `deps` is replaced. Read after, it would be true on the first call too, and
  // neither the listener nor the timers would be set up.
  const started = state().deps !== null;
  state().deps = deps;
  if (started) return;
  onFeaturesChanged(serverReceiptsSwitched);
  // `companies()` is called when the pass runs, so it uses the `deps` in force at that moment.
  backgroundAfter(LAUNCH_DELAY_MS, '[receipts] launch pass', () => receiptsAtLaunch(companies()));
  backgroundEvery(RECEIPTS_TICK_MS, '[receipts] tick', receiptsTick);
}
