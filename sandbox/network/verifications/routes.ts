/** A company's identity and company checks. */
import { uniqueBy } from '#shared/collections';
import type { Verification } from '#shared/company/verification';
import { text, trimmedOrNull } from '#shared/values';
import type { Cards } from '../company-card/cards';
import type { CompanyCall, Network } from '../network';
import { refuse, requiredText } from '../refusals';
import { type Check, Checks } from './checks';

/**
 * Lets a company start, look up and follow its checks, all of them held in one `Checks` instance
 * that is also handed back to the caller. Routes that start a check are registered through
 * `billed`, which first asks whether the provider is set up for that kind. Company and identity
 * checks are reused while they stand, whereas searches, look-ups and screenings add a new check
 * each time. A registry check takes two calls: a search, then a selection from its candidates.
 */
const isStanding = ({ record }: Check) => record.state === 'started' || record.state === 'approved';

export function verificationRoutes(network: Network, cards: Cards): Checks {
  const { directory } = network;
  const checks = new Checks(network, cards);

  function ofCompany({ company }: CompanyCall, kind: Check['kind']): Check[] {
    return checks.all().filter((check) => check.companyUid === company.uid && check.kind === kind);
  }

  /** A person's identity is checked once, and counts in every company. */
  function identityCheckOf(personUid: string): Check | undefined {
    // Looks across all companies and takes the newest, so a later check replaces an earlier one
    // that was declined or expired.
    return checks.all().findLast((check) => check.kind === 'kyc' && check.personUid === personUid);
  }

  // Only a member of the calling company can be named, which keeps an admin from starting checks
  // on people elsewhere.
  function memberNamed({ company, body }: CompanyCall): string {
    const membership = directory.findMembership(requiredText(body, 'person_uid'), company);
    return membership?.personUid ?? refuse(422, null, 'That person is not a member of this company.');
  }

  /** An open or approved check is handed back, so that no second one is billed. */
  function startIdentityCheck({ company, person }: CompanyCall, personUid: string, byEmail: boolean): Verification {
    const held = identityCheckOf(personUid);
    // A declined or expired check does not stand, so asking again opens a new one.
    const { record } =
      held && isStanding(held) ? held : checks.open({ kind: 'kyc', companyUid: company.uid, personUid }, person.name);
    // An approved check has no url any more, so nothing is marked as sent for it.
    if (byEmail && record.url) record.sent_to = directory.person(personUid).emails[0]?.email;
    return record;
  }

  // The flag is read on each request, not at registration, so switching a kind off takes effect at
  // once with a 503. Admin rights are needed unless the route asks for less.
  function billed(
    path: string,
    kind: keyof Checks['configured'],
    handler: (call: CompanyCall) => Verification,
    need: 'member' | 'people.admin' = 'people.admin',
  ): void {
    network.companyRoute('POST', `verifications/${path}`, need, (call) =>
      checks.configured[kind] ? handler(call) : refuse(503, null, 'The provider is not set up for this check.'),
    );
  }

  network.companyRoute('GET', 'verifications', 'people.admin', (call) => {
    const latest = (kind: Check['kind']) => ofCompany(call, kind).at(-1)?.record ?? null;
    // Newest first, so that `find` below gives each member's latest screening. Reversing in place
    // is harmless because `ofCompany` returns a fresh array.
    const screenings = ofCompany(call, 'aml').reverse();
    // Screenings of members are left out here, as they appear under `people`.
    const byName = screenings.flatMap(({ personUid, record }) => (personUid ? [] : [record]));
    return {
      configured: checks.configured,
      kyb: latest('kyb'),
      registry: latest('registry'),
      search: latest('registry_search'),
      screenings: uniqueBy(byName, ({ summary }) => summary?.person?.name?.toLowerCase()),
      people: directory.membersOf(call.company).map(({ personUid }) => ({
        person_uid: personUid,
        kyc: identityCheckOf(personUid)?.record ?? null,
        aml: screenings.find((check) => check.personUid === personUid)?.record ?? null,
      })),
    };
  });

  network.companyRoute('GET', 'verifications/me', 'member', ({ person }) => ({
    configured: { kyc: checks.configured.kyc },
    kyc: identityCheckOf(person.uid)?.record ?? null,
  }));

  network.companyRoute('POST', 'verifications/:id{[0-9]+}/refresh', 'people.admin', ({ company, param }) => {
    // Reading through `all` is the whole refresh: it finishes a due search or expires an old link
    // before the record is returned.
    const check = checks.all().find(({ record }) => record.id === Number(param('id')));
    // A member's check may have been started by another company, so membership opens it as well as
    // the company's own uid.
    const isMembers = check?.personUid && directory.findMembership(check.personUid, company);
    return check && (isMembers || check.companyUid === company.uid)
      ? check.record
      : refuse(422, null, 'No such check.');
  });

  billed('kyb', 'kyb', (call) => {
    const held = ofCompany(call, 'kyb').findLast(isStanding);
    return (held ?? checks.open({ kind: 'kyb', companyUid: call.company.uid }, call.person.name)).record;
  });
  // An admin's request is marked as sent by email unless `here` is true; a member's own request
  // below is marked only when `email` is true.
  billed('kyc', 'kyc', (call) => startIdentityCheck(call, memberNamed(call), call.body.here !== true));
  billed('kyc/me', 'kyc', (call) => startIdentityCheck(call, call.person.uid, call.body.email === true), 'member');

  billed('registry/search', 'registry', ({ company, person, body }) => {
    const [country, name, number] = [body.country, body.name, body.registration_number].map(trimmedOrNull);
    const query = {
      country: country ?? undefined,
      name: name ?? (number ? undefined : (company.legalName ?? company.name)),
      registration_number: number ?? undefined,
    };
    // The query in the summary is what marks this as a search for `all`, which adds the candidates
    // once the search time has passed.
    return checks.add({ kind: 'registry_search', companyUid: company.uid }, person.name, { summary: { query } }).record;
  });

  billed('registry/select', 'registry', (call) => {
    const { company, person, body } = call;
    const search = ofCompany(call, 'registry_search').find(({ record }) => record.id === body.search_id);
    // The candidate must come from this company's own finished search. Before it finishes there
    // are no candidates, so the selection is refused. After that, `3` picks the fourth register
    // entry.
    const isCandidate = search?.record.summary?.candidates?.some(({ id }) => id === body.candidate);
    const entry = isCandidate ? checks.register[Number(body.candidate)] : null;
    return checks.lookUp(company.uid, person.name, entry ?? refuse(422, null, 'The search found no such company.'));
  });

  billed('aml', 'aml', (call) => {
    const { company, person, body } = call;
    const personUid = body.person_uid ? memberNamed(call) : undefined;
    // A `person_uid` wins over both other forms: the member's name is taken from the directory,
    // and the name in the body is ignored.
    const outsider = body.entity === 'company' ? (company.legalName ?? company.name) : text(body.name);
    const name = personUid ? directory.person(personUid).name : outsider;
    return checks.screen(
      { companyUid: company.uid, personUid },
      person.name,
      name || refuse(422, null, 'Name someone.'),
    );
  });

  // A phone's browser ends here. The app's window closes before it loads.
  network.openRoute('GET', 'didit/done', () => new Response('The check is done. You can close this page.'));

  return checks;
}
