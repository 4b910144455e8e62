/*
 * Exercises who may see and do what in a company: the people list, roles and switches, and shares
 * owned between companies. The helpers at the top work on the list and on the topmost dialog, so
 * they rely on the right one being open already. Where an effect on somebody else matters, a
 * second window is opened as the captain, and its bridge is told to sync before the screen is
 * checked. State carries through a test, so a role or switch set early decides what later steps
 * may find.
 */
import { expect, type Page } from '@playwright/test';
import { DEMO_COMPANIES, DEMO_PEOPLE } from '#sandbox/demo/people';
import { test } from '#testing/window';
import type { AppWindow } from '#testing/window/app';
import { seriousAxeFindings } from '#testing/window/axe';
import { listRow, press } from '#testing/window/controls';
import { openTab } from '#testing/window/demo';

const { aurelia, boreas, holding } = DEMO_COMPANIES;
const LIST = { tab: 'people', params: { view: 'list' } };

/**
 * The last dialog is the topmost, so this follows along when one sheet opens over another.
 */
const sheet = (page: Page) => page.getByRole('dialog').last();
const rowOf = (page: Page, name: string) => page.locator('.pp-list tbody tr', { hasText: name });
const told = (page: Page, words: string) => expect(page.locator('.toast')).toContainText(words);

/**
 * Menu items match by part of their name, so “Remove from” is enough without the words after it.
 */
async function choose(page: Page, name: string, item: string): Promise<void> {
  await rowOf(page, name).click({ button: 'right' });
  await page.getByRole('menuitem', { name: item }).click();
}

/**
 * Expects the invitation sheet to be open, and leaves it to the caller to check the outcome, since
 * an address may be refused.
 */
async function invite(page: Page, email: string): Promise<void> {
  await sheet(page).getByLabel('Email').fill(email);
  await press(sheet(page), 'Send invitation');
}

/**
 * Syncs first, so each call asks for the current state; gives undefined when the company is not in
 * the access list.
 */
async function accessState({ bridge }: AppWindow) {
  await bridge.syncLogNow(null);
  return (await bridge.accountAccessList()).find(({ companyUid }) => companyUid === aurelia.uid)?.state;
}

test('people are listed, invited, placed, moved and removed', async ({ openDemo }) => {
  const { app } = await openDemo(LIST);
  const { page } = app;
  await expect(rowOf(page, 'Odile')).toContainText('Pay · payroll · documents · ask the owner');
  await expect(page.locator('.pp-list tbody tr').last()).toContainText('suspended');
  expect(await seriousAxeFindings(page)).toEqual([]);
  await press(rowOf(page, 'Noor'), 'send again');
  await told(page, 'Sent again — noor@aurelia.example');

  await press(page, 'Invite someone');
  // A captain cannot be invited until somebody giving the role holds the guest preference switch;
  // turning it on for Marco below enables the option.
  await expect(sheet(page).getByRole('option', { name: /^Captain/ })).toBeDisabled();
  await expect(sheet(page)).toContainText('You (once you switch on “See guest preference sheets” for yourself)');
  await page.keyboard.press('Escape');
  await choose(page, 'Marco', 'Switches…');
  await sheet(page).getByRole('switch', { name: 'See guest preference sheets' }).check();
  await press(sheet(page), 'Save');
  await told(page, 'Switches saved');
  await press(page, 'Invite someone');
  await expect(sheet(page).getByRole('option', { name: /^Captain/ })).toBeEnabled();
  await press(page, 'What each role can see and do');
  await expect(sheet(page).locator('tbody tr')).toHaveCount(31);
  // Closes the role table alone. The invitation sheet beneath is topmost again, and invite types
  // into that.
  await page.keyboard.press('Escape');
  await invite(page, 'nina@example');
  await expect(sheet(page)).toContainText('Enter the email address the person uses.');
  // The refused address left the sheet open, so the second try overwrites it there.
  await invite(page, 'nina@example.com');
  await told(page, 'Invited — nina@example.com');
  await press(page, 'Invite someone');
  // An address that already belongs to a demo person is linked instead of invited.
  await invite(page, DEMO_PEOPLE.admin.email);
  await told(page, 'Linked — ');

  await rowOf(page, 'Anton').click();
  await expect(sheet(page).locator('.pp-qr img')).toBeVisible();
  await expect(sheet(page).getByRole('row', { name: boreas.name })).toContainText('as Accountant there');
  await press(sheet(page), '+ Attach an email');
  await sheet(page).getByLabel('Email to attach').fill('anton@home.example');
  await press(sheet(page), 'Attach');
  await expect(sheet(page)).toContainText('Added — Anton gets a code');
  await page.keyboard.press('Escape');

  await press(page, 'Departments and abilities');
  await expect(page.getByLabel('Luka Peric: Approve the budget')).toBeDisabled();
  const head = page.getByLabel('Luka Peric leads the department');
  await head.check();
  // The tick must not cost the box its focus, or a keyboard user would lose their place in the
  // table.
  await expect(head).toBeFocused();
  await press(page, 'Save');
  await told(page, 'Offered: Order provisions and stores');
  await expect(listRow(page, 'Luka Peric · deck, head of department')).toBeVisible();
  expect(await seriousAxeFindings(page)).toEqual([]);

  await press(page, 'People list…');
  await choose(page, 'Luka', 'Move to…');
  await sheet(page).getByLabel(boreas.name).check();
  await press(sheet(page), 'Move Luka');
  await told(page, `Luka moved to ${boreas.name}`);
  await choose(page, 'Callum', 'Remove from');
  // Removal warns about cash still in his keeping, so it is cancelled here and Callum stays.
  await expect(sheet(page)).toContainText('Callum still keeps the cash in “Bridge safe” and “Dollar wallet”');
  await press(sheet(page), 'Cancel');
  // The same steps end differently: Helena goes, while Marco's removal is refused with a message
  // that at least one person must remain.
  for (const [name, outcome] of Object.entries({ Helena: 'Helena removed', Marco: 'at least one person' })) {
    await choose(page, name, 'Remove from');
    await press(sheet(page), 'Remove');
    await told(page, outcome);
  }
});

