/*
 * Checks the home page of each role against the demo, mostly through the window and partly through
 * the bridge, which sets up data and reads back what was stored. Several tests open more than one
 * window and pass work between them: an operator asks, an owner approves, the operator sends; or a
 * manager writes notes that a captain then reads. What one window does reaches another only after
 * a sync, so the sync calls have to stand between the act and the check. Others follow counts,
 * setup steps and half-arrived data from the home to the pages behind them.
 */
import { expect, type Locator, type Page } from '@playwright/test';
import { MATE } from '#testing/fixtures/payroll';
import { test } from '#testing/window';
import { seriousAxeFindings } from '#testing/window/axe';
import { thisYear } from '#testing/window/budget';
import { button, press, toast } from '#testing/window/controls';
import { companyId, openTab, shellBooted, signInToDemo } from '#testing/window/demo';
import { confirmAmount, enterBankCode, paymentSheet } from '#testing/window/payments';
import { withoutBudget } from '#testing/window/to-pay';

/**
 * The name must match in full, so that a card is not mistaken for another whose title merely
 * contains the same words.
 */
const card = (page: Page, name: string) => page.getByRole('region', { name, exact: true });

test('a person leaves their home for the overview and comes back, and learns what is new', async ({ openDemo }) => {
  const { app } = await openDemo({ as: 'captain', company: null });
  const { page } = app;
  const home = page.getByRole('heading', { level: 1, name: /^Today/ });
  const refresh = page.getByRole('button', { name: 'Refresh everything' });
  await expect(home).toBeVisible();
  expect(await seriousAxeFindings(page)).toEqual([]);

  app.sandbox.setOffline(true);
  await refresh.click();
  await expect(page.locator('.rh-meta')).toContainText('did not answer in full');
  app.sandbox.setOffline(false);
  // A file that was on its way meanwhile has failed, and comes when one tries again.
  await expect(async () => {
    await page.keyboard.press('ControlOrMeta+r');
    // The limit ends one try after 15 seconds, so that toPass can press the keys again instead of
    // waiting on a refresh that has already failed.
    await expect(page.locator('.rh-meta')).toContainText('updated just now', { timeout: 15_000 });
  }).toPass();

  const overview = page.getByRole('button', { name: 'Every company at a glance' });
  await overview.evaluate((link) => link.scrollIntoView());
  // Scrolling a link into view moves every scrollable ancestor, the window included. A scrollY of
  // 0 shows that only an inner area moved and the frame around it stayed in place.
  expect(await page.evaluate(() => window.scrollY)).toBe(0);
  await overview.click();
  await expect(page.locator('.overview-company').first()).toBeVisible();
  await app.restart();
  await shellBooted(app);
  await app.page.getByRole('button', { name: 'Back to your home' }).click();
  await expect(app.page.getByRole('heading', { level: 1, name: /^Today/ })).toBeVisible();
  // Built from app.page after the restart, so the same locator can also serve for the operator
  // further down.
  const since = app.page.getByRole('navigation', { name: 'Since you last looked' });
  await expect(since).toBeVisible();

  // Whoever else uses this Mac has not looked yet, though the page before is drawn for them once more.
  const operator = app.page.getByText('Odile Ferrand · Operator');
  await openTab(app);
  // Signing out with removeData comes before the operator's sign-in, so that the list hidden at
  // the end is tested for a different person on the same installation.
  await app.bridge.sessionSignOut({ removeData: true });
  await signInToDemo(app, 'operator');
  await expect(operator).toBeVisible();
  await openTab(app, { company: null });
  await expect(operator).toBeVisible();
  await expect(app.page.getByText('Money in banks').first()).toBeVisible();
  await expect(since).toBeHidden();
});

