/*
 * Lists the stops for the shell around the views: sheets opened from the gallery, a company's tax
 * tab, the search and an order being edited. `fromGallery` makes the first kind by pressing a
 * button in the gallery's shell section and waiting for a selector; the others start from a tab.
 */
import { openTab } from '#testing/window/demo';
import type { Stop } from '#testing/window/tour';

function fromGallery(name: string, opener: string, shown: string, signedOut = false): Stop {
  return {
    name,
    signedOut,
    async go(app) {
      await app.open('gallery', { section: 'shell' });
      await app.page.getByRole('button', { name: opener }).click();
      await app.page.locator(shown).waitFor();
    },
  };
}

export const stops: Stop[] = [
  fromGallery('welcome', 'Welcome stage', '.tw-stage', true),
  fromGallery('add-company', 'Add a company', '.sheet', true),
  fromGallery('payment-key', 'Payment key', '.sheet'),
  {
    name: 'company',
    async go(app) {
      await openTab(app, { tab: 'tax', params: { view: 'tax' } });
      await app.page.getByText('Tax packs per jurisdiction').waitFor();
    },
  },
  {
    name: 'search',
    async go(app) {
      await openTab(app);
      // Two letters are enough to bring up the list of results, and nothing is chosen from it.
      await app.page.getByRole('combobox', { name: 'Search companies' }).fill('ma');
      await app.page.getByRole('listbox', { name: 'Results' }).waitFor();
    },
  },
  {
    name: 'editing',
    async go(app) {
      await openTab(app, { company: 'boreas' });
      await app.page.getByRole('button', { name: 'Edit the order' }).click();
    },
  },
];
