/** Follows the feature switch of the second budget engine, on which a company's tabs depend. */

import { tabsChanged } from '#pages/companies/known';
import { bridge } from '#pages/kit/bridge';
import { setBudgetV2Switch } from '#pages/navigation/tab-switches';

let budgetFlag = false;

export function initBudgetSwitch(): void {
  setBudgetV2Switch(() => budgetFlag);
  bridge.onFeaturesChanged(readFlag);
}

export async function readFlag(): Promise<void> {
  const switches = await bridge.featureFlags().catch(() => null);
  const isOn = switches?.budget_v2 === true;
  if (isOn === budgetFlag) return;
  budgetFlag = isOn;
  await tabsChanged();
}
