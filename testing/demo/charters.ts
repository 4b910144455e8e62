import { TRADERS } from '#sandbox/demo/books/traders';
import { dayParts, localDay } from '#shared/days';
import type { Visit } from './visit';

const { auditor, charts, manager, marina, shipyard, telecom } = TRADERS;
/** What the yacht pays for herself also falls on her charters' days. */
const NOT_FOR_GUESTS = [
  ...[auditor, charts, manager, marina, shipyard, telecom].map(({ name }) => name),
  'Monthly account fee',
];

/** What was bought for the yacht's guests while they were aboard is paid from their advances. */
export async function chargeCharters({ bridge, clock, mcIdOf }: Visit): Promise<void> {
  const mcId = mcIdOf('aurelia');
  // The first look asks whether the company has this budget, and does not wait for the answer.
  await bridge.budget2State(mcId);
  await clock.settle();
  const { year } = dayParts(localDay());
  for (const fy of [year - 1, year]) {
    const { charters } = await bridge.budget2Charters(mcId, fy);
    for (const { period } of charters) {
      const costs = await bridge.budget2AdvanceCosts(mcId, fy, period.qzid);
      // An invoice says itself whether it was for the guests.
      const theirs = costs.filter(
        ({ target, on, what }) =>
          !target.startsWith('qz:bill:') &&
          period.starts_on <= on &&
          on <= period.ends_on &&
          !NOT_FOR_GUESTS.some((name) => what.startsWith(name)),
      );
      const targets = theirs.map(({ target }) => target);
      if (targets.length > 0) await bridge.budget2ChargeAdvance(mcId, fy, period.qzid, targets, true);
    }
  }
}
