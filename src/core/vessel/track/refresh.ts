/** Fetching a vessel's positions from the network service. It happens only when somebody asks. */
import { emit } from '#bridge/events';
import { backgroundAfter } from '#core/base/background';
import { perRun } from '#core/base/lifecycle';
import { personModeFor } from '#core/identity/access';
import { type Answer, personCall } from '#core/network/client';
import { uidOf } from '#core/network/company-calls';
import { companyUrl } from '#core/network/endpoint';
import { isOnline } from '#core/network/installation';
import { SERVICE_NAME } from '#shared/addresses';
import { ANSWER_CODES } from '#shared/answer-codes';
import { type Cancel, now, nowIso } from '#shared/clock';
import { getOrCreate } from '#shared/collections';
import { DAY_MS, HOUR_MS, hasDayShape, MINUTE_MS, SECOND_MS } from '#shared/days';
import { errorText } from '#shared/errors';
import { joinPresent } from '#shared/text';
import { isPresent, isRecord, type JsonRecord, list, text } from '#shared/values';
import { factValue } from '#shared/vessel/facts';
import { TRACK_EVERY_MS } from '#shared/vessel/track';
import { particulars } from '../particulars';
import {
  cleanPosition,
  isoOf,
  isoOrNull,
  laterFix,
  saveTrackState,
  storePositions,
  type TrackState,
  trackState,
} from './positions';

/** A little under the screens' period, so that a poll which comes early is not skipped. */
const MIN_GAP_MS = TRACK_EVERY_MS - 30 * SECOND_MS;
/**
 * The shorter wait, for a person who asks for days before the covered span. Any other ask waits
 * MIN_GAP_MS.
 */
const USER_GAP_MS = MINUTE_MS;
const BACKOFF_MS = 6 * HOUR_MS;
const CHUNK_DAYS = 31;
const MAX_PAGES = 6;
const SOON_AFTER_MS = [90 * SECOND_MS, 4 * MINUTE_MS];
const DEFAULT_SPAN_MS = 7 * DAY_MS;
/** Fixes can reach the service late. */
const OVERLAP_MS = 2 * HOUR_MS;

export interface TrackRange {
  /** A day on this computer's calendar, or a time. */
  from: string;
  to: string;
  reason: 'user' | 'visible';
}

export interface Refreshed {
  /** How many positions were new. */
  fetched: number;
  error: string | null;
}

/**
 * Both ends are in milliseconds since the epoch.
 */
interface Span {
  from: number;
  to: number;
}

/** What a fetch has learnt so far. */
type Learnt = Pick<TrackState, 'mmsi' | 'latest' | 'recordingSince'> & { fetched: number };

export const NOTHING_NEW: Refreshed = { fetched: 0, error: null };

interface Pace {
  /**
   * Null until the first ask of this run; isDue then goes by the saved `fetchedAt`.
   */
  askedAt: number | null;
  restUntil: number;
  /** Her MMSI when the rest began. A new one ends it. */
  restMmsi: string | null;
  /**
   * Cancels the refreshes that refreshSoon has planned.
   */
  soon: Cancel[];
}

const paces = perRun(() => new Map<number, Pace>());

function paceOf(mcId: number): Pace {
  return getOrCreate(paces(), mcId, () => ({ askedAt: null, restUntil: 0, restMmsi: null, soon: [] }));
}

function mmsiOnFile(mcId: number): string | null {
  return factValue(particulars(mcId), 'mmsi');
}

function dayBound(written: string, edge: 'start' | 'end'): number {
  // A date with a time but no zone is read as local time, which ties a bare day to this computer's
  // calendar. The end is the day's last millisecond, so the whole day counts. Unreadable text
  // gives NaN, which wantedSpan replaces.
  return Date.parse(hasDayShape(written) ? `${written}T${edge === 'start' ? '00:00' : '23:59:59.999'}` : written);
}

/**
 * The end never lies after now, and the start never after the end. A range wholly in the future
 * shrinks to an empty span at now; an unreadable start becomes seven days ago.
 */
function wantedSpan(range: TrackRange): Span {
  const [start, end] = [dayBound(range.from, 'start'), dayBound(range.to, 'end')];
  const to = Number.isNaN(end) ? now() : Math.min(now(), end);
  return { from: Math.min(to, Number.isNaN(start) ? now() - DEFAULT_SPAN_MS : start), to };
}

