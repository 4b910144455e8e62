/** The sign-in as a person goes through it. */
import type { AppWindow } from './app';
import { skipIntro } from './demo';

interface Login {
  email: string;
  password: string;
}

export async function passWelcome(app: AppWindow): Promise<void> {
  await skipIntro(app);
  await app.page.getByRole('dialog', { name: 'Welcome to Tolvik' }).getByRole('button', { name: 'Sign in' }).click();
  await app.page.getByRole('heading', { name: 'Welcome back' }).waitFor();
}

export async function typePassword({ page }: AppWindow, { email, password }: Login): Promise<void> {
  await page.getByLabel('Email', { exact: true }).fill(email);
  await page.keyboard.press('Enter');
  await page.getByLabel('Password', { exact: true }).fill(password);
  await page.keyboard.press('Enter');
}

/** From the sheet's first step, for a person whose code comes by e-mail. */
export async function signInByPassword(app: AppWindow, login: Login): Promise<void> {
  await typePassword(app, login);
  const code = app.page.getByLabel('6-digit code');
  await code.waitFor();
  await code.fill(app.sandbox.network.codes.last(login.email) ?? '');
  await app.page.keyboard.press('Enter');
}

/** From the sheet's first step, with the person's phone played by the sandbox. */
export async function signInByPhone({ page, sandbox }: AppWindow, person: { uid: string }): Promise<void> {
  await page.locator('.tca-qr img').waitFor();
  sandbox.network.handoffs.allow(person);
}
