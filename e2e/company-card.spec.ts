/*
 * Follows a company's card between the app's window and the sandbox network that holds the shared
 * copy. Tests edit fields on screen, then read the network's fields, or set a field there as if it
 * had been changed elsewhere and refresh. When both sides changed one field, the card must ask
 * which value to keep. Answers to file dialogs are prepared before the button that opens the
 * dialog is pressed. The steps of a test share one card, so later ones rely on the values left by
 * earlier ones.
 */
import { existsSync } from 'node:fs';
import { expect } from '@playwright/test';
import { AURELIA_FRENCH_VAT, BOREAS_REGISTER_ADDRESS } from '#sandbox/demo/company-cards';
import { DEMO_COMPANIES, DEMO_PEOPLE } from '#sandbox/demo/people';
import { paperPdf } from '#sandbox/model/samples';
import { incorporationPaper } from '#sandbox/model/samples/papers';
import { signIn } from '#testing/password-sign-in';
import { test } from '#testing/window';
import { seriousAxeFindings } from '#testing/window/axe';
import { cardLine, editLine, openCard, pressAndConfirm } from '#testing/window/company-card';
import { press } from '#testing/window/controls';

test('a verified card is edited field by field, offline too', async ({ openDemo, sandbox }) => {
  const { app, mcId } = await openDemo({ as: 'manager', blank: true });
  const { page } = app;
  const { cards } = sandbox.network;
  const { uid } = DEMO_COMPANIES.aurelia;
  const card = await openCard(app);
  await expect(card.getByText('Verified company')).toBeVisible();
  await expect(card.locator('.cc-item', { hasText: 'vat-malta.pdf' })).toContainText(/Expires in \d+ days/);
  await expect(cardLine(card, 'Legal name')).toContainText('from the register');
  // A value that comes from the register offers no button at all, so it cannot be edited by hand.
  await expect(cardLine(card, 'Legal name').getByRole('button')).toHaveCount(0);
  expect(await seriousAxeFindings(page)).toEqual([]);

  await editLine(card, 'Display name', 'M/Y Aurelia II');
  await expect(page.locator('.tcn-company .tcn-name', { hasText: 'Aurelia II' })).toBeVisible();
  // After a save the focus must return to the button that opened the field, or a keyboard user
  // would lose their place.
  await expect(cardLine(card, 'Display name').getByRole('button', { name: 'Edit' })).toBeFocused();

  // A refused value is named in a message and never replaces the old one, which is still on the
  // card below.
  await editLine(card, 'Billing email', 'nobody');
  await expect(card.getByText(/^Not saved: Billing email\./)).toBeVisible();
  await expect(cardLine(card, 'Billing email')).toContainText('accounts@aurelia.example');
  await press(card, 'OK');

  sandbox.setOffline(true);
  await editLine(card, 'Phone', '+356 2124 0111');
  await expect(card.getByText('1 change on their way')).toBeVisible();
  // The network gets 0222 while 0111 waits in the app. The refresh finds both, shows 0222 as the
  // card's value, and Keep mine then sends 0111 over it.
  cards.set(uid, { 'contact.phone': '+356 2124 0222' });
  sandbox.setOffline(false);
  await press(card, 'Refresh');
  await expect(card.getByText('On the card: +356 2124 0222')).toBeVisible();
  await press(card, 'Keep mine');
  // Polled, because the choice is sent to the network after the press returns.
  await expect.poll(() => cards.of(uid).fields['contact.phone']).toBe('+356 2124 0111');

  await press(card, 'Make primary');
  await expect(cardLine(card, 'On invoices')).toContainText(AURELIA_FRENCH_VAT);
  // The choice of primary number has to reach the invoicing side as well, where the VAT profile is
  // a record of its own.
  expect((await app.bridge.vatProfileGet(mcId)).profile.registrations).toContainEqual(
    expect.objectContaining({ vatNumber: AURELIA_FRENCH_VAT }),
  );

  await press(card, 'Add a business address');
  const form = cardLine(card, 'A new business address');
  await form.getByLabel('Place').fill('Winter berth');
  await press(form, 'Save');
  // A place name alone is refused, and the form stays open with what was typed. The steps below
  // complete it.
  await expect(form.getByRole('alert')).toHaveText('A new address needs the address itself.');
  // What arrives meanwhile waits for the form.
  cards.set(uid, { 'contact.website': 'https://aurelia-two.example' });
  await press(card, 'Refresh');
  // Labels match on a part of their text by default, so without exact this could also find other
  // fields with the word in their label.
  await form.getByLabel('Address', { exact: true }).fill('Molo Vecchio, Genova');
  // Typed key by key, which fires the key events that fill leaves out. The two letters end up as
  // the country IT on the saved address.
  await form.getByLabel('Country').pressSequentially('it');
  await press(form, 'Save');
  await expect(card.getByText('Winter berth · IT')).toBeVisible();
  await expect(cardLine(card, 'Website')).toContainText('aurelia-two');
  // Of two values for one field, the first stands until the person decides.
  const phone = cardLine(card, 'Phone');
  await press(phone, 'Edit');
  // 0333 arrives while the field is open for editing. Saving 0444 must then raise the question and
  // not overwrite it, and Keep the card's drops 0444.
  cards.set(uid, { 'contact.phone': '+356 2124 0333' });
  await app.bridge.companyCardRefresh(mcId);
  await phone.getByRole('textbox').fill('+356 2124 0444');
  await press(phone, 'Save');
  await expect(card.getByText('On the card: +356 2124 0333')).toBeVisible();
  await press(card, 'Keep the card’s');
  await pressAndConfirm(card.locator('.cc-item', { hasText: 'Genova' }), 'Remove');
  await expect(card.getByText('Genova')).toHaveCount(0);

  await editLine(card, 'Notes', 'Quote the invoice number');
  // The note is stored inside the bank details, not as a field of its own. Only the note is
  // compared, whatever else the details hold.
  await expect.poll(() => cards.of(uid).fields['bank.details']).toMatchObject({ notes: 'Quote the invoice number' });
  // The file is 3 MB, over the 2 MB that the error names, so the logo is refused for its size.
  app.desktop.answerDialog(app.file('logo.png', Buffer.alloc(3 * 1024 * 1024)));
  await press(card, 'Change logo…');
  await expect(page.locator('.toast.error')).toContainText('2 MB');

  // An open card follows the sign-in.
  for (const device of sandbox.network.devices.of(DEMO_PEOPLE.manager)) device.state = 'ended';
  // The sessions were ended on the network only. This refresh is what lets the app find out, and
  // the open card then asks for a new sign-in.
  await app.bridge.companiesRefresh();
  const signInAgain = card.getByText('Sign in again to Tolvik Online to make changes.');
  await expect(signInAgain.first()).toBeVisible();
  await signIn(app, sandbox);
  await expect(signInAgain).toHaveCount(0);

  await press(cardLine(card, 'Phone'), 'Edit');
  // Escape works from the inside out: the first press leaves the field and returns the focus, the
  // second closes the card.
  await page.keyboard.press('Escape');
  await expect(cardLine(card, 'Phone').getByRole('button', { name: 'Edit' })).toBeFocused();
  await page.keyboard.press('Escape');
  await expect(card).toHaveCount(0);

  // This second app runs on the same sandbox network, so it sees the name given by the manager
  // above. The accountant may read the card but gets no Edit button.
  const second = await openCard((await openDemo({ as: 'accountant', blank: true })).app);
  await expect(second.getByRole('heading', { name: 'M/Y Aurelia II' })).toBeVisible();
  await expect(second.getByText('Only the company’s Owners and Managers check its register.')).toBeVisible();
  await expect(second.getByRole('button', { name: 'Edit', exact: true })).toHaveCount(0);
});

