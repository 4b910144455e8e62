/*
 * Walks through the shell as a person sees it: launch, navigation, search, the order of tabs,
 * roles, companies that come and go, and the payment key. Tests open a window through a fixture,
 * act with mouse and keys or through the bridge, and read the result off the page. Where the
 * sandbox network changes under an open window, a companiesRefresh follows before the screen is
 * judged, and that order has to be kept. The helpers at the top find rail buttons and tab names
 * and move the real pointer.
 */
import { expect, type Locator, type Page } from '@playwright/test';
import { DEMO_COMPANIES, DEMO_PEOPLE } from '#sandbox/demo/people';
import type { BankConnection } from '#sandbox/network/directory';
import { range } from '#shared/collections';
import { DAY_MS, MINUTE_MS } from '#shared/days';
import { test } from '#testing/window';
import { seriousAxeFindings } from '#testing/window/axe';
import { openTab, shellBooted, signInToDemo } from '#testing/window/demo';

const { manager } = DEMO_PEOPLE;
const AURELIA = DEMO_COMPANIES.aurelia.name;

/**
 * The whole name has to match, so a short label such as Done does not also find a longer one that
 * contains it.
 */
function inRail(page: Page, name: string): Locator {
  return page.locator('#tc-nav').getByRole('button', { name, exact: true });
}

/**
 * Gives a locator rather than a list of names. It is looked up anew at each use, so the same call
 * reads the order before and after a move.
 */
function tabNames(page: Page): Locator {
  return page.locator('.tcn-tab .tcn-name');
}

/**
 * Moves the pointer to a spot 20 pixels in from the left edge and halfway down the target, shifted
 * by below. A box at y 100 with a height of 30 and a below of 6 gives y 121. The box is read once,
 * so the target should be at rest by then. A target without a box throws, instead of sending the
 * pointer to a wrong place.
 */
async function pointAt(page: Page, target: Locator, below = 0): Promise<void> {
  const box = await target.boundingBox();
  if (!box) throw new Error('The line is not shown.');
  // Three steps send moves in between, so a drag sees the pointer travel and not one jump.
  await page.mouse.move(box.x + 20, box.y + box.height / 2 + below, { steps: 3 });
}

test('a first launch plays the intro, then the welcome stage, in Night', async ({ app: { page } }) => {
  await page.emulateMedia({ reducedMotion: 'no-preference' });
  // The intro may be gone again before an assertion looks for it, so an observer notes it the
  // moment it enters the page. The note lies in sessionStorage, where it outlives the element. An
  // init script runs from the next load on, which is why the reload has to follow.
  await page.addInitScript(() => {
    const noteIntro = () => document.querySelector('.tw-intro') && sessionStorage.setItem('intro', 'seen');
    new MutationObserver(noteIntro).observe(document, { childList: true, subtree: true });
  });
  await page.reload();
  await expect(page.locator('.tw-stage:not(.quick, .held)')).toContainText('Marine-industry banking');
  await expect(page.locator('.tw-intro')).toHaveCount(0);
  expect(await page.evaluate(() => sessionStorage.getItem('intro'))).toBe('seen');
  await expect(page.locator('html')).toHaveAttribute('data-theme-resolved', 'dark');
});

test('a reload keeps the route, a restart only the theme', async ({ openDemo }) => {
  const { app } = await openDemo({ empty: true, company: null });
  await expect(app.page.locator('html')).toHaveAttribute('data-theme-resolved', 'dark');
  // The window starts in the dark theme. Switching to Day makes the choice differ from that start,
  // so the light theme after the restart can only be a remembered one.
  await app.page.getByRole('button', { name: 'Night — switch to Day' }).click();
  await inRail(app.page, AURELIA).click();
  await tabNames(app.page).getByText('VAT & tax').click();

  await app.page.reload();
  await expect(app.page.locator('#tc-title')).toContainText('VAT & tax');
  await expect(app.page.locator('#tc-crumb')).toHaveText(AURELIA);
  expect(await seriousAxeFindings(app.page)).toEqual([]);

  await app.restart();
  await expect(app.page.locator('#tc-title')).toContainText('All companies');
  await expect(app.page.locator('html')).toHaveAttribute('data-theme-resolved', 'light');
});