test('the owner approves from their home, and the operator sends it from theirs', async ({ openDemo }) => {
  const { app: desk } = await openDemo({ as: 'operator', company: null });
  const listed = card(desk.page, 'To pay');
  await expect(listed).not.toContainText('Bluewater');
  // What was read here is listed nowhere else.
  const [count = ''] = /\d+/.exec((await listed.locator('.hb-head .k-muted').textContent()) ?? '') ?? [];
  // Above 6 the card keeps the rest behind a button, which must be pressed before the rows are
  // counted. With a count of 6 or less there is nothing to unfold.
  if (Number(count) > 6) await button(listed, /^Show \d+ more$/).click();
  await expect(listed.locator('.rh-btn')).toHaveCount(Number(count));

  const mcId = await companyId(desk, 'aurelia');
  // Borrows the account of a payment that already waits for the owner, so the new draft is paid
  // from one that exists in this demo.
  const fromAccount = (await desk.bridge.paymentList(mcId)).find(
    ({ status }) => status === 'awaiting_owner',
  )?.fromAccount;
  const sails = { amount: 930, beneficiaryName: 'Velas Sur S.L.', beneficiaryIban: 'ES9121000418450200051332' };
  // The const assertion keeps 'sepa' and 'EUR' as literal types; as plain strings they would be
  // too wide for a parameter that lists its allowed values.
  const draft = { type: 'sepa', fromAccount: fromAccount ?? '', currency: 'EUR', ...sails } as const;
  expect(await desk.bridge.paymentAskOwner(mcId, draft)).toMatchObject({ ok: true });

  const { app: owner } = await openDemo({ as: 'owner', company: null });
  const { page } = owner;
  // The id is asked for again in this window rather than taken from the operator's, and each
  // bridge is then called with the id from its own window.
  const ownersId = await companyId(owner, 'aurelia');
  // Sorted, so that the checks below do not depend on the order in which the approvals are listed.
  const states = async () => (await owner.bridge.approvalsList(ownersId)).map(({ state }) => state).sort();
  await expect(page.getByRole('heading', { level: 1 })).toHaveText(/^Good \w+, Helena$/);
  await expect
    .poll(async () => {
      // The operator's side syncs first, since the request must have left there before the owner's
      // sync can fetch it. Both are repeated in each round until the two payments, €12,400 and
      // €930, have arrived.
      await desk.bridge.networkSyncNow(mcId);
      await owner.bridge.networkSyncNow(ownersId);
      return states();
    })
    .toEqual(['waiting', 'waiting']);
  const asked = card(page, 'Bluewater Crew Services Ltd');
  await expect(asked).toContainText('€12,400.00');
  expect(await seriousAxeFindings(page)).toEqual([]);

  // A question needs words. Escape only takes its box away, and what was begun outlives the page.
  const question = asked.getByLabel('Your question for the operator');
  await button(asked, 'Ask a question').click();
  await button(asked, 'Ask').click();
  // Pressing Ask with an empty box puts the focus into it and sends nothing.
  await expect(question).toBeFocused();
  await question.fill('Is the flight part of this?');
  await page.keyboard.press('Escape');
  await expect(question).toBeHidden();
  // Opening the home again draws the card anew, so the text found in the box afterwards must have
  // been kept outside of it.
  await openTab(owner, { company: null });
  await button(asked, 'Ask a question').click();
  await expect(question).toHaveValue('Is the flight part of this?');

  await button(asked, 'Approve').click();
  await expect(toast(page, 'Approved — the operator can send it')).toBeVisible();
  await expect(asked).toBeHidden();
  // The other payment has moved up. A Space to scroll on must not approve it.
  await page.keyboard.press('Space');
  await owner.bridge.syncLogNow(null);
  // One approval came from the click. Had the Space pressed a button on the card that moved up,
  // both states would read 'approved'.
  expect(await states()).toEqual(['approved', 'waiting']);
  await page.keyboard.press('Tab');
  // The approved card took the focused button away with it. That a single Tab reaches Decline on
  // the remaining card shows the focus went there and was not lost to the top of the page.
  await expect(button(card(page, 'Velas Sur S.L.'), 'Decline')).toBeFocused();

  // Fetches the owner's approval, which was sent out by the sync in the other window. The home is
  // then opened again to draw it.
  await desk.bridge.syncLogNow(null);
  await openTab(desk, { company: null });
  const toPay = card(desk.page, 'To pay');
  await expect(toPay).toContainText('Helena approved it');
  const actions = await toPay.locator('.rh-btn').allTextContents();
  // Checks the order without fixing the number of rows: Pay ranks 0, Send 1 and Ask the owner 2,
  // and a list that is already in order equals its sorted copy. For example, Send before Pay would
  // be swapped by the sort and fail.
  expect(actions).toEqual(
    actions.toSorted(
      (one, other) => ['Pay', 'Send', 'Ask the owner'].indexOf(one) - ['Pay', 'Send', 'Ask the owner'].indexOf(other),
    ),
  );
  await button(toPay, 'Send — Bluewater Crew Services Ltd').click();
  // The owner approved a certain sum, so the operator cannot change it when sending.
  await expect(paymentSheet(desk.page).getByLabel('Amount', { exact: true })).toBeDisabled();
  await press(desk.page, 'Sign & pay');
  await confirmAmount(desk.page, '12400');
  await enterBankCode(desk.page);
  await expect(paymentSheet(desk.page).getByText('Sent to the bank')).toBeVisible();
  await press(desk.page, 'Done');
  await expect(toPay).not.toContainText('Bluewater');
  // The Bank tab was never opened, and the ledger has the payment all the same.
  const newest = async () => (await desk.bridge.bankStoredTransactions(mcId, { limit: 1 })).transfers[0]?.amount;
  // Money that leaves is stored as a negative amount. The poll allows for the ledger being filled
  // a little after the sheet says the payment was sent.
  await expect.poll(newest).toBe(-12_400);
});

