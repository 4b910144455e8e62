/**
 * The log tells of each run when it is kept, before anybody else can know its id. So whoever may write the vault can put no
 * other in its place on a device that does not have it yet, not even one that they have signed themselves.
 */
import { sha256Hex } from '#core/base/hash';
import { getStatementPublicKey } from '#core/identity/statement-keys/install-key';
import { loggedObject, priorState } from '#core/sharing/objects';
import { queueEachIfChanged, sharingCompany } from '#core/sharing/outbox/hooks';
import { stmtQzidOf } from '#core/sharing/program-ids';
import { mayWriteType } from '#core/sharing/records/kinds';
import { sql } from '#core/store/db';
import { type JsonRecord, text } from '#shared/values';

const LOG_TYPE = 'stmt';

function objectOf(run: JsonRecord): string {
  return text(stmtQzidOf(`tolvik-vat-run|${text(run.run_id)}`));
}

function digestOf({ summary, items }: JsonRecord): string {
  return sha256Hex(`${text(summary)}\n${text(items)}`);
}

function tellOf(runs: readonly JsonRecord[]): void {
  for (const [mcId, kept] of Map.groupBy(runs, (run) => Number(run.managed_client_id))) {
    const companyUid = mayWriteType(mcId, LOG_TYPE) ? sharingCompany(mcId) : null;
    const untold = companyUid ? kept.filter((run) => !loggedObject(companyUid, objectOf(run))) : [];
    const stateOf = (run: JsonRecord) => ({ run_id: run.run_id, sha256: digestOf(run) });
    queueEachIfChanged(
      mcId,
      untold.map((run) => ({ object: objectOf(run), type: LOG_TYPE, state: stateOf(run) })),
    );
  }
}

/** Inside the transaction that keeps it. */
export function tellOfRun(runId: string): void {
  tellOf(sql<JsonRecord>('SELECT * FROM vat_runs WHERE run_id = ?').all(runId));
}

/** For the runs that an older release has kept on this device. */
export function tellOfOwnRuns(): void {
  const signed = sql<JsonRecord>('SELECT * FROM vat_runs WHERE signer_key NOTNULL').all();
  if (signed.length > 0) tellOf(signed.filter((run) => run.signer_key === getStatementPublicKey()));
}

/** Also true where the log says nothing of the run, which an older release has kept then. */
export function isAsTold(companyUid: string, run: JsonRecord): boolean {
  const told = priorState(companyUid, objectOf(run));
  return !told || told.sha256 === digestOf(run);
}
