/** The steps by which an open drawer learns about its counterparty, and the words of their outcomes. */
import type { TransferFetch } from '#core/documents/bank-attachments/fetch';
import type { CounterpartyRowResult, StoredProfile } from '#core/ledger/counterparties/records';
import type { InternalTransfer } from '#core/ledger/internal-transfers/pairs';
import { ipcErrorText } from '#pages/kit/format';
import type { StoredTransaction } from '#shared/bank-records';
import { joinPresent } from '#shared/text';
import { carriesNoVat } from '../facts/line-vat';
import { isCardRow } from '../facts/panes';

export type StepKey = 'detail' | 'uid' | 'profile' | 'docs' | 'hosted' | 'pair';

export interface Progress {
  state: 'pending' | 'active' | 'done' | 'skip' | 'fail';
  note?: string;
}

export interface Step extends Progress {
  key: StepKey;
  label: string;
}

/**
 * Whole words in any case: “Monthly FEE” matches, while “Coffee” and “fees” do not.
 */
const BANK_CHARGE = /\b(fee|commission|interest|balance inquiry)\b/i;
const ERROR_LENGTH = 80;

/**
 * A card row is judged by its merchant alone, even if it has a partner name. Any other row needs a
 * partner name or an account; one of them is enough.
 */
export function hasPartyDetail(txn: StoredTransaction): boolean {
  return Boolean(isCardRow(txn) ? txn.merchant : txn.partnerName || txn.partnerAccount);
}

/** A bank fee, an own transfer, an exchange or cash. */
export function hasNoParty(txn: StoredTransaction): boolean {
  // The category decides first, whatever else the row says. The narrative counts only when no
  // party is named: “commission” in a payment to a named partner leaves it a payment with a
  // counterparty.
  return carriesNoVat(txn.category) || (BANK_CHARGE.test(txn.narrative ?? '') && !hasPartyDetail(txn));
}

/**
 * The party detail is looked at before the kind of row, so an internal transfer that names its
 * partner is `done` here although its identity steps are skipped. Without any detail, it is a
 * failure only when signed in; otherwise the bank can still be asked.
 */
function detailProgress(txn: StoredTransaction, signedIn: boolean): Progress {
  if (hasPartyDetail(txn)) return { state: 'done' };
  if (hasNoParty(txn)) return { state: 'skip', note: 'no counterparty for this kind of row' };
  return signedIn
    ? { state: 'fail', note: 'not provided by the bank' }
    : { state: 'skip', note: 'connect to the bank' };
}

/**
 * Returns the steps in the order they are listed. `uid` and `profile` stay in the list as skipped
 * when there is no counterparty, whereas `docs`, `hosted` and `pair` are left out when they do not
 * apply.
 */
export function firstSteps(txn: StoredTransaction, signedIn: boolean): Step[] {
  const hasParty = !hasNoParty(txn);
  const identity: Progress = hasParty ? { state: 'pending' } : { state: 'skip', note: 'not applicable' };
  // Independent of `hasParty`, so a row without a counterparty can still have a pair to look for.
  // A row without a type is not internal.
  const isInternal = txn.type?.toUpperCase().includes('INTERNAL') ?? false;
  const steps: (Step | false)[] = [
    { key: 'detail', label: 'Bank detail', ...detailProgress(txn, signedIn) },
    { key: 'uid', label: 'Tolvik UID', ...identity },
    { key: 'profile', label: 'Profile', ...identity },
    hasParty && !isCardRow(txn) && { key: 'docs', label: 'Bank document', state: 'pending' },
    hasParty && { key: 'hosted', label: 'Hosted · QR', state: 'pending' },
    isInternal && { key: 'pair', label: 'Tolvik pair', state: 'pending' },
  ];
  // A condition that does not hold leaves `false` in the array; those entries go here.
  return steps.filter((step) => step !== false);
}

/**
 * Cuts the text to 80 characters unless the caller gives another length, since a raw error may be
 * long.
 */
export function failure(error: unknown, length = ERROR_LENGTH): Progress {
  return { state: 'fail', note: ipcErrorText(error, 'failed').slice(0, length) };
}

export function shortUid(uid: string): string {
  return uid.slice(0, 8);
}

/**
 * A profile without a confidence reads as 0%; 0.876 becomes 88%.
 */
export function confidencePercent({ confidence = 0 }: StoredProfile): string {
  return `${Math.round(confidence * 100)}%`;
}

export function confidenceWords(profile: StoredProfile): string {
  return joinPresent([confidencePercent(profile), profile.webSearched && 'web-checked']);
}

/**
 * The order matters: `assigned` without a counterparty falls through to the third line and fails
 * with the error text or “failed”. Below that line the state is `needs-network`, and the wording
 * of the error alone tells which key is lacking. The search is case-sensitive, and a null error
 * means the network is not set up.
 */
export function resolvedProgress({ state, counterparty, error }: CounterpartyRowResult): Progress {
  if (state === 'assigned' && counterparty) return { state: 'done', note: shortUid(counterparty.tolvikUid) };
  if (state === 'unidentifiable') return { state: 'skip', note: 'no counterparty in this row' };
  if (state !== 'needs-network') return { state: 'fail', note: error || 'failed' };
  if (error?.includes('passphrase')) return { state: 'fail', note: 'needs the network passphrase' };
  return { state: 'fail', note: error?.includes('ingest') ? 'needs the ingest key' : 'network not set up' };
}

/**
 * A dead session outranks the rest of the answer, and an error text outranks the plain “slow down”
 * note. The counts are read only after both are ruled out, so a partial fetch that was stopped
 * shows as failed.
 */
export function fetchedProgress(answer: TransferFetch): Progress {
  const { sessionDead, stopped, error, attachments, linked, parsed } = answer;
  if (sessionDead) return { state: 'fail', note: 'bank session ended — reconnect' };
  if (stopped || error) return failure(error || 'the bank asked to slow down');
  if (attachments === 0) return { state: 'done', note: 'none at the bank' };
  // Two attachments of which one was linked now give “1 linked · 1 parsed”; two with none linked
  // now give “2 already linked”.
  return { state: 'done', note: linked > 0 ? `${linked} linked · ${parsed} parsed` : `${attachments} already linked` };
}

/**
 * The first three kinds return early. What remains is a pair whose other side was found, and that
 * is `done` with or without an invoice; only the note tells them apart.
 */
export function pairProgress(pair: InternalTransfer | null): Progress {
  if (!pair) return { state: 'skip', note: 'not logged yet' };
  const { kind, otherCompany, reference, documentOn } = pair;
  const other = otherCompany || 'the other company';
  if (kind === 'pending') return { state: 'active', note: `${other} · their side not downloaded yet` };
  if (kind === 'external') return { state: 'skip', note: joinPresent([reference, 'other side not in this app']) };
  if (kind === 'own-bank') {
    return { state: 'done', note: `own transfer · ${otherCompany || 'another bank of this company'}` };
  }
  if (documentOn) return { state: 'done', note: `${other} · invoice ${documentOn === 'both' ? 'shared' : 'linked'}` };
  return {
    state: 'done',
    note: reference ? `${other} · ${reference} not in the app yet` : `${other} · no invoice yet`,
  };
}