test('a count opens just what it has counted', async ({ openDemo }) => {
  const { app } = await openDemo({ as: 'operator', company: null });
  const { page } = app;
  await button(card(page, 'Your day'), 'Match').click();
  await expect(page.locator('.dl .k-list-row')).toHaveCount(1);
  await expect(page.locator('.dl .k-list-row')).toContainText('Find its payment');
  await button(page, 'Show all').click();
  // The single row came from a filter set by the home's button. Once it is lifted there must be
  // another number of rows, or the filter would have shown nothing special.
  await expect(page.locator('.dl .k-list-row')).not.toHaveCount(1);

  await openTab(app, { company: null });
  const toCheck = button(card(page, 'Documents'), /^Open the \d+ to check/);
  // Reads the first number in an element's text, so 'Open the 12 to check' gives '12'. Without
  // digits it gives undefined, and the text looked for later would then not be found.
  const countIn = async (words: Locator) => /\d+/.exec((await words.textContent()) ?? '')?.[0];
  // Read before the click, because the click leaves the page on which the button stands.
  const count = await countIn(toCheck);
  await toCheck.click();
  await expect(page.getByText(`${count} need documents`)).toBeVisible();

  await openTab(app, { tab: 'statements' });
  // This count comes from the Statements page and may differ from the one above, so it is read
  // afresh and compared with what its own button opens.
  const undocumented = await countIn(page.getByText(/payments have no document yet/));
  await button(page, 'Review in Documents').click();
  await expect(page.getByText(`${undocumented} need documents`)).toBeVisible();

  await openTab(app, { company: 'boreas' });
  const papers = button(page, /^Open: \d+ documents to check$/);
  // Without its prefix the label is itself the name of a button on the page it leads to, so 'Open:
  // 5 documents to check' must lead to '5 documents to check'.
  const words = (await papers.getAttribute('aria-label'))?.replace('Open: ', '') ?? '';
  await papers.click();
  await expect(button(page, words)).toBeVisible();
});

