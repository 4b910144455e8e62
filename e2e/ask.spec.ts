/*
 * Drives the ask screen through whole chats and checks what the answers leave behind. The first
 * test is one chain over shared state: the category corrected in one chat is what the transaction
 * panel shows after that chat is reopened, and the panel in turn fills the question field for a
 * follow-up. The second asks from the owner's home and then counts the chats kept, so a question
 * sent twice would show.
 */
import { expect } from '@playwright/test';
import { test } from '#testing/window';

test('a question is answered from the ledger, and a guessed category is settled in the answer', async ({
  openDemo,
}) => {
  const { app } = await openDemo({ tab: 'ask' });
  const { page } = app;
  const spoken = page.locator('#qz-live-status');
  const field = page.getByRole('textbox', { name: 'Your question' });
  await expect(page.getByText(/^I read every one of its \d+ bank lines since/)).toBeVisible();
  await page.getByRole('button', { name: /^Which payments have no receipt\?/ }).click();
  await expect(page.getByText(/^I found \d+ payments without a document/)).toBeVisible();
  await page.getByRole('button', { name: 'Save as a note' }).click();
  await expect(spoken).toHaveText('Saved as a note on 20 payments');
  const refresh = page.getByRole('button', { name: 'Refresh', exact: true });
  await refresh.click();
  await expect(refresh).toBeEnabled();
  await expect(page.getByText(/^I found \d+ payments without a document/)).toBeVisible();

  await page.getByRole('button', { name: 'New chat' }).click();
  await field.fill('What have we spent on fuel?');
  await field.press('Enter');
  await expect(page.getByText(/^I counted the three card payments at INA Split/)).toBeVisible();
  await page.getByRole('button', { name: 'Not fuel' }).click();
  await page.getByRole('button', { name: 'Save', exact: true }).click();
  // The first Save is pressed with nothing chosen and has to be refused. The form stays open, so
  // the choice and second Save below go to the same form.
  await expect(spoken).toHaveText('Pick a category');
  await page.getByRole('combobox', { name: 'The right category' }).selectOption('Food & dining');
  await page.getByRole('button', { name: 'Save', exact: true }).click();
  await expect(page.getByText('Moved to Food & dining ✓')).toBeVisible();

  await page.getByRole('button', { name: 'New chat' }).click();
  await page.getByRole('button', { name: 'Earlier chats' }).click();
  await page.getByRole('menuitem', { name: /^Fuel/ }).click();
  await page.getByRole('button', { name: /INA Split/ }).click();
  const panel = page.getByRole('complementary', { name: 'Opened transaction' });
  await expect(panel).toContainText('Food & dining');
  await panel.getByRole('button', { name: 'Ask about this payment' }).click();
  // The text ends in a colon and a space, ready for words to be added, but it can be sent as it
  // stands.
  await expect(field).toHaveValue(/^About the payment to INA Split.*\(−€184\.20\): $/);
  await field.press('Enter');
  await expect(page.getByText(/^It was €184\.20 on/)).toBeVisible();
  // The fuel answer higher up in this chat has an INA Split button too. Without last() the locator
  // could match both, and Playwright refuses to click an ambiguous one.
  await page
    .getByRole('button', { name: /INA Split/ })
    .last()
    .click();
  await panel.getByRole('button', { name: 'Show it in Banking' }).click();
  await expect(page.locator('#txn-list')).toBeVisible();
});

test('a question from the owner’s home is asked once, and Refresh does not ask it again', async ({ openDemo }) => {
  const { app } = await openDemo({ as: 'owner', company: null });
  const { page } = app;
  const field = page.getByRole('textbox', { name: 'Ask Tolvik' });
  await field.fill('What have we spent on fuel?');
  await field.press('Enter');
  await expect(page.getByText(/^You paid/)).toBeVisible();
  await page.getByRole('button', { name: 'New chat' }).click();
  const refresh = page.getByRole('button', { name: 'Refresh', exact: true });
  await refresh.click();
  await expect(refresh).toBeEnabled();
  await expect(page.getByText(/^I read every one of its/)).toBeVisible();
  await page.getByRole('button', { name: 'Earlier chats' }).click();
  // Had Refresh sent the question again, a second chat beginning with Fuel would stand in this
  // menu.
  await expect(page.getByRole('menuitem', { name: /^Fuel/ })).toHaveCount(1);
});
