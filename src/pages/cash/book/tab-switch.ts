/** Which companies have a cash book. */

import { tabsChanged } from '#pages/companies/roster';
import { bridge } from '#pages/kit/bridge';
import { coalesced } from '#pages/kit/lifetime';
import { getRoute, navigate } from '#pages/navigation/routes';
import { setCashSwitch } from '#pages/navigation/tab-switches';
import { isOneOf } from '#shared/values';

/** The core answers none while the feature is off. */
let switches: Partial<Record<number, boolean>> = {};

function cashOnFor(company: number | null): boolean {
  // A company missing from the answer counts as off, as does a route without a company.
  return company !== null && switches[company] === true;
}

export const readCashSwitches = coalesced(async () => {
  const before = switches;
  switches = await bridge.cashSwitches().catch(() => ({}));
  // Each answer is a new object, so the two are compared as text; an equal one leaves the tabs and
  // the page alone.
  if (JSON.stringify(switches) === JSON.stringify(before)) return;
  await tabsChanged().catch(() => null);
  const route = getRoute();
  // `before` holds the old answer and cashOnFor reads the new one, so this is true just when the
  // company on screen was switched.
  const hasTurned = route.mcId !== null && cashOnFor(route.mcId) !== (before[route.mcId] === true);
  if (hasTurned && isOneOf(route.module, ['bank', 'cash'])) navigate({ ...route }, 'event');
});

export function initCashSwitches(): void {
  setCashSwitch(cashOnFor);
  bridge.onFeaturesChanged(readCashSwitches);
  bridge.onCashChanged(readCashSwitches);
}
