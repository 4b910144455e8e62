/** The older back office's sales invoices by how soon they are due, and the roster that carries their counts. */
import { primaryOf } from '#core/store/companies';
import { sql } from '#core/store/db';
import { list } from '#core/store/managed-clients';
import { sumBy } from '#shared/collections';
import { daysBetween, isDay, localDay } from '#shared/days';
import type { InvoiceCounts, RosterEntry } from '#shared/managed-client';

/**
 * Not every value comes from the due date: the status alone gives paid and partial, and unknown
 * also stands for an invoice without a usable date.
 */
export type Lifecycle =
  'paid' | 'partial' | 'unknown' | 'overdue_escalate' | 'overdue_recent' | 'due_today' | 'due_soon' | 'upcoming';

interface InvoiceRow {
  id: number;
  invoice_number: string | null;
  client_id: number | null;
  project_id: number | null;
  issue_date: string | null;
  due_date: string | null;
  sub_total: number | null;
  total: number | null;
  currency_id: number | null;
  status: string | null;
  recurring: string | null;
  billing_cycle: number | null;
  billing_interval: number | null;
  parent_id: number | null;
  note: string | null;
  managed_client_id: number;
  managed_client_label: string;
  client_name: string | null;
}

interface DueState {
  lifecycle: Lifecycle;
  /** Negative when past; null when the status decides or there is no due date. */
  days_until_due: number | null;
}

/**
 * A row as callers get it: number and status are narrowed to plain strings, which toCockpitInvoice
 * guarantees by filling in the nulls.
 */
export interface CockpitInvoice extends InvoiceRow, DueState {
  invoice_number: string;
  status: string;
}

export interface InvoiceQuery {
  /** Null for every managed client. */
  managed_client_id: number | null;
  /** "action" keeps the invoices that are still open; anything else means all. */
  scope?: string;
}

export interface TodayDigest extends Pick<InvoiceCounts, 'overdue' | 'due_today' | 'due_soon'> {
  managed_client_id: number;
  total_open_amount: number;
}

/**
 * These statuses settle the lifecycle whatever the due date says. Keys must be lower case, because
 * lifecycleFor lowers the status before it looks here. A status that is not listed falls through
 * to the due date.
 */
const LIFECYCLE_OF_STATUS = new Map<string, Lifecycle>([
  ['paid', 'paid'],
  ['partially_paid', 'partial'],
  ['partial', 'partial'],
  ['cancelled', 'unknown'],
  ['draft', 'unknown'],
]);

/**
 * The tests run from the most overdue upwards, so their order matters. -14 gives overdue_escalate,
 * -13 to -1 overdue_recent, 0 to 2 due_today, 3 to 7 due_soon, and 8 or more upcoming. So
 * due_today also covers the next two days.
 */
function lifecycleOfDays(days: number): Lifecycle {
  if (days < -13) return 'overdue_escalate';
  if (days < 0) return 'overdue_recent';
  if (days <= 2) return 'due_today';
  return days <= 7 ? 'due_soon' : 'upcoming';
}

export function lifecycleFor(invoice: Pick<InvoiceRow, 'status' | 'due_date'>): DueState {
  const ofStatus = LIFECYCLE_OF_STATUS.get(invoice.status?.toLowerCase() ?? '');
  // A known status wins even over a valid date, so a paid invoice long past its due date is not
  // overdue. A missing or malformed date without such a status ends as unknown.
  if (ofStatus || !isDay(invoice.due_date)) return { lifecycle: ofStatus ?? 'unknown', days_until_due: null };
  const days = daysBetween(localDay(), invoice.due_date);
  return { lifecycle: lifecycleOfDays(days), days_until_due: days };
}

function toCockpitInvoice(row: InvoiceRow): CockpitInvoice {
  // The defaults must follow the row's spread to replace its nulls. The lifecycle is worked out
  // from the raw row, so the 'unknown' filled in for a missing status plays no part in it.
  return { ...row, invoice_number: row.invoice_number ?? '', status: row.status ?? 'unknown', ...lifecycleFor(row) };
}

export function listInvoices(query: InvoiceQuery): CockpitInvoice[] {
  // The client is matched by managed client as well as by id, and the left join keeps invoices
  // without one. With openOnly set, a null status makes the NOT IN test null, so such an invoice
  // is left out. SQLite has no boolean type, hence the flag as 0 or 1.
  const rows = sql<InvoiceRow>(`
    SELECT i.id, i.invoice_number, i.client_id, i.project_id, i.issue_date, i.due_date, i.sub_total, i.total,
      i.currency_id, i.status, i.recurring, i.billing_cycle, i.billing_interval, i.parent_id, i.note,
      i.managed_client_id, m.label AS managed_client_label, c.name AS client_name
    FROM invoices i
    JOIN managed_clients m ON m.id = i.managed_client_id
    LEFT JOIN clients c ON c.id = i.client_id AND c.managed_client_id = i.managed_client_id
    WHERE (@mcId IS NULL OR i.managed_client_id = @mcId)
      AND (NOT @openOnly OR lower(i.status) NOT IN ('paid', 'cancelled', 'draft'))
    ORDER BY i.due_date NULLS LAST, i.id
  `).all({ mcId: query.managed_client_id, openOnly: Number(query.scope === 'action') });
  return rows.map(toCockpitInvoice);
}

/** The amount adds the totals whatever their currency. */
function summarize(open: CockpitInvoice[]): Pick<RosterEntry, 'counts' | 'total_open_amount'> {
  // Invoices that are partial or unknown fall into none of the four groups below but still count
  // in total_open, which can therefore exceed their sum.
  const count = (...states: Lifecycle[]) => open.filter((invoice) => states.includes(invoice.lifecycle)).length;
  return {
    counts: {
      overdue: count('overdue_recent', 'overdue_escalate'),
      due_today: count('due_today'),
      due_soon: count('due_soon'),
      upcoming: count('upcoming'),
      total_open: open.length,
    },
    total_open_amount: sumBy(open, (invoice) => invoice.total ?? 0),
  };
}

export function listManagedWithCounts(): RosterEntry[] {
  // One query serves the whole roster, and its rows are then divided by company instead of being
  // asked for company by company.
  const open = listInvoices({ managed_client_id: null, scope: 'action' });
  const byClient = Map.groupBy(open, (invoice) => invoice.managed_client_id);
  // The roster follows list(), so a company without open invoices still appears, with zero counts
  // and a zero amount.
  return list().map((client) => ({
    ...client,
    ...summarize(byClient.get(client.id) ?? []),
    entity_primary_id: primaryOf(client.id),
  }));
}

export function todayDigest(mcId: number): TodayDigest {
  const { counts, total_open_amount } = summarize(listInvoices({ managed_client_id: mcId, scope: 'action' }));
  const { overdue, due_today, due_soon } = counts;
  // The amount covers all open invoices, also the upcoming and partial ones whose counts are not
  // passed on, so it can be above zero while the three counts are zero.
  return { managed_client_id: mcId, overdue, due_today, due_soon, total_open_amount };
}
