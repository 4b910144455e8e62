/** The notes around the guests' preference sheets. */
import type { PreferenceSheet } from '#core/provisioning/preference-sheets';
import { numWord } from '#pages/budget/words/days';
import { addDays } from '#shared/days';
import type { LeftOut, OrderBody } from '#shared/provisioning/records';
import { joinPresent, plural } from '#shared/text';
import { dateLong } from '#shared/written-days';
import { allergenText } from '../words/preferences';

/**
 * Used for both the reckoned day and the words, so the two cannot drift apart.
 */
const KEPT_DAYS = 90;

export function prefsNote(sheets: readonly PreferenceSheet[]): string {
  const holds = 'A label instead of a name. The sheet also holds dislikes, brands, amenities and notes';
  if (sheets.length === 0) return `${holds}.`;
  // Counts the sheets that fill at least one of the four fields the table has no column for. A
  // sheet that fills several still counts once.
  const fuller = sheets.filter((sheet) => sheet.dislikes || sheet.brands || sheet.amenities || sheet.notes).length;
  const all = numWord(sheets.length);
  const some = `${fuller} of the ${all} ${fuller === 1 ? 'has' : 'have'} some`;
  return `${holds}; ${fuller === 0 ? `none of the ${all} has any` : some}.`;
}

/** How long a sheet is kept. `owner` says that it is the owner's own. */
export function deletedOnWords(
  endsOn: string | null | undefined,
  deleteAfter: string | null | undefined,
  owner: boolean,
): string {
  if (owner) return 'The owner’s file is kept until someone removes it. Stored sealed.';
  // The day given with the sheet wins; otherwise 90 days are added to the end, so 2026-08-31 gives
  // 29 Nov 2026. With neither, the sentence names no date and keeps only the number of days.
  const day = deleteAfter || (endsOn && addDays(endsOn, KEPT_DAYS));
  const when = day ? `on ${dateLong(day)}, ` : '';
  const unless = 'unless the broker or charterer agrees to keep a repeat guest’s sheet. Stored sealed.';
  return `Deleted ${when}${KEPT_DAYS} days after the charter, ${unless}`;
}

/**
 * The lines are named only when the note is about one guest; the note for the whole order gives
 * their number. Without an allergen the part starts at the count.
 */
function leftOutWords(allergen: string | null | undefined, lines: readonly LeftOut[], guest: string | null): string {
  const named = guest ? ` (${lines.map(({ text }) => `“${text ?? ''}”`).join(', ')})` : '';
  return `${allergen ? `no ${allergenText(allergen)}: ` : ''}${plural(lines.length, 'line')} left out${named}`;
}

/** "the burrata is not for Mrs Lindqvist" */
function keptFromWords(line: string, guests: readonly string[]): string {
  // Only what stands before the first comma is used: "Oysters, Gillardeau" becomes "the oysters".
  // The verb follows from a last letter "s", which takes "are".
  const what = (line.split(',')[0] ?? '').trim().toLowerCase();
  return `the ${what} ${what.endsWith('s') ? 'are' : 'is'} not for ${guests.join(' and ')}`;
}

/** What the guests' allergies, or one guest's, did to the order that was built from the sheets. */
export function prefsOrderNote(
  { made, number, left_out = [], lines }: Pick<OrderBody, 'made' | 'number' | 'left_out' | 'lines'>,
  guest: string | null = null,
): string | null {
  // An order made in another way has nothing to tell about the sheets, and without a number the
  // sentence could not say which order it means.
  if (made?.from !== 'prefs' || !number) return null;
  const left = left_out.filter(({ guests }) => !guest || guests?.includes(guest));
  // Groups keep the order in which their allergen first turns up. A missing allergen is filed
  // under null, so such lines share one group.
  const groups = Map.groupBy(left, ({ allergen }) => allergen || null);
  const parts = [
    ...[...groups].map(([allergen, ofAllergen]) => leftOutWords(allergen, ofAllergen, guest)),
    ...lines.map((line) => !guest && line.text && line.not_for?.length && keptFromWords(line.text, line.not_for)),
  ];
  // A line that has nothing to say leaves `false`, `undefined` or 0 behind. All of these become
  // null here, so that joinPresent drops them and no 0 gets into the sentence.
  const words = joinPresent(
    parts.map((part) => part || null),
    '; ',
  );
  return words ? `The charter order built from the preferences, ${number}: ${words}.` : null;
}