test('an owned company nests, and tabs are arranged by a hold, by keys and in the edit mode', async ({ openDemo }) => {
  const { app, mcIdOf } = await openDemo({ empty: true, tab: 'payments' });
  const { page } = app;
  // 6000 comes out as 60% in the title below, so a hundred units make one percent. The relation is
  // saved on the holding and points to the management company, which is therefore the one that is
  // indented.
  const body = { kind: 'owns', toUid: DEMO_COMPANIES.management.uid, shareBp: 6000 };
  await app.bridge.recordsSave(mcIdOf('holding'), 'relation', { body });
  await openTab(app, { tab: 'payments' });
  const owned = inRail(page, DEMO_COMPANIES.management.name);
  await expect(owned).toHaveAttribute('title', /owned 60%/);
  await expect(owned).toHaveCSS('padding-left', '24px');

  // The first three names are kept apart because they are the ones that move. The total is the
  // rest plus three: with eight tabs, rest holds five and the message reads "place 3 of 8".
  const [first = '', second = '', third = '', ...rest] = await tabNames(page).allTextContents();
  await pointAt(page, tabNames(page).nth(0));
  await page.mouse.down();
  // The hold has to be recognised before the pointer travels, as the drag starts from this mode.
  await expect(page.getByText('Drag to arrange')).toBeVisible();
  // Six pixels below the middle of the third tab put the drop past it, so the order becomes
  // second, third, first.
  await pointAt(page, tabNames(page).nth(2), 6);
  await page.mouse.up();
  await expect(page.locator('#tcn-live')).toHaveText(`${first} moved to place 3 of ${rest.length + 3}`);
  await expect(page.getByText('Drag to arrange')).toBeVisible();
  // After the drag the topmost tab is the one named second. Two presses carry it over third and
  // first, which leaves third, first, second.
  await page.locator('.tcn-tab > .tcn-open').first().focus();
  await page.keyboard.press('Alt+ArrowDown');
  await page.keyboard.press('Alt+ArrowDown');
  await page.keyboard.press('Escape');
  await expect(page.getByText('Drag to arrange')).toBeHidden();
  // The title still names Payments, so neither the hold nor the keys have opened another tab.
  await expect(page.locator('#tc-title')).toContainText('Payments');

  await page.getByRole('button', { name: 'Edit the order' }).click();
  await inRail(page, 'Hide Statements').click();
  expect(await seriousAxeFindings(page)).toEqual([]);
  const companies = page.locator('.tcn-company .tcn-name');
  // The name is read before the move, because the label of the button is made from it and because
  // the check afterwards compares with it.
  const top = (await companies.first().textContent()) ?? '';
  await inRail(page, `Move ${top} down`).click();
  await expect(companies.first()).not.toHaveText(top);
  await inRail(page, 'Done').click();

  await app.restart();
  await openTab(app);
  // Statements was hidden in the edit mode, so it is taken out of the expected names. Going back
  // to the default order below does not bring it back. The filter covers the names after the
  // third, so Statements must not be among the first three.
  const shown = rest.filter((name) => name !== 'Statements');
  await expect(tabNames(app.page)).toHaveText([third, first, second, ...shown]);
  await tabNames(app.page).first().click({ button: 'right' });
  await app.page.getByRole('menuitem', { name: 'Back to Tolvik’s order' }).click();
  await expect(tabNames(app.page)).toHaveText([first, second, third, ...shown]);
});

