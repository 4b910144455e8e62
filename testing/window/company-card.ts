/** The company card in the real window. */
import type { Locator } from '@playwright/test';
import { DEMO_COMPANIES, type DemoCompanyName } from '#sandbox/demo/people';
import type { AppWindow } from './app';
import { press } from './controls';
import { openTab } from './demo';

/** Opens a company's card by way of Settings, as anyone can who sees the company. */
export async function openCard(app: AppWindow, company: DemoCompanyName = 'aurelia'): Promise<Locator> {
  const { page } = app;
  await openTab(app, { company, tab: 'statements' });
  await page.locator('#btn-settings').click();
  await page.getByRole('navigation', { name: 'Settings rooms' }).getByText('Companies & people').click();
  const room = page.locator('.tc-room');
  const { uid } = DEMO_COMPANIES[company];
  const grant = (await app.bridge.accountAccessList()).find(({ companyUid }) => companyUid === uid);
  await room.getByLabel('Company', { exact: true }).selectOption(String(grant?.managedClientId));
  await press(room, 'Open the company card');
  const card = page.getByRole('dialog', { name: 'Company card' });
  await card.getByText(/^Synced with|^Saved on this Mac and sent/).waitFor();
  return card;
}

export function cardLine(card: Locator, label: string): Locator {
  return card.getByRole('group', { name: label, exact: true }).first();
}

export async function editLine(card: Locator, label: string, value: string): Promise<void> {
  const line = cardLine(card, label);
  await press(line, 'Edit');
  await line.getByRole('textbox').fill(value);
  await press(line, 'Save');
}

/** Presses a button of the card, and then the one that answers its question. */
export async function pressAndConfirm(within: Locator, label: string, answer = label): Promise<void> {
  await press(within, label);
  await press(within.page().getByRole('dialog').last(), answer);
}
