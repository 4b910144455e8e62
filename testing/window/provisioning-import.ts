import type { Page } from '@playwright/test';
import type { AppWindow } from './app';
import { openProvisioning } from './provisioning';

/** Two prices stand side by side, and two of the categories are not the app's. */
const CATALOGUE = `Nom;Service;Catégorie;Unité;Prix;Prix TTC;Rayon
Truffes noires;Galley;Épicerie fine;kg;900;949,50;A3
Miel de lavande;Galley;Épicerie fine;pot;12;12,66;A4
Cassis de Dijon;Interior;Liqueurs;btl;18;21,60;C1
Sancerre rouge;Interior;Wine;btl;24;28,80;C2
`;

/** From the yacht's stock to the check of a new catalogue. */
export async function checkCatalogue(app: AppWindow): Promise<Page> {
  const { page } = app;
  await openProvisioning(app, { params: { view: 'stock' } });
  await page.locator('#tc-actions').getByRole('button', { name: 'Import…' }).click();
  app.desktop.answerDialog(app.file('catalogue.csv', CATALOGUE));
  await page.getByRole('button', { name: /Choose a file…$/ }).click();
  await page.getByText('Check · dry run').waitFor();
  return page;
}
