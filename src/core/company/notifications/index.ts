/** Desktop notifications: invoices that are due, missing documents, the daily digest, and an owner's answer. */
import { showAndEmit } from '#bridge/events';
import { background, backgroundAfter } from '#core/base/background';
import { host } from '#core/base/host';
import type { MissingDocItem } from '#core/documents/compliance/reports';
import { currentPersonUid } from '#core/identity/session-store';
import type { CockpitInvoice } from '#core/payments/invoice-list';
import type { PaymentRow } from '#core/payments/records';
import { companyNameOf, primaryOf, scopeIds, scopeSql } from '#core/store/companies';
import { reportedKind } from '#core/store/companies/connections';
import { sql } from '#core/store/db';
import { get } from '#core/store/managed-clients';
import { hasFired, recordFired } from '#core/store/notifications-log';
import { getSettings } from '#core/store/settings';
import { type Balances, byLargest, sumBalances } from '#shared/balances';
import { bankName } from '#shared/bank-kinds';
import { localDay, MINUTE_MS } from '#shared/days';
import { list, parseJson, record, text } from '#shared/values';
import { inAnyCurrency } from '#shared/written-money';
import { canNotify, fire, isMuted, isQuietHour, moneyText, type Notice, weekKey, wholeEuros } from './notices';

/** More missing documents or payments than this make one notice, which names this many. */
const MAX_SINGLE_NOTICES = 3;
/**
 * A seventh company with something due gets no line of its own, though its open amount still
 * counts in the total in the title.
 */
const MAX_DIGEST_LINES = 6;
const HELD_BACK_MS = 15 * MINUTE_MS;

type DueInvoice = Pick<
  CockpitInvoice,
  'id' | 'managed_client_id' | 'managed_client_label' | 'invoice_number' | 'total' | 'lifecycle' | 'days_until_due'
>;

export interface DigestRow {
  client_name: string;
  overdue: number;
  due_today: number;
  due_soon: number;
  open: Balances;
}

export interface PaymentDecision {
  /** The answer's record. */
  recordId: string;
  /** The record of the payment that it answers. */
  parentId: string;
}

interface AskedPayment {
  managed_client_id: number;
  beneficiary_name: string | null;
  amount: number;
  currency: string;
  approval_request_json: string | null;
}

/**
 * Gives null for a state that needs no notice. The key holds a word for the state, the bank, the
 * invoice and the local day, so the same invoice can be told of again tomorrow, and also today if
 * it passes from overdue to escalated. Without the day in the key an unpaid invoice would be told
 * of once and then fall silent.
 */
function invoiceNotice(invoice: DueInvoice): Notice | null {
  const { id, lifecycle, managed_client_label: label, invoice_number: number, days_until_due } = invoice;
  const amount = wholeEuros(invoice.total);
  // The sign is dropped for the wording: -20 days until due reads as 20d overdue. A missing count
  // reads as 0.
  const days = Math.abs(days_until_due ?? 0);
  const notice = (word: string, title: string, body: string): Notice => ({
    key: `${word}:${invoice.managed_client_id}:${id}:${localDay()}`,
    kind: lifecycle,
    invoiceId: id,
    title,
    body,
    onClick: () => showAndEmit('focusInvoice', id),
  });
  if (lifecycle === 'overdue_escalate') {
    // `urgent` is what lets `fire` show this notice in quiet hours. The two states below lack it
    // and wait.
    return {
      ...notice('escalate', `⚠️ ${label}: ${number} is ${days}d overdue`, `${amount} — escalation needed`),
      urgent: true,
    };
  }
  if (lifecycle === 'overdue_recent')
    return notice('overdue', `${label}: ${number} overdue`, `${amount} — ${days}d past due`);
  // This state begins two days ahead.
  const isDue = lifecycle === 'due_today' && (days_until_due ?? 1) <= 0;
  // With 2 days left the state is already due_today but no notice is made; at 0 it is. A missing
  // count is taken as 1, so an unknown due date is not called due today.
  return isDue ? notice('due', `${label}: ${number} due today`, amount) : null;
}

export function notifyLifecycle(invoices: readonly DueInvoice[]): void {
  if (!canNotify()) return;
  const settings = getSettings();
  for (const invoice of invoices) {
    const notice = isMuted(settings, invoice.managed_client_id) ? null : invoiceNotice(invoice);
    if (notice) fire(settings, notice);
  }
}

/**
 * Both the single notices and the batch use this mark, so a payment told of in either way counts
 * as told for the rest of the week. The kind and key must stay the same in both.
 */
function missingDocMark({ managedClientId, transferId }: MissingDocItem): Pick<Notice, 'key' | 'kind'> {
  return { key: `missingdoc:${managedClientId}:${transferId}:${weekKey()}`, kind: 'missing_doc' };
}

