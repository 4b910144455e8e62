/*
 * Drives the payroll screens of the demo in a real window, from a contract read out of a PDF to a
 * paid payslip, and from a company statement to crew certificates. A test opens its own demo,
 * clicks through it as a person would, and uses app.bridge where a change has to come from
 * somewhere else or stored data must be looked at. The steps inside a test build on one another,
 * so an amount, a contract or an account number set early is expected again further down. Locators
 * are looked up afresh at each use, which is why one row or form constant serves several tabs and
 * dialogs.
 */
import { expect, type Page } from '@playwright/test';
import { certificatePdf } from '#sandbox/model/samples/certificate';
import { contractPdf } from '#sandbox/model/samples/contract';
import { dayParts, localDay } from '#shared/days';
import { test } from '#testing/window';
import { seriousAxeFindings } from '#testing/window/axe';
import { press } from '#testing/window/controls';
import { confirmAmount, enterBankCode, paymentSheet } from '#testing/window/payments';

const showTab = (page: Page, name: string) => page.getByRole('tab', { name }).click();
const toastOf = (page: Page) => page.locator('.toast');

// The order matters: the run stays blocked until the rule pack is verified, and approval, payslip
// and payment each need the step before them.
test('a contract is read, blocked until the year’s figures are verified, corrected, issued and paid', async ({
  openDemo,
}) => {
  const { app } = await openDemo({ company: 'boreas', tab: 'payroll' });
  const { page } = app;
  const form = page.getByRole('dialog');
  const row = page.getByRole('row', { name: /Ivana Kovač/ });
  // The hold is placed before Refresh is pressed, and arrived is awaited, so the request is surely
  // in flight while the contract form opens.
  const refreshing = app.sandbox.hold('GET /changes');
  await press(page, 'Refresh');
  await refreshing.arrived;
  // The file dialog's answer is set before the press that opens the dialog.
  app.desktop.answerDialog(app.file('Contract.pdf', await contractPdf()));
  await press(page, 'Add contract from PDF…');
  await expect(form.locator('.sheet-field', { hasText: 'Pay day' })).toContainText('45%');
  // The refresh ends under the open form, and leaves it.
  refreshing.release();
  // Waiting for the label to change proves the refresh has ended; checking the form sooner could
  // pass while the request was still held.
  await expect(page.locator('#tc-refresh')).not.toContainText('Refreshing');
  await expect(form.getByLabel('Governing scheme')).toHaveValue('hr-2026');
  // Nothing was typed, but the reading would be lost.
  await page.keyboard.press('Escape');
  await press(page, 'Stay');
  // Without an amount activation is disabled with a reason, and the draft is refused as well, by a
  // toast; the form stays open for the amount to be typed.
  await form.getByLabel('Monthly amount', { exact: true }).clear();
  await expect(form.getByText('To activate, fill in: monthly amount.')).toBeVisible();
  await expect(form.getByRole('button', { name: 'Save & activate' })).toBeDisabled();
  await press(form, 'Save as draft');
  await expect(toastOf(page)).toContainText(/amount/i);
  await form.getByLabel('Monthly amount', { exact: true }).fill('3000');
  await expect(form.getByRole('region', { name: 'Payslip preview' })).toContainText(
    /wait until a named person has verified that year’s figures/,
  );
  expect(await seriousAxeFindings(page)).toEqual([]);
  await press(form, 'Save & activate');
  // Activating the contract is allowed while its rule pack is unverified; the badge counts that
  // pack, and the block comes later, in the run.
  await expect(page.getByRole('img', { name: '1 rule pack in use still unverified' })).toBeVisible();

  await showTab(page, 'Pay runs');
  await press(page, 'Compute run');
  await expect(row).toContainText('Blocked');
  await press(row, 'Verify rule pack…');
  // Found by its unverified wording, so this locator serves until the pack is verified; the check
  // after that goes through the page.
  const pack = page.locator('.pr-pack', { hasText: 'Unverified — 1 contract blocked' });
  const lowRate = pack.getByLabel('Municipal income tax — lower rate (%)');
  await expect(lowRate).toHaveValue('23');
  await pack.getByLabel('Verified by').fill('Anton Zammit');
  // An emptied rate must stop the verification: Enter in the note puts the focus on the empty
  // field instead of submitting.
  await lowRate.fill('');
  await pack.getByLabel('Verification note').press('Enter');
  await expect(lowRate).toBeFocused();
  // The rate goes from 23 to 20 before verifying, and the pay figures expected further down rest
  // on it.
  await lowRate.fill('20');
  expect(await seriousAxeFindings(page)).toEqual([]);
  await pack.getByLabel('Verification note').press('Enter');
  await expect(page.getByText(/^Verified by Anton Zammit/)).toBeVisible();
  await showTab(page, 'Pay runs');
  await expect(row).toContainText('Computed');
  await showTab(page, 'Contracts');
  await press(row, 'Edit');
  // Switched to net, the preview shows the 3,000.00 as what is paid out. Cancel below drops this,
  // so the later run still computes from gross and arrives at 2,040.00.
  await form.getByLabel('Basis').selectOption('net');
  await expect(form.getByRole('region', { name: 'Payslip preview' })).toContainText('€3,000.00');
  // Typed, and "Add" forgotten.
  await form.getByLabel('Recurring deductions from net: label').fill('Loan');
  await form.getByLabel('Recurring deductions from net: amount').fill('100');
  await expect(form.getByRole('region', { name: 'Payslip preview' })).toContainText('Contractual deductions');
  await page.keyboard.press('Escape');
  await press(page, 'Stay');
  await expect(form.getByLabel('Recurring deductions from net: label')).toHaveValue('Loan');
  await press(form, 'Cancel');
  // Next season's contract begins with what is known of the person, and with nobody else's details.
  await press(page, 'Add manually');
  await form.getByLabel('Role').fill('Bosun');
  // Index 0 is the choice without a profile, index 1 the first person. Going back to 0 must empty
  // the IBAN that came from the profile and keep the role typed by hand.
  await form.getByLabel('Employee profile').selectOption({ index: 1 });
  await expect(form.getByLabel('Full name')).toHaveValue('Ivana Kovač');
  await expect(form.getByLabel('IBAN', { exact: true })).toHaveValue(/^HR60/);
  await form.getByLabel('Employee profile').selectOption({ index: 0 });
  await expect(form.getByLabel('IBAN', { exact: true })).toHaveValue('');
  await expect(form.getByLabel('Role')).toHaveValue('Bosun');
  // Their new account is at another bank.
  await form.getByLabel('IBAN', { exact: true }).fill('DE89 3704 0044 0532 0130 00');
  await form.getByLabel('Employee profile').selectOption({ index: 1 });
  await expect(form.getByLabel('Full name')).toHaveValue('Ivana Kovač');
  // The typed IBAN is kept over the profile's, so the profile's BIC must stay out: it would name a
  // different bank from the account.
  await expect(form.getByLabel('BIC', { exact: true })).toHaveValue('');
  await press(form, 'Cancel');
  await showTab(page, 'Pay runs');
  await press(page, 'Compute run');
  // The first figure is the net pay, the second comes after it in the same row; the dots between
  // them allow for whatever cells stand there.
  await expect(row).toContainText(/€2,040\.00.*3,495\.00/);

  await press(row, '+ Item');
  await form.getByLabel('Kind').selectOption('advance');
  // Typed key by key with a decimal comma, which has to be read as one hundred: 2,040.00 less
  // 100.00 gives the 1,940.00 expected in the row.
  await form.getByLabel('Amount (EUR)').pressSequentially('100,00');
  await page.keyboard.press('Enter');
  await expect(row).toContainText('€1,940.00');
  await press(page, 'Approve run');
  await expect(page.getByText('Approved', { exact: true })).toBeVisible();
  // Once the run is approved its items are fixed, so Remove is answered with a toast and the
  // dialog has to be closed by hand.
  await press(row, 'Salary advance (deducted) −100.00');
  await press(form, 'Remove');
  await expect(toastOf(page)).toContainText(/approved/i);
  await page.keyboard.press('Escape');

  await press(row, 'Issue payslip');
  await expect(row).toContainText('QZY-');
  // Settling by hand marks the payslip paid with no payment matched. It is then taken back, since
  // Pay… is needed for the real payment that follows.
  await press(row, 'More for Ivana Kovač');
  await page.getByRole('menuitem', { name: 'Nothing more is owed…' }).click();
  await expect(form).toContainText('No payment is matched to the €1,940.00.');
  await press(form, 'Nothing more is owed');
  await expect(row).toContainText('Paid');
  await press(row, 'More for Ivana Kovač');
  await page.getByRole('menuitem', { name: 'The rest is owed after all' }).click();
  await press(row, 'Pay…');
  // Waits until the country line shows something other than a dash, so signing does not start
  // before the payee's country is filled in.
  await paymentSheet(page)
    .getByText(/^Country: (?!—)/)
    .waitFor();
  await press(page, 'Sign & pay');
  // The amount typed to confirm is the net after the advance, 1,940.00.
  await confirmAmount(page, '1940.00');
  await enterBankCode(page);
  await press(page, 'Done');
  await expect(row).toContainText('Paid');
});

