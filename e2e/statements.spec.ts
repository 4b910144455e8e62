/*
 * Issues bank documents through the page and compares what the page says with the saved files, the
 * issued list and the verifier. Save dialogs are answered by the test: answerDialog sets the
 * answer before the click that leads to the dialog. The first test is one long chain, in which the
 * holder's name, the file path and the issued record from early steps are needed down to its end.
 * The last one replaces bridge functions inside the page to play a failing disk and a core that
 * cannot issue.
 */
import { existsSync, readdirSync, rmSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, type Page } from '@playwright/test';
import { suggestions } from '#pages/bank/statements/periods';
import { DEMO_COMPANIES } from '#sandbox/demo/people';
import { localDay } from '#shared/days';
import { readPdf } from '#testing/pdf';
import { test } from '#testing/window';
import { seriousAxeFindings } from '#testing/window/axe';
import { cardLine } from '#testing/window/company-card';
import { press } from '#testing/window/controls';

const HOLDER = 'Aurelia Yachting Limited';
const NEW_IBAN = 'DE02120300000000202051';

/**
 * A plain string matches any part of a name, whatever its case. Where that would find too much,
 * the tests pass a pattern tied to the start or ask for an exact name.
 */
const buttonOf = (page: Page, name: string | RegExp) => page.getByRole('button', { name });

