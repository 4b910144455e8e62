/**
 * Some records are work for this Mac: a file that the owner's edition sent, or a crew member's papers. They wait in
 * memory only; what a quit loses is found again among the stored records at the next launch.
 */
import { emit } from '#bridge/events';
import { knownUpload } from '#core/archive/owner-view/uploads/rows';
import { background } from '#core/base/background';
import { perRun } from '#core/base/lifecycle';
import { log } from '#core/base/log';
import { hasRole } from '#core/identity/access';
import type { LogEntry } from '#core/network/entry';
import { listApprovals } from '#core/payments/approval';
import { refreshSummary } from '#core/payments/bills/client/summary';
import { billsChanged, payreqsChanged } from '#core/payments/change-notices';
import type { CompanyContext } from '#core/sharing/context';
import { recordIdOf } from '#core/sharing/objects';
import type { ReceivedRecord } from '#core/sharing/records/state';
import { sql } from '#core/store/db';
import { getOrCreate } from '#shared/collections';
import { MINUTE_MS, SECOND_MS } from '#shared/days';
import { isOneOf, parseJson, recordOrNull } from '#shared/values';
import { contentOf } from '../appliers/records';
import { type AppliedEntry, keptAsState, stateOf } from '../apply/result';
import { activeCompanies, CompanyJobs, guarded, isActive, warnFailed } from './steps';

const IMPORTS_DEBOUNCE_MS = 1500;
const BUSY_RETRY_MS = 5 * SECOND_MS;
/** For uploads whose file could not be fetched, and those beyond what is taken at once. */
const UPLOADS_RETRY_MS = 10 * MINUTE_MS;
const WORK_TYPES = ['rec.upload', 'rec.crew_certificate', 'rec.crew_profile'];

interface UploadsOutcome {
  /** The company's uploads are being read already. */
  busy?: boolean;
  ingested: number;
  skipped: number;
  /** Why none could be taken. */
  error?: string;
}

/** Records wait for as long as their importer is not registered. */
interface Importers {
  crew?(mcId: number, records: ReceivedRecord[]): unknown;
  uploads?(mcId: number, records: ReceivedRecord[]): Promise<UploadsOutcome>;
}

/** By record id, so that only a record's newest revision waits. */
type Waiting = Map<string, ReceivedRecord>;

interface State {
  importers: Importers;
  pending: Map<number, { uploads: Waiting; crew: Waiting }>;
  launched: Set<number>;
  jobs: CompanyJobs;
}

const state = perRun(
  (): State => ({
    importers: {},
    pending: new Map(),
    launched: new Set(),
    jobs: new CompanyJobs('[imports] run', work),
  }),
);

const about = (mcId: number, what: string) => `[imports] mc=${mcId}: ${what}`;

export function registerImporters(importers: Importers): void {
  Object.assign(state().importers, importers);
}

function pendingOf(mcId: number) {
  return getOrCreate(state().pending, mcId, () => ({ uploads: new Map(), crew: new Map() }));
}

/** Records that fail are not tried again before the next launch. */
async function importCrew(mcId: number, waiting: Waiting): Promise<void> {
  const { crew } = state().importers;
  if (!crew || waiting.size === 0) return;
  const records = [...waiting.values()];
  waiting.clear();
  try {
    await crew(mcId, records);
  } catch (error) {
    warnFailed(about(mcId, `${records.length} crew record(s) not imported`), error);
  }
}

async function importUploads(mcId: number, waiting: Waiting): Promise<void> {
  if (!hasRole(mcId, 'docs.add')) waiting.clear();
  const { importers, jobs } = state();
  if (!importers.uploads || waiting.size === 0) return;
  const records = [...waiting.values()];
  try {
    const { busy, ingested, skipped, error } = await importers.uploads(mcId, records);
    if (error) throw new Error(error);
    if (busy) return jobs.request(mcId, BUSY_RETRY_MS);
    for (const { record_id } of records) if (knownUpload(mcId, record_id)) waiting.delete(record_id);
    if (ingested + skipped > 0)
      log.info(`[uploads] mc=${mcId}: ${ingested} received · ${skipped} refused (from the log)`);
  } catch (error) {
    warnFailed(about(mcId, `${records.length} upload(s) not imported`), error);
  }
  if (waiting.size > 0) jobs.request(mcId, UPLOADS_RETRY_MS);
}

