/*
 * Opens the invoices tab in its different views: lists as seen by several companies and people,
 * single invoices by state, orders and new invoices. `openInvoices` is the common way in;
 * `openInvoice` goes on from it to one invoice, and `invoiceStop` and `newStop` wrap the two as
 * stops. The states and names looked for have to exist in the demo's data.
 */
import type { AppWindow } from '#testing/window/app';
import { charterOf } from '#testing/window/charters';
import { openTab, type Place } from '#testing/window/demo';
import type { Stop } from '#testing/window/tour';

/**
 * `place` is spread last, so what a caller gives wins over the default tab, while an empty one
 * opens the plain list. The wait for a first card applies to every view opened this way.
 */
async function openInvoices(app: AppWindow, place: Place = {}): Promise<void> {
  await openTab(app, { tab: 'invoices', ...place });
  await app.page.locator('.k-screen .k-card').first().waitFor();
}

/** One of Aurelia's in this state. */
async function openInvoice(app: AppWindow, state: string): Promise<void> {
  const { page } = app;
  await openInvoices(app);
  // With `exact`, a chip whose text merely contains the state doesn't count. The locator is used
  // inside `filter`, where Playwright looks for it within each row.
  const chip = page.locator('.k-chip').getByText(state, { exact: true });
  // Several invoices may share a state; the first row is taken.
  await page.locator('.k-list-row').filter({ has: chip }).getByRole('button').first().click();
  await page.getByRole('button', { name: 'Open', exact: true }).click();
  await page.getByText('What happened').waitFor();
}

/**
 * The labels in `press` are clicked in order once the invoice is open, and a dialog is then
 * expected. With none, the stop ends on the invoice itself: 'sent' just opens it, while 'payment'
 * opens a 'Sent' one and presses one button more.
 */
function invoiceStop(name: string, state: string, press: string[] = []): Stop {
  return {
    name,
    async go(app) {
      await openInvoice(app, state);
      for (const label of press) await app.page.getByRole('button', { name: label, exact: true }).click();
      if (press.length > 0) await app.page.getByRole('dialog').waitFor();
    },
  };
}

function newStop(name: string, type: string): Stop {
  return { name, go: (app) => openInvoices(app, { params: { view: 'new', type } }) };
}

export const stops: Stop[] = [
  { name: 'list', go: (app) => openInvoices(app) },
  { name: 'list-captain', as: 'captain', go: (app) => openInvoices(app) },
  { name: 'list-firm', go: (app) => openInvoices(app, { company: 'management' }) },
  { name: 'list-supplier', as: 'supplier', go: (app) => openInvoices(app, { company: 'supplier' }) },
  {
    name: 'orders',
    as: 'supplier',
    go: (app) => openInvoices(app, { company: 'supplier', params: { view: 'orders' } }),
  },
  {
    name: 'from-order',
    as: 'supplier',
    async go(app) {
      await openInvoices(app, { company: 'supplier', params: { view: 'orders' } });
      await app.page.getByRole('button', { name: 'Invoice this order' }).first().click();
      await app.page.getByText('Create draft, then Send…').waitFor();
    },
  },
  {
    name: 'preview',
    async go(app) {
      await openInvoices(app);
      // The name is matched from its start, because the button's name may hold more than the
      // invoice's number.
      await app.page.getByRole('button', { name: /^AUR-0004/ }).click();
    },
  },
  invoiceStop('sent', 'Sent'),
  invoiceStop('paid', 'Paid'),
  invoiceStop('cancelled', 'Cancelled'),
  invoiceStop('send', 'Draft', ['Send…']),
  invoiceStop('payment', 'Sent', ['Record a payment…']),
  newStop('by-hand', 'manual'),
  {
    name: 'from-bills',
    async go(app) {
      await openInvoices(app, { company: 'management', params: { view: 'new', type: 'bills' } });
      await app.page.getByRole('row', { name: /Nordlicht/ }).click();
      await app.page.getByRole('region', { name: /^New invoice · from bills/ }).waitFor();
    },
  },
  {
    name: 'top-up',
    async go(app) {
      // The charter's id is read from the running app when the stop is reached, not when the list
      // is built.
      await openInvoices(app, { params: { topup: charterOf(app, 'Lindqvist family').qzid } });
    },
  },
  newStop('owner-charter', 'owner_charter'),
];