test('a statement is issued through its steps; Cancel issues nothing and Stop still gives a signed PDF', async ({
  openDemo,
}) => {
  test.slow();
  const { app, mcId } = await openDemo({ tab: 'statements' });
  const { page, sandbox } = app;
  // The pattern covers just the start of the label, because the rest changes with the answers, for
  // example when it tells of bank requests. The same locator therefore serves through all the
  // steps.
  const sign = buttonOf(page, /^Sign & issue the statement/);
  await expect(page.getByText('Before you issue')).toBeVisible();
  expect(await seriousAxeFindings(page)).toEqual([]);

  await buttonOf(page, /^Bank statement:/).click();
  await expect(sign).toBeEnabled();
  // Opening an answered step again takes the signing away until the check is reached once more.
  await buttonOf(page, 'Change Period').click();
  await expect(sign).toBeDisabled();
  await buttonOf(page, 'Exact days…').click();
  await page.getByLabel('From', { exact: true }).fill('2020-01-01');
  await expect(page.locator('.st-summary dl')).toContainText('1 January 2020 – ');
  // The last full quarter replaces the exact days. Later steps rest on this choice: the late money
  // is dated inside that quarter, and the document is found again under a name with Q.
  await page.getByRole('radio', { name: /Last full quarter/ }).click();
  await buttonOf(page, 'Next — check').click();
  await expect(page.getByRole('heading', { name: 'Before you sign, Tolvik checked:' })).toBeFocused();
  await page.getByRole('checkbox', { name: /^CSV/ }).click();
  // What was answered so far outlives the head's Refresh.
  await buttonOf(page, 'Refresh').click();
  await expect(page.locator('#tc-refresh')).toContainText('Up to date');
  await page.getByRole('checkbox', { name: /^The other bank’s details/ }).click();
  await expect(sign).toContainText('bank requests');
  expect(await seriousAxeFindings(page)).toEqual([]);

  await sign.click();
  await buttonOf(page, 'Cancel — issue nothing').click();
  await expect(page.getByText('Cancelled — nothing was issued').first()).toBeVisible();
  // Cancel ends the issuing before a place to save is asked for, so no dialog may have been
  // opened.
  expect(app.desktop.dialogs()).toEqual([]);

  sandbox.network.cards.change(DEMO_COMPANIES.aurelia.uid, ({ fields }) => {
    fields['identity.legal_name'] = HOLDER;
  });
  // The name was changed on the network while the page stood open. Going through the card and back
  // has to bring the new holder into the summary.
  await buttonOf(page, 'Edit in Company').click();
  const card = page.getByRole('dialog', { name: 'Company card' });
  await expect(cardLine(card, 'Legal name')).toContainText(HOLDER);
  await press(card, 'Done');
  await expect(page.getByText(`The holder: ${HOLDER}`)).toBeVisible();

  // While the page is open, the bank tells of money that had come before the quarter ended.
  const holder = sandbox.portal.holder('aurelia');
  // Works out the quarter with the page's own function, so that both mean the same days.
  const { lastQuarter } = suggestions([], localDay());
  // Each account gets one row and the same sum on its balance. With one but not the other, the
  // history would no longer add up to the balance.
  for (const account of holder.state.accounts) {
    holder.addRows([{ account: account.number, date: lastQuarter.to, amount: 1_000_000 }]);
    account.amount += 1_000_000;
  }
  // Balances and history are both fetched before the signing, so that the statement can count the
  // late money.
  await app.bridge.bankAccounts(mcId, { strict: true });
  await app.bridge.bankSyncHistory(mcId);

  const path = app.file('Statement.pdf');
  app.desktop.answerDialog(path);
  await sign.click();
  // A number from 1 up has to be shown before Stop is pressed, so that the stop falls while the
  // details are being fetched.
  await expect(page.getByText(/details of each transfer — [1-9]/)).toBeVisible();
  await buttonOf(page, 'Stop — use what we have').click();
  await expect(page.getByText('Also saved: Statement.csv')).toBeVisible();
  expect(existsSync(app.file('Statement.csv'))).toBe(true);
  const [issued] = await app.bridge.statementsIssued(mcId);
  const { pages } = await readPdf(path);
  expect(pages[0]).toContain(HOLDER);
  // A balance of 45,300.25 would now read 1,045,300.25, so a figure of this form tells that the
  // added million was counted.
  expect(pages[0]).toMatch(/\b1,\d{3},\d{3}\.\d\d/);
  // The last page has to carry the reference of the issued record, and the verifier is asked with
  // the link of that same record. File, list and verifier thus speak of one document.
  expect(pages.at(-1)).toContain(issued?.ref);
  expect(sandbox.verifier.check(issued?.verifyUrl ?? '')).toMatchObject({
    verdict: 'verified',
    summary: { holder: HOLDER },
  });
  await expect(page.locator('.st-issued .k-list-row').first()).toContainText('New');

  // The file is deleted here so that the end of the test can see the page report it as gone.
  rmSync(path);
  await buttonOf(page, 'See it in the Issued list').click();
  await expect(page.getByText('What do you need?')).toBeVisible();

  // The bank has told the IBANs for the statement. A certificate says that they are still right.
  for (const account of holder.state.accounts) account.iban = NEW_IBAN;
  await buttonOf(page, /^Account certificate:/).click();
  const certificate = app.file('Certificate.pdf');
  app.desktop.answerDialog(certificate);
  await buttonOf(page, 'Sign & issue the certificate').click();
  await expect(page.getByText('Anyone can check it')).toBeVisible();
  // A printed IBAN may be set in groups, so all blanks are taken out before it is compared with
  // the unbroken constant.
  expect((await readPdf(certificate)).pages.join().replace(/\s/g, '')).toContain(NEW_IBAN);

  // Whoever opens a document before the list has been read again stays there.
  await page.evaluate(() => {
    // Puts a slower function in place of the bridge's own: it waits half a second and then asks
    // the original. The list is then still being read when the document is opened.
    const { statementsIssued } = quendrill;
    quendrill.statementsIssued = async (id) => {
      await new Promise((resolve) => setTimeout(resolve, 500));
      return statementsIssued(id);
    };
  });
  await buttonOf(page, 'Make another document').click();
  await buttonOf(page, /^Bank statement · Q/).click();
  // This read starts after the page's own and waits just as long, so when it returns, the page's
  // list should have arrived too. What follows checks that the opened document is still shown.
  await page.evaluate((id) => quendrill.statementsIssued(id), mcId);
  await expect(page.getByText(issued?.ref ?? 'no reference')).toBeVisible();
  await expect(page.getByText('It was saved as Statement.pdf — it is no longer there.')).toBeVisible();
});

