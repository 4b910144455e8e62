/*
 * Checks how a person arranges the Overview and how a company's kind shapes it. The order of the
 * widgets in the page, read by idsOf, is the measure: it is taken before any change and compared
 * after undoing, rearranging, reopening and switching company. While the layout is edited, widgets
 * sit in cells under strips that carry the handles and buttons.
 */
import { expect, type Locator, type Page } from '@playwright/test';
import { test } from '#testing/window';
import { seriousAxeFindings } from '#testing/window/axe';
import { press } from '#testing/window/controls';
import { openTab } from '#testing/window/demo';

const heading = (page: Page) => page.locator('#tc-head');
const widget = (page: Page, id: string) => page.locator(`.db-widget[data-widget="${id}"]`);

/** The widget under its strip, while the layout is edited. */
const cell = (page: Page, id: string) => page.locator(`.db-cell[data-widget="${id}"]`);

/**
 * Reads what is on the page at that moment, without waiting. Callers first wait for a widget to
 * show, or poll.
 */
function idsOf(page: Page): Promise<(string | null)[]> {
  return page.locator('.db-widget').evaluateAll((all) => all.map((each) => each.getAttribute('data-widget')));
}

/**
 * Matches a part of the text, ignoring case. Documents does not occur in Documentation, so the two
 * strips stay apart.
 */
function stripOf(page: Page, title: string): Locator {
  return page.locator('.db-strip', { hasText: title });
}

/**
 * The button is held until the heading reports editing, so no press time is fixed here. Releasing
 * earlier would be an ordinary click.
 */
async function holdStill(page: Page, target: Locator): Promise<void> {
  await target.hover();
  await page.mouse.down();
  await expect(heading(page)).toContainText('Editing the overview');
  await page.mouse.up();
}

test('a person arranges a company’s Overview, and finds it so again', async ({ openDemo }) => {
  const { app } = await openDemo({ tab: 'dashboard' });
  const { page } = app;
  await expect(widget(page, 'cash')).toContainText('€');
  expect(await seriousAxeFindings(page)).toEqual([]);
  const before = await idsOf(page);

  // The release of a long press presses nothing, and Escape takes everything back.
  await holdStill(page, widget(page, 'cash').getByRole('button', { name: 'Open Banking' }));
  await press(page, 'Remove Money in banks');
  await expect(widget(page, 'cash')).toHaveCount(0);
  await page.keyboard.press('Escape');
  await expect(heading(page)).toContainText('Overview');
  expect(await idsOf(page)).toEqual(before);

  await press(page, 'Edit widgets');
  expect(await seriousAxeFindings(page)).toEqual([]);
  // The widget was second and is now first. It cannot go any earlier, so the focus has to move to
  // the button for the other direction.
  await page.getByRole('button', { name: 'Move Needs you earlier' }).press('Enter');
  await expect(page.getByRole('button', { name: 'Move Needs you later' })).toBeFocused();
  await page.getByRole('radiogroup', { name: 'Needs you size' }).getByRole('radio', { name: 'L' }).click();
  // The drop point counts from the cell's top left corner. Close to the left edge means before
  // that widget.
  await stripOf(page, 'Documents')
    .locator('.db-handle')
    .dragTo(cell(page, 'needs'), { targetPosition: { x: 20, y: 60 } });
  // From cash, needs and the rest, the move gives needs, cash, and the drag puts docs in front.
  // The rest keeps its order, without docs at its old place.
  await expect
    .poll(() => idsOf(page))
    .toEqual(['docs', 'needs', 'cash', ...before.slice(2).filter((id) => id !== 'docs')]);

  await page.getByRole('searchbox', { name: 'Find a widget' }).fill('ledger');
  const shelf = page.getByRole('complementary', { name: 'Add to the overview' });
  // The search must leave a single widget, because the drag below needs a locator that matches
  // just one element.
  await expect(shelf.getByRole('listitem')).toHaveCount(1);
  await shelf.getByRole('listitem').dragTo(cell(page, 'docs'), { targetPosition: { x: 20, y: 60 } });
  await expect(stripOf(page, 'Documentation')).toContainText('Just added');
  await press(page, 'Done');
  await expect(shelf).toBeHidden();
  const arranged = await idsOf(page);
  expect(arranged.slice(0, 3)).toEqual(['documentation', 'docs', 'needs']);

  await openTab(app);
  await expect(widget(page, 'needs')).toHaveAttribute('data-size', 'l');
  expect(await idsOf(page)).toEqual(arranged);
  // An arrangement belongs to one company: Boreas still has the order that Aurelia began with.
  await openTab(app, { company: 'boreas' });
  await expect(widget(page, 'where')).toBeVisible();
  expect(await idsOf(page)).toEqual(before);
});

test('a company without a kind is asked for it, and its Overview follows', async ({ openDemo }) => {
  const { app } = await openDemo({ company: null, empty: true });
  const { page } = app;
  // Added through the bridge with only a label and an e-mail, so the company has no kind and its
  // page must ask for one.
  await app.bridge.addManagedClient({ label: 'Everdeen Ltd', crm_email: 'everdeen@local.quendrill' });
  await openTab(app, { company: null });
  await page.locator('#tc-nav').getByRole('button', { name: 'Everdeen Ltd', exact: true }).click();
  await page.getByRole('button', { name: /^Holding/ }).click();
  await expect(page.locator('.toast')).toHaveText('Everdeen Ltd is now a holding account');
  await expect(widget(page, 'owned')).toContainText('Nothing owned yet');
  await expect(page.getByText('What kind of company is')).toBeHidden();

  // To Pay keeps a list of its own, where bills may wait.
  await openTab(app);
  await expect(widget(page, 'payments')).toContainText('nothing outside To Pay');
});
