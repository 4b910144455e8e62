/** How many things wait for a person in each of their companies. */
import { sumBy } from '#shared/collections';
import type { BadgeRow } from '#shared/seats';
import { hashHex } from './crypto';
import type { Grant, Network, PersonCall } from './network';

type Counts = Partial<Omit<BadgeRow, 'uid'>>;

export function badgeRoutes(network: Network) {
  /** Each family of routes adds its own share. */
  const counters: ((grant: Grant, call: PersonCall) => Counts)[] = [];

  // Adds up each name over the shares, and a name that a counter leaves out counts as zero. Shares
  // of { approvals: 2 } and { approvals: 1, to_pay: 4 } give approvals 3, to_pay 4 and zero for
  // the other two.
  function rowOf(grant: Grant, call: PersonCall): BadgeRow {
    // The list is read at each request, so a counter pushed after this function has returned still
    // counts.
    const shares = counters.map((count) => count(grant, call));
    const total = (name: keyof Counts): number => sumBy(shares, (share) => share[name] ?? 0);
    return {
      uid: grant.company.uid,
      approvals: total('approvals'),
      to_pay: total('to_pay'),
      provisioning: total('provisioning'),
      needs_you: total('needs_you'),
    };
  }

  network.personRoute('GET', 'badges', (call) => {
    // A grant without a membership yields an empty list, which flatMap drops.
    const companies = network.grantsOf(call).flatMap((grant) => (grant.membership ? rowOf(grant, call) : []));
    // Hashed over the finished rows, so a changed number or a changed order of companies gives a
    // new tag.
    const headers = { etag: `"${hashHex(JSON.stringify(companies)).slice(0, 16)}"` };
    if (call.headers.get('if-none-match') === headers.etag) return new Response(null, { status: 304, headers });
    return Response.json({ message: 'OK', data: { companies } }, { headers });
  });

  return { counters };
}