test('a company is filled from its paper and its register, screened and verified', async ({ openDemo, sandbox }) => {
  const { app } = await openDemo({ as: 'manager', blank: true });
  const card = await openCard(app, 'boreas');
  const paper = incorporationPaper('boreas');
  const file = app.file('certificate.pdf', await paperPdf(paper));
  app.desktop.answerDialog(file);
  await press(card, 'Add document…');
  await expect(cardLine(card, 'Registration no.')).toContainText(paper.registrationNumber ?? '?');
  // Wait until the first reading is over before the same file is added again. The second attempt
  // must be recognised as a document the card already has.
  await expect(card.getByText('Reading the document…')).toHaveCount(0);
  app.desktop.answerDialog(file);
  await press(card, 'Add document…');
  await expect(card.getByText(/already/)).toBeVisible();

  // The first search finds a company that is not plainly the one sought, and the second must not fetch it.
  await press(card, 'Other details…');
  await card.getByLabel('Company name').fill('Aurelia');
  // The number read from the paper is cleared, so the search goes by the name Aurelia, which
  // belongs to another company.
  await card.getByLabel('Registration number').fill('');
  await pressAndConfirm(card, 'Check with the register');
  await expect(card.getByText('The register is looking')).toBeVisible();
  await press(card, 'None of these — look up with other details');
  await pressAndConfirm(card, 'Check with the register');
  await press(card, 'Use the register’s');
  await expect(cardLine(card, 'Registered address')).toContainText(BOREAS_REGISTER_ADDRESS);
  // Only the match that was finally used has been fetched. A count of 2 would mean that the
  // uncertain one was fetched too.
  expect(sandbox.requests(/registry\/select/)).toHaveLength(1);

  await press(card, 'Screen all (3)');
  // Screening costs money, so the price of all three, $0.60, is shown for consent before anything
  // runs.
  await press(app.page.getByRole('dialog').filter({ hasText: '$0.60 together' }), 'Screen all');
  await expect(card.getByText('3 of 3 screened.')).toBeVisible();
  // A person left for review still counts as screened, which is why the line above already says 3
  // of 3.
  await expect(card.locator('.cc-item', { hasText: 'Viktor Dragomir' })).toContainText('AML: to review');

  await pressAndConfirm(card, 'Start the check');
  // The check runs in a window of its own, found by a part of its address. The click is told not
  // to wait for any navigation it starts.
  await (await app.window('/session/')).getByRole('button', { name: 'Approve' }).click({ noWaitAfter: true });
  await expect(card.getByText(/^Owners and officers checked: Helena/)).toBeVisible();
  await expect(card.getByText('Verified company')).toBeVisible();
});

