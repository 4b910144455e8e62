/** Suspending, reactivating and removing a person. */
import { confirmSheet } from '#pages/kit/sheets/ask';
import { toast } from '#pages/kit/toast';
import { withArticle } from '#shared/activity-words';
import { roleWord } from '#shared/role-words';
import { type PeopleContext, peopleCall } from '../context';
import type { Member } from '../members';
import { cashToHandOver, namesOf, settle, whenKnown, whoRestores } from './change';

/**
 * Null comes from `settle` when the change went through and its own toast was shown, so there is
 * nothing to add.
 */
function tellRefusal(sentence: string | null): void {
  if (sentence) toast(sentence, { tone: 'error' });
}

export function suspendLabel({ status }: Member): string {
  return status === 'suspended' ? 'Reactivate' : 'Suspend';
}

/**
 * Any status other than 'suspended' leads to suspending. That is asked first, while reactivating
 * goes straight to the call.
 */
export async function toggleSuspended(context: PeopleContext, member: Member): Promise<void> {
  const { name, first } = namesOf(member);
  const suspends = member.status !== 'suspended';
  if (suspends) {
    const words = `${first} keeps the account but can’t open ${context.company} until reactivated. Their Mac keeps a frozen read-only copy.`;
    // The cash look-up starts here but isn't waited for, so the question opens at once and its
    // sentence is added when known.
    const message = [words, whenKnown(cashToHandOver(context, member))];
    if (!(await confirmSheet({ title: `Suspend ${name}?`, message, confirmLabel: 'Suspend', danger: true }))) return;
  }
  const answer = await peopleCall('update', member.membershipUid, { status: suspends ? 'suspended' : 'active' });
  tellRefusal(settle(context, answer, suspends ? `${first} suspended` : `${first} reactivated`));
}

/**
 * Both look-ups begin before the question and fill in while it is open. Confirming doesn't wait
 * for them, so a slow line can't hold up the removal.
 */
export async function removeMember(context: PeopleContext, member: Member): Promise<void> {
  const { company } = context;
  const { name, first } = namesOf(member);
  const role = withArticle(roleWord(member.role).toLowerCase());
  // Null as the chosen role stands for having none, so the names are those who could bring the
  // person back. Where `whoRestores` names nobody the text is empty, and `whenKnown` adds nothing.
  const wayBack = whoRestores(context, member, null).then((inviters) =>
    inviters ? `Only ${inviters} can invite ${role} again.` : '',
  );
  const confirmed = await confirmSheet({
    title: `Remove ${name} from ${company}?`,
    message: [
      `${first} no longer sees ${company}. The Tolvik UID, emails and the history of what they did here stay; their Mac keeps a frozen read-only copy with the bank sign-in removed.`,
      whenKnown(wayBack),
      whenKnown(cashToHandOver(context, member)),
    ],
    confirmLabel: 'Remove',
    danger: true,
  });
  // Up to this point the service has been asked for facts at most; the membership is ended after a
  // yes.
  if (!confirmed) return;
  tellRefusal(settle(context, await peopleCall('end', member.membershipUid), `${first} removed from ${company}`));
}
