/*
 * Lists the stops for the sync centre, its support details, the notes card, and changes that were
 * refused or lost to a colleague's. The helpers make such states through the app's bridge and the
 * sandbox's network, then open the screen that tells of them. Stops may share an app, so what one
 * leaves behind can show in the next; those with an empty `env` keep their state apart.
 */
import { range } from '#shared/collections';
import type { AppWindow } from '#testing/window/app';
import { openTab } from '#testing/window/demo';
import type { Stop } from '#testing/window/tour';

async function openCentre(app: AppWindow): Promise<void> {
  await openTab(app);
  await app.page.locator('#bb-sync').click();
  await app.page.getByText('Details for Tolvik support').waitFor();
}

async function openSupportDetails(app: AppWindow): Promise<void> {
  await openCentre(app);
  await app.page.getByText('Details for Tolvik support').click();
}

async function openRefused(app: AppWindow): Promise<void> {
  const [client] = await app.bridge.listManagedClients();
  const { guards } = app.sandbox.network.log;
  // What an earlier stop had refused is tried again before the guard goes in, so that only the
  // notes below are refused.
  await app.bridge.syncLogRetry('all');
  // While this guard is in the list, it answers with a refusal. It has to be there before the sync
  // starts.
  guards.push(() => ({ code: 2179, message: 'Not allowed.' }));
  // Three notes are made, Note 0 to Note 2, so that there is more than one change to refuse.
  for (const index of range(3)) await app.bridge.notesAdd(client?.id ?? 0, 'T1', `Note ${index}`);
  await app.bridge.syncLogNow(null);
  // The sync has been awaited, so the refusals are in. Taking the guard out again leaves the
  // network as it was for stops that share this app.
  guards.pop();
  await openTab(app);
  await app.page.getByRole('button', { name: 'See what to do' }).click();
  await app.page.getByText('Every company').waitFor();
}

/** A colleague's asset and ours, changed at the same time. */
async function openLost(app: AppWindow): Promise<void> {
  const [client] = await app.bridge.listManagedClients();
  const [mcId, uid] = [client?.id ?? 0, client?.tolvik_uid ?? ''];
  const body = {
    category: 'tender',
    name: 'Williams 505',
    valueCents: 9_500_000,
    currency: 'EUR',
    notes: 'In the garage',
  };
  // The order makes the conflict. Both sides must first know the asset at 95,000.00 euros, so it
  // is saved and synced before anybody changes it.
  const { recordId } = await app.bridge.recordsSave(mcId, 'asset', { body });
  await app.bridge.syncLogNow(null);
  const state = { body: { ...body, valueCents: 8_800_000 } };
  // The colleague's change, to 88,000.00 euros, goes straight into the network's log, and the app
  // does not sync before its own change is made.
  app.sandbox.network.log.write(uid, { type: 'rec.asset', object: `qz:rec:${recordId}`, state });
  // Our change, to 91,000.00 euros, still starts from the first value. The sync that follows
  // brings the two together, with the colleague's already in the log.
  await app.bridge.recordsSave(mcId, 'asset', { recordId, body: { ...body, valueCents: 9_100_000, notes: 'Sold' } });
  await app.bridge.syncLogNow(null);
  await openTab(app);
  await app.page.getByRole('button', { name: 'See what to do' }).click();
  await app.page.getByText('Every company').waitFor();
}

async function openNotes(app: AppWindow): Promise<void> {
  await app.open('gallery', { section: 'shell' });
  await app.page.getByRole('button', { name: 'Notes card' }).click();
  await app.page.getByRole('article').first().waitFor();
}

export const stops: Stop[] = [
  { name: 'somebody-was-first', env: {}, go: openLost },
  { name: 'refused', go: openRefused },
  {
    name: 'let-all-go',
    async go(app) {
      await openRefused(app);
      await app.page.getByRole('button', { name: 'Let all go…' }).click();
    },
  },
  {
    name: 'centre',
    async go(app) {
      // Later stops share this app, and should not show what the stop before had refused.
      await app.bridge.syncLogRetry('all');
      await openCentre(app);
    },
  },
  {
    name: 'support',
    async go(app) {
      await openSupportDetails(app);
      await app.page.getByRole('button', { name: 'Open logs folder' }).scrollIntoViewIfNeeded();
    },
  },
  {
    name: 'recent-messages',
    async go(app) {
      await openSupportDetails(app);
      await app.page.getByRole('button', { name: /^Share with/ }).click();
      // Escape closes what the share button opened, so that it does not cover the next button.
      await app.page.keyboard.press('Escape');
      await app.page.getByRole('button', { name: 'Recent messages' }).click();
    },
  },
  { name: 'notes', go: openNotes },
  {
    name: 'note-edit',
    async go(app) {
      await openNotes(app);
      await app.page.getByRole('button', { name: 'edit' }).first().click();
    },
  },
  { name: 'on-its-way', as: 'owner', go: openCentre },
  {
    name: 'take-over',
    as: 'operator',
    async go(app) {
      // The status of the bank lease is asked for each company, one after another, before the
      // centre opens. The answers are not used here; the asking itself is the step.
      for (const { id } of await app.bridge.listManagedClients()) await app.bridge.bankLeaseStatus(id);
      await openSupportDetails(app);
      await app.page.getByRole('button', { name: 'Take over the bank connection…' }).first().click();
    },
  },
  {
    name: 'needs-you',
    // An app of its own, so that no other stop shows the company added here.
    env: {},
    async go(app) {
      await app.bridge.addManagedClient({ label: 'Zephyr Charters Ltd', crm_email: 'office@zephyr.example' });
      await openCentre(app);
      await app.page.getByRole('dialog').getByRole('heading', { name: 'Needs you' }).waitFor();
    },
  },
];
