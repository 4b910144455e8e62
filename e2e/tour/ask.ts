/*
 * Types a question on the welcome page and stays until its answer is there; the plain welcome is a
 * stop of its own.
 */
import type { AppWindow } from '#testing/window/app';
import { openTab } from '#testing/window/demo';
import type { Stop } from '#testing/window/tour';
import { PDF_DRAWN_MS } from './documents';

async function openWelcome(app: AppWindow): Promise<void> {
  await openTab(app, { tab: 'ask' });
  await app.page.getByText(/^What would you like to know/).waitFor();
}

async function ask(app: AppWindow, question: string): Promise<void> {
  await openWelcome(app);
  const field = app.page.getByRole('textbox', { name: 'Your question' });
  await field.fill(question);
  await field.press('Enter');
  // The Copy button serves as the sign that the answer has come. The fixed pause after it leaves
  // time for the document beside it to be drawn.
  await app.page.getByRole('button', { name: 'Copy' }).waitFor();
  // The first payment of an answer opens beside it, with its document.
  await app.page.waitForTimeout(PDF_DRAWN_MS);
}

export const stops: Stop[] = [
  { name: 'fuel', go: (app) => ask(app, 'What did we spend on fuel this year?') },
  { name: 'by-category', go: (app) => ask(app, 'Where did the money go last month?') },
  { name: 'budget', go: (app) => ask(app, 'Are we on budget?') },
  { name: 'welcome', go: openWelcome },
];
