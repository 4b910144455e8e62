/** The rows, the order and the notes of the departments view. */
import type { Ability } from '#shared/abilities';
import type { Department } from '#shared/budget/heads';
import type { MatrixPerson } from '#shared/company/people';
import { roleWord } from '#shared/role-words';
import { capitalize, joinWords } from '#shared/text';
import { isKeyOf, isOneOf } from '#shared/values';
import { ABILITY_LABEL } from '../roles';
import { firstName } from '../words';

/**
 * Supplies the labels, row order and column order of the departments matrix, and writes the notes
 * that go with it. Departments and abilities come in as plain strings, and the label functions
 * return an unknown one unchanged. `switchSentences` walks the people in the order given and
 * remembers the last head of department, so its wording depends on that order; the screen sorts
 * with `inColumnOrder` first.
 */
const DEPARTMENT_LABEL: Record<Department, string> = {
  galley: 'Galley',
  interior: 'Interior',
  deck: 'Deck',
  engineering: 'Engineering',
  bridge: 'Bridge',
};

/**
 * The order here is that of the rows and also of the abilities within each note. An ability left
 * out gets neither a row nor a mention in the notes.
 */
export const MATRIX_ABILITIES: readonly Ability[] = [
  'budget.read',
  'budget.edit',
  'budget.approve',
  'payments.approve',
  'purchases.approve',
  'prov.request',
  'prov.receive',
  'prov.manage',
  'prov.prefs',
  'apa.close',
  'maint.edit',
  'cash.keep',
  'people.admin',
];

const ROLE_ORDER = ['owner', 'manager', 'captain', 'accountant', 'operator', 'crew'];
/**
 * The position is the number itself; from seven on, the digits are used.
 */
const NUM = ['no', 'one', 'two', 'three', 'four', 'five', 'six'];

interface Note {
  who: string;
  text: string;
}

export function departmentLabel(dept: string): string {
  return isKeyOf(dept, DEPARTMENT_LABEL) ? DEPARTMENT_LABEL[dept] : dept;
}

export function labelOf(ability: string): string {
  return (isOneOf(ability, MATRIX_ABILITIES) && ABILITY_LABEL.get(ability)) || ability;
}

export function abilityList(abilities: readonly string[]): string {
  return joinWords(abilities.map(labelOf));
}

export function inColumnOrder(people: readonly MatrixPerson[]): MatrixPerson[] {
  // Roles rank by their place in the list, and equal ranks go by name. A role that is not listed
  // gives -1 and so comes before the owner.
  const place = ({ role }: MatrixPerson) => ROLE_ORDER.indexOf(role);
  return people.toSorted((a, b) => place(a) - place(b) || a.name.localeCompare(b.name));
}

/** The first name, unless it would leave open whose rights are changed. */
export function columnTitle({ name }: MatrixPerson, people: readonly MatrixPerson[]): string {
  const first = firstName(name);
  // The person is among `people` and matches once, so more than one match means a shared first
  // name: two Annas both get their full names.
  return people.filter((each) => firstName(each.name) === first).length > 1 ? name : first;
}

function headText({ dept, abilities }: MatrixPerson, on: Ability[], lastHeads: Ability[]): string {
  if (on.length === 0) return 'No switch offered yet.';
  // Both lists are filtered from `MATRIX_ABILITIES`, so equal sets join to equal text. If the
  // heads of galley and interior have the same two switches, the second reads "The same two,
  // offered with the interior."
  if (on.join() === lastHeads.join()) return `The same ${NUM[on.length] ?? on.length}, offered with the ${dept}.`;
  if (dept !== 'engineering') return `Setting the department offered ${abilityList(on)}.`;
  // Only engineering gets this far; its note also says when the right to edit the budget is
  // missing.
  return capitalize(`${abilityList(on)}${abilities.includes('budget.edit') ? '' : ' — without Edit the budget'}.`);
}

function switchedNote({ name, role }: MatrixPerson, on: Ability[]): Note {
  const approvesBills = role === 'captain' && on.includes('payments.approve');
  const bills = approvesBills ? ': on this yacht the captain also approves To Pay bills' : '';
  return {
    who: `${name} · ${roleWord(role).toLowerCase()}`,
    text: `${abilityList(on)} ${on.length > 1 ? 'are' : 'is'} switched on${bills}.`,
  };
}

export function switchSentences(people: readonly MatrixPerson[]): Note[] {
  const notes: Note[] = [];
  let lastHeads: Ability[] = [];
  for (const person of people) {
    const { name, role, dept, lead, switched, abilities } = person;
    // A switch can also take an ability away, so it is named only if the person has the ability as
    // well.
    const on = MATRIX_ABILITIES.filter((ability) => switched.includes(ability) && abilities.includes(ability));
    if (role === 'crew' && dept && lead) {
      notes.push({ who: `${name} · ${dept}, head of department`, text: headText(person, on, lastHeads) });
      // Also set when `on` is empty, so the head after one without switches is written out in
      // full.
      lastHeads = on;
    } else if (on.length > 0) {
      notes.push(switchedNote(person, on));
    }
  }
  const owner = people.find(({ role }) => role === 'owner');
  if (owner?.abilities.includes('budget.approve')) {
    const text = 'Approve the budget is the owner’s; a manager gets it only by switch.';
    notes.push({ who: `${owner.name} · owner`, text });
  }
  return notes;
}
