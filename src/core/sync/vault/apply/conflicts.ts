/** Which version stands when both sides have changed a row. */
import { READER_VERSION, TYPED_VERSION } from '#core/ai/reading/version';
import { type PayState, rowPayState } from '#shared/payment-states';
import { type JsonRecord, numberOr, text, textOrNull } from '#shared/values';
import { isEmpty, rowHash } from '../parts';
import { DOCUMENTS, specOf } from '../tables';
import type { ConflictRule, TableSpec } from '../tables/specs';

/** Not the log's order of states: a sent payment may still fail at its bank, but no cancellation takes it back. */
const PAY_STAGE: Record<PayState, number> = { draft: 0, approved: 1, cancelled: 2, sent: 3, failed: 4, posted: 5 };

const PAY_BANK_IDS = ['bank_transfer_id', 'bank_ref'];
const PAY_LOG_FIELDS = ['status', 'bank_state', 'error', 'executed_at', 'approval_json', 'approval_request_json'];

/** Of runs, payslips and settlements. What one device has issued or paid, a new computation of another never takes back. */
const PAYROLL_STAGES = ['draft', 'computed', 'approved', 'issued', 'paid'];

/** Each device receives an owner's upload by itself, and what one has decided is not undone by another that has it too. */
const UPLOAD_STAGES = ['received', 'parsed', 'suggested', 'rejected', 'accepted'];

type Rule = (local: JsonRecord, incoming: JsonRecord) => JsonRecord;

function payStatusRank(status: unknown): number {
  return PAY_STAGE[rowPayState(status) ?? 'draft'];
}

/** The incoming payment, except that its state never goes back and the bank's ids of it are never forgotten. */
export function keepPaymentProgress(local: JsonRecord, incoming: JsonRecord): JsonRecord {
  const isFurther = payStatusRank(local.status) > payStatusRank(incoming.status);
  const kept = Object.entries(local).filter(([field, value]) =>
    PAY_BANK_IDS.includes(field)
      ? !isEmpty(value) && (isFurther || isEmpty(incoming[field]))
      : isFurther && PAY_LOG_FIELDS.includes(field),
  );
  return kept.length > 0 ? { ...incoming, ...Object.fromEntries(kept) } : incoming;
}

/** Compared as text: a person beats the current reader, which beats any other. Then the later reading wins. */
export function readingScore(row: JsonRecord): string {
  const rank = [READER_VERSION, TYPED_VERSION].indexOf(text(row.reader_version)) + 1;
  return `${rank}|${text(row.vision_parsed_at)}`;
}

/** Of two rows the one with a reading, where the other has none: its document has only come through the log. */
export function onlyReading(local: JsonRecord, incoming: JsonRecord): JsonRecord | null {
  const [isBlankHere, isBlankThere] = [local, incoming].map((row) => ['', '{}'].includes(text(row.parsed_json).trim()));
  if (isBlankHere === isBlankThere) return null;
  return isBlankHere ? incoming : local;
}

/** A tie goes to the smaller hash, so that every device picks the same one. */
export function betterReading(local: JsonRecord, incoming: JsonRecord): JsonRecord {
  const only = onlyReading(local, incoming);
  if (only) return only;
  const [ours, theirs] = [readingScore(local), readingScore(incoming)];
  const takesIncoming = ours === theirs ? rowHash(incoming) < rowHash(local) : theirs > ours;
  return takesIncoming ? incoming : local;
}

function lastUpdated(local: JsonRecord, incoming: JsonRecord): JsonRecord {
  return text(incoming.updated_at) > text(local.updated_at) ? incoming : local;
}

/** At the same stage the first to arrive stands. */
function furtherIn(stages: readonly string[]): Rule {
  const stageOf = ({ status }: JsonRecord) => stages.indexOf(text(status));
  return (local, incoming) => (stageOf(local) > stageOf(incoming) ? local : incoming);
}

/** A row rebuilt from the network's columns lacks much of what the bank said, so it never replaces the bank's own. */
const isRebuilt = ({ data }: JsonRecord) => text(data).includes('"restoredFromColumns":true');

function mergeTransaction(local: JsonRecord, incoming: JsonRecord): JsonRecord {
  const newer = lastUpdated(local, incoming);
  const banksOwn = [newer, local, incoming].find((row) => !isRebuilt(row)) ?? newer;
  const categorised = [newer, local, incoming].find((row) => row.category_source === 'manual') ?? newer;
  const firstSeen = [local, incoming].map((row) => text(row.first_seen_at)).filter(Boolean);
  return {
    ...banksOwn,
    category: categorised.category,
    category_source: categorised.category_source,
    counterparty_uid: newer.counterparty_uid ?? local.counterparty_uid ?? incoming.counterparty_uid ?? null,
    first_seen_at: firstSeen.sort()[0] ?? null,
  };
}

const RULES: Record<ConflictRule, Rule> = {
  bank: mergeTransaction,
  rev: (local, incoming) => (numberOr(incoming.rev, 0) > numberOr(local.rev, 0) ? incoming : local),
  updated: lastUpdated,
  reading: betterReading,
  payment: keepPaymentProgress,
  payroll: furtherIn(PAYROLL_STAGES),
  upload: furtherIn(UPLOAD_STAGES),
  verified: (local, incoming) => (text(incoming.verified_at) > text(local.verified_at) ? incoming : local),
  fill: (local, incoming) => ({
    ...incoming,
    ...Object.fromEntries(Object.entries(local).filter(([, value]) => !isEmpty(value))),
  }),
};

/** Whether the row is a mere placeholder that a restore or the service made. */
function isThinRestore(table: string, row: JsonRecord): boolean {
  if (table === DOCUMENTS) return text(row.parsed_json).includes('"restoredFromNetwork":true');
  if (table === 'document_links') return row.created_by === 'network';
  return table === 'bank_wallets' && ['', '[]', 'null'].includes(textOrNull(row.cards)?.trim() ?? '');
}

export function resolveConflict({ table, conflict }: TableSpec, local: JsonRecord, incoming: JsonRecord): JsonRecord {
  if (isThinRestore(table, local) && !isThinRestore(table, incoming)) return incoming;
  return conflict ? RULES[conflict](local, incoming) : local;
}

export function resolveRowConflict(table: string, local: JsonRecord, incoming: JsonRecord): JsonRecord {
  const spec = specOf(table);
  return spec ? resolveConflict(spec, local, incoming) : local;
}
