/** Follows the feature switch of the second budget engine, on which a company's tabs depend. */

import { tabsChanged } from '#pages/companies/roster';
import { bridge } from '#pages/kit/bridge';
import { setBudgetV2Switch } from '#pages/navigation/tab-switches';

let budgetFlag = false;

export function initBudgetSwitch(): void {
  setBudgetV2Switch(() => budgetFlag);
  bridge.onFeaturesChanged(readBudgetSwitch);
}

export async function readBudgetSwitch(): Promise<void> {
  const switches = await bridge.featureFlags().catch(() => null);
  const isOn = switches?.budget_v2 === true;
  if (isOn === budgetFlag) return;
  budgetFlag = isOn;
  await tabsChanged();
}
