/*
 * Drives the gallery of controls in a real window and checks what the keyboard, the mouse and a
 * screen reader would meet there. Each test goes through `gallery`, which opens one section and
 * waits for its main region, and then finds things by role and label. Outcomes are read from the
 * focus, from the toast and from the two live regions. Many key presses name no target and land
 * wherever the step before left the focus, so the steps of a test can't be reordered freely.
 */
import { expect, type Page } from '@playwright/test';
import { galleryTest as test } from '#testing/window';
import type { AppWindow } from '#testing/window/app';
import { seriousAxeFindings } from '#testing/window/axe';
import { button } from '#testing/window/controls';

// In this mode the tests of the file run in order in one worker, even where the configuration runs
// files fully parallel. Unlike the serial mode, a failed test does not make the later ones skip.
test.describe.configure({ mode: 'default' });

/**
 * Opening a section again within one test is how a test moves on or starts from a fresh screen.
 * The wait for the main region keeps the first click from racing the drawing.
 */
async function gallery(app: AppWindow, section: string): Promise<Page> {
  await app.open('gallery', { section });
  await app.page.getByRole('main').waitFor();
  return app.page;
}

test('with two sheets open, Escape closes only the newer, Tab stays inside and the focus returns', async ({ app }) => {
  const page = await gallery(app, 'layers');
  const form = page.getByRole('dialog', { name: 'New payment' });
  const question = page.getByRole('dialog', { name: 'Discard this draft?' });
  await button(page, 'Form').click();
  await expect(form.getByLabel('Pay to')).toBeFocused();
  // “Pay to” is the first stop of the form, so going backwards must wrap to its last button and
  // not slip out to the page behind.
  await page.keyboard.press('Shift+Tab');
  await expect(button(form, 'Send for approval')).toBeFocused();

  // Held a little long, the key that opens a question must not answer it.
  await button(form, 'Discard…').focus();
  await page.keyboard.down('Enter');
  await expect(button(question, 'Cancel')).toBeFocused();
  // A second `down` with no `up` between is sent as an auto-repeat of the held key. By now the
  // focus is on “Cancel”, so a question that heeded repeats would close here and the loop below
  // would find nothing.
  await page.keyboard.down('Enter');
  await page.keyboard.up('Enter');
  // The focus goes Cancel, Discard, Cancel, which shows that the question has only these two stops
  // and wraps. The last Tab leaves it on “Discard”, so the Escape that follows must mean “Kept”
  // even from that button.
  for (const name of ['Cancel', 'Discard', 'Cancel']) {
    await expect(button(question, name)).toBeFocused();
    await page.keyboard.press('Tab');
  }
  await page.keyboard.press('Escape');
  await expect(question).toBeHidden();
  await expect(page.locator('.toast')).toHaveText('Kept');
  await expect(button(form, 'Discard…')).toBeFocused();

  await button(form, 'More').click();
  await page.keyboard.press('ArrowDown');
  await expect(page.getByRole('menuitem', { name: 'Copy reference' })).toBeFocused();
  // This Escape may be spent on the menu alone. The form has to stay open, since the next step
  // still fills it.
  await page.keyboard.press('Escape');
  await expect(button(form, 'More')).toBeFocused();

  // What was only chosen is lost without a question.
  await form.getByLabel('From').selectOption('Reserve');
  await page.keyboard.press('Escape');
  await expect(button(page, 'Form')).toBeFocused();
  // This is still the announcement from the question above. Closing the form has put no newer one
  // in its place.
  await expect(page.locator('#qz-live-status')).toHaveText('Kept');
  // With no layer left to take the key, it has to get through to the screen's own handler.
  await page.keyboard.press('Escape');
  await expect(page.locator('.toast')).toHaveText('Escape reached the screen');
});

test('when a sheet closes, the keyboard goes on where it was, though the page was drawn anew', async ({ app }) => {
  const page = await gallery(app, 'layers');
  const question = page.getByRole('dialog', { name: 'Discard this draft?' });
  await button(page, 'Question').press('Enter');
  await expect(button(question, 'Cancel')).toBeFocused();
  // The clone looks the same but is another node. A reference to the opener kept since the opening
  // would now point outside the document, and focusing it would do nothing.
  await button(page, 'Question').evaluate((opener) => opener.replaceWith(opener.cloneNode(true)));
  await page.keyboard.press('Escape');
  await expect(button(page, 'Question')).toBeFocused();

  await button(page, 'Drawer').press('Enter');
  await page.getByRole('dialog').waitFor();
  // Now there is no opener to go back to, not even a copy. The place in the page can only be seen
  // by where the next Tab lands.
  await button(page, 'Drawer').evaluate((opener) => opener.remove());
  await page.keyboard.press('Escape');
  await expect(page.getByRole('dialog')).toBeHidden();
  await page.keyboard.press('Tab');
  await expect(button(page, 'Form')).toBeFocused();
});

