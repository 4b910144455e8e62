/** The signed-in person's place in the company's To Pay: what they may do, and who does the rest. */
import { lockKnown } from '#core/budget/service-reports/lock';
import { type AccessRecord, accessOf } from '#core/identity/access';
import { type ConfirmationWay, status } from '#core/identity/payment-key';
import { currentPersonUid, loadSession, serverNow } from '#core/identity/session-store';
import { myDepartment } from '#core/provisioning/members';
import { zoneOf } from '#core/provisioning/state';
import type { Ability } from '#shared/abilities';
import { nowIso } from '#shared/clock';
import type { CompanyPerson } from '../../bills/client/people';
import type { ToPaySeat } from '../records';

const KIND_WORDS: Partial<Record<string, string>> = {
  yacht_spv: 'Vessel',
  vessel: 'Vessel',
  supplier: 'Supplier',
  shore_based: 'Management',
};

/** What a person may see and do in the company. With any change of it, what was read for them counts no more. */
export function viewerOf(primary: number): string {
  const { state, role, abilities = [] } = accessOf(primary) ?? {};
  return [currentPersonUid(), state, role, ...abilities.toSorted()].join(' ');
}

export function holds(access: AccessRecord | null, ability: Ability): boolean {
  return access?.abilities.includes(ability) ?? false;
}

function keyVia(): ConfirmationWay {
  try {
    return status().via;
  } catch {
    return 'passkey';
  }
}

/** The owner also may, but is not whom the others turn to. */
function colleagues(people: readonly CompanyPerson[], me: string | null): CompanyPerson[] {
  return people.filter(({ uid, role }) => uid !== me && role !== 'owner');
}

/** Of somebody of whom nothing is known. */
export function unknownSeat(): ToPaySeat {
  return {
    company: 'This company',
    companyKind: 'Company',
    me: { uid: null, name: 'You', role: null, dept: null, lead: false },
    canPay: false,
    canApprove: false,
    payerName: null,
    approverName: null,
    approverRole: null,
    tz: 'UTC',
    now: nowIso(),
    readAt: null,
    offline: true,
    mailAddress: null,
    keyVia: 'passkey',
  };
}

export async function seatOf(
  primary: number,
  people: readonly CompanyPerson[],
  mailAddress: string | null,
  lockRead: ReturnType<typeof lockKnown> | null = lockKnown(primary),
): Promise<ToPaySeat> {
  const access = accessOf(primary);
  const uid = currentPersonUid()?.toLowerCase() ?? null;
  const others = colleagues(people, uid);
  const approvers = others.filter(({ abilities }) => abilities.includes('payments.approve'));
  const approver = approvers.find(({ role }) => role === 'captain') ?? approvers[0];
  const pays = ({ abilities }: CompanyPerson) => abilities.includes('payments.execute');
  // The service may keep colleagues' abilities from whoever doesn't manage people.
  const areAbilitiesTold = people.length > 0 && people.every(({ abilities }) => abilities.length > 0);
  const lock = (await lockRead)?.lock;
  return {
    company: access?.companyName || 'This company',
    companyKind: KIND_WORDS[access?.companyType ?? ''] ?? 'Company',
    me: { uid, name: loadSession()?.person.name || 'You', role: access?.role ?? null, ...myDepartment(primary, uid) },
    lockedThrough: (lock?.locked && lock.through) || null,
    canPay: holds(access, 'payments.execute'),
    canApprove: holds(access, 'payments.approve'),
    payerName: others.find(pays)?.name ?? null,
    ...(areAbilitiesTold && !people.some(pays) && { hasNoPayer: true }),
    approverName: approver?.name ?? null,
    approverRole: approver?.role ?? null,
    tz: zoneOf(primary),
    // A new payee is payable 24 hours after the service first heard of them.
    now: new Date(serverNow()).toISOString(),
    readAt: nowIso(),
    offline: false,
    mailAddress,
    keyVia: keyVia(),
  };
}
