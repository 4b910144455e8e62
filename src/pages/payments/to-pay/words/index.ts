/** A bill in words and chips. */
import { fmtMoney } from '#pages/kit/format';
import type { Tone } from '#pages/kit/tone';
import { listDay, parseAt } from '#pages/sync/time-words';
import { majorOf } from '#shared/bills/conversions';
import type { BillDetail } from '#shared/bills/detail';
import type { BillRow } from '#shared/bills/row';
import { type BillState, type BillVerdict, DROPPED_BILLS } from '#shared/bills/vocabulary';
import { hasDayShape } from '#shared/days';
import { assuranceWords } from '#shared/payment-requests/words';
import { joinPresent } from '#shared/text';
import { isKeyOf, isOneOf } from '#shared/values';
import { payreqAssurance } from '../lanes';

export interface Chip {
  text: string;
  tone: Tone;
  dot?: boolean;
  hint?: string;
}

export const STATE_WORDS: Record<BillState, string> = {
  received: 'Received',
  reading: 'Being read',
  to_review: 'To review',
  needs_info: 'Needs info',
  approved: 'Ready to pay',
  paying: 'Paying',
  paid: 'Paid',
  filed: 'Filed',
  denied: 'Rejected',
  withdrawn: 'Withdrawn',
  duplicate: 'Duplicate',
};

export const BILL_FILTERS = [
  { id: 'all', label: 'All', query: { state: 'open' }, count: 'open' },
  { id: 'asked', label: 'Asked of you', query: { state: 'open', asked: 'me' }, count: 'asked_of_me' },
  { id: 'new', label: 'New', query: { state: 'received,reading,to_review' }, count: 'to_review' },
  { id: 'needs_info', label: 'Needs info', query: { state: 'needs_info' }, count: 'needs_info' },
  { id: 'ready', label: 'Ready to pay', query: { state: 'approved' }, count: 'ready_to_pay' },
  { id: 'paying', label: 'Paying', query: { state: 'paying' }, count: 'paying' },
  { id: 'paid', label: 'Paid this month', query: { state: 'paid,filed' }, count: 'paid_this_month' },
  // The way back for one that was rejected by mistake. The service doesn't count them.
  { id: 'closed', label: 'Closed', query: { state: DROPPED_BILLS.join(',') }, count: null },
] as const;

/**
 * One of the entries above with its literal values, so a filter added to the list joins the type
 * by itself.
 */
export type BillFilter = (typeof BILL_FILTERS)[number];

const CHANNEL_WORDS = {
  drop: 'Dropped here',
  upload: 'Added here',
  camera: 'Camera',
  share: 'Shared',
  mail: 'Mail',
  mossbinder: 'Mossbinder',
  qr: 'QR request',
  mirror: 'From a Tolvik company',
  api: 'Tolvik',
};

export const VERDICT: Record<BillVerdict, Chip> = {
  fine: { text: 'AI: fine', tone: 'ok' },
  check: { text: 'AI: check', tone: 'warn' },
  stop: { text: 'AI: stop', tone: 'bad' },
};

/** Of a bill that the service still calls paid. */
export const CAME_BACK = { text: 'Money came back', tone: 'warn' } as const;

/**
 * For a check that has no note of its own. The words name what was looked at and stay the same
 * whatever the verdict.
 */
const CHECK_WORDS = {
  addressed: 'Addressed to this company',
  iban_owner: 'The IBAN belongs to the payee',
  iban_changed: 'Same IBAN as before',
  duplicate: 'Not a duplicate',
  already_paid: 'Not paid already',
  sums: 'The sums add up',
  vat_id: 'Supplier VAT number',
  vat_rate: 'VAT rate',
  due: 'Due date',
  not_a_bill: 'A bill to pay',
};

const TRUST_CHIPS: Record<NonNullable<BillDetail['trust']>, Chip> = {
  known: { text: '✓ Known payee', tone: 'ok' },
  saved: { text: 'Saved payee', tone: 'ok' },
  iban_changed: { text: 'IBAN changed', tone: 'bad' },
  new: { text: 'New payee', tone: 'warn' },
};

export function billTitle({ payeeName, invoiceNumber }: Pick<BillRow, 'payeeName' | 'invoiceNumber'>): string {
  // An empty name counts as none. Without a name, INV-7 gives "Invoice INV-7", and with neither it
  // is "A bill".
  return payeeName || (invoiceNumber ? `Invoice ${invoiceNumber}` : 'A bill');
}

