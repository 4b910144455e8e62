/** A company's To Pay as its board is given it: the bills with what this Mac knows around them, and the person's seat. */
import type { ConfirmationWay } from '#core/identity/payment-key';
import type { BillDetail } from '#shared/bills/detail';
import type { BillCan, BillState } from '#shared/bills/vocabulary';

export interface BudgetFacts {
  line: { code: string | null; name: string } | null;
  /** A person has put it on a charterer's advance. */
  isCharterers?: boolean;
  check: {
    level: string;
    pctAfter: number | null;
    overByMinor: number;
    addsMinor: number;
    /** The plan's, which may not be the bill's. */
    currency?: string;
  } | null;
}

/** The charterer's advance behind the refund of what is left of it. */
export interface ToPayApa {
  period: string;
  place: string | null;
  from: string;
  until: string;
  charterRef: string | null;
  receivedMinor: number;
  spentMinor: number;
  leftoversMinor: number;
  dueBackMinor: number;
  heldBackMinor: number;
  heldBackWhat: string | null;
  refundMinor: number;
  statementOn: string | null;
  sentAt: string | null;
  acknowledged: { by: string; company: string | null; at: string } | null;
}

export interface PayFromAccount {
  /** The bank of the company that holds it. */
  mc: number;
  number: string;
  label: string;
  iban: string | null;
  currency: string;
  balanceMinor: number | null;
  at: string;
  /** It holds the charterers' advances. */
  apa: boolean;
}

/** How an order belongs to a bill: by the supplier's own invoice, by a person's word, or as this Mac suggests. */
export type OrderLink = 'exact' | 'confirmed' | 'proposed';

export interface ToPayOrder {
  order: string;
  number: string | null;
  link: OrderLink;
  supplier: string | null;
  estMinor: number;
  currency: string;
  /** `apa` where a charterer's advance pays for it. */
  funding: string;
  forLabel: string | null;
  title: string | null;
  /** How many. */
  lines: number;
  sentAt: string | null;
  approvedAt: string | null;
  receivedAt: string | null;
  checkWords: string | null;
  requester: { uid: string; name: string; roleWords: string } | null;
  tolerance: { result: 'ok' | 'reapprove'; words: string } | null;
  creditWords: string | null;
  landedMinor: null;
  /** Among the orders to choose from: its bills stand for the whole of it. */
  billed?: boolean;
}

export interface ToPayBill {
  bill: string;
  state: BillState;
  rev: number;
  kind: string | null;
  channel: string;
  /** Of the bill as it is shown. An approval sends it back. */
  fingerprint: string | null;
  payee: string | null;
  country: string | null;
  onTolvik: boolean;
  invoice: string | null;
  poNumber: string | null;
  amountMinor: number;
  /** What is still owed of one that was paid, in part or whole. */
  restMinor?: number | null;
  currency: string;
  issueDate: string | null;
  receivedAt: string | null;
  due: string | null;
  reference: string | null;
  iban: string | null;
  /** The accounts to which the payee was paid until now. */
  accountsBefore?: readonly string[];
  /** Said of a paid bill whose money came back. */
  moneyBack?: string | null;
  mailFrom: string | null;
  mailTrust: BillDetail['mailTrust'];
  addedBy: { uid: string; name: string; isMe: boolean } | null;
  line: BudgetFacts['line'];
  check: BudgetFacts['check'];
  isCharterers?: BudgetFacts['isCharterers'];
  order: ToPayOrder | null;
  /** An order of its supplier's waits for a bill, and the person can still say whether it is this. */
  mayBeFromOrder?: boolean;
  /** Somebody said that it is from none, and may take that back. */
  saidWithoutOrder?: boolean;
  landed: string | null;
  issuerStatus: string | null;
  forWords: string | null;
  reinvoiced: { invoice: string | null; number: string | null } | null;
  locked: { through: string } | null;
  approvals: { by: string; isMe: boolean; at: string | null; via: ConfirmationWay | null }[];
  paid: {
    on: string | null;
    at: string | null;
    with: string | null;
    reference: string | null;
    byMe: boolean;
    byName: string | null;
    via: ConfirmationWay | null;
    /** When the bank's line for it was found. */
    matchedOn: string | null;
  } | null;
  from: 'apa' | 'operating';
  infoNeeded: { what: string; to: string | null; at: string | null } | null;
  denied: { by: string | null; reason: string | null; at: string | null } | null;
  withdrawnBy: 'tolvik' | 'person' | null;
  vatExempt: string | null;
  /** Why the AI review would not pay it as it is, such as an account that is not the payee's usual one. */
  warning?: string | null;
  apa: ToPayApa | null;
  can: BillCan;
  /** It lacks a payee or an amount, which this person may write. */
  canFillIn?: boolean;
  /** Its payee has an account number only, to which nothing can be paid from here. */
  withoutIban?: boolean;
  /** Something in it was perhaps misread, which this person may put right. */
  canCorrect?: boolean;
  askTo: {
    kind: NonNullable<BillDetail['askTo']>['kind'];
    person: string | null;
    name: string;
    company: string | null;
    channel: string | null;
  } | null;
  createdAt: string | null;
  /** From when its new payee can be paid. */
  payableAt?: string;
}

export interface ToPaySeat {
  company: string;
  companyKind: string;
  me: { uid: string | null; name: string; role: string | null; dept: string | null; lead: boolean };
  lockedThrough?: string | null;
  canPay: boolean;
  canApprove: boolean;
  payerName: string | null;
  /** Nobody of the company may pay, so what is approved is paid at the bank itself. */
  hasNoPayer?: true;
  approverName: string | null;
  approverRole: string | null;
  tz: string;
  now: string;
  readAt: string | null;
  /** The view is a kept one, or none could be read. */
  offline: boolean;
  mailAddress: string | null;
  keyVia: ConfirmationWay;
}

export interface ToPayView {
  ok: boolean;
  error: string | null;
  /** To Pay is not on for the company. */
  off: boolean;
  /** Null for somebody who is no member. */
  seat: ToPaySeat | null;
  open: ToPayBill[];
  paid: ToPayBill[];
  accounts: PayFromAccount[];
  /** There are more open bills than are listed. */
  more: boolean;
}

/** Money that the company has asked others for. */
export interface IncomingMoney {
  request: string;
  invoice: string | null;
  client: string | null;
  order: null;
  orderFor: null;
  approvedAt: null;
  issued: string | null;
  due: string | null;
  qzRef: string | null;
  amountMinor: number;
  currency: string;
  state: string;
  paidAt: string | null;
}
