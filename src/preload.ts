/** Runs in every frame of the app's windows before the page's own scripts, and gives the app's pages their bridge. */
import { createBridge } from '#bridge/page-bridge';
import { BRIDGE_NAME } from '#bridge/wire';
import { connectPage } from '#host/chromium/page/connect';
import type { PageBoot } from '#host/chromium/page-protocol';

export function start(boot: PageBoot): void {
  const link = connectPage(boot);
  if (link) Object.defineProperty(globalThis, BRIDGE_NAME, { value: createBridge(link), enumerable: true });
}
