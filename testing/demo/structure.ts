/*
 * Records who owns and who manages the demo's companies, and what one of them holds. Each relation
 * is saved under the company it starts from, the holding or the manager, and points at its target.
 * Both kinds carry the same fields: an owner's has empty roles, a manager's a null share.
 */
import { DEMO_COMPANIES, type DemoCompanyName } from '#sandbox/demo/people';
import { addMonths, localDay } from '#shared/days';
import type { Visit } from './visit';

/** These companies are on nobody's Mac. */
const OUTSIDE = { toMc: null, toUid: '7d1b52c4-90ae-4f63-b1d8-3c5e2a6f8e17', toLabel: 'Calypso Blue Charters Ltd' };
/**
 * It has no uid either, so the label alone tells which company is meant.
 */
const BERTH_OWNER = { toMc: null, toUid: null, toLabel: 'Sainte-Claire Berths SCI' };

/** Halcyon owns the two yachts' companies and a share of a third, and Meridian manages them. Aurelia holds a tender and a car. */
export async function recordStructure({ bridge, mcIdOf }: Visit): Promise<void> {
  // A company that the app does have is pointed at by its local id as well as its uid.
  const to = (company: DemoCompanyName) => {
    const { uid, name } = DEMO_COMPANIES[company];
    return { toMc: mcIdOf(company), toUid: uid, toLabel: name };
  };
  const owned = [
    { ...to('aurelia'), shareBp: 10_000 },
    { ...to('boreas'), shareBp: 6000 },
    { ...BERTH_OWNER, shareBp: 2500 },
  ];
  for (const link of owned) {
    await bridge.recordsSave(mcIdOf('holding'), 'relation', { body: { kind: 'owns', ...link, roles: [] } });
  }
  const managed = [
    { ...to('aurelia'), roles: ['ism', 'technical', 'crew', 'accounting'] },
    { ...to('boreas'), roles: ['technical', 'accounting'] },
    { ...OUTSIDE, roles: ['crew'] },
  ];
  for (const link of managed) {
    await bridge.recordsSave(mcIdOf('management'), 'relation', { body: { kind: 'manages', ...link, shareBp: null } });
  }
  // Values are in cents, so 16_800_000 is 168,000 euros. The purchase dates are counted back from
  // today, which keeps the assets' ages the same whenever the demo is made.
  const assets = [
    {
      category: 'tender',
      name: 'Limousine tender, 7.2 m',
      identifier: 'MT-KRM72014C323',
      valueCents: 16_800_000,
      currency: 'EUR',
      acquiredOn: addMonths(localDay(), -31),
      notes: 'Stowed in the aft garage. Insured under the yacht’s hull policy.',
    },
    {
      category: 'vehicle',
      name: 'Crew car',
      identifier: 'LK23 XRT',
      valueCents: 3_450_000,
      currency: 'GBP',
      acquiredOn: addMonths(localDay(), -17),
      notes: null,
    },
  ];
  for (const body of assets) await bridge.recordsSave(mcIdOf('aurelia'), 'asset', { body });
}
