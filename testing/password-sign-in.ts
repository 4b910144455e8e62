/** The sign-in through a bridge alone, apart from the harness so that a journey need not load the core. */
import type { BridgeOperations } from '#bridge/page-bridge';
import { DEMO_COMPANIES, DEMO_PEOPLE, type DemoCompanyName, type DemoPersonName } from '#sandbox/demo/people';
import type { Sandbox } from '#sandbox/sandbox';

export interface SignedInCompanies {
  /** The primary managed client of the yacht Aurelia, in which every demo person has a role. */
  readonly mcId: number;
  mcIdOf(company: DemoCompanyName): number;
}

/** Signs a demo person in with password and code, on a core or on a second device. */
export async function signIn(
  { bridge }: { bridge: BridgeOperations },
  { network }: Sandbox,
  as: DemoPersonName = 'manager',
): Promise<SignedInCompanies> {
  const { email, uid } = DEMO_PEOPLE[as];
  const person = network.directory.person(uid);
  const started = await bridge.sessionStart(email, person.password);
  if (!started.ok) throw new Error(`The sign-in did not start: ${started.error}`);
  const code = started.method === 'email' ? network.codes.last(email) : person.authenticatorCode;
  const finished = await bridge.sessionVerify(started.challenge, code);
  if (!finished.ok) throw new Error(`The sign-in failed: ${finished.error}`);
  if (!finished.companies.ok) throw new Error(`The companies did not arrive: ${finished.companies.error}`);
  return companiesOn({ bridge }, as);
}

/** The companies of the person who is signed in. */
export async function companiesOn(
  { bridge }: { bridge: BridgeOperations },
  as: DemoPersonName = 'manager',
): Promise<SignedInCompanies> {
  const access = await bridge.accountAccessList();
  function mcIdOf(company: DemoCompanyName): number {
    const mcId = access.find(({ companyUid }) => companyUid === DEMO_COMPANIES[company].uid)?.managedClientId;
    if (!mcId) throw new Error(`The ${as} has no company "${company}" on this device.`);
    return mcId;
  }
  return {
    get mcId() {
      return mcIdOf('aurelia');
    },
    mcIdOf,
  };
}
