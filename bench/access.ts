/** The check of an ability, which nearly every operation makes. It should cost little more than reading its row. */
import { randomUUID } from 'node:crypto';
import { applyGrants } from '#core/company/roster/grants';
import { listedMemberships } from '#core/company/roster/listed';
import { canAct } from '#core/identity/access';
import { rowOfCompany } from '#core/identity/access-rows';
import { newDeviceKey } from '#core/identity/device-key';
import { finishSignIn } from '#core/sign-in/session';
import { roleDefaults } from '#shared/abilities';
import { range } from '#shared/collections';
import { runCore } from '#testing/core-run';
import { type Benchmark, measure } from './frame/measure';

const COMPANIES = 100;
const CHECKS = 10_000;

export const run: Benchmark = async (folder) => {
  const core = await runCore(folder, { jobs: false });
  core.host.machine.online = false;
  const personUid = randomUUID();
  await finishSignIn({ token: 'token', person: { uid: personUid } }, newDeviceKey().pkcs8);
  const memberships = range(COMPANIES).map(() => ({
    company: { uid: randomUUID() },
    abilities: roleDefaults('manager'),
  }));
  applyGrants(personUid, listedMemberships({ memberships }), []);
  const uid = memberships.at(-1)?.company.uid ?? '';

  const figure = {
    name: '10,000 checks among 100 companies',
    value: await measure(() => range(CHECKS).map(() => canAct(COMPANIES, 'docs.add'))),
    floor: { name: 'reading the row', value: await measure(() => range(CHECKS).map(() => rowOfCompany(uid))) },
  };
  await core.stop();
  return [figure];
};
