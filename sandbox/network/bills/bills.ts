/** The bills that the service holds. Each change is a new revision, announced in the company's log. */
import { randomUUID } from 'node:crypto';
import { type BillState, type BillVerdict, UNDECIDED_BILLS } from '#shared/bills/vocabulary';
import type { JsonRecord } from '#shared/values';
import { hashHex } from '../crypto';
import type { Network } from '../network';

export const IN_REVIEW: readonly BillState[] = ['to_review', 'needs_info'];
export const OPEN: readonly BillState[] = [...UNDECIDED_BILLS, 'approved', 'paying'];

type Fields<Name extends string> = Partial<Record<Name, string | null>>;

export interface Actor {
  uid: string;
  name: string;
}

export interface BillFile {
  sha256: string;
  role: string;
  name: string | null;
  mime: string | null;
  bytes: number;
}

export interface Review {
  ai?: {
    verdict: BillVerdict;
    checks: { check: string; verdict: BillVerdict; note: string }[];
    summary: string;
    at: string;
    cue?: string;
  };
  asked: { who: string; at: string; note: string | null }[];
  info_needed?: { what: string; from: string; at: string; to?: { kind: string; name?: string } };
}

/** In the form in which it is sent. Amounts are texts of hundredths. */
export interface BillBody {
  kind: string;
  note?: string | null;
  source: { channel: string; by?: string; mail?: { from: string; trust: 'unknown' | 'accepted' }; payreq?: string };
  payee: Fields<'name' | 'iban' | 'bic' | 'account_number' | 'country' | 'tolvik_uid'>;
  money: Fields<'amount' | 'currency' | 'due' | 'reference' | 'invoice_number' | 'issue_date'>;
  vat?: JsonRecord;
  budget?: JsonRecord;
  review: Review;
  lock?: { payee: boolean; amount: boolean };
  payreq?: Fields<'requester' | 'qz_ref' | 'assurance' | 'kind' | 'purpose'>;
  decision?: { denied: Fields<'by' | 'reason' | 'category' | 'at'> };
  withdrawn?: Fields<'by' | 'why' | 'at'>;
  payment?: Fields<'method' | 'pay' | 'from_account' | 'paid_at' | 'txn' | 'cash_move'>;
  filing?: { vat_run: string; period: string };
  /** The invoice of another company on the service that this bill mirrors, as its issuer sees it. */
  mirror?: Fields<'issuer_uid' | 'invoice_id' | 'issuer_status' | 'at'>;
}

export interface Bill {
  id: string;
  companyUid: string;
  state: BillState;
  rev: number;
  body: BillBody;
  docs: BillFile[];
  approvals: { by: Actor; at: string; fingerprint: string }[];
  history: JsonRecord[];
  /** Null for a bill that came by mail or as a request. */
  createdBy: Actor | null;
  createdAt: string;
  updatedAt: string;
  /** The payment order, while the bill is being paid. */
  order?: JsonRecord;
  /** The bank's own id of the transfer that paid it. */
  transferId?: string | null;
  /** For the refund of a charterer's advance: the charter and its statement, as they are sent. */
  apa?: JsonRecord;
  /** When its payee became known, for one who must wait a day to be paid. */
  payeeAddedAt?: string;
}

export interface BudgetFacts {
  line?: string;
  level?: string;
  pct_after?: number | null;
  over_by_minor?: number;
  adds_minor?: number;
  funding?: string;
}

export type NewBill = Pick<BillBody, 'source'> & Partial<BillBody> & { docs?: BillFile[] };

/** What an approval covers. */
export function fingerprintOf({ id, body: { payee, money } }: Bill): string {
  const account = payee.iban ?? payee.account_number;
  return hashHex([id, money.amount, money.currency, account, money.reference ?? money.invoice_number].join('|'));
}

export function isPayable({ body: { payee, money } }: Bill): boolean {
  return Number(money.amount) > 0 && Boolean(money.currency && (payee.iban ?? payee.account_number));
}

/** The day on which it counts. */
export function dayOf({ body, createdAt }: Bill): string {
  return body.money.issue_date ?? createdAt.slice(0, 10);
}

/** The whole bill as the log carries it, so that a device can count it without asking. */
function entryStateOf(bill: Bill): JsonRecord {
  const fingerprint = fingerprintOf(bill);
  return {
    ...bill.body,
    state: bill.state,
    rev: bill.rev,
    created_at: bill.createdAt,
    updated_at: bill.updatedAt,
    created_by: bill.createdBy && `qz:person:${bill.createdBy.uid}`,
    docs: bill.docs,
    approvals: bill.approvals.map((approval) => ({
      by: `qz:person:${approval.by.uid}`,
      by_label: approval.by.name,
      at: approval.at,
      fingerprint: approval.fingerprint,
      covers: approval.fingerprint === fingerprint,
    })),
  };
}

export class Bills {
  /** Told of each bill that has changed. */
  readonly listeners: ((bill: Bill) => void)[] = [];
  /** What a bill does to its order's budget line, as provisioning works it out. */
  readonly budgetChecks: ((bill: Bill) => BudgetFacts | null)[] = [];
  readonly #network: Network;
  readonly #bills: Map<string, Bill>;

  constructor(network: Network) {
    this.#network = network;
    this.#bills = network.keep('network.bills', () => new Map());
  }

  /** Newest first. These are the stored records: a test steers a bill by changing it. */
  of(companyUid: string): Bill[] {
    return [...this.#bills.values()].filter((bill) => bill.companyUid === companyUid).reverse();
  }

  find(companyUid: string, id: string): Bill | undefined {
    const bill = this.#bills.get(id);
    return bill?.companyUid === companyUid ? bill : undefined;
  }

  create(companyUid: string, { docs = [], ...body }: NewBill, by: Actor | null): Bill {
    const at = this.#network.nowIso();
    const bill: Bill = {
      id: randomUUID(),
      companyUid,
      state: 'received',
      rev: 0,
      body: { kind: 'invoice', payee: {}, money: {}, review: { asked: [] }, ...body },
      docs,
      approvals: [],
      history: [],
      createdBy: by,
      createdAt: at,
      updatedAt: at,
    };
    this.#bills.set(bill.id, bill);
    this.move(bill, 'received', 'received', by);
    return bill;
  }

  /** Ends every change of a bill, also one that leaves it in its state. */
  move(bill: Bill, action: string, to: BillState, by: Actor | null, note: string | null = null): void {
    const at = this.#network.nowIso();
    bill.history.push({ at, action, from: bill.rev > 0 ? bill.state : null, to, by_label: by?.name, note });
    Object.assign(bill, { state: to, rev: bill.rev + 1, updatedAt: at });
    const object = `qz:bill:${bill.id}`;
    this.#network.log.write(bill.companyUid, { type: 'bill', object, state: entryStateOf(bill), personUid: by?.uid });
    for (const listener of this.listeners) listener(bill);
  }
}
