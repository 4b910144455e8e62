/** What the page of one stock count says: its differences, what they are worth and, once approved, what became of them. */
import type { count } from '#core/provisioning/stock/one-count';
import { numWord } from '#pages/budget/words/days';
import { valueMilli } from '#shared/budget/rules/advance-and-stock';
import { dec } from '#shared/budget/words/formats';
import { nowIso } from '#shared/clock';
import { sumBy } from '#shared/collections';
import { differingLines } from '#shared/provisioning/counts';
import { bareUid } from '#shared/provisioning/ids';
import type { CountLine } from '#shared/provisioning/records';
import { capitalize, joinPresent, plural, uncapitalize } from '#shared/text';
import { isKeyOf, isOneOf } from '#shared/values';
import { dayLong, dayTime, dueSince, nearTime } from '#shared/written-days';
import { money2 } from '#shared/written-money';
import { dayOf, type TimeZone, timeIn } from '#shared/zones';
import { unitWord } from '../words/amounts';
import { scheduleWords } from '../words/counts';
import { KIND_WORDS, WASTE } from '../words/tables';

/**
 * Follows whatever the core query returns, so a change there shows up here as a type error. Null
 * is taken out: the caller deals with a missing count first.
 */
export type CountFacts = NonNullable<Awaited<ReturnType<typeof count>>>;

interface Reader {
  /** The person who looks at the count. */
  me: string | null;
  /**
   * Only chooses the wording of who approves; nothing in these functions is withheld because of
   * it.
   */
  canApprove: boolean;
  tz: TimeZone;
}

/**
 * Holds each difference twice: as finished words for the screen, and as plain numbers (`qty`,
 * `value_minor`) from which the sentences and the totals are made.
 */
interface DifferenceRow {
  item: string;
  sub: string;
  counted: string;
  diff: string;
  value: string;
  /** Where it is booked. */
  goes: string;
  /**
   * The stock on hand now, which may differ from the counted amount; for an unknown item the
   * counted amount stands in.
   */
  on_hand: string;
  /** In thousandths, without a sign. */
  qty: number;
  unit: string;
  reason: string;
  isMore: boolean;
  /** Below zero for fewer than expected. */
  value_minor: number;
}

interface Story {
  title: string;
  sub: string;
  note: string;
  tiles: { label: string; value: string; line: string }[];
  happened: { what: string; at: string }[];
}

export interface CountPage {
  place: string;
  header: string;
  sub: string;
  rows: DifferenceRow[];
  total: string;
  total_lines: string;
  after: string;
  /** Null while it waits, and for a count that needed no approval. */
  approved: Story | null;
}

/**
 * Whole quantities up to this many are written out: 10 units become a word, 11 stay in digits.
 */
const MOST_IN_WORDS = 10;
/**
 * bookedTo appends this and clauseOf cuts it off again, because its sentence already begins with
 * the owner. Both must use the same text, or the words would appear twice.
 */
const OWNERS = ' · the owner’s';

/** "Barolo", of "Barolo" and of "Wine, Barolo 2016, magnum". */
function shortName(name: string): string {
  // With three or more parts the name is taken from the second, otherwise from the first. So
  // "Champagne, vintage brut", which has two, becomes "Champagne".
  const parts = name.split(', ');
  return (parts.length > 2 ? parts[1] : parts[0])?.split(' ')[0] ?? name;
}

/** The last word of a place's name: "the cellar", of "Wine cellar". */
export function placeNoun(place: string): string {
  return (place.trim().split(/\s+/).at(-1) ?? place).toLowerCase();
}

function kindWord(kind: string | null | undefined): string {
  // A kind without words of its own is shown as it is, with spaces for underscores; no kind gives
  // an empty text.
  return isKeyOf(kind, KIND_WORDS) ? KIND_WORDS[kind] : (kind ?? '').replaceAll('_', ' ');
}

/** An opening count differs from nothing. */
function countDiffs({ count: { body } }: Pick<CountFacts, 'count'>): CountLine[] {
  return body.kind === 'opening' ? [] : differingLines(body);
}

function reasonOf({ reason, counted_milli, expected_milli }: CountLine): string {
  // A recorded reason wins, and an empty one counts as none. Only differing lines get here, so
  // what is not "found" is a shortage.
  return reason || (counted_milli > expected_milli ? 'found' : 'unknown');
}

function diffWords(size: number, isMore: boolean, reason: string): string {
  // A surplus is decided first, so its reason never shows. Of the shortages, only the reasons in
  // WASTE are named: 1000 with "broken" reads "1 broken", while "owner" reads "fewer than
  // expected".
  if (isMore) return `${dec(size)} more than expected`;
  return isOneOf<string>(reason, WASTE) ? `${dec(size)} ${reason}` : `${dec(size)} fewer than expected`;
}

