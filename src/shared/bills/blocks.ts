/** The larger blocks of a bill's detail. */
import { isRecord, type JsonRecord, list, oneOf, record } from '#shared/values';
import { LANDED_KINDS, VAT_CLAIMABLE, VERDICTS } from './vocabulary';
import { blockOf, decimalOf, minorOf, orderLinkOf, sentNumberOf, textOf, wholeOf } from './wire';

/**
 * These types follow from what the readers return, so a field added to or dropped from a reader
 * changes its type and every use of it.
 */
export type BillMoney = ReturnType<typeof moneyOf>;
export type BillVat = ReturnType<typeof vatOf>;
export type BillCheck = ReturnType<typeof checksOf>[number];

/**
 * The IBAN and the plain account number are kept apart because the payment draft picks SEPA or
 * SWIFT by which one is there.
 */
export function payeeOf(raw: JsonRecord) {
  return {
    name: textOf(raw.name),
    iban: textOf(raw.iban),
    bic: textOf(raw.bic),
    accountNumber: textOf(raw.account_number),
    country: textOf(raw.country),
    /** The payee's company on the network. */
    tolvikUid: textOf(raw.tolvik_uid),
    crewPerson: textOf(raw.crew_person),
  };
}

/**
 * The amount is in hundredths for every currency, even the yen: 12150 stands for 121.50.
 */
export function moneyOf(raw: JsonRecord) {
  return {
    amount: minorOf(raw.amount),
    currency: textOf(raw.currency),
    due: textOf(raw.due),
    reference: textOf(raw.reference),
    invoiceNumber: textOf(raw.invoice_number),
    issueDate: textOf(raw.issue_date),
  };
}

/**
 * The total is passed on as sent and never summed here. A missing one stays null, so that
 * billAsReading can add up the lines instead, while a total of 0 holds.
 */
export function vatOf(raw: JsonRecord) {
  return {
    supplierVatId: textOf(raw.supplier_vat_id),
    scheme: textOf(raw.scheme),
    lines: list(raw.lines)
      .map(record)
      .map(({ rate, base, vat }) => ({ rate: textOf(rate), base: minorOf(base), vat: minorOf(vat) })),
    total: minorOf(raw.total),
    claimable: oneOf(raw.claimable, VAT_CLAIMABLE),
  };
}

/** The id of a shared record, such as a budget line or a payment request; null for any other text. */
export function recordIdOf(value: unknown): string | null {
  // Tests the prefix alone: "qz:rec:1" passes, "fuel" gives null.
  return typeof value === 'string' && value.startsWith('qz:rec:') ? value : null;
}

/** Where the bill lands in the company's budget; null when nothing says. */
export function budgetOf(raw: JsonRecord) {
  // Holds just the fields that can place a bill by themselves. The landed kind and the link are
  // added later, because they mean nothing without an order.
  const place = {
    line: recordIdOf(raw.line),
    category: textOf(raw.category),
    period: textOf(raw.period),
    funding: textOf(raw.funding),
    check: blockOf(raw.check, (check) => ({
      pctAfter: sentNumberOf(check.pct_after),
      level: textOf(check.level),
      overByMinor: sentNumberOf(check.over_by_minor),
    })),
    /** The provisioning order that the bill came from. */
    order: textOf(raw.order),
  };
  // Must come before those two are added: a line of "fuel" with a landed kind of duty leaves every
  // value null, and the whole block is dropped.
  if (Object.values(place).every((value) => value === null)) return null;
  // Without an order, landed is null and the link key is absent altogether.
  return {
    ...place,
    landed: place.order ? oneOf(raw.landed, LANDED_KINDS) : null,
    ...(place.order !== null && { link: orderLinkOf(raw.link) }),
  };
}

/** The checks of the AI review. One without a name or a verdict is dropped. */
export function checksOf(checks: unknown) {
  // In flatMap an empty list drops the entry and a plain object adds one, so filtering and reading
  // take a single pass.
  return list(checks)
    .map(record)
    .flatMap((raw) => {
      const check = textOf(raw.check);
      const verdict = oneOf(raw.verdict, VERDICTS);
      // A verdict outside VERDICTS counts as none, so an unknown word drops the check instead of
      // passing for a known result.
      if (!check || !verdict) return [];
      const flag = textOf(raw.flag);
      return {
        check,
        verdict,
        note: textOf(raw.note) ?? '',
        ...(flag !== null && { flag }),
        ...(isRecord(raw.budget) && { budget: checkBudgetOf(raw.budget) }),
      };
    });
}

/**
 * Takes decimals sent as text, so "104.5" becomes 104.5. The percentage stays null when unknown,
 * while a missing overrun or addition counts as 0.
 */
function checkBudgetOf(raw: JsonRecord) {
  const line = textOf(raw.line);
  return {
    level: textOf(raw.level),
    pctAfter: decimalOf(raw.pct_after),
    overByMinor: decimalOf(raw.over_by_minor) ?? 0,
    addsMinor: decimalOf(raw.adds_minor) ?? 0,
    funding: textOf(raw.funding),
    ...(line !== null && { line }),
  };
}

/** The charterer's advance behind a bill. */
export function billApaOf(apa: unknown) {
  const raw = record(apa);
  const period = record(raw.period);
  const id = textOf(period.id);
  // The period's id is what makes an advance. Without it the answer is null, even when a statement
  // was sent.
  if (!id) return null;
  // Charter, statement and acknowledgement are each read on their own, so the period can stand
  // without them. An acknowledgement whose way is neither manual nor link is taken as link.
  return {
    period: { id, name: textOf(period.name), startsOn: textOf(period.starts_on), endsOn: textOf(period.ends_on) },
    charter: blockOf(raw.charter, (charter) => ({
      id: typeof charter.id === 'number' ? charter.id : null,
      number: textOf(charter.number),
    })),
    statement: blockOf(raw.statement, apaStatementOf),
    acknowledged: blockOf(raw.acknowledged, (acknowledged) => ({
      at: textOf(acknowledged.at),
      how: oneOf(acknowledged.how, ['manual', 'link']) ?? 'link',
      by: textOf(acknowledged.by_label),
      note: textOf(acknowledged.note),
    })),
  };
}

/**
 * The sequence uses a falsy test, so 0 becomes 1 as well as a missing value. The first five sums
 * fall back to 0, but leftovers and the amount due back stay null, so "not told" remains distinct
 * from "nothing".
 */
function apaStatementOf(raw: JsonRecord) {
  return {
    seq: wholeOf(raw.seq) || 1,
    sentAt: textOf(raw.sent_at),
    sentBy: textOf(raw.sent_by_label),
    receivedMinor: wholeOf(raw.received_minor) ?? 0,
    topupsMinor: wholeOf(raw.topups_minor) ?? 0,
    spentMinor: wholeOf(raw.spent_minor) ?? 0,
    holdbackMinor: wholeOf(raw.holdback_minor) ?? 0,
    refundMinor: wholeOf(raw.refund_minor) ?? 0,
    doc: textOf(raw.doc),
    leftoversMinor: wholeOf(raw.leftovers_minor),
    dueBackMinor: wholeOf(raw.due_back_minor),
    holdbackFor: textOf(raw.holdback_for),
  };
}
