/*
 * Works the bank ledger of a demo company: its paging and filters, the documents dropped on its
 * payments, the drawer of a row and the network inbox. Rows are found by their amounts, so those
 * must stay in step with the demo's books. What a person does goes through the page, while
 * `app.bridge` changes data behind the screen or reads back what was stored. The screen must then
 * follow by itself, without losing focus, typed text or rows that did not change.
 */
import { randomUUID } from 'node:crypto';
import { expect } from '@playwright/test';
import { DEMO_COMPANIES, DEMO_PEOPLE } from '#sandbox/demo/people';
import { invoicePdf } from '#sandbox/model/samples';
import { BUYERS, SUPPLIERS } from '#sandbox/model/samples/parties';
import { range } from '#shared/collections';
import { localDay } from '#shared/days';
import { test } from '#testing/window';
import { seriousAxeFindings } from '#testing/window/axe';
import { ledgerRow } from '#testing/window/bank';
import { openTab } from '#testing/window/demo';
import { forgetRightToDeduct } from '#testing/window/tax';

test('the ledger pages as it is scrolled, and its filters narrow it under the typing hand', async ({ openDemo }) => {
  const { page } = (await openDemo({ tab: 'bank' })).app;
  const rows = page.locator('.txn-row');
  const search = page.getByRole('searchbox', { name: 'Search the history' });
  // A word that fits very many lines still fills the first page to its 100, so there is something
  // left to scroll for.
  await search.fill('EUR');
  const count = page.locator('#bank-count');
  await expect(count).toContainText('100 lines');
  await expect(rows).toHaveCount(100);
  // A repaint can take the foot away while it is scrolled to.
  await expect(async () => {
    await page.locator('.txn-foot').scrollIntoViewIfNeeded();
    // The number of rows is read once and held against the label. If a page arrives between the
    // two readings they disagree, and the block is simply tried again.
    const shown = await rows.count();
    expect(shown).toBeGreaterThan(100);
    expect(await count.textContent()).toContain(`${shown} lines`);
  }).toPass();
  const days = await page.locator('.txn-day').allTextContents();
  // A day split between two pages must not get a second heading. If it did, the set would be
  // smaller than the list.
  expect(new Set(days).size).toBe(days.length);

  await search.fill('PF-0241');
  await expect(rows).toHaveCount(1);
  // These keys go to whatever has the focus. They end up behind “PF-0241” only if narrowing the
  // list left the search field, its focus and its caret alone.
  await page.keyboard.type(' nowhere');
  await expect(search).toHaveValue('PF-0241 nowhere');
  await expect(page.getByText('No matches for current filters.')).toBeVisible();
  await page.getByRole('button', { name: 'Clear all' }).click();

  await page.getByTitle('Filter by documents').click();
  await page.getByRole('menuitemradio', { name: 'Undocumented' }).click();
  await expect(ledgerRow(page, '1,864.40')).toContainText('Missing');
  await expect(page.locator('.docs-chip', { hasText: 'Complete' })).toHaveCount(0);

  await page.getByTitle('Filter by date').click();
  // Only the start is given, so the range stays open and the chip shows “…” for its end.
  await page.getByLabel('From', { exact: true }).fill('2001-01-01');
  await page.getByRole('button', { name: 'Apply' }).click();
  await expect(page.getByTitle('Date: 2001-01-01 → … — click to change')).toBeVisible();
  expect(await seriousAxeFindings(page)).toEqual([]);
});

