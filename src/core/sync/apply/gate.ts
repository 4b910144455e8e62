/**
 * Whether an entry may speak of its object at all. The service judges who may write a type. That the object is of this
 * type, and not one that its writer may not touch, is left to the devices.
 */
import { canonicalBody, type LogEntry } from '#core/network/entry';
import { mayBeService } from '#core/network/registry';
import { mayHavePaid } from '#core/payments/payers';
import type { CompanyContext } from '#core/sharing/context';
import { recordIdOf, type SyncObjectRow } from '#core/sharing/objects';
import { isToldElsewhere, PAYMENT_TERMS } from '#core/sharing/outbox/hooks/payments';
import { storedRecord } from '#core/sharing/records/local/rows';
import { kindOfLogType, leapsTooFar, logTypeOfKind, mayBecome, syncType, typeOfObject } from '#shared/log-types';
import { type AppPayStatus, appStatusOfBody, payStateOf, rowPayState } from '#shared/payment-states';
import { isOneOf, isPresent, type JsonRecord, parseJson, record, text } from '#shared/values';
import { stateOf } from './result';

/** What only a payment's bank can say of it. */
const BANK_WORDS = ['bank_transfer_id', 'bank_ref', 'bank_state', 'executed_at'] as const;
/** It moves no payment that is here already. */
const FIRST_STATUS: AppPayStatus = 'awaiting_owner';
/** Whoever may pay begins it, and its bank does the rest. */
const BANK_STATUSES: readonly AppPayStatus[] = [
  'pending',
  'awaiting_bank',
  'scheduled',
  'executed',
  'posted',
  'failed',
];

/** A record can have come by another way than the log, and its id fits more than one object. */
function storedType({ object, type }: LogEntry): string | null {
  const stored = kindOfLogType(type) === null ? null : storedRecord(recordIdOf(object));
  // Older apps shared memberships as relations.
  return stored && logTypeOfKind(stored.kind === 'membership' ? 'relation' : stored.kind);
}

/** A yacht's positions may bear her id. */
function typeInId({ object, type }: LogEntry): string | null {
  const named = typeOfObject(object);
  return named && !type.startsWith(`${named}.`) ? named : null;
}

function isOfKnownPayment({ companyUid, mcIds }: CompanyContext, entry: LogEntry): boolean {
  const key = entry.type === 'pay' && text(stateOf(entry)?.idempotency_key);
  return key ? isToldElsewhere(companyUid, mcIds, entry.object, key) : false;
}

const OTHER_TYPE = 'not of this type';

/** Whether the note says that the entry spoke of an object of another type. */
export function isStray(note: string | null): boolean {
  return note?.startsWith(OTHER_TYPE) === true;
}

/** Why the entry may change nothing; null when it may. */
export function strayNote(ctx: CompanyContext, entry: LogEntry, logged: SyncObjectRow | null): string | null {
  const { type, rev } = entry;
  const held = [typeInId(entry), logged?.type, storedType(entry)].filter(isPresent);
  const other = held.find((each) => !mayBecome(each, type));
  if (other) return `${OTHER_TYPE}: the object is of type ${other}`;
  if (entry.op === 'delete' && !syncType(type)?.tombstone && !mayBeService(entry)) return 'nobody may delete this type';
  if (!logged && isOfKnownPayment(ctx, entry)) return 'another object tells of this payment';
  return leapsTooFar(rev, logged?.rev ?? 0) ? `rev ${rev} leaps too far` : null;
}

function pick(state: JsonRecord, names: readonly string[]): JsonRecord {
  return Object.fromEntries(Object.entries(state).filter(([name]) => names.includes(name)));
}

/** Whether the state says more of what the bank did than the log has told. */
function tellsOfBank(state: JsonRecord, told: JsonRecord): boolean {
  const status = appStatusOfBody(state);
  const isNewStatus = status !== appStatusOfBody(told) && isOneOf(status, BANK_STATUSES);
  return isNewStatus || BANK_WORDS.some((name) => !isOneOf(state[name] ?? null, [null, told[name]]));
}

/** The state without what its writer cannot know. "Sent" stays the log's, which takes no step back from it. */
function withoutBankWords(state: JsonRecord, told: JsonRecord): JsonRecord {
  const claimed = appStatusOfBody(state);
  const app_status = isOneOf(claimed, BANK_STATUSES) ? (appStatusOfBody(told) ?? FIRST_STATUS) : claimed;
  const plain = Object.entries(state).filter(([name]) => !isOneOf(name, [...BANK_WORDS, 'status']));
  return {
    ...Object.fromEntries(plain),
    ...pick(told, BANK_WORDS),
    app_status,
    ...(state.state === 'failed' && { state: payStateOf(app_status) }),
  };
}

/**
 * What the log has told of the bank, no later entry unsays. Whoever cancels a payment, or is late with the news, may not
 * know yet that it was sent, and it would be paid again.
 */
function whatStands(state: JsonRecord, told: JsonRecord): JsonRecord {
  const before = appStatusOfBody(told);
  const step = rowPayState(appStatusOfBody(state));
  const isBehind = step !== payStateOf(step, { floor: rowPayState(before) });
  const words = BANK_WORDS.filter((name) => !isPresent(state[name]) && isPresent(told[name]));
  return { ...pick(told, words), ...(isBehind && { app_status: before }) };
}

/** What was not told at first is none of its terms. */
function termsOf(told: JsonRecord): JsonRecord {
  return Object.fromEntries(PAYMENT_TERMS.map((name) => [name, told[name]]));
}

/** Whether the owner was asked about the payment, or somebody who may pay has begun it. Until then it is a mere draft. */
function isSettled(told: JsonRecord): boolean {
  return isPresent(told.approval_request) || rowPayState(appStatusOfBody(told)) !== 'draft';
}

/**
 * The entry of a payment as it counts: with its terms as the log first told them, and with news of its bank only from
 * those who may pay. Many more may write such entries, since they prepare payments and cancel them.
 */
export function asItCounts(ctx: CompanyContext, entry: LogEntry, logged: SyncObjectRow | null): LogEntry {
  const state = entry.type === 'pay' ? stateOf(entry) : null;
  if (!state) return entry;
  const told = record(parseJson(logged?.state));
  const isNews = tellsOfBank(state, told);
  const mayTell = isNews && mayHavePaid(ctx, entry);
  const news = isNews && !mayTell ? withoutBankWords(state, told) : state;
  // A bill's order names its payment to all who see the bill, and any of them could write a draft of it before it is paid.
  const isBegun = !logged?.state || (mayTell && !isSettled(told));
  return { ...entry, body: canonicalBody({ ...news, ...whatStands(news, told), ...(!isBegun && termsOf(told)) }) };
}