test('the operator’s list of companies outlasts a restart, which the next visit counts from', async ({ openDemo }) => {
  const { app } = await openDemo({ as: 'operator', company: null });
  // A function of the page rather than a fixed locator, since it is needed both before and after
  // the restart.
  const section = (page: Page) => card(page, 'Where the fleet is');
  await expect(section(app.page).getByRole('article')).toHaveCount(3);
  await section(app.page).getByRole('radio', { name: 'List' }).click();
  // Only the cards are articles, so their absence shows that the list has replaced them.
  await expect(section(app.page).getByRole('article')).toHaveCount(0);

  await app.restart();
  await openTab(app, { company: null });
  await expect(section(app.page).getByRole('radio', { name: 'List' })).toBeChecked();
  await expect(app.page.getByRole('navigation', { name: 'Since you last looked' })).toBeVisible();
  await app.page.getByRole('button', { name: 'Every company at a glance →' }).click();
  await app.page.getByRole('button', { name: '‹ Back to your home' }).click();
  await expect(section(app.page)).toBeVisible();
  // Opened by keyboard, which shows that the entry in the list can be reached and used without a
  // mouse.
  await button(section(app.page), 'Open Boreas Marine Ltd').press('Enter');
  await expect(app.page.locator('#tc-panel')).toContainText('Boreas Marine Ltd');
});

test('the manager reminds, assigns and sums up, and the company’s people read it', async ({ openDemo }) => {
  // Early in the year so many budget lines look overspent that they would push the licence off the card.
  const { app } = await openDemo({ as: 'manager', company: null, prepare: withoutBudget });
  const { page } = app;
  const needs = card(page, 'Needs someone today');
  expect(await seriousAxeFindings(page)).toEqual([]);
  await button(needs, 'Nudge Helena').click();
  await expect(toast(page, 'Helena will see it in Aurelia Yachting Ltd')).toBeVisible();

  await button(needs, 'Assign').click();
  await page.keyboard.press('Escape');
  // Escape closes the box and gives the focus back to the button that opened it.
  await expect(button(needs, 'Assign')).toBeFocused();
  // A refresh that ends meanwhile leaves the name that is being typed.
  await page.keyboard.press('ControlOrMeta+r');
  await button(needs, 'Assign').click();
  await needs.getByLabel('Who takes it?').fill('Tom');
  // The name stands half typed as 'Tom' until the refresh has ended, so any redraw it causes falls
  // between the two halves.
  await expect.poll(async () => (await app.bridge.companyRefreshStatus(null)).running).toBe(false);
  await app.bridge.roleHomeFacts('fleet', {});
  // The keys go to whatever has the focus. Only if the box kept both its focus and its text does
  // this complete 'Tom' to 'Tomasz'.
  await page.keyboard.type('asz');
  await page.keyboard.press('Enter');
  await expect(toast(page, 'Tomasz has it — the note is on Aurelia Yachting Ltd')).toBeVisible();

  await button(page, 'Send the team a summary').click();
  await button(page.getByRole('dialog'), 'Send').click();
  await expect(toast(page, /^Summary sent to \d companies$/)).toBeVisible();
  // Sends the three notes out before the captain's window is opened to read them.
  await app.bridge.syncLogNow(null);

  const { app: captain } = await openDemo({ as: 'captain', company: null });
  const notes = await captain.bridge.notesList(await companyId(captain, 'aurelia'), 'company');
  // Reversed, the notes stand in the order in which they were made: the nudge, the assignment, the
  // summary.
  expect(notes.map(({ body }) => body).reverse()).toEqual([
    expect.stringMatching(/^For Helena Voss: €12,400 waits for the owner/),
    expect.stringMatching(/^For Tomasz: Ship Radio Licence ends in/),
    expect.stringMatching(/^Aurelia Yachting Ltd · .*\n• /),
  ]);
});

