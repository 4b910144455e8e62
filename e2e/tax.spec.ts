/*
 * Three Playwright tests drive the tax tab of a demo window from the first press to the files it
 * leaves behind. Each opens a demo of its own, works the page by accessible names, and checks the
 * result on the page and, where the page alone proves too little, on disk or through the app's
 * bridge. Within a test the steps build on one another: a profile is confirmed before it is
 * edited, and a run is prepared before it is kept. Answers to file dialogs are set before the
 * press that needs them.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync } from 'node:fs';
import { expect } from '@playwright/test';
import { test } from '#testing/window';
import { seriousAxeFindings } from '#testing/window/axe';
import { lookAtRecords } from '#testing/window/controls';
import { openTab } from '#testing/window/demo';
import { confirmCharterProfile, prepareForMalta } from '#testing/window/tax';

test('the VAT tab confirms a profile, explains a document, keeps a signed run and saves its files', async ({
  openDemo,
}) => {
  // The bridge calls further down take the id that mcIdOf gives for the company key, so they act
  // on the same company that the page shows.
  const { app, mcIdOf } = await openDemo({ company: 'boreas', tab: 'tax' });
  const { page } = app;
  // Names are matched exactly, because a plain match also accepts parts of names: "Prepare" would
  // find "Prepare the run again" too, and Playwright refuses to click when several elements match.
  const press = (name: string) => page.getByRole('button', { name, exact: true }).click();
  await expect(page.getByRole('button', { name: 'The VAT profile is not confirmed' })).toBeVisible();

  // Money that went round the group pays for nothing, once somebody has said that it did.
  await page.getByRole('button', { name: /movements to type$/ }).click();
  // all() takes the matches that are there now and does not wait. Each one is then found again by
  // its position, so the loop relies on the list keeping its length until the run is prepared
  // again.
  for (const type of await page.getByLabel('It is').all()) await type.selectOption('Group company');
  await press('Prepare the run again');
  await expect(page.getByText('Bank movements ·')).toBeVisible();
  // The optional "s" covers one movement as well as several. A missing element counts as hidden,
  // so the line above first makes sure that the bank section is drawn.
  await expect(page.getByText(/movements? to type/)).toBeHidden();

  // Both locators are looked up again at every use. After an answer, toCheck.first() is therefore
  // whatever stands first in the list at that moment.
  const side = page.locator('.tax-side');
  const toCheck = page.locator('.tax-to-check button');
  await toCheck.first().click();
  await expect(side.getByRole('heading', { name: 'What the law says' })).toBeVisible();
  await expect(side).toContainText('What to do');
  expect(await seriousAxeFindings(page)).toEqual([]);
  await press('Set what the line is');
  await side.getByLabel('What the line is').selectOption('fuel');
  await expect(side.getByRole('button', { name: 'Set what the line is' })).toBeVisible();
  // The next one is answered without looking for the list again.
  await expect(toCheck.first()).toBeInViewport();
  await page.keyboard.press('Escape');
  await expect(side).toBeHidden();

  // The helper leaves the panel open on the profile, and the checks and the press on Edit that
  // follow depend on it.
  await confirmCharterProfile(page);
  await expect(side).toContainText('Commercial — chartering / commercial navigation · deduction full');
  await expect(page.getByText('The VAT profile is not confirmed')).toBeHidden();

  await press('Edit');
  await side.getByLabel('A taxable business').uncheck();
  // Going through "none" makes "full" a new choice, whatever unchecking the box has done to the
  // select. Choosing it must check the box again, so that a full right to deduct does not stand
  // beside a business that is not taxable.
  await side.getByLabel('Right to deduct').selectOption('none');
  await side.getByLabel('Right to deduct').selectOption('full');
  await expect(side.getByLabel('A taxable business')).toBeChecked();
  await side.getByLabel('Notes').fill('Ask the accountant');
  // Escape puts the panel away but keeps the unsaved note, which is there when the profile is
  // opened again. Close asks first, and "Leave" confirms it.
  await page.keyboard.press('Escape');
  await press('Profile confirmed');
  await expect(side.getByLabel('Notes')).toHaveValue('Ask the accountant');
  await side.getByRole('button', { name: 'Close' }).last().click();
  await press('Leave');
  await expect(side.getByLabel('Notes')).toBeHidden();

  // Nothing about its invoice tells that a purchase was the owner's own.
  await page
    .getByRole('row', { name: /^Deductible input VAT charged by suppliers/ })
    .first()
    .click();
  await side.locator('.k-list-row button').first().click();
  await press('Set what can be deducted');
  // The choice is passed as the string "0". Zero has to count as an answer given by a person and
  // not as nothing chosen, which the text of the panel then shows as 0%.
  await side.getByLabel('What can be deducted').selectOption('0');
  await expect(side).toContainText('Deduction set by a person: 0%');
  // There may be more of them, so the panel leads back to the list.
  await page.keyboard.press('Escape');
  // Focus returns to the row that was opened, so somebody who works by keyboard can go on from
  // there.
  await expect(side.locator('.k-list-row button').first()).toBeFocused();

  await press('Ask VIES for the VAT numbers');
  await expect(page.getByText('Every EU number checked with VIES')).toBeVisible();

  await press('Choose dates');
  // Only the start is filled in, and it lies centuries ahead, so the form holds no usable period
  // and must refuse with a message.
  await page.getByLabel('From', { exact: true }).fill('2999-01-01');
  await press('Prepare');
  await expect(page.locator('.toast')).toHaveText('Choose a start and an end date');

  // A colleague changes something meanwhile. The run is refused and prepared again, so the next press keeps it.
  const { profile } = await app.bridge.vatProfileGet(mcIdOf('boreas'));
  // The save goes through the bridge, past the open page, so the run on the screen rests on an
  // older profile. Only the note differs, which shows that even a change that touches no figure
  // makes the run stale.
  await app.bridge.vatProfileSave(mcIdOf('boreas'), { ...profile, notes: 'Agreed with the owner' });
  await press('Save for the accountant');
  await expect(page.locator('.toast')).toHaveText(/^Prepare the run again/);

  const folder = app.file('for the accountant');
  // The folder starts empty, so the count of 7 below covers just what this press writes. The
  // message is awaited first because the folder is read once, without trying again.
  mkdirSync(folder);
  app.desktop.answerDialog(folder);
  await press('Save for the accountant');
  await expect(page.locator('.toast')).toHaveText('Saved 7 files for the accountant');
  expect(readdirSync(folder)).toHaveLength(7);
  await expect(page.getByRole('button', { name: 'Kept · signed' })).toBeDisabled();
  // An array in toMatchObject must have the same length, so this also proves that the refused
  // press kept nothing: there is one run, and it is signed.
  expect(await app.bridge.vatRuns(mcIdOf('boreas'))).toMatchObject([
    { profileConfirmed: true, signature: expect.any(String) },
  ]);

  const thisYear = page.getByRole('button', { name: /so far$/ });
  await thisYear.click();
  await expect(side).toBeHidden();
  // The run of the earlier period is kept, but this one belongs to another period, so it can still
  // be signed.
  await expect(page.getByRole('button', { name: 'Keep this run (signed)' })).toBeEnabled();

  // The tab is drawn anew, and must not offer another period's run for signing.
  await page.locator('.tax-tab').evaluate((tab) => tab.setAttribute('data-before', ''));
  await press('Refresh');
  // The mark goes away with the element that carried it, so a count of zero proves that the tab
  // was replaced. Without this, the check of the chosen period could pass on the old tab.
  await expect(page.locator('.tax-tab[data-before]')).toHaveCount(0);
  await expect(thisYear).toHaveAttribute('aria-pressed', 'true');

  // Not while something is chosen in the profile and not saved yet.
  await press('Profile confirmed');
  await press('Edit');
  await page.getByLabel('Pro-rata percentage').fill('60');
  // Typing a percentage moves the select to pro rata by itself. "none" is then chosen over it, so
  // the draft differs from what the form would set alone.
  await expect(page.getByLabel('Right to deduct')).toHaveValue('pro_rata');
  await page.getByLabel('Right to deduct').selectOption('none');
  await press('Refresh');
  await expect(page.locator('#tc-refresh')).toContainText('Up to date');
  await expect(page.getByLabel('Right to deduct')).toHaveValue('none');
  await lookAtRecords(page, 'VAT & tax');
  await press('Profile confirmed');
  // Edit was not pressed again, so the value can only come from the draft that was still open.
  await expect(page.getByLabel('Right to deduct')).toHaveValue('none');
});

test('the VAT report exports its period, recalculates, and keeps a run of its own', async ({ openDemo }) => {
  const { app } = await openDemo({ tab: 'tax' });
  const { page } = app;
  await page.getByRole('button', { name: 'Full report' }).first().click();
  const report = page.getByRole('dialog', { name: 'VAT report' });
  // The search stays inside the dialog, since the tab behind it has buttons with the same names,
  // such as the one that keeps a run.
  const press = (name: string) => report.getByRole('button', { name, exact: true }).click();
  await expect(report.getByText(/^Invoices in this period/)).toBeVisible();

  const csv = app.file('report.csv');
  app.desktop.answerDialog(csv);
  await press('Export CSV');
  // Nothing on the page is awaited after the export, so the file itself is polled, and counts as
  // empty until it exists. The text must begin with a byte order mark, by which spreadsheet
  // programs recognise UTF-8, and the s flag lets the pattern run over the lines before the first
  // "input," row.
  await expect
    .poll(() => (existsSync(csv) ? readFileSync(csv, 'utf8') : ''))
    .toMatch(/^\uFEFFTolvik Quendrill — VAT report — Q\d.*\r\ninput,/s);
  app.desktop.answerDialog(app.file('return.pdf'));
  await press('Export return');
  await expect(page.locator('.toast')).toContainText('VAT return worksheet saved to return.pdf');

  await press('What changed');
  await expect(report.getByRole('heading', { name: /^Read again: \d+ documents/ })).toBeVisible();
  await press('Recalculate');
  // The error line is looked at once nothing is busy, as a recalculation may fail only at its end.
  await expect(report.locator('[aria-busy="true"]')).toHaveCount(0);
  await expect(report.locator('.sheet-error')).toBeHidden();

  await report.getByLabel('Check VAT numbers with VIES').uncheck();
  await press('Prepare the run');
  await press('Keep this run (signed)');
  // Open points do not stop a run from being kept; the message counts them instead.
  await expect(report.getByText(/^Run VR-\S+ kept — \d+ things were not ready/)).toBeVisible();
  await expect(report.getByRole('table', { name: 'Runs kept' })).toContainText('Yes');
});

test('the tax packs get a home country and an accountant, and prepare the accountant’s folder', async ({
  openDemo,
}) => {
  const { app, mcIdOf } = await openDemo({ tab: 'tax', params: { view: 'tax' } });
  const { page } = app;
  const kind = page.getByRole('group', { name: 'Filter gaps by kind' }).first().getByRole('button').nth(1);
  // The filter starts unpressed, so the first click turns it on and the second turns it off again.
  for (const pressed of ['true', 'false']) {
    await kind.click();
    await expect(kind).toHaveAttribute('aria-pressed', pressed);
  }

  // The home country is taken off the card through the bridge, and the tab is opened again so that
  // it asks for one.
  await app.bridge.companyCardEdit(mcIdOf('boreas'), [{ kind: 'set', path: 'tax.tax_country', value: null }]);
  await openTab(app, { company: 'boreas', tab: 'tax', params: { view: 'tax' } });
  // The label asks for a two-letter code, but the name of the country is accepted as well.
  await page.getByLabel('VAT country (ISO-2)').fill('Malta');
  await page.keyboard.press('Enter');
  await expect(page.locator('.tax-country-head').first()).toContainText(/Malta.*Home jurisdiction/);
  expect(await seriousAxeFindings(page)).toEqual([]);

  await page.getByRole('button', { name: 'Add', exact: true }).click();
  await expect(page.getByLabel('Firm', { exact: true })).toBeFocused();
  await page.getByLabel('Firm', { exact: true }).fill('Vella & Partners');
  await page.getByLabel('Email', { exact: true }).fill('vat@vella.example');
  await page.keyboard.press('Enter');
  await expect(page.getByText('Vella & Partners · vat@vella.example')).toBeVisible();

  await prepareForMalta(page);
  // opened() lists what the app has asked the desktop to open, in order. The folder comes first,
  // which is why it is read below, and the mail to the accountant is second.
  await expect.poll(() => app.desktop.opened()).toHaveLength(1);
  const files = readdirSync(app.desktop.opened()[0] ?? '');
  expect(files.filter((name) => name.endsWith('.pdf')).length).toBeGreaterThanOrEqual(3);
  await page.getByRole('button', { name: 'Compose email' }).click();
  // The @ may be percent-encoded in a mailto address, so both spellings pass.
  await expect.poll(() => app.desktop.opened()[1]).toMatch(/^mailto:vat(@|%40)vella\.example/);
});
