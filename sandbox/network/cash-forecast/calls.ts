/** Funding requests. One that is sent is collected by a payment request, and is paid by bank lines with its reference. */
import { randomUUID } from 'node:crypto';
import { type CashCall, type CashTopUp, callFor, isOpenCall } from '#shared/cash/forecast';
import { getOrCreate } from '#shared/collections';
import { docQzid } from '#shared/doc-qzid';
import { hundredthsToMinor, toCents } from '#shared/money';
import { type JsonRecord, numberOr, record, text } from '#shared/values';
import type { Bills } from '../bills/bills';
import type { Actor, Budgets } from '../budget/budgets';
import { hashHex } from '../crypto';
import { ACTIVE, newReference, type PaymentRequests } from '../payreqs/requests';
import { refuse } from '../refusals';
import type { Vaults } from '../vault/routes';
import { horizonOf } from './forecast';
import { paperName, paperOf } from './paper';

/**
 * The refusal code for a request that is no longer in a state that allows the step.
 */
const MOVED_ON = 2912;

export interface Desk {
  budgets: Budgets;
  vault: Vaults;
  bills: Bills;
  payreqs: PaymentRequests;
}

export type Draft = Pick<CashCall, 'amount_minor' | 'due_on'> &
  Partial<Pick<CashCall, 'breakdown' | 'floor_minor' | 'low_minor' | 'forecast_sha' | 'account'>> & {
    topup?: Partial<CashTopUp>;
  };

export class FundingRequests {
  readonly #desk: Desk;
  /**
   * Obtained from the network under a fixed key, and not created by this class itself.
   */
  readonly #byCompany: Map<string, CashCall[]>;

  constructor(desk: Desk) {
    const { network } = desk.budgets;
    this.#desk = desk;
    this.#byCompany = network.keep('network.cashcalls', () => new Map());
    // Each bank line written to the log is tried against the company's requests, so payments are
    // matched without anyone calling `receive`.
    network.log.listeners.push(({ entry, state, call }) => {
      if (entry.type === 'txn') this.#match(call.company.uid, entry.object, record(state.data));
    });
  }

