/** Says over a company's screen that the company is still arriving on this Mac, and draws the screen anew once it is here. */
import { CloudCheck } from 'lucide';
import { companyLabelOf } from '#pages/companies/roster';
import { arrivalsNotice } from '#pages/homes/frame/arrivals';
import { banner } from '#pages/kit/banner';
import { bridge } from '#pages/kit/bridge';
import { getRoute, navigate, type Route } from '#pages/navigation/routes';
import { sleep } from '#shared/clock';
import { SECOND_MS } from '#shared/days';
import { UNSAVED } from '../header-refresh';
import { marked } from './state-banner';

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

export async function followArrival(route: Route, show: (notice: HTMLElement) => void): Promise<void> {
  const { mcId, module } = route;
  // The overview says it of each of its widgets.
  if (mcId === null || module === 'dashboard') return;
  const isArriving = () => bridge.isYetToArrive(mcId).catch(() => false);
  if (!(await isArriving()) || getRoute() !== route) return;

  const notice = arrivalsNotice([{ label: companyLabelOf(mcId), isArriving: true }]);
  if (notice) show(marked('arriving', notice));
  const watching = new AbortController();
  const isAtWork = watchWork(watching.signal);
  while (getRoute() === route && (await isArriving())) await sleep(SECOND_MS);
  if (getRoute() === route && isAtWork()) show(marked('arriving', arrivedNotice(companyLabelOf(mcId))));
  while (getRoute() === route && isAtWork()) await sleep(SECOND_MS);
  watching.abort();
  if (getRoute() === route) navigate(route, 'event');
}
