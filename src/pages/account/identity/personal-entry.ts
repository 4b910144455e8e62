/** The way to the person's own personal account, from the account menu and from an empty sidebar. */

import { myPersonalCompany, personalOn, reloadPersonalState } from '#pages/companies/personal-state';
import { bridge } from '#pages/kit/bridge';
import { ipcErrorText } from '#pages/kit/format';
import { raisePageEvent } from '#pages/kit/page-events';
import { toast } from '#pages/kit/toast';
import { uiLog } from '#pages/kit/ui-log';
import { navigate } from '#pages/navigation/routes';
import { sleep } from '#shared/clock';
import { idOrNull, record, text } from '#shared/values';
import { MY_PERSONAL_ACCOUNT, openOffer, type PersonalOffer } from './personal-model';

const NOT_SWITCHED_ON = 2840;
/** Time for the sidebar and the routes to learn of the new company. */
const ROSTER_RELOAD_MS = 300;

let sidebar: { offer: PersonalOffer | null } | null = null;

export async function personalEntry(): Promise<PersonalOffer | null> {
  if (myPersonalCompany() !== null) return { show: true, label: MY_PERSONAL_ACCOUNT, existingUid: null };
  if (!personalOn()) return null;
  const answer = await bridge.personalCall('home').catch(() => null);
  const offer = answer?.ok ? openOffer(answer.data) : null;
  return offer?.show ? offer : null;
}

/** The sidebar is painted often and cannot wait, so it asks once and is called back when there is an offer. */
export function sidebarOffer(onOffer: () => void): PersonalOffer | null {
  if (!personalOn()) return null;
  if (!sidebar) {
    sidebar = { offer: null };
    void personalEntry().then((offer) => {
      sidebar = { offer };
      if (offer) onOffer();
    });
  }
  return sidebar.offer;
}

export async function openMyPersonalAccount(): Promise<void> {
  const here = myPersonalCompany();
  if (here !== null) return openDashboard(here);
  toast('Opening your personal account…');
  const answer = await bridge
    .personalCall('open')
    .catch((error) => ({ ok: false, error: ipcErrorText(error, 'No answer'), code: null }) as const);
  if (!answer.ok) {
    if (answer.code !== NOT_SWITCHED_ON) uiLog('personal', `open — ${answer.error}`);
    return toast(answer.error, { tone: 'error' });
  }
  await reloadPersonalState();
  raisePageEvent('tc:roster-changed');
  const { personal, created, managedClientId } = record(answer.data);
  const name = text(record(personal).name);
  toast(created ? `Your personal account is open — ${name}` : `Your personal account is ${name}`);
  const opened = idOrNull(managedClientId) ?? myPersonalCompany();
  if (opened === null) return;
  await sleep(ROSTER_RELOAD_MS);
  openDashboard(opened);
}

function openDashboard(mcId: number): void {
  navigate({ mcId, module: 'dashboard' });
}
