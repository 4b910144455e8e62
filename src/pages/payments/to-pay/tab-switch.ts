/** Which companies have To Pay. There it takes the place of Payments, and Records that of Documents. */

import { tabsChanged } from '#pages/companies/roster';
import { bridge } from '#pages/kit/bridge';
import { coalesced } from '#pages/kit/lifetime';
import { uiLog } from '#pages/kit/ui-log';
import { getRoute, navigate, onRoute, type Route } from '#pages/navigation/routes';
import { isCompanyRow } from '#pages/navigation/routes/roster';
import { setToPaySwitch } from '#pages/navigation/tab-switches';
import { errorText } from '#shared/errors';

let flagOn = false;
const companyOn = new Map<number, boolean>();

/** The core tells of each company as it hears of it, so a notice during a refresh earns one more. */
export const readToPaySwitches = coalesced(refresh);

export function initToPaySwitches(): void {
  setToPaySwitch(toPayOnFor);
  bridge.onFeaturesChanged(readToPaySwitches);
  bridge.onBillsChanged(readToPaySwitches);
  onRoute((route) => {
    const module = successorOf(route);
    if (module && route === getRoute()) navigate({ ...route, module }, 'event');
  });
}

function toPayOnFor(company: number | null): boolean {
  return flagOn && company !== null && companyOn.get(company) === true;
}

function successorOf({ mcId, module, params }: Route): string | null {
  if (!toPayOnFor(mcId)) return null;
  if (module === 'payments') return 'topay';
  return module === 'documents' && params?.tab !== 'card' ? 'records' : null;
}

async function refresh(): Promise<void> {
  const switches = await bridge.featureFlags().catch(() => null);
  const wasOn = flagOn;
  flagOn = switches?.to_pay === true;
  let hasChanged = flagOn !== wasOn;
  for (const { mcId, on } of flagOn ? await readSwitches() : []) {
    if (on === null || on === companyOn.get(mcId)) continue;
    companyOn.set(mcId, on);
    hasChanged = true;
  }
  if (hasChanged) await tabsChanged();
}

/** The core asks the service in the order given, so the company on screen goes first. */
async function readSwitches(): ReturnType<typeof bridge.toPaySwitches> {
  const clients = await bridge.listManagedClients().catch(() => []);
  const companies = clients.filter(isCompanyRow).map(({ id }) => id);
  if (companies.length === 0) return [];
  const shown = getRoute().mcId;
  companies.sort((one, other) => Number(other === shown) - Number(one === shown));
  return bridge.toPaySwitches(companies).catch((error) => {
    uiLog('to-pay', `the To Pay summary was not read — ${errorText(error) || 'no answer'}`);
    return [];
  });
}
