/*
 * Takes budgets through proposal, objection, approval and revision, with the app playing one
 * person and the sandbox network the others. What the others do is written straight to the
 * network; raise also syncs it into the app, so a figure can change under an open page. The long
 * test builds on itself: the later year is approved first, then the current year is revised twice,
 * the second revision resting on the first.
 */
import { expect } from '@playwright/test';
import { DEMO_COMPANIES, DEMO_PEOPLE } from '#sandbox/demo/people';
import { spreadBy, twelve } from '#shared/budget/engine/spreads';
import { linesFingerprint } from '#shared/budget/plan/versions';
import { AURELIA } from '#testing/sync-log';
import { test } from '#testing/window';
import type { AppWindow } from '#testing/window/app';
import { budgetTab, openBudget, thisYear } from '#testing/window/budget';
import { button, toast } from '#testing/window/controls';

/** Another device raises Aurelia's first operational line, and the first planned one, each by a share of its bucket. */
async function raise({ sandbox, bridge }: AppWindow, fy: number, share: number): Promise<void> {
  // Without a report for the year there are no buckets, and the call comes down to a sync.
  const { budget } = sandbox.network;
  for (const { bucket, budget_minor } of budget.reportOf(AURELIA, fy)?.buckets ?? []) {
    const line = budget.year(AURELIA, fy).lines.find(({ body }) => body.bucket === bucket);
    if (!line || !['planned', 'operational'].includes(bucket)) continue;
    // The share is taken of the whole bucket but added to one line. In a bucket of 1,000,000 minor
    // units, a share of 0.01 raises that line by 10,000, however small the line was. Rounding
    // keeps the amount in whole minor units.
    const annual_minor = line.body.annual_minor + Math.round(budget_minor * share);
    // The months are worked out from the new annual amount and written with it, so that the two
    // keep agreeing.
    const monthly_minor = spreadBy(annual_minor, twelve(1));
    budget.write(AURELIA, 'rec.budget_line', line.qzid, {
      ...line.body,
      method: 'monthly',
      annual_minor,
      monthly_minor,
    });
  }
  // The writes reach the network first; this sync is what brings them to the app under test.
  await bridge.syncLogNow(null);
}