test('the accountant asks the operators, downloads what is complete and answers in place', async ({ openDemo }) => {
  const { app } = await openDemo({ as: 'accountant', company: null });
  const { page } = app;
  const row = page.getByRole('row', { name: /Aurelia Yachting Ltd/ });
  expect(await seriousAxeFindings(page)).toEqual([]);
  await button(page, 'Ask the operators').click();
  await expect(row).toContainText('asked today');

  // Right after the end of a quarter no company may be complete.
  const complete = await button(page, 'Download').count();
  const download = button(page, `Download the ${complete} complete`);
  if (complete === 0) {
    await expect(download).toBeDisabled();
  } else {
    await download.click();
    await expect(toast(page, /bundles? prepared — the last folder is open$/)).toBeVisible();
    // Polled because the folder is opened outside the page, where no locator can wait for it. Only
    // the last thing opened is looked at.
    await expect.poll(() => app.desktop.opened().at(-1)).toMatch(/accountant/);
  }

  const question = card(page, 'A question');
  await question.getByLabel('Answer in place').fill('Thank you, that is enough for the month.');
  await page.keyboard.press('Enter');
  await expect(question).toContainText('Thank you, that is enough for the month.');
  await expect(question.getByPlaceholder('Add to your question…')).toBeVisible();

  // A budget that he only reads offers no figure to type. Early in a year nothing is spent that would have a row.
  await openTab(app, { company: 'holding', tab: 'budget' });
  // The options are chosen by their value, which is text, hence the conversion of last year's
  // number.
  await page.getByLabel('Fiscal year').selectOption(String(thisYear() - 1));
  await expect(page.getByLabel(/^Annual budget for /).first()).not.toBeEditable();
  await expect(button(page, 'Suggest from history')).toBeDisabled();
});

test('a new company’s home shows what is left to set up, and leads there', async ({ openDemo }) => {
  const { app } = await openDemo({ as: 'captain', company: null, empty: true });
  const setup = card(app.page, 'Getting set up');
  await expect(setup.getByRole('img', { name: /setup steps done$/ })).toBeVisible();
  await expect(setup).toContainText('Their receipts arrive read and matched · a manager does this');
  // Counting to 0 shows that the button does not exist at all for the captain, not merely that it
  // is out of sight.
  await expect(button(app.page, 'Invite the crew')).toHaveCount(0);
  await button(setup, 'Confirm it').click();
  await expect(app.page.getByRole('heading', { level: 1 })).toHaveText('VAT & tax');

  // Some fleets never connect a bank, and have work all the same.
  await signInToDemo(app, 'manager');
  await openTab(app, { company: null });
  const fleetSetup = card(app.page, 'Getting the fleet set up');
  await expect(fleetSetup).toBeVisible();
  // Saving a contract gives the manager payroll work while no bank is connected. The work card
  // must then appear beside the setup card, not in place of it.
  await app.bridge.payrollContractSave(await companyId(app, 'aurelia'), MATE);
  await openTab(app, { company: null });
  await expect(card(app.page, 'Needs someone today')).toContainText('draft not started');
  await expect(fleetSetup).toBeVisible();
  await signInToDemo(app, 'operator');
  await openTab(app, { company: null });
  await expect(card(app.page, 'Your day')).toBeVisible();
});

test('on a new computer a company that still arrives is not known yet, and the open page then fills', async ({
  openDemo,
  launch,
}) => {
  const first = (await openDemo()).app;
  await first.stop();
  // The hold must be in place before the second launch, or the history could arrive before the
  // page is looked at. It lasts until release is called, and everything between tests the waiting
  // state.
  const history = first.sandbox.hold(/vault/);
  const app = await launch({ as: 'captain' });
  await signInToDemo(app, 'captain');
  await openTab(app, { company: null });
  const { page } = app;
  await expect(page.getByText('is still arriving on this Mac')).toBeVisible();
  // As long as data is missing, the page cannot know whether there is a bank, so it must not claim
  // that there is none.
  await expect(page.getByText('No bank connected yet')).toBeHidden();
  await openTab(app, { tab: 'payroll' });
  await expect(page.getByText('This page opens by itself once everything is here.')).toBeVisible();
  await openTab(app, { tab: 'budget' });
  await button(page, 'Show what is here').click();
  await expect(page.getByText(/^The budget for \d+ is not known yet$/)).toBeVisible();
  // Nothing is clicked after this: the budget page that is already open has to fill by itself.
  history.release();
  await expect(page.getByText('Annual budget')).toBeVisible();
  await expect(page.getByText('is still arriving on this Mac')).toBeHidden();
});
