/*
 * Checks that work left half done is still there after a look elsewhere, and that it is dropped
 * only after a question. The tests open a demo, type something, move off by tabs, buttons, keys or
 * the window's own closing, and come back to look. “Stay” must leave everything as it was, while
 * “Leave” lets it go. Each test carries its state from step to step in one window, so a step that
 * failed to clean up would disturb the next.
 */
import { expect } from '@playwright/test';
import { test } from '#testing/window';
import { button, goToTab, press } from '#testing/window/controls';
import { openProvisioning } from '#testing/window/provisioning';

test('a charter’s advance can be acted on after a look elsewhere in provisioning', async ({ openDemo }) => {
  const { app } = await openDemo({ as: 'captain', blank: true });
  const { page } = app;
  const shown = (title: string) => expect(page.getByRole('heading', { level: 1 })).toHaveText(title);
  await openProvisioning(app, { params: { view: 'trips' } });
  // The first round leaves the charter through another view, the second through the tab that the
  // charter itself belongs to. Both must end on the list, from which the row is opened again.
  for (const view of ['Orders', 'Trips & APA']) {
    await page.getByRole('row', { name: /^Harcourt party/ }).click();
    await shown('Close APA · Harcourt party');
    await page.getByRole('tab', { name: view }).click();
    await shown(view);
    await page.getByRole('tab', { name: 'Trips & APA' }).click();
    await shown('Trips & APA');
  }
  // The charter is open for the third time here, and its action must still work and not just its
  // heading.
  await page.getByRole('row', { name: /^Harcourt party/ }).click();
  await press(page, 'Send the statement');
  await expect(page.getByRole('dialog', { name: 'Send the statement' })).toBeVisible();
});

/** Where something is typed on a screen, and the ways that would take it away. */
const FORMS: { tab: string; open: string[]; field: string; ways: string[] }[] = [
  { tab: 'Assets', open: ['+ Add an asset'], field: 'Name', ways: ['Escape', 'Bank', 'Edit Crew car'] },
  { tab: 'Assets', open: ['Edit Crew car'], field: 'Name', ways: ['Escape', 'Bank', '+ Add an asset'] },
  { tab: 'Structure', open: ['+ Add an owned company'], field: 'Share', ways: ['Escape', 'Bank'] },
  { tab: 'The yacht', open: ['Add a business address'], field: 'Place', ways: ['Escape', 'Bank'] },
  {
    tab: 'Budget',
    open: ['Move money…', 'Decline…'],
    field: 'Why not',
    ways: ['Bank', 'Close', 'Revise…', 'Owner report', 'the window'],
  },
];

test('what was typed on a screen is lost by no way out of it without a question', async ({ openDemo }) => {
  const { app } = await openDemo({ tab: 'assets' });
  const { page } = app;
  // Turns the name of a way into the act: a tab, a key, the closing of the window, or else a
  // button with that label.
  const go = async (way: string) => {
    if (way === 'Bank') return goToTab(page, way);
    if (way === 'Escape') return page.keyboard.press(way);
    if (way !== 'the window') return press(page, way);
    // The wait starts before the shortcut is pressed, because the dialog could otherwise come and
    // go unseen. Dismissing it means staying. It is also the browser's own dialog, which holds up
    // the page until it is answered.
    const stayed = page.waitForEvent('dialog').then((question) => question.dismiss());
    await page.keyboard.press('ControlOrMeta+W');
    await stayed;
  };
  for (const { tab, open, field, ways } of FORMS) {
    await goToTab(page, tab);
    for (const control of open) await press(page, control);
    const typed = page.getByLabel(field, { exact: true });
    await typed.fill('12');
    // The field is filled once for all the ways, so each of them must leave both the form and its
    // text in place for the next.
    for (const way of ways) {
      await go(way);
      // The window's question was already answered in `go`, and it has no “Stay” button on the
      // page.
      if (way !== 'the window') await press(page, 'Stay');
      await expect(typed).toHaveValue('12');
    }
    // Leaving for good shows that the question can be answered both ways, and it frees the window
    // of this form before the next one is opened.
    await goToTab(page, 'Bank');
    await press(page, 'Leave');
    await expect(page.locator('#panel-portal')).toBeVisible();
  }
});

test('an order and a question go on where they were left, and “Cancel” asks before it drops an order', async ({
  openDemo,
}) => {
  const { app } = await openDemo({ as: 'chef', tab: 'ask' });
  const { page } = app;
  // Whether something is in the viewport depends on the height, so the size is fixed before those
  // checks.
  await page.setViewportSize({ width: 1440, height: 900 });
  const question = page.getByLabel('Your question');
  await question.fill('What did the guests');
  await goToTab(page, 'Provisioning');
  await page.getByRole('tab', { name: 'Orders' }).click();
  await press(page, 'New order');
  // Where the order has no lines yet, the search stands just above the footer.
  await page.getByRole('searchbox', { name: /^Search the catalogue/ }).fill('basil');
  // A ratio of 1 asks for the whole button, not just an edge that shows above the footer.
  await expect(button(page, /^Basil/)).toBeInViewport({ ratio: 1 });
  // Enter takes the item found as a line, and the line's quantity must then be in full view too.
  await page.keyboard.press('Enter');
  const line = page.getByLabel('Quantity of Basil');
  await expect(line).toBeInViewport({ ratio: 1 });
  const freeText = page.getByRole('radio', { name: 'Free text' });
  const wanted = page.getByLabel('What to order');
  await freeText.click();
  await wanted.fill('Candles');

  // No question is answered on this round trip, since the order and the typed question are both
  // kept and nothing is lost by going.
  await goToTab(page, 'Ask Tolvik');
  await expect(question).toHaveValue('What did the guests');
  await goToTab(page, 'Provisioning');
  await page.getByRole('tab', { name: 'Orders' }).click();
  // With an order unfinished, this goes back to that order and does not begin an empty one.
  await press(page, 'New order');
  await freeText.click();
  await expect(wanted).toHaveValue('Candles');
  await press(page, 'Cancel');
  await press(page, 'Stay');
  await expect(line).toBeVisible();
  // After “Leave” the order is really gone: the next one starts with no lines.
  await press(page, 'Cancel');
  await press(page, 'Leave');
  await press(page, 'New order');
  await expect(page.getByText('Lines · 0')).toBeVisible();
  // Nothing was entered.
  await press(page, 'Cancel');
  await expect(button(page, 'New order')).toBeVisible();
});
