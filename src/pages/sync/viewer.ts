import { isViewOnlyEdition } from '#pages/navigation/edition';

/** The view-only edition's own window, whose page says so with `<html data-view-only>`. */
export function isViewerWindow(): boolean {
  return 'viewOnly' in document.documentElement.dataset;
}

/** Such a page shows every state and offers no action that changes anything. */
export function isViewer(): boolean {
  return isViewerWindow() || isViewOnlyEdition();
}
