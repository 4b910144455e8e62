/** Sales invoices from draft to paid. One that is sent asks for its money; a client on the service gets it as a bill. */
import { sumBy } from '#shared/collections';
import { addDays, daysBetween } from '#shared/days';
import { DETAIL_FIELDS, type InvoicePayment, type SalesInvoice } from '#shared/invoicing/records';
import { toCents } from '#shared/money';
import { isOneOf, type JsonRecord, numberOr, record, text } from '#shared/values';
import { type Actor, type Bill, OPEN } from '../bills/bills';
import { hashHex } from '../crypto';
import type { issuedInvoiceRoutes } from '../issued-invoices';
import { ACTIVE, type PaymentRequests, payeeOf } from '../payreqs/requests';
import { Books, type Office } from '../provisioning/books';
import { payIn } from '../provisioning/charters/closing';
import { refuse } from '../refusals';
import { paperOf } from './paper';
import { type Invoice, invoicingState, type NewInvoice } from './store';

/**
 * Refuses an action that the invoice's present state does not allow.
 */
const WRONG_STATE = 2922;
/**
 * Answered as a value when there is no account to be paid on, not thrown: the invoice counts as
 * sent all the same.
 */
const NO_ACCOUNT = 2706;

export interface Desk {
  office: Office;
  payreqs: PaymentRequests;
  issued: ReturnType<typeof issuedInvoiceRoutes>;
}

/**
 * Totals are worked out from the lines whenever they are needed and never stored, so they cannot
 * drift apart from them.
 */
export function totalOf({ lines }: Pick<Invoice, 'lines'>): number {
  return sumBy(lines, ({ amount_minor, tax_minor }) => amount_minor + tax_minor);
}

function paidOf({ payments }: Invoice): number {
  return sumBy(payments, ({ amount_minor }) => amount_minor);
}

/**
 * A total of 12000 with 5000 paid leaves 7000. A cancelled invoice owes nothing, whatever its
 * lines say.
 */
export function dueOf(invoice: Invoice): number {
  return invoice.cancelled ? 0 : totalOf(invoice) - paidOf(invoice);
}

/**
 * The invoices live in the network's store and are changed in place. Money comes in by four ways:
 * entered by hand, through the pay link, from a bank line, or with the client's paid bill. All of
 * them end in `#receive`, which keeps the invoice, the client's bill and the pay request in step.
 */
export class Invoices {
  readonly desk: Desk;
  readonly #state: ReturnType<typeof invoicingState>;

