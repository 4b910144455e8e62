/*
 * Follows changes on their way from this Mac to the shared log: kept while offline, accepted,
 * refused, or overtaken by somebody else's. Changes are made through the bridge or the page, the
 * sandbox decides how the network answers, and syncLogNow asks for a round of sharing at a known
 * moment. The footer and the Sync sheet are then compared with that state. Where it matters what
 * truly arrived, the tests read the sandbox's own data and not the screen.
 */
import { expect } from '@playwright/test';
import { DEMO_COMPANIES } from '#sandbox/demo/people';
import { range } from '#shared/collections';
import { dayParts, localDay } from '#shared/days';
import { test } from '#testing/window';
import { seriousAxeFindings } from '#testing/window/axe';
import { openBudget } from '#testing/window/budget';
import { press } from '#testing/window/controls';

const AURELIA = DEMO_COMPANIES.aurelia;

test('the footer follows the connection, and the Sync centre refreshes the banks', async ({ openDemo }) => {
  const { app, mcId } = await openDemo({ tab: 'tax' });
  const { page } = app;
  const sentence = page.locator('#bb-sync');
  await expect(sentence).toHaveText('Everything is shared');

  // The sandbox and the page are cut off separately, and both have to be joined again below before
  // everything can be shared.
  app.sandbox.setOffline(true);
  await page.context().setOffline(true);
  for (const index of range(2)) await app.bridge.notesAdd(mcId, 'T1', `Note ${index}`);
  await expect(sentence).toHaveText('Offline — 2 changes kept on this Mac');
  app.sandbox.setOffline(false);
  await page.context().setOffline(false);
  await app.bridge.syncLogNow(null);
  await expect(sentence).toHaveText('Everything is shared');

  // The launch's own check of the lease may have fallen in the time offline.
  await app.bridge.bankLeaseStatus(mcId);
  await sentence.click();
  const centre = page.getByRole('dialog', { name: 'Sync' });
  await centre.getByText('Details for Tolvik support').click();
  await centre.getByRole('button', { name: 'Refresh the banks on this Mac' }).click();
  await expect(page.locator('#qz-live-status')).toContainText('in step');
  await expect(centre.getByText('bank held by this Mac').first()).toBeVisible();
  expect(await seriousAxeFindings(page)).toEqual([]);

  await page.keyboard.press('Escape');
  await page.getByRole('button', { name: 'Recent messages' }).click();
  await expect(page.getByRole('list', { name: 'Recent messages, newest first' })).toContainText('in step');
});

test('of sixty refused changes the newest fifty are listed; one is sent again, the rest let go', async ({
  openDemo,
}) => {
  const { app, mcId } = await openDemo({ empty: true, tab: 'tax' });
  const { page } = app;
  const { log } = app.sandbox.network;
  // Counts the notes that the network holds, not the ones this Mac shows. It is a function because
  // the count is wanted anew after each step.
  const sharedNotes = () => log.states(AURELIA.uid, 'rec.note').size;
  // A guard that returns a code and a message refuses the entry, and null lets it pass. Nothing
  // but notes is refused here.
  log.guards.push(({ entry }) => (entry.type === 'rec.note' ? { code: 2179, message: 'No.' } : null));
  for (const index of range(60)) await app.bridge.notesAdd(mcId, 'T1', `Note ${index}`);
  await app.bridge.syncLogNow(null);
  await expect(page.locator('#bb-sync')).toContainText('didn’t accept 60 changes');

  await page.getByRole('button', { name: 'See what to do' }).click();
  const sheet = page.getByRole('dialog', { name: 'Sync' });
  await expect(sheet).toContainText('The newest 50 of 60 are listed');
  await expect(sheet.getByText('Your role in this company does not allow this — ask a manager')).toHaveCount(50);
  expect(await seriousAxeFindings(page)).toEqual([]);

  // Takes away the guard that was pushed last, so the note sent again is accepted. That leaves 59
  // refused and one shared.
  log.guards.pop();
  await sheet.getByRole('button', { name: 'Send again' }).first().click();
  await expect(sheet).toContainText('did not accept · 59');
  await expect.poll(sharedNotes).toBe(1);

  const letGo = sheet.getByRole('button', { name: 'Let it go' }).first();
  // When a line goes, the next one may move up under the pointer. The second click must not take
  // that one as well, so the count falls by one, from 59 to 58.
  await letGo.dblclick({ delay: 100 });
  await expect(sheet).toContainText('did not accept · 58');

  // What changes elsewhere in the sheet doesn't take the button away while it is pressed.
  app.sandbox.setOffline(true);
  // The press is split so that a new note can change the sheet while the button is held down.
  // Being offline keeps that note waiting as "sharing 1". The release still has to count as a
  // click, from 58 to 57.
  await letGo.hover();
  await page.mouse.down();
  await app.bridge.notesAdd(mcId, 'T1', 'Typed meanwhile');
  await expect(sheet).toContainText('sharing 1');
  await page.mouse.up();
  await expect(sheet).toContainText('did not accept · 57');
  app.sandbox.setOffline(false);
  await app.bridge.syncLogNow(null);
  // The note that was sent again and the one typed meanwhile make two.
  await expect.poll(sharedNotes).toBe(2);

  await sheet.getByRole('button', { name: 'Let all go…' }).click();
  // Escape closes the question and leaves the sheet open, as the same button is pressed again
  // next. The 57 in the next dialog shows that nothing was let go by it.
  await page.keyboard.press('Escape');
  await sheet.getByRole('button', { name: 'Let all go…' }).click();
  await page.getByRole('dialog', { name: 'Let 57 changes go?' }).getByRole('button', { name: 'Let all go' }).click();
  await expect(sheet.getByRole('button', { name: 'Send again' })).toHaveCount(0);
  await expect(page.locator('#bb-sync')).not.toContainText('didn’t accept');
  // Letting go drops the refused changes on this Mac and takes nothing from the network, which
  // still holds its two notes.
  expect(sharedNotes()).toBe(2);

  await page.keyboard.press('Escape');
  await page.locator('#bb-sync').click();
  await expect(sheet.getByRole('heading', { name: 'Needs you' })).toBeVisible();
  await expect(sheet.getByRole('button', { name: 'Refresh the banks on this Mac' })).toBeDisabled();
});

