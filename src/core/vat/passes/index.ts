/** The passes that keep a company's fiscal checks and VAT answers up to date. None of them fails its caller. */

import { emit } from '#bridge/events';
import { announceFirstPass } from '#core/ai-jobs/recheck/first-pass';
import { attempt } from '#core/base/background';
import { perRun } from '#core/base/lifecycle';
import { parseAttachments } from '#core/documents/bank-attachments/read';
import { runDocCheck } from '#core/reconcile/document-check';
import { primaryOf, scopeIds } from '#core/store/companies';
import { sql } from '#core/store/db';
import { list as listManagedClients } from '#core/store/managed-clients';
import { jsonSetting } from '#core/store/settings';
import { unique } from '#shared/collections';
import { recomputeClaimable } from '../assess';
import { ensureFiscalCheck } from '../fiscal-validity/pass';
import { runViesPass } from '../vies';
import { bringPapers } from './papers';

export interface BatchOptions {
  /** Has every document judged and checked by the AI again. */
  resetChecks?: boolean;
  fetchFromBank?: boolean;
  askVies?: boolean;
}

export interface BatchResult {
  parseRemaining: number;
  errorRemaining: number;
  checkRemaining: number;
  updated: number;
  done: boolean;
}

const running = perRun(() => ({
  passes: new Set<number>(),
  askedAgain: new Set<number>(),
  batches: new Set<number>(),
}));

const attachmentsParsed = (mcId: number) => jsonSetting<boolean>(`attachments_parsed:${mcId}`);

/** The fiscal check outside a batch. It reports progress, which the status line shows until it hears of the end. */
export function runFiscalCheck(managedClientId: number): Promise<void> {
  return attempt('[vat] fiscal check', async () => {
    const { checked, remaining } = await ensureFiscalCheck(managedClientId);
    if (checked > 0) emit('vatProgress', { managedClientId, phase: 'done', current: 0, total: 0, remaining });
  });
}

/** A call while a pass runs answers at once. The pass then goes round again, for it may be past what has changed. */
export async function runVatPass(managedClientId: number): Promise<void> {
  const { passes, askedAgain } = running();
  if (passes.has(managedClientId)) {
    askedAgain.add(managedClientId);
    return;
  }
  passes.add(managedClientId);
  do {
    await runFiscalCheck(managedClientId);
    await attempt('[vat] assessment', async () => {
      const { updated } = await recomputeClaimable(managedClientId);
      if (updated > 0) emit('bankVatUpdated', managedClientId);
    });
  } while (askedAgain.delete(managedClientId));
  passes.delete(managedClientId);
}

async function runSteps(
  id: number,
  { resetChecks = false, fetchFromBank = false, askVies }: BatchOptions,
  result: BatchResult,
): Promise<void> {
  if (resetChecks) {
    sql('UPDATE parsed_invoices SET fiscal_checked_at = NULL, ai_check_status = NULL WHERE managed_client_id = ?').run(
      id,
    );
  }
  await attempt('[vat] reading attachments', async () => {
    result.parseRemaining = (await parseAttachments(id, { fetchFromBank })).remaining;
  });
  await attempt('[vat] document check', async () => {
    result.errorRemaining = (
      await runDocCheck(id, { origin: fetchFromBank ? 'user' : 'auto', force: resetChecks })
    ).remaining;
  });
  if (askVies) await attempt('[vat] VIES pass', () => runViesPass(id));
  await attempt('[vat] fiscal check', async () => {
    result.checkRemaining = (await ensureFiscalCheck(id)).remaining;
  });
  result.updated = (await recomputeClaimable(id)).updated;
}

/** One round of everything that feeds the VAT answers. While one runs, a second answers zeros at once. */
export async function runVatBatch(managedClientId: number, options: BatchOptions = {}): Promise<BatchResult> {
  const result = { parseRemaining: 0, errorRemaining: 0, checkRemaining: 0, updated: 0, done: false };
  const { batches } = running();
  if (batches.has(managedClientId)) return result;
  batches.add(managedClientId);
  await attempt('[vat] batch', () => runSteps(managedClientId, options, result));
  batches.delete(managedClientId);

  const remaining = result.parseRemaining + result.errorRemaining + result.checkRemaining;
  emit('vatProgress', { managedClientId, phase: 'done', current: 0, total: 0, remaining });
  return { ...result, done: remaining === 0 };
}

/** A batch for each of the company's banks: a document is kept under the bank that it came with. */
export async function runCompanyBatches(mcId: number, options: BatchOptions): Promise<BatchResult> {
  const total = { parseRemaining: 0, errorRemaining: 0, checkRemaining: 0, updated: 0, done: true };
  for (const bank of scopeIds(mcId)) {
    const result = await runVatBatch(bank, options);
    for (const count of ['parseRemaining', 'errorRemaining', 'checkRemaining', 'updated'] as const)
      total[count] += result[count];
    total.done &&= result.done;
  }
  return total;
}

/** A batch that asks neither the bank nor VIES. */
export async function runVatFullPass(managedClientId: number, { force = false } = {}): Promise<void> {
  await runVatBatch(managedClientId, { resetChecks: force });
}

/** Invoices and bills that came in elsewhere count in what the homes show, before anybody prepares a run. */
async function countPapers(primary: number): Promise<void> {
  if (await bringPapers(primary)) await runVatPass(primary);
}

export async function runVatPassesAtLaunch(): Promise<void> {
  const ids = listManagedClients().map(({ id }) => id);
  for (const id of ids) await runVatPass(id);
  for (const primary of unique(ids.map(primaryOf))) await countPapers(primary);
}

/** A bank's first history sync is followed by a full pass, which reads its attachments; later ones by a plain pass. */
export async function vatPassAfterSync(mcId: number): Promise<void> {
  if (attachmentsParsed(mcId).get() === null) {
    announceFirstPass(mcId);
    await runVatFullPass(mcId);
    attachmentsParsed(mcId).set(true);
    emit('bankVatUpdated', mcId);
  } else {
    await runVatPass(mcId);
  }
  await countPapers(primaryOf(mcId));
}
