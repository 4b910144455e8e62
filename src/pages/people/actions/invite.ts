/*
 * Opens the sheet that invites someone to the company by email, with a role and an optional title.
 * The form checks the shape of the address before anything is sent. The service's answer then
 * decides whether the closing words speak of a new account or of one that was linked, and `settle`
 * shows them or returns the refusal.
 */
import { Link, Mail } from 'lucide';
import { linkButton } from '#pages/kit/button';
import { field, fieldGrid, select, textInput } from '#pages/kit/field';
import { part } from '#pages/kit/layout';
import { formSheet } from '#pages/kit/sheets/form';
import { muted, strong } from '#pages/kit/text';
import { ROLES } from '#shared/abilities';
import { SERVICE_NAME } from '#shared/addresses';
import { hasEmailShape, joinPresent } from '#shared/text';
import { record } from '#shared/values';
import { type PeopleContext, peopleCall } from '../context';
import type { Member } from '../members';
import { iconNote } from '../parts';
import { openRoleGuide } from '../role-guide';
import { assignableRoles, otherGivers, roleLabel } from '../roles';
import { recordedNote, settle } from './change';

/**
 * Roles the viewer can't assign stay in the list, disabled and with the reason in their label, so
 * the viewer sees that they exist.
 */
function roleSelect(held: readonly string[]): HTMLSelectElement {
  const assignable = assignableRoles(held);
  const choices = ROLES.map((value) => {
    const disabled = !assignable.includes(value);
    return { value, disabled, label: `${roleLabel(value)}${disabled ? ' — needs abilities you don’t have' : ''}` };
  });
  // Crew is preselected where it can be assigned, else the first role that can. With nothing
  // assignable it falls back to crew, which is then a disabled choice.
  return select(choices, { value: assignable.includes('crew') ? 'crew' : (assignable[0] ?? 'crew') });
}

export function openInvite(context: PeopleContext, members: readonly Member[]): void {
  const { company, companyUid } = context;
  const address = textInput({ type: 'email', placeholder: 'name@example.com' });
  const role = roleSelect(context.abilities);
  const title = textInput({ placeholder: 'e.g. Deckhand, Chief Engineer' });

  // Expects an address already trimmed and checked by `onSubmit`. The role and title are read from
  // their fields at the moment of sending.
  async function send(email: string): Promise<string | null> {
    const answer = await peopleCall('invite', companyUid, {
      email,
      role: role.value,
      title: title.value.trim() || null,
    });
    // The data is looked at after `ok` is known to be true. Anything but an exact true in
    // `new_person` gives the 'Linked' words. A refused invitation gets those words here as well,
    // but `settle` returns the error before it would show them.
    const done =
      answer.ok && record(answer.data).new_person === true
        ? `Invited — ${email} gets an email to set a password`
        : `Linked — ${email} sees ${company} the next time they open Thistlecomb`;
    return settle(context, answer, done);
  }

  formSheet({
    eyebrow: `${company} · People`,
    title: `Invite to ${company}`,
    note: `They sign in with their own ${SERVICE_NAME} account and see only what their role allows.`,
    width: 540,
    body: [
      fieldGrid(2, field('Email', address, { wide: true }), field('Role', role), field('Title', title)),
      linkButton('What each role can see and do', openRoleGuide),
      iconNote(
        Mail,
        strong('New to Tolvik. '),
        `They get an email to set a password, then sign in and find ${company} waiting.`,
      ),
      part(
        'If the email already belongs to someone on Tolvik',
        iconNote(
          Link,
          `They are linked straight away, under the Tolvik UID they already have, and see ${company} the next time they open Thistlecomb. Nothing to accept.`,
        ),
      ),
      muted(
        joinPresent(
          [
            `You can invite with any role whose abilities you hold yourself on ${company}.`,
            otherGivers(context.abilities, members),
          ],
          ' ',
        ),
      ),
    ],
    aside: recordedNote(),
    confirmLabel: 'Send invitation',
    busyLabel: 'Sending…',
    onSubmit: () => {
      const email = address.value.trim();
      return hasEmailShape(email) ? send(email) : { error: 'Enter the email address the person uses.', field: address };
    },
  });
}