test('the owner comments, sends a budget back and approves the next proposal; revisions then pass or wait', async ({
  openDemo,
}) => {
  const { app } = await openDemo({ as: 'owner', blank: true });
  const { page } = app;
  const { budget } = app.sandbox.network;
  const fy = thisYear() + 1;
  const panel = page.locator('.b2-aside');
  await openBudget(app, { params: { fy: String(fy) } });

  await button(page, 'Comment on a line').click();
  await expect(panel.getByRole('heading', { name: /^Thread · \d+ comments/ })).toBeVisible();
  await panel.getByLabel('Line', { exact: true }).selectOption({ index: 0 });
  await expect(panel.getByText('No comment on this line yet.')).toBeVisible();
  await button(page, 'Add to the thread').click();
  await expect(panel.getByText('Write the comment first')).toBeVisible();
  await panel.getByLabel('Add to the thread').fill('Is the relief engineer in this?');
  // Neither a look at another panel nor a new page loses the words or their line.
  await button(page, 'Ask for changes…').click();
  await openBudget(app, { params: { fy: String(fy) } });
  await button(page, 'Comment on a line').click();
  await expect(panel.getByLabel('Add to the thread')).toHaveValue('Is the relief engineer in this?');
  await button(page, 'Add to the thread').click();
  await expect(panel.locator('.b2-comment')).toContainText(/Helena Voss · owner · .*relief engineer/);

  await button(page, 'Ask for changes…').click();
  await panel.getByLabel('Comment').fill('Hold the refit');
  // Pressed again, it keeps what was typed.
  await button(page, 'Ask for changes…').click();
  await expect(panel.getByLabel('Comment')).toHaveValue('Hold the refit');
  await button(page, 'Send back with the comment').click();
  await button(page, 'What Helena sent').click();
  await expect(page.getByRole('dialog', { name: 'Ask for changes' })).toContainText('“Hold the refit”');
  await expect(page.getByText('Next · Change the draft')).toBeVisible();
  const seen = page.locator('.b2 .k-figure-value');
  // Waits for an amount to be drawn, because innerText on the next line reads once and does not
  // retry.
  await expect(seen).toContainText('€');
  const proposedTotal = await seen.innerText();
  await raise(app, fy, 0.01);
  await expect(page.locator('.b2-changes')).toBeHidden();
  // The lines have gone up by one per cent, yet the total in view must stay as it was when the
  // budget was sent back.
  await expect(seen).toHaveText(proposedTotal);

  await budgetTab(page, 'Overview').click();
  // The captain proposes directly in the network, while the owner's page is open on the Overview.
  budget.as(AURELIA, fy, DEMO_PEOPLE.captain.uid).propose('The refit waits a year');
  const card = page.getByRole('region', { name: 'Waiting for your approval' });
  await expect(card).toContainText('“The refit waits a year” · the captain');
  // An element handle holds on to this very button, where a locator would find the current one. It
  // is needed to press what the owner saw before the amounts changed.
  const [staleButton, staleTotal] = [
    await button(page, 'Approve budget').elementHandle(),
    await card.locator('.k-figure-value').innerText(),
  ];
  await raise(app, fy, 0.01);
  await expect(card.locator('.k-figure-value')).not.toHaveText(staleTotal);
  // Clicked from inside the page, because Playwright's own click would wait for an element that
  // may no longer be in the document. The approval must be refused, and the next press, through
  // the locator, goes to the current button.
  await staleButton?.evaluate((element: HTMLElement) => element.click());
  await expect(card).toContainText('The budget changed after you opened it');
  await button(page, 'Approve budget').click();
  await expect(toast(page, 'Approved — version 1 is the baseline from now on')).toBeVisible();

  await budgetTab(page, 'Versions').click();
  const steps = page.locator('.b2 .k-list-title');
  // Given a list, toContainText looks for these titles in this order and allows others between
  // them.
  await expect(steps).toContainText(['Proposed v1', 'Changes asked', 'Proposed again', 'Approved v1']);
  // The fingerprint is computed here from the network's lines, and its first 8 characters have to
  // match those on the page.
  await expect(
    page.getByText(`signed (fingerprint ${linesFingerprint(budget.year(AURELIA, fy).lines).slice(0, 8)})`),
  ).toBeVisible();
  await expect(
    page.getByRole('heading', { name: `From the ${fy - 1} outturn to the ${fy} approved v1 · EUR` }),
  ).toBeVisible();
  await openBudget(app, { params: { fy: String(fy + 1) } });
  await expect(page.getByText(`Budget ${fy} was approved this`)).toBeVisible();

  // Revises the current year, fy - 1. The raise falls between opening the revision and proposing
  // it, so it counts as part of the revision, and the verdict is read before the proposal is sent.
  async function revise(share: number, verdict: RegExp): Promise<void> {
    await openBudget(app, { params: { fy: String(fy - 1) } });
    await button(page, 'Revise…').click();
    await button(page, 'Open the revision').click();
    await expect(panel.getByText('Write a reason first')).toBeVisible();
    await panel.getByLabel('Reason').fill('Dearer berths');
    await button(page, 'Open the revision').click();
    await expect(panel).toBeHidden();
    await budgetTab(page, 'Planned').click();
    await expect(button(page, '+ Add line')).toBeVisible();
    await expect(button(page, 'Change the curve')).toBeVisible();
    await raise(app, fy - 1, share);
    await openBudget(app, { params: { fy: String(fy - 1), view: 'versions' } });
    await button(page, 'Propose the revision…').click();
    await expect(panel).toContainText(verdict);
    await button(page, 'Propose the revision').click();
  }
  // Four per cent on the first version stays under the 5% limit, so the revision takes effect
  // without the owner.
  await revise(0.04, /Below the owner’s thresholds.*\(\+4(\.\d)?%\) on v1/);
  await expect(page.getByText('Version 3 is in force · told to Helena')).toBeVisible();
  await expect(page.locator('.b2')).not.toContainText(/Every line keeps its year|moved months only/);
  // Two per cent alone would pass, but the change is measured from v1, not from the version in
  // force: about 4 + 2 = 6%, which is over 5%.
  await revise(0.02, /Needs the owner’s approval.*on v1: the total moves more than 5%\./);
  await budgetTab(page, 'Overview').click();
  await expect(card).toContainText('version 4 proposed');
});

test('at a shore company a move is declined from its row', async ({ openDemo }) => {
  const { app } = await openDemo({ blank: true });
  const { page } = app;
  const { budget } = app.sandbox.network;
  const { uid } = DEMO_COMPANIES.management;
  await openBudget(app, { company: 'management', params: { view: 'versions' } });
  await expect(page.getByText('Carried over from the Budget beta')).toBeVisible();
  // The two largest lines by annual amount, so the 100 minor units moved below are taken from the
  // largest. Sorting a copy leaves the network's own order alone.
  const [from = '', to = ''] = budget
    .year(uid, thisYear())
    .lines.toSorted((one, other) => other.body.annual_minor - one.body.annual_minor)
    .map(({ qzid }) => qzid);
  budget.as(uid, thisYear(), DEMO_PEOPLE.operator.uid).move({ from, to, amount_minor: 100, reason: 'New desks' });

  await expect(page.getByText('decides — you, as the manager · New desks')).toBeVisible();
  await button(page, 'Decline…').click();
  await button(page, 'Decline the move').click();
  await expect(page.getByText('Write why first')).toBeVisible();
  await page.getByLabel('Why you decline it').fill('Next year');
  await button(page, 'Decline the move').click();
  // The row keeps both reasons: the one given for declining, in quotation marks, and the one the
  // move was asked with.
  await expect(page.getByText('asked by the operator · “Next year” · New desks')).toBeVisible();
});