test('a settlement is issued, certificates are scanned and confirmed, and a new hand is invited', async ({
  openDemo,
}) => {
  const { app, mcId } = await openDemo({ tab: 'payroll' });
  const { page } = app;
  const form = page.getByRole('dialog');
  await showTab(page, 'Pay runs');
  await press(page, 'Issue statement');
  await expect(form).toContainText('Suggested for Nina Calleja, whose contract ends, and not added');
  await press(form, 'Issue');
  await expect(page.getByRole('button', { name: 'Pay €18,412.60…' })).toBeVisible();
  // The statement stands as three issued rows; settling it must clear all three together, and
  // taking that back must return all three.
  await expect(page.getByRole('row', { name: /^Issued/ })).toHaveCount(3);
  const more = page.getByRole('button', { name: 'More for Bluewater Crew Services Ltd' });
  await more.click();
  await page.getByRole('menuitem', { name: 'Nothing more is owed…' }).click();
  await press(form, 'Nothing more is owed');
  await expect(page.getByRole('row', { name: /^Issued/ })).toHaveCount(0);
  await more.click();
  await page.getByRole('menuitem', { name: 'The rest is owed after all' }).click();
  await expect(page.getByRole('row', { name: /^Issued/ })).toHaveCount(3);
  // Names match by substring, and “Pay €18,412.60…” does not contain “Pay…”, so the statement's
  // own button does not disturb this check.
  await expect(page.getByRole('button', { name: 'Pay…' })).toBeHidden();
  // Nobody has verified the next year's figures yet.
  const year = dayParts(localDay()).year + 2;
  await page.getByLabel('Period').fill(`${year}-01`);
  await press(page, 'Compute run');
  await press(form, `Compute January ${year}`);
  const newest = page.locator('.pr-run').filter({ hasText: `January ${year}` });
  await press(newest, 'Approve run');
  // Approval names the people who would be left out and asks first; after Cancel the run must
  // still be waiting for approval.
  await expect(form).toContainText(/^Approve January \d{4} without Luka Peric, .* and Tomasz Wrona\?/);
  await press(form, 'Cancel');
  await expect(newest.getByRole('button', { name: 'Approve run' })).toBeVisible();
  await showTab(page, 'Payroll companies');
  await expect(page.getByText('€150.00 per employee · management 500.00')).toBeVisible();
  await expect(page.getByRole('button', { name: 'Delete' })).toBeHidden();
  await press(page, 'Edit');
  // Dot for thousands with a comma for decimals is refused, not guessed at, and the form stays
  // open so that 500 can be typed over it.
  await form.getByLabel('Management fee / month').fill('1.250,00');
  await press(form, 'Save payroll company');
  await expect(toastOf(page)).toHaveText('Type the amount in figures, for example 1,250.50.');
  await form.getByLabel('Management fee / month').fill('500');
  const rules = form.getByLabel('Default rule pack for its contracts');
  await rules.selectOption('None — set per contract');
  await press(form, 'Save payroll company');
  // Reopened to show that having no default pack was really stored, and did not fall back to the
  // earlier one.
  await press(page, 'Edit');
  await expect(rules).toHaveValue('');
  await press(form, 'Cancel');

  await showTab(page, 'People');
  await press(page, 'Open Luka Peric’s profile');
  await press(page.getByRole('row', { name: /To confirm/ }), 'Confirm');
  await expect(page.getByRole('row', { name: /ENG1-517930/ })).toContainText('Valid');
  expect(await seriousAxeFindings(page)).toEqual([]);

  await showTab(page, 'People');
  await press(page, 'Open Nina Calleja’s profile');
  // The number written into the PDF is how the new row is found below, and again among the
  // renewals.
  app.desktop.answerDialog(app.file('Medical.pdf', await certificatePdf({ number: 'ENG1-600113' })));
  await press(page, 'Add certificate');
  await expect(form.getByLabel('Expires')).toHaveValue('2028-02-08');
  await press(form, 'Add certificate');
  await expect(page.getByRole('row', { name: /ENG1-600113/ })).toContainText('Open');
  // Changed by a colleague while the panel is open.
  const iban = 'DE89370400440532013000';
  // The whole record is spread back with a new IBAN, so the save changes that one field. The edit
  // form must then load the fresh value, or saving the phone number would put the old account
  // back.
  const nina = (await app.bridge.payrollEmployeesList(mcId)).find(({ fullName }) => fullName === 'Nina Calleja');
  await app.bridge.payrollEmployeeSave(mcId, { ...nina, iban });
  await press(page, 'Edit details');
  await expect(form.getByLabel('IBAN')).toHaveValue(iban);
  await form.getByLabel('Phone').fill('+356 7900 1122');
  await press(form, 'Save profile');
  await expect(page.getByText('+356 7900 1122')).toBeVisible();

  await press(page, 'Invite to Mossbinder');
  await form.getByLabel('Their e-mail').fill('nina@aurelia');
  await press(form, 'Send invitation');
  await expect(form.getByText(/^Their e-mail address first/)).toBeVisible();
  await form.getByLabel('Their e-mail').fill('nina.calleja@aurelia.example');
  await press(form, 'Send invitation');
  await expect(page.getByText(/^Invited · /)).toBeVisible();

  // Both routes, a scan confirmed and a certificate added from PDF, must reach the crew renewals;
  // other entries may stand beside them.
  const renewed = (await app.bridge.crewRenewals(mcId)).map(({ number }) => number);
  expect(renewed).toEqual(expect.arrayContaining(['ENG1-517930', 'ENG1-600113']));

  await showTab(page, 'Contracts');
  const captain = page.getByRole('row', { name: /Callum Reid/ });
  const his = (await app.bridge.payrollContractsList(mcId)).find(({ employeeName }) => employeeName === 'Callum Reid');
  // Changed through the bridge while the list is on screen. Ending the contract must keep the new
  // IBAN and not write back the copy the list had loaded.
  await app.bridge.payrollContractSave(mcId, { ...his, employeeIban: iban });
  await press(captain, 'End…');
  await press(form, 'End contract');
  await expect(captain).toContainText('DE89 3704');
  await press(captain, 'Delete');
  await press(form, 'Delete');
  // Ending is allowed but deletion is refused, because payslips refer to the contract.
  await expect(toastOf(page)).toHaveText('This contract has payslips — end it instead of deleting it');
});

