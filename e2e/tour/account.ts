/*
 * Lists the tour's stops for signing in, setting up and the settings, each a name with a go
 * function that brings the window to the state to be shown. Small wrappers hold what many stops
 * have in common: signedOut passes the welcome first, and room opens a settings room and waits for
 * a text in it. Stops that need an unusual state change the sandbox directly, by ageing a second
 * factor, revoking devices or making a request fail.
 */
import { DEMO_COMPANIES, DEMO_PEOPLE } from '#sandbox/demo/people';
import { passWelcome, signInByPassword, typePassword } from '#testing/window/account';
import type { AppWindow } from '#testing/window/app';
import { openTab, skipIntro } from '#testing/window/demo';
import type { Stop } from '#testing/window/tour';

const { accountant, admin, manager } = DEMO_PEOPLE;
/**
 * The password serves a second person too: settingUpStops copies this record with another email
 * and name.
 */
const NEWCOMER = { email: 'nora@skerry.example', name: 'Nora Lind', password: 'following seas' };

function press({ page }: AppWindow, name: string): Promise<void> {
  return page.getByRole('button', { name, exact: true }).first().click();
}

function see({ page }: AppWindow, words: string | RegExp): Promise<void> {
  return page.getByText(words).first().waitFor();
}

/**
 * Marks the stop as one that begins signed out, and runs passWelcome before go, so go can work on
 * the sign-in page at once.
 */
function signedOut(name: string, go: (app: AppWindow) => Promise<void>): Stop {
  return {
    name,
    signedOut: true,
    async go(app) {
      await passWelcome(app);
      await go(app);
    },
  };
}

async function askForSignUpCode(app: AppWindow): Promise<void> {
  await press(app, 'Create account');
  await app.page.getByLabel('Email').fill(NEWCOMER.email);
  await press(app, 'Send me a code');
  await see(app, 'Check your email');
}

/**
 * The session is ended through the bridge and not by a click, so the shell is opened afresh to
 * show the window as signed out.
 */
async function signOut(app: AppWindow): Promise<void> {
  await app.bridge.sessionSignOut();
  await app.open('shell');
}

async function openRoom(app: AppWindow, title: string, shown: string): Promise<void> {
  await openTab(app, { company: null });
  await app.page.locator('#btn-settings').click();
  await app.page.getByRole('navigation', { name: 'Settings rooms' }).getByText(title, { exact: true }).click();
  // Looks only inside the room, so the same words elsewhere in the window cannot end the wait too
  // early.
  await app.page.locator('.tc-room').getByText(shown).first().waitFor();
}

/**
 * The optional then runs once shown is visible, so it can press the room's buttons straight away.
 * Left out, the stop ends at the opened room.
 */
function room(name: string, title: string, shown: string, then?: (app: AppWindow) => Promise<void>): Stop {
  return {
    name: `settings-${name}`,
    async go(app) {
      await openRoom(app, title, shown);
      await then?.(app);
    },
  };
}

function toFoot({ page }: AppWindow): Promise<void> {
  // Scrolls to the room's last direct child, which brings the lower part of a long room into view.
  return page.locator('.tc-room > :last-child').scrollIntoViewIfNeeded();
}

async function openMenu(app: AppWindow): Promise<void> {
  await openTab(app, { company: null });
  // Awaited before the click, so the menu opens over a page that is already drawn.
  await see(app, 'To pay across the fleet');
  await app.page.locator('#tc-account').click();
}

/** As if the person's last second factor lay days back. */
function forgetProof({ sandbox }: AppWindow, person: { uid: string }): void {
  // Each device of the person is changed, so it does not matter which of them this window runs as.
  for (const device of sandbox.network.devices.of(person)) device.twoFactorAt = 0;
}

const signInStops: Stop[] = [
  signedOut('sign-in', ({ page }) => page.locator('.tca-qr img').waitFor()),
  signedOut('sign-in-password', async (app) => {
    // A wrong password replaces the manager's own, which is what brings up the offer to reset it.
    await typePassword(app, { ...manager, password: 'foul winds' });
    // Scanning the handoff in the sandbox adds the phone prompt, so the page shows both messages
    // together.
    app.sandbox.network.handoffs.scan();
    await see(app, 'Reset my password');
    await see(app, 'Check your phone');
  }),
  signedOut('sign-in-code', async (app) => {
    await typePassword(app, manager);
    // Four digits of six leave the field half filled, and the stop ends there.
    await app.page.getByLabel('6-digit code').fill('4071');
  }),
  signedOut('sign-up-email', (app) => press(app, 'Create account')),
  signedOut('sign-up', askForSignUpCode),
  signedOut('sign-in-browser', async (app) => {
    await press(app, 'Google');
    await see(app, 'Waiting for your browser');
  }),
  {
    name: 'sign-in-one-page',
    signedOut: true,
    async go(app) {
      // Lined up before Sign in is pressed, so the request that follows meets a 404 and the window
      // falls back to the single page.
      app.sandbox.failNext(/auth\/options/, { status: 404 });
      await app.page.getByRole('button', { name: 'Sign in' }).click();
      await see(app, 'the same email and password');
    },
  },
  {
    name: 'sign-in-continue',
    signedOut: true,
    env: { TOLVIK_DEMO_JOIN_OFFER: JSON.stringify({ name: manager.name, email: manager.email, fromApp: 'quendrill' }) },
    // Not built with signedOut, since this stop needs an env of its own and skips the intro
    // instead of passing the welcome.
    async go(app) {
      await skipIntro(app);
      await app.open('shell');
      await see(app, 'Continue with Touch ID');
    },
  },
  signedOut('sign-up-welcome', async (app) => {
    await askForSignUpCode(app);
    // The code is read from the sandbox under the address that askForSignUpCode typed. If none had
    // been sent, the field would stay empty and the wait for the welcome would time out.
    await app.page.getByLabel('6-digit code').fill(app.sandbox.network.codes.last(NEWCOMER.email) ?? '');
    await app.page.getByLabel('Name').fill(NEWCOMER.name);
    await app.page.getByLabel('Password').fill(NEWCOMER.password);
    await press(app, 'Create account');
    await see(app, 'Welcome — you’re in');
  }),
];

