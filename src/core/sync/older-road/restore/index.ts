/** Brings a company's ledger from the service's copy: all of it once on each device, and later what has changed. */

import { recordAccessEvent } from '#core/bank/access-events';
import { log } from '#core/base/log';
import { mayRead, personModeFor } from '#core/identity/access';
import { countStored } from '#core/ledger/transaction-lists';
import { passphraseOf } from '#core/network/company-calls';
import { publishPayDirectory } from '#core/payments/directory';
import { scopeSql } from '#core/store/companies';
import { sql } from '#core/store/db';
import { orElse } from '#core/store/guarded';
import * as managed from '#core/store/managed-clients';
import { SERVICE_NAME } from '#shared/addresses';
import { nowIso } from '#shared/clock';
import { MINUTE_MS } from '#shared/days';
import { errorText } from '#shared/errors';
import { isoUtc, parseStamp } from '#shared/stamps';
import { record, text } from '#shared/values';
import { broadcastRestore, restoreMark } from '../../restore-progress';
import { pullFromNetwork } from '../ledger-pull';

/** Covers the time that a pull takes, and clocks that differ. */
const DELTA_OVERLAP_MS = 10 * MINUTE_MS;
const PULL_FAILED = 'pull failed';
const DIFFERENT_PASSPHRASE =
  `${SERVICE_NAME} holds this account under a different passphrase. On the machine that has its data, open ` +
  'Share UID → Publish to directory once (that rotates it to the current passphrase), then restore here again.';

interface NotRun {
  ran: false;
  reason: string;
}

export type RestoreResult = NotRun | { ran: true; added: number; documents: number; links: number };
type DeltaResult = NotRun | { ran: true; added: number };

export function restoredAsPerson(mcId: number): boolean {
  return restoreMark(mcId, true).get() !== null;
}

function notRun(reason: string): NotRun {
  return { ran: false, reason };
}

/** What this device holds, over all of the company's banks. */
export function heldFor(mcId: number): { transactions: number; documents: number } {
  return orElse({ transactions: 0, documents: 0 }, () => {
    const scope = scopeSql(mcId);
    const count = (table: string) =>
      sql<number>(`SELECT count(*) FROM ${table} WHERE ${scope.sql}`)
        .pluck()
        .get(...scope.args) ?? 0;
    return { transactions: count('bank_transactions'), documents: count('parsed_invoices') };
  });
}

function obstacle(mcId: number, asPerson: boolean): string | null {
  if (!managed.companyUidOf(mcId)) return 'no Tolvik UID';
  if (asPerson) return mayRead(mcId, 'txn.read') ? null : 'your role does not see this company’s transactions';
  return passphraseOf(mcId) ? null : 'not signed in to Tolvik on this Mac yet';
}

/** A passphrase proves ownership only once its key is in the pay directory, so a missing entry is claimed. */
async function firstPull(mcId: number, asPerson: boolean) {
  const pull = await pullFromNetwork(mcId, { apply: true });
  if (pull.ok || asPerson || !/no directory entry/i.test(pull.error ?? '')) return pull;
  const claim = await publishPayDirectory(mcId, undefined, { claimOnly: true });
  const { warning, error } = record(claim);
  if (/different key/i.test(`${text(warning)} ${text(error)}`))
    return { ok: false, error: DIFFERENT_PASSPHRASE } as const;
  if (!claim.ok) return pull;
  log.info(`[restore] mc=${mcId}: registered this account's signing key so this machine can prove ownership`);
  return pullFromNetwork(mcId, { apply: true });
}

/** A failed pull leaves no mark, so the next pass tries again. */
export async function restoreOnFirstRun(mcId: number, { force = false } = {}): Promise<RestoreResult> {
  const asPerson = personModeFor(mcId);
  const mark = restoreMark(mcId, asPerson);
  if (!force && mark.get() !== null) return notRun('already done on this machine');
  // As a person the pull runs even then: it is the company's first merge.
  if (!force && !asPerson && countStored(mcId) > 0) {
    mark.set(`${nowIso()} had data`);
    return notRun('this machine already has the ledger');
  }
  const refusal = obstacle(mcId, asPerson);
  if (refusal) return notRun(refusal);

  const label = managed.get(mcId)?.label ?? '';
  const tellFailure = (reason: string) => broadcastRestore(mcId, { phase: 'failed', label, at: nowIso(), reason });
  broadcastRestore(mcId, { phase: 'restoring', label, at: nowIso() });
  try {
    const result = await restore(mcId, asPerson);
    if (result.ran)
      broadcastRestore(mcId, { phase: 'done', label, at: nowIso(), ...heldFor(mcId), links: result.links });
    else tellFailure(result.reason);
    return result;
  } catch (error) {
    // Until they hear of an end, the pages show the company as arriving.
    tellFailure(errorText(error, 400));
    throw error;
  }
}

async function restore(mcId: number, asPerson: boolean): Promise<RestoreResult> {
  const pull = await firstPull(mcId, asPerson);
  if (!pull.ok) return notRun(pull.error || PULL_FAILED);
  const { added } = pull.local;
  const documents = pull.restored?.documentsAdded ?? 0;
  const links = pull.restored?.linksAdded ?? 0;
  restoreMark(mcId, asPerson).set(`${nowIso()} restored ${added} txn, ${documents} docs`);
  log.info(
    `[restore] mc=${mcId}: ${added} transaction(s), ${documents} document(s), ${links} link(s) from ${SERVICE_NAME}`,
  );
  recordAccessEvent(mcId, 'machine.restore', { transactions: added, documents, links });
  return { ran: true, added, documents, links };
}

/**
 * Undefined asks for everything. The time is that of the last pull that was applied: `network_pull_state` also moves
 * with a failed pull or a preview, and what changed before those would never be fetched. Of the company's banks the
 * one that is furthest behind counts, since a pull can end between two of them. The primary may have no data at all.
 */
function deltaStart(mcId: number): string | undefined {
  const scope = scopeSql(mcId);
  const appliedAt = sql<string | null>(`
    SELECT min(pulled_at) FROM network_ledger_state AS state
    WHERE ${scope.sql} AND network_updated_at IS NOT NULL
      AND EXISTS (SELECT 1 FROM network_txn_balance AS known WHERE known.managed_client_id = state.managed_client_id)
  `)
    .pluck()
    .get(...scope.args);
  return (appliedAt && isoUtc(parseStamp(appliedAt) - DELTA_OVERLAP_MS)) || undefined;
}

export async function pullNetworkDelta(mcId: number): Promise<DeltaResult> {
  if (!personModeFor(mcId)) return notRun('not signed in for this account');
  if (!mayRead(mcId, 'txn.read')) return notRun('role does not see transactions');
  if (!restoredAsPerson(mcId)) return notRun('first merge not done yet');

  const pull = await pullFromNetwork(mcId, { apply: true, since: deltaStart(mcId) });
  if (!pull.ok) return notRun(pull.error || PULL_FAILED);
  const { added } = pull.local;
  const documents = pull.restored?.documentsAdded ?? 0;
  if (added > 0 || documents > 0) {
    log.info(`[networkDelta] mc=${mcId}: +${added} transaction(s), +${documents} document(s) from ${SERVICE_NAME}`);
  }
  return { ran: true, added };
}
