/*
 * Works through what surrounds the orders: stock items, places, suppliers, counts, guests'
 * preference sheets and the import of a catalogue. Each test starts from a fresh demo in the role
 * that does the work, fills in the forms, and tries refused input before the accepted one. Where
 * the page shows only part of the result, the stored record is read back through app.bridge. Some
 * views are also checked for serious accessibility findings, where an empty list is the pass.
 */
import { expect } from '@playwright/test';
import { test } from '#testing/window';
import { seriousAxeFindings } from '#testing/window/axe';
import { charterOf, openCharter } from '#testing/window/charters';
import { openProvisioning, provisioningDrawn } from '#testing/window/provisioning';
import { checkCatalogue } from '#testing/window/provisioning-import';

test('the stock opens on what needs attention, and an item gets a new par', async ({ openDemo }) => {
  const { app, mcId } = await openDemo({ as: 'captain', tab: 'provisioning', params: { view: 'stock' } });
  const { page } = app;
  await provisioningDrawn(app);
  // The filter is on without being pressed, so this checks the view's default. The number on it is
  // left open.
  await expect(page.getByRole('button', { name: /^Needs attention · \d+$/ })).toHaveAttribute('aria-pressed', 'true');
  await expect(page.getByRole('row', { name: /^Impeller/ })).toContainText('Below its minimum');
  expect(await seriousAxeFindings(page)).toEqual([]);

  await page.getByRole('button', { name: /^All items/ }).click();
  await page.getByRole('searchbox', { name: 'Search items' }).fill('garoupe');
  // The total is left open, but the 16 is the demo's own number of matches; adding such an item to
  // the demo changes it.
  await expect(page.getByText(/^Items · 16 of \d+$/)).toBeVisible();
  await page.getByRole('searchbox', { name: 'Search items' }).fill('gin, l');
  await expect(page.getByText(/^Items · 1 of \d+$/)).toBeVisible();
  // Opened by the keyboard, which shows that the row itself takes Enter and not only a click.
  await page.getByRole('row', { name: 'Gin, London dry: open the item' }).press('Enter');
  const sheet = page.getByRole('dialog', { name: 'Gin, London dry' });
  const save = sheet.getByRole('button', { name: 'Save' });
  await expect(sheet.getByText('Nothing changed yet')).toBeVisible();
  // The maximum stays filled in, so emptying the minimum leaves half a par, which cannot be saved.
  await sheet.getByLabel('Minimum').fill('');
  await expect(sheet.getByText('Fill in both, or neither')).toBeVisible();
  // The maximum is 8, so 9 turns the range round. The button is checked as disabled here, before a
  // good value is typed.
  await sheet.getByLabel('Minimum').fill('9');
  await expect(sheet.getByText('The minimum is above the maximum')).toBeVisible();
  await expect(save).toBeDisabled();
  await sheet.getByLabel('Minimum').fill('2.5');
  await save.click();
  await expect(page.getByText('Gin, London dry · par saved').first()).toBeVisible();
  await expect(page.getByRole('row', { name: /^Gin, London dry/ })).toContainText('2.5–8 btl');
  // Reads the saved item back. Quantities are stored in thousandths, so 2.5 becomes 2500 and the
  // untouched maximum of 8 becomes 8000.
  const { items } = await app.bridge.provItems(mcId, { q: 'gin, london' });
  expect(items[0]?.par).toEqual({ min_milli: 2500, max_milli: 8000 });
});

