/** Runs one AI job on one subject at the person's request, although it was done before. */

import { isConfigured } from '#core/ai/credentials';
import { suggestCompanyType } from '#core/company/kind-suggestion';
import { enrichCompanyProfile } from '#core/company/profile/look-up';
import { documentRow, updateDocument } from '#core/documents/rows';
import { enrichNow } from '#core/ledger/counterparties/enrich';
import { runDocCheckAlone } from '#core/reconcile/document-check';
import { recheckChain } from '#core/reconcile/proforma-chain';
import { runStrictReconcile } from '#core/reconcile/strict';
import { primaryOf } from '#core/store/companies';
import { idOf, isKeyOf, isOneOf, numberOrNull, text } from '#shared/values';
import { rereadOne } from '../reread/run';

const NO_KEY = 'Reading is set up by Tolvik — ask Tolvik to switch it on';
/**
 * For these tasks the company comes from the document's own row, so an `mcId` sent along with them
 * is ignored.
 */
const DOCUMENT_TASKS = ['read.doc', 'check.doc', 'check.strict'] as const;

export interface ForceInput {
  task: string;
  /** For the tasks on a document. Every other task names `mcId`. */
  invoiceId?: number;
  mcId?: number;
  transferId?: string;
  /** A counterparty's. */
  uid?: string;
}

export type ForceResult = { ok: true } | { ok: false; message: string };

interface Subject {
  mcId: number;
  invoiceId: number;
  transferId: string;
  uid: string;
}

/**
 * `error` may be filled even when `ok` is true, as some jobs give their fallback words either way.
 * `aiForce` reads it only after a failure.
 */
interface Outcome {
  ok: boolean;
  error?: string;
}

export const UNKNOWN_DOCUMENT: ForceResult = { ok: false, message: 'Unknown document' };

/** Until there is a new finding, the earlier one stands. */
async function checkDocument({ mcId, invoiceId }: Subject): Promise<Outcome> {
  // Has to be read before the next line clears it, or there would be nothing to put back.
  const earlier = documentRow(invoiceId)?.ai_check_status ?? null;
  updateDocument(invoiceId, { ai_check_status: null });
  const { ok, checked, error } = await runDocCheckAlone(mcId, { origin: 'user', force: true, only: invoiceId });
  // A run can end without an error and still have checked nothing, so the count decides as well.
  const isChecked = ok && checked > 0;
  if (!isChecked) updateDocument(invoiceId, { ai_check_status: earlier });
  return { ok: isChecked, error: error ?? 'The document could not be checked again (its file or its source)' };
}

/**
 * Clears the time of the last strict check, then matches this document alone. The outcome of the
 * run is handed on as it is, including its own error text.
 */
function matchStrictly({ mcId, invoiceId }: Subject): Promise<Outcome> {
  updateDocument(invoiceId, { strict_checked_at: null });
  return runStrictReconcile(mcId, { origin: 'user', only: invoiceId });
}

/**
 * Success is judged by whether the counterparty carries an enrichment afterwards. A uid that leads
 * to no counterparty therefore counts as a failure and gets the fixed message.
 */
async function profileCounterparty({ mcId, uid }: Subject): Promise<Outcome> {
  const counterparty = await enrichNow(mcId, uid, true);
  return { ok: Boolean(counterparty?.enrichment), error: 'No profile could be made' };
}

async function lookUpCompany({ mcId }: Subject): Promise<Outcome> {
  const { inference } = await enrichCompanyProfile(primaryOf(mcId), { priority: true, origin: 'user', force: true });
  return { ok: inference !== null, error: 'Nothing new was found in the registers' };
}

async function suggestKind({ mcId }: Subject): Promise<Outcome> {
  const { error } = await suggestCompanyType(mcId, { force: true });
  return { ok: !error, error };
}

/**
 * `satisfies` checks each job against the common signature yet keeps the literal keys, which lets
 * `isKeyOf` narrow a task from outside to one that can be called. A job takes from the subject
 * just the fields it needs.
 */
const JOBS = {
  'read.doc': ({ invoiceId }) => rereadOne(invoiceId),
  'check.doc': checkDocument,
  'check.strict': matchStrictly,
  'check.chain': ({ mcId, transferId }) => recheckChain(mcId, transferId),
  'intel.counterparty': profileCounterparty,
  'intel.company': lookUpCompany,
  'kind.company': suggestKind,
} satisfies Record<string, (subject: Subject) => Promise<Outcome>>;

/** The managed client that a request is about. */
export function forcedCompany({ task, invoiceId, mcId }: ForceInput): number | null {
  // A task that is not in the list, even an unknown one, takes this path. Its company is `mcId`,
  // or null when that is no number.
  if (!isOneOf(task, DOCUMENT_TASKS)) return numberOrNull(mcId);
  return documentRow(idOf(invoiceId))?.managed_client_id ?? null;
}

/**
 * The checks run from the general to the particular: a key, then a known task, then a company.
 * What a job throws is not caught here and reaches the caller.
 */
export async function aiForce(input: ForceInput): Promise<ForceResult> {
  const mcId = forcedCompany(input);
  // Without a company the question is whether a key is set up in general, hence `undefined` in
  // place of null.
  if (!isConfigured(mcId ?? undefined)) return { ok: false, message: NO_KEY };
  // Must come before the lookup in `JOBS`. A name that objects inherit, such as `constructor`, is
  // refused here too.
  if (!isKeyOf(input.task, JOBS)) return { ok: false, message: 'Unknown task' };
  if (mcId === null) return UNKNOWN_DOCUMENT;
  const subject = {
    mcId,
    invoiceId: idOf(input.invoiceId),
    transferId: text(input.transferId),
    uid: text(input.uid),
  };
  const { ok, error }: Outcome = await JOBS[input.task](subject);
  return ok ? { ok } : { ok, message: text(error) };
}
