/** What the wizard knows: the list and what it holds, the file, its check and the person's choices. */
import type { bridge } from '#pages/kit/bridge';
import { IMPORT_ABILITY, type ImportKind } from '#shared/provisioning/vocabulary';
import { isKeyOf } from '#shared/values';
import type { Checked, STEPS } from './words';

type PickedFile = NonNullable<Awaited<ReturnType<typeof bridge.provImportPick>>>;

export interface Wizard {
  readonly mcId: number;
  readonly label: string;
  kind: ImportKind;
  file: PickedFile | null;
  /** Of the last check. */
  answer: Checked | null;
  /** The person's choice of column for a field, or null for none. Empty while nothing was changed. */
  mapping: Record<string, string | null>;
  /** The category chosen for each word of the file that is not recognised. */
  categories: Record<string, string>;
  /** Whether the lines with such a word stay out, or each word gets a category. */
  choice: 'leave' | 'choose';
  /** Of the import itself. */
  done: Checked | null;
  error: string | null;
  busy: boolean;
  /** The last check no longer fits. */
  dirty: boolean;
}

export function newWizard(mcId: number, label: string, kind: string | undefined): Wizard {
  return { mcId, label, kind: isKeyOf(kind, IMPORT_ABILITY) ? kind : 'catalogue', ...START };
}

const START = {
  file: null,
  answer: null,
  mapping: {},
  categories: {},
  choice: 'leave',
  done: null,
  error: null,
  busy: false,
  dirty: false,
} as const satisfies Partial<Wizard>;

export function startOver(wizard: Wizard): void {
  Object.assign(wizard, START);
}

/** What a check has told no longer holds for another file or another list. */
export function forgetCheck(wizard: Wizard): void {
  const { answer, mapping, categories, choice, error, dirty } = START;
  Object.assign(wizard, { answer, mapping, categories, choice, error, dirty });
}

export function stepOf({ done, answer, file }: Wizard): (typeof STEPS)[number] {
  if (done) return 'Import';
  if (answer) return 'Check';
  return file ? 'Columns' : 'What';
}

/** How many lines the file has. Those of a workbook are known once it was checked. */
export function linesRead({ file, answer }: Pick<Wizard, 'file' | 'answer'>): number | undefined {
  return file?.lines || answer?.lines;
}

/** The person gives a field another column, or none. The columns that the check found stay for the others. */
export function mapColumn(wizard: Wizard, field: string, column: string | null): void {
  const found = wizard.answer?.columns.map((each) => [each.field, each.column]) ?? [];
  wizard.mapping = { ...Object.fromEntries(found), ...wizard.mapping, [field]: column };
  wizard.dirty = true;
}

export function takeCheck(wizard: Wizard, answer: Checked): void {
  wizard.answer = answer;
  wizard.dirty = false;
  const unknown = new Set(answer.not_recognised.map(({ value }) => value));
  const kept = Object.entries(wizard.categories).filter(([value]) => unknown.has(value));
  wizard.categories = Object.fromEntries(kept);
}

/** The categories that the import applies: none while the lines with such a word stay out. */
export function categoriesInForce({ choice, categories }: Wizard): Record<string, string> {
  return choice === 'choose' ? categories : {};
}

/** Why the checked file cannot be imported yet, or null. */
export function whyNotImported({ dirty, choice, answer, categories }: Wizard): string | null {
  if (dirty) return 'Check it again first';
  const isOpen = answer?.not_recognised.some(({ value }) => !categories[value]);
  return choice === 'choose' && isOpen ? 'Choose a category for each first' : null;
}
