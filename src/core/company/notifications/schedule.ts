/** Looks for what the person should be told. Each notice is shown once per key, so looking often repeats nothing. */
import { backgroundAfter, backgroundEvery } from '#core/base/background';
import { missingDocItems } from '#core/documents/compliance/reports';
import { listInvoices, listManagedWithCounts } from '#core/payments/invoice-list';
import { hasFired } from '#core/store/notifications-log';
import { getSettings } from '#core/store/settings';
import { now } from '#shared/clock';
import { sumBy } from '#shared/collections';
import { groupByCompany } from '#shared/company-groups';
import { MINUTE_MS } from '#shared/days';
import { type DigestRow, digestKey, notifyDailyDigest, notifyLifecycle, notifyMissingDocs } from './index';

/** Late enough for the launch passes to have linked what they can. */
const FIRST_LOOK_MS = 2 * MINUTE_MS;
const LOOK_EVERY_MS = 30 * MINUTE_MS;

function digestRows(): DigestRow[] {
  return groupByCompany(listManagedWithCounts()).map(({ name, banks }) => ({
    client_name: name,
    overdue: sumBy(banks, ({ client }) => client.counts.overdue),
    due_today: sumBy(banks, ({ client }) => client.counts.due_today),
    due_soon: sumBy(banks, ({ client }) => client.counts.due_soon),
    amount: sumBy(banks, ({ client }) => client.total_open_amount),
  }));
}

/** Also after its time, for a Mac that was asleep then. */
function digestWhenDue(): void {
  if (hasFired(digestKey())) return;
  const { digest_hour, digest_minute, notify_digest } = getSettings();
  if (notify_digest === false || now() < new Date(now()).setHours(digest_hour, digest_minute, 0, 0)) return;
  notifyDailyDigest(digestRows());
}

function look(): void {
  notifyLifecycle(listInvoices({ managed_client_id: null, scope: 'action' }));
  notifyMissingDocs(missingDocItems());
}

export function startNotifications(): void {
  backgroundAfter(FIRST_LOOK_MS, '[notify] look', look);
  backgroundEvery(LOOK_EVERY_MS, '[notify] look', look);
  backgroundEvery(MINUTE_MS, '[notify] digest', digestWhenDue);
}