function bankNameOf(mcId: number): string {
  const client = get(mcId);
  return client ? bankName(reportedKind(client)) : '';
}

/** For one company's items that have not been shown this week. */
function missingDocNotices(primaryId: number, fresh: MissingDocItem[]): Notice[] {
  // The bank is named only where the company has more than one, since otherwise the label says
  // enough. The label then comes from the company instead of from the first item's bank.
  const hasSeveralBanks = scopeIds(primaryId).length > 1;
  const label = hasSeveralBanks ? companyNameOf(primaryId) : fresh[0]?.clientLabel;
  const line = (item: MissingDocItem, ...details: string[]): string => {
    const bank = hasSeveralBanks ? [bankNameOf(item.managedClientId)] : [];
    return [item.party, moneyText(item.amount, item.currency), ...details, ...bank].join(' · ');
  };
  // Three items make three notices, each opening its own transaction on a click. Four make one
  // notice that names the first three and counts all four.
  if (fresh.length <= MAX_SINGLE_NOTICES) {
    return fresh.map((item) => ({
      ...missingDocMark(item),
      title: `${label}: ${item.isCard ? 'receipt' : 'invoice'} missing`,
      body: line(item, `${item.ageDays} days ago`),
      onClick: () => showAndEmit('focusTransaction', item.managedClientId, item.transferId),
    }));
  }
  const lines = fresh.slice(0, MAX_SINGLE_NOTICES).map((item) => line(item));
  // `covers` has `fire` log each payment along with the batch, so that they do not come back one
  // by one. The batch key is of the company and the week: a second batch in that week is not
  // shown, and its payments are not logged, so they are still fresh when the next week begins.
  return [
    {
      key: `missingdoc-batch:${primaryId}:${weekKey()}`,
      kind: 'missing_doc_batch',
      covers: fresh.map(missingDocMark),
      title: `${label}: ${fresh.length} payments need documents`,
      body: lines.join('\n'),
    },
  ];
}

export function notifyMissingDocs(items: readonly MissingDocItem[]): void {
  const settings = getSettings();
  if (!canNotify() || settings.notify_missing_docs === false) return;
  // What was told is dropped before the counting. If four were told of and a fifth turns up, one
  // fresh item is left and it makes a single notice, not a batch of five.
  const fresh = items.filter((item) => !isMuted(settings, item.managedClientId) && !hasFired(missingDocMark(item).key));
  // Grouped by company and not by bank, so two missing at one bank and two at another make one
  // batch of four.
  for (const [primaryId, ofCompany] of Map.groupBy(fresh, (item) => primaryOf(item.managedClientId))) {
    for (const notice of missingDocNotices(primaryId, ofCompany)) fire(settings, notice);
  }
}

/**
 * The schedule tests this same key before it reads any invoices, so both must build it here.
 */
export function digestKey(): string {
  return `digest:${localDay()}`;
}

/** Once a day, quiet hours or not. A day with nothing to tell is used up all the same. */
export function notifyDailyDigest(rows: readonly DigestRow[]): void {
  // An empty list of rows returns before the day is used up, unlike rows in which nothing is due.
  if (!canNotify() || rows.length === 0 || getSettings().notify_digest === false || hasFired(digestKey())) return;
  recordFired('digest', null, digestKey());
  const lines = rows
    .filter((row) => row.overdue + row.due_today + row.due_soon > 0)
    .slice(0, MAX_DIGEST_LINES)
    .map((row) => `${row.client_name}: ${row.overdue} overdue · ${row.due_today} today · ${row.due_soon} this week`);
  if (lines.length === 0) return;
  // The total is over all rows, also those with nothing due and those past the sixth line.
  // Currencies are not converted: each has its own sum, joined as "€1,500 + £900".
  const total = byLargest(sumBalances(rows.map((row) => row.open)))
    .map(([currency, amount]) => inAnyCurrency(amount, currency, 0))
    .join(' + ');
  // Shown directly and not through `fire`, which would hold it back in quiet hours. That is why
  // the key is recorded by hand above.
  host().notifications.show({ title: `Quendrill — daily digest (Σ ${total} open)`, body: lines.join('\n') });
}

/** One that still waits. */
function paymentOfRecord(companyId: number, recordId: string): AskedPayment | undefined {
  // The scope limits the search to the company's own banks, so a record id of another company
  // finds nothing. Its arguments follow the record id because its condition stands last in the
  // query.
  const scope = scopeSql(companyId, 'state.managed_client_id');
  return sql<AskedPayment>(`
    SELECT payment.managed_client_id, beneficiary_name, amount, currency, approval_request_json
    FROM record_sync_state AS state JOIN outgoing_payments AS payment ON payment.id = state.local_id
    WHERE state.kind = 'payment' AND state.record_id = ? AND status = 'awaiting_owner' AND ${scope.sql}
  `).get(recordId, ...scope.args);
}

