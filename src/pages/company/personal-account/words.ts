/** What may be done with a personal account, and how its tabs are named. */
import { SERVICE_NAME } from '#shared/addresses';
import type { PersonalSummary } from '#shared/personal-account';
import { capitalize } from '#shared/text';
import { isKeyOf } from '#shared/values';
import { shortDate } from '../checks/words';

export const NOT_READ = `Not read from ${SERVICE_NAME} yet.`;
export const DELETION_WORDS =
  'Its banks, documents and records go, for you and for everyone who can see it. Tolvik makes an export first, and you can restore the account for 30 days; after that it is gone for good.';

/** Any other tab goes by its id. */
const TAB_WORDS = { dashboard: 'Overview', bank: 'Banking', cash: 'Cash book', topay: 'To Pay', tax: 'VAT & tax' };

export interface DeletionView {
  state: 'active' | 'deleting';
  /** The sentence of a deletion under way. */
  line: string | null;
  canDelete: boolean;
  canRestore: boolean;
  /** Why deleting is not offered. */
  why: string | null;
}

/**
 * Only these five fields decide the view, so a caller or a test can pass them without a whole
 * summary.
 */
type Standing = Pick<PersonalSummary, 'status' | 'owner' | 'isOwner' | 'deleteRequestedAt' | 'deleteAfter'>;

export function tabWord(id: string): string {
  return isKeyOf(id, TAB_WORDS) ? TAB_WORDS[id] : capitalize(id);
}

/**
 * Gives an empty string both for null, which is parsed as '', and for a stamp that Date.parse
 * cannot read. deletionLine relies on that to leave a date out.
 */
function readableDay(stamp: string | null): string {
  return Number.isNaN(Date.parse(stamp ?? '')) ? '' : shortDate(stamp);
}

/**
 * The two dates fall back separately. With neither readable it says "Deleted — it can be restored
 * for 30 days"; with only the last day readable it says "Deleted — it can be restored until …".
 */
function deletionLine({ deleteRequestedAt, deleteAfter }: Standing): string {
  const [asked, last] = [readableDay(deleteRequestedAt), readableDay(deleteAfter)];
  const period = last ? `until ${last}` : 'for 30 days';
  return `Deleted${asked && ` on ${asked}`} — it can be restored ${period}. After that it is gone for good.`;
}

/**
 * Null means that deleting is allowed, and deletionView derives canDelete from exactly that. The
 * order matters: a missing summary has to go first because the later steps read it, and read-only
 * comes before ownership so that an owner is refused there too.
 */
function whyNotDelete(summary: Standing | null, readOnly: boolean): string | null {
  if (!summary) return NOT_READ;
  if (readOnly) return 'Read-only here.';
  if (summary.isOwner) return null;
  return summary.owner
    ? `Only ${summary.owner.name}, its owner, can delete this account.`
    : 'Only the account’s owner can delete it.';
}

/** An administrator who passes through may restore an account, but never delete one. */
export function deletionView(
  summary: Standing | null,
  { readOnly = false, passingThrough = false } = {},
): DeletionView {
  if (summary?.status === 'deleting') {
    const canRestore = !readOnly && (summary.isOwner || passingThrough);
    return { state: 'deleting', line: deletionLine(summary), canDelete: false, canRestore, why: null };
  }
  // A null summary also ends up here and is reported as 'active', with NOT_READ as the reason. The
  // state alone therefore does not show that an account was read.
  const why = whyNotDelete(summary, readOnly);
  return { state: 'active', line: null, canDelete: why === null, canRestore: false, why };
}
