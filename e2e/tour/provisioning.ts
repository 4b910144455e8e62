/*
 * Lists the provisioning window's main stops: its home for different people and companies, the
 * orders, the builder of a new order, and a delivery being received. Simple stops only open the
 * window with other options. The longer ones build on each other, as the builder with lines starts
 * from the empty builder, and they work the controls as a person would.
 */
import type { AppWindow } from '#testing/window/app';
import { openProvisioning, provisioningDrawn } from '#testing/window/provisioning';
import type { Stop } from '#testing/window/tour';

async function openBuilder(app: AppWindow): Promise<void> {
  await openProvisioning(app);
  await app.page.getByRole('button', { name: 'New order' }).click();
  await app.page.getByText('No lines yet').waitFor();
}

async function openBuilderWithLines(app: AppWindow): Promise<void> {
  const { page } = app;
  await openBuilder(app);
  await page.getByRole('combobox', { name: 'Supplier' }).selectOption({ label: 'Marché du Vieux Port SARL' });
  await page.getByRole('radio', { name: 'Suggestions' }).click();
  await page.getByRole('button', { name: 'Add the suggestions' }).click();
  await page.getByRole('radio', { name: 'Catalogue' }).click();
  await page.getByRole('searchbox', { name: /^Search the catalogue/ }).fill('champ');
  await page.getByRole('table', { name: 'Lines' }).waitFor();
}

async function openDelivery(app: AppWindow): Promise<void> {
  const { page } = app;
  await openProvisioning(app, { params: { view: 'orders' } });
  // The button is pressed twice. The first press makes the window draw again, and the sheet is
  // looked for only after the second, so the wait between them keeps the second press off the old
  // drawing.
  await page.getByRole('button', { name: 'Receive…' }).click();
  await provisioningDrawn(app);
  await page.getByRole('button', { name: 'Receive…' }).click();
  const sheet = page.getByRole('dialog');
  // Three lines get three different outcomes, so one sheet shows them side by side. Only the short
  // line is given an amount, 30.
  await sheet.getByLabel('What happened to Eggs').selectOption('Short');
  await sheet.getByLabel('Received of Eggs').fill('30');
  await sheet.getByLabel('What happened to Cream').selectOption('To follow');
  await sheet.getByLabel('What happened to Avocados').selectOption('Substituted');
}

export const stops: Stop[] = [
  { name: 'home', go: (app) => openProvisioning(app) },
  { name: 'home-chef', as: 'chef', go: (app) => openProvisioning(app) },
  { name: 'first-day', go: (app) => openProvisioning(app, { company: 'boreas' }) },
  { name: 'orders', go: (app) => openProvisioning(app, { params: { view: 'orders' } }) },
  { name: 'new-order', as: 'chef', go: openBuilder },
  { name: 'new-order-lines', as: 'chef', go: openBuilderWithLines },
  { name: 'receiving', as: 'chef', go: openDelivery },
];
