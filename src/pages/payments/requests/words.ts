/** The words for a payment request, wherever one is shown. */
import type { ChipWords } from '#pages/kit/chip';
import { fmtMoney } from '#pages/kit/format';
import type { Tone } from '#pages/kit/tone';
import { SITE } from '#shared/addresses';
import { isDay, localDay, localTime } from '#shared/days';
import { minorAsDecimal } from '#shared/payment-requests/new-request';
import type { CompanyQr, Payreq, PayreqState } from '#shared/payment-requests/records';
import { isoUtc } from '#shared/stamps';
import { joinPresent } from '#shared/text';
import { isKeyOf, isOneOf } from '#shared/values';
import { dayAndMonth } from '#shared/written-days';

export const CURRENCIES = [
  'EUR',
  'USD',
  'GBP',
  'CHF',
  'AED',
  'AUD',
  'CAD',
  'DKK',
  'JPY',
  'NOK',
  'NZD',
  'SEK',
  'SGD',
  'TRY',
];

/**
 * The keys are the decline categories that `closedWords` can put into words. `other` also stands
 * in for a missing or unknown category, so that key has to stay.
 */
export const DECLINE_WORDS = {
  not_ours: 'not their bill',
  wrong_amount: 'the amount is wrong',
  already_paid: 'already paid',
  duplicate: 'a duplicate',
  other: 'no reason given',
};

/**
 * Typed as a full record, so a new state does not compile until it has words here.
 */
const PAYREQ_STATE_WORDS: Record<PayreqState, ChipWords> = {
  open: { text: 'Waiting', tone: 'accent' },
  claimed: { text: 'Scanned', tone: 'warn' },
  paid: { text: 'Paid', tone: 'ok' },
  settled: { text: 'Settled', tone: 'ok' },
  declined: { text: 'Declined', tone: 'bad' },
  expired: { text: 'Expired', tone: 'neutral' },
  cancelled: { text: 'Cancelled', tone: 'neutral' },
};

/**
 * The order here is the order in which `payreqLanes` answers the lanes. The first four are also
 * names of states; a state that is not in the list, such as `declined`, goes to `closed`.
 */
const LANES = ['open', 'claimed', 'paid', 'settled', 'closed'] as const;
type Lane = (typeof LANES)[number];

const LANE_TITLES: Record<Lane, string> = {
  open: 'Waiting for a scan',
  claimed: 'Scanned',
  paid: 'Paid',
  settled: 'Settled',
  closed: 'Closed',
};

/**
 * The index of the step at which a request stands, counted from 0 as in `payreqSteps`. A state
 * left out, such as `open` or `expired`, counts as 0.
 */
const STEP_REACHED: Partial<Record<PayreqState, number>> = { claimed: 1, declined: 1, paid: 2, settled: 3 };
const ASSURANCE_TONES: Record<Payreq['assurance'], Tone> = { strong: 'ok', published: 'warn', none: 'bad' };

export interface PayreqStep {
  id: Exclude<Lane, 'closed'>;
  text: string;
  at: string;
  now: 'done' | 'now' | 'next';
}

/** Whether the request can still be paid. */
export function isLive({ state }: Payreq): boolean {
  return state === 'open' || state === 'claimed';
}

/**
 * Takes a plain string as the state, so records other than a `Payreq` can be asked too.
 */
export function isPaid({ state }: { state: string }): boolean {
  return state === 'paid' || state === 'settled';
}

/** Minor units as money. */
export function minorMoney(minor: string, currency: string): string {
  return fmtMoney(Number(minorAsDecimal(minor, currency)), currency);
}

/** "3 Oct", of a day or of a time; empty without one. */
export function requestDay(value: string | null | undefined): string {
  const utc = isoUtc(value);
  if (!value || !utc) return '';
  // A plain day is used as written. Read as midnight UTC and then turned into a local day, 3 Oct
  // would become 2 Oct in a time zone behind UTC.
  return dayAndMonth(isDay(value) ? value : localDay(Date.parse(utc)));
}

function requestTime(value: string | null | undefined): string {
  const utc = isoUtc(value);
  return utc ? localTime(Date.parse(utc)) : '';
}

function scannedWords({ payer }: Payreq): string {
  return payer ? `Scanned by ${payer.name}` : 'Scanned';
}

