import { docQzid } from '#shared/doc-qzid';
import { isOneOf, isRecord, type JsonRecord, list, oneOf, record } from '#shared/values';
import { billQzid } from '../provisioning/ids';
import { billApaOf, budgetOf, checksOf, moneyOf, payeeOf, recordIdOf, vatOf } from './blocks';
import { wrongIban } from './cautions';
import {
  ASKED_KINDS,
  type BillCan,
  CAN_KEYS,
  ISSUER,
  isBillId,
  MAIL_TRUSTS,
  PAYEE_TRUSTS,
  VERDICTS,
} from './vocabulary';
import { billStateOf, blockOf, drafterOf, flagOf, revisionOf, sentNumberOf, textOf } from './wire';

/** One bill in full. Unlike a row it always has every field; a missing block is null. */
export type BillDetail = NonNullable<ReturnType<typeof billDetailOf>>;
export type BillDoc = BillDetail['docs'][number];

const blocksIn = (value: unknown) => list(value).map(record);

type Written = Pick<BillDetail, 'can' | 'payable' | 'payee' | 'locked' | 'state'>;

/** Whether this person may write what was misread. The service asks anew for the approval of what they change. */
export function canCorrect({ can, locked, state }: Written): boolean {
  return can.edit && isOneOf(state, ['to_review', 'needs_info', 'approved']) && !(locked.payee && locked.amount);
}

/** Whether the bill cannot be paid until this person writes what is missing or wrong. */
export function canFillIn(bill: Written): boolean {
  if (!canCorrect(bill) || bill.state === 'approved') return false;
  return wrongIban(bill.payee.iban) ? !bill.locked.payee : !bill.payable;
}

/** Null for an answer without a bill id. */
export function billDetailOf(data: unknown) {
  const raw = record(data);
  if (!isBillId(raw.bill)) return null;
  const bill = raw.bill.toLowerCase();
  const body = record(raw.body);
  const lock = record(body.lock);
  return {
    bill,
    object: textOf(raw.object) ?? billQzid(bill),
    state: billStateOf(raw.state ?? body.state),
    rev: revisionOf(raw.rev ?? body.rev),
    /** An approval sends this back, and so covers exactly the bill that was shown. */
    fingerprint: textOf(raw.fingerprint),
    /** Whether the bill holds enough to be paid. */
    payable: flagOf(raw.payable),
    trust: oneOf(raw.trust, PAYEE_TRUSTS),
    kind: textOf(body.kind),
    note: textOf(body.note),
    payee: payeeOf(record(body.payee)),
    money: moneyOf(record(body.money)),
    vat: blockOf(body.vat, vatOf),
    ...originOf(body),
    ...reviewOf(record(body.review)),
    ...outcomeOf(body),
    docs: blocksIn(raw.docs).flatMap((doc) => docOf(doc) ?? []),
    approvals: blocksIn(raw.approvals).map(approvalOf),
    history: blocksIn(raw.history).map(historyEntryOf),
    createdBy: drafterOf(body.kind, raw.created_by),
    /** The signed-in person takes part as a guest, who can only give advice. */
    guest: flagOf(raw.guest),
    can: canOf(record(raw.can)),
    createdAt: textOf(raw.created_at),
    updatedAt: textOf(raw.updated_at),
    /** Whether the payee or the amount can no longer be changed. */
    locked: { payee: flagOf(lock.payee), amount: flagOf(lock.amount) },
    budget: blockOf(body.budget, budgetOf),
    poNumber: textOf(body.po_number),
    askTo: blockOf(raw.ask_to, askToOf),
    apa: billApaOf(raw.apa),
  };
}

/** How the bill reached To Pay. */
function originOf(body: JsonRecord) {
  const source = record(body.source);
  const mail = record(source.mail);
  const request = recordIdOf(source.payreq);
  // Only a locked payee is known to be the one who asked.
  const isRequest = request !== null && flagOf(record(body.lock).payee);
  const isMirror = isRecord(body.mirror) || isRecord(source.mirror);
  return {
    channel: textOf(source.channel) ?? 'api',
    sourceBy: textOf(source.by),
    mailTrust: oneOf(mail.trust, MAIL_TRUSTS),
    mailFrom: textOf(mail.from),
    payreq: isRequest ? paymentRequestOf(request, record(body.payreq)) : null,
    mirror: isMirror ? mirrorOf(record(body.mirror), record(source.mirror)) : null,
  };
}

