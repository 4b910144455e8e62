/** Suspending, reactivating and removing a person. */
import { orNull } from '#pages/kit/answers';
import { bridge } from '#pages/kit/bridge';
import { confirmSheet } from '#pages/kit/sheets/ask';
import { toast } from '#pages/kit/toast';
import { withArticle } from '#shared/activity-words';
import { withTimeout } from '#shared/async';
import { SECOND_MS } from '#shared/days';
import { roleWord } from '#shared/role-words';
import { type PeopleContext, peopleCall } from '../context';
import type { Member } from '../members';
import { namesOf, settle, whoRestores } from './change';

/** How long a question waits for what it would add. */
const FACTS_WAIT_MS = 2 * SECOND_MS;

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

/** Nobody on board can write in a box once its keeper has left. */
async function boxesKeptBy({ mcId }: PeopleContext, { person }: Member): Promise<string> {
  const read = await withTimeout(orNull(bridge.cashBook(mcId)), FACTS_WAIT_MS, () => null);
  const kept = read?.ok
    ? read.book.boxes.filter(({ status, keeper }) => status === 'open' && keeper === person.uid)
    : [];
  return kept.map(({ name }) => `“${name}”`).join(' and ');
}

export async function removeMember(context: PeopleContext, member: Member): Promise<void> {
  const { company } = context;
  const { name, first } = namesOf(member);
  const [boxes, inviters] = await Promise.all([
    member.person.uid ? boxesKeptBy(context, member) : '',
    withTimeout(whoRestores(context, member, null), FACTS_WAIT_MS, () => null),
  ]);
  const role = withArticle(roleWord(member.role).toLowerCase());
  const wayBack = inviters ? ` Only ${inviters} can invite ${role} again.` : '';
  const handOver = boxes && ` ${first} still keeps the cash in ${boxes}: hand it over first.`;
  const confirmed = await confirmSheet({
    title: `Remove ${name} from ${company}?`,
    message: `${first} no longer sees ${company}. The Tolvik UID, emails and the history of what they did here stay; their Mac keeps a frozen read-only copy with the bank sign-in removed.${wayBack}${handOver}`,
    confirmLabel: 'Remove',
    danger: true,
  });
  if (!confirmed) return;
  tellRefusal(settle(context, await peopleCall('end', member.membershipUid), `${first} removed from ${company}`));
}