export function assuranceChip({
  assurance,
  assuranceWords,
}: Pick<CompanyQr, 'assurance' | 'assuranceWords'>): ChipWords {
  // Strong assurance has fixed words here, whatever `assuranceWords` says; the other two levels
  // show the words that came with the record.
  return { text: assurance === 'strong' ? '✓ Tolvik-verified' : assuranceWords, tone: ASSURANCE_TONES[assurance] };
}

export function payreqChip(request: Payreq): ChipWords {
  const words = PAYREQ_STATE_WORDS[request.state];
  // The copy keeps the payer's name out of the shared table, which the next claimed request reads
  // again.
  return request.state === 'claimed' ? { ...words, text: scannedWords(request) } : words;
}

/**
 * Null means that the request is not closed, and that its steps are what should be shown.
 */
function closedWords({ state, declined }: Payreq): string | null {
  if (state === 'expired') return 'Expired — make a new request';
  if (state === 'cancelled') return 'Cancelled';
  if (state !== 'declined') return null;
  const category = declined?.category;
  // The category may be absent or one that has no words here; both read as "no reason given".
  return `Declined by the payer — ${DECLINE_WORDS[isKeyOf(category, DECLINE_WORDS) ? category : 'other']}`;
}

/** A request with a `closed` sentence shows that in place of its steps. */
export function payreqSteps(request: Payreq): { steps: PayreqStep[]; closed: string | null } {
  const reached = STEP_REACHED[request.state] ?? 0;
  // For a claimed request `reached` is 1: step 0 is done, step 1 is now, steps 2 and 3 are next.
  const standing = (index: number): PayreqStep['now'] => {
    // Settled is the last step and nothing follows it. By the index alone, 3 against 3, it would
    // stand at "now" for good, so the state is asked as well.
    if (index < reached || request.state === 'settled') return 'done';
    return index === reached ? 'now' : 'next';
  };
  return {
    steps: [
      { id: 'open', text: 'Waiting for a scan', at: '', now: standing(0) },
      { id: 'claimed', text: scannedWords(request), at: requestTime(request.claimedAt), now: standing(1) },
      { id: 'paid', text: 'Paid', at: requestTime(request.paid?.at), now: standing(2) },
      { id: 'settled', text: 'Settled in your bank', at: requestDay(request.settled?.at), now: standing(3) },
    ],
    closed: closedWords(request),
  };
}

export function payreqSub(request: Payreq): string {
  const { state, to, payer, due, paid, settled, clientApprovedAt } = request;
  const dayAndTime = (time: string) => `${requestDay(time)} ${requestTime(time)}`;
  // Parts that do not apply come out as false, null or undefined. An open request names whom it
  // was sent to and when it is due; in a later state the payer takes that place, and the paid time
  // gives way to the settled day.
  return joinPresent([
    request.reference,
    request.order?.number,
    request.forLabel,
    clientApprovedAt && `approved by the client ${dayAndTime(clientApprovedAt)}`,
    state === 'open' && to && `sent to ${to.name}`,
    state !== 'open' && payer?.name,
    state === 'open' && due && `due ${requestDay(due)}`,
    state === 'paid' && paid?.at && `paid ${dayAndTime(paid.at)}`,
    state === 'settled' && settled?.at && `settled ${requestDay(settled.at)}`,
  ]);
}

export function payreqLanes(requests: readonly Payreq[]): { lane: Lane; title: string; rows: Payreq[] }[] {
  // Grouping keeps the requests of a lane in the order in which they came in.
  const byLane = Map.groupBy(requests, ({ state }): Lane => (isOneOf(state, LANES) ? state : 'closed'));
  // Walking `LANES` rather than the map fixes the order of the lanes, and the empty array drops a
  // lane that has no requests.
  return LANES.flatMap((lane) => {
    const rows = byLane.get(lane);
    return rows ? { lane, title: LANE_TITLES[lane], rows } : [];
  });
}

/** A link without its scheme; a pay link only as far as a person would compare it. */
export function shortLink(link: string): string {
  const payPath = `${SITE}p/`;
  // Six characters after the pay path stay, followed by an ellipsis. Other links are kept whole.
  const shown = link.startsWith(payPath) ? `${link.slice(0, payPath.length + 6)}…` : link;
  return shown.replace(/^https:\/\//, '');
}