test('a company of several banks issues one statement over all, and a close pack for one', async ({ openDemo }) => {
  test.slow();
  const { app, mcIdOf } = await openDemo({ company: 'boreas', tab: 'statements' });
  const { page } = app;
  await buttonOf(page, /^Bank statement:/).click();
  await expect(page.getByText(/^One statement · .+ and .+/)).toBeVisible();
  // No path given means that the dialog is dismissed, and then nothing may be issued.
  app.desktop.answerDialog();
  await buttonOf(page, 'Sign & issue the statement').click();
  await expect(page.getByText('Not saved — nothing was issued').first()).toBeVisible();

  const path = app.file('All banks.pdf');
  app.desktop.answerDialog(path);
  await buttonOf(page, 'Sign & issue the statement').click();
  await expect(page.getByText('Anyone can check it')).toBeVisible();
  // One entry says two things: the dismissed attempt left no record, and the banks together gave a
  // single document.
  expect(await app.bridge.statementsIssued(mcIdOf('boreas'))).toMatchObject([
    { docType: 'company_statement', signed: true },
  ]);

  await buttonOf(page, 'Make another document').click();
  await buttonOf(page, /^Account certificate:/).click();
  // Two requests for the account details fail, so IBANs are missing and the page has to ask before
  // it signs. Cancel at that question issues nothing.
  app.sandbox.failNext('funding_instructions', { status: 404, times: 2 });
  await buttonOf(page, 'Sign & issue the certificate').click();
  await expect(page.getByRole('dialog', { name: 'Sign it with IBANs missing?' })).toBeVisible();
  await buttonOf(page, 'Cancel').click();
  await expect(page.getByText('Cancelled — nothing was issued').first()).toBeVisible();

  await buttonOf(page, 'All documents').click();
  await buttonOf(page, /^Close pack:/).click();
  // A pack is a folder of files, so the dialog is answered with a directory. The pack gets a
  // folder of its own in there, next to the statement saved before.
  app.desktop.answerDialog(dirname(path));
  await buttonOf(page, 'Sign & make the pack').click();
  await expect(page.getByText(/^Inside: Bank statement.pdf/)).toBeVisible();
  await expect(buttonOf(page, 'Show in Finder')).toBeHidden();
  const folder = readdirSync(dirname(path)).find((name) => name.startsWith('Close pack')) ?? '';
  expect(readdirSync(join(dirname(path), folder))).toHaveLength(4);
});

test('an unread history stops the issuing, and a core that issues nothing gets the export window', async ({
  openDemo,
}) => {
  test.slow();
  const { app } = await openDemo({ tab: 'bank' });
  const { page } = app;
  await page.evaluate(() => {
    const { bankStoredTransactions } = quendrill;
    // Refuses the first query with a limit of 1000 and passes the others on. The original is put
    // back before the refusal, so the reading fails once and "Try again" succeeds.
    quendrill.bankStoredTransactions = (id, query) => {
      if (query?.limit !== 1000) return bankStoredTransactions(id, query);
      quendrill.bankStoredTransactions = bankStoredTransactions;
      return Promise.reject(new Error('The disk did not answer.'));
    };
    // Without this function the page takes the core for one that cannot issue, and offers the
    // export instead. Both changes have to be made before the Statements tab is opened.
    Reflect.deleteProperty(quendrill, 'statementsIssue');
  });
  await page.locator('nav').getByText('Statements', { exact: true }).first().click();
  await expect(page.getByText('The stored history could not be read')).toBeVisible();
  await buttonOf(page, 'Try again').click();

  // Excel is chosen first so that the way back can be checked: the VAT statement has no choice of
  // format, and on return to the bank statement PDF is chosen, not the earlier Excel.
  await page.getByRole('radio', { name: /^Excel/ }).check();
  await page.getByRole('radio', { name: /^VAT statement/ }).check();
  await expect(page.getByRole('radiogroup', { name: 'Format' })).toBeHidden();
  await page.getByRole('radio', { name: /^Bank statement/ }).check();
  await expect(page.getByRole('radio', { name: /^PDF/ })).toBeChecked();
  await page.getByRole('radio', { name: /^CSV/ }).check();
  await buttonOf(page, 'Last 90 days').click();
  expect(await seriousAxeFindings(page)).toEqual([]);
  const path = app.file('history.csv');
  app.desktop.answerDialog(path);
  await page.getByRole('button', { name: 'Export', exact: true }).click();
  await expect(page.getByText(/^Exported \d+ transactions to files\/history.csv/).first()).toBeVisible();
  expect(existsSync(path)).toBe(true);
});