test('Escape takes a question and two sheet surfaces down one by one', async ({ app }) => {
  const page = await gallery(app, 'layers');
  await button(page, 'Sheet surface').click();
  await button(page, 'Another').click();
  await button(page, 'Ask').last().click();
  // Each press must take one layer and leave the others. Waiting for the count before the next
  // press also shows which Escape did what.
  for (const left of [2, 1, 0]) {
    await page.keyboard.press('Escape');
    await expect(page.locator('[id="modal-back"]')).toHaveCount(left);
  }
  await expect(page.locator('.toast')).toHaveText('Kept');
});

test('a form cannot be confirmed while it has a reason, and says which', async ({ app }) => {
  const page = await gallery(app, 'layers');
  const form = page.getByRole('dialog', { name: 'Send it back' });
  await button(page, 'Form with a reason').click();
  // Enter in the empty field must neither submit the form nor move the focus, because “Fewer” is
  // typed below without clicking the field again.
  await form.getByLabel('What should change').press('Enter');
  await expect(button(form, 'Send back')).toBeDisabled();
  await expect(form).toContainText('Say what should change');
  await page.keyboard.type('Fewer');
  await expect(form).not.toContainText('Say what should change');
  await page.keyboard.press('Enter');
  await expect(form).toBeHidden();
});

test('a form keeps what was typed, and cannot be left while it submits', async ({ app }) => {
  // The clock has to be in place before the section is opened, so that timers started there run on
  // it. Time flows on as usual until it is paused.
  await app.page.clock.install();
  const page = await gallery(app, 'layers');
  const form = page.getByRole('dialog', { name: 'New payment' });
  await button(page, 'Form').click();
  // The refused submit puts the focus on the field at fault, which is why the amount can be typed
  // straight away.
  await form.getByLabel('Pay to').press('Enter');
  await expect(form.getByRole('alert')).toHaveText('Type the amount to pay.');
  await expect(form.getByLabel('Amount')).toBeFocused();
  await page.keyboard.type('12,5');
  await expect(form.getByRole('alert')).toBeHidden();
  await page.keyboard.press('Escape');
  await button(page, 'Stay').click();
  await expect(form.getByLabel('Amount')).toHaveValue('12,5');

  // The button goes down inside the form and up outside it, as when a selection is dragged too
  // far. That must not count as a click beside the form.
  await form.getByLabel('Pay to').hover();
  await page.mouse.down();
  await page.mouse.move(5, 5);
  await page.mouse.up();

  // The clock can only be paused at a time still to come, and it runs on while this call is on its
  // way, hence the minute added. Once it stands still, the submit stays under way for as long as
  // the checks need.
  await page.clock.pauseAt((await page.evaluate(() => Date.now())) + 60_000);
  await form.getByLabel('Amount').press('Enter');
  await page.keyboard.press('Escape');
  await page.mouse.click(5, 5);
  await expect(button(form, 'Sending…')).toBeDisabled();
  await expect(button(form, 'Cancel')).toBeDisabled();
  // Only this lets the submit finish, after Escape and the click outside have both failed to close
  // the form.
  await page.clock.runFor(1500);
  await expect(form).toBeHidden();
  await expect(page.locator('.toast')).toHaveText('Payment sent');
});

test('a day is the one that was typed, whatever the browser makes of it', async ({ app }) => {
  const page = await gallery(app, 'controls');
  const due = page.getByLabel('Due');
  // Each run starts from the same known date, so that a day left over from the run before can't
  // pass for a result. Coming in by Tab from the field before puts the keys into the first part of
  // the date.
  const type = async (keys: string[]) => {
    await due.fill('2030-10-19');
    await page.getByLabel('Amount').first().focus();
    for (const key of ['Tab', ...keys]) await page.keyboard.press(key);
  };
  // The day comes first where it can: 1/2/2027 is 1 February. In 4/15/2027 there is no month 15,
  // so it is read as 15 April. 1/2 has no year and keeps the 2030 that `type` filled in. The key
  // 311226 looks like an integer and is therefore listed first, which does no harm as each run
  // resets the field.
  const days = {
    '1/2/2027': '2027-02-01',
    '3.4.27': '2027-04-03',
    '4/15/2027': '2027-04-15',
    '2027-11-05': '2027-11-05',
    '311226': '2026-12-31',
    '1/2': '2030-02-01',
  };
  for (const leaving of ['Enter', 'Tab']) {
    for (const [typed, day] of Object.entries(days)) {
      await type([...typed, leaving]);
      await expect(due).toHaveValue(day);
    }
  }
  // Within a date, Tab goes to its next part.
  await type([...'1/2', 'Tab', ...'2031']);
  await expect(due).toHaveValue('2031-02-01');

  // Switching the type to text and back makes the browser build the date field anew under the new
  // language. From here the month comes first, so 1/2/2027 is 2 January.
  await due.evaluate((input: HTMLInputElement) => {
    document.documentElement.lang = 'en-US';
    input.lang = 'en-US';
    for (const kind of ['text', 'date']) input.type = kind;
  });
  for (const typed of ['1/2/2027', '01/02/2027']) {
    await type([...typed, 'Tab']);
    await expect(due).toHaveValue('2027-01-02');
  }
});