function paymentRequestOf(request: string, raw: JsonRecord) {
  return {
    request,
    requester: textOf(raw.requester),
    qzRef: textOf(raw.qz_ref),
    assurance: oneOf(raw.assurance, ['strong', 'published', 'none']) ?? 'none',
    kind: textOf(raw.kind),
    ...(raw.purpose === 'funding' && { purpose: 'funding' as const }),
  };
}

/** The invoice of another company on the network that this bill mirrors. */
function mirrorOf(mirror: JsonRecord, source: JsonRecord) {
  return {
    issuerUid: textOf(mirror.issuer_uid) ?? textOf(source.company_uid),
    invoiceId: textOf(mirror.invoice_id) ?? textOf(source.invoice_id),
    issuerStatus: oneOf(mirror.issuer_status, ISSUER),
    at: textOf(mirror.at),
  };
}

function reviewOf(review: JsonRecord) {
  return {
    ai: blockOf(review.ai, (ai) => ({
      verdict: oneOf(ai.verdict, VERDICTS),
      checks: checksOf(ai.checks),
      summary: textOf(ai.summary),
      at: textOf(ai.at),
      /** "fill_in_by_hand" when the bill could not be read. */
      cue: textOf(ai.cue),
    })),
    asked: blocksIn(review.asked).map(({ who, at, note }) => ({
      who: textOf(who) ?? '',
      at: textOf(at),
      note: textOf(note),
    })),
    infoNeeded: blockOf(review.info_needed, ({ what, from, at }) => ({
      what: textOf(what) ?? '',
      from: textOf(from) ?? 'submitter',
      at: textOf(at),
    })),
    infoTo: blockOf(record(review.info_needed).to, ({ kind, name }) => ({ kind: textOf(kind), name: textOf(name) })),
  };
}

/** How the bill ended, if it has. */
function outcomeOf(body: JsonRecord) {
  return {
    denied: blockOf(record(body.decision).denied, ({ by, reason, at }) => ({
      by: textOf(by),
      reason: textOf(reason),
      at: textOf(at),
    })),
    withdrawn: blockOf(body.withdrawn, ({ by, why, at }) => ({ by: textOf(by), why: textOf(why), at: textOf(at) })),
    payment: blockOf(body.payment, (payment) => ({
      method: textOf(payment.method),
      pay: textOf(payment.pay),
      cashMove: textOf(payment.cash_move),
      txn: textOf(payment.txn),
      paidAt: textOf(payment.paid_at),
      fromAccount: textOf(payment.from_account),
    })),
    filing: blockOf(body.filing, (filing) => ({ vatRun: textOf(filing.vat_run), period: textOf(filing.period) })),
  };
}

function docOf(raw: JsonRecord) {
  const { sha256 } = raw;
  if (typeof sha256 !== 'string' || !/^[0-9a-f]{64}$/i.test(sha256)) return null;
  return {
    doc: textOf(raw.doc) ?? docQzid(sha256),
    sha256: sha256.toLowerCase(),
    role: textOf(raw.role) ?? 'other',
    name: textOf(raw.name),
    mime: textOf(raw.mime),
    bytes: sentNumberOf(raw.bytes),
  };
}

function approvalOf(raw: JsonRecord) {
  return {
    byLabel: textOf(raw.by_label) ?? 'Someone',
    isMe: flagOf(raw.is_me),
    at: textOf(raw.at),
    covers: flagOf(raw.covers),
    counts: flagOf(raw.counts),
  };
}

function historyEntryOf(raw: JsonRecord) {
  return {
    at: textOf(raw.at),
    action: textOf(raw.action) ?? '',
    from: textOf(raw.from),
    to: textOf(raw.to),
    byLabel: textOf(raw.by_label) ?? 'Tolvik',
    note: textOf(raw.note),
  };
}

function canOf(raw: JsonRecord): BillCan {
  // `fromEntries` forgets that every key is there.
  return Object.fromEntries(CAN_KEYS.map((key) => [key, flagOf(raw[key])])) as BillCan;
}

function askToOf(raw: JsonRecord) {
  const kind = oneOf(raw.kind, ASKED_KINDS);
  if (!kind) return null;
  return {
    kind,
    person: textOf(raw.person),
    name: textOf(raw.name) ?? 'Someone',
    company: blockOf(raw.company, ({ uid, name }) => ({ uid: textOf(uid), name: textOf(name) })),
    channel: textOf(raw.channel),
  };
}
