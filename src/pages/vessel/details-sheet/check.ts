/** Checks a typed fact before it is sent. What is stored is for the core to decide. */
import { dayParts, localDay } from '#shared/days';
import { imoValid, ungrouped, withoutBlanks } from '#shared/vessel/facts';
import type { VesselField } from './fields';

const LONGEST_TEXT = 120;
/**
 * Both ends count: 1850 itself passes and 1849 is refused.
 */
const FIRST_YEAR = 1850;
const YEARS_AHEAD = 5;

type Checked = { value: string } | { error: string };

function clipped(typed: string): Checked {
  return { value: typed.slice(0, LONGEST_TEXT) };
}

/**
 * Each check gets text that is already trimmed and not empty, and returns the form to store or the
 * words of the error.
 */
const CHECKS: Record<VesselField['kind'], (typed: string, field: VesselField) => Checked> = {
  text: clipped,
  select: clipped,
  imo(typed) {
    // The prefix goes first in either case, so "imo1234567" leaves the seven digits that the next
    // test wants.
    const value = withoutBlanks(typed.replace(/^imo/i, ''));
    if (!/^\d{7}$/.test(value)) return { error: 'The IMO number has 7 digits.' };
    return imoValid(value) ? { value } : { error: 'That IMO number does not pass its check digit — please check it.' };
  },
  mmsi(typed) {
    const value = withoutBlanks(typed);
    return /^\d{9}$/.test(value) ? { value } : { error: 'The MMSI has 9 digits.' };
  },
  decimal(typed, { key, label }) {
    // What ungrouped leaves as "52,6 m" becomes "52.6". One comma is turned into a point, so a
    // second one fails the test below, as does a sign.
    const value = ungrouped(typed, key)
      .replace(',', '.')
      .replace(/\s*(?:m|gt|nt)$/i, '');
    return /^\d{1,6}(?:\.\d{1,3})?$/.test(value) ? { value } : { error: `${label}: a number, e.g. 52.6.` };
  },
  // Number drops leading zeros, so "012" is stored as "12". A sign, a point or a fifth digit is
  // refused.
  int: (typed, { label }) =>
    /^\d{1,4}$/.test(typed) ? { value: String(Number(typed)) } : { error: `${label}: a whole number.` },
  year(value) {
    // Worked out at each check, so the upper limit moves with the calendar.
    const max = dayParts(localDay()).year + YEARS_AHEAD;
    const isYear = /^\d{4}$/.test(value) && Number(value) >= FIRST_YEAR && Number(value) <= max;
    return isYear ? { value } : { error: `Year built: a year between ${FIRST_YEAR} and ${max}.` };
  },
};

/**
 * An empty entry passes for every kind, which is how a fact is cleared.
 */
export function check(field: VesselField, raw: string): Checked {
  const typed = raw.trim();
  return typed ? CHECKS[field.kind](typed, field) : { value: '' };
}