test('the search opens a company, then one of its tabs', async ({ openDemo }) => {
  const { page } = (await openDemo({ empty: true, company: null })).app;
  // The second round builds on the first: with Boreas open, the search for statements leads to a
  // tab of that company, as the crumb confirms at the end.
  for (const [text, hit] of [
    ['boreas mar', DEMO_COMPANIES.boreas.name],
    ['statements', 'Statements'],
  ] as const) {
    await page.keyboard.press('ControlOrMeta+k');
    await page.keyboard.type(text);
    // Enter takes the option that is selected at that moment, so the wanted one has to be selected
    // before the key is pressed.
    await expect(page.getByRole('option', { selected: true })).toContainText(hit);
    expect(await seriousAxeFindings(page)).toEqual([]);
    await page.keyboard.press('Enter');
  }
  await expect(page.locator('#tc-title')).toContainText('Statements');
  await expect(page.locator('#tc-crumb')).toHaveText(DEMO_COMPANIES.boreas.name);
});

test('the search finds a payment in a second bank and opens Banking on that bank', async ({ openDemo }) => {
  const connection: BankConnection = {
    connection_uid: `bc_${'e'.repeat(24)}`,
    bank_kind: 'corvane',
    status: 'active',
    is_legacy_alias: false,
  };
  const { app } = await openDemo({
    empty: true,
    company: null,
    prepare({ network }) {
      network.directory.company(DEMO_COMPANIES.aurelia).bankConnections.push(connection);
      // Writes one outgoing payment to the company's log under the second bank's connection. The
      // object is named after the id, so each payment needs an id of its own: 1 for Zephyr
      // Rigging, and the ones from 2 up for the rest.
      const pay = (id: number, date: string, partnerName: string) => {
        const data = { id: `t-${id}`, date, direction: 'out', amount: -1250, currency: 'EUR', partnerName };
        const state = { connection_uid: connection.connection_uid, transfer_id: data.id, data };
        network.log.write(DEMO_COMPANIES.aurelia.uid, { type: 'txn', object: `qz:txn:${id}`, state });
      };
      // This payment is dated two days before the hundred others. It is the oldest of 101, so a
      // ledger that shows the newest hundred leaves it out, and opening the hit has to reach
      // further back.
      pay(1, '2026-06-10', 'Zephyr Rigging');
      // The ledger opens with a hundred.
      for (const index of range(100)) pay(index + 2, '2026-06-12', 'Port Vauban');
    },
  });
  const { page } = app;
  // Fetches what prepare wrote to the network, so that there is something to find before the
  // search is opened.
  await app.bridge.syncLogNow(null);
  await page.keyboard.press('ControlOrMeta+k');
  await page.keyboard.type('zephyr');
  // The amount is in euros and not in cents: -1250 reads as -€1,250.00.
  const hit = page.getByRole('option', { name: 'Zephyr Rigging · -€1,250.00' });
  await expect(hit).toContainText(`${AURELIA} · Corvane Money · 10 Jun 2026`);
  await hit.click();
  await expect(page.locator('#panel-portal')).toBeVisible();
  // The route names the bank by the id of its client, which the test does not choose. The client
  // is therefore looked up by the connection that the test did choose.
  const bank = (await app.bridge.listManagedClients()).find(
    (client) => client.connection_uid === connection.connection_uid,
  );
  expect(await page.evaluate(() => localStorage.getItem('tc.route.v1'))).toContain(`"bank":"${bank?.id}"`);
  await expect(page.locator('.txn-row.txn-open')).toContainText('Zephyr Rigging');
});

test('the refresh keys bring the company up to date without a reload', async ({ openDemo }) => {
  const { page } = (await openDemo({ empty: true, tab: 'payments' })).app;
  // The time origin is set when a document is loaded. The same value before and after means that
  // the page was not loaded again.
  const loadedAt = () => page.evaluate(() => performance.timeOrigin);
  const before = await loadedAt();
  await expect(page.getByRole('button', { name: 'Refresh' })).toBeEnabled();
  await page.keyboard.press('ControlOrMeta+r');
  await expect(page.locator('#tc-refresh')).toContainText('Up to date');
  expect(await loadedAt()).toBe(before);
});

