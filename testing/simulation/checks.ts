/** What must hold at rest. Each check answers a sentence for everything that is wrong. */
import { sumBy, unique } from '#shared/collections';
import { MATE } from '#testing/fixtures/payroll';
import { transfersOf } from './banks';
import { type Facts, factsOf } from './facts';
import { TOLD, TOLD_TO_STAND } from './faults';
import type { Mac } from './mac';
import type { Bill } from './model';
import type { Office } from './office';
import { deliveriesToService, factsOfService, reportOfService, SERVED } from './service';
import { factsShownBy } from './shown';

/** The facts that only people make. The service alone keeps the cash. */
const WRITTEN = /^(note|category|document|link|budget|order|card|address|asset|approved pay) /;
const CASH = /^cash /;

/**
 * The conflict rules' own refusals: a budget line that changed elsewhere, a payment's or an order's step that another has
 * overtaken, a bank's row from its former holder, a delivery that would bring more than was ordered after what others noted.
 */
const CONFLICT_CODES = '2173, 2175, 2176, 2891, 2896';

type Views = { mac: Mac; facts: Facts }[];

/** Sentences for the facts that are not the same with every holder. */
function differences(holders: { name: string; facts: Facts }[], kinds = /^/): string[] {
  return unique(holders.flatMap(({ facts }) => [...facts.keys()]))
    .filter((name) => kinds.test(name) && unique(holders.map(({ facts }) => facts.get(name))).length > 1)
    .map((name) => {
      const values = holders.map((holder) => `${holder.name} has ${holder.facts.get(name) ?? 'none'}`);
      return `There is no agreement on ${name}: ${values.join(', ')}.`;
    });
}

function sameEverywhere(office: Office, views: Views): string[] {
  const devices = views.map(({ mac, facts }) => ({ name: mac.name, facts }));
  const service = { name: 'the service', facts: factsOfService(office) };
  return [...differences(devices), ...differences([...devices.slice(0, 1), service], SERVED)];
}

/** After a restore, an edit that the old folder had yet to send may stand over the device's next one, if Sync says so. */
function standsAsTold({ macs, model }: Office, fact: string, value = ''): boolean {
  return model.sendersAnew(fact, value).some((by) => {
    const names = (told: string, text: string | null) => text !== null && macs[by].column(told).join().includes(text);
    return names(TOLD_TO_STAND, value) || model.allowed(fact).some((givenWay) => names(TOLD, givenWay));
  });
}

function lostBy(name: string, facts: Facts, office: Office, kinds: RegExp): string[] {
  const { model } = office;
  return unique([...model.names(), ...facts.keys()])
    .filter((fact) => kinds.test(fact) && !model.allowed(fact).includes(facts.get(fact) ?? null))
    .filter((fact) => !standsAsTold(office, fact, facts.get(fact)))
    .map((fact) => {
      const allowed = unique(model.allowed(fact)).map((value) => value ?? 'none');
      return `${name} has ${facts.get(fact) ?? 'none'} as ${fact}, and should have ${allowed.join(' or ')}.`;
    });
}

function nothingLost(office: Office, views: Views): string[] {
  const rows = office.holder.state.rows.map(({ id }) => `transaction ${id}`);
  return [
    ...lostBy('the service', factsOfService(office), office, CASH),
    ...views.flatMap(({ mac, facts }) => [
      ...lostBy(mac.name, facts, office, WRITTEN),
      ...rows.filter((row) => !facts.has(row)).map((row) => `${mac.name} lacks the bank's ${row}.`),
    ]),
  ];
}

/** Of two who changed one thing without knowing of each other, Sync tells the one whose change does not stand. */
function outdoneAreTold({ macs, model }: Office, [view]: Views): string[] {
  return model.names().flatMap((name) => {
    if (!/^(asset|budget|pay item) /.test(name)) return [];
    return model
      .outdone(name, view?.facts.get(name) ?? null)
      .filter(({ by, value }) => !macs[by].column(TOLD).join().includes(String(value)))
      .map(({ by, value }) => `${by} was not told that its ${value} as ${name} gave way.`);
  });
}

/** What the service took of an order's steps stands, and goods are counted once. */
function ordersKept(office: Office): string[] {
  const { submitted, received, deliveries } = office.model.orders;
  const facts = factsOfService(office);
  const progressOf = (order: string) => facts.get(`progress of ${order}`) ?? 'none';
  const sumOf = (kind: string) =>
    sumBy([...facts], ([name, value]) => (name.startsWith(kind) ? Number(value.split(' ').at(-1)) : 0));
  const [arrived, stored] = [sumOf('progress of order'), sumOf('stock move')];
  return [
    ...[...submitted]
      .filter((order) => /^(none|draft)/.test(progressOf(order)))
      .map((order) => `${order} is a draft again.`),
    ...[...received].filter((order) => !/received/.test(progressOf(order))).map((order) => `${order} has not arrived.`),
    ...[...deliveriesToService(office)]
      .filter(([order, times]) => times > (deliveries.get(order) ?? 0))
      .map(([order, times]) => `${order} was received ${times} times, oftener than people did it.`),
    ...(arrived === stored ? [] : [`${arrived} came with the orders, and the store has ${stored}.`]),
  ];
}

