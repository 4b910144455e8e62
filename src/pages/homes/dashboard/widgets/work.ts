/** The widgets of what waits, what falls due and what was done. */

import type { DashboardSummary } from '#core/homes/dashboard/records';
import type { OrdersWaiting } from '#core/provisioning/orders/lists';
import type { NetworkEvent } from '#core/reconcile/events/record';
import { can } from '#pages/companies/access';
import { chip as kitChip } from '#pages/kit/chip';
import { type Content, el } from '#pages/kit/el';
import { spacer } from '#pages/kit/layout';
import { mono, muted, strong, toned } from '#pages/kit/text';
import { sentenceOf } from '#pages/ledger/network-inbox/entries';
import { isViewOnlyEdition } from '#pages/navigation/edition';
import { openSyncCenter } from '#pages/sync/centre';
import { isHeldUp } from '#pages/sync/company-words';
import { clockOrDay } from '#pages/sync/time-words';
import { activityTier } from '#shared/activity-words';
import { SERVICE_NAME } from '#shared/addresses';
import { now } from '#shared/clock';
import { sumBy } from '#shared/collections';
import { capitalize, joinPresent, plural, uncapitalize } from '#shared/text';
import { factValue } from '#shared/vessel/facts';
import { dayAndMonth, dueSince, monthName, nearDayText, shortDayText } from '#shared/written-days';
import { openOwnersPayments } from '../../frame/payments';
import { daysUntil } from '../../rules/due';
import { money, pctDone } from '../figures';
import type { DashboardView, WidgetSize } from '../view';
import {
  amountFigure,
  bar,
  chip,
  type Dot,
  docPct,
  figure,
  li,
  line,
  linkButton,
  notSharedYet,
  owned,
  ph,
  placesFor,
  rows,
  sub,
} from './pieces';

/**
 * Days ahead that count as soon: a `warn` entry of the coming list counts down within them, and an
 * expiry chip takes the warn tone.
 */
const SOON_DAYS = 30;
/**
 * Past this many days an expiry chip gives the date instead of a count; day 90 itself still reads
 * as a count.
 */
const NEAR_DAYS = 90;

interface NeedRow {
  dot: Dot;
  text: string;
  action: string;
  go(): void;
}

type Needs = NonNullable<DashboardSummary['needs']>;
/**
 * Narrower than the whole view, so that `needRows` can be called with no more than the needs, the
 * rights and the orders.
 */
type NeedsView = Pick<DashboardView, 'has' | 'go' | 'orders'> & { d: Pick<DashboardSummary, 'needs'> };

/** Only what the person can open from here. */
export function needRows({ d: { needs }, has, go, orders }: NeedsView): NeedRow[] {
  // Orders do not depend on `needs`, so they are built first and still show when `needs` is null.
  const ordered = orders && has('provisioning') ? orderRows(orders, go) : [];
  // The crew read no payments and no documents, and have their orders.
  return needs ? [...paymentRows(needs, has, go), ...ordered, ...paperRows(needs, has, go)] : ordered;
}

function paymentRows(needs: Needs, has: NeedsView['has'], go: NeedsView['go']): NeedRow[] {
  const { paymentsWaiting, paymentsAmount } = needs;
  // Without the payments module the row would have nowhere to lead; `needsBody` then tells the
  // count through `paymentsElsewhere`.
  if (paymentsWaiting === 0 || !has('payments')) return [];
  // Each currency keeps an amount of its own; nothing is added up across currencies.
  const amounts = Object.entries(paymentsAmount).map(([currency, amount]) => money(amount, currency));
  const text = joinPresent([paymentWords(paymentsWaiting), ...amounts]);
  return [{ dot: 'light', text, action: 'Review', go: () => go('payments') }];
}

