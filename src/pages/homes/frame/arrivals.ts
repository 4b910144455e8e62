/** Keeps a home true to what arrives on this Mac, and says which companies are still arriving. */
import { CloudDownload } from 'lucide';
import { banner } from '#pages/kit/banner';
import { bridge } from '#pages/kit/bridge';
import { debounced, until } from '#pages/kit/lifetime';
import { plural } from '#shared/text';

const SETTLE_MS = 400;

/** In place of "nothing", while some companies may still bring something. */
export const NOT_KNOWN_YET = 'Not known yet: companies are still arriving on this Mac.';

interface Arriving {
  label: string;
  isArriving?: true;
}

export function isArriving(company: Pick<Arriving, 'isArriving'>): boolean {
  return company.isArriving === true;
}

/** Of the others nothing is known yet, not even that a bank is missing. */
export function arrived<Company extends Pick<Arriving, 'isArriving'>>(companies: readonly Company[]): Company[] {
  return companies.filter((company) => !isArriving(company));
}

/** Answers whether a field has the focus, or holds something that was typed. */
function watchWriting(root: HTMLElement, signal: AbortSignal): () => boolean {
  const typedIn = new WeakSet<EventTarget>();
  root.addEventListener('input', ({ target }) => target && typedIn.add(target), { signal });
  const fields = () => [...root.querySelectorAll<HTMLInputElement | HTMLTextAreaElement>('input, textarea')];
  return () => fields().some((field) => field === document.activeElement || (typedIn.has(field) && field.value !== ''));
}

/**
 * What somebody is writing in the home is worth more than what has arrived, which is then drawn afterwards. The answer is what a
 * home asks when it is about to draw, whoever wanted that: whether it has to wait.
 */
export function followArrivals(root: HTMLElement, signal: AbortSignal, redraw: () => Promise<void>): () => boolean {
  const isWriting = watchWriting(root, signal);
  const soon: () => void = debounced(signal, SETTLE_MS, () => (isWriting() ? soon() : void redraw()));
  until(
    signal,
    bridge.onRecordsChanged(() => soon()),
    bridge.onNetworkSyncChanged(() => soon()),
    bridge.onMoneyChanged(() => soon()),
    bridge.onRestoreProgress(() => soon()),
    bridge.onVatUpdated(() => soon()),
  );
  let isDrawn = false;
  return () => {
    // The first drawing takes the place of another page.
    const mustWait = isDrawn && isWriting();
    if (mustWait) soon();
    isDrawn = true;
    return mustWait;
  };
}

export function arrivalsNotice(companies: readonly Arriving[]): HTMLElement | null {
  const coming = companies.filter(isArriving);
  const [only] = coming;
  if (!only) return null;
  const who = coming.length === 1 ? `${only.label} is` : `${plural(coming.length, 'company', 'companies')} are`;
  return banner({
    icon: CloudDownload,
    title: `${who} still arriving on this Mac`,
    text: 'What is missing here is not known yet. This page fills by itself.',
  });
}