type Transfers = ReturnType<typeof transfersOf>;

function problemsAtBanks(reference: string, bill: Bill, transfers: Transfers): string[] {
  const problems: string[] = [];
  const paid = transfers.filter(({ isPaid }) => isPaid);
  const kept = transfers.filter(({ isReturned }) => !isReturned);
  // After a cancellation, what is owed is paid anew, and the bank keeps the transfer that it never made.
  const counted = bill.isOwed && bill.wasCancelled ? paid : kept;
  if (counted.length > 1) problems.push(`The banks hold ${reference} ${counted.length} times.`);
  const wasReturned = kept.length < transfers.length;
  if (bill.wasPaid && paid.length === 0 && !wasReturned)
    problems.push(`${reference} was said to be paid, and no bank has paid it.`);
  if (transfers.length > 0 && bill.approval && bill.approval !== 'approved')
    problems.push(`${reference} reached the bank without the owner's approval.`);
  return problems;
}

/** Whether a device shows each payment of the bill as it fared. */
function problemsShown({ mac, facts }: Views[number], reference: string, bill: Bill, transfers: Transfers): string[] {
  // Another payment's reference may begin like this one.
  const known = [...facts.keys()].filter((name) => name.replace(/ \S+$/, '') === `payment ${reference}`);
  const keys = [...bill.keys, ...transfers.map(({ key }) => key)];
  return unique([...known, ...keys.map((key) => `payment ${reference} ${key}`)]).flatMap((name) => {
    const status = facts.get(name) ?? 'none';
    const own = transfers.filter(({ key }) => name.endsWith(key));
    const unpaid = own.some(({ isReturned }) => isReturned) ? statusesIfReturned(bill) : statusesIfUnpaid(bill);
    const allowed = own.some(({ isPaid }) => isPaid) ? statusesIfPaid(bill) : unpaid;
    if (allowed.includes(status)) return [];
    return `${mac.name} has ${status} as ${name}, and should have ${allowed.join(' or ')}.`;
  });
}

/** Never cancelled or failed. One that the owner paid in Wise stays open until somebody asks about it. */
function statusesIfPaid({ wasPaid, wasPaidInWise }: Bill): string[] {
  return wasPaidInWise && !wasPaid ? ['executed', 'awaiting_bank'] : ['executed'];
}

/** One that the owner paid in Wise, or that was cancelled before its bank was read, may never have shown as paid. */
function statusesIfReturned({ wasPaidInWise, wasCancelled }: Bill): string[] {
  return ['failed', ...(wasPaidInWise ? ['awaiting_bank'] : []), ...(wasCancelled ? ['cancelled'] : [])];
}

function statusesIfUnpaid({ approval, wasCancelled }: Bill): string[] {
  const open = !approval || approval === 'approved' ? ['pending', 'awaiting_bank', 'failed'] : [];
  return [...open, ...(approval ? ['awaiting_owner'] : []), ...(wasCancelled ? ['cancelled'] : [])];
}

function paidOnce(office: Office, views: Views): string[] {
  return [...office.model.bills].flatMap(([reference, bill]) => {
    const transfers = transfersOf(office, reference);
    const shown = views.flatMap((view) => problemsShown(view, reference, bill, transfers));
    return [...problemsAtBanks(reference, bill, transfers), ...shown];
  });
}

/**
 * The service opens a bill again when its payment is cancelled, even if that came too late to stop the bank, and not when
 * the money comes back later.
 */
function billsSettled(office: Office): string[] {
  return office.bills.flatMap(({ body, state }) => {
    const reference = body.money.invoice_number ?? '';
    const transfers = transfersOf(office, reference);
    const isPaid = transfers.some((transfer) => transfer.isPaid);
    if (transfers.some(({ isReturned }) => isReturned)) return [];
    if (office.model.bill(reference).wasCancelled || isPaid === (state === 'paid')) return [];
    return [`To Pay has ${reference} as ${state}, and it is ${isPaid ? '' : 'not '}paid.`];
  });
}

