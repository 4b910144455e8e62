/** The counts beside the tabs of the company on screen. */
import { bridge } from '#pages/kit/bridge';
import { coalesced } from '#pages/kit/lifetime';
import { uiLog } from '#pages/kit/surfaces/ui-log';
import { pageEdition } from '#pages/navigation/edition';
import { getRoute } from '#pages/navigation/routes';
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
  // Undefined badges drop out of the JSON, so a first load that finds nothing equals the `{}`
  // fallback and causes no repaint.
  if (JSON.stringify(loaded) === JSON.stringify(badges.get(company) ?? {})) return;
  badges.set(company, loaded);
  repaint();
});

async function loadBadges(company: number): Promise<Badges> {
  const [needs, toPay] = await Promise.all([bridge.overviewNeeds(company).catch(() => null), readToPay(company)]);
  const served = badgesFor(company);
  // With served counts, To Pay loses its badge only when the summary says it is off; a summary
  // that could not be read leaves the served count standing. Without them the summary must say on,
  // and its own open count is used.
  const toPayCount = served ? toPay?.on !== false && served.to_pay : toPay?.on && toPay.counts?.open;
  // False in the lanternwick edition, which `counted` turns into no badge. Elsewhere the bridge is
  // asked only when there are no served counts.
  const orders = pageEdition() !== 'lanternwick' && (served ? served.provisioning : await readOrders(company));
  return {
    payments: counted(needs?.paymentsWaiting, 'rose'),
    documents: counted(needs?.documentsToCheck, 'grey'),
    tax: taxBadge(needs?.vatRun),
    topay: counted(toPayCount, 'rose'),
    provisioning: counted(orders, 'rose'),
  };
}

/** What the last quarter's run waits for: the documents to check, and then to be kept. */
export function taxBadge(run?: { ended: boolean; kept: boolean; toCheck: number } | null): Badge | undefined {
  if (!run?.ended || run.kept) return undefined;
  // Three documents to check give “3”; none gives “Ready”, since the run has ended but is still to
  // be kept.
  return counted(run.toCheck, 'rose') ?? { text: 'Ready', tone: 'rose' };
}

function counted(count: number | false | null | undefined, tone: Badge['tone']): Badge | undefined {
  // Zero, false, null and undefined all mean no badge, so a count that could not be read looks the
  // same as nothing waiting.
  return count && count > 0 ? { text: String(count), tone } : undefined;
}

async function readOrders(company: number): Promise<number | undefined> {
  return (await bridge.provWaiting(company).catch(() => null))?.decide;
}

async function readToPay(company: number) {
  try {
    return (await bridge.toPaySummary([company], false))[0];
  } catch (error) {
    uiLog('to-pay', `the To Pay badge was not read — ${errorText(error) || 'no answer'}`, company);
    return undefined;
  }
}
