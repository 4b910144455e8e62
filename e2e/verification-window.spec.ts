/*
 * Follows a company's check in the provider's window from its start to the approval. It opens the
 * window through the bridge, works the provider's page, then looks at the outcome, the requests
 * made and the company's card.
 */
import { expect } from '@playwright/test';
import { test } from '#testing/window';

test('the provider’s window goes to no other host, and closes when the company is approved', async ({ openDemo }) => {
  const { app } = await openDemo({ as: 'manager' });
  const companies = await app.bridge.listManagedClients();
  const boreas = companies.find(({ label }) => label.startsWith('Boreas'))?.id ?? 0;
  const started = await app.bridge.verificationsCall('kyb', boreas);
  // Not awaited here, because the outcome comes only after the clicks below.
  const outcome = app.bridge.verificationOpen((started.ok && started.data?.url) || '');

  const provider = await app.window('/session/');
  // This link leads away from the provider. The next click finds its button only if the window has
  // stayed.
  await provider.getByRole('link', { name: 'Back to Tolvik' }).click({ noWaitAfter: true });
  await provider.getByRole('button', { name: 'Approve' }).click({ noWaitAfter: true });
  expect(await outcome).toEqual({ finished: true, closed: false });
  expect(app.sandbox.requests(/www\.tolvik|didit\/done/)).toEqual([]);
  expect((await app.bridge.companyCardRefresh(boreas)).card.verification.status).toBe('verified');
});
