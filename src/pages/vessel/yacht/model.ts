/** The words of the yacht page. */
import type { VesselPaper } from '#core/vessel/paper-list';
import type { VesselPhoto } from '#core/vessel/photos';
import type { VesselFact, VesselProfile } from '#core/vessel/profile';
import type { TrackHead } from '#core/vessel/track/head';
import type { ChipWords } from '#pages/kit/chip';
import type { Tone } from '#pages/kit/tone';
import { SERVICE_NAME } from '#shared/addresses';
import { daysBetween, localDay } from '#shared/days';
import { parseStamp } from '#shared/stamps';
import { joinPresent, plural } from '#shared/text';
import type { FactConflict, FactKey, FactOrigin } from '#shared/vessel/facts';
import { isLive } from '#shared/vessel/track';
import { shortDayText } from '#shared/written-days';
import { clockOf, shortDayOf } from '../track';

export const ADD_REGISTRY = 'Add the Certificate of Registry';

/**
 * The limit is inclusive: a paper with 60 days left is already a warning, one with 61 is not.
 */
const EXPIRES_SOON_DAYS = 60;

/** A fact's value followed by a unit; null when it is not known. */
type Read = (key: FactKey, unit?: string) => string | null;

/**
 * One line of the particulars card. Without `parts`, the row's value is simply the facts of `keys`
 * in their order; with it, the value may also use facts that `keys` leaves out.
 */
interface Row {
  label: string;
  /** Whose origins and conflicts the row shows. */
  keys: FactKey[];
  /** The facts' values unless given. */
  parts?: (read: Read) => (string | null)[];
  /**
   * The prompt offered for filling the row; particularsOf turns it into null where nothing can be
   * added yet.
   */
  add: string;
}

/**
 * The order here is the order on the page. Every key listed in `keys` also enters the count in the
 * subtitle, so a new row changes both numbers of "n of 15 facts".
 */
const ROWS: Row[] = [
  { label: 'Type', keys: ['type'], add: ADD_REGISTRY },
  { label: 'Flag · port', keys: ['flag', 'port'], add: ADD_REGISTRY },
  { label: 'IMO', keys: ['imo'], add: ADD_REGISTRY },
  { label: 'MMSI · call sign', keys: ['mmsi', 'callSign'], add: 'Add the radio licence' },
  {
    label: 'Length · tonnage',
    keys: ['loa', 'gt'],
    parts: (read) => [read('loa', ' m'), read('gt', ' GT')],
    add: 'Add the tonnage certificate',
  },
  {
    label: 'Built',
    keys: ['yearBuilt', 'builder'],
    // The builder and the place are joined first, so a comma ties them together inside the row.
    // `buildPlace` is not among the keys: it is neither counted nor given a chip, and the same
    // holds for `classNotation` below.
    parts: (read) => [read('yearBuilt'), joinPresent([read('builder'), read('buildPlace')], ', ')],
    add: 'Add the builder’s certificate',
  },
  {
    label: 'Class',
    keys: ['class'],
    parts: (read) => [read('class'), read('classNotation')],
    add: 'Add the class certificate',
  },
  { label: 'Owner of record', keys: ['owner'], add: ADD_REGISTRY },
  { label: 'Guests · crew', keys: ['guests', 'crew'], add: 'Add the safe manning document' },
  { label: 'Commercial use', keys: ['commercial'], add: 'Add the commercial licence' },
];

const COUNTED = ROWS.flatMap(({ keys }) => keys);

/**
 * The first fact with the key is the one used. A missing fact and an empty value both give null,
 * so a unit never stands alone: "42" with " m" gives "42 m", while no length gives nothing for
 * joinPresent to join.
 */
export function factReader({ facts }: VesselProfile): Read {
  return (key, unit = '') => {
    const value = facts.find((fact) => fact.key === key)?.value;
    return value ? value + unit : null;
  };
}

/** The day on this computer's calendar. */
function dayOfStamp(stamp: string): string {
  return shortDayText(localDay(parseStamp(stamp)));
}

/**
 * A document without a date is named by its title alone, and a typed value without a name becomes
 * "typed here".
 */
function originWords(origin: FactOrigin): string {
  if (origin.kind === 'operator') return origin.by ? `typed by ${origin.by}` : 'typed here';
  return origin.date ? `${origin.title} of ${shortDayText(origin.date)}` : origin.title;
}

/**
 * Gives an empty list instead of null when there is nothing to say, so that the `flat()` in
 * particularsOf drops it.
 */
function originChip(facts: VesselFact[]): ChipWords | [] {
  const known = facts.filter(({ value }) => value);
  // One chip speaks for the whole row, and a document wins over a typed value whatever their
  // order. With a typed flag and a port read from a paper, the chip names the paper. Facts without
  // a value are left out first, so they cannot lend their origin.
  const origin = (known.find((fact) => fact.origin?.kind === 'document') ?? known[0])?.origin;
  if (!origin) return [];
  if (origin.kind === 'document') return { text: origin.title, tone: 'ok', title: `Read from ${originWords(origin)}` };
  return {
    text: originWords(origin),
    tone: 'neutral',
    title: origin.at ? `Typed ${dayOfStamp(origin.at)}` : 'Typed by hand',
  };
}

function conflictChip(conflicts: FactConflict[]): ChipWords | [] {
  if (conflicts.length === 0) return [];
  const lines = conflicts.map(({ other }) => `${other.value} — ${originWords(other.origin)}`);
  return {
    text: conflicts.length === 1 ? 'a paper differs' : `${conflicts.length} papers differ`,
    tone: 'warn',
    title: ['Another paper says otherwise — the newer paper is shown:', ...lines].join('\n'),
  };
}

