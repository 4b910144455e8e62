/** Suspending, reactivating and removing a person. */
import { confirmSheet } from '#pages/kit/sheets/ask';
import { toast } from '#pages/kit/toast';
import { type PeopleContext, peopleCall } from '../context';
import type { Member } from '../members';
import { namesOf, settle } from './change';

function tellRefusal(sentence: string | null): void {
  if (sentence) toast(sentence, { tone: 'error' });
}

export function suspendLabel({ status }: Member): string {
  return status === 'suspended' ? 'Reactivate' : 'Suspend';
}

export async function toggleSuspended(context: PeopleContext, member: Member): Promise<void> {
  const { name, first } = namesOf(member);
  const suspends = member.status !== 'suspended';
  const question = {
    title: `Suspend ${name}?`,
    message: `${first} keeps the account but can’t open ${context.company} until reactivated. Their Mac keeps a frozen read-only copy.`,
    confirmLabel: 'Suspend',
    danger: true,
  };
  if (suspends && !(await confirmSheet(question))) return;
  const answer = await peopleCall('update', member.membershipUid, { status: suspends ? 'suspended' : 'active' });
  tellRefusal(settle(context, answer, suspends ? `${first} suspended` : `${first} reactivated`));
}

export async function removeMember(context: PeopleContext, member: Member): Promise<void> {
  const { company } = context;
  const { name, first } = namesOf(member);
  const confirmed = await confirmSheet({
    title: `Remove ${name} from ${company}?`,
    message: `${first} no longer sees ${company}. The Tolvik UID, emails and the history of what they did here stay; their Mac keeps a frozen read-only copy with the bank sign-in removed.`,
    confirmLabel: 'Remove',
    danger: true,
  });
  if (!confirmed) return;
  tellRefusal(settle(context, await peopleCall('end', member.membershipUid), `${first} removed from ${company}`));
}
