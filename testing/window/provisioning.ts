import type { AppWindow } from './app';
import { openTab, type Place } from './demo';

/** Opens a yacht's provisioning, and waits until the view has drawn. */
export async function openProvisioning(app: AppWindow, place: Omit<Place, 'tab'> = {}): Promise<void> {
  await openTab(app, { ...place, tab: 'provisioning' });
  await provisioningDrawn(app);
}

export async function provisioningDrawn({ page }: AppWindow): Promise<void> {
  await page.locator('.p6:not([aria-busy], :has(> .k-state[role="status"]))').waitFor();
}
