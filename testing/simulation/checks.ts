/** What must hold at rest. Each check answers a sentence for everything that is wrong. */
import { unique } from '#shared/collections';
import { transfersOf } from './banks';
import { type Facts, factsOf } from './facts';
import type { Mac } from './mac';
import type { Bill } from './model';
import type { Office } from './office';

/** The facts that only people make. */
const WRITTEN = /^(note|category|document|link) /;

/** The conflict rules' own refusals: a payment's step that another has overtaken, a bank's row from its former holder. */
const CONFLICT_CODES = '2175, 2176';

type Views = { mac: Mac; facts: Facts }[];

function sameEverywhere(_office: Office, views: Views): string[] {
  return unique(views.flatMap(({ facts }) => [...facts.keys()]))
    .filter((name) => unique(views.map(({ facts }) => facts.get(name))).length > 1)
    .map((name) => {
      const values = views.map(({ mac, facts }) => `${mac.name} has ${facts.get(name) ?? 'none'}`);
      return `The devices differ in ${name}: ${values.join(', ')}.`;
    });
}

function nothingLost({ model, holder }: Office, views: Views): string[] {
  return views.flatMap(({ mac, facts }) => {
    const names = unique([...model.names(), ...facts.keys()]).filter((name) => WRITTEN.test(name));
    const wrong = names
      .filter((name) => !model.allowed(name).includes(facts.get(name) ?? null))
      .map((name) => {
        const allowed = unique(model.allowed(name)).map((value) => value ?? 'none');
        return `${mac.name} has ${facts.get(name) ?? 'none'} as ${name}, and should have ${allowed.join(' or ')}.`;
      });
    const missing = holder.state.rows.filter(({ id }) => !facts.has(`transaction ${id}`));
    return [...wrong, ...missing.map(({ id }) => `${mac.name} lacks the bank's transaction ${id}.`)];
  });
}

function billProblems(office: Office, views: Views, reference: string, bill: Bill): string[] {
  const transfers = transfersOf(office, reference);
  const paid = transfers.filter(({ isPaid }) => isPaid).map(({ key }) => key);
  const problems: string[] = [];
  if (transfers.length > 1) problems.push(`The banks hold ${reference} ${transfers.length} times.`);
  if (bill.wasPaid && paid.length === 0) problems.push(`${reference} was said to be paid, and no bank has paid it.`);
  if (transfers.length > 0 && bill.approval && bill.approval !== 'approved')
    problems.push(`${reference} reached the bank without the owner's approval.`);

  for (const { mac, facts } of views) {
    const known = [...facts.keys()].filter((name) => name.startsWith(`payment ${reference} `));
    const keys = [...bill.keys, ...transfers.map(({ key }) => key)];
    for (const name of unique([...known, ...keys.map((key) => `payment ${reference} ${key}`)])) {
      const status = facts.get(name) ?? 'none';
      const hasBankPaid = paid.some((key) => name.endsWith(key));
      const allowed = hasBankPaid ? statusesIfPaid(bill) : statusesIfUnpaid(bill);
      if (!allowed.includes(status))
        problems.push(`${mac.name} has ${status} as ${name}, and should have ${allowed.join(' or ')}.`);
    }
  }
  return problems;
}

/** Never cancelled or failed. One that the owner paid in Wise stays open until somebody asks about it. */
function statusesIfPaid({ wasPaid, wasPaidInWise }: Bill): string[] {
  return wasPaidInWise && !wasPaid ? ['executed', 'awaiting_bank'] : ['executed'];
}

function statusesIfUnpaid({ approval, wasCancelled }: Bill): string[] {
  const open = !approval || approval === 'approved' ? ['pending', 'awaiting_bank', 'failed'] : [];
  return [...open, ...(approval ? ['awaiting_owner'] : []), ...(wasCancelled ? ['cancelled'] : [])];
}

function paidOnce(office: Office, views: Views): string[] {
  return [...office.model.bills].flatMap(([reference, bill]) => billProblems(office, views, reference, bill));
}

const LEFTOVERS = [
  "SELECT 'a damaged database: ' || integrity_check FROM pragma_integrity_check WHERE integrity_check != 'ok'",
  `SELECT 'a row of ' || "table" || ' without its ' || parent FROM pragma_foreign_key_check`,
  `SELECT 'a ' || status || ' ' || type || ' entry (' || coalesce(error, 'no answer') || ')' FROM entries_outbox
   WHERE status = 'queued' OR (status = 'refused' AND coalesce(code, 0) NOT IN (${CONFLICT_CODES}))`,
  "SELECT 'a ' || type || ' entry that it could not apply (' || note || ')' FROM sync_entries WHERE applied = 'failed'",
  "SELECT 'a log that does not verify at ' || broken_seq FROM sync_cursor WHERE broken_seq NOTNULL",
  "SELECT 'no file of ' || invoice_number FROM parsed_invoices WHERE coalesce(download_status, 'ok') != 'ok'",
];

function storesSound(_office: Office, views: Views): string[] {
  return views.flatMap(({ mac }) =>
    LEFTOVERS.flatMap((query) => mac.column(query)).map((what) => `${mac.name} has ${what}.`),
  );
}

export function problemsAtRest(office: Office): string[] {
  const views = Object.values(office.macs).map((mac) => ({ mac, facts: factsOf(mac) }));
  return [sameEverywhere, nothingLost, paidOnce, storesSound].flatMap((check) => check(office, views));
}