const LEFTOVERS = [
  "SELECT 'a damaged database: ' || integrity_check FROM pragma_integrity_check WHERE integrity_check != 'ok'",
  `SELECT 'a row of ' || "table" || ' without its ' || parent FROM pragma_foreign_key_check`,
  `SELECT 'a ' || status || ' ' || type || ' entry (' || coalesce(error, 'no answer') || ')' FROM entries_outbox
   WHERE status = 'queued' OR (status = 'refused' AND coalesce(code, 0) NOT IN (${CONFLICT_CODES}))`,
  "SELECT 'a ' || type || ' entry that it could not apply (' || note || ')' FROM sync_entries WHERE applied = 'failed'",
  "SELECT 'a log that does not verify at ' || broken_seq FROM sync_cursor WHERE broken_seq NOTNULL",
  `SELECT 'pay for ' || period || ' that is not what its bonuses come to' FROM payroll_payslips AS payslip
   WHERE net_cents <> 100 * (${MATE.monthlyAmount} + coalesce((
     SELECT sum(amount) FROM payroll_pay_items AS item
     WHERE item.contract_id = payslip.contract_id AND item.period = payslip.period), 0))`,
  `SELECT 'a salary of ' || (net_cents / 100) || ' that was paid with ' || amount FROM payroll_payslips
   JOIN outgoing_payments ON source_invoice_id = document_id
   WHERE outgoing_payments.status = 'executed' AND round(100 * amount) <> net_cents`,
  "SELECT 'no file of ' || invoice_number FROM parsed_invoices WHERE coalesce(download_status, 'ok') != 'ok'",
];

function storesSound(_office: Office, views: Views): string[] {
  return views.flatMap(({ mac }) =>
    LEFTOVERS.flatMap((query) => mac.column(query)).map((what) => `${mac.name} has ${what}.`),
  );
}

export function problemsAtRest(office: Office): string[] {
  const views = Object.values(office.macs).map((mac) => ({ mac, facts: factsOf(mac) }));
  const checks = [sameEverywhere, nothingLost, outdoneAreTold, ordersKept, paidOnce, billsSettled, storesSound];
  return [...office.model.beyondRole, ...checks.flatMap((check) => check(office, views))];
}

/** Whether a payslip is paid exactly when a bank has paid it. It is open as long as its payment. */
function payslipProblems(office: Office, name: string, facts: Facts): string[] {
  return [...facts].flatMap(([fact, status]) => {
    if (!fact.startsWith('payslip ')) return [];
    const ref = fact.replace(/^payslip /, '');
    const references = [...office.model.bills.keys()].filter((reference) => reference.endsWith(ref));
    const isPaid = references
      .flatMap((reference) => transfersOf(office, reference))
      .some((transfer) => transfer.isPaid);
    const mayBeOpen = references.some((reference) => statusesIfPaid(office.model.bill(reference)).length > 1);
    return isPaid === (status === 'paid') || (isPaid && mayBeOpen)
      ? []
      : [`${name} shows ${fact} as ${status}, and it is ${isPaid ? '' : 'not '}paid.`];
  });
}

/** The service hears of a bill's payment once the bill is paid whole, and never that the money came back. */
const UNKNOWN_TO_SERVICE = `
  SELECT reference FROM outgoing_payments AS payment
  WHERE (status = 'failed' AND coalesce(bank_transfer_id, bank_ref) NOTNULL)
    OR (bill_id NOTNULL AND bank_transfer_id NOTNULL AND NOT EXISTS (
      SELECT 1 FROM sync_objects WHERE object = 'qz:bill:' || payment.bill_id
        AND json_extract(state, '$.payment.txn') = payment.bank_transfer_id))`;

/** What people see when they look after all that: it is the same on every device, and what the service reckons. */
export async function problemsOnScreen(office: Office): Promise<string[]> {
  const screens: { name: string; facts: Facts }[] = [];
  for (const mac of Object.values(office.macs))
    screens.push({ name: mac.name, facts: await factsShownBy(office, mac) });
  const service = { name: 'the service', facts: new Map([...factsOfService(office), ...reportOfService(office)]) };
  const isKnown = Object.values(office.macs).every((mac) => mac.column(UNKNOWN_TO_SERVICE).length === 0);
  return [
    ...differences(screens),
    ...differences([...screens.slice(0, 1), service], isKnown ? /^(cash|report) / : /^cash /),
    ...screens.flatMap(({ name, facts }) => payslipProblems(office, name, facts)),
  ];
}

/** Whoever joins after all that holds and sees the same. */
export async function problemsOfLateMac(office: Office, late: Mac): Promise<string[]> {
  const sides = [
    { name: 'B', mac: office.macs.B },
    { name: 'the late Mac', mac: late },
  ];
  const held = sides.map(({ name, mac }) => ({ name, facts: factsOf(mac) }));
  const shown: typeof held = [];
  for (const { name, mac } of sides) shown.push({ name, facts: await factsShownBy(office, mac) });
  return [...differences(held), ...differences(shown)];
}
