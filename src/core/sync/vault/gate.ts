/**
 * What a part of the vault may change here. The service judges who may write a part by its name alone. The rest is judged
 * by table and row, and never by anybody's present role: what a colleague wrote while they might stays good.
 */
import { log } from '#core/base/log';
import { capabilityIdFor, capabilityUrlFor, unlessTaken } from '#core/documents/hosting';
import { serveBase } from '#core/documents/hosting/config';
import { readsBankHere } from '#core/ledger/wallets';
import { syncLogEnabled } from '#core/network/registry';
import { cursorOf, isSound, pulledOnceNow } from '#core/sharing/cursors';
import { loggedPayment, withToldTerms } from '#core/sharing/outbox/hooks/payments';
import { isAsTold } from '#core/vat/frozen-runs/told';
import { errorText } from '#shared/errors';
import { compactIban } from '#shared/iban';
import { leapsTooFar, logTypeOfKind, mayBecome } from '#shared/log-types';
import { isOneOf, type JsonRecord, numberOr, parseJson, record, records, text } from '#shared/values';
import { keepPaymentProgress } from './apply/conflicts';
import { isLogRead } from './banks';
import { decodePart, isEmpty, type PartBody, parsePartName } from './parts';
import { isUsedElsewhere } from './shadow';
import type { TableSpec } from './tables/specs';

/** A row as this device stores it, and where it would land. */
interface Arrival {
  uid: string;
  mcId: number;
  spec: TableSpec;
  /** Null for a new row. */
  here: JsonRecord | null;
  wanted: JsonRecord;
}

/** Answers which of the wanted values may be written. */
type Rule = (arrival: Arrival) => JsonRecord;

const NOTHING: JsonRecord = {};

/** How a payment fares. What it is, and whether the owner was asked, was settled when it began. */
const PAYMENT_NEWS = ['status', 'bank_transfer_id', 'bank_ref', 'bank_state', 'error', 'executed_at'];
const PAYMENT_PAPERS = ['source_invoice_id', 'document_path', 'bill_id'];

const NOT_CONFIRMED = 'Another device has begun to send it. What became of it is not known here yet.';

/** What people and the app say of a bank's transaction. */
const TRANSACTION_NOTES = ['category', 'category_source', 'counterparty_uid'];

const FUNDING = 'lanternwick_funding';
const BANK_ANSWERS = [FUNDING, 'lanternwick_profile', 'lanternwick_balances'];

/** Those who may write this type may write the company's part, and nobody else may. */
const WRITTEN_WITH_DOCUMENTS = 'rec.category';

const PRINTED_FACTS = ['legal_name', 'registration_number', 'vat_number'];

function pick(values: JsonRecord, fits: (column: string) => boolean): JsonRecord {
  return Object.fromEntries(Object.entries(values).filter(([column]) => fits(column)));
}

function stands({ here, wanted }: Arrival): JsonRecord {
  return here ? NOTHING : wanted;
}

/** Without a log that can be read, there is no more to hear. */
function isLogHeard(uid: string): boolean {
  const cursor = cursorOf(uid);
  return !isSound(cursor) || (pulledOnceNow(uid) && cursor.seq >= cursor.head_seq);
}

/** One that arrives before the log is read waits for it. */
function ofVatRun({ uid, here, wanted }: Arrival): JsonRecord {
  return !here && isLogHeard(uid) && isAsTold(uid, wanted) ? wanted : NOTHING;
}

/**
 * Whoever prepares payments can write their rows, so none says what a bank did. Until the log does, or the ledger shows
 * the transfer, such a payment is in doubt: neither paid nor to be paid anew. So is one that is about to be sent, since its
 * bank may have it by now.
 */
function newPayment({ mcId, wanted }: Arrival): JsonRecord {
  const logged = loggedPayment({ id: 0, managed_client_id: mcId, idempotency_key: text(wanted.idempotency_key) });
  const values = logged ? withToldTerms(wanted, logged) : wanted;
  const isOpen = isOneOf(wanted.status, ['draft', 'awaiting_owner', 'cancelled']);
  return {
    ...values,
    ...(!isOpen && { status: 'pending', error: wanted.error ?? NOT_CONFIRMED }),
    // By this id, what waits at the bank is withdrawn.
    ...(logged && { bank_ref: logged.bank_ref ?? null }),
  };
}

/**
 * The log brings a payment's news, but takes no step after a cancellation. Should the bank have paid all the same, its id
 * leads this device to the transfer in the ledger.
 */
function ofPayment(arrival: Arrival): JsonRecord {
  const { mcId, here, wanted } = arrival;
  if (!syncLogEnabled()) return here ? ofPaymentWithoutLog(here, wanted) : wanted;
  if (!here) return newPayment(arrival);
  const isLed = here.status === 'cancelled' && !readsBankHere(mcId);
  const fillable = [...PAYMENT_PAPERS, ...(isLed ? ['bank_transfer_id'] : [])];
  return pick(wanted, (column) => fillable.includes(column) && isEmpty(here[column]));
}

function ofPaymentWithoutLog(here: JsonRecord, wanted: JsonRecord): JsonRecord {
  const papers = pick(wanted, (column) => PAYMENT_PAPERS.includes(column) && isEmpty(here[column]));
  return { ...papers, ...pick(keepPaymentProgress(here, wanted), (column) => PAYMENT_NEWS.includes(column)) };
}

/** What the bank or the log has told is the truth. Whoever reads the ledger can write the rest (`unconfirmed.ts`). */
function ofTransaction({ uid, mcId, here, wanted }: Arrival): JsonRecord {
  const isTold = syncLogEnabled() && isLogRead({ uid }) && !here?.unconfirmed;
  if (here && (isTold || readsBankHere(mcId))) return pick(wanted, (column) => TRANSACTION_NOTES.includes(column));
  return syncLogEnabled() ? { ...wanted, unconfirmed: 1 } : wanted;
}

