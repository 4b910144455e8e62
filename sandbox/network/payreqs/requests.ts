/** Payment requests. One that is sent to another company becomes a bill there, and then follows that bill. */
import { randomBytes, randomUUID } from 'node:crypto';
import { SITE } from '#shared/addresses';
import type { BillState } from '#shared/bills/vocabulary';
import { DAY_MS } from '#shared/days';
import { minorToHundredths } from '#shared/money';
import type { PayreqBody } from '#shared/payment-requests/new-request';
import type { PayreqState } from '#shared/payment-requests/records';
import type { JsonRecord } from '#shared/values';
import type { Actor, Bill, BillFile, Bills } from '../bills/bills';
import type { Network } from '../network';
import { publishedEntry } from '../pay-directory';
import { refuse } from '../refusals';
import type { Vaults } from '../vault/routes';

const LIFE_MS = 30 * DAY_MS;
/** The maker vouches for accounts at its own bank. */
const OWN_BANK_IBAN = /^MT\d\dTLVK/;

/**
 * A bill in a state that is not listed leaves its request as it is.
 */
const STATE_OF_BILL: Partial<Record<BillState, PayreqState>> = {
  approved: 'claimed',
  paying: 'claimed',
  paid: 'paid',
  denied: 'declined',
};

/**
 * The states in which a request can still be cancelled, and what the list's "active" filter means.
 */
export const ACTIVE: readonly PayreqState[] = ['open', 'claimed'];

export interface PaymentRequest {
  id: string;
  companyUid: string;
  state: PayreqState;
  /**
   * Goes up by one with each `move`. Creation makes one too, so a new request is handed out with
   * 1.
   */
  rev: number;
  createdBy: Actor;
  /** The bill that it became in the payer's To Pay. */
  bill?: Pick<Bill, 'companyUid' | 'id'>;
  /** The rest, in the form in which it is sent. */
  fields: JsonRecord;
}

type Payee = NonNullable<ReturnType<typeof payeeOf>>;

/** The company's published account, one in the currency where it has one. Null until it has published any. */
export function payeeOf(network: Network, companyUid: string, currency = 'EUR') {
  const entry = publishedEntry(network, companyUid);
  // Falls back to the first published account: asked for USD with only a EUR account published, it
  // answers the EUR one.
  const account = entry?.accounts.find((each) => each.currency === currency) ?? entry?.accounts[0];
  if (!entry || !account) return null;
  const { iban, bic, bank_name } = account;
  const { name } = network.directory.company(companyUid);
  const assurance = OWN_BANK_IBAN.test(iban) ? 'strong' : 'published';
  return { name, holder: entry.holderName, iban, bic, bank_name, assurance };
}

/** The content of a SEPA credit transfer's QR code. */
export function epcOf({ bic, holder, iban }: Payee, cents?: string, reference = ''): string {
  // The amount comes in cents and is written in euros, "1250" as "EUR12.50". Without one the line
  // stays empty, which leaves the sum to the payer.
  const amount = cents ? `EUR${(Number(cents) / 100).toFixed(2)}` : '';
  // Readers tell the fields by their line, so an empty one in the middle must keep its place. Only
  // those at the end are trimmed: with neither amount nor reference, the text ends at the IBAN.
  return ['BCD', '002', '1', 'SCT', bic ?? '', holder, iban, amount, '', '', reference].join('\n').trimEnd();
}

export function newReference(): string {
  // Three random bytes make six hex digits, as in QZ-0A1B2C.
  return `QZ-${randomBytes(3).toString('hex').toUpperCase()}`;
}

export class PaymentRequests {
  readonly #network: Network;
  readonly #vaults: Vaults;
  readonly #bills: Bills;
  readonly #requests: Map<string, PaymentRequest>;