test('a place and a supplier are added, and a link keeps what the supplier was', async ({ openDemo }) => {
  const { app, mcId } = await openDemo({ as: 'captain', tab: 'provisioning', params: { view: 'places' } });
  const { page } = app;
  await page.getByRole('button', { name: 'Add a place' }).click();
  const place = page.getByRole('dialog', { name: 'Add a place' });
  await place.getByLabel('Name').fill('Crew mess fridge');
  await expect(place.getByText('Choose a department').last()).toBeVisible();
  await place.getByLabel('Department').selectOption('Galley');
  await place.getByLabel('Count schedule').selectOption('Weekly');
  await place.getByRole('button', { name: 'Add the place' }).click();
  // Weekly was chosen above, but blind was not: it is what a new place gets when the form says
  // nothing else.
  await expect(page.getByRole('row', { name: 'Crew mess fridge: change the place' })).toContainText('weekly · blind');

  await page.getByRole('tab', { name: 'Suppliers' }).click();
  await page.getByRole('button', { name: 'Add a supplier' }).click();
  const supplier = page.getByRole('dialog', { name: 'Add a supplier' });
  await supplier.getByLabel('Name').fill('Fleurs du Port');
  await supplier.getByRole('button', { name: 'Provisioner' }).click();
  await supplier.getByLabel('Language').selectOption('French');
  await supplier.getByLabel('Currency').selectOption('USD');
  // A quantity may have a fraction, as the par above has, but lead days may not. The message has
  // to come before the supplier is added.
  await supplier.getByLabel('Lead days').fill('2.5');
  await expect(supplier.getByText('Lead days are whole days')).toBeVisible();
  await supplier.getByLabel('Lead days').fill('2');
  await supplier.getByRole('button', { name: 'Add the supplier' }).click();
  await expect(page.getByText('Fleurs du Port added').first()).toBeVisible();

  await page.getByRole('button', { name: 'OEM' }).click();
  await page.getByRole('row', { name: /Noordzee Diesel Parts/ }).click();
  // Typed in capitals on purpose: the record read below holds the same UID in small letters.
  await page.getByLabel('Their Tolvik UID').fill('0B0E7A52-5C1F-4D6E-9A3B-2F4C6D8E0A1B');
  await page.getByRole('button', { name: 'Link', exact: true }).click();
  await expect(page.getByText(/^Noordzee Diesel Parts B.V. linked/).first()).toBeVisible();
  const { suppliers } = await app.bridge.provSuppliers(mcId);
  expect(suppliers).toContainEqual(expect.objectContaining({ name: 'Fleurs du Port', currency: 'USD' }));
  // Linking sets the counterparty and must leave the types, lead days and terms as they were. A
  // link that saved a whole new record would lose them and fail here.
  expect(suppliers.find(({ name }) => name.startsWith('Noordzee'))).toMatchObject({
    types: ['oem', 'parts_house'],
    lead_days: 6,
    terms: 'proforma',
    counterparty: '0b0e7a52-5c1f-4d6e-9a3b-2f4c6d8e0a1b',
  });

  // What is typed while the page reads anew after an act is still there once it is drawn.
  await provisioningDrawn(app);
  const uid = page.getByLabel('Their Tolvik UID');
  // Differs from the linked UID in its last character, so that pressing Link is a real change and
  // makes the page read again.
  await uid.fill('0b0e7a52-5c1f-4d6e-9a3b-2f4c6d8e0a1c');
  // Types into the field at the very moment the page starts to read again, which is too short a
  // time to hit from the test's side. The code therefore runs inside the page and waits for the
  // aria-busy attribute to change.
  await page.locator('.p6').evaluate((provisioning) => {
    const reading = new MutationObserver(() => {
      // Stops at the first change. Otherwise the end of the reading, which changes the attribute
      // again, would type the text a second time and hide a loss.
      reading.disconnect();
      const field = provisioning.querySelector<HTMLInputElement>('[aria-label="Their Tolvik UID"]');
      field?.select();
      // Inserting text this way replaces the selection and raises input events as typing does.
      // Setting the value directly would not tell the page that anything was entered.
      document.execCommand('insertText', false, 'half UID');
      // Puts the caret after 'half ', at position 5, for the check on where typing goes on.
      field?.setSelectionRange(5, 5);
    });
    // Only the element itself is watched, not those inside it, and no attribute but this one.
    reading.observe(provisioning, { attributeFilter: ['aria-busy'] });
  });
  await page.getByRole('button', { name: 'Link', exact: true }).click();
  await expect(uid).toHaveValue('half UID');
  await provisioningDrawn(app);
  // These keys go to whatever has the focus. The result 'half a UID' comes about only if the text,
  // the focus and the caret at position 5 all outlived the redraw.
  await page.keyboard.type('a ');
  await expect(uid).toHaveValue('half a UID');
});