test('a screen that is left open overnight is drawn anew', async ({ openDemo }) => {
  const { app } = await openDemo({ blank: true });
  const { page } = app;
  // The clock is replaced before the tab is opened, so that the dates the screen reads and the
  // timers it sets follow the clock that the test moves.
  await page.clock.install();
  await openTab(app, { tab: 'tax' });
  const thisYear = page.getByRole('button', { name: /^\d{4} so far$/ });
  const year = Number.parseInt(await thisYear.innerText(), 10);
  // A leap year has 366 days, so from its 1 January fewer would not reach the next year. From 10
  // June 2026 the jump ends on 11 June 2027, and the button has to name 2027.
  await page.clock.fastForward(366 * DAY_MS);
  await expect(thisYear).toHaveText(`${year + 1} so far`);
});

test('what is ticked right after a night of sleep stays ticked', async ({ openDemo }) => {
  const { app } = await openDemo({ blank: true });
  const { page } = app;
  await page.clock.install();
  await openTab(app, { tab: 'documents', params: { tab: 'reconcile' } });
  // A handle holds on to this very element. A locator would find the list that takes its place,
  // and the test could not tell that the old one had gone.
  const list = await page.locator('.recon-list').elementHandle();
  // This sets the date a day ahead without firing the timers in between, much as a computer wakes
  // from sleep. The mouse moves that follow are the first sign of life the page gets.
  await page.clock.setSystemTime((await page.evaluate(() => Date.now())) + DAY_MS);
  await page.mouse.move(400, 300);
  await page.mouse.move(500, 400);
  // An element that was taken out of the page counts as hidden too, so this waits until the old
  // list has been replaced. A tick set earlier could land on a box that is about to vanish.
  await list?.waitForElementState('hidden');
  const tick = page.getByRole('checkbox', { name: /^Select / }).first();
  // The event goes straight to the box, without the pointer movement and the waiting that a normal
  // click brings, so the tick comes as early as it can.
  await tick.dispatchEvent('click');
  // Runs the timers of a whole minute after the tick, which gives a late redraw its chance to undo
  // it.
  await page.clock.runFor(MINUTE_MS);
  await expect(tick).toBeChecked();
});

test('the notice of a required update spares what is being typed, and can be put off', async ({ openDemo }) => {
  const { app } = await openDemo({ empty: true, company: null });
  const { page, sandbox } = app;
  const notice = page.getByRole('alertdialog', { name: 'Update required' });
  const search = page.getByPlaceholder('Search');
  // It also counts the changes that are kept meanwhile.
  const isSaid = page.getByText(/^Update required — /);
  // The unfinished word is what must be spared. While it stands, the requirement shows as a line
  // of text and the dialog stays away; the dialog is awaited after the field has been emptied and
  // the companies are refreshed again.
  await search.fill('half a wor');
  sandbox.network.session.meOverrides.min_version = { thistlecomb: '99.0.0' };
  await app.bridge.companiesRefresh();
  await expect(isSaid).toBeVisible();
  await expect(notice).toBeHidden();

  await search.fill('');
  await app.bridge.companiesRefresh();
  await notice.getByRole('button', { name: 'Later' }).click();
  // One more refresh after Later: the requirement still holds and its line stays, but the dialog
  // must not come back.
  await app.bridge.companiesRefresh();
  await expect(isSaid).toBeVisible();
  await expect(notice).toBeHidden();
});

test('a tab that is not built is not offered, and a route to it says so', async ({ openDemo }) => {
  const { page } = (await openDemo({ empty: true, tab: 'automations' })).app;
  await expect(page.locator('#tc-body')).toHaveText('This module is not in this build yet.');
  // A tab that is offered is awaited first. In a rail that is not drawn yet, the count of zero
  // below would pass for the wrong reason.
  await expect(tabNames(page).getByText('Statements')).toBeVisible();
  await expect(tabNames(page).getByText('Automations')).toHaveCount(0);
});

