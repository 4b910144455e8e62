/** Allergies, diets and what else the guests' preference sheets say. */
import type { PreferenceSheet } from '#core/provisioning/preference-sheets';
import { map0250 } from '#shared/budget/words/screen-formats';
import { ALLERGENS, SEVERITY } from '#shared/provisioning/vocabulary';
import { capitalize, joinPresent, plural } from '#shared/text';
import { isKeyOf } from '#shared/values';

type Allergy = PreferenceSheet['allergies'][number];

const RUNNING_WORDS = { crustaceans: 'shellfish', tree_nuts: 'nuts' };

/** "shellfish", within a sentence. */
export function allergenText(id: string): string {
  return isKeyOf(id, RUNNING_WORDS) ? RUNNING_WORDS[id] : id.replaceAll('_', ' ');
}

/** "Crustaceans", on a line of an order. */
export function allergenTag(id: string): string {
  return map0250('prov.allergen_tags')[id] ?? id.replaceAll('_', ' ');
}

/** Many who say "shellfish" also mean oysters and mussels, which are a choice of their own. */
export const ALLERGEN_CHOICES = ALLERGENS.map((value) => ({
  value,
  label: value === 'crustaceans' ? 'Shellfish (crustaceans)' : capitalize(allergenText(value)),
}));

export const SEVERITIES = SEVERITY.map((value) => ({ value, label: capitalize(value) }));

/** Who reads the sheets. */
export const WHO_SEES = [
  ['Whole sheets', 'the captain, the chef, the chief stew'],
  ['Allergies and diets', 'also galley and interior crew on the trip'],
  ['Never in', 'owner report, audit export, Ask Tolvik, pushes'],
] as const;

/** "nuts · severe · also in sauces" */
export function allergyWords({ allergen, severity, note }: Allergy): string {
  return joinPresent([allergenText(allergen), severity, note]);
}

export function dietWords(diet: readonly string[]): string {
  return diet.map((id) => capitalize(id.replaceAll('_', ' '))).join(', ') || '—';
}

/** One row of the table of sheets. */
export function prefsCells({ guest, diet, allergies, likes, beverages, flowers }: PreferenceSheet) {
  return {
    label: guest,
    diet: dietWords(diet),
    allergies: allergies.map(allergyWords),
    likes: likes || '—',
    drinks: beverages || '—',
    flowers: flowers || '—',
  };
}

export function allergyList(sheets: readonly PreferenceSheet[]) {
  return sheets.flatMap(({ guest, allergies }) =>
    allergies.map(({ allergen, severity, note }) => ({
      guest,
      what: joinPresent([capitalize(allergenText(allergen)), note]),
      severity: severity && capitalize(severity),
    })),
  );
}

export function dietList(sheets: readonly PreferenceSheet[]) {
  return sheets.flatMap(({ guest, diet }) => (diet.length > 0 ? [{ guest, diet: dietWords(diet) }] : []));
}

export function allergiesCount(sheets: readonly PreferenceSheet[]): string {
  return plural(allergyList(sheets).length, 'allergy', 'allergies');
}
