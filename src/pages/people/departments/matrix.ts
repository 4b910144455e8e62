/** The people against their role, department and abilities. */
import { checkbox, type Tick } from '#pages/kit/choice';
import { type Content, el } from '#pages/kit/el';
import { select } from '#pages/kit/field';
import { muted } from '#pages/kit/text';
import { DEPARTMENTS } from '#shared/budget/heads';
import type { MatrixPerson } from '#shared/company/people';
import { roleWord } from '#shared/role-words';
import { maySwitchOn, ONLY_YOUR_OWN } from '../roles';
import { abilityState, type Edits, editAbility, editSeat, seatOf } from './edits';
import { columnTitle, departmentLabel, labelOf, MATRIX_ABILITIES } from './words';

/**
 * Builds the table with one column per person and rows for role, department, headship and each
 * ability. Cells show what the service last said with the waiting edits laid over it. A change is
 * written into the shared `edits` and then announced through `onEdit`; the cells do not update one
 * another. The caller has to build the table again from the same edits, which is how clearing a
 * department also clears and disables the head tick below it.
 */
export const SWITCH_HINT = 'Switch for this person (not the role’s default)';

const DEPARTMENT_CHOICES = [
  { value: '', label: '—' },
  ...DEPARTMENTS.map((value) => ({ value, label: departmentLabel(value) })),
];

/**
 * The cells change `edits` in place, so it must be the same object that the caller counts and
 * saves.
 */
interface Editing {
  edits: Edits;
  canAdmin: boolean;
  /** The viewer's own abilities here. */
  held: readonly string[];
  onEdit(): void;
}

export function switchDot(): HTMLElement {
  return el('span', { class: 'pp-dot', role: 'img', 'aria-label': 'switch for this person', title: SWITCH_HINT });
}

/**
 * The key joins the membership with the row, so it is unique to the cell and stays the same when
 * the table is built again.
 */
function tickBox(label: string, key: string, options: Parameters<typeof checkbox>[1]): Tick {
  const box = checkbox(label, { ...options, labelHidden: true });
  box.input.dataset.key = key;
  return box;
}

function departmentCell({ edits, canAdmin, onEdit }: Editing, person: MatrixPerson): Content {
  if (person.role !== 'crew' && person.role !== 'captain') return muted('—');
  return select<string>(DEPARTMENT_CHOICES, {
    label: `${person.name}’s department`,
    value: seatOf(edits, person).dept ?? '',
    // The department goes by the person's uid, which comes with the first sign-in.
    disabled: !canAdmin || !person.uid,
    attributes: { 'data-key': `${person.membership} department` },
    onChange: (dept) => {
      // The "—" choice has an empty value and is stored as null, which makes `editSeat` drop the
      // lead as well.
      editSeat(edits, person, { dept: dept || null });
      onEdit();
    },
  });
}

function headCell({ edits, canAdmin, onEdit }: Editing, person: MatrixPerson): Content {
  if (person.role !== 'crew') return muted('—');
  // The waiting seat counts here, not the saved one: a department chosen a moment ago already
  // allows the head tick before anything is saved.
  const seat = seatOf(edits, person);
  return tickBox(`${person.name} leads the department`, `${person.membership} head`, {
    checked: seat.lead,
    disabled: !canAdmin || seat.dept === null,
    onChange: (lead) => {
      editSeat(edits, person, { lead });
      onEdit();
    },
  });
}

/**
 * An ability that the person already has can be unticked and ticked again before Save, even when
 * the viewer could not newly give it: `isBeyond` needs it to be missing from the person's saved
 * abilities too.
 */
function abilityCell(editing: Editing, person: MatrixPerson, ability: string): Content {
  const { edits, canAdmin, held, onEdit } = editing;
  const { on, isSwitch } = abilityState(edits, person, ability);
  // The service would refuse it, and with it the person's other switches.
  const isBeyond = !on && !person.abilities.includes(ability) && !maySwitchOn(held, ability);
  const box = tickBox(`${person.name}: ${labelOf(ability)}`, `${person.membership} ${ability}`, {
    checked: on,
    disabled: !canAdmin || isBeyond,
    onChange: (wanted) => {
      editAbility(edits, person, ability, wanted);
      onEdit();
    },
  });
  // Without `canAdmin` every box is disabled anyway, so the reason is given just to those who
  // could otherwise tick it.
  if (canAdmin && isBeyond) box.title = ONLY_YOUR_OWN;
  if (isSwitch) box.append(switchDot());
  return [box, ability === 'budget.approve' && person.role === 'manager' && !on && el('small', {}, 'by switch')];
}

export function matrixTable(people: readonly MatrixPerson[], editing: Editing): HTMLElement {
  // Heads and cells all map over the same `people`, which keeps each cell under its person.
  const line = (title: string, cell: (person: MatrixPerson) => Content) =>
    el('tr', {}, el('th', { scope: 'row' }, title), ...people.map((person) => el('td', {}, cell(person))));
  const heads = people.map((person) => el('th', { scope: 'col', title: person.name }, columnTitle(person, people)));
  // One more than the people, for the column of row titles: six people need a span of seven.
  const section = el('td', { colspan: people.length + 1 }, 'Abilities · role default, or a switch for this person');
  return el(
    'table',
    { class: 'k-table pp-matrix', 'data-dense': '', 'aria-label': 'Departments and abilities' },
    el('thead', {}, el('tr', {}, el('th', { scope: 'col' }, 'Ability'), heads)),
    el(
      'tbody',
      {},
      line('Role', ({ role }) => muted(roleWord(role))),
      line('Department', (person) => departmentCell(editing, person)),
      line('Head of department', (person) => headCell(editing, person)),
      el('tr', { class: 'k-table-group' }, section),
      MATRIX_ABILITIES.map((ability) => line(labelOf(ability), (person) => abilityCell(editing, person, ability))),
    ),
  );
}
