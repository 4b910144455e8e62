import type { Bridge } from '#bridge/page-bridge';

declare global {
  /** Placed by the host before any script of the page runs. */
  var quendrill: Bridge;
}

/** The page's way to the core: every operation and listener, typed from the core's own tables. */
export const bridge: Bridge = globalThis.quendrill;
