/** Signed-in cores, by the real sign-in against the sandbox's demo people. */
import { markHistoryEmpty } from '#core/sharing/arrival';
import { DEMO_COMPANIES, type DemoCompanyName, type DemoPersonName, seedPeople } from '#sandbox/demo/people';
import type { Sandbox } from '#sandbox/sandbox';
import { type CoreOptions, startCore, type TestCore } from './core';
import { type SignedInCompanies, signIn } from './password-sign-in';

export { type SignedInCompanies, signIn };

interface SignedInOptions extends CoreOptions {
  /** The manager unless given. */
  as?: DemoPersonName;
  /** The demo companies that exist; all unless given. `mcId` is then the first one's. */
  companies?: DemoCompanyName[];
  /** Changes the sandbox after the demo people are added and before the sign-in. */
  prepare?(sandbox: Sandbox): unknown;
}

export type SignedInCore = TestCore & SignedInCompanies;

/** A core on which a demo person has signed in and their companies have arrived. */
export async function startSignedIn({
  as,
  companies,
  prepare,
  ...options
}: SignedInOptions = {}): Promise<SignedInCore> {
  const core = await startCore(options);
  seedPeople(core.sandbox, companies);
  await prepare?.(core.sandbox);
  const { mcIdOf } = await signIn(core, core.sandbox, as);
  await core.clock.settle();
  // Without the jobs nobody asks the vault for what came before.
  if (!options.jobs) for (const { uid } of Object.values(DEMO_COMPANIES)) markHistoryEmpty(uid);
  return Object.assign(core, { mcId: mcIdOf(companies?.[0] ?? 'aurelia'), mcIdOf });
}
