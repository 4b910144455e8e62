/** What the list of sheets and one sheet draw alike. */
import type { PreferenceSheet } from '#core/provisioning/preference-sheets';
import { chip } from '#pages/kit/chip';
import type { Content } from '#pages/kit/el';
import { keyValues } from '#pages/kit/key-values';
import { muted } from '#pages/kit/text';
import type { Tone } from '#pages/kit/tone';
import { allergyWords, WHO_SEES } from '../words/preferences';
import type { SheetsTrip } from './trip';
import { deletedOnWords } from './words';

export type Allergy = PreferenceSheet['allergies'][number];

/**
 * Anything but "severe", in whatever case, takes the warning tone, and so does a null severity: an
 * allergy without a stated severity still stands out.
 */
export function severityTone(severity: string | null): Tone {
  return severity?.toLowerCase() === 'severe' ? 'bad' : 'warn';
}

export function allergyChip(allergy: Allergy): HTMLElement {
  const words = allergyWords(allergy);
  return chip(words, severityTone(allergy.severity), { title: words });
}

/** Who reads the sheets, and until when they are kept. */
export function whoSees({ ends_on, isOwners }: SheetsTrip, deleteAfter: string | null): Content[] {
  // For an owner's trip the dates play no part. Otherwise `deleteAfter`, when it is set, wins over
  // a day reckoned from `ends_on`.
  return [keyValues(WHO_SEES), muted(deletedOnWords(ends_on, deleteAfter, isOwners))];
}