  /**
   * Each instance adds its own listeners to the bills and the log and never takes them off. A
   * second one over the same office would handle every event again.
   */
  constructor(desk: Desk) {
    this.desk = desk;
    this.#state = invoicingState(desk.office.network);
    desk.office.bills.listeners.push((bill) => this.#follow(bill));
    desk.office.network.log.listeners.push(({ entry, state, call }) => {
      if (entry.type === 'txn') this.#match(call.company.uid, record(state.data));
    });
  }

  /** Newest first. */
  of(companyUid: string): Invoice[] {
    // A map keeps the order in which entries were added, so reversing it puts the newest first.
    return [...this.#state.invoices.values()].filter((invoice) => invoice.companyUid === companyUid).reverse();
  }

  find(companyUid: string, id: number): Invoice {
    const invoice = this.#state.invoices.get(id);
    // Another company's invoice is answered just like one that does not exist.
    return invoice?.companyUid === companyUid ? invoice : refuse(404, null, 'No such invoice.');
  }

  nextNumber(companyUid: string): string {
    const prefix = this.desk.office.network.directory.company(companyUid).name.slice(0, 3).toUpperCase();
    // With seven numbers used, a company called Example gets EXA-0008. Numbers above 9999 simply
    // grow longer. This only reads the counter; `draft` raises it.
    return `${prefix}-${String((this.#state.lastNumbers.get(companyUid) ?? 0) + 1).padStart(4, '0')}`;
  }

  /** `made` is only asked for when the key is new. */
  draft(companyUid: string, draftKey: string | null, by: Actor, made: () => NewInvoice) {
    // Without a key nothing is looked up, so each such call makes a new draft.
    const held = draftKey && this.of(companyUid).find((invoice) => invoice.draftKey === draftKey);
    if (held) return { invoice: held, existing: true };
    // This may refuse, so it runs before any counter is raised: a refused draft uses up neither an
    // id nor a number.
    const content = made();
    const number = this.nextNumber(companyUid);
    const stamps = { created: this.#act(by), sent: null, updatedAt: this.#now() };
    const invoice: Invoice = {
      ...{ id: ++this.#state.lastId, companyUid, draftKey, number, ...content, ...stamps },
      ...{ payments: [], cancelled: false, request: null },
    };
    // The counter is kept apart from the invoices, so deleting a draft does not free its number
    // for the next.
    this.#state.lastNumbers.set(companyUid, (this.#state.lastNumbers.get(companyUid) ?? 0) + 1);
    this.#state.invoices.set(invoice.id, invoice);
    return { invoice, existing: false };
  }

  /** Sent again, it asks for its money if it could not do so before. */
  async send(invoice: Invoice, by: Actor): Promise<{ existing: boolean; request_error: number | null }> {
    if (invoice.cancelled) refuse(409, WRONG_STATE, '');
    const existing = invoice.sent !== null;
    if (!existing) {
      // A draft that lay for a while is dated today and keeps its term: issued 1 October, due 31
      // October and sent on the 5th, it becomes 5 October and 4 November. An issue day still to
      // come stays as it is.
      const late = Math.max(0, daysBetween(invoice.issueDate, this.#today(invoice)));
      const [issueDate, dueDate] = [invoice.issueDate, invoice.dueDate].map((day) => addDays(day, late));
      Object.assign(invoice, { issueDate, dueDate, sent: this.#act(by) });
      this.#touch(invoice);
    }
    // By now the invoice is marked as sent, and it stays so when asking fails. The request is then
    // still null, which lets the next call try again. With nothing due there is nothing to ask
    // for.
    const request_error = invoice.request || dueOf(invoice) === 0 ? null : await this.#ask(invoice, by);
    return { existing, request_error };
  }

  record(invoice: Invoice, payment: Omit<InvoicePayment, 'at' | 'tolvik'>): { existing: boolean } {
    const isSame = ({ amount_minor, paid_on, reference }: InvoicePayment) =>
      amount_minor === payment.amount_minor && paid_on === payment.paid_on && reference === payment.reference;
    // Comes before the checks on state and amount, so that repeating the payment that settled an
    // invoice is answered as known and not refused as too much.
    if (invoice.payments.some(isSame)) return { existing: true };
    if (!invoice.sent || invoice.cancelled) refuse(409, WRONG_STATE, '');
    const due_minor = dueOf(invoice);
    // More than is due is refused, and the answer carries the amount that would still fit.
    if (payment.amount_minor > due_minor) refuse(422, 2924, '', { error: { details: { due_minor } } });
    // While the client's bill is being paid, the money will arrive through `#follow`; a payment
    // entered now would count it twice.
    if (this.#billOf(invoice)?.state === 'paying') refuse(409, WRONG_STATE, 'The client is paying it just now.');
    this.#receive(invoice, { ...payment, at: this.#now(), tolvik: false });
    return { existing: false };
  }

  /** The client follows the pay link, and pays what is due. */
  payByLink(invoice: Invoice): void {
    const request = this.#requestOf(invoice);
    const [amount_minor, at] = [dueOf(invoice), this.#now()];
    if (!request || amount_minor === 0) throw new Error(`Nothing is asked for ${invoice.number}.`);
    this.#receive(invoice, this.#ownPayment(invoice, amount_minor, at));
  }

  cancel(invoice: Invoice, by: Actor, reason: string | null): { existing: boolean } {
    if (invoice.cancelled) return { existing: true };
    const request = this.#requestOf(invoice);
    // Money that has come in, or is on its way by the bill or the request, rules out cancelling.
    const isOnItsWay = this.#billOf(invoice)?.state === 'paying' || request?.state === 'paid';
    if (paidOf(invoice) > 0 || isOnItsWay) refuse(409, WRONG_STATE, '');
    const line = [`Cancelled by ${by.name}`, reason, this.#now()].filter(Boolean).join(' · ');
    // The line goes under the existing note, and a missing reason leaves no empty part between the
    // dots.
    invoice.note = [invoice.note, line].filter(Boolean).join('\n');
    // Set before the request is cancelled and the client is told, since `stateOf` must say
    // "canceled" by then.
    invoice.cancelled = true;
    if (request && isOneOf(request.state, ACTIVE)) this.desk.payreqs.cancel(request);
    this.#touch(invoice);
    return { existing: false };
  }

  /** On the service's own page. What has been sent stays. */
  deleteDraft(invoice: Invoice): void {
    if (invoice.sent) refuse(409, WRONG_STATE, 'Only a draft can be deleted.');
    // Only the invoice goes. A draft has no request or bill yet, because those are made on
    // sending.
    this.#state.invoices.delete(invoice.id);
  }

  changeNote(invoice: Invoice, note: string | null): void {
    if (invoice.sent) refuse(409, WRONG_STATE, 'Only a draft can be changed.');
    invoice.note = note;
    this.#touch(invoice);
  }

  /**
   * The order of the tests matters. A cancelled invoice has nothing due and would otherwise read
   * as paid, and one that is late is overdue even if part of it is paid. On the due day itself it
   * is not overdue yet.
   */
  stateOf(invoice: Invoice): string {
    if (invoice.cancelled) return 'canceled';
    if (!invoice.sent) return 'draft';
    if (dueOf(invoice) === 0) return 'paid';
    if (invoice.dueDate < this.#today(invoice)) return 'overdue';
    return invoice.payments.length > 0 ? 'partial' : 'sent';
  }

  /** As it is sent. */
  detail(invoice: Invoice): SalesInvoice {
    const { id, number, currency, client, source, lines, payments, created } = invoice;
    // Both are looked up afresh, so the answer shows their present state and not the one at
    // sending.
    const [request, bill] = [this.#requestOf(invoice), this.#billOf(invoice)];
    const due_minor = dueOf(invoice);
    const fields = request?.fields;
    const { directory } = this.desk.office.network;
    // The time of payment is that of the last payment, once nothing is due; it stays null if
    // nothing was due without any payment, as on a cancelled invoice. The hash covers only the
    // number, the lines and the client, so neither a payment nor a new note changes it.
    return {
      ...{ id, number, state: this.stateOf(invoice), updated_at: invoice.updatedAt, currency },
      ...{ total_minor: totalOf(invoice), due_minor, paid_minor: paidOf(invoice) },
      sub_total_minor: sumBy(lines, ({ amount_minor }) => amount_minor),
      tax_minor: sumBy(lines, ({ tax_minor }) => tax_minor),
      ...{ issue_date: invoice.issueDate, due_date: invoice.dueDate, sent: invoice.sent !== null },
      paid_at: due_minor === 0 ? (payments.at(-1)?.at ?? null) : null,
      ...{ client, client_email: client.email ?? null },
      source: source && { type: source.type, label: source.label, order: source.order },
      request: request
        ? {
            request: request.id,
            reference: text(fields?.reference),
            qz_ref: text(fields?.qz_ref),
            pay_link: text(fields?.url),
            state: request.state,
          }
        : null,
      ...{ created, sent_act: invoice.sent, lines, payments, note: invoice.note },
      mirror: bill ? { company: directory.company(bill.companyUid).name, bill_state: bill.state } : null,
      hash: hashHex(JSON.stringify([number, lines, client])),
    };
  }

  row(invoice: Invoice): SalesInvoice {
    const whole = Object.entries(this.detail(invoice));
    // The cast is needed because the fields in DETAIL_FIELDS are gone, though the type still lists
    // them. Readers of a row must not count on them.
    return Object.fromEntries(whole.filter(([name]) => !isOneOf(name, DETAIL_FIELDS))) as unknown as SalesInvoice;
  }

  pdf(invoice: Invoice): Promise<Uint8Array> {
    const { name } = this.desk.office.network.directory.company(invoice.companyUid);
    return paperOf(this.detail(invoice), name);
  }

  #requestOf({ companyUid, request }: Invoice) {
    // The invoice holds only the id of its request; the request itself stays with the pay
    // requests.
    return request === null ? undefined : this.desk.payreqs.of(companyUid).find(({ id }) => id === request);
  }

  #billOf(invoice: Invoice): Bill | undefined {
    // The bill is reached through the request, so an invoice that has not asked for its money has
    // no bill either.
    const bill = this.#requestOf(invoice)?.bill;
    return bill && this.desk.office.bills.find(bill.companyUid, bill.id);
  }

  /** Answers the code for which nothing could be asked. */
  async #ask(invoice: Invoice, by: Actor): Promise<number | null> {
    const { office, payreqs, issued } = this.desk;
    const { companyUid, number, currency, client, issueDate, dueDate: due } = invoice;
    if (!payeeOf(office.network, companyUid, currency)) return NO_ACCOUNT;
    const terms = { amount: String(dueOf(invoice)), currency, due, reference: number };
    const request = payreqs.create(companyUid, { ...terms, to_uid: client.tolvik_uid ?? undefined }, by);
    // Must be set before the paper is made: `detail` finds the request by this id, and without it
    // the paper would get no reference or pay link. `#billOf` below needs it too.
    invoice.request = request.id;

    const pdf = await this.pdf(invoice);
    const file = { role: 'invoice', name: `${number}.pdf`, mime: 'application/pdf', bytes: pdf.length };
    const docs = [{ ...file, sha256: office.vault.putFile(companyUid, pdf) }];
    Object.assign(request.fields, { docs, invoice_id: invoice.id });
    const bill = this.#billOf(invoice);
    if (bill && client.tolvik_uid) {
      // The client gets the file in its own vault as well, since its bill names the same document.
      office.vault.putFile(client.tolvik_uid, pdf);
      // Amounts here are in minor units, while the issued invoice takes them divided by 100: 12345
      // is passed as 123.45.
      const total = totalOf(invoice);
      issued.issue({
        ...{
          number,
          issuerUid: companyUid,
          clientUid: client.tolvik_uid,
          issueDate,
          total: total / 100,
          currency,
          pdf,
        },
      });
      const order = invoice.source?.order?.order;
      // The bill gets its number, documents, order and mirror before it is moved, so whoever hears
      // of the move finds it complete. The move keeps the state it had.
      Object.assign(bill.body.money, { invoice_number: number, issue_date: issueDate });
      Object.assign(bill, { docs, body: { ...bill.body, ...(order && { budget: { order } }) } });
      this.#tellClient(invoice);
      office.bills.move(bill, 'read', bill.state, null);
    }
    this.#touch(invoice);
    return null;
  }

  #ownPayment(invoice: Invoice, amount_minor: number, at: string): InvoicePayment {
    const reference = text(this.#requestOf(invoice)?.fields.qz_ref);
    // The moment is turned into a day by the books of the issuer, not of the client.
    const paid_on = new Books(this.desk.office, invoice.companyUid).dayOf(at);
    return { amount_minor, paid_on, at, by_label: null, gateway: 'Tolvik', reference, tolvik: true };
  }

  /** The client's bill asks for the rest, or is paid. */
  #receive(invoice: Invoice, payment: InvoicePayment): void {
    // Added first, because everything below works with what is left. A bill moved to paid may come
    // back through `#follow`, which then finds nothing due and does not record the money again.
    invoice.payments.push(payment);
    this.#touch(invoice);
    const { office, payreqs } = this.desk;
    const [left, at] = [dueOf(invoice), this.#now()];
    const [request, bill] = [this.#requestOf(invoice), this.#billOf(invoice)];
    // A bill that is no longer open, such as one whose own payment brought us here, is left alone.
    if (bill && isOneOf(bill.state, OPEN)) {
      // After 5000 of 12000 the bill asks for 7000 and keeps its state; after the rest it is paid,
      // marked as settled outside the service.
      if (left > 0) bill.body.money.amount = String(left);
      else bill.body.payment = { method: 'outside', paid_at: at };
      office.bills.move(bill, left > 0 ? 'edited' : 'paid', left > 0 ? bill.state : 'paid', null);
    }
    // A part payment leaves the request as it was; only the last one settles it.
    if (request && left === 0) payreqs.move(request, 'settled', { settled: { at, txn: null } });
    const { source, number, companyUid } = invoice;
    // Each payment of a top-up goes into the charter's advance by its own amount, so a part
    // payment counts there at once.
    if (source?.type === 'apa_topup' && source.period) {
      const { amount_minor: minor, paid_on: on, reference } = payment;
      payIn(new Books(office, companyUid), source.period, { minor, on, number, reference }, 'topups');
    }
  }

  /** A bank line with the pay request's reference pays the invoice. Devices may send a line again. */
  #match(companyUid: string, line: JsonRecord): void {
    // Banks may put the reference in either field and in any case, so both are joined and raised
    // to capitals: "qz-1a2b3c" is found as QZ-1A2B3C. Only the first reference in the text is
    // used.
    const words = `${text(line.reference)} ${text(line.narrative)}`.toUpperCase();
    const [reference] = /QZ-[0-9A-F]{6}/.exec(words) ?? [];
    if (!reference || line.direction !== 'in') return;
    const invoice = this.of(companyUid).find((each) => this.#requestOf(each)?.fields.qz_ref === reference);
    // A bill that is being paid in the service is left to `#follow`.
    if (!invoice || line.currency !== invoice.currency || this.#billOf(invoice)?.state === 'paying') return;
    const [amount_minor, paid_on] = [toCents(numberOr(line.amount, 0)), text(line.date)];
    // The same amount on the same day counts as the same payment, whatever its reference, so a
    // payment already entered by hand is not added again from the bank.
    const isKnown = invoice.payments.some((each) => each.amount_minor === amount_minor && each.paid_on === paid_on);
    // A line for more than is due is passed over whole, not cut down: 6000 against 5000 due
    // changes nothing.
    if (isKnown || amount_minor <= 0 || amount_minor > dueOf(invoice)) return;
    // The bank's date replaces the day on which the line happened to arrive.
    this.#receive(invoice, { ...this.#ownPayment(invoice, amount_minor, this.#now()), paid_on });
  }

  #follow(bill: Bill): void {
    // The bill names the request with its prefix, the invoice without it.
    const request = bill.body.source.payreq?.replace('qz:rec:', '');
    // Searches the invoices of all companies, since the bill belongs to the client and not to the
    // issuer.
    const invoice = request && this.#state.invoices.values().find((each) => each.request === request);
    if (!invoice) return;
    const left = dueOf(invoice);
    const at = bill.body.payment?.paid_at ?? this.#now();
    // A paid bill settles whatever is still due. If nothing is, or the bill has merely changed
    // state, only the time and the mirror are renewed.
    if (bill.state === 'paid' && left > 0) this.#receive(invoice, this.#ownPayment(invoice, left, at));
    else this.#touch(invoice);
  }

  #touch(invoice: Invoice): void {
    // Comes before the client is told, because the mirror copies this time.
    invoice.updatedAt = this.#now();
    this.#tellClient(invoice);
  }

  /** The client's bill says how its issuer sees it. */
  #tellClient(invoice: Invoice): void {
    const bill = this.#billOf(invoice);
    const state = this.stateOf(invoice);
    // The client does not see "overdue": it reads "partial" if anything has been paid and "sent"
    // if not.
    const issuer_status = state === 'overdue' ? (invoice.payments.length > 0 ? 'partial' : 'sent') : state;
    const { companyUid: issuer_uid, updatedAt: at } = invoice;
    if (bill) bill.body.mirror = { issuer_uid, invoice_id: String(invoice.id), issuer_status, at };
  }

  #act({ name }: Actor) {
    return { at: this.#now(), by_label: name };
  }

  #now(): string {
    return this.desk.office.network.nowIso();
  }

  #today({ companyUid }: Invoice): string {
    return new Books(this.desk.office, companyUid).today();
  }
}