function coveredSpan({ coveredFrom, coveredTo }: TrackState): Span | null {
  return coveredFrom && coveredTo ? { from: Date.parse(coveredFrom), to: Date.parse(coveredTo) } : null;
}

/** The ask always touches what is covered: the two become one span, and a gap inside it would never be fetched. */
function spanToAsk(wanted: Span, covered: Span | null): Span {
  // With 10 to 20 June covered, a wish for 15 to 22 June asks from two hours before the covered
  // end up to the 22nd. A wish for 1 to 5 June asks from the 1st to the 10th, to close the gap. A
  // wish that ends before the overlap begins gives a span whose start is after its end, and
  // newestChunksFirst yields nothing for it.
  if (!covered) return wanted;
  if (covered.from <= wanted.from) return { from: covered.to - OVERLAP_MS, to: wanted.to };
  return { from: wanted.from, to: Math.max(wanted.to, covered.from) };
}

/**
 * Seventy days come as 31, 31 and then the oldest 8. Neighbouring chunks share their boundary
 * moment.
 */
function* newestChunksFirst({ from, to }: Span): Generator<Span> {
  const length = CHUNK_DAYS * DAY_MS;
  for (let end = to; end > from; end -= length) yield { from: Math.max(from, end - length), to: end };
}

/**
 * Saves the reason with the track, where whyNoFix finds it as long as there is no fix. A later
 * complete fetch sets it back to null.
 */
function noted(mcId: number, note: string): Refreshed {
  saveTrackState(mcId, { note });
  return { fetched: 0, error: note };
}

function takePage(mcId: number, page: JsonRecord, learnt: Learnt): void {
  const isMmsi = typeof page.mmsi === 'number' || /^\d{9}$/.test(text(page.mmsi));
  // A page without a usable number keeps what was learnt before, then falls back to the one on
  // file.
  learnt.mmsi = isMmsi ? text(page.mmsi) : (learnt.mmsi ?? mmsiOnFile(mcId));
  const latest = cleanPosition(page.latest);
  // The latest fix is stored as a position as well, so it counts towards `fetched` when it is new.
  // Entries that cleanPosition turns down are left out.
  const positions = [...list(page.positions).map(cleanPosition), latest].filter(isPresent);
  learnt.fetched += storePositions(mcId, learnt.mmsi ?? 'unknown', positions);
  learnt.latest = laterFix(learnt.latest, latest);
  learnt.recordingSince = isoOrNull(page.recording_since) ?? learnt.recordingSince;
}

/** Answers the service's refusal, if it gave one. */
async function fetchChunk(mcId: number, uid: string, chunk: Span, learnt: Learnt): Promise<Answer | null> {
  let cursor = chunk.from;
  for (let pages = 0; pages < MAX_PAGES; pages++) {
    const query = new URLSearchParams({ from: isoOf(cursor), to: isoOf(chunk.to) });
    const answer = await personCall('GET', companyUrl(uid, `vessel/positions?${query}`), uid);
    // A 200 whose body is not a record is handed back like a refusal, so it cannot pass for an
    // empty page.
    if (answer.status !== 200 || !isRecord(answer.data)) return answer;
    takePage(mcId, answer.data, learnt);
    const next = Date.parse(text(answer.data.next_from));
    // Written as a negation so that a missing or unreadable `next_from`, which parses to NaN, ends
    // the loop too. A cursor that does not advance would fetch the same page again.
    if (answer.data.truncated !== true || !(next > cursor)) break;
    cursor = next;
  }
  return null;
}

/**
 * The answers in the first test mean that she is not recorded: the reason is saved and asking
 * rests for six hours. Any other refusal is only returned, with the number of positions that
 * earlier pages did store, and starts no rest.
 */
function refused(mcId: number, { status, code, message }: Answer, fetched: number): Refreshed {
  if (status === 404 || status === 405 || (status === 503 && code === ANSWER_CODES.aisNotRecorded)) {
    Object.assign(paceOf(mcId), { restUntil: now() + BACKOFF_MS, restMmsi: mmsiOnFile(mcId) });
    return noted(mcId, `${SERVICE_NAME} does not record AIS for her yet.`);
  }
  return { fetched, error: joinPresent([`${SERVICE_NAME} answered ${status}`, message], ' — ') };
}