/**
 * Builds the card's rows, its subtitle and the words for a missing value from one profile. All
 * three depend on whether her papers are still unread, so that they tell the same story.
 */
export function particularsOf(profile: VesselProfile) {
  const read = factReader(profile);
  const known = COUNTED.filter((key) => read(key)).length;
  // True only when no counted fact is known, nobody has typed particulars and at least one paper
  // is there. Asking for a paper would mislead then, so the rows lose their prompts; a single
  // known fact brings them back unless the profile is read-only.
  const papersWaitToBeRead = known === 0 && !profile.particulars && profile.papers.length > 0;
  const rows = ROWS.map(({ label, keys, parts, add }) => {
    // Going through the keys first puts the facts in the row's order, not the profile's.
    // originChip falls back on the first known one, so this order decides whose origin is shown.
    const facts = keys.flatMap((key) => profile.facts.filter((fact) => fact.key === key));
    return {
      label,
      value: joinPresent(parts?.(read) ?? keys.map((key) => read(key))),
      chips: [originChip(facts), conflictChip(facts.flatMap(({ conflicts }) => conflicts))].flat(),
      add: papersWaitToBeRead || profile.readOnly ? null : add,
    };
  });
  return {
    rows,
    subtitle: papersWaitToBeRead
      ? 'Her papers are on file — their facts have not been read yet'
      : `${known} of ${COUNTED.length} facts · a document always wins over a typed value`,
    missing: papersWaitToBeRead ? 'waiting to be read from her papers' : 'not in any document yet',
  };
}

/**
 * The upper line has a sentence to fall back on when type, flag and port are all unknown; the
 * lower line has none.
 */
export function heroLines(profile: VesselProfile) {
  const read = factReader(profile);
  return {
    above:
      joinPresent([read('type'), read('flag'), read('port')]) || 'Vessel · her papers name her type, flag and port',
    below: joinPresent([
      read('loa', ' m'),
      read('yearBuilt'),
      read('builder'),
      read('guests', ' guests'),
      read('crew', ' crew'),
    ]),
  };
}

export function photoLabel(photo: VesselPhoto | undefined, readOnly: boolean): string {
  if (!photo) return readOnly ? 'No photo of her yet' : 'No photo of her yet — add one with +';
  // The prefix is cut only at the start of the name, so "Photo · Bow" reads "Bow". The second part
  // is false once the photo is on this computer, and joinPresent then leaves it out.
  return joinPresent([
    `Her photo — ${(photo.name ?? '').replace(/^Photo · /, '')} · added ${dayOfStamp(photo.addedAt)}`,
    !photo.onThisMac && `still coming from ${SERVICE_NAME}`,
  ]);
}

/**
 * Today's times need only the clock; older ones get their day in front, as a bare hour would be
 * taken for today's.
 */
function clockWhen(iso: string): string {
  return localDay(Date.parse(iso)) === localDay() ? clockOf(iso) : `${shortDayOf(iso)} ${clockOf(iso)}`;
}

/**
 * Needs both a position and a place name, and otherwise invites to the voyage instead of showing
 * half an answer.
 */
export function placePill(head: TrackHead): string {
  const { latest, place } = head;
  if (!latest || !place) return 'Where she is — open the voyage';
  return `${place} · ${isLive(head) ? 'now' : `last seen ${clockWhen(latest.ts)}`}`;
}

/**
 * Unlike placePill, this still gives a line when the place is unknown, from the state and the
 * time. The track's note is used only when there is no position at all.
 */
export function whereWords(head: TrackHead): { title: string; line: string } {
  const { latest, place, state, note } = head;
  if (!latest) return { title: 'Where she is', line: note ?? `Her AIS track is recorded on ${SERVICE_NAME}` };
  const live = isLive(head);
  return {
    title: live ? 'Where she is' : 'Where she was last seen',
    line: joinPresent([place, state, `AIS ${live ? clockOf(latest.ts) : clockWhen(latest.ts)}`]),
  };
}

/**
 * The paper's own note comes before any date, even one that has passed. Otherwise the days left
 * decide: -1 is expired, 0 still reads "until" with a warning, since the paper holds through its
 * last day, and 61 has no tone.
 */
export function expiryWords({ dueNote, expiryDate }: VesselPaper): { text: string; tone: Tone | null } {
  if (dueNote) return { text: dueNote, tone: 'warn' };
  if (!expiryDate) return { text: 'no expiry', tone: null };
  const days = daysBetween(localDay(), expiryDate);
  if (days < 0) return { text: `expired ${shortDayText(expiryDate)}`, tone: 'bad' };
  return { text: `until ${shortDayText(expiryDate)}`, tone: days <= EXPIRES_SOON_DAYS ? 'warn' : null };
}

interface AddedPaper {
  title: string | null;
  changed: readonly string[];
  flagged: number;
  /** Only a Mac of somebody who may change her particulars takes over what a paper says. */
  awaitsManager: boolean;
  parseError: string | null;
}

/**
 * The order of the checks matters: a paper that could not be read must not be called read, and one
 * waiting for a manager must not be reported as having nothing new.
 */
export function addedPaperWords({ title, changed, flagged, awaitsManager, parseError }: AddedPaper): string {
  const name = title ?? 'The paper';
  if (parseError) return `${name} kept — it could not be read (${parseError})`;
  if (awaitsManager) return `${name} read — an owner’s or a manager’s Mac adds its facts`;
  if (changed.length === 0) return `${name} kept — nothing new in it`;
  return joinPresent([
    `${name} read — ${plural(changed.length, 'fact')} from it`,
    flagged > 0 && `${flagged} differ from another paper`,
  ]);
}
