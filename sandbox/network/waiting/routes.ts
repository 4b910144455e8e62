/** The approvals inbox: what waits for each person in a company, and what was decided today. */
import type { badgeRoutes } from '../badges';
import { Books, type Office } from '../provisioning/books';
import { budgetCheckOf } from './budget-check';
import { decidedToday } from './decided';
import { waitingIn } from './items';

/**
 * Hooks the inbox into three places: the budget check on bills, the company route, and the badge
 * counter.
 */
export function waitingRoutes(office: Office, badges: ReturnType<typeof badgeRoutes>): void {
  const { network, pilot, bills } = office;
  bills.budgetChecks.push((bill) => budgetCheckOf(office, bill));

  network.companyRoute('GET', 'approvals', 'member', (call) => {
    pilot.requirePilot(call);
    // The books are opened for the calling person, because both halves of the answer depend on who
    // is looking.
    const books = new Books(office, call.company.uid, call.person.uid);
    return { ...waitingIn(books, call), ...decidedToday(books) };
  });

  badges.counters.push(({ company, can }, { person }) => {
    // Outside the pilot the badge simply has no approvals entry, where the route calls
    // requirePilot. Inside it, the number comes from the same waitingIn as the inbox, so the two
    // agree.
    if (!pilot.isOn(company.uid)) return {};
    return { approvals: waitingIn(new Books(office, company.uid, person.uid), { person, can }).count.decide };
  });
}