function paperRows(needs: Needs, has: NeedsView['has'], go: NeedsView['go']): NeedRow[] {
  const { documentsToCheck, toCheckWithin, documentsNotRead, vatRun } = needs;
  const found: NeedRow[] = [];
  if (documentsToCheck + documentsNotRead > 0 && (has('documents') || has('tax'))) {
    // With 3 to check and Tax within reach, the row opens Tax and hands over `toCheckWithin`. With
    // 0 to check and 4 not read, it opens Documents.
    const inTax = documentsToCheck > 0 && has('tax');
    const text = documentWords(documentsToCheck, documentsNotRead);
    const open = () => (inTax ? go('tax', undefined, { ...toCheckWithin }) : go('documents'));
    found.push({ dot: 'warn', text, action: 'Open', go: open });
  }
  // A run asks for something only between its end and its being kept; before and after that it
  // gives no row.
  if (vatRun?.ended && !vatRun.kept && has('tax')) {
    const { toCheck, toConfirm, period } = vatRun;
    // Documents still to check come before both of these, so the profile or the keeping is named
    // only once `toCheck` is 0.
    const ready = toConfirm ? 'needs the VAT profile confirmed first' : 'is ready to keep';
    const state = toCheck > 0 ? `has ${plural(toCheck, 'document')} to check first` : ready;
    const text = `The ${period.split(' ')[0]} VAT run ${state}`;
    found.push({ dot: 'rose', text, action: 'Open', go: () => go('tax') });
  }
  return found;
}

function orderRows({ decide, send, change }: OrdersWaiting, go: NeedsView['go']): NeedRow[] {
  /** Leads to the first, and once that is done to the next. */
  const rowOf = ([order]: readonly string[], text: string, action: string): NeedRow[] =>
    order ? [{ dot: 'rose', text, action, go: () => go('provisioning', undefined, { order }) }] : [];
  // Each list gives at most one row, which counts the whole list but opens its first order. An
  // empty list has no first order, so its words for a count of 0 are never shown.
  return [
    ...rowOf(decide, plural(decide.length, 'order to approve', 'orders to approve'), 'Review'),
    ...rowOf(send, `${plural(send.length, 'approved order')} to send`, 'Open'),
    ...rowOf(change, `${plural(change.length, 'order')} sent back to you`, 'Open'),
  ];
}

/**
 * Shared by the row and by `paymentsElsewhere`, so that the same payments read alike in both
 * places.
 */
function paymentWords(waiting: number): string {
  return plural(waiting, 'payment to approve or send', 'payments to approve or send');
}

/**
 * Expects at least one of the counts above zero, which both callers test first. 3 and 2 give the
 * three to check followed by "2 not read yet"; 0 and 2 name the unread alone.
 */
function documentWords(toCheck: number, notRead: number): string {
  if (toCheck === 0) return plural(notRead, 'document not read yet', 'documents not read yet');
  return joinPresent([
    plural(toCheck, 'document to check', 'documents to check'),
    notRead > 0 && `${notRead} not read yet`,
  ]);
}

/** To Pay takes the place of the tab that their row opens, and lists only bills. */
export function paymentsElsewhere({ paymentsWaiting }: Needs): string[] {
  // A list of one or none, so that a caller can map it without a test for nothing.
  return paymentsWaiting > 0 ? [`${paymentWords(paymentsWaiting)} — under “Payments…” in Banking`] : [];
}

/** Records takes the place of the tab that their row opens. */
function documentsElsewhere({ documentsToCheck, documentsNotRead }: Needs): string[] {
  return documentsToCheck + documentsNotRead > 0
    ? [`${documentWords(documentsToCheck, documentsNotRead)} — in Records`]
    : [];
}

/**
 * The order of the cases matters: not read yet, then rows to act on, then work that is reached
 * elsewhere, and the all-clear last. Moving the all-clear up would hide work that has no row here.
 */
export function needsBody(view: DashboardView): Content {
  const { needs } = view.d;
  const found = needRows(view);
  // For someone who may read transactions, null needs mean that the reading has not come in.
  // Anyone else goes on, since orders are the only rows they can have.
  if (!needs && can(view.mcId, 'txn.read')) {
    return [ph('Not read yet'), line('Payments waiting, documents to check and the VAT run appear here.')];
  }
  const payments = (needs ? paymentsElsewhere(needs) : []).map((words) =>
    line(linkButton(words, () => openOwnersPayments(view.mcId))),
  );
  if (found.length > 0) {
    // With the payments module, `paymentRows` has already counted these payments, so the link is
    // added only without it; otherwise they would be listed twice.
    return [
      rows(found.map(({ dot, text, action, go }) => li(dot, text, linkButton(action, go, `${action}: ${text}`)))),
      ...(view.has('payments') ? [] : payments),
    ];
  }
  // Reached only without the right to read transactions and with no order waiting, so the words
  // speak of orders alone.
  if (!needs) return [chip('Nothing waits for you', 'ok'), line('Your orders to send or to change appear here.')];
  // No row was found, so open documents can remain here only where neither Documents nor Tax is
  // available. They get plain words, while payments keep their link.
  const elsewhere = [...payments, ...documentsElsewhere(needs).map((words) => line(words))];
  if (elsewhere.length > 0) return elsewhere;
  const { vatRun } = needs;
  // Capitalized after joining, because either part can come first: without a kept VAT run the text
  // starts with the documents.
  const done = joinPresent([vatRun?.kept && `${vatRun.period} VAT run kept`, 'every document checked']);
  return [
    // To Pay keeps a list of its own, which is not read here.
    chip(view.has('topay') ? 'Nothing waits outside To Pay' : 'Nothing waits for you', 'ok'),
    line(capitalize(done)),
  ];
}