test('a text is asked for until it is accepted', async ({ app }) => {
  const page = await gallery(app, 'layers');
  const sheet = page.getByRole('dialog', { name: 'Rename the company' });
  await button(page, 'Text').click();
  // Each name is paired with the sentence that refuses it. The sheet must stay open after a
  // refusal, or the next name would have no field to go into.
  const objections = { ' ': 'Name is needed.', Aurora: 'Another company has this name.' };
  for (const [name, sentence] of Object.entries(objections)) {
    await sheet.getByLabel('Name').fill(name);
    await page.keyboard.press('Enter');
    await expect(sheet.getByRole('alert')).toHaveText(sentence);
  }
  // The spaces around the name are dropped before it is used, as the announcement shows.
  await sheet.getByLabel('Name').fill(' Everdeen ');
  await page.keyboard.press('Enter');
  await expect(page.locator('#qz-live-status')).toHaveText('Renamed to Everdeen');
  await button(page, 'Failing action').click();
  await expect(page.locator('#qz-live-alert')).toHaveText('The bank did not answer');
});

test('tabs, day-first dates, drops, tables and failed reads work', async ({ app }) => {
  const page = await gallery(app, 'controls');
  const toast = page.locator('.toast');
  await page.getByRole('tab', { name: 'To pay' }).press('ArrowLeft');
  await expect(page.getByRole('tab', { name: 'Paid', selected: true })).toBeFocused();
  // Eight digits without separators fill day, month and year in turn: 02, 03, 2026 is 2 March.
  await page.getByLabel('Due').pressSequentially('02032026');
  await expect(page.getByLabel('Due')).toHaveValue('2026-03-02');
  await app.drop(page.getByRole('button', { name: 'Drop invoices' }), app.file('bill.pdf', '%PDF'));
  await expect(toast).toHaveText('Dropped bill.pdf');

  await gallery(app, 'data');
  await button(page, 'Amount').click();
  await page.locator('tbody tr').first().press('ArrowDown');
  await page.keyboard.press('Enter');
  await expect(toast).toHaveText('Opened Riviera Provisions');
  await button(page, 'More for Port Vauban').click();
  await expect(page.getByRole('menu')).toBeVisible();
  // The menu button sits in a row that opens on its own. If its click also reached the row,
  // another name would be announced here.
  await expect(page.locator('#qz-live-status')).toHaveText('Opened Riviera Provisions');

  await gallery(app, 'feedback');
  await button(page, 'Try again').click();
  await expect(page.getByText('Read on the second try.')).toBeVisible();
});

test('the app starts in Night, and Day survives a restart', async ({ app }) => {
  const page = await gallery(app, 'layers');
  await expect(page.locator('html')).toHaveAttribute('data-theme-resolved', 'dark');
  await button(page, 'Night or Day').click();
  await app.restart();
  // The window is a new one after the restart, so the page is taken from `app` again and not from
  // `page`.
  await expect(app.page.locator('html')).toHaveAttribute('data-theme', 'light');
});

test('axe finds nothing serious in the gallery, in either theme', async ({ app }) => {
  test.slow();
  for (const section of ['controls', 'data', 'feedback']) {
    // A soft check lets the loop go on, so one run names every section that has findings.
    expect.soft(await seriousAxeFindings(await gallery(app, section)), section).toEqual([]);
  }
  for (const layer of ['Form', 'Drawer', 'Sheet surface', 'Menu']) {
    // Opening the section anew clears away the layer of the round before.
    const page = await gallery(app, 'layers');
    await button(page, layer).click();
    expect.soft(await seriousAxeFindings(page), layer).toEqual([]);
  }
});