/** Null unless this person asked for the approval. */
function decisionNotice(companyId: number, personUid: string, { recordId, parentId }: PaymentDecision): Notice | null {
  const payment = paymentOfRecord(companyId, parentId);
  // The stored uid is put in lower case before it is compared, so `personUid` must come in lower
  // case too.
  const askedBy = text(record(parseJson(payment?.approval_request_json)).by_person_uid).toLowerCase();
  if (!payment || askedBy !== personUid) return null;
  return {
    key: `paydecision:${recordId}`,
    kind: 'payment_decision',
    title: `${get(primaryOf(payment.managed_client_id))?.label || 'Tolvik'}: a payment waits for you`,
    body: `${payment.beneficiary_name || 'A payment'} · ${moneyText(payment.amount, payment.currency)} — the owner answered.`,
  };
}

type PaymentToDecide = Pick<
  PaymentRow,
  'id' | 'managed_client_id' | 'beneficiary_name' | 'amount' | 'currency' | 'approval_json'
> & { askedBy: string | null };

/** Each who decides is told, also on a Mac that they share. Once a question about a payment was answered, it is told of again. */
function askedNotice(payment: PaymentToDecide): Notice {
  const { id, managed_client_id, beneficiary_name, amount, currency, approval_json, askedBy } = payment;
  // The key ends with the number of answers so far: with none it ends in 0, and after one answer
  // in 1, which makes it a new key. The signed-in person's uid is in it as well, so one person's
  // notice does not silence another's.
  return {
    key: `payask:${currentPersonUid()}:${id}:${list(parseJson(approval_json)).length}`,
    kind: 'payment_decision',
    title: `${companyNameOf(managed_client_id)}: a payment waits for you`,
    body: `${beneficiary_name || 'A payment'} · ${moneyText(amount, currency)} — ${askedBy ?? 'a colleague'} asks you.`,
  };
}

/**
 * Its key joins the keys of its members, so another set of payments makes another notice. `covers`
 * logs each member too, and the next look finds them told.
 */
function together(notices: readonly Notice[]): Notice {
  return {
    key: `payask-all:${notices.map(({ key }) => key).join()}`,
    kind: 'payment_decision',
    covers: [...notices],
    title: `${notices.length} payments wait for you`,
    body: notices
      .slice(0, MAX_SINGLE_NOTICES)
      .map(({ body }) => body)
      .join('\n'),
  };
}

/** Those of which the person is to be told now. */
export function untoldPayments(payments: readonly PaymentToDecide[]): PaymentToDecide[] {
  // In quiet hours the list is empty and nothing is logged, so the same payments turn up again at
  // the first look afterwards.
  const settings = getSettings();
  if (!canNotify() || settings.notify_payments === false || isQuietHour(settings)) return [];
  return payments.filter(
    (payment) => !isMuted(settings, primaryOf(payment.managed_client_id)) && !hasFired(askedNotice(payment).key),
  );
}

/** To whoever decides about payments. On a new Mac many may wait at once. */
export function notifyAskedPayments(payments: readonly PaymentToDecide[]): void {
  const fresh = untoldPayments(payments).map(askedNotice);
  for (const notice of fresh.length > MAX_SINGLE_NOTICES ? [together(fresh)] : fresh) fire(getSettings(), notice);
}

/**
 * Works through answers as they arrive. Who is signed in, the settings and the quiet hours are
 * read anew at each call, also at a held-back one.
 */
export function notifyPaymentDecisions(companyId: number, decisions: readonly PaymentDecision[]): void {
  const personUid = currentPersonUid();
  if (decisions.length === 0 || !personUid || !canNotify()) return;
  const settings = getSettings();
  if (settings.notify_payments === false || isMuted(settings, companyId)) return;
  // Nobody else looks for the answer again, and the owner may live in another time zone.
  if (isQuietHour(settings)) {
    // The whole call is repeated every 15 minutes until the quiet hours are over. The payments are
    // looked up only then, so one that no longer waits for the owner by morning is dropped.
    backgroundAfter(HELD_BACK_MS, '[notify] payment decisions', () => notifyPaymentDecisions(companyId, decisions));
    return;
  }
  for (const decision of decisions) {
    background('[notify] a payment decision', () => {
      // An answer handed in twice makes the same key, and `fire` shows it once.
      const notice = decisionNotice(companyId, personUid, decision);
      if (notice) fire(settings, notice);
    });
  }
}