export function comingBody({ d: { coming } }: DashboardView, size: WidgetSize): Content {
  if (coming.length === 0) {
    return [ph('Nothing due soon'), line('Payroll, expiring documents and refund deadlines appear here.')];
  }
  return rows(
    coming.slice(0, size === 's' ? 2 : 3).map(({ label, date, tone }) => {
      const days = daysUntil(date, now());
      // A date that has passed or cannot be read fails this test and gets the dated wording, so a
      // countdown never runs below zero.
      const isNear = tone === 'warn' && days !== null && days >= 0 && days <= SOON_DAYS;
      // Shown only when `isNear` holds, which rules out null; the 0 is there for the type and
      // never reaches the screen.
      const when = days === 0 ? 'today' : `in ${plural(days ?? 0, 'day')}`;
      // The overdue wording goes first; `nearDayText` serves when `dueSince` has nothing to say.
      const day = uncapitalize(dueSince(date) ?? nearDayText(date));
      return li(tone === 'warn' ? 'warn' : 'label', label, isNear ? toned('warn', when) : muted(day));
    }),
  );
}

export function autoBody({ d: { today } }: DashboardView): Content {
  // No record of today differs from a record whose counts are all zero, which still gets the chip
  // about reading below.
  if (!today) return ph('Nothing yet today');
  const { read, matched, typed, waiting } = today;
  // A count of zero turns into false and is filtered out: 0 read, 2 matched and 0 typed leave a
  // single line.
  const done = [
    read > 0 && plural(read, 'document read', 'documents read'),
    matched > 0 && plural(matched, 'payment matched', 'payments matched'),
    typed > 0 && plural(typed, 'document answered for VAT', 'documents answered for VAT'),
  ].filter((words) => words !== false);
  // The first entry is a list of lines or a single element; `flat` brings both to one level with
  // the spacer and the chip.
  return [
    done.length > 0 ? done.map((words) => line(words)) : sub('Nothing has needed doing yet today'),
    spacer(),
    waiting > 0 ? chip(`${waiting} still to read`, 'warn') : chip('Nothing left to read', 'ok'),
  ].flat();
}

export function networkBody({ mcId, sync, events }: DashboardView, size: WidgetSize): Content {
  // System events are filtered out before the cut, so they take no place from what people did.
  const people = events.filter(({ kind }) => activityTier(kind) !== 'system').slice(0, size === 'l' ? 6 : 2);
  const none = `Notes, documents and receipts added on a Lanternwick or on ${SERVICE_NAME} appear here.`;
  // The explaining line depends on all events, not on `people`: with system events alone, neither
  // it nor the rows appear.
  return [
    syncPill(mcId, sync),
    sync && sharingLine(sync),
    events.length === 0 && line(none),
    people.length > 0 && rows(people.map(eventRow)),
  ];
}

function syncPill(mcId: number, sync: DashboardView['sync']): HTMLElement {
  // The most specific words win: the first need, then the reason for a closed sync, then a general
  // phrase.
  const need = sync?.needs[0]?.text ?? (sync?.closed ? sync.reason : 'Needs a look');
  // `upToDate` outranks any need; the need is worded above but used only when this is not set.
  const words = sync?.upToDate ? 'Up to date' : need;
  const pill = kitChip(sync ? words : 'Not checked yet', sync?.level, {
    dot: true,
    onClick: () => openSyncCenter(mcId),
  });
  pill.setAttribute('aria-label', 'Sync status — open Sync');
  return pill;
}

