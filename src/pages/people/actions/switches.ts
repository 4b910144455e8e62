/*
 * Opens the sheet where a person's abilities are switched on or off one by one. A working copy
 * holds what is shown as on; flipping a switch or resetting changes that copy and paints the table
 * anew. Nothing is sent until submit, when `switchChanges` compares the copy with the member and
 * yields the switches to store or take away.
 */
import { Lock } from 'lucide';
import { button } from '#pages/kit/button';
import { chip } from '#pages/kit/chip';
import { toggle } from '#pages/kit/choice';
import { el, flag } from '#pages/kit/el';
import { stack } from '#pages/kit/layout';
import { repaint } from '#pages/kit/redraw/repaint';
import { formSheet } from '#pages/kit/sheets/form';
import { table } from '#pages/kit/table';
import { muted, strong } from '#pages/kit/text';
import { ABILITIES, type AbilitySwitch, roleDefaults } from '#shared/abilities';
import { type PeopleContext, peopleCall } from '../context';
import type { Member } from '../members';
import { iconNote } from '../parts';
import { maySwitchOn, ONLY_YOUR_OWN, roleLabel } from '../roles';
import { namesOf, settle } from './change';
import { resetOf, switchChanges, type Working } from './switch-changes';

export function openSwitches(context: PeopleContext, member: Member): void {
  const { name, first } = namesOf(member);
  const role = roleLabel(member.role);
  const defaults = roleDefaults(member.role);
  const grid = el('div');
  // The set is a copy, so flipping switches leaves `member` untouched for the comparison on
  // submit. A reset replaces the whole object, so the functions below read `working` afresh and
  // must not hold on to an older one.
  let working: Working = { on: new Set(member.abilities), wasReset: false };
  // The measure is the role's defaults, not what the person had on opening. An ability that is on
  // but not a default differs, and so does a default that is off.
  const differs = ({ id }: AbilitySwitch) => working.on.has(id) !== defaults.includes(id);

  function switchOf({ id, label }: AbilitySwitch): HTMLElement {
    const checked = working.on.has(id);
    // The limit applies to giving something new. An ability the person had on opening can be
    // switched off and on again even if the viewer lacks it, and one that is on can be switched
    // off.
    const disabled = !checked && !member.abilities.includes(id) && !maySwitchOn(context.abilities, id);
    const onChange = (on: boolean) => {
      if (on) working.on.add(id);
      else working.on.delete(id);
      // The difference chip, the row's mark and the disabled state all depend on the set, so the
      // table is built again after a flip.
      paint();
    };
    const control = toggle(label, { checked, disabled, labelHidden: true, onChange });
    control.input.dataset.key = id;
    if (disabled) control.title = ONLY_YOUR_OWN;
    return control;
  }

  function paint(): void {
    const abilities = table<AbilitySwitch>({
      label: `Abilities of ${name}`,
      columns: [
        { title: 'Ability', wrap: true, cell: ({ label, hint }) => stack({ gap: 0 }, label, hint && muted(hint)) },
        { title: `${role} default`, cell: ({ id }) => muted(defaults.includes(id) ? 'On' : 'Off') },
        {
          title: 'Difference',
          titleHidden: true,
          width: 170,
          cell: (ability) => differs(ability) && chip(`differs from ${role}`, 'warn'),
        },
        { title: 'Switch', titleHidden: true, cell: switchOf },
      ],
      rows: ABILITIES,
      rowAttributes: (ability) => ({ 'data-differs': flag(differs(ability)) }),
      dense: true,
    });
    repaint(grid, abilities);
  }

  function reset(): void {
    // `wasReset` stays true through later flips, as they change just the set. It matters on
    // submit: a stored 'off' for an ability that is off by default is taken away after a reset,
    // but left stored without one.
    working = resetOf(member);
    paint();
  }

  paint();
  const sheet = formSheet({
    eyebrow: `Switches · ${context.company}`,
    title: `What ${name} can do here`,
    note: [
      'The role is ',
      strong(role),
      `. The switches start from the role; change one only for ${first}, and it is marked.`,
    ],
    width: 680,
    body: [
      grid,
      iconNote(Lock, `${ONLY_YOUR_OWN}. A company always keeps at least one person who can administer people.`),
    ],
    aside: button(`Reset to ${role} defaults`, { kind: 'quiet', onClick: reset }),
    onSubmit: async () => {
      const switches = switchChanges(member, working);
      // Flipping a switch and flipping it back leaves no change, so no call is made and null is
      // returned, as after a successful save.
      if (switches.length === 0) return null;
      return settle(context, await peopleCall('update', member.membershipUid, { switches }), 'Switches saved');
    },
  });
  sheet.card.classList.add('pp-switches');
}
