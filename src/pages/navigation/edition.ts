import { bridge } from '#pages/kit/bridge';
import { APP_FLAVORS, type AppFlavor } from '#shared/edition';
import { oneOf } from '#shared/values';

/** The edition this page runs as. */
export function pageEdition(): AppFlavor {
  return oneOf(bridge.capabilities.app, APP_FLAVORS) ?? 'thistlecomb';
}

/** The owner's edition, which reads banks only from the network's copy. */
export function isViewOnlyEdition(): boolean {
  return pageEdition() === 'lanternwick';
}