test('a crew seat routed to Banking is told to ask a manager', async ({ openDemo }) => {
  const { page } = (await openDemo({ empty: true, as: 'crew', tab: 'bank' })).app;
  await expect(page.locator('#tc-body')).toHaveText(
    `Your role in ${AURELIA} doesn’t include Banking — ask a manager to change your role.`,
  );
  await expect(page.locator('#panel-portal')).toBeHidden();

  // The settings lead to no such screen either.
  await page.locator('#btn-settings').click();
  await page.getByRole('navigation', { name: 'Settings rooms' }).getByText('Companies & people').click();
  // The card's own button and text are seen first, so the missing buttons below are not just ones
  // that have yet to be drawn.
  await expect(page.getByRole('button', { name: 'Open the company card' })).toBeVisible();
  await expect(page.getByText('Who works there', { exact: true })).toBeVisible();
  await expect(page.getByRole('button', { name: /^Open (VAT|Tax|People)$/ })).toHaveCount(0);
});

test('a captain who becomes a deckhand loses the captain’s home at once', async ({ openDemo }) => {
  const { app } = await openDemo({ empty: true, as: 'captain', company: null });
  const pay = app.page.getByRole('button', { name: 'Pay someone' });
  await expect(pay).toBeVisible();
  // The captain is a member already, so adding the same person as crew serves to change the role.
  // The button was seen before this, which makes its absence afterwards a real loss.
  app.sandbox.network.directory.addMember(DEMO_PEOPLE.captain, DEMO_COMPANIES.aurelia, 'crew');
  await app.bridge.companiesRefresh();
  await expect(app.page.locator('#tc-body')).toContainText('Your role does not include bank balances.');
  await expect(pay).toHaveCount(0);
});

test('a company whose access ends becomes a read-only copy, which can be removed', async ({ openDemo }) => {
  const { app } = await openDemo({ empty: true, as: 'captain', tab: 'bank' });
  const { page } = app;
  app.sandbox.network.directory.removeMember(DEMO_PEOPLE.captain, DEMO_COMPANIES.aurelia);
  await app.bridge.companiesRefresh();
  await expect(page.getByRole('img', { name: 'Read-only copy' })).toBeVisible();
  // All three classes have to be there, in whatever order and beside others.
  await expect(page.locator('#panel-portal')).toContainClass('tc-frozen tc-pay-off tc-bank-viewonly');
  await expect(page.locator('#bank-pay')).toBeHidden();

  await page.getByRole('button', { name: 'Remove it now' }).click();
  // The first button asks and this one confirms. Without the exact match, Remove would also find
  // "Remove it now".
  await page.getByRole('button', { name: 'Remove', exact: true }).click();
  await expect(page.locator('.toast')).toHaveText(`${AURELIA} removed from this Mac`);
  await expect(page.locator('#tc-main')).toContainText('All companies');
  await expect(inRail(page, AURELIA)).toHaveCount(0);
  await expect(page.locator('#tc-main')).toContainText('No companies yet');
});

test('a colleague’s company says that it is not the person’s, and can be removed', async ({ openDemo }) => {
  const { app } = await openDemo({ empty: true });
  const { page } = app;
  // Another person signs in while the data on this Mac stays. Aurelia is therefore still in the
  // rail, though it does not belong to the supplier.
  await signInToDemo(app, 'supplier');
  await openTab(app, { company: 'supplier' });
  await inRail(page, AURELIA).click();
  await expect(page.locator('#tc-body')).toContainText('This company is not in your Tolvik Online access.');
  // Without the exact match, Bank would find every tab name that contains the word.
  await tabNames(page).getByText('Bank', { exact: true }).click();
  await expect(page.locator('#panel-portal')).toBeHidden();
  await expect(page.locator('#tc-body')).toContainText('This company is not in your Tolvik Online access.');

  await page.getByRole('button', { name: 'Remove it from this Mac…' }).click();
  await page.getByRole('button', { name: 'Remove', exact: true }).click();
  await expect(inRail(page, AURELIA)).toHaveCount(0);
  await expect(inRail(page, DEMO_COMPANIES.supplier.name)).toBeVisible();
});