  /** In the order in which they were drafted. */
  of(companyUid: string): CashCall[] {
    return getOrCreate(this.#byCompany, companyUid, () => []);
  }

  paymentRequest(companyUid: string, call: CashCall) {
    // A request that wasn't sent has null here and finds nothing.
    return this.#desk.payreqs.of(companyUid).find(({ id }) => id === call.request);
  }

  /** A top-up has one request, however often its draft arrives. */
  async draft(companyUid: string, draft: Draft, by: Actor): Promise<CashCall> {
    const held = callFor(draft, this.of(companyUid));
    if (held) return held;
    const { amount_minor, due_on, topup = {} } = draft;
    const call: CashCall = {
      id: `qz:rec:${hashHex(randomUUID())}`,
      state: 'drafted',
      rev: 0,
      amount_minor,
      currency: horizonOf(this.#desk.budgets, companyUid).currency,
      due_on,
      ask_by: topup.ask_by ?? null,
      received_minor: 0,
      left_minor: amount_minor,
      received: [],
      reference: null,
      request: null,
      number: null,
      pdf: null,
      to: this.#ownerOf(companyUid),
      covers: topup.covers ?? null,
      confidence: topup.confidence ?? null,
      why: topup.why ?? [],
      next_year: topup.next_year ?? null,
      breakdown: draft.breakdown ?? [],
      working: topup.working ?? null,
      floor_minor: draft.floor_minor ?? null,
      low_minor: draft.low_minor ?? null,
      forecast_sha: draft.forecast_sha ?? null,
      drafted: this.#stamp(by),
      sent: null,
      cancelled: null,
      account: draft.account ?? null,
      pay: null,
    };
    // Added to the list before the first `await`, so that the same draft arriving while the paper
    // is being made finds this one.
    this.of(companyUid).push(call);
    await this.#file(companyUid, call);
    // There is nothing to change, but this raises `rev` from 0 to 1 and writes the draft to the
    // log.
    this.#change(companyUid, call, {});
    return call;
  }

  /** An owner without a personal account is reached only at the address in `mail`. */
  async send(companyUid: string, call: CashCall, by: Actor, mail?: { email: string; name: string | null }) {
    if (call.state !== 'drafted') refuse(409, MOVED_ON, '');
    // Looked up again and not taken from the draft, as the owner may have changed or gained a
    // personal account since.
    const owner = this.#ownerOf(companyUid);
    // A given address wins over the owner's account: the request is then not linked to any
    // account.
    const to = mail ? { tolvik_uid: null, email: mail.email, name: mail.name ?? owner.name, linked: false } : owner;
    if (!to.linked && !to.email) refuse(422, 2889, 'Say who the funding request goes to: give an e-mail address.');
    const amount = String(hundredthsToMinor(call.amount_minor, call.currency));
    const asked = { amount, currency: call.currency, due: call.due_on };
    const reference = newReference();
    // A copy, so that `call` stays a draft until the paper and the payment request exist. If
    // either step fails, it can be sent again.
    const sent: CashCall = { ...call, state: 'sent', to, reference, sent: this.#stamp(by) };
    await this.#file(companyUid, sent);
    // Checked a second time because the request may have been sent or cancelled during the `await`
    // above. Nothing below waits, so no second payment request can slip in between.
    if (call.state !== 'drafted') refuse(409, MOVED_ON, '');
    const docs = sent.pdf?.sha256 ? [this.#fileOf(companyUid, sent.pdf.sha256, sent.pdf.name)] : [];
    // The payment request shares the id and the reference, and the reference is what later ties a
    // bank line to this call.
    const request = this.#desk.payreqs.create(companyUid, { ...asked, to_uid: to.tolvik_uid ?? undefined }, by, docs, {
      id: call.id,
      reference,
    });
    this.#change(companyUid, call, { ...sent, request: request.id });
    return { reference, pay_link: request.fields.url };
  }

  /** Not while the owner's payment is on its way. */
  cancel(companyUid: string, call: CashCall, by: Actor, reason: string): void {
    const request = this.paymentRequest(companyUid, call);
    // On its way means that the bill is being paid, or that the payment request says paid while no
    // bank line has been matched yet.
    const isOnItsWay =
      this.#billOf(companyUid, call)?.state === 'paying' || (request?.state === 'paid' && call.state === 'sent');
    if (isOnItsWay || !(call.state === 'drafted' || isOpenCall(call))) refuse(409, MOVED_ON, '');
    // A payment request that is no longer active is left as it is.
    if (request && ACTIVE.includes(request.state)) this.#desk.payreqs.cancel(request);
    const { received_minor } = call;
    // What was still unpaid is kept in the record of the cancelling, while the call itself goes to
    // 0. For a draft the record says 0, since nothing was ever asked.
    const cancelled = { ...this.#stamp(by), reason, received_minor, left_minor: call.sent ? call.left_minor : 0 };
    this.#change(companyUid, call, { state: 'cancelled', left_minor: 0, cancelled });
  }

  /** The owner's bill follows: it asks for the rest, or is paid. */
  receive(companyUid: string, call: CashCall, receipt: CashCall['received'][number]): void {
    const { bills, payreqs, budgets } = this.#desk;
    const received_minor = call.received_minor + receipt.minor;
    // Never below zero when too much is paid. Of 100000 asked, 40000 leaves 60000 and the state
    // `part_paid`. A further 70000 makes 110000 received, 0 left and the state `received`.
    const left_minor = Math.max(0, call.amount_minor - received_minor);
    const state = left_minor > 0 ? 'part_paid' : 'received';
    this.#change(companyUid, call, { state, received_minor, left_minor, received: [...call.received, receipt] });

    const at = budgets.network.nowIso();
    const bill = this.#billOf(companyUid, call);
    // A bill that is paid or being paid is not touched, so a payment already under way keeps its
    // amount.
    if (bill && bill.state !== 'paid' && bill.state !== 'paying') {
      if (left_minor > 0) bill.body.money.amount = String(left_minor);
      else bill.body.payment = { method: 'bank', paid_at: at };
      // A part payment is recorded as an edit and leaves the bill in its state. Only the last one
      // moves it to `paid`.
      bills.move(bill, left_minor > 0 ? 'edited' : 'paid', left_minor > 0 ? bill.state : 'paid', null);
    }
    const request = this.paymentRequest(companyUid, call);
    if (request && left_minor === 0) payreqs.move(request, 'settled', { settled: { at, txn: receipt.txn } });
  }

  #match(companyUid: string, txn: string, line: JsonRecord): void {
    const words = `${text(line.reference)} ${text(line.narrative)}`.toUpperCase();
    // Drafts have no reference yet and are passed over.
    const call = this.of(companyUid).find(({ reference }) => reference && words.includes(reference));
    const isMoneyIn = line.direction === 'in' && line.currency === call?.currency;
    // A bank line may be written to the log more than once, for instance after an edit. Its id
    // among the receipts shows that it was counted already.
    if (!call || !isMoneyIn || !isOpenCall(call) || call.received.some((receipt) => receipt.txn === txn)) return;
    this.receive(companyUid, call, { minor: toCents(numberOr(line.amount, 0)), on: text(line.date), txn });
  }

  #billOf(companyUid: string, call: CashCall) {
    const bill = this.paymentRequest(companyUid, call)?.bill;
    // The bill may belong to another company than the one asking, so it is looked up under the
    // company named in the link.
    return bill && this.#desk.bills.find(bill.companyUid, bill.id);
  }

  #ownerOf(companyUid: string): NonNullable<CashCall['to']> {
    const { directory } = this.#desk.budgets.network;
    const ownerOf = (uid: string) => directory.membersOf(uid).find(({ role }) => role === 'owner')?.personUid;
    const owner = ownerOf(companyUid);
    const personal = directory.companies
      .values()
      .find(({ uid, type }) => type === 'personal' && ownerOf(uid) === owner);
    const name = owner ? directory.person(owner).name : null;
    // `linked` says whether a personal account was found. The address is always null here, so
    // without an account `send` needs one from its caller.
    return { tolvik_uid: personal?.uid ?? null, email: null, name, linked: personal !== undefined };
  }

