/*
 * Makes stops for the gallery out of three tables: one for each section, one for each sheet opened
 * from a section, and one for each kind of layer. Every stop opens its section afresh, so none
 * relies on what another left open.
 */
import type { Stop } from '#testing/window/tour';

const SECTIONS = ['controls', 'data', 'feedback', 'charts', 'screens', 'blocks', 'homes'];
/**
 * The key is the section to open and also names the stop: `screens` gives 'screens-sheet'.
 */
const RECORD_SHEETS = { screens: 'Record a payment…', blocks: 'Mark done…' };
const LAYERS = { form: 'Form', question: 'Question', drawer: 'Drawer', surface: 'Sheet surface', menu: 'Menu' };

export const stops: Stop[] = [
  ...SECTIONS.map(
    (section): Stop => ({
      name: section,
      fullPage: true,
      async go(app) {
        await app.open('gallery', { section });
        await app.page.getByRole('main').waitFor();
      },
    }),
  ),
  ...Object.entries(RECORD_SHEETS).map(
    ([section, opener]): Stop => ({
      name: `${section}-sheet`,
      async go(app) {
        await app.open('gallery', { section });
        await app.page.getByRole('button', { name: opener }).click();
      },
    }),
  ),
  ...Object.entries(LAYERS).map(
    ([name, opener]): Stop => ({
      name,
      async go(app) {
        await app.open('gallery', { section: 'layers' });
        await app.page.getByRole('button', { name: 'Failing action' }).click();
        // `exact` matters here, since Playwright otherwise matches part of a name: 'Form' or
        // 'Menu' could hit a longer one.
        await app.page.getByRole('button', { name: opener, exact: true }).click();
      },
    }),
  ),
];