/** Accounts show which banks are one, and once the log is read it brings them from whoever holds the bank. */
function ofWallet({ uid, mcId, here, wanted }: Arrival): JsonRecord {
  if (here && readsBankHere(mcId)) return NOTHING;
  if (!syncLogEnabled()) return wanted;
  return isLogRead({ uid }) ? NOTHING : { ...wanted, unconfirmed: 1 };
}

/** An IBAN has its account's number in it, so that nobody's own IBAN passes for that of a company's account. */
function isOfAccount([number, funding]: [string, unknown]): boolean {
  return records(funding).every(({ iban }) => !iban || compactIban(text(iban)).includes(compactIban(number)));
}

/** Statements print the accounts to which money is sent, so one that is known stands. */
function ofBankSetting({ mcId, here, wanted }: Arrival): JsonRecord {
  if (!isOneOf(wanted.name, BANK_ANSWERS)) return wanted;
  if (readsBankHere(mcId)) return NOTHING;
  if (wanted.name !== FUNDING) return wanted;
  const [known, told] = [here, wanted].map((row) => record(parseJson(text(row?.value))));
  const sound = Object.fromEntries(Object.entries(record(told)).filter(isOfAccount));
  return { ...wanted, value: JSON.stringify({ ...sound, ...known }) };
}

/** Papers print them, and the company's card brings their changes. */
function ofCompanyFacts({ here, wanted }: Arrival): JsonRecord {
  return { ...wanted, ...pick(here ?? {}, (fact) => PRINTED_FACTS.includes(fact) && !isEmpty(here?.[fact])) };
}

/**
 * Papers print a document's link, so it is made from the document's id and never taken. An id that does not follow from
 * the row's own uid can be another document's, and is left for the log to tell.
 */
function ofDocument({ here, wanted }: Arrival): JsonRecord {
  if (!('capability_url' in wanted)) return wanted;
  const given = text(wanted.capability_id);
  const isItsOwn = !syncLogEnabled() || given === capabilityIdFor(text(wanted.vault_uid));
  const id = text(here?.capability_id) || (isItsOwn && unlessTaken(/^[\w-]+$/.exec(given)?.[0] ?? null)) || null;
  const link = here?.capability_url ?? (id && capabilityUrlFor(serveBase(), id));
  return { ...wanted, capability_id: id, capability_url: link };
}

/** Every company on this device goes by these rows, so one company's colleague only adds to them. */
function ofAllCompanies({ uid, spec, here, wanted }: Arrival): JsonRecord {
  const key = text(wanted[spec.key[0] ?? '']);
  return here && isUsedElsewhere(uid, spec.table, key) ? pick(wanted, (column) => isEmpty(here[column])) : wanted;
}

/**
 * Whoever adds documents can write this part. What not all of them may say, such as who owns or manages the company, comes
 * from the log alone. Older apps shared memberships as relations.
 */
function ofRecord({ here, wanted }: Arrival): JsonRecord {
  const kinds = [here?.kind, wanted.kind, record(parseJson(text(wanted.body))).kind].map(text);
  const isForFewer = kinds.some((kind) => !mayBecome(logTypeOfKind(kind), WRITTEN_WITH_DOCUMENTS));
  return syncLogEnabled() && isForFewer ? NOTHING : wanted;
}

const RULES: Readonly<Record<string, Rule>> = {
  vat_runs: ofVatRun,
  statement_archive: stands,
  outgoing_payments: ofPayment,
  records: ofRecord,
  bank_transactions: ofTransaction,
  bank_wallets: ofWallet,
  bank_settings: ofBankSetting,
  account_fields: ofCompanyFacts,
  parsed_invoices: ofDocument,
  counterparties: ofAllCompanies,
};

/** Nobody deletes these, so a deletion that arrives is nobody's. */
const LASTING = ['statement_archive', 'outgoing_payments'];

export function mayBeDeleted({ table, neverDelete }: TableSpec): boolean {
  return !neverDelete && !LASTING.includes(table);
}

/** The owner's decisions are read from the service by each device for itself. */
export function isReadElsewhere({ table }: TableSpec, column: string): boolean {
  return table === 'outgoing_payments' && column === 'approval_json';
}

/** Null when nothing that arrives may change the row. */
export function admitted(arrival: Arrival): JsonRecord | null {
  if (leapsTooFar(numberOr(arrival.wanted.rev, 0), numberOr(arrival.here?.rev, 0))) return null;
  const values = RULES[arrival.spec.table]?.(arrival) ?? arrival.wanted;
  const isNews = Object.entries(values).some(([column, value]) => !arrival.here || arrival.here[column] !== value);
  return isNews ? values : null;
}

/**
 * A part that is not what its name says counts as empty, and so does one that cannot be read: whoever wrote it could
 * otherwise stop every pull.
 */
export function openPart(name: string, bytes: Uint8Array): PartBody {
  const address = parsePartName(name);
  const named = { area: address?.area ?? '', table: address?.table ?? '', bank: address?.bank ?? null };
  try {
    const body = decodePart(bytes);
    if (body.area === named.area && body.table === named.table && body.bank === named.bank) return body;
    log.warn(`[vault] part ${name} holds ${body.area}/${body.table} — passed over`);
  } catch (error) {
    log.warn(`[vault] part ${name} cannot be read — passed over: ${errorText(error, 160)}`);
  }
  return { ...named, rows: [] };
}