  #stamp({ uid, name }: Actor) {
    return { at: this.#desk.budgets.network.nowIso(), by: uid, name };
  }

  #fileOf(companyUid: string, sha256: string, name: string | null) {
    // A file that isn't in the vault is listed with 0 bytes.
    const bytes = this.#desk.vault.of(companyUid).blobs.get(sha256)?.bytes.length ?? 0;
    return { sha256, role: 'invoice', name, mime: 'application/pdf', bytes };
  }

  async #file(companyUid: string, call: CashCall): Promise<void> {
    const { name } = this.#desk.budgets.network.directory.company(companyUid);
    const sha256 = this.#desk.vault.putFile(companyUid, await paperOf(call, name));
    // Sets `pdf` on the object it is given, without a log entry. `send` passes its copy, so the
    // draft keeps its own paper until the change is applied.
    call.pdf = { doc: docQzid(sha256), name: paperName(call, name), sha256, draft: call.state === 'drafted' };
  }

  #change(companyUid: string, call: CashCall, changes: Partial<CashCall>): void {
    // `rev` goes up by one with each change, and the value comes from the call itself, so a `rev`
    // among the changes is ignored.
    Object.assign(call, changes, { rev: call.rev + 1 });
    const { state, amount_minor, currency, due_on, received_minor, reference } = call;
    // The log gets these fields only. The receipts, the paper and the breakdown stay in memory on
    // the call.
    const body = { state, amount_minor, currency, due_on, received_minor, reference };
    this.#desk.budgets.write(companyUid, 'rec.cashcall', call.id, { body });
  }
}