test('a dropped invoice completes its payment at any bank, and a final invoice retires its pro-forma', async ({
  openDemo,
}) => {
  const { app, mcId } = await openDemo({ tab: 'bank' });
  const { page } = app;
  const chandler = ledgerRow(page, '1,864.40');
  await expect(chandler.locator('.docs-chip')).toContainText('Missing');
  // The total equals the payment to the cent, so the invoice is linked without a question. The
  // receipt further down shows the other case.
  const invoice = app.file('chandler.pdf', await invoicePdf({ number: 'KM-6001', total: 1864.4, date: localDay() }));
  // The text file comes first in the same drop and must not keep the invoice behind it from being
  // taken.
  await app.drop(chandler, app.file('readme.txt', 'not a document'), invoice);
  await expect(chandler.locator('.docs-chip')).toContainText('Complete');
  await chandler.getByRole('button', { name: /^Show details/ }).click();
  await expect(chandler.locator('.cp-progress[data-settled]')).toContainText('QR ready');
  const stored = (await app.bridge.invoiceList(mcId)).find(({ invoiceNumber }) => invoiceNumber === 'KM-6001');
  // The link is undone behind the open drawer, which must notice it without a click.
  await app.bridge.invoiceUnlink(stored?.id ?? 0);
  await expect(chandler.locator('.cp-progress')).toContainText('no document yet');
  await chandler.getByRole('button', { name: /^Hide details/ }).click();

  const yard = ledgerRow(page, '9,680.00');
  // This payment already has a pro-forma. A final invoice of the same amount therefore brings up a
  // question first.
  await app.drop(
    yard,
    app.file(
      'final.pdf',
      await invoicePdf({ vendor: SUPPLIERS.shipyard, number: 'F-0801', total: 9680, date: localDay() }),
    ),
  );
  await expect(page.getByRole('dialog', { name: 'Final invoice' })).toContainText('pro-forma PF-0241');
  await page.getByRole('button', { name: 'Mark as final' }).click();
  await expect(yard.locator('.docs-chip')).toContainText('Complete');
  const transferId = (await yard.getAttribute('data-txn-id')) ?? '';
  // A retired link is kept with a status of its own and not deleted, so it can still be read here.
  const pastLinks = async () =>
    (await app.bridge.docLinksForTransfer(mcId, transferId)).filter(({ status }) => status === 'superseded');
  // The link is read again until it has changed. The list must hold exactly one entry, as an array
  // is also compared by its length.
  await expect.poll(pastLinks).toMatchObject([{ role: 'proforma' }]);

  await openTab(app, { company: 'boreas', tab: 'bank' });
  const [taxi, market] = [ledgerRow(page, '-€38.00'), ledgerRow(page, '-€64.20')];
  await expect(market).toContainText('Revolut');
  await expect(taxi.locator('.docs-chip')).toContainText('Missing');
  // The receipt is for 64.20, which fits the market payment and not the taxi's 38.00. It is
  // dropped on the wrong one first to bring up the question.
  const facts = { vendor: SUPPLIERS.provisions, buyer: BUYERS.boreas, total: 64.2, date: localDay() };
  const receipt = app.file('market.pdf', await invoicePdf({ type: 'receipt', ...facts }));
  await app.drop(taxi, receipt);
  const question = page.getByRole('dialog', { name: 'Does it belong to this payment?' });
  await expect(question).toContainText('The document is for €64.20, and the payment €38.00.');
  await question.getByRole('button', { name: 'Link it all the same' }).click();
  await expect(taxi.locator('.docs-chip')).not.toContainText('Missing');
  // The same file now belongs to the taxi. Moving it must take it away there, so one receipt never
  // completes two payments.
  await app.drop(market, receipt);
  await page.getByRole('button', { name: 'Re-link', exact: true }).click();
  await expect(market.locator('.docs-chip')).toContainText('Complete');
  await expect(taxi.locator('.docs-chip')).toContainText('Missing');
});