test('a switch, a suspension and an asset added offline reach the captain’s own device', async ({ openDemo }) => {
  const { app } = await openDemo(LIST);
  // A second window on the same demo, signed in as the captain; what the first window saves shows
  // here after a sync.
  const { app: his } = await openDemo({ as: 'captain', tab: 'assets' });
  const { page } = app;
  const statements = his.page.getByRole('group', { name: /^Tabs of / }).getByRole('button', { name: 'Statements' });
  await expect(statements).toBeVisible();

  await choose(page, 'Callum', 'Switches…');
  await sheet(page).getByRole('switch', { name: 'See transactions' }).uncheck();
  await press(sheet(page), 'Save');
  await told(page, 'Switches saved');
  await his.bridge.syncLogNow(null);
  await expect(statements).toBeHidden();
  await choose(page, 'Callum', 'Change role');
  // The switch set by hand outlives the change of role, so Statements stays hidden for the new
  // accountant until the switches are reset to the role's defaults.
  await expect(sheet(page)).toContainText('1 switch stays set for Callum');
  await sheet(page).getByLabel('Accountant').check();
  const warning = /^Only .* can make Callum a captain again\. Callum still keeps the cash in “Bridge safe”/;
  await expect(sheet(page).getByText(warning)).toBeVisible();
  await press(sheet(page), 'Save');
  await told(page, 'Saved');
  await his.bridge.syncLogNow(null);
  await expect(statements).toBeHidden();
  await choose(page, 'Callum', 'Switches…');
  await press(sheet(page), 'Reset to Accountant defaults');
  await press(sheet(page), 'Save');
  await told(page, 'Switches saved');
  await his.bridge.syncLogNow(null);
  await expect(statements).toBeVisible();

  await openTab(app, { tab: 'assets' });
  await press(page, '+ Add an asset');
  await page.getByLabel('Name', { exact: true }).fill('Chase boat');
  await page.keyboard.press('Escape');
  await press(page, 'Stay');
  // The connection is cut with the form still open, so the asset is saved on this device alone and
  // marked as waiting.
  app.sandbox.setOffline(true);
  await page.getByLabel('Value').fill('185,000.50');
  await page.keyboard.press('Enter');
  await expect(listRow(page, 'Chase boat')).toContainText('waiting to sync');
  // The unsynced boat counts at once: 185,000.50 on top of 168,000.00 makes 353,000.50, and pounds
  // are kept apart, not converted.
  await expect(page.getByText('€353,000.50 · £34,500.00 · each currency on its own')).toBeVisible();
  app.sandbox.setOffline(false);
  await app.bridge.syncLogNow(null);
  await expect(listRow(page, 'Chase boat')).not.toContainText('waiting to sync');
  await his.bridge.syncLogNow(null);
  await expect(listRow(his.page, 'Chase boat')).toContainText('€185,000.50');

  await openTab(app, LIST);
  // An answer without any company freezes nothing, so he needs a second one.
  app.sandbox.network.directory.addMember(DEMO_PEOPLE.captain, boreas, 'crew');
  await choose(page, 'Callum', 'Suspend');
  await press(sheet(page), 'Suspend');
  // Polled because the freeze may not show at the first sync; accessState syncs again on each
  // attempt.
  await expect.poll(() => accessState(his)).toBe('frozen');
  await choose(page, 'Callum', 'Reactivate');
  await told(page, 'Callum reactivated');
  await his.bridge.companiesRefresh();
  await expect.poll(() => accessState(his)).toBe('active');
});

test('ownership is shown from both sides, and cannot loop or pass 100%', async ({ openDemo }) => {
  const { app, mcIdOf } = await openDemo({ company: 'boreas', tab: 'structure' });
  const { page } = app;
  // Fills in the form that is already open and submits it; a refused share leaves the form in
  // place for another try.
  const own = async (company: Parameters<typeof mcIdOf>[0], share: string) => {
    await page.getByLabel('Company', { exact: true }).selectOption(String(mcIdOf(company)));
    await page.getByLabel('Share').fill(share);
    await press(page, 'Add owned company');
  };
  await expect(listRow(page, holding.name)).toContainText('60%');
  await press(page, '+ Add an owned company');
  // The holding already owns 60% of this company, so owning a part of the holding in return would
  // close a circle.
  await own('holding', '10');
  await expect(page.getByText('That would make a loop')).toBeVisible();

  await openTab(app, { company: 'management', tab: 'structure' });
  await press(page, '+ Add an owned company');
  // With the holding's 60%, 41 would come to 101% and is refused; 40 makes exactly 100% and is
  // accepted.
  await own('boreas', '41');
  await expect(page.getByText('would add up to 101%')).toBeVisible();
  await own('boreas', '40');
  await expect(listRow(page, '40%')).toContainText(boreas.name);
  await press(listRow(page, '40%'), `Remove ${boreas.name}`);
  await press(sheet(page), 'Remove');
  await expect(listRow(page, '40%')).toBeHidden();
});
