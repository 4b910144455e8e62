/** Which yachts have provisioning. */

import { onCompanies, tabsChanged } from '#pages/companies/roster';
import { bridge } from '#pages/kit/bridge';
import { coalesced } from '#pages/kit/lifetime';
import { setProvisioningSwitch } from '#pages/navigation/tab-switches';

let switches: Partial<Record<number, boolean>> = {};

export const readProvSwitches = coalesced(async () => {
  const before = JSON.stringify(switches);
  switches = await bridge.provSwitches().catch(() => ({}));
  if (JSON.stringify(switches) !== before) await tabsChanged().catch(() => null);
});

/** The first answer may come before the service was asked about a company; the seats change once it has said yes. */
export function initProvSwitches(): void {
  setProvisioningSwitch((company) => company !== null && switches[company] === true);
  bridge.onFeaturesChanged(readProvSwitches);
  bridge.onSeatsChanged(readProvSwitches);
  onCompanies(() => void readProvSwitches());
}
