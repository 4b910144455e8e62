/*
 * Opens the sheet that moves a person from this company to another one the viewer manages. The
 * targets come from the viewer's own access records, and picking one stores it and enables the
 * confirm button. The cash warning loads on its own and fills in when known. Submitting sends the
 * membership and the target company, and `settle` reports the result.
 */
import { Check, Clock } from 'lucide';
import type { AccessRecord } from '#core/identity/access';
import { chip } from '#pages/kit/chip';
import { radioGroup } from '#pages/kit/choice';
import { fill } from '#pages/kit/el';
import { part, stack } from '#pages/kit/layout';
import { formSheet } from '#pages/kit/sheets/form';
import { muted } from '#pages/kit/text';
import { nowIso } from '#shared/clock';
import { joinPresent } from '#shared/text';
import { type PeopleContext, peopleCall } from '../context';
import type { Member } from '../members';
import { iconNote } from '../parts';
import { differing, roleLabel } from '../roles';
import { dayLabel } from '../words';
import { cashToHandOver, namesOf, settle } from './change';

/**
 * Several company types share one wording. A type that isn't listed, or is null, reads 'Company'
 * in `choiceOf`.
 */
const KIND_WORDS = new Map([
  ['yacht_spv', 'Vessel'],
  ['vessel', 'Vessel'],
  ['shore_based', 'Shore-based'],
  ['shore', 'Shore-based'],
  ['holding', 'Holding'],
]);

/**
 * The admin view is tested before the role, so a record reached that way doesn't show a role even
 * if it carries one.
 */
function relationWords({ via, role }: AccessRecord): string {
  if (via === 'godmode') return 'Tolvik admin view';
  return role ? `you are ${roleLabel(role)}` : 'you have no role there';
}

function choiceOf(grant: AccessRecord) {
  // Both conditions must hold: the viewer is a member there and can administer it. A 'godmode'
  // record with `canAdmin` true is still shown as disabled.
  const disabled = grant.via !== 'member' || !grant.canAdmin;
  return {
    value: grant.companyUid,
    label: grant.companyName || grant.companyUid,
    hint: `${KIND_WORDS.get(grant.companyType ?? '') ?? 'Company'} · ${relationWords(grant)}`,
    disabled,
    end: disabled && chip('You don’t manage it'),
  };
}

export function openMove(context: PeopleContext, member: Member): void {
  const { company } = context;
  const { name, first } = namesOf(member);
  const role = roleLabel(member.role);
  // Records held through a key and frozen ones are left out altogether, unlike companies the
  // viewer merely doesn't manage, which `choiceOf` shows as disabled.
  const targets = context.elsewhere.filter(({ via, state }) => via !== 'key' && state !== 'frozen');
  let target: AccessRecord | undefined;
  const onChange = (uid: string) => {
    target = targets.find(({ companyUid }) => companyUid === uid);
    // `sheet` is declared further down, so this handler must not run before the sheet is made. It
    // runs on a pick, which needs the sheet on screen.
    sheet.confirm.disabled = false;
  };
  const choice =
    targets.length > 0
      ? radioGroup(targets.map(choiceOf), { label: 'Move to', onChange })
      : muted('No other company on this Mac to move to.');

  const cash = muted();
  // Not awaited, so the sheet opens without waiting for the cash book. A person who keeps no open
  // box leaves the line empty.
  void cashToHandOver(context, member).then((words) => fill(cash, words));

  const sheet = formSheet({
    eyebrow: `Move · ${name}`,
    title: `Move ${first} to another company`,
    note: `From ${joinPresent([company, role, member.title])}. The Tolvik UID, emails and history stay with ${first}.`,
    width: 560,
    body: [
      part('To', choice),
      stack(
        { gap: 2 },
        iconNote(Check, `Keeps the role (${role})`, member.title && ` and title (${member.title})`),
        iconNote(Check, `Keeps the switches (${differing(member).length || 'none'} differ from ${role})`),
        iconNote(
          Clock,
          `History is kept: ${company} (${dayLabel(member.since)} → ${dayLabel(nowIso())}), then the new company from today. You can move people between companies you manage.`,
        ),
      ),
      cash,
    ],
    aside: muted('Recorded on both companies’ access registers'),
    confirmLabel: `Move ${first}`,
    busyLabel: 'Moving…',
    onSubmit: async () => {
      // Without a target nothing is sent; the check also lets the lines below use `target` as
      // present.
      if (!target) return null;
      const answer = await peopleCall('move', member.membershipUid, target.companyUid);
      return settle(context, answer, `${first} moved to ${target.companyName || 'the other company'}`);
    },
  });
  // The button exists once the sheet does, so it is disabled here. With no targets there is no
  // radio group to enable it again, and it stays disabled.
  sheet.confirm.disabled = true;
}
