/** Aurelia's people who are out of the ordinary: one invited, one suspended, and one with a switch. */
import type { Sandbox } from '#sandbox/sandbox';
import { now } from '#shared/clock';
import { DAY_MS } from '#shared/days';
import { DEMO_COMPANIES, DEMO_PEOPLE } from './people';

const INVITED = { name: 'Noor Haddad', email: 'noor@aurelia.example', password: 'not chosen yet' };
const SUSPENDED = { name: 'Jonas Lindqvist', email: 'jonas@aurelia.example', password: DEMO_PEOPLE.crew.password };

/**
 * Runs after seedPeople, because the accountant's membership is looked up here and not created.
 * The empty list means that this seed has nothing to tell about signing in.
 */
export function seedNewcomers({ network: { directory, members } }: Sandbox): string[] {
  const { aurelia } = DEMO_COMPANIES;
  const changed_by = DEMO_PEOPLE.manager.name;
  const daysAgo = (days: number) => new Date(now() - days * DAY_MS).toISOString();

  const invited = directory.addMember(directory.addPerson(INVITED), aurelia, 'crew', 'Second stewardess');
  // The second argument says whether the member is suspended: false here, true for the deckhand
  // below.
  members.store(invited, false, { since: daysAgo(3), invitedAt: daysAgo(3) });

  const suspended = directory.addMember(directory.addPerson(SUSPENDED), aurelia, 'crew', 'Relief deckhand');
  members.store(suspended, true, { since: daysAgo(240), changed_by, updated_at: daysAgo(40) });

  const accountant = directory.membership(DEMO_PEOPLE.accountant, aurelia);
  const switches = { 'access_register.read': true };
  // The membership found is spread first, so that whatever else it holds stays as it was. Switches
  // are replaced as a whole, not merged.
  members.store({ ...accountant, switches }, false, { changed_by, updated_at: daysAgo(12) });
  return [];
}
