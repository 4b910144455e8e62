/** The counts beside the tabs of the company on screen. */
import { bridge } from '#pages/kit/bridge';
import { coalesced } from '#pages/kit/lifetime';
import { uiLog } from '#pages/kit/ui-log';
import { pageEdition } from '#pages/navigation/edition';
import { getRoute } from '#pages/navigation/routes';
import { arrivingNow } from '#pages/sync/first-launch';
import { errorText } from '#shared/errors';
import { badgesFor } from '../seats';
import { repaint } from './state';

/** Rose asks for action; grey is only to look at. */
export interface Badge {
  text: string;
  tone: 'rose' | 'grey';
}

type Badges = Partial<Record<string, Badge>>;

const badges = new Map<number, Badges>();

export function badgeOf(company: number, tab: string): Badge | undefined {
  return badges.get(company)?.[tab];
}

export const refreshBadges = coalesced(async () => {
  const company = getRoute().mcId;
  if (company === null) return;
  const loaded = await loadBadges(company);
  if (JSON.stringify(loaded) === JSON.stringify(badges.get(company) ?? {})) return;
  badges.set(company, loaded);
  repaint();
});

async function loadBadges(company: number): Promise<Badges> {
  const [needs, toPay] = await Promise.all([bridge.overviewNeeds(company).catch(() => null), readToPay(company)]);
  const served = badgesFor(company);
  const toPayCount = served ? toPay?.on !== false && served.to_pay : toPay?.on && toPay.counts?.open;
  const orders = pageEdition() !== 'lanternwick' && (await readOrders(company, served?.provisioning));
  return {
    payments: counted(needs?.paymentsWaiting, 'rose'),
    documents: counted(needs?.documentsToCheck, 'grey'),
    // Its documents come after its ledger, and none of them is to check before it is here.
    tax: arrivingNow(company) ? undefined : taxBadge(needs?.vatRun),
    topay: counted(toPayCount, 'rose'),
    provisioning: counted(orders, 'rose'),
  };
}

type VatRun = Record<'ended' | 'kept' | 'toConfirm', boolean> & { toCheck: number };

/** What the last quarter's run waits for: the documents to check, the VAT profile, and then to be kept. */
export function taxBadge(run?: VatRun | null): Badge | undefined {
  if (!run?.ended || run.kept) return undefined;
  return counted(run.toCheck, 'rose') ?? { text: run.toConfirm ? 'Confirm' : 'Ready', tone: 'rose' };
}

function counted(count: number | false | null | undefined, tone: Badge['tone']): Badge | undefined {
  return count && count > 0 ? { text: String(count), tone } : undefined;
}

/** The service counts only the orders to decide. */
async function readOrders(company: number, served?: number): Promise<number | undefined> {
  const waiting = await bridge.provWaiting(company).catch(() => null);
  if (!waiting) return served;
  const { decide, send, change } = waiting;
  return (served ?? decide.length) + send.length + change.length;
}

async function readToPay(company: number) {
  try {
    return (await bridge.toPaySummary([company], false))[0];
  } catch (error) {
    uiLog('to-pay', `the To Pay badge was not read — ${errorText(error) || 'no answer'}`, company);
    return undefined;
  }
}