async function fetchSpan(mcId: number, wanted: Span, state: TrackState): Promise<Refreshed> {
  const uid = uidOf(mcId);
  if (!uid) return noted(mcId, `This account has no Tolvik UID yet — her AIS track lives on ${SERVICE_NAME} under it.`);
  if (!personModeFor(mcId)) return noted(mcId, `Sign in to ${SERVICE_NAME} to see her AIS track.`);
  // Being offline is not saved as a note, so an earlier reason stays in place.
  if (!isOnline()) return { fetched: 0, error: 'offline' };

  const covered = coveredSpan(state);
  // Starts from the saved state, so a page that lacks the latest fix or the start of recording
  // does not wipe what is known.
  const learnt = { mmsi: state.mmsi, latest: state.latest, recordingSince: state.recordingSince, fetched: 0 };
  for (const chunk of newestChunksFirst(spanToAsk(wanted, covered))) {
    const refusal = await fetchChunk(mcId, uid, chunk, learnt);
    // Leaves before the covered span is saved. Positions from earlier pages stay stored, but the
    // span still counts as not fetched and a later refresh asks for it again.
    if (refusal) return refused(mcId, refusal, learnt.fetched);
  }
  const { fetched, ...head } = learnt;
  // The new span runs from the earlier start to the later end. With nothing covered, the
  // infinities let the wanted span decide alone.
  saveTrackState(mcId, {
    ...head,
    coveredFrom: isoOf(Math.min(wanted.from, covered?.from ?? Infinity)),
    coveredTo: isoOf(Math.max(wanted.to, covered?.to ?? -Infinity)),
    fetchedAt: nowIso(),
    note: null,
  });
  // The latest fix is compared as well, because it can change without any position being new.
  if (fetched > 0 || head.latest?.ts !== state.latest?.ts) emit('vesselChanged', mcId);
  return { fetched, error: null };
}

/**
 * Decides whether an unforced refresh may go to the service: first the rest after a refusal, then
 * the gap since the previous ask.
 */
function isDue(mcId: number, wanted: Span, state: TrackState, reason: TrackRange['reason']): boolean {
  const { askedAt, restUntil, restMmsi } = paceOf(mcId);
  if (now() < restUntil && restMmsi === mmsiOnFile(mcId)) return false;
  // Only the start is compared. A wish that merely runs past the covered end is the ordinary poll
  // for new fixes and keeps the longer gap.
  const isCovered = (coveredSpan(state)?.from ?? Infinity) <= wanted.from;
  const gap = reason === 'user' && !isCovered ? USER_GAP_MS : MIN_GAP_MS;
  // Falling back to the saved time keeps the gap across a restart. With neither time, minus
  // infinity makes the ask due at once.
  const previous = askedAt ?? (state.fetchedAt ? Date.parse(state.fetchedAt) : -Infinity);
  return now() - previous >= gap;
}

/** Never rejects. A `forced` refresh waits for neither the gap nor the back-off. */
export async function refreshTrack(mcId: number, range: TrackRange, { forced = false } = {}): Promise<Refreshed> {
  try {
    const state = trackState(mcId);
    const wanted = wantedSpan(range);
    if (!forced && !isDue(mcId, wanted, state, range.reason)) return NOTHING_NEW;
    // Set before the fetch, so a failed ask also counts towards the gap, and a second call that
    // comes while this one waits is held back.
    paceOf(mcId).askedAt = now();
    return await fetchSpan(mcId, wanted, state);
  } catch (error) {
    return { fetched: 0, error: errorText(error, 200) };
  }
}

/** For when her MMSI may have just reached the service, which needs a moment to start recording. */
export function refreshSoon(mcId: number): void {
  const pace = paceOf(mcId);
  const refresh = () => {
    // `forced` passes over the rest for this refresh only. Clearing it lets the ordinary polls
    // that follow through too, unless this answer starts a new rest.
    pace.restUntil = 0;
    return refreshTrack(mcId, { from: isoOf(now() - DEFAULT_SPAN_MS), to: nowIso(), reason: 'user' }, { forced: true });
  };
  // Calling again replaces the planned pair, so repeated changes do not pile up refreshes.
  for (const cancel of pace.soon) cancel();
  pace.soon = SOON_AFTER_MS.map((delay) => backgroundAfter(delay, '[vessel] track', refresh));
}
