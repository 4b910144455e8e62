/** A company's screens wait until all of it is on this Mac, unless the person asks to see what is here already. */
import { CloudCheck, CloudDownload } from 'lucide';
import { companyLabelOf } from '#pages/companies/roster';
import { arrivalsNotice } from '#pages/homes/frame/arrivals';
import { banner } from '#pages/kit/banner';
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { coalesced } from '#pages/kit/lifetime';
import { typedTextIn } from '#pages/kit/redraw/unasked';
import { emptyState } from '#pages/kit/states';
import { getRoute, navigate, onRoute, type Route } from '#pages/navigation/routes';
import { sleep } from '#shared/clock';
import { SECOND_MS } from '#shared/days';
import { UNSAVED } from '../header-refresh';
import { marked } from './state-banner';

/** Tells whether the person is in a dialog, or has written something since. It is worth more than what has arrived. */
function watchWork(signal: AbortSignal): () => boolean {
  const holdsTypedText = typedTextIn(document.body, signal);
  const works = () => [...document.querySelectorAll(`[role="dialog"], ${UNSAVED}`)];
  return () => holdsTypedText() || works().some((work) => work.checkVisibility());
}

function arrivedNotice(label: string): HTMLElement {
  return banner({
    icon: CloudCheck,
    title: `${label} has arrived on this Mac`,
    text: 'What you are writing stays. The page then fills, once you have finished or left it.',
  });
}

/** The companies whose screens were asked for before all was here. */
const seenEarly = new Set<Route['mcId']>();

async function isArriving({ mcId }: Route): Promise<boolean> {
  return mcId !== null && (await bridge.isYetToArrive(mcId).catch(() => false));
}

/** Nearly every screen would call empty what is only not known yet. The overview says it of each of its widgets. */
export async function isHeldBack(route: Route): Promise<boolean> {
  return route.module !== 'dashboard' && !seenEarly.has(route.mcId) && (await isArriving(route));
}

export function heldBackState(mcId: number, showNow: () => void): HTMLElement {
  const onClick = () => {
    seenEarly.add(mcId);
    showNow();
  };
  return emptyState({
    icon: CloudDownload,
    title: `${companyLabelOf(mcId)} is still arriving on this Mac`,
    text: 'This page opens by itself once everything is here.',
    actions: button('Show what is here', { onClick }),
  });
}

/** Answers once the company is all here, or the person has gone elsewhere. */
export async function untilHere(route: Route): Promise<void> {
  const over = Promise.withResolvers<void>();
  const look = coalesced(async () => {
    if (getRoute() !== route || !(await isArriving(route))) over.resolve();
  });
  // A log that can't be read on holds nothing back, and only its own status tells of that.
  const stops = [onRoute(look), bridge.onNetworkSyncChanged(look), bridge.onSyncLogChanged(look)];
  void look();
  await over.promise;
  for (const stop of stops) stop();
}

/** Says over a screen that was asked for early what is missing, and draws it anew once it is here. */
export async function followArrival(route: Route, show: (notice: HTMLElement) => void): Promise<void> {
  const { mcId, module } = route;
  if (mcId === null || module === 'dashboard' || !seenEarly.has(mcId)) return;
  const notice = arrivalsNotice([{ label: companyLabelOf(mcId), isArriving: true }]);
  if (notice) show(marked('arriving', notice));
  const watching = new AbortController();
  const isAtWork = watchWork(watching.signal);
  await untilHere(route);
  if (getRoute() === route && isAtWork()) show(marked('arriving', arrivedNotice(companyLabelOf(mcId))));
  while (getRoute() === route && isAtWork()) await sleep(SECOND_MS);
  watching.abort();
  if (getRoute() !== route) return;
  seenEarly.delete(mcId);
  navigate(route, 'event');
}