async function work(mcId: number): Promise<void> {
  if (!isActive(mcId)) return;
  const { crew, uploads } = pendingOf(mcId);
  await importCrew(mcId, crew);
  await importUploads(mcId, uploads);
}

function putAside(mcId: number, records: readonly ReceivedRecord[]): void {
  const isDue = ({ kind, body, deleted_at }: ReceivedRecord) =>
    kind !== 'upload' || (!deleted_at && body.status === 'new');
  const { uploads, crew } = pendingOf(mcId);
  for (const record of records) {
    if (isDue(record)) (record.kind === 'upload' ? uploads : crew).set(record.record_id, record);
    // Another Mac has taken it, or it was withdrawn.
    else uploads.delete(record.record_id);
  }
  if (records.some(isDue)) state().jobs.request(mcId, IMPORTS_DEBOUNCE_MS);
}

function recordOf(entry: LogEntry): ReceivedRecord {
  return {
    record_id: recordIdOf(entry.object),
    kind: entry.type.slice('rec.'.length),
    rev: entry.rev,
    body: contentOf(stateOf(entry)),
    deleted_at: entry.op === 'delete' ? entry.at : null,
    updated_at: entry.at,
  };
}

function bringsWork({ entry, result }: AppliedEntry): boolean {
  const wasStored = result.applied === 'applied' && !keptAsState(result.note);
  return wasStored && isOneOf(entry.type, WORK_TYPES) && entry.object.startsWith('qz:rec:');
}

function readDecisions(mcId: number): void {
  background('[payments] reading the decisions', async () => {
    await listApprovals(mcId);
    emit('recordsChanged', mcId, 'approval');
  });
}

/** Bills, payment requests and decisions are read from the service: their entries only say that it is time to. */
function announceToPay(mcId: number, results: readonly AppliedEntry[]): void {
  const applied = (type: string) =>
    results.some(({ entry, result }) => entry.type === type && result.applied === 'applied');
  if (applied('bill')) {
    billsChanged(mcId);
    background('[bills] summary', () => refreshSummary([mcId], true));
  }
  if (applied('rec.payreq')) payreqsChanged(mcId);
  if (applied('rec.approval')) readDecisions(mcId);
}

export function importsAfterBatch(
  { primaryId: mcId }: CompanyContext,
  results: readonly AppliedEntry[],
  ownDevice: string | null,
): void {
  if (mcId === null) return;
  guarded(about(mcId, 'not handed over'), () => {
    const brought = results.filter((each) => bringsWork(each) && each.entry.device !== ownDevice);
    const records = brought.map(({ entry }) => recordOf(entry));
    putAside(mcId, records);
  });
  announceToPay(mcId, results);
}

/** Every crew record, and the uploads that the upload store does not hold yet. */
function storedWork(mcId: number): ReceivedRecord[] {
  return sql<Omit<ReceivedRecord, 'body'> & { body: string }>(
    `SELECT record_id, kind, rev, body, nullif(deleted_at, '') AS deleted_at, nullif(updated_at, '') AS updated_at
     FROM records
     WHERE managed_client_id = @mcId AND (kind IN ('crew_certificate', 'crew_profile') OR (
       kind = 'upload' AND record_id NOT IN (SELECT upload_id FROM lanternwick_uploads WHERE managed_client_id = @mcId)))`,
  )
    .all({ mcId })
    .flatMap((row) => {
      const body = recordOrNull(parseJson(row.body));
      return body ? [{ ...row, body }] : [];
    });
}

export function offerStoredWork(mcId: number): void {
  guarded(about(mcId, 'filed records not read'), () => putAside(mcId, storedWork(mcId)));
}

export function importsAtLaunch(uids: readonly string[]): void {
  const { launched } = state();
  for (const { mcId } of activeCompanies(uids)) {
    if (launched.has(mcId)) continue;
    launched.add(mcId);
    offerStoredWork(mcId);
    readDecisions(mcId);
  }
}
