/**
 * Whether an entry may speak of its object at all. The service judges who may write a type. That the object is of this
 * type, and not one that its writer may not touch, is left to the devices.
 */
import { canonicalBody, type LogEntry } from '#core/network/entry';
import type { CompanyContext } from '#core/sharing/context';
import { recordIdOf, type SyncObjectRow } from '#core/sharing/objects';
import { isToldElsewhere } from '#core/sharing/outbox/hooks/payments';
import { storedRecord } from '#core/sharing/records/local/rows';
import { kindOfLogType, leapsTooFar, logTypeOfKind, mayBecome, typeOfObject } from '#shared/log-types';
import { type AppPayStatus, appStatusOfBody, payStateOf } from '#shared/payment-states';
import { isOneOf, isPresent, type JsonRecord, parseJson, record, text } from '#shared/values';
import { mayHavePaid } from '../appliers/signer';
import { stateOf } from './result';

/** What a payment is, and whether the owner was asked, is settled when it begins. Later entries tell how it fares. */
const PAYMENT_TERMS = [
  'idempotency_key',
  'payment_type',
  'from_account',
  'amount',
  'currency',
  'reference',
  'beneficiary_name',
  'beneficiary_iban',
  'beneficiary_bic',
  'beneficiary_bank',
  'to_account',
  'to_card_id',
  'sell_currency',
  'buy_currency',
  'schedule_frequency',
  'schedule_start',
  'schedule_end',
  'approval_request',
  'created_at',
] as const;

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

/** Why the entry may change nothing; null when it may. */
export function strayNote(ctx: CompanyContext, entry: LogEntry, logged: SyncObjectRow | null): string | null {
  const { type, rev } = entry;
  const held = [typeInId(entry), logged?.type, storedType(entry)].filter(isPresent);
  const other = held.find((each) => !mayBecome(each, type));
  if (other) return `not of this type: the object is of type ${other}`;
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
 * The entry of a payment as it counts: with its terms as the log first told them, and with news of its bank only from
 * those who may pay. Many more may write such entries, since they prepare payments and cancel them.
 */
export function asItCounts(ctx: CompanyContext, entry: LogEntry, logged: SyncObjectRow | null): LogEntry {
  const state = entry.type === 'pay' ? stateOf(entry) : null;
  if (!state) return entry;
  const told = record(parseJson(logged?.state));
  const news = tellsOfBank(state, told) && !mayHavePaid(ctx, entry) ? withoutBankWords(state, told) : state;
  return { ...entry, body: canonicalBody({ ...news, ...pick(told, PAYMENT_TERMS) }) };
}
