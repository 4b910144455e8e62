/** What is put right once a launch, before the first pull. */
import { log } from '#core/base/log';
import { shortUids } from '#core/sharing/context';
import { memory } from '#core/sharing/memory';
import { requeueRefusedAiReads } from '#core/sharing/outbox/refused';
import { sql, transaction } from '#core/store/db';
import { tellOfOwnRuns } from '#core/vat/frozen-runs/told';
import { SERVICE_NAME } from '#shared/addresses';
import { errorText } from '#shared/errors';
import { isoUtc } from '#shared/stamps';
import { deps } from '../engine/deps';
import { rememberedPrefer } from '../engine/preferred';
import { replayHeldEntries } from '../pull/batch';
import { repairAbsent } from './absent';

/**
 * Each `#` becomes `[0-9]`, so the pattern matches exactly twenty characters. `2020-01-01
 * 00:00:00` is picked for its space and its missing `Z`; a row without a time is not.
 */
const NOT_ISO = `received_at IS NOT NULL
  AND received_at NOT GLOB '${'####-##-##T##:##:##Z'.replaceAll('#', '[0-9]')}'`;

/** Inbox events are sorted by the text of their time, so all must have one format. Answers how many were rewritten. */
export function normalizeReceivedAt(): number {
  const rows = sql<{ row: number; received_at: string }>(
    `SELECT rowid AS row, received_at FROM network_events WHERE ${NOT_ISO}`,
  ).all();
  // A time that `isoUtc` makes nothing of stays as it stands, and its row comes up again at the
  // next launch.
  const rewrites = rows.map(({ row, received_at }) => ({ row, time: isoUtc(received_at) })).filter(({ time }) => time);
  // One transaction, so that a failure midway does not leave the inbox sorted by two formats.
  transaction(() => {
    for (const rewrite of rewrites)
      sql('UPDATE network_events SET received_at = @time WHERE rowid = @row').run(rewrite);
  });
  return rewrites.length;
}

function checkCompanies(): void {
  const { absent, replay } = repairAbsent(deps().companies());
  if (absent.length > 0) {
    log.info(
      `[sync] not on this Mac: ${shortUids(absent)} — their log is not applied here; read from the first entry once added`,
    );
  }
  if (replay.length > 0) {
    log.info(
      `[sync] read again from the first entry (entries were recorded before the company was on this Mac): ${shortUids(replay)}`,
    );
  }
}

function rewriteInboxTimes(): void {
  const count = normalizeReceivedAt();
  if (count > 0) log.info(`[sync] inbox times: ${count} rewritten in one format`);
}

function requeueAiReads(): void {
  const count = requeueRefusedAiReads();
  if (count > 0) log.info(`[sync] AI readings refused before ${SERVICE_NAME}'s 11 Oct fix: ${count} back to the queue`);
}

/**
 * `??=` fills only an empty place, so a company preferred earlier in this run wins over the stored
 * one.
 */
function restorePreferred(): void {
  memory().prefer ??= rememberedPrefer();
}

/**
 * Keeps one failed step from stopping those after it. The step is not awaited, so only what it
 * throws before returning is caught and logged.
 */
function repair(step: () => unknown, failure: string): void {
  try {
    step();
  } catch (error) {
    log.warn(`[sync] ${failure}: ${errorText(error, 160)}`);
  }
}

/**
 * The companies come first: `repairAbsent` deletes the held entries of those not on this Mac,
 * which the replay after it would otherwise still find in the table.
 */
export function launchRepairs(): void {
  repair(checkCompanies, 'companies not checked');
  repair(replayHeldEntries, 'held entries not replayed');
  repair(rewriteInboxTimes, 'inbox times not rewritten');
  repair(tellOfOwnRuns, 'VAT runs kept here not told of');
  repair(requeueAiReads, 'refused AI readings not re-queued');
  repair(restorePreferred, 'preferred company not restored');
}
