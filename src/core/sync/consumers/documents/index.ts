/** A document's body is fixed in the log, yet its links change on every device. These steps keep them flowing. */
import { docsMayWait } from '#core/archive/file-uploads';
import { bodySha, canonicalBody, type LogEntry } from '#core/network/entry';
import { serverDevice } from '#core/network/registry';
import { type CompanyContext, shortUid } from '#core/sharing/context';
import { withoutHooks } from '#core/sharing/outbox/hooks';
import { type DocState, docState, queueDocEntry, queueFoldedCopies } from '#core/sharing/outbox/hooks/documents';
import { type OutboxRow, queuedRows } from '#core/sharing/outbox/rows';
import { syncState } from '#core/sharing/state';
import { transaction } from '#core/store/db';
import { unique } from '#shared/collections';
import { records, text } from '#shared/values';
import { addDocLinksOnly } from '../../appliers/documents/links';
import { docKeyOfEntry, docRowOf, keeperOf } from '../../appliers/documents/rows';
import { type AppliedEntry, type ApplyResult, IMMUTABLE_SKIP, stateOf, wasSkippedAs } from '../../apply/result';
import { guarded } from '../steps';
import { startArchiveCheck } from './archive-check';
import { migrateDocIdentity, tidyQueuedDocs } from './tidy';

function addRefusedLinks(ctx: CompanyContext, entry: LogEntry, result: ApplyResult): number {
  if (entry.type !== 'doc' || entry.op === 'delete' || !wasSkippedAs(result, IMMUTABLE_SKIP)) return 0;
  const failure = `[sync] ${shortUid(ctx.companyUid)}: the links of ${entry.object.slice(0, 20)}… not added`;
  return guarded(failure, () => withoutHooks(() => addDocLinksOnly(ctx, entry, stateOf(entry)))) ?? 0;
}

/** Answers how many links it added. */
export function docsAfterBatch(
  ctx: CompanyContext,
  results: readonly AppliedEntry[],
  ownDevice: string | null,
): number {
  const ofOthers = results.filter(({ entry }) => entry.device !== ownDevice);
  return ofOthers.reduce((added, { entry, result }) => added + addRefusedLinks(ctx, entry, result), 0);
}

function paymentsIn(links: unknown): string {
  return unique(records(links).map((link) => text(link.transfer_id)))
    .sort()
    .join();
}

function namesSameLinks(current: LogEntry, local: DocState): boolean {
  const { links, decisions, taken_over } = stateOf(current) ?? {};
  if (JSON.stringify(records(decisions)) !== JSON.stringify(local.decisions ?? [])) return false;
  return (
    Array.isArray(links) &&
    paymentsIn(links) === paymentsIn(local.links) &&
    paymentsIn(taken_over) === paymentsIn(local.taken_over)
  );
}

/** When the merged links here differ from the log's newer version, queues them once and answers the outbox row. */
export function docAfterStale(
  ctx: CompanyContext,
  row: Pick<OutboxRow, 'type' | 'object' | 'blob'>,
  current: LogEntry | null,
  adopted: ApplyResult | null,
): number | null {
  if (row.type !== 'doc' || !current) return null;
  if (adopted) addRefusedLinks(ctx, current, adopted);
  const key = docKeyOfEntry(row, null);
  const document = key && docRowOf(ctx, key);
  const keeper = key && !document ? keeperOf(ctx, key) : null;
  if (keeper) queueFoldedCopies(keeper.id);
  const local = document && docState(document.id);
  if (!local || local.sha256 !== key) return null;

  const localSha = bodySha(canonicalBody(local));
  const lastMerged = syncState(`docmerge:${ctx.companyUid}:${row.object}`);
  const merge = `${current.rev}:${localSha}`;
  // An entry that still waits was written before the merge, and must not go out as it is.
  const isQueued = queuedRows(ctx.companyUid, row.object).length > 0;
  // What the service writes when it publishes a file does not say what the document is.
  const isSettled = !isQueued && current.device !== serverDevice()?.qzid && namesSameLinks(current, local);
  if (isSettled || lastMerged.get() === merge) return null;
  return transaction(() => {
    lastMerged.set(merge);
    return queueDocEntry(document.managed_client_id, ctx.companyUid, row.object, local, key);
  });
}

export function startDocs({ online }: { online(): boolean }): void {
  guarded('[sync] documents: the identity migration did not run', migrateDocIdentity);
  guarded('[sync] documents: queued entries not tidied', tidyQueuedDocs);
  docsMayWait();
  startArchiveCheck(online);
}