function sharingLine(sync: NonNullable<DashboardView['sync']>) {
  const { onNetwork, network, needs, teamSharedAt, ownerViewCurrent, closed, reason } = sync;
  // The tests run from what rules sharing out to what is merely pending. Only a company that is
  // open, on the network and without waiting changes reaches the last line, which says when it was
  // shared.
  if (closed) return line(reason);
  if (!onNetwork || !network.configured) {
    return ph(`This company is only on this Mac. Tolvik adds it to ${SERVICE_NAME}.`);
  }
  if (network.waiting > 0) {
    const changes = plural(network.waiting, 'change');
    // "Sharing…" promises progress, so it is said only when nothing holds the changes up;
    // otherwise the line just counts them.
    const isOnItsWay = !isHeldUp({ online: network.online, needs });
    return line(isOnItsWay ? `Sharing ${changes} with your team…` : `${changes} to share`);
  }
  // The team's own sharing time is preferred, the last successful contact stands in for it, and a
  // dash covers the case where neither gives words.
  const at = clockOrDay(teamSharedAt ?? network.lastOkAt, now()) ?? '—';
  return line(`Shared ${at} · ${ownerViewCurrent ? 'the owner sees the same' : 'the owner’s view catches up next'}`);
}

function eventRow(event: NetworkEvent): HTMLElement {
  const { transferId, receivedAt, clientCreatedAt } = event;
  const words = sentenceOf(event);
  // The time of receipt goes first; the time given by the sender's device serves for an event
  // without one.
  const time = clockOrDay(receivedAt ?? clientCreatedAt, now()) ?? '—';
  // The sentence may be cut short in the row, so the title carries it in full. A transfer is told
  // apart by the last six characters of its id.
  return el(
    'li',
    { title: words },
    muted(time),
    el('span', { class: 'k-truncate' }, words, transferId && [' ', mono(`#${transferId.slice(-6)}`)].flat()),
  );
}

export function docsBody({ d: { needs, documentsTotal } }: DashboardView): Content {
  // A total of zero has to leave here, as the share below divides by it.
  if (!needs || documentsTotal === 0) {
    return [ph('No documents yet'), line('Invoices and receipts are read as they arrive.')];
  }
  const { documentsToCheck, documentsNotRead } = needs;
  const open = documentsToCheck + documentsNotRead;
  // With 40 documents, 3 to check and 5 not read, this is 32 / 40 = 0.8. The floor of 0 covers
  // open counts that exceed the total.
  const share = Math.max(0, (documentsTotal - open) / documentsTotal);
  return [
    figure(pctDone(share)),
    sub('read and checked'),
    bar(share, null, `${pctDone(share)} of the documents read and checked`, 'ok'),
    spacer(),
    line(
      open > 0 ? `${documentsToCheck} to check · ${documentsNotRead} not read yet` : 'Every document read and checked',
    ),
  ];
}

export function documentationBody(view: DashboardView, size: WidgetSize): Content {
  const { d, type, sync } = view;
  // Only a holding adds the companies it owns, not those it merely manages; the `+ 1` in the words
  // below is the holding itself.
  const group = type === 'holding' ? owned(view) : [];
  // Open and total are summed before the share is taken, so larger companies weigh more. 4 of 50
  // here and 6 of 150 in the group make 10 of 200, a share of 0.95. Missing counts add 0.
  const open = (d.documentation?.undocumented ?? 0) + sumBy(group, ({ undocumented }) => undocumented ?? 0);
  const total = (d.documentation?.total ?? 0) + sumBy(group, ({ documentedTotal }) => documentedTotal ?? 0);
  // Both arguments are numbers by now, so null can only mean a total of zero.
  const share = docPct(open, total);
  if (share === null) return noDocumentation();
  const hosted = sync?.documents;
  return [
    figure(pctDone(share)),
    sub(group.length > 0 ? `documented across ${group.length + 1} companies` : 'of transactions documented'),
    line(
      open > 0
        ? plural(open, 'transaction needs a document', 'transactions need a document')
        : 'Every transaction has its document',
    ),
    size === 'm' &&
      hosted &&
      hosted.total > 0 &&
      line(
        joinPresent([
          `${hosted.sealed} of ${plural(hosted.total, 'document')} sealed on ${SERVICE_NAME}`,
          hosted.lost > 0 && `${hosted.lost} to re-upload`,
        ]),
      ),
  ];
}

