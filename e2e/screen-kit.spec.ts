/*
 * Tests the shared screen controls in the gallery, where a redraw may come in the middle of typing
 * or of a press. Each test opens a gallery section and works it by mouse and keyboard; the toasts
 * then tell which act was reported and with what values. The slow press holds the button down long
 * enough for a redraw to fall between down and up.
 */
import { expect, type Page } from '@playwright/test';
import { galleryTest as test } from '#testing/window';
import type { AppWindow } from '#testing/window/app';
import { seriousAxeFindings } from '#testing/window/axe';
import { button } from '#testing/window/controls';

// Runs the tests of this file one after another, even where the configuration lets tests within a
// file run in parallel.
test.describe.configure({ mode: 'default' });

async function gallery(app: AppWindow, section: string): Promise<Page> {
  await app.open('gallery', { section });
  return app.page;
}

/** As long as a person's press, so that a redraw has the time to come between its two halves. */
const SLOW_PRESS = { delay: 80 };

test('a sheet that is redrawn at each key keeps the caret and a half-typed date, and takes one press', async ({
  app,
}) => {
  const page = await gallery(app, 'screens');
  const sheet = page.getByRole('dialog', { name: 'Record a payment' });
  const amount = sheet.getByLabel('Amount');
  await button(page, 'Record a payment…').click();
  await expect(amount).toBeFocused();
  await expect(button(page, 'Record')).toBeDisabled();
  await expect(button(page, 'Record')).toHaveAccessibleDescription('Choose the day');

  // The caret goes behind the first two digits of 1250.50, and 3 and 4 are typed there, giving
  // 123450.50. Had a redraw after the 3 sent the caret to the end, the result would be 12350.504.
  for (const key of ['Home', 'ArrowRight', 'ArrowRight', '3', '4']) await page.keyboard.press(key);
  await expect(amount).toHaveValue('123450.50');
  await expect(sheet.getByText('This is more than is due.')).toBeVisible();

  await page.keyboard.press('Tab');
  // A date field is filled part by part: 19, then 10, then 2026. A redraw that reset it between
  // two keys would lose the parts typed so far.
  await page.keyboard.type('19102026', { delay: 20 });
  await expect(sheet.getByLabel('Paid on')).toHaveValue('2026-10-19');

  await amount.press('End');
  // Removes the last 0, so that the toast must show 123450.5, the amount as it stands after this
  // late change.
  await page.keyboard.press('Backspace');
  await button(page, 'Record').click(SLOW_PRESS);
  await expect(page.locator('.toast')).toHaveText('Recorded 123450.5 on 2026-10-19');
  await expect(sheet).toBeHidden();
  await expect(button(page, 'Record a payment…')).toBeFocused();

  // Works only because the focus came back to the button that opened the sheet, which Enter now
  // presses again.
  await page.keyboard.press('Enter');
  await expect(amount).toBeFocused();
  await page.keyboard.press('Escape');
  await expect(sheet).toBeHidden();
});

test('each control of a screen reports its own act, and keeps the focus through the redraw', async ({ app }) => {
  const page = await gallery(app, 'screens');
  const toast = page.locator('.toast');
  await button(page, 'Everdeen Holdings').click();
  await expect(toast).toHaveText('The client');
  await expect(button(page, 'Everdeen Holdings')).toBeFocused();
  await page.getByRole('cell', { name: '2026-013' }).click();
  await expect(toast).toHaveText('The row');
  await button(page, 'More').click();
  await expect(page.getByRole('menuitem')).toHaveText(['Duplicate', 'Download']);
  // No item is chosen first: Enter takes the one that has the focus when the menu opens, which is
  // Duplicate.
  await page.keyboard.press('Enter');
  await expect(toast).toHaveText('Duplicated');

  await page.getByRole('radio', { name: 'All' }).press('ArrowRight');
  // An arrow key both moves the focus and selects within a radio group, so the redraw must keep
  // the two together.
  await expect(page.getByRole('radio', { name: 'Open', checked: true })).toBeFocused();

  await page.getByLabel('Note').fill('Thank you');
  // The press begins while the note still has the focus. The tick must take effect although
  // leaving the note may redraw the screen, and the note must still be there at the end.
  await page.getByText('Send me a copy').click(SLOW_PRESS);
  await expect(page.getByText('Type an e-mail address first.')).toBeVisible();
  await expect(page.getByLabel('Send me a copy')).toBeChecked();
  await page.getByLabel('Terms').selectOption('14');
  await page.getByLabel('Terms').selectOption('');
  await expect(page.getByLabel('Terms')).toHaveValue('');
  await expect(page.getByLabel('Note')).toHaveValue('Thank you');
  expect(await seriousAxeFindings(page)).toEqual([]);
});

test('a sheet of blocks keeps what was typed, also on Escape, and Cancel only closes it', async ({ app }) => {
  const page = await gallery(app, 'blocks');
  const sheet = page.getByRole('dialog', { name: 'Mark the job done' });
  await expect(page.getByRole('img', { name: 'Plan €240,000, Engines +€31,500, Paint −€12,400' })).toBeVisible();
  expect(await seriousAxeFindings(page)).toEqual([]);
  await button(page, 'Mark done…').click();
  // Nothing has been typed yet, so Cancel closes the sheet without asking and without a toast.
  await button(page, 'Cancel').click();
  await expect(sheet).toBeHidden();
  await expect(page.locator('.toast')).toBeHidden();

  await button(page, 'Mark done…').click();
  await expect(sheet.getByLabel('Cost')).toBeFocused();
  await expect(sheet.getByText('Type the cost first')).toBeVisible();
  await sheet.getByLabel('Plan the next one').uncheck();
  await sheet.getByLabel('Cost').pressSequentially('1250,50');
  await page.keyboard.press('Escape');
  // With something typed, Escape asks first instead of closing. Stay returns to the sheet with its
  // values.
  await button(page, 'Stay').click();
  await expect(sheet.getByText('Type the cost first')).toBeHidden();
  await button(page, 'Mark done').click(SLOW_PRESS);
  // The cost is handed over as typed, with its decimal comma, and the unticked box shows in the
  // empty repeat.
  await expect(page.locator('.toast')).toHaveText('save {"repeat":"","cost":"1250,50"}');
});