test('a person checks their identity, and exports, deletes and restores their account', async ({
  openDemo,
  sandbox,
}) => {
  const { app } = await openDemo({ as: 'owner', blank: true });
  const { page } = app;
  const { owner } = DEMO_PEOPLE;
  sandbox.network.cards.set(DEMO_COMPANIES.personal.uid, { 'identity.date_of_birth': '23 September 1971' });
  const card = await openCard(app, 'personal');
  await press(card, 'Refresh');
  const birth = cardLine(card, 'Date of birth');
  await press(birth, 'Edit');
  // A date written in words must come into the field unchanged, not reformatted or emptied.
  await expect(birth.getByRole('textbox')).toHaveValue('23 September 1971');
  await press(birth, 'Cancel');
  await pressAndConfirm(card, 'Verify on my phone', 'Show the QR code');
  const phone = page.getByRole('dialog', { name: 'Scan with your phone' });
  await expect(phone.locator('img')).toBeVisible();
  await press(phone, 'Done');
  // Done only closes the code. The check is still open, so the code can be shown again.
  await expect(card.getByRole('button', { name: 'Show the QR code' })).toBeVisible();

  const payroll = card.getByRole('button', { name: 'Payroll' });
  await payroll.click();
  await expect(payroll).toHaveAttribute('aria-pressed', 'true');
  const saved = app.file('export.json');
  app.desktop.answerDialog(saved);
  await press(card, 'Make an export…');
  await expect(page.locator('.toast')).toHaveText('Export saved — export.json');
  expect(existsSync(saved)).toBe(true);

  // Putting the last second-factor check at zero makes it too old to count, so deleting has to ask
  // for the password and then a code.
  for (const device of sandbox.network.devices.of(owner)) device.twoFactorAt = 0;
  await pressAndConfirm(card, 'Delete…', 'Delete');
  const proof = page.getByRole('dialog', { name: 'Confirm it’s you' });
  await proof.getByLabel('Password').fill(owner.password);
  await page.keyboard.press('Enter');
  await expect(proof.getByText(/^Now the code/)).toBeVisible();
  // The code is taken from the network's last one for this address, so it is read only after the
  // page asks for it. Read earlier, it could be missing or an older one.
  await proof.getByLabel('6-digit code').fill(sandbox.network.codes.last(owner.email) ?? '');
  await page.keyboard.press('Enter');
  // Cancel turns down only the export. The deletion goes ahead, as the offer to restore the
  // account shows next.
  await press(page.getByRole('dialog', { name: 'Save the export now?' }), 'Cancel');
  await press(card, 'Restore it');
  await expect(card.getByRole('button', { name: 'Delete…' })).toBeVisible();
});