const settingUpStops: Stop[] = [
  {
    name: 'setting-up-empty',
    signedOut: true,
    async go(app) {
      // This person is put in the directory but given no company here, so signing in ends at the
      // empty state. The adding has to come before the sign-in.
      const loner = { ...NEWCOMER, email: 'piet@skerry.example', name: 'Piet Lind' };
      app.sandbox.network.directory.addPerson(loner);
      await signOut(app);
      await passWelcome(app);
      await signInByPassword(app, loner);
      await see(app, 'You’re in — no companies yet');
    },
  },
  {
    name: 'setting-up-admin',
    signedOut: true,
    async go(app) {
      await signOut(app);
      await passWelcome(app);
      await typePassword(app, admin);
      // The admin's second step wants an authenticator code, which is taken from that person's
      // record in the directory.
      await app.page.getByLabel('6-digit code').fill(app.sandbox.network.directory.person(admin).authenticatorCode);
      await press(app, 'Verify');
      await see(app, 'For a Tolvik admin');
    },
  },
  {
    name: 'setting-up',
    as: 'accountant',
    async go(app) {
      await signOut(app);
      await passWelcome(app);
      await signInByPassword(app, accountant);
      await see(app, 'All 4 companies ready');
    },
  },
];

const settingsStops: Stop[] = [
  room('you', 'You', 'Authenticator app'),
  room('you-work', 'You', 'Authenticator app', toFoot),
  room('add-email', 'You', 'Add an email', (app) => press(app, 'Add an email')),
  room('confirm-email', 'You', 'Add an email', async (app) => {
    await press(app, 'Add an email');
    await app.page.getByLabel('Email', { exact: true }).fill('marco@bellandi.example');
    await press(app, 'Send a code');
    await see(app, 'Confirm your email');
  }),
  room('you-passkey', 'You', 'No passkey yet', async (app) => {
    await press(app, 'Add a passkey');
    await see(app, 'not used yet');
    await press(app, 'Show QR');
    await app.page.locator('.tca-qr img').waitFor();
  }),
  room('confirm', 'You', 'Add a passkey', async (app) => {
    // In the stop before, the same button added a passkey without a question. With the second
    // factor aged first, it asks for the password.
    forgetProof(app, manager);
    await press(app, 'Add a passkey');
    await see(app, 'Confirm with my password');
  }),
  room('deletion', 'You', 'Delete my Tolvik account', (app) => press(app, 'Delete my Tolvik account…')),
  room('deletion-sent', 'You', 'Delete my Tolvik account', async (app) => {
    await press(app, 'Delete my Tolvik account…');
    await press(app, 'Request deletion');
    await see(app, 'Tolvik has your request');
  }),
  room('mac', 'This Mac', 'This Mac —'),
  room('companies', 'Companies & people', 'Callum Reid'),
  room('companies-rules', 'Companies & people', 'Callum Reid', toFoot),
  room('banks', 'Banks', 'the bank’s rule', async (app) => {
    // Changes the company inside the room, because the permission awaited next is shown for that
    // one.
    await app.page.locator('.tc-room').getByLabel('Company').selectOption({ label: DEMO_COMPANIES.boreas.name });
    await see(app, 'Revolut’s permission');
  }),
  room('documents', 'Documents & AI', 'items processed'),
  room('documents-models', 'Documents & AI', 'items processed', toFoot),
  room('recheck', 'Documents & AI', 'items processed', async (app) => {
    await press(app, 'Re-check everything…');
    await see(app, 'Stop any time');
  }),
  room('notifications', 'Notifications', 'Quiet hours'),
  room('about', 'About', 'Check for updates'),
];

export const stops: Stop[] = [
  ...signInStops,
  ...settingUpStops,
  { name: 'menu', go: openMenu },
  ...settingsStops,
  {
    name: 'sign-out',
    async go(app) {
      await openMenu(app);
      await app.page.getByRole('menuitem', { name: 'Sign out…' }).click();
    },
  },
  {
    name: 'banner',
    async go(app) {
      await openTab(app, { company: null });
      // Revoked only after the tab is open; the refresh then lets the running window find out, so
      // the banner appears over data it already has.
      for (const device of app.sandbox.network.devices.of(manager)) device.state = 'revoked';
      await app.bridge.companiesRefresh();
      await see(app, 'Your data on this Mac is still here');
    },
  },
  {
    name: 'step-up',
    as: 'admin',
    async go(app) {
      await openTab(app, { company: null });
      forgetProof(app, admin);
      await app.bridge.companiesRefresh();
      // Selecting on the paused state makes the click wait until the refresh has taken effect.
      await app.page.locator('#tc-account[data-state="paused"]').click();
      await app.page.getByRole('menuitem', { name: 'Enter my code…' }).click();
      await see(app, 'Sync is paused for');
    },
  },
];