export function rowTitle(row: BillRow): string {
  // Holds only while no payee is named. Once there is a name, the mail is titled like any other
  // bill.
  const isNameless = row.mailTrust === 'unknown' && !row.payeeName;
  return isNameless ? `A mail · ${row.invoiceNumber ?? 'unknown sender'}` : billTitle(row);
}

export function channelWords(channel: string): string {
  // A channel that is not in the list is worded as api, so a new one from the service shows
  // "Tolvik" and not undefined.
  return CHANNEL_WORDS[isKeyOf(channel, CHANNEL_WORDS) ? channel : 'api'];
}

export function checkWords({ check, note }: { check: string; note: string | null }): string {
  // The check's own note comes first. A check with neither a note nor words here shows its raw
  // name.
  return note || (isKeyOf(check, CHECK_WORDS) ? CHECK_WORDS[check] : check);
}

function originWords({ mailTrust, channel, createdBy }: BillRow): string {
  // Stands before the channel, or such a mail would read as plain "Mail" and the row would not ask
  // for a decision.
  if (mailTrust === 'unknown') return 'Mail · not a Tolvik user · Accept or Discard';
  if (channel === 'mail') return 'Mail';
  return createdBy.isMe ? 'Added by you' : `From ${createdBy.label}`;
}

export function rowSub(row: BillRow): string {
  const { invoiceNumber, due, needsInfoFromMe } = row;
  // Absent parts are left out. An ordinary mail with INV-7, due on 2026-03-05, gives "Mail · INV-7
  // · due 2026-03-05".
  return joinPresent([
    originWords(row),
    invoiceNumber,
    due && `due ${due}`,
    needsInfoFromMe && 'needs something from you',
  ]);
}

/** A mail from somebody unknown is read once it is accepted. */
export function isBeingRead({ state, mailTrust }: Pick<BillRow, 'state' | 'mailTrust'>): boolean {
  return state === 'reading' || (state === 'received' && mailTrust !== 'unknown');
}

export function verdictChip(row: Pick<BillRow, 'state' | 'mailTrust' | 'verdict' | 'cameBack'>): Chip {
  const { state, verdict, cameBack } = row;
  // The order matters from here on. Returned money comes first because the state may still say
  // paid. Next comes a bill that is being read, and a verdict shows only while the bill is not
  // dropped, so denied with fine gives "Rejected".
  if (cameBack) return CAME_BACK;
  if (isBeingRead(row)) return { text: 'being read', tone: 'busy', dot: true };
  const isDropped = isOneOf(state, DROPPED_BILLS);
  return verdict && !isDropped ? VERDICT[verdict] : { text: STATE_WORDS[state], tone: 'neutral' };
}

export function trustChip({ mailTrust, trust }: Pick<BillDetail, 'mailTrust' | 'trust'>): Chip | null {
  // The sender is judged before the payee, so an unknown mail that names a known payee still gets
  // "Unknown sender".
  if (mailTrust === 'unknown') return { text: 'Unknown sender', tone: 'bad' };
  return trust && TRUST_CHIPS[trust];
}

export function payreqBillChip(bill: BillDetail): Chip | null {
  // The review of the payee is already counted in. A stopped payee check gives none here, even for
  // a request that came as strong, and null means that the bill is no payment request.
  const assurance = payreqAssurance(bill);
  if (assurance === null) return null;
  if (assurance === 'strong') return { text: '✓ Tolvik-verified', tone: 'ok' };
  if (assurance === 'none') return { text: 'Tolvik can’t vouch for this account', tone: 'bad' };
  return { text: assuranceWords(assurance, bill.payee.name ?? 'the payee'), tone: 'warn' };
}

export function plainMoney(minor: string | null, currency: string | null): string {
  const major = majorOf(minor);
  // Null is tested by itself, so a major amount of zero is still formatted. No currency is
  // assumed: 123456 with EUR gives €1,234.56, while 100 without a currency gives a dash.
  return major === null || !currency ? '—' : fmtMoney(major, currency);
}

/** "5 Mar". A bare day is that day here, whatever the time zone. */
export function dayWords(dayOrTime: string | null | undefined): string {
  // JavaScript reads a date alone as midnight UTC, which is still the day before in zones west of
  // it. With a time and no zone it is read as local midnight.
  const time = parseAt(hasDayShape(dayOrTime) ? `${dayOrTime}T00:00:00` : dayOrTime);
  // Text that cannot be read as a time is shown as it came, and null gives an empty string.
  return time === null ? (dayOrTime ?? '') : listDay(time);
}