  constructor(network: Network, vaults: Vaults, bills: Bills) {
    this.#network = network;
    this.#vaults = vaults;
    this.#bills = bills;
    this.#requests = network.keep('network.payreqs', () => new Map());
    // Each instance adds a listener of its own, so one per network is enough. From here on,
    // changes to bills reach their requests through `#follow`.
    bills.listeners.push((bill) => this.#follow(bill));
  }

  /** Newest first. */
  of(companyUid: string): PaymentRequest[] {
    // The map keeps the order of creation. `filter` has made a new array, so reversing it does not
    // touch the store.
    return [...this.#requests.values()].filter((request) => request.companyUid === companyUid).reverse();
  }

  /** `collects` is the funding request that it collects, if any, whose paper already bears the reference. */
  create(
    companyUid: string,
    body: PayreqBody,
    by: Actor,
    docs: BillFile[] = [],
    collects?: { id: string; reference: string },
  ): PaymentRequest {
    const network = this.#network;
    const { amount, currency, due, to_uid } = body;
    // Both this and the payer's lookup refuse before anything is stored, so a failed request
    // leaves no trace.
    const payee = payeeOf(network, companyUid, currency) ?? refuse(409, 2706, '');
    const payer = to_uid && (network.directory.companies.get(to_uid) ?? refuse(404, 2704, 'No such company.'));
    const qz_ref = collects?.reference ?? newReference();
    // The company's own reference goes first: "INV-7" becomes "INV-7 QZ-0A1B2C". The payer's bill
    // and the QR code carry this same text.
    const reference = body.reference ? `${body.reference} ${qz_ref}` : qz_ref;
    // Spread into both the request and the payer's bill, so that each side can tell a funding
    // request. It is empty for an ordinary one.
    const funding = collects ? { purpose: 'funding', cashcall: collects.id } : {};
    const fields = {
      kind: 'request',
      ...funding,
      amount,
      currency,
      due,
      qz_ref,
      reference,
      own_reference: body.reference,
      payee,
      assurance: payee.assurance,
      url: `${SITE}p/${randomBytes(32).toString('base64url')}`,
      epc: currency === 'EUR' ? epcOf(payee, amount, reference) : null,
      docs,
      to: payer ? { company_uid: payer.uid, name: payer.name } : null,
      created_at: network.nowIso(),
      expires_at: new Date(network.now() + LIFE_MS).toISOString(),
    };
    const request: PaymentRequest = { id: randomUUID(), companyUid, state: 'open', rev: 0, createdBy: by, fields };
    this.#requests.set(request.id, request);
    // Already open, but this raises `rev` to 1, sets `updated_at` and writes the first log entry.
    this.move(request, 'open');
    if (!payer) return request;

    // The bill will name these files by hash in the payer's company, so they are copied from the
    // requester's vault into the payer's first.
    for (const { sha256 } of docs)
      this.#vaults.putFile(payer.uid, this.#vaults.of(companyUid).blobs.get(sha256)?.bytes ?? '');
    // The bill belongs to the payer, and its payee names the requesting company. The locks mark
    // payee and amount as fixed by the request.
    const bill = this.#bills.create(
      payer.uid,
      {
        source: { channel: 'qr', payreq: `qz:rec:${request.id}` },
        payee: { name: payee.holder, iban: payee.iban, bic: payee.bic, tolvik_uid: companyUid },
        money: { amount: amount && String(minorToHundredths(Number(amount), currency)), currency, due, reference },
        lock: { payee: true, amount: true },
        payreq: { requester: payee.name, qz_ref, assurance: payee.assurance, kind: 'request', ...funding },
        docs: [...docs],
      },
      null,
    );
    this.#bills.move(bill, 'requested', 'to_review', null);
    // Set after the bill's first move. `#follow` finds a request by this link, so nothing that
    // happens to the bill earlier can change the request.
    request.bill = { companyUid: payer.uid, id: bill.id };
    return request;
  }

  /** Also for a test to play a payer who scanned the code. `fields` are in the form in which they are sent. */
  move(request: PaymentRequest, state: PayreqState, fields: JsonRecord = {}): void {
    // Does not check whether the step makes sense from the present state; `cancel` and `#follow`
    // do that before they call.
    Object.assign(request, { state, rev: request.rev + 1 });
    Object.assign(request.fields, fields, { updated_at: this.#network.nowIso() });
    const object = `qz:rec:${request.id}`;
    this.#network.log.write(request.companyUid, { type: 'rec.payreq', object, state: { body: { state } } });
  }

  cancel(request: PaymentRequest): void {
    const bill = request.bill && this.#bills.find(request.bill.companyUid, request.bill.id);
    // A claimed request is still active, but once its bill is being paid it is too late to cancel.
    // A request without a bill depends on its own state alone.
    if (!ACTIVE.includes(request.state) || bill?.state === 'paying') refuse(409, 2711, '');
    this.move(request, 'cancelled');
    // Comes after the request's own move. "withdrawn" is not in `STATE_OF_BILL`, so the bill's
    // change does not come back to the request.
    if (bill) this.#bills.move(bill, 'request_cancelled', 'withdrawn', null);
  }

  #follow({ id, state: billState, body }: Bill): void {
    const request = this.#requests.values().find(({ bill }) => bill?.id === id);
    const state = STATE_OF_BILL[billState];
    // Approved and paying both mean "claimed", so the second of them changes nothing and writes no
    // log entry. A settled request no longer follows its bill.
    if (!request || !state || state === request.state || request.state === 'settled') return;
    const at = this.#network.nowIso();
    // `claimed_at` keeps its first value: claimed at ten and paid at noon, it still says ten. A
    // bill that goes straight to paid gets the present time for both.
    this.move(request, state, {
      payer: request.fields.to,
      claimed_at: request.fields.claimed_at ?? at,
      paid: state === 'paid' ? { at, method: body.payment?.method } : null,
      declined: state === 'declined' ? { category: body.decision?.denied.category } : null,
    });
  }
}
