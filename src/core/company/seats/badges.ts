/** The counts of what waits for the person in each company. The network service decides what each one counts. */
import { emit } from '#bridge/events';
import { perRun } from '#core/base/lifecycle';
import { log } from '#core/base/log';
import { currentPersonUid } from '#core/identity/session-store';
import { personRequest } from '#core/network/client';
import { personUrl } from '#core/network/endpoint';
import { isOnline } from '#core/network/installation';
import { jsonSetting } from '#core/store/settings';
import { SingleFlights } from '#shared/async';
import { isRecent, now } from '#shared/clock';
import { MINUTE_MS } from '#shared/days';
import { errorText } from '#shared/errors';
import type { BadgeRow } from '#shared/seats';
import { isUuid, numberOr, record, records, textOrNull } from '#shared/values';

const BADGE_TTL_MS = MINUTE_MS;
const BADGES_KEY = 'seats:badges';

export interface BadgeRead {
  /** The counts are the service's, from now or from the kept copy. */
  served: boolean;
  rows: BadgeRow[];
  /**
   * When the service last confirmed the rows, by a full answer or a 304; null when nothing is
   * kept.
   */
  at: number | null;
  notModified: boolean;
}

/**
 * The same shape is held in memory and stored under `BADGES_KEY`. `person` names whose counts they
 * are, so a copy left by somebody else is passed over.
 */
interface KeptBadges {
  person: string;
  etag: string | null;
  at: number;
  rows: BadgeRow[];
}

/**
 * `routeAbsent` holds back unforced requests until a successful answer clears it. `reads` is keyed
 * by person, so calls made at the same moment share one request.
 */
const state = perRun<{ kept: KeptBadges | null; routeAbsent: boolean; reads: SingleFlights<string, BadgeRead> }>(
  () => ({
    kept: null,
    routeAbsent: false,
    reads: new SingleFlights(),
  }),
);

export function seatsChanged(): void {
  emit('seatsChanged');
}

/**
 * Digits in text are taken, so '4' gives 4; -1, 2.5, an empty text or a missing value give 0.
 */
function countOf(value: unknown): number {
  if (typeof value === 'string') return /^\d+$/.test(value) ? Number(value) : 0;
  return typeof value === 'number' && Number.isInteger(value) && value >= 0 ? value : 0;
}

/**
 * Reads both the service's answer and the stored copy. An entry without a valid uid is dropped
 * whole, while a bad count only becomes 0. Uids are trimmed and put in lower case, because rows
 * are later matched to companies by strict equality.
 */
export function parseBadges(data: unknown): BadgeRow[] {
  return records(record(data).companies).flatMap((entry) => {
    const uid = textOrNull(entry.uid)?.trim().toLowerCase();
    if (!isUuid(uid)) return [];
    return {
      uid,
      approvals: countOf(entry.approvals),
      to_pay: countOf(entry.to_pay),
      provisioning: countOf(entry.provisioning),
      needs_you: countOf(entry.needs_you),
    };
  });
}

/**
 * A stored copy without a time gets 0, which is long past the minute, so the service is asked
 * again.
 */
function storedBadges(person: string): KeptBadges | null {
  try {
    const stored = record(jsonSetting(BADGES_KEY).get());
    if (stored.person !== person) return null;
    return {
      person,
      etag: textOrNull(stored.etag),
      at: numberOr(stored.at, 0),
      rows: parseBadges({ companies: stored.rows }),
    };
  } catch {
    // The service is asked instead.
    return null;
  }
}

/**
 * The setting is read only when memory holds no copy for this person; a change of person therefore
 * replaces the copy in memory.
 */
function loadKept(person: string): KeptBadges | null {
  const held = state();
  if (held.kept?.person !== person) held.kept = storedBadges(person);
  return held.kept;
}

/**
 * Memory is set first, so a failed write costs only the copy for the next start.
 */
function keep(badges: KeptBadges): KeptBadges {
  state().kept = badges;
  try {
    jsonSetting(BADGES_KEY).set(badges);
  } catch (error) {
    log.warn(`[seats] badges not kept: ${errorText(error, 120)}`);
  }
  return badges;
}

function readOf(kept: KeptBadges | null): BadgeRead {
  return { served: kept !== null, rows: kept?.rows ?? [], at: kept?.at ?? null, notModified: false };
}

async function askService(person: string, kept: KeptBadges | null): Promise<BadgeRead> {
  const headers: Record<string, string> = kept?.etag ? { 'if-none-match': kept.etag } : {};
  const { status, code, etag, data, body, message } = await personRequest('GET', personUrl('badges'), null, undefined, {
    headers,
  });
  // Status 0 means that no answer came. The throw ends in the `catch` of `readBadges`, which
  // returns the kept counts.
  if (status === 0) throw new Error(message);
  // A 304 brings no rows: the kept ones get a new time, which starts the minute afresh, and no
  // event is sent.
  if (status === 304 && kept) return { ...readOf(keep({ ...kept, at: now() })), notModified: true };
  // Without a code, the 404 is about the route itself. A 404 with a code goes on to the next check
  // and leaves the kept counts standing.
  if (status === 404 && code === null) {
    state().routeAbsent = true;
    return readOf(null);
  }
  if (status < 200 || status > 299) return readOf(kept);

  state().routeAbsent = false;
  const fresh = keep({ person, etag, at: now(), rows: parseBadges(data ?? body) });
  // With nothing kept, the right side is undefined, so a first answer is announced even when it
  // has no rows.
  if (JSON.stringify(fresh.rows) !== JSON.stringify(kept?.rows)) seatsChanged();
  return readOf(fresh);
}

/** Never fails: without an answer, the kept counts stand. Unforced, it asks at most once a minute. */
export async function readBadges(force = false): Promise<BadgeRead> {
  const person = currentPersonUid();
  if (!person) return readOf(null);
  const kept = loadKept(person);
  const { routeAbsent, reads } = state();
  // A recent copy is returned even while the route is absent, but then marked as not served. This
  // check must come before the next one, which would return no rows.
  if (!force && kept && isRecent(kept.at, BADGE_TTL_MS)) return { ...readOf(kept), served: !routeAbsent };
  if (!force && routeAbsent) return readOf(null);
  if (!isOnline()) return readOf(kept);
  return reads.run(person, () =>
    askService(person, kept).catch((error: unknown) => {
      log.info(`[seats] badges: ${errorText(error, 120)}`);
      return readOf(kept);
    }),
  );
}

/** The kept counts, where there are any: the window waits for these at launch. If the service has others, `seatsChanged` tells. */
export async function badgesAtHand(): Promise<BadgeRead> {
  const person = currentPersonUid();
  const kept = person ? loadKept(person) : null;
  const read = readBadges();
  return kept ? { ...readOf(kept), served: !state().routeAbsent } : read;
}