test('the captain sees the crew alone, without pay', async ({ openDemo }) => {
  const { page } = (await openDemo({ as: 'captain', tab: 'payroll' })).app;
  // Given a list, toHaveText also checks the count, so a second tab would fail here.
  await expect(page.getByRole('tab')).toHaveText(['People']);
  await press(page, 'Open Sofia Marin’s profile');
  // Waiting for this sentence first makes the two hidden checks below mean something: they would
  // also pass on a profile that had not been drawn yet.
  await expect(page.getByText(/^Pay is for payroll roles/)).toBeVisible();
  await expect(page.getByRole('row', { name: /^Medical/ })).toContainText(/Expires in \d+ days/);
  await expect(page.getByText('IBAN')).toBeHidden();
  await expect(page.getByRole('button', { name: 'Add certificate' })).toBeHidden();
});

test('where a contract pays somebody’s account under another name, it is asked whether they are one person', async ({
  openDemo,
}) => {
  const { app, mcId } = await openDemo({ tab: 'payroll' });
  const { page } = app;
  // With one dialog open both locators find the same one; when the question opens over the
  // contract form, first stays on the form and last moves to the question.
  const [form, question] = [page.getByRole('dialog').first(), page.getByRole('dialog').last()];
  // Collects the distinct profile ids behind the matching contracts, so the size of the set tells
  // how many people the app takes them for.
  const profilesOf = async (name: RegExp) => {
    const contracts = await app.bridge.payrollContractsList(mcId);
    return new Set(contracts.filter(({ employeeName }) => name.test(employeeName)).map(({ employeeId }) => employeeId));
  };
  await showTab(page, 'Contracts');
  for (const [name, answer] of [
    ['Antonina Calleja', 'One person'],
    ['Paul Calleja', 'Two people'],
  ] as const) {
    await press(page, 'Add manually');
    await form.getByLabel('Full name').fill(name);
    await form.getByLabel('IBAN', { exact: true }).fill('MT39 HRBR 2201 3000 0000 4008 8213 607');
    await form.getByLabel('Monthly amount', { exact: true }).fill('3100');
    // Starting today makes the contract overlap Nina's, which brings the remark about the same
    // days into the question.
    await form.getByLabel('Start', { exact: true }).fill(localDay());
    await form.getByLabel('Governing scheme').selectOption('seafarer-gross');
    await press(form, 'Save & activate');
    await expect(question).toContainText(`Are Nina Calleja and ${name} one person?`);
    await expect(question).toContainText('covers some of the same days');
    await press(question, answer);
    await expect(page.getByRole('row', { name })).toBeVisible();
  }
  // “One person” puts Antonina's contract on Nina's profile, so the two names share one id; “Two
  // people” gives Paul his own, which makes two ids for the three names.
  expect((await profilesOf(/^(Nina|Antonina) Calleja/)).size).toBe(1);
  expect((await profilesOf(/Calleja/)).size).toBe(2);
});
