import { DEMO_PEOPLE } from '#sandbox/demo/people';
import { passWelcome, signInByPassword, typePassword } from '#testing/window/account';
import type { AppWindow } from '#testing/window/app';
import { openTab } from '#testing/window/demo';
import type { Stop } from '#testing/window/tour';

async function openRoom(app: AppWindow, room: string, shown: string): Promise<void> {
  await openTab(app);
  await app.page.locator('#btn-settings').click();
  await app.page.getByRole('navigation', { name: 'Settings rooms' }).getByText(room, { exact: true }).click();
  await app.page.locator('.tc-room').getByText(shown).first().waitFor();
}

function room(name: string, title: string, shown: string): Stop {
  return { name: `settings-${name}`, go: (app) => openRoom(app, title, shown) };
}

async function openMenu(app: AppWindow): Promise<void> {
  await openTab(app);
  await app.page.locator('#tc-account').click();
}

export const stops: Stop[] = [
  {
    name: 'sign-in',
    signedOut: true,
    async go(app) {
      await passWelcome(app);
      await app.page.locator('.tca-qr img').waitFor();
    },
  },
  {
    name: 'sign-in-code',
    signedOut: true,
    async go(app) {
      await passWelcome(app);
      await typePassword(app, DEMO_PEOPLE.manager);
      await app.page.getByLabel('6-digit code').fill('4071');
    },
  },
  {
    name: 'sign-up',
    signedOut: true,
    async go(app) {
      await passWelcome(app);
      await app.page.getByRole('button', { name: 'Create account' }).click();
      await app.page.getByLabel('Email').fill('nora@skerry.example');
      await app.page.keyboard.press('Enter');
      await app.page.getByText('Check your email').waitFor();
    },
  },
  { name: 'menu', go: openMenu },
  room('you', 'You', 'Authenticator app'),
  room('mac', 'This Mac', 'This Mac —'),
  room('companies', 'Companies & people', 'Callum Reid'),
  room('banks', 'Banks', 'the bank’s rule'),
  room('documents', 'Documents & AI', 'items processed'),
  room('notifications', 'Notifications', 'Quiet hours'),
  room('about', 'About', 'Check for updates'),
  {
    name: 'sign-out',
    async go(app) {
      await openMenu(app);
      await app.page.getByRole('menuitem', { name: 'Sign out…' }).click();
    },
  },
  ...['Confirm it’s you', 'Admin step-up'].map(
    (opener): Stop => ({
      name: opener === 'Admin step-up' ? 'step-up' : 'confirm',
      async go(app) {
        await app.open('gallery', { section: 'shell' });
        await app.page.getByRole('button', { name: opener }).click();
        await app.page.getByRole('dialog').waitFor();
      },
    }),
  ),
  {
    name: 'setting-up',
    as: 'accountant',
    async go(app) {
      await app.bridge.sessionSignOut();
      await app.open('shell');
      await passWelcome(app);
      await signInByPassword(app, DEMO_PEOPLE.accountant);
      await app.page.getByText('All 4 companies ready').waitFor();
    },
  },
];