test('the manager approves a count, and reads at once what became of it', async ({ openDemo }) => {
  const { app } = await openDemo({ as: 'manager', tab: 'provisioning', params: { view: 'counts' } });
  const { page } = app;
  await expect(page.getByText(/^Wine cellar · counted blind by Sofia Marin/)).toBeVisible();
  await page.getByRole('button', { name: 'Approve' }).click();
  await expect(page.getByText(/^Wine cellar count approved by Marco Bellandi/)).toBeVisible();
  await expect(page.getByText(/the broken Barolo goes to stock losses/)).toBeVisible();
  // What became of the count opens by itself after the approval. It is closed first, so that
  // finding it again below proves that the row opens it.
  await page.keyboard.press('Escape');
  await expect(page.getByText('What happened')).toBeHidden();
  await page.getByRole('row', { name: 'Wine cellar: open its last count' }).click();
  await expect(page.getByText('What happened')).toBeVisible();
});

test('an allergy shows on the sheets and on the order at once', async ({ openDemo }) => {
  const { app } = await openDemo({ as: 'chef', blank: true });
  const { page } = app;
  // Another charter may be under way.
  const { qzid: period } = charterOf(app, 'Lindqvist family');
  await openProvisioning(app, { params: { view: 'prefs' } });
  // The trip is chosen by the id of the charter, as the view might start on another one.
  await page.getByLabel('The trip').selectOption(period);
  await expect(page.getByRole('heading', { name: /Lindqvist/ })).toBeVisible();
  await page.getByRole('button', { name: 'Add a guest’s sheet…' }).click();
  const sheet = page.getByRole('dialog', { name: 'Add a guest’s sheet' });
  await sheet.getByLabel('Label').fill('Guest 5');
  const add = sheet.getByRole('button', { name: 'Add an allergy' });
  // An allergy needs both an allergen and a severity before it can be added.
  await expect(add).toBeDisabled();
  await sheet.getByLabel('Allergen').selectOption('Fish');
  await sheet.getByLabel('Severity').selectOption('Severe');
  await add.click();
  // The same allergen with another severity still counts as a double, and it blocks saving the
  // whole sheet until it is changed.
  await sheet.getByLabel('Allergen').selectOption('Fish');
  await sheet.getByLabel('Severity').selectOption('Mild');
  await expect(sheet.getByText('That allergy is on the sheet already').first()).toBeVisible();
  const save = sheet.getByRole('button', { name: 'Add the sheet' });
  await expect(save).toBeDisabled();
  // An allergy that was filled in is saved, also without having been added.
  await sheet.getByLabel('Allergen').selectOption('Egg');
  await save.click();
  await expect(page.getByText('Guest 5’s sheet added').first()).toBeVisible();
  // The s flag lets the dot pass line breaks, as the two allergies may stand on separate lines.
  await expect(page.getByRole('row', { name: 'Guest 5: open the sheet' })).toContainText(/fish · severe.*egg · mild/s);
  expect(await seriousAxeFindings(page)).toEqual([]);

  await openProvisioning(app, { params: { view: 'orders' } });
  await page.getByRole('row', { name: /Marché.*Lindqvist/ }).click();
  const bass = page.getByRole('table', { name: 'Lines' }).getByRole('row', { name: /Sea bass/ });
  // The warning has to be on the line with the fish, so it is looked for inside that row and not
  // on the whole page.
  await expect(bass.locator('[data-tone="bad"]')).toContainText(/Fish/);

  // An order within the chef's limit leaves as it is submitted, so that is the last moment to say so.
  await openProvisioning(app, { params: { view: 'orders' } });
  await page.getByRole('button', { name: 'New order' }).click();
  await page.getByLabel('For', { exact: true }).selectOption(period);
  // Chosen by position, the second option in the list, because it does not matter here which
  // supplier it is.
  await page.getByLabel('Supplier', { exact: true }).selectOption({ index: 1 });
  await page.getByRole('searchbox', { name: /^Search the catalogue/ }).fill('sea bass');
  await page.keyboard.press('Enter');
  await page.getByRole('button', { name: 'Submit', exact: true }).click();
  const warning = page.getByRole('dialog', { name: 'A guest is allergic to this' });
  await expect(warning).toContainText('Line 1 has fish: Guest 5 has a severe fish allergy.');
  // Backing out must stop the submission and leave the line in place.
  await warning.getByRole('button', { name: 'Change the order' }).click();
  await expect(page.getByText('Lines · 1')).toBeVisible();

  // It is a draft by now, which does not leave unasked from its own page either.
  await expect(page.getByRole('heading', { name: 'Edit Draft' })).toBeVisible();
  await page.getByRole('button', { name: 'Cancel', exact: true }).click();
  await expect(page.getByText('Your draft · not submitted yet')).toBeVisible();
  await page.getByRole('button', { name: 'Submit', exact: true }).click();
  // The warning locator from above serves again, because it is looked up at each use.
  await warning.getByRole('button', { name: 'Change the order' }).click();

  // The sheets were made into an order before. What was to be sent once approved still is.
  await expect(page.getByRole('heading', { name: 'Edit Draft' })).toBeVisible();
  await page.getByRole('radio', { name: 'Preferences' }).click();
  await page.getByRole('button', { name: /^Build it from/ }).click();
  await page.getByRole('button', { name: 'Build the new order' }).click();
  const again = page.getByRole('dialog', { name: 'Order for these guests again?' });
  await expect(again).toContainText('was built from their sheets already');
  // A second order from the same sheets is allowed, but only after this question, so that guests
  // are not ordered for twice by accident.
  await again.getByRole('button', { name: 'Build another' }).click();
  await expect(page.getByRole('heading', { name: /^Edit AUR/ })).toBeVisible();
  // Building anew replaces the lines and must not reset the choice to send.
  await expect(page.getByLabel('Send as soon as it is approved')).toBeChecked();
});