test('a drawer tells who was paid, and outlives a repaint with its half-written note', async ({
  openDemo,
  sandbox,
}) => {
  const { app, mcId } = await openDemo({ tab: 'bank' });
  const { page } = app;
  // Makes the first lookup come up empty: the stored enrichment is hidden, and a request that
  // isn't forced fails. “Try again” passes `force` and so reaches the real function. The originals
  // are taken out before they are replaced, or the wrappers would call themselves.
  await page.evaluate(() => {
    const { counterpartyFor, counterpartyEnrich } = quendrill;
    quendrill.counterpartyFor = async (...given) => {
      const party = await counterpartyFor(...given);
      return party && { ...party, enrichment: null };
    };
    quendrill.counterpartyEnrich = (id, uid, force) =>
      force ? counterpartyEnrich(id, uid, force) : Promise.reject(new Error('The model did not answer.'));
  });
  const yard = ledgerRow(page, '9,680.00');
  await yard.getByTitle(/1 note.* — click to open/).click();
  const note = yard.getByRole('textbox', { name: 'New note' });
  await expect(note).toBeFocused();
  await note.fill('Chase the yard');
  await expect(yard.locator('.cp-progress[data-settled]')).toContainText('QR ready');
  await expect(yard.locator('[data-pane="Counterparty"]')).toContainText('none found');
  await yard.getByRole('button', { name: 'Try again' }).click();
  await expect(yard.locator('[data-pane="Counterparty"]')).toContainText(/network directory.*Legal name/);
  await expect(yard.locator('.drawer-chain')).toContainText('PF-0241');

  // Changing the filter draws the list anew while the note is still unsaved. Its text must come
  // through that.
  await page.getByTitle('Filter by type').click();
  await page.getByRole('menuitemradio', { name: 'All' }).click();
  await expect(note).toHaveValue('Chase the yard');
  await yard.getByRole('button', { name: /^Hide details/ }).click();
  await expect(note).toBeHidden();

  // This holds the node itself. A locator would look for the chip again and find a new one just as
  // well, and so could not tell whether the row had been redrawn.
  const untouched = await ledgerRow(page, '1,864.40').locator('.docs-chip').elementHandle();
  await app.bridge.complianceOverride(mcId, (await yard.getAttribute('data-txn-id')) ?? '', 'exempt_fee');
  await expect(yard.locator('.docs-chip')).toContainText('Fee');
  expect(await untouched?.evaluate((chip) => chip.isConnected), 'another row keeps its cells').toBe(true);

  const { id } = (await app.bridge.invoiceList(mcId)).find(({ invoiceNumber }) => invoiceNumber === 'KM-5120') ?? {
    id: 0,
  };
  await forgetRightToDeduct(app, mcId);
  // Lines are counted from 0, so 2 is the third and last. The choice is stored before the drawer
  // saves its own, which must be added to it and not replace it: the result is “repair” for the
  // second line and still “software” for the third.
  await app.bridge.vatDocOverrideSet(id, { lineNature: { 2: 'software' } });
  const chandler = ledgerRow(page, '2,950.00');
  await chandler.locator('.docs-chip').click();
  await chandler.getByRole('button', { name: 'Use for this invoice' }).click();
  await expect(page.getByText('Saved for this invoice').first()).toBeVisible();
  const natures = (await app.bridge.vatDetermination(id))?.lines.map(({ nature }) => nature);
  expect(natures, 'the earlier choice for the last line stands').toEqual([expect.anything(), 'repair', 'software']);

  await page.getByRole('button', { name: 'Network inbox' }).click();
  const inbox = page.getByRole('dialog', { name: 'Network activity' });
  await expect(inbox).toBeVisible();
  await page.keyboard.press('Escape');

  await openTab(app, { company: null });
  // No company is open at this point, so the click on the notification must bring up the inbox
  // without one.
  app.desktop.clickNotifications();
  await app.bridge.setSettings({ quiet_hours_start: 0, quiet_hours_end: 0 });
  const state = { transfer_id: 'company', body: 'Five receipts of May are missing' };
  const from = { personUid: DEMO_PEOPLE.captain.uid, device: `qz:device:${'d'.repeat(64)}` };
  const entry = { type: 'rec.note', object: `qz:rec:${randomUUID()}`, state, ...from };
  // The entry goes straight into the network's log. The app knows nothing of it until the sync
  // below.
  sandbox.network.log.write(DEMO_COMPANIES.aurelia.uid, entry);
  // More than the inbox shows come after it.
  for (const place of range(50)) {
    // Gives each paper its own name of 64 characters: 7 becomes 63 times “e” and a 7. Digits and
    // “e” are both hexadecimal, as in a real SHA-256.
    const sha256 = String(place).padStart(64, 'e');
    const paper = { type: 'doc', object: `qz:doc:${sha256}`, state: { sha256 }, ...from };
    sandbox.network.log.write(DEMO_COMPANIES.aurelia.uid, paper);
  }
  await app.bridge.syncLogNow(null);
  // The note is older than the 50 papers, so it would be missing if the inbox took just the newest
  // entries of any type.
  await expect(inbox).toContainText(state.body);
});