function bookedTo(facts: CountFacts, isMore: boolean, reason: string, head: string | null | undefined): string {
  if (isMore) return 'Back into stock';
  if (reason === 'owner') {
    // The plan's lines may be empty for this reader. Then the head's code stands alone, and
    // without a code either it says "its budget line".
    const line = facts.lines.find((each) => each.head === head);
    return `${joinPresent([head, line?.name]) || 'its budget line'}${OWNERS}`;
  }
  if (reason === 'charter') return 'The charter’s APA';
  return isOneOf<string>(reason, WASTE) ? 'Stock losses' : 'Stock difference';
}

function rowOf(facts: CountFacts, line: CountLine): DifferenceRow {
  const item = facts.items.find((each) => each.item === line.item);
  const unit = item?.unit ?? 'pc';
  // For 16,000 counted of 18,000 expected at 21,500 each, the change is -2,000. The quantity
  // becomes 2,000, the value 43,000, and `value_minor` -43,000. The multiplication is written out
  // only above one unit, where it tells more than the value itself.
  const change = line.counted_milli - line.expected_milli;
  const [qty, isMore] = [Math.abs(change), change > 0];
  const value = valueMilli(qty, line.cost_minor);
  const money = (minor: number) => money2(minor, facts.currency);
  const reason = reasonOf(line);
  return {
    item: item?.name ?? 'An item',
    sub: joinPresent([item?.bin && `bin ${item.bin}`, item?.high_value && 'high value']),
    counted: `${dec(line.counted_milli)} ${unit}`,
    diff: diffWords(qty, isMore, reason),
    value: qty > 1000 ? `${dec(qty)} × ${money(line.cost_minor)} = ${money(value)}` : money(value),
    goes: bookedTo(facts, isMore, reason, item?.budget_head),
    on_hand: `${dec(item?.on_hand_milli ?? line.counted_milli)} ${unit}`,
    qty,
    unit,
    reason,
    isMore,
    value_minor: isMore ? value : -value,
  };
}

/** What became of one difference, within a sentence. */
function clauseOf({ item, diff, goes, qty, unit, reason, isMore }: DifferenceRow): string {
  if (isMore) return joinPresent([item, diff, uncapitalize(goes)]);
  if (reason === 'owner') {
    // 2000 thousandths give "two", while 2500 is not whole and stays "2.5" in digits.
    const isInWords = qty % 1000 === 0 && qty <= MOST_IN_WORDS * 1000;
    const many = isInWords ? numWord(qty / 1000) : dec(qty);
    // Singular only for exactly one unit, so half a bottle takes "count" as well.
    const verb = qty === 1000 ? 'counts' : 'count';
    return `the owner’s ${many} ${unitWord(qty, unit)} ${verb} on ${goes.replace(OWNERS, '')}`;
  }
  // Names the reason and the short name but no quantity; the row itself has that.
  if (isOneOf<string>(reason, WASTE)) return `the ${reason} ${shortName(item)} goes to stock losses`;
  return joinPresent([item, diff, uncapitalize(goes)]);
}

function noteOf(rows: readonly DifferenceRow[]): string {
  if (rows.length === 0) return 'Each difference moves the stock once.';
  // Clauses may begin with a small "the", so the joined sentence gets its capital here.
  return `${capitalize(rows.map(clauseOf).join('; '))}. Each moves the stock once.`;
}

function approverName({ names, served }: CountFacts, by: string | null, me: string | null): string {
  // The reader's own approval still shows their name when it is known, and "you" only otherwise.
  // The check on `by` keeps a missing approver from matching a reader without an id.
  if (by && bareUid(by) === bareUid(me)) return names[bareUid(by)] ?? 'you';
  return names[bareUid(by)] ?? served?.approved_by_label ?? 'the captain';
}

/**
 * What countPage has already worked out, handed on so that the page and the story tell the same
 * rows, total and words.
 */
interface Told {
  rows: DifferenceRow[];
  total: string;
  /** "blind by you", "by Ann Lee" */
  how: string;
  note: string;
}

function nextCountWords(day: string | null, zone: TimeZone): string {
  if (!day) return 'Not on a schedule';
  // dueSince answers for a day that has passed; when it gives nothing, the plain date is shown.
  // Today is taken in the place's zone, since the date can differ from UTC around midnight.
  return dueSince(day, dayOf(nowIso(), zone)) ?? dayLong(day);
}