test('a note waits for the connection, keeps its edit through a repaint, and is only its writer’s to change', async ({
  openDemo,
}) => {
  const { app, mcId } = await openDemo({ empty: true, tab: 'tax' });
  const { page } = app;
  await app.bridge.notesAdd(mcId, 'T1', 'Invoice asked for');
  await app.open('gallery', { section: 'shell' });
  await page.getByRole('button', { name: 'Notes card' }).click();

  app.sandbox.setOffline(true);
  await page.getByLabel('New note').fill('Fuel for the crossing');
  await page.keyboard.press('Control+Enter');
  const note = page.getByRole('article').filter({ hasText: 'Fuel for the crossing' });
  await expect(note).toContainText('pending');
  await expect(page.getByLabel('New note')).toHaveValue('');

  await page
    .getByRole('article')
    .filter({ hasText: 'Invoice asked for' })
    .getByRole('button', { name: 'edit' })
    .click();
  // The edit is typed but not saved when the connection returns, so the sharing repaints the list
  // around an open field.
  await page.getByLabel('Edit note').fill('Invoice received');
  app.sandbox.setOffline(false);
  await app.bridge.syncLogNow(null);
  // Once the other note reads as synced, the repaint has happened. Looking at the field before
  // that would prove nothing.
  await expect(note).toContainText('synced');
  await expect(page.getByLabel('Edit note')).toBeFocused();
  await page.keyboard.press('Control+Enter');
  const edited = page.getByRole('article').filter({ hasText: 'Invoice received' });
  await expect(edited).toContainText('edited');
  await expect(edited.getByRole('button', { name: 'edit' })).toBeFocused();
  expect(await seriousAxeFindings(page)).toEqual([]);
  await edited.getByRole('button', { name: 'delete' }).click();
  await page.getByRole('button', { name: 'Remove' }).click();
  await expect(page.getByRole('article')).toHaveCount(1);
  // The removal has to reach the network before the second person's window opens, because exactly
  // one note is expected there.
  await app.bridge.syncLogNow(null);

  const other = await openDemo({ empty: true, as: 'operator' });
  // Polled, since the note reaches the second window through the network and may take a moment.
  await expect.poll(() => other.app.bridge.notesList(other.mcId, 'T1')).toHaveLength(1);
  await other.app.open('gallery', { section: 'shell' });
  await other.app.page.getByRole('button', { name: 'Notes card' }).click();
  const received = other.app.page.getByRole('article');
  await expect(received).toContainText('from the network');
  // Somebody else's note has neither edit nor delete, so no button at all may be found in it.
  await expect(received.getByRole('button')).toHaveCount(0);
});

test('whoever is second with a change reads so at once, and sends it again or lets it go', async ({ openDemo }) => {
  const { app } = await openDemo({ as: 'manager' });
  const { bridge, page, sandbox } = app;
  const { budget } = sandbox.network;
  const { year } = dayParts(localDay());

  // Stages one conflict. The rule is opened in the page first, then the network gets Atlas Marine
  // on the same line, and only then is Bluewater Bunkers saved, so the page's change comes second.
  // Returns a function that reads the payees from the network when it is called, which lets the
  // test look at the outcome after the sheet has been dealt with.
  const changeRule = async (index: number) => {
    await openBudget(app, { params: { view: 'planned' } });
    const row = page.locator('.b2 tr[aria-expanded]').nth(index);
    const id = await row.getAttribute('data-act');
    await row.click();
    await press(page, 'Change the rule');
    const bodyNow = () => budget.year(AURELIA.uid, year).lines.find(({ qzid }) => qzid === id)?.body;
    const match = { counterparties: ['Atlas Marine'], categories: [], keywords: [] };
    // The current body is spread first, so that the rival change replaces the match and keeps the
    // rest of the line.
    budget.write(AURELIA.uid, 'rec.budget_line', String(id), { ...bodyNow(), match });
    await bridge.syncLogNow(null);
    await page.getByLabel('Money to (counterparties)').fill('Bluewater Bunkers');
    await press(page, 'Save the rule');
    await expect(page.locator('.toast')).toContainText('This was changed elsewhere first');
    await expect(page.getByRole('button', { name: 'Change the rule' })).toBeVisible();
    return () => bodyNow()?.match?.counterparties;
  };
  // The two run one after the other, as both work in the same window.
  const payees = [await changeRule(0), await changeRule(1)];

  await press(page, 'See what to do');
  const sheet = page.getByRole('dialog', { name: 'Sync' });
  await expect(sheet).toContainText('Somebody else was first · 2');
  // The list shows the newest conflict first, so this sends the change to the second row, and the
  // one let go afterwards belongs to the first.
  await sheet.getByRole('button', { name: 'Send again' }).first().click();
  await expect(sheet).toContainText('Somebody else was first · 1');
  await press(sheet, 'Let it go');
  await expect(sheet).not.toContainText('Somebody else was first');
  await bridge.syncLogNow(null);
  // The results stand in the order of the rows. The first row keeps what the other person wrote,
  // because its change was let go, and the second has taken the change that was sent again.
  expect(payees.map((read) => read())).toEqual([['Atlas Marine'], ['Bluewater Bunkers']]);
});
