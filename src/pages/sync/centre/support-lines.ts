/** The technical account of one bank record, to be read out to the maker's support. */

import type { BankLeaseState } from '#core/bank/lease/records';
import type { BankMerge, HostedDocuments, SyncAccount, VaultLine } from '#core/sync/overview/record';
import { SERVICE_NAME } from '#shared/addresses';
import { maxIso } from '#shared/stamps';
import { joinPresent, plural } from '#shared/text';
import { formatCount } from '#shared/written-money';
import { ago, fmtTime, shortClock } from '../time-words';

/**
 * Chooses the words by what is known, best first: a copy with its time, then a service that keeps
 * no copies, then a check that found none, then no check at all.
 */
export function vaultWords({ pushedAt, mergedAt, checkedAt, lastError }: VaultLine): string {
  // A merge counts as a copy as much as a push does, so the later of the two is shown.
  const copiedAt = maxIso(pushedAt, mergedAt);
  const checked = checkedAt && `checked ${shortClock(checkedAt)}`;
  if (copiedAt) return joinPresent([`company copy of ${shortClock(copiedAt)}`, checked]);
  // Recognised by the text of the error, so these words must match what the service sends. With
  // another wording the line falls through to the two general answers below.
  if (lastError?.includes('does not keep company vaults')) return `${SERVICE_NAME} keeps no company copy yet`;
  return checked ? `no company copy yet · ${checked}` : 'company copy not checked yet';
}

/**
 * With nothing to keep, the line invites invoices and leaves out the missing count and the time of
 * the check. With 8 sealed of 10 and 1 lost it gives “Documents kept: 8 of 10” and “1 missing”,
 * then the check if there was one.
 */
function documentsLine({ sealed, total, lost, checkedAt }: HostedDocuments, at: number): string {
  if (total === 0) return 'Documents kept: 0 — forward invoices to add them';
  return joinPresent([
    `Documents kept: ${formatCount(sealed)} of ${formatCount(total)}`,
    lost > 0 && `${formatCount(lost)} missing`,
    checkedAt && `checked ${ago(checkedAt, at)}`,
  ]);
}

/**
 * A shared lease is answered first, whatever its status, and its own note takes precedence over
 * the general words.
 */
function leaseWords({ status, shared, note, heldBy, safeguard }: BankLeaseState, at: number): string {
  if (shared) return note ?? 'Held by Tolvik Thistlecomb on this Mac';
  if (status === 'held-elsewhere') {
    const seen = heldBy?.renewedAt && `seen ${ago(heldBy.renewedAt, at)}`;
    return joinPresent([`bank held by ${heldBy?.deviceLabel || 'another computer'}`, seen], ', ');
  }
  // Must come before the next test, which would otherwise report an unchecked connection as not
  // connected anywhere.
  if (status === 'unknown') return 'bank connection not checked yet';
  if (status !== 'held') return 'bank not connected anywhere';
  return joinPresent(['bank held by this Mac', safeguard === 'network' && `confirmed by ${SERVICE_NAME}`], ', ');
}

function ownerViewLine({ lanternwick, lease }: SyncAccount, at: number): string {
  const { publishedAt, lastError } = lanternwick;
  const view = publishedAt ? `Owner’s view published ${fmtTime(publishedAt, at)}` : 'Owner’s view not published yet';
  const held = leaseWords(lease, at);
  // For a shared lease `leaseWords` may already have returned the note. The comparison with `held`
  // keeps it from being printed twice. The error is cut to 60 characters to keep the line
  // readable.
  return joinPresent([
    lastError ? `${view} (${lastError.slice(0, 60)})` : view,
    joinPresent([held, lease.note !== held && lease.note], ' — '),
  ]);
}

/**
 * A share under way replaces the time of the last one, while the waiting count, the error and the
 * next time are still added. An account that is not configured gets two words and nothing else.
 */
function sharingWords(network: SyncAccount['network'], at: number): string {
  if (!network.configured) return 'not connected';
  const { running, lastOkAt, waiting, lastError, nextAt } = network;
  const shared = lastOkAt ? `shared ${fmtTime(lastOkAt, at)}` : 'not shared yet';
  return joinPresent([
    running ? 'sharing now' : shared,
    waiting > 0 && `${waiting} waiting`,
    lastError?.slice(0, 70),
    nextAt && `next ${shortClock(nextAt)}`,
  ]);
}

/**
 * The merge's own `at` is renamed, because `at` here is the present moment that times are told
 * against.
 */
function mergeLine({ at: mergedAt, dropped, kept, reason, setAside }: BankMerge, at: number): string {
  const merged = `${fmtTime(mergedAt, at)} — “${dropped}” was the same bank as “${kept}” (${reason}): merged into one account`;
  return setAside > 0 ? `${merged}; ${plural(setAside, 'older copy', 'older copies')} kept` : merged;
}

/**
 * The documents, owner's view and sharing lines are there for every account. The waiting line
 * appears only when some class has changes pending, and each bank merge adds a line of its own at
 * the end.
 */
export function supportLines(account: SyncAccount, at: number): string[] {
  const waiting = account.classes
    .filter(({ pending }) => pending > 0)
    .map(({ label, pending }) => `${label} ${pending}`);
  return [
    documentsLine(account.documents, at),
    ownerViewLine(account, at),
    `${SERVICE_NAME}: ${sharingWords(account.network, at)}`,
    ...(waiting.length > 0 ? [`Waiting: ${waiting.join(' · ')}`] : []),
    ...(account.bankMerges ?? []).map((merge) => mergeLine(merge, at)),
  ];
}