test('an administrator opens a listed company under a banner', async ({ openDemo }) => {
  const { app } = await openDemo({
    empty: true,
    as: 'admin',
    company: null,
    prepare({ network }) {
      // The one ability given here is to read documents, and the company is then expected to open
      // for viewing alone.
      network.directory.company(DEMO_COMPANIES.aurelia).supportAbilities = ['docs.read'];
    },
  });
  await app.page.getByRole('button', { name: 'Every company at a glance' }).click();
  await expect(app.page.getByText('1 more company is listed')).toBeVisible();
  await inRail(app.page, AURELIA).click();
  await expect(app.page.locator('.tc-state-banner')).toContainText('Tolvik admin · view only');
  await expect(app.page.locator('#tc-panel')).toContainClass('tc-view');
  await app.page.reload();
  await shellBooted(app);
  await expect(app.page.locator('.tcn-current')).toContainText(AURELIA);
});

test('a company is added without signing in', async ({ app }) => {
  const { page } = app;
  await app.open('gallery', { section: 'shell' });
  await page.getByRole('button', { name: 'Add a company' }).click();
  await page.getByRole('button', { name: 'Add', exact: true }).click();
  await expect(page.locator('.toast')).toHaveText('Company name is required');
  // The blanks at both ends are there to be trimmed. The address is made from what remains, in
  // lower case and with hyphens for the slash and the blank: m-y-everdeen.
  await page.getByLabel('Company name').fill(' M/Y Everdeen ');
  // The letters arrive one key at a time, as from a person. The field keeps two of the three in
  // capitals, so mtx ends as MT.
  await page.getByLabel('VAT country').pressSequentially('mtx');
  await page.keyboard.press('Enter');
  await expect(page.locator('.toast')).toHaveText('Added "M/Y Everdeen" — connect the bank from Banking');
  // An array has to agree in length as well, so this also says that exactly one company was added.
  expect(await app.bridge.listManagedClients()).toMatchObject([
    { label: 'M/Y Everdeen', crm_email: 'm-y-everdeen@local.quendrill', vat_country: 'MT', legal_name: null },
  ]);
});

test('a payment key is set up after a refusal, and a refused removal says why', async ({ openDemo }) => {
  const { app } = await openDemo({ empty: true, company: null });
  const { page } = app;
  await page.locator('#tc-account').click();
  await page.getByRole('menuitem', { name: 'Touch ID for payments…' }).click();
  app.sandbox.failNext(/^POST .*payment-key/, {
    status: 403,
    body: { message: 'Confirm it is you.', error: { innererror: { code: 2212 } } },
  });
  // The refusal lined up above meets this first attempt and brings up the dialog that asks for
  // proof. Once password and code are given, the setup goes through without the button being
  // pressed again.
  await page.getByRole('button', { name: 'Set up Touch ID' }).click();
  const proof = page.getByRole('dialog', { name: 'Confirm it’s you' });
  await proof.getByLabel('Password').fill(manager.password);
  await page.keyboard.press('Enter');
  await expect(proof.getByText(/^Now the code/)).toBeVisible();
  // The code is fetched when the dialog asks for it, since before that step there may be none to
  // read.
  await proof.getByLabel('6-digit code').fill(app.sandbox.network.codes.last(manager.email) ?? '');
  await page.keyboard.press('Enter');
  await expect(page.getByText('Touch ID confirms your payments on this Mac')).toBeVisible();
  await expect(proof).toBeHidden();
  await expect(page.getByRole('button', { name: 'Close' })).toBeFocused();

  // The sign-out goes through the bridge and leaves the sheet open, so the removal is tried
  // without a session. The key has to stay, which is why the message of success must be absent.
  await app.bridge.sessionSignOut();
  await page.getByRole('button', { name: 'Remove from this Mac' }).click();
  await expect(page.locator('.sheet-error')).toHaveText('Sign in to Tolvik first.');
  await expect(page.getByText('Payment key removed from this Mac')).toHaveCount(0);
});
