/*
 * Puts strings that look like markup in wherever outsiders can supply text, then opens the bank,
 * the documents and the payments due to see them shown as plain text. Each string ends in a word
 * of its own, so a failure tells which source it came from.
 */
import { expect, type Page } from '@playwright/test';
import { ACCOUNTS } from '#sandbox/demo/books/accounts';
import { DEMO_COMPANIES, DEMO_PEOPLE } from '#sandbox/demo/people';
import { invoicePdf } from '#sandbox/model/samples';
import { SUPPLIERS } from '#sandbox/model/samples/parties';
import { localDay } from '#shared/days';
import { test } from '#testing/window';
import { ledgerRow } from '#testing/window/bank';
import { openTab } from '#testing/window/demo';

/** Read as markup it would make an element that no screen has. It holds no slash, so that it can name a file. */
const markup = (word: string) => `"><marquee>${word}`;

/**
 * Both checks are needed: the text must be on the screen, and no element may have come of it.
 * Waiting for the text first also keeps the count from passing on a page that is still empty.
 */
async function expectAsText(page: Page, ...words: string[]): Promise<void> {
  for (const word of words) await expect(page.locator('body')).toContainText(markup(word));
  await expect(page.locator('marquee')).toHaveCount(0);
}

function invoiceFrom(vendor: string, number: string): Promise<Uint8Array> {
  return invoicePdf({ vendor: { ...SUPPLIERS.chandler, name: markup(vendor) }, number: markup(number), total: 777.77 });
}

test('markup from a bank, a supplier or a colleague is shown as the text that it is', async ({ openDemo }) => {
  const { app, mcId, mcIdOf } = await openDemo({
    company: null,
    async prepare({ network, portal }) {
      network.directory.person(DEMO_PEOPLE.manager).name = markup('person');
      const row = { partnerName: markup('payee'), narrative: markup('narrative'), amount: -777.77, date: localDay() };
      // The row's number is the “777777” that the link and the note are attached to further down.
      portal.holder('aurelia').addRows([{ ...row, id: 777_777, account: ACCOUNTS.aurelia.main.number }]);
      const bill = await invoiceFrom('biller', 'bill');
      network.bills.receive(DEMO_COMPANIES.aurelia.uid, `${markup('scan')}.pdf`, bill, { channel: 'upload' });
    },
  });
  const { page, bridge } = app;
  await bridge.updateManagedClient(mcIdOf('boreas'), { label: markup('company'), legal_name: markup('company') });
  // The added row reaches the app's own history only through this sync, so it comes before the
  // link and the note.
  await bridge.bankSyncHistory(mcId);
  const invoice = await bridge.invoiceParse(
    mcId,
    app.file(`${markup('file')}.pdf`, await invoiceFrom('vendor', 'number')),
  );
  // Linked to the payment, the invoice shows its number in the drawer, where “number” is looked
  // for.
  await bridge.docLinksCreate(invoice.id, '777777');
  await bridge.notesAdd(mcId, '777777', markup('note'));

  await openTab(app, { tab: 'bank' });
  // Finding the row's text by the whole string already requires that it was not parsed.
  await ledgerRow(page, '777.77').getByText(markup('payee')).click();
  await expectAsText(page, 'company', 'person', 'payee', 'narrative', 'number', 'note');

  await openTab(app, { tab: 'documents' });
  await page.getByRole('radio', { name: /^All/ }).click();
  await expectAsText(page, 'vendor');

  await openTab(app, { tab: 'topay' });
  // The bill came in over the network and was not parsed by hand like the other, so it is looked
  // for on a screen of its own.
  await page.getByText(markup('biller')).first().click();
  await expectAsText(page, 'biller', 'bill');
});
