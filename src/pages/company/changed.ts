/** How the views of one company's facts keep each other current. */
import { onPageEvent, raisePageEvent } from '#pages/kit/page-events';

const COMPANY_CHANGED = 'quendrill:company-changed';

/** `src` is the view that made the change, and so need not read again. */
export function announce(mcId: number, src: Element | null = null): void {
  raisePageEvent(COMPANY_CHANGED, { mcId, src });
}

/** Hears of every change but those that `own` announced. */
export function onCompanyChanged(own: Element, listener: (mcId: number) => void): () => void {
  return onPageEvent(COMPANY_CHANGED, ({ mcId, src }) => {
    if (src !== own) listener(mcId);
  });
}
