/** Looks for what the person should be told. Each notice is shown once per key, so looking often repeats nothing. */
import { backgroundAfter, backgroundEvery } from '#core/base/background';
import { missingDocItems } from '#core/documents/compliance/reports';
import { currentPersonUid } from '#core/identity/session-store';
import { readOpen } from '#core/invoicing/read';
import { isOnline } from '#core/network/installation';
import { listApprovals, paymentsToDecide } from '#core/payments/approval';
import { listInvoices } from '#core/payments/invoice-list';
import { companyNameOf, lite, primaryOf } from '#core/store/companies';
import { hasFired } from '#core/store/notifications-log';
import { getSettings } from '#core/store/settings';
import { sumBalances } from '#shared/balances';
import { now } from '#shared/clock';
import { unique } from '#shared/collections';
import { daysBetween, isDay, localDay, MINUTE_MS } from '#shared/days';
import {
  type DigestRow,
  digestKey,
  notifyAskedPayments,
  notifyDailyDigest,
  notifyLifecycle,
  notifyMissingDocs,
  untoldPayments,
} from './index';

/** Late enough for the launch passes to have linked what they can. */
const FIRST_LOOK_MS = 2 * MINUTE_MS;
const LOOK_EVERY_MS = 30 * MINUTE_MS;

/** Null while the service cannot be reached. */
async function digestRow(primaryId: number): Promise<DigestRow | null> {
  const invoices = await readOpen(primaryId);
  if (!invoices) return null;
  const today = localDay();
  const days = invoices.map(({ due_date }) => (isDay(due_date) ? daysBetween(today, due_date) : Number.NaN));
  return {
    client_name: companyNameOf(primaryId),
    overdue: days.filter((left) => left < 0).length,
    due_today: days.filter((left) => left === 0).length,
    due_soon: days.filter((left) => left > 0 && left <= 7).length,
    open: sumBalances(invoices.map(({ currency, due_minor }) => ({ [currency]: due_minor / 100 }))),
  };
}

/** Also after its time, for a Mac that was asleep then, or that could not reach the service. */
async function digestWhenDue(): Promise<void> {
  if (hasFired(digestKey()) || !currentPersonUid() || !isOnline()) return;
  const { digest_hour, digest_minute, notify_digest } = getSettings();
  if (notify_digest === false || now() < new Date(now()).setHours(digest_hour, digest_minute, 0, 0)) return;
  const companies = unique(lite().map(({ id }) => primaryOf(id)));
  const rows = await Promise.all(companies.map(digestRow));
  if (rows.every((row) => row !== null)) notifyDailyDigest(rows);
}

function look(): void {
  notifyLifecycle(listInvoices({ managed_client_id: null, scope: 'action' }));
  notifyMissingDocs(missingDocItems());
}

/** Somebody may have decided before a payment came here, so the decisions are read before the person is told of it. */
async function tellOfAskedPayments(): Promise<void> {
  const waiting = () => paymentsToDecide(lite().map(({ id }) => id));
  const companies = untoldPayments(waiting()).map(({ managed_client_id }) => primaryOf(managed_client_id));
  for (const mcId of unique(companies)) await listApprovals(mcId);
  if (companies.length > 0) notifyAskedPayments(waiting());
}

export function startNotifications(): void {
  backgroundEvery(MINUTE_MS, '[notify] payments to decide', tellOfAskedPayments);
  backgroundAfter(FIRST_LOOK_MS, '[notify] look', look);
  backgroundEvery(LOOK_EVERY_MS, '[notify] look', look);
  backgroundEvery(MINUTE_MS, '[notify] digest', digestWhenDue);
}
