/*
 * Opens the sheet that changes a person's role and title. Picking a role keeps it in a local
 * variable and looks up two warnings: who could give the old role back, and which cash boxes must
 * be handed over first. Submitting sends just the fields that differ, and `settle` then reloads
 * the list or hands back the refusal.
 */
import { Info } from 'lucide';
import { chip } from '#pages/kit/chip';
import { radioGroup } from '#pages/kit/choice';
import { fill } from '#pages/kit/el';
import { field, textInput } from '#pages/kit/field';
import { formSheet } from '#pages/kit/sheets/form';
import { muted } from '#pages/kit/text';
import { ROLES, roleDefaults } from '#shared/abilities';
import { withArticle } from '#shared/activity-words';
import { roleWord } from '#shared/role-words';
import { joinPresent, plural } from '#shared/text';
import { type PeopleContext, peopleCall } from '../context';
import type { Member } from '../members';
import { iconNote } from '../parts';
import { assignableRoles, differing, roleLabel, roleSummary } from '../roles';
import { cashToHandOver, namesOf, recordedNote, settle, whoRestores } from './change';

export function openChangeRole(context: PeopleContext, member: Member): void {
  const { name, first } = namesOf(member);
  const assignable = assignableRoles(context.abilities);
  const choices = ROLES.map((value) => {
    // The present role stays selectable even where the viewer couldn't assign it, so they can go
    // back to it after trying another, or change the title alone.
    const disabled = value !== member.role && !assignable.includes(value);
    const end = disabled && chip('Needs abilities you don’t have');
    return { value, label: roleLabel(value), hint: roleSummary(value), disabled, end };
  });
  let role = member.role;
  const notes = muted();
  const choose = async (chosen: string) => {
    role = chosen;
    // The old notes speak of the previous pick, so they go before the new look-ups start.
    fill(notes);
    // A role that keeps cash by default needs no handover, so the cash book isn't read for it.
    const [givers, handOver] = await Promise.all([
      whoRestores(context, member, chosen),
      roleDefaults(chosen).includes('cash.keep') ? '' : cashToHandOver(context, member),
    ]);
    const wayBack = givers && `Only ${givers} can make ${first} ${formerly} again.`;
    // Answers can arrive out of order. After picking captain and then crew, a late answer for
    // captain finds `role` at crew and is dropped.
    if (role === chosen) fill(notes, joinPresent([wayBack, handOver], ' '));
  };
  // `choose` reads this constant although it stands above it, so it must be set before the radio
  // group can call back.
  const formerly = withArticle(roleWord(member.role).toLowerCase());
  const roles = radioGroup<string>(choices, { label: 'Role', value: role, onChange: choose });
  const titleInput = textInput({ value: member.title ?? '', placeholder: 'Title (optional)' });
  const switches = differing(member).length;
  const staying = `${plural(switches, 'switch stays', 'switches stay')} set for ${first} after the change — open Switches to review.`;

  formSheet({
    eyebrow: `Role · ${context.company}`,
    title: `Change ${first}’s role`,
    note: joinPresent([`${name} on ${context.company}`, `now ${roleLabel(member.role)}`, member.title]),
    width: 540,
    body: [roles, notes, field('Title', titleInput), switches > 0 && iconNote(Info, staying)],
    aside: recordedNote(),
    onSubmit: async () => {
      const title = titleInput.value.trim() || null;
      // A blank title counts as null. Changing just the title from null to 'Bosun' gives { title:
      // 'Bosun' }, with no role in the patch.
      const patch = { ...(role !== member.role && { role }), ...(title !== member.title && { title }) };
      // With nothing changed no call is made, and the answer is null, as it is after a successful
      // save.
      if (Object.keys(patch).length === 0) return null;
      return settle(context, await peopleCall('update', member.membershipUid, patch), 'Saved');
    },
  });
}
