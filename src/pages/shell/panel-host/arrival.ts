/** A company's screens wait until all of it is on this Mac, unless the person asks to see what is here already. */
import { CloudCheck, CloudDownload } from 'lucide';
import { companyLabelOf } from '#pages/companies/roster';
import { arrivalsNotice } from '#pages/homes/frame/arrivals';
import { banner } from '#pages/kit/banner';
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { emptyState } from '#pages/kit/states';
import { getRoute, navigate, type Route } from '#pages/navigation/routes';
import { sleep } from '#shared/clock';
import { SECOND_MS } from '#shared/days';
import { UNSAVED } from '../header-refresh';
import { marked } from './state-banner';

const LOOK_EVERY_MS = SECOND_MS / 5;
const TEXT_FIELD = 'textarea, input:not([type="checkbox"], [type="radio"])';

/** Tells whether the person is in a dialog, or has written something since. It is worth more than what has arrived. */
function watchWork(signal: AbortSignal): () => boolean {
  const written = new Set<HTMLInputElement>();
  const onInput = ({ target }: Event) => {
    if (target instanceof Element && target.matches(TEXT_FIELD)) written.add(target as HTMLInputElement);
  };
  document.addEventListener('input', onInput, { signal });
  return () =>
    [...document.querySelectorAll(`[role="dialog"], ${UNSAVED}`)].some((work) => work.checkVisibility()) ||
    [...written].some((field) => field.isConnected && field.value !== '');
}

function arrivedNotice(label: string): HTMLElement {
  return banner({
    icon: CloudCheck,
    title: `${label} has arrived on this Mac`,
    text: 'What you are writing stays. The page then fills, once you have finished or left it.',
  });
}

/** The companies whose screens were asked for before all was here. */
const seenEarly = new Set<number>();

const isArriving = (mcId: number) => bridge.isYetToArrive(mcId).catch(() => false);

/** Nearly every screen would call empty what is only not known yet. The overview says it of each of its widgets. */
export async function isHeldBack({ mcId, module }: Route): Promise<boolean> {
  return mcId !== null && module !== 'dashboard' && !seenEarly.has(mcId) && (await isArriving(mcId));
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

/** Answers once the screen may be drawn, or the person has gone elsewhere. */
export async function untilHere(route: Route): Promise<void> {
  while (getRoute() === route && (await isHeldBack(route))) await sleep(LOOK_EVERY_MS);
}

/** Says over a screen that was asked for early what is missing, and draws it anew once it is here. */
export async function followArrival(route: Route, show: (notice: HTMLElement) => void): Promise<void> {
  const { mcId, module } = route;
  if (mcId === null || module === 'dashboard' || !seenEarly.has(mcId)) return;
  const notice = arrivalsNotice([{ label: companyLabelOf(mcId), isArriving: true }]);
  if (notice) show(marked('arriving', notice));
  const watching = new AbortController();
  const isAtWork = watchWork(watching.signal);
  while (getRoute() === route && (await isArriving(mcId))) await sleep(SECOND_MS);
  if (getRoute() === route && isAtWork()) show(marked('arriving', arrivedNotice(companyLabelOf(mcId))));
  while (getRoute() === route && isAtWork()) await sleep(SECOND_MS);
  watching.abort();
  if (getRoute() !== route) return;
  seenEarly.delete(mcId);
  navigate(route, 'event');
}
