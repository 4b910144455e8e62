import { addDays, dayParts, localDay } from '#shared/days';
import { AURELIA } from '../sync-log';
import type { AppWindow } from './app';
import { openProvisioning } from './provisioning';

/** The demo's charter of that party. */
export function charterOf({ sandbox }: AppWindow, party: string) {
  const books = sandbox.network.provisioning.of(AURELIA);
  const charter = books.all('rec.period').find(({ body }) => body.name === party);
  if (!charter) throw new Error(`The demo has no charter of the ${party}.`);
  return charter;
}

/** Lets the charter have ended five days ago, whatever else the yacht did then. Answers the fiscal year in which it lies. */
export async function endLately(app: AppWindow, party: string): Promise<string> {
  const { qzid, body } = charterOf(app, party);
  const ends_on = addDays(localDay(), -5);
  const starts_on = addDays(ends_on, -4);
  app.sandbox.network.budget.write(AURELIA, 'rec.period', qzid, { ...body, starts_on, ends_on });
  await app.bridge.syncLogNow(null);
  return starts_on.slice(0, 4);
}

/** Lets the charter have begun last year and last until tomorrow, and calls off all others. */
export async function onlyOverNewYear(app: AppWindow, party: string): Promise<void> {
  const { budget, provisioning } = app.sandbox.network;
  const today = localDay();
  for (const { qzid, body } of provisioning.of(AURELIA).all('rec.period')) {
    const days = { starts_on: `${dayParts(today).year - 1}-12-28`, ends_on: addDays(today, 1) };
    const changes = body.name === party ? days : { status: 'cancelled' as const };
    budget.write(AURELIA, 'rec.period', qzid, { ...body, ...changes });
  }
  await app.bridge.syncLogNow(null);
}

/** Opens the close of a charter's advance in provisioning. */
export async function openCharter(app: AppWindow, party: string): Promise<void> {
  await openProvisioning(app, { params: { period: charterOf(app, party).qzid } });
}