function storyOf(facts: CountFacts, { me, tz }: Reader, { rows, total, how, note }: Told): Story | null {
  const { approved, needs, place, currency, count } = facts;
  // Both conditions count: a count still waiting has no story, and neither has one that went
  // through without an approval.
  if (needs || !approved) return null;
  const counted = count.body.at ?? '';
  // May be missing on an approval. The title then has no time, the tile says just "booked", and
  // the list of events ends before the approval.
  const { at } = approved;
  const approver = approverName(facts, approved.by, me);
  const differences = plural(rows.length, 'difference');
  const sentAt = counted && dayTime(counted, tz);
  const next = joinPresent([scheduleWords(place.every, place.blind), place.next_on && 'by its schedule']);
  const booked = at ? `booked ${timeIn(at, tz)}` : 'booked';
  return {
    title: joinPresent([`${place.name} count approved by ${approver}`, at && dayTime(at, tz)]),
    sub: joinPresent([
      `Counted ${how} and sent ${counted && nearTime(counted, tz, at ?? undefined)}`,
      note,
      differences,
      `${total} booked`,
      'the stock is updated.',
    ]),
    note: noteOf(rows),
    tiles: [
      { label: `${place.name} at cost`, value: money2(place.value_minor, currency), line: 'after approval' },
      { label: 'Differences', value: total, line: joinPresent([plural(rows.length, 'line'), booked]) },
      { label: 'Next count', value: nextCountWords(place.next_on, tz), line: next },
    ],
    happened: [
      { what: joinPresent([`Counted ${how}`, note, `sent with ${differences}`]), at: sentAt },
      { what: 'High-value differences wait for the captain or the manager', at: sentAt },
      ...(at
        ? [{ what: joinPresent([`Approved by ${approver}`, `${total} booked`, 'stock updated']), at: dayTime(at, tz) }]
        : []),
    ],
  };
}

function whoCounted({ count, names }: CountFacts, me: string | null): string {
  const by = bareUid(count.body.by);
  // Without the check on `by`, a count with no counter could match a reader with no id and be told
  // as their own.
  if (by && by === bareUid(me)) return 'you';
  return names[by] ?? 'the crew';
}

export function countPage(facts: CountFacts, reader: Reader): CountPage {
  const { place, needs, approver, currency, count } = facts;
  const { kind, blind, at } = count.body;
  const rows = countDiffs(facts).map((line) => rowOf(facts, line));
  // Sizes are added without their signs, so a surplus does not cancel out a loss: 430.00, 82.00
  // and 34.00 make 546.00.
  const total = money2(
    sumBy(rows, ({ value_minor }) => Math.abs(value_minor)),
    currency,
  );
  const how = `${blind ? 'blind ' : ''}by ${whoCounted(facts, reader.me)}`;
  // The counter's own note takes the place of the kind, and begins small because it stands
  // mid-sentence.
  const note = count.body.note ? uncapitalize(count.body.note) : kindWord(kind);
  // Here the signs do count, unlike in the total. While approval is pending the differences are
  // added to the place's value; otherwise the value is taken as it stands, so they are not applied
  // twice.
  const held = place.value_minor + (needs ? sumBy(rows, ({ value_minor }) => value_minor) : 0);
  const approves = reader.canApprove ? 'you approve them' : `${approver ?? 'the captain'} approves them`;
  return {
    place: place.name,
    header: joinPresent([place.name, `counted ${how} and sent ${at ? dayTime(at, reader.tz) : ''}`.trim(), note]),
    sub: joinPresent([
      plural(rows.length, 'difference'),
      total,
      'high-value differences wait for the captain or the manager',
      approves,
    ]),
    rows,
    total,
    total_lines: plural(rows.length, 'line'),
    after: `After approval the ${placeNoun(place.name)} holds ${money2(held, currency)} at cost. Counting itself is done on the iPhone: blind, quick or on a schedule.`,
    approved: storyOf(facts, reader, { rows, total, how, note }),
  };
}

interface LastCount {
  at: string | null;
  kind: string | null;
}

/** A place's last count. What is known of its differences and its approval is given for the count that is open. */
export function lastCountCell(
  last: LastCount | null,
  zone: TimeZone,
  { diffs, approvedAt }: { diffs?: number; approvedAt?: string | null } = {},
): string {
  if (!last) return '—';
  // An opening count is told by its day alone, any other with its time as well.
  const when = last.at && (last.kind === 'opening' ? dayLong(last.at, zone) : dayTime(last.at, zone));
  // An approval outranks the number of differences. A count of 0 falls through as falsy and is
  // turned into null below, so no "0" ends up in the cell.
  const outcome = approvedAt
    ? `approved ${nearTime(approvedAt, zone, last.at ?? undefined)}`
    : diffs && plural(diffs, 'difference');
  return joinPresent([when, kindWord(last.kind), outcome || null]);
}
