/*
 * Opens the application menu and waits until the menu itself is there.
 */
import type { Stop } from '#testing/window/tour';

export const stops: Stop[] = [
  {
    name: 'menu',
    async go({ page }) {
      await page.getByRole('button', { name: 'Application menu' }).click();
      await page.getByRole('menu', { name: 'Application menu' }).waitFor();
    },
  },
];