function noDocumentation(): Content {
  if (isViewOnlyEdition()) return notSharedYet('documentation figures');
  return [
    ph('No transactions in the local ledger yet'),
    line('Documents are matched as transactions arrive from the bank.'),
  ];
}

export function expiringBody({ d: { expiring } }: DashboardView, size: WidgetSize): Content {
  if (expiring.length === 0) {
    const how = 'Certificates and insurance with an expiry date on the company documents are watched here.';
    return [ph('Nothing expires in the next six months'), line(how)];
  }
  // Outside the large size, three entries all fit, while five show two and "+ 3 more". The large
  // size shows up to eight.
  const shown = expiring.slice(0, placesFor(expiring.length, size, 8));
  const more = expiring.length - shown.length;
  return [
    rows(shown.map(({ name, expiresOn }) => li('label', name, expiryChip(expiresOn)))),
    more > 0 && line(`+ ${more} more`),
  ];
}

function expiryChip(day: string): HTMLElement {
  // A day that cannot be read becomes infinitely far off, so it falls to the dated chip and is
  // never called expired.
  const days = daysUntil(day, now()) ?? Number.POSITIVE_INFINITY;
  if (days < 0) return chip(`expired ${plural(-days, 'day')} ago`, 'bad');
  if (days === 0) return chip('today', 'warn');
  if (days > NEAR_DAYS) return chip(shortDayText(day));
  // Leaves 1 to 90 days: 30 still warns, 31 is neutral.
  return chip(plural(days, 'day'), days <= SOON_DAYS ? 'warn' : '');
}

export function assetsBody({ d, type }: DashboardView, size: WidgetSize): Content {
  // Blank names are dropped from the listing only; the register count below still includes those
  // assets.
  const names = d.assets.map(({ name }) => String(name ?? '').trim()).filter(Boolean);
  const shown = size === 's' ? 2 : 5;
  const vesselName = factValue(d.vessel, 'name');
  // The ellipsis tells of further names: with six names, a size other than small lists five and
  // adds it.
  const listed = joinPresent(names.slice(0, shown)) + (names.length > shown ? ' …' : '');
  return [
    type === 'vessel' && line(strong('1 vessel'), vesselName && ` · ${vesselName}`),
    d.cash ? line(`${plural(d.cash.accounts, 'account')} · ${plural(d.cash.cards, 'card')}`) : ph('no bank data yet'),
    d.assets.length > 0 ? line(`${d.assets.length} in the register`) : ph('register empty'),
    listed && sub(listed),
  ];
}

export function payrollBody({ d: { payroll } }: DashboardView): Content {
  if (!payroll) {
    return [ph('No payroll run yet'), line('Payslips, the settlement payment and the employer cost appear here.')];
  }
  const { period, status, dueOn, payslips, toPay, employerCostCents, currency, otherCurrencies } = payroll;
  const month = monthName(period) || period;
  // Late needs both money still to pay and a due day before today. Due today is not late, and an
  // unreadable day counts as 0 and so is not late either.
  const isLate = toPay > 0 && (daysUntil(dueOn, now()) ?? 0) < 0;
  // Any other run gets a falsy value here, which `joinPresent` leaves out of the chip.
  const due = (status === 'draft' || isLate) && dueOn && uncapitalize(dueSince(dueOn) ?? `due ${dayAndMonth(dueOn)}`);
  // Matters only when the run is not late: an approved run with overdue payments gets the warning
  // chip instead.
  const isSettled = status === 'approved' || status === 'paid';
  const others = Object.entries(otherCurrencies).map(([code, cents]) => money(cents / 100, code));
  // The employer cost is the figure when there is one, and the month moves to the line below it.
  // Without a cost the month itself is the figure. Other currencies get a line of their own and
  // are not converted.
  return [
    ...(currency && employerCostCents !== 0
      ? [
          amountFigure(employerCostCents / 100, currency, 13),
          sub(joinPresent([month, payslips > 0 && plural(payslips, 'payslip')])),
          others.length > 0 && line(`+ ${others.join(' · ')}`),
        ]
      : [figure(month), sub('no payslips in this run yet')]),
    spacer(),
    isLate
      ? chip(joinPresent([`${toPay} still to pay`, due]), 'warn')
      : chip(joinPresent([capitalize(status), due]), isSettled ? 'ok' : ''),
  ];
}
