/** A company route that the real service lacks, for tests of signing, abilities and downloads as such. */
import type { NeededAbility } from '#shared/abilities';
import type { CompanyCall, Network } from './network';

interface Probe {
  need: NeededAbility;
  answer(call: CompanyCall): unknown;
}

export function probeRoutes(network: Network): Probe {
  const probe: Probe = { need: 'member', answer: ({ body }) => body };
  for (const method of ['GET', 'POST'] as const) {
    network.companyRoute(method, 'probe', 'member', (call) =>
      probe.answer(network.inCompany(call, call.company.uid, probe.need)),
    );
  }
  return probe;
}
