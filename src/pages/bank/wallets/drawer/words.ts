/*
 * Turns counts and statuses into the drawer's sentences. The functions hold no state and ask the
 * bridge nothing, as only its type is imported; the drawer reads the figures and passes them in.
 * Most of the choice lies in which fact gets a part of the line, and `joinPresent` leaves out the
 * parts that are false.
 */
import type { bridge } from '#pages/kit/bridge';
import { fmtAgoShort } from '#pages/ledger/facts/ago';
import { SERVICE_NAME } from '#shared/addresses';
import { joinPresent, plural } from '#shared/text';

/**
 * Narrowed to the four fields the line uses, so a plain object will do as input while the types
 * still follow the bridge's answer.
 */
type ArchiveStatus = Pick<
  Awaited<ReturnType<typeof bridge.docIntegrityStatus>>,
  'documents' | 'pendingUpload' | 'needsAttention' | 'lastVerifiedAt'
>;
type TransferStats = Awaited<ReturnType<typeof bridge.internalTransferStats>>;

/**
 * Totals over all batches of one run, not the figures of a single batch.
 */
export interface SweepCounts {
  asked: number;
  withFile: number;
  linked: number;
}

/**
 * A live session wins over the right to hold, which matters only offline: just those who may hold
 * are told to reconnect.
 */
export function drawerWords(isSignedIn: boolean, mayHold: boolean): string {
  if (isSignedIn) return 'Session, documentation and actions for this account.';
  return mayHold
    ? 'This account is offline — reconnect to refresh, or work from the stored data.'
    : 'Documentation and actions for this account, from the stored data.';
}

/** `count` is null when it could not be read. */
export function fetchWords(count: number | null, isSignedIn: boolean): { label: string; note: string } {
  const label = 'Fetch bank documents';
  // The label carries no number here, since a failed count must not read as nothing left to ask.
  if (count === null) return { label, note: 'The transactions still to ask at the bank could not be counted.' };
  if (count === 0) {
    const note = `Every transaction has been asked at the bank — all the files it held are in the app and on ${SERVICE_NAME}.`;
    return { label, note };
  }
  const next = isSignedIn
    ? `Each one the bank has a file for is downloaded, linked, parsed and sealed on ${SERVICE_NAME}.`
    : 'Connect to fetch what it holds.';
  return { label: `${label} (${count})`, note: `${plural(count, 'transaction')} not yet asked at the bank. ${next}` };
}

export function sweepNote({ asked, withFile, linked }: SweepCounts, remaining: number): string {
  return `${plural(asked, 'transaction')} asked · ${withFile} had a file at the bank · ${linked} linked and sealed · ${remaining} left`;
}

export function archiveWords({ documents, pendingUpload, needsAttention, lastVerifiedAt }: ArchiveStatus): string {
  const verified = lastVerifiedAt ? `verified ${fmtAgoShort(lastVerifiedAt)}` : 'not verified yet';
  return joinPresent([
    plural(documents, 'document'),
    pendingUpload > 0 ? `${pendingUpload} uploading` : `all sealed on ${SERVICE_NAME}`,
    needsAttention > 0 ? `⚠ ${plural(needsAttention, 'needs', 'need')} attention` : verified,
  ]);
}

/**
 * With 10 checked, 2 requeued and 1 lost this gives “10 documents checked · 1 missing everywhere ·
 * 2 re-uploaded”; with none lost it opens with “10 documents verified”.
 */
export function verifiedWords({ checked, requeued, lost }: Record<'checked' | 'requeued' | 'lost', number>): string {
  const documents = plural(checked, 'document');
  return joinPresent([
    lost > 0 ? `${documents} checked · ${lost} missing everywhere` : `${documents} verified`,
    requeued > 0 && `${requeued} re-uploaded`,
  ]);
}

export function transferWords({ total, paired, pending, documented, withReference }: TransferStats): string {
  // Used only when `documented` is zero, so invoices already carried push this part out.
  const named = withReference > 0 && `${plural(withReference, 'names', 'name')} an invoice not in the app yet`;
  return joinPresent([
    `${plural(total, 'Tolvik transfer')} logged`,
    paired > 0 ? `${paired} paired with the other company` : 'none paired here',
    pending > 0 && `${pending} awaiting the other side's refresh`,
    documented > 0 ? `${plural(documented, 'carries', 'carry')} the issued invoice` : named,
  ]);
}
