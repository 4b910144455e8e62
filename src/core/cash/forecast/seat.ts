/** What the signed-in person may do on a company's cash screens, and whom those screens name. */
import { perRun } from '#core/base/lifecycle';
import { peopleMatrix } from '#core/company/people-matrix';
import { accessOf } from '#core/identity/access';
import { isOnline } from '#core/network/installation';
import { peopleOf } from '#core/provisioning/members';
import { primaryOf } from '#core/store/companies';
import { get } from '#core/store/managed-clients';
import type { CashSeat } from '#shared/cash/forecast';
import { textOrNull } from '#shared/values';
import { storedCalls } from '../funding/requests';
import { companyOf } from './service';

type Names = Pick<CashSeat, 'manager' | 'owner'>;

/**
 * Names the service gave, by primary company, so that it is asked once for each and not at every
 * look at the screen.
 */
const heardNames = perRun(() => new Map<number, Names>());

function namesAmong(people: readonly { role?: unknown; name?: unknown }[]): Names {
  // Passes over a person of the wanted role who has no name, so that a later one with a name is
  // found.
  const nameOf = (wanted: string) => textOrNull(people.find(({ role, name }) => role === wanted && name)?.name);
  return { manager: nameOf('manager'), owner: nameOf('owner') };
}

/** The owner is the one who is asked for money, so neither prepares the asking nor sets its rules. */
export function seat(mcId: number): CashSeat {
  const primary = primaryOf(mcId);
  const access = accessOf(primary);
  const can = (ability: string) => access?.abilities.includes(ability) ?? false;
  // Without any access this is true, since nothing equals the excluded values. `can` is then false
  // for every ability, so both parts are needed to keep `prepare` and `rules` closed.
  const runsTheYacht = access?.role !== 'owner' && access?.via !== 'godmode' && access?.state !== 'frozen';
  return {
    read: can('budget.read') && can('txn.read'),
    prepare: runsTheYacht && can('budget.edit') && can('payments.execute'),
    rules: runsTheYacht && can('people.admin'),
    ...namesAmong([...peopleOf(primary).values()]),
    role: access?.role ?? null,
    yacht: access?.companyName || get(primary)?.label || 'the yacht',
    readOnly: false,
  };
}

async function namesAtService(primary: number): Promise<Names | undefined> {
  if (isOnline() && !heardNames().has(primary)) {
    const read = await peopleMatrix(primary).catch(() => null);
    // Only a good answer is remembered. After a failure the next call asks again, while an answer
    // that lacks a name is kept as it is.
    if (read?.ok) heardNames().set(primary, namesAmong(read.answer.people));
  }
  return heardNames().get(primary);
}

/**
 * Last resort for the owner's name: the first stored request addressed to a linked payer with a
 * name.
 */
function linkedPayer(mcId: number): string | null {
  const company = companyOf(mcId);
  return (company && storedCalls(company).find(({ to }) => to?.linked && to.name)?.to?.name) ?? null;
}

export async function seatNamed(mcId: number): Promise<CashSeat> {
  const own = seat(mcId);
  // Spares the service a request when the names held on this Mac suffice.
  if (own.manager && own.owner) return own;
  const heard = await namesAtService(primaryOf(mcId));
  // Each name is filled by itself, and a local one wins over the service's.
  return {
    ...own,
    manager: own.manager ?? heard?.manager ?? null,
    owner: own.owner ?? heard?.owner ?? linkedPayer(mcId),
  };
}
