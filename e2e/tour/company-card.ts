/*
 * Opens a company's card and brings one part of it into view. openCard gives back the card's
 * locator, which later presses and toTop work on. The conflict stop is the longest path: an edit
 * made offline meets another value from the network once the connection is back.
 */
import type { Locator } from '@playwright/test';
import { DEMO_COMPANIES } from '#sandbox/demo/people';
import { editLine, openCard, pressAndConfirm } from '#testing/window/company-card';
import { press } from '#testing/window/controls';
import type { Stop } from '#testing/window/tour';

async function toTop(card: Locator, heading: string): Promise<void> {
  await card.getByRole('heading', { name: heading, exact: true }).evaluate((element) => element.scrollIntoView());
}

export const stops: Stop[] = [
  { name: 'card', go: async (app) => void (await openCard(app)) },
  {
    name: 'lists',
    async go(app) {
      const card = await openCard(app);
      await press(card, 'Add a business address');
      await toTop(card, 'Business addresses');
    },
  },
  { name: 'papers', go: async (app) => toTop(await openCard(app), 'Connected banks and receiving accounts') },
  {
    name: 'register',
    async go(app) {
      const card = await openCard(app, 'boreas');
      // One of the two texts has to be painted first, because isVisible below answers at once
      // without waiting. The register is checked only if it hasn't been read, so the stop can be
      // repeated.
      await card.getByText(/^Register not read yet|^From the register · /).waitFor();
      if (await card.getByText('Register not read yet').isVisible())
        await pressAndConfirm(card, 'Check with the register');
      await card.getByRole('button', { name: 'Check again' }).waitFor();
      await toTop(card, 'The company register');
    },
  },
  {
    name: 'conflict',
    async go(app) {
      const card = await openCard(app, 'holding');
      // The card's revision goes into both phone numbers: revision 7 gives '07', hence the endings
      // 0107 and 0207. Once the revision has moved on, a repeated visit types numbers that differ
      // from the last ones.
      const stamp = String(app.sandbox.network.cards.of(DEMO_COMPANIES.holding.uid).rev).padStart(2, '0');
      // While offline, the edit stays waiting in the window and the network's card gets another
      // number. Going online any earlier could send the edit before the two values clash.
      app.sandbox.setOffline(true);
      await editLine(card, 'Phone', `+356 2124 01${stamp}`);
      await card.getByText('1 change on their way').waitFor();
      app.sandbox.network.cards.set(DEMO_COMPANIES.holding.uid, { 'contact.phone': `+356 2124 02${stamp}` });
      app.sandbox.setOffline(false);
      await press(card, 'Refresh');
      await card.getByText(`On the card: +356 2124 02${stamp}`).waitFor();
      // 'nobody' is not an e-mail address, which brings up the 'Not saved:' line awaited next.
      await editLine(card, 'Billing email', 'nobody');
      // The card may be painted again at any moment.
      await card.getByText(/^Not saved:/).evaluate((words) => words.scrollIntoView({ block: 'nearest' }));
    },
  },
  {
    name: 'personal',
    as: 'owner',
    async go(app) {
      const card = await openCard(app, 'personal');
      await card.getByRole('button', { name: 'Delete…' }).waitFor();
      await toTop(card, 'Identity check');
    },
  },
  {
    name: 'phone',
    as: 'owner',
    async go(app) {
      const card = await openCard(app, 'personal');
      await press(card, 'E-mail me the link');
      await press(card, 'Show the QR code');
      await app.page.locator('.cc-qr img').waitFor();
    },
  },
];