test('after a past charter’s close, the sheets are those of a trip ahead', async ({ openDemo }) => {
  const { app } = await openDemo({ as: 'captain', blank: true });
  await openCharter(app, 'Castellane party');
  await app.page.getByRole('tab', { name: 'Preference sheets' }).click();
  // The lookahead refuses a heading that goes on with 'This trip', so some other trip has to be
  // named.
  await expect(app.page.getByRole('heading', { level: 1 })).toHaveText(/^Preference sheets · (?!This trip)/);
});

test('a catalogue is checked, corrected and imported', async ({ openDemo }) => {
  const { app, mcId } = await openDemo({ as: 'captain', blank: true });
  const page = await checkCatalogue(app);
  await expect(page.getByText('Columns · 5 of 7 matched')).toBeVisible();
  await expect(page.getByText('4 lines · 2 categories not recognised')).toBeVisible();
  expect(await seriousAxeFindings(page)).toEqual([]);

  const apply = page.getByRole('button', { name: 'Import', exact: true });
  // Another price column makes the earlier check out of date, so Import stays disabled until the
  // file is checked again.
  await page.getByLabel('Column for Price').selectOption('Prix TTC');
  await expect(page.getByText('Check it again first', { exact: true })).toBeVisible();
  await expect(apply).toBeDisabled();
  await page.getByRole('button', { name: 'Check again' }).click();
  await expect(page.getByText('Nothing changed yet')).toBeVisible();

  await page.getByRole('radio', { name: 'Choose a category for each' }).click();
  const sheet = page.getByRole('dialog', { name: 'Choose a category for each' });
  await sheet.getByLabel('Tolvik category for “Épicerie fine”').selectOption('Dry stores');
  // One of the two unknown categories is set and the other is not, which is not enough to go on.
  await expect(sheet.getByText('Choose a category for each first')).toBeVisible();
  await sheet.getByLabel('Tolvik category for “Liqueurs”').selectOption('Spirits');
  await sheet.getByRole('button', { name: 'Use these categories' }).click();
  await apply.click();
  await expect(page.getByText('catalogue.csv imported · 4 lines').first()).toBeVisible();
  await expect(page.getByText('Categories mapped · 2')).toBeVisible();
  // The reading and the comparison are repeated together until they pass, since the items may be
  // written after the message shows. A retry around the comparison alone would look at the same
  // old answer.
  await expect(async () => {
    const { items } = await app.bridge.provItems(mcId, { q: 'truffes' });
    // The category is the one chosen in the sheet, Dry stores, and 94,950 minor units are 949.50
    // in the catalogue.
    expect(items[0]).toMatchObject({ cat: 'dry', last_price: { minor: 94_950 } });
  }).toPass();
  await page.getByRole('button', { name: '‹ Import' }).click();
  await expect(page.getByText('What to import')).toBeVisible();
});
