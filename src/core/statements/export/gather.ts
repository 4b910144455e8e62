/** Everything that a document needs beyond the rows of its request. What cannot be read is left out. */
import { bankAnsweredAt, endedBanks, oldestBankAnswered, readBeforePayment } from '#core/bank/entity/answered';
import { attempt } from '#core/base/background';
import { log } from '#core/base/log';
import { promptly } from '#core/base/steps';
import { complianceStatusByTransfer } from '#core/documents/compliance/reports';
import type { DocumentLinkDto } from '#core/documents/links/lists';
import { printableLinks } from '#core/documents/rights';
import type { LinkRole } from '#core/documents/rows';
import type { TransactionLinkRow } from '#core/documents/transaction-links';
import { certifiedSigner, type StatementSigner } from '#core/identity/statement-keys';
import { getStatementKeyId, signStatementMessage } from '#core/identity/statement-keys/install-key';
import { getIssuer } from '#core/identity/statement-keys/issuer';
import { accountsClosedSince, balanceAtEndOf, isOnHold } from '#core/ledger/past-balances';
import { loadWalletAccounts } from '#core/ledger/wallets';
import { keptOfReturned } from '#core/payments/returned';
import { entityMcIds } from '#core/store/companies';
import { reportedKind } from '#core/store/companies/connections';
import { fromSnapshot, sql } from '#core/store/db';
import { getOrThrow } from '#core/store/managed-clients';
import { crossBankOwnTransfers } from '#core/store/own-transfers';
import { judgeDocuments } from '#core/vat/runs';
import { cashVatSummary, vatSummary } from '#core/vat/summary';
import { nextTurn } from '#shared/async';
import { bankName } from '#shared/bank-kinds';
import { type ComplianceStatus, isUnfunded } from '#shared/bank-records';
import { now } from '#shared/clock';
import { getOrCreate } from '#shared/collections';
import { isDay, localDay } from '#shared/days';
import { errorText } from '#shared/errors';
import { type CategoryAmount, categoryParts, type SplitPart } from '#shared/spending';
import { bankDay, isoUtc } from '#shared/stamps';
import { txnKey } from '#shared/txn-key';
import { isOneOf, text } from '#shared/values';
import { logoB64 } from '../logo';
import type { StatementData, StatementDoc, StatementRequest, StatementTransaction } from '../records';
import { buildVatReturn, type VatReturnWorksheet } from '../vat-return';
import { documentKind, hostedAddress, isCompany, txnRef } from '../vocabulary';

/** Any other role comes after these. */
const PRINT_ORDER: readonly LinkRole[] = ['invoice', 'receipt', 'credit_note', 'proforma', 'payment_proof'];

/** Its id is read only when the payload is built, so that a failing key store leaves a document unsigned. */
const INSTALLATION_SIGNER: StatementSigner = {
  // Pass this object on as it is. Spreading it into another would run the getter at once, and a
  // failing key store would then stop the gathering.
  get kid() {
    return getStatementKeyId();
  },
  sign: (message) => signStatementMessage(message),
};

/**
 * Catches what a synchronous load throws. A function that returns a promise must not be passed, as
 * its rejection would come after the try has ended. The callers turn null into an empty map or
 * leave the part out.
 */
function loadOrNull<Value>(what: string, load: () => Value): Value | null {
  try {
    return load();
  } catch (error) {
    log.warn(`[export] going on without ${what}: ${errorText(error, 200)}`);
    return null;
  }
}

/**
 * A row's own bank counts just for a company's documents; in others every row is read from the
 * bank of the request.
 */
function bankOf(request: StatementRequest, txn: StatementTransaction): number {
  return (isCompany(request) ? txn.bankMc : null) ?? request.managedClientId;
}

/** Of the rows, or of the period when that begins before. Null when a row has no day. */
function firstDayOf({ from, transactions }: StatementRequest): string | null {
  // Days in year-month-day form sort correctly as text. A period from 2026-05-01 with a row of
  // 2026-04-28 gives the latter. A missing day becomes an empty string, which sorts first and ends
  // as null, so that nothing is cut off by date.
  const days = [from, ...transactions.map(({ date }) => date)].map(text);
  return days.sort()[0] || null;
}

/** What each of the request's rows has, by its key. A bank is read once, however many rows it has. */
function byRow<Item>(request: StatementRequest, readBank: (mcId: number) => Map<string, Item[]>): Map<string, Item[]> {
  const banks = new Map<number, Map<string, Item[]>>();
  const found = new Map<string, Item[]>();
  for (const txn of request.transactions) {
    const mcId = bankOf(request, txn);
    // Looked up by bank first and id second, because two banks may use the same id for different
    // payments.
    const items = getOrCreate(banks, mcId, () => readBank(mcId)).get(text(txn.id));
    const key = txnRef(request, txn);
    // Rows without a key or without items get no entry, so readers have to expect a missing one.
    if (key && items) found.set(key, items);
  }
  return found;
}

/**
 * An invoice ranks 0 and a payment proof 4; a role that isn't in the list gets 5.
 */
function printRank({ role }: DocumentLinkDto): number {
  return PRINT_ORDER.includes(role) ? PRINT_ORDER.indexOf(role) : PRINT_ORDER.length;
}

function toStatementDoc({ invoiceId, role, allocatedAmount, doc }: DocumentLinkDto): StatementDoc {
  return {
    invoiceId,
    role,
    vendorName: doc.vendorName,
    docNumber: doc.invoiceNumber,
    docDate: doc.issueDate,
    total: doc.total,
    currency: doc.currency,
    capabilityUrl: hostedAddress(doc),
    allocatedAmount,
  };
}

function loadDocsByTransfer(request: StatementRequest): Map<string, StatementDoc[]> {
  const from = firstDayOf(request);
  const docs = [...byRow(request, (mcId) => printableLinks(mcId, from))].map(([key, links]) => {
    // Within one role the link with the lower id comes first, which keeps the order the same from
    // one print to the next. The loaded list itself isn't reordered.
    const ordered = links.toSorted((left, right) => printRank(left) - printRank(right) || left.id - right.id);
    return [key, ordered.map(toStatementDoc)] as const;
  });
  return new Map(docs);
}

function firstHostedAddresses(docsByTransfer: Map<string, StatementDoc[]>): Map<string, string> {
  // The documents are already in print order, so an invoice's address wins over a receipt's.
  // Payments without any hosted document are dropped.
  const hosted = [...docsByTransfer].flatMap(([key, docs]) => {
    const address = docs.find((doc) => doc.capabilityUrl)?.capabilityUrl;
    return address ? [[key, address] as const] : [];
  });
  return new Map(hosted);
}

function linksOfBank(mcId: number): Map<string, TransactionLinkRow[]> {
  const query =
    'SELECT * FROM transaction_links WHERE managed_client_id = ? ORDER BY link_type, created_at DESC, id DESC';
  // Grouping keeps the order of the query, so the newest link of each type comes first within a
  // payment.
  return Map.groupBy(sql<TransactionLinkRow>(query).all(mcId), (link) => link.transfer_id);
}

/** The documentation states of all the company's banks, by transaction key. With `from`, of that day and later. */
export function companyCompliance(mcId: number, from: string | null): Map<string, ComplianceStatus> {
  // The bank is part of the key, as the maps of several banks are merged here and equal transfer
  // ids would overwrite each other.
  const states = entityMcIds(mcId).flatMap((id) =>
    Object.entries(complianceStatusByTransfer(id, from)).map(
      ([transferId, state]) => [txnKey(id, transferId), state] as const,
    ),
  );
  return new Map(states);
}

/**
 * A single bank's states are keyed by the transfer id alone, a company's by bank and id.
 */
function loadCompliance(request: StatementRequest): Map<string, ComplianceStatus> {
  const mcId = request.managedClientId;
  const from = firstDayOf(request);
  return isCompany(request)
    ? companyCompliance(mcId, from)
    : new Map(Object.entries(complianceStatusByTransfer(mcId, from)));
}

/**
 * One row for each part of a split payment, with the payment's own amount, currency and category
 * repeated on every one.
 */
interface SplitRow extends SplitPart {
  id: string;
  amount: number;
  currency: string | null;
  bookedAs: string | null;
  categorySource: string | null;
}

async function loadReturned(request: StatementRequest): Promise<Map<string, number>> {
  // Payslips and certificates list no payments, and a run issues many of them.
  if (request.transactions.length === 0) return new Map();
  const all = await promptly(fromSnapshot(keptOfReturned(request.managedClientId)));
  const ofRows = request.transactions.map((txn) => {
    // Uses the row's own bank wherever it has one, in any document, while the result is stored
    // under the key that the document uses.
    const kept = all.get(txnKey(txn.bankMc ?? request.managedClientId, text(txn.id)));
    return [txnRef(request, txn), kept] as const;
  });
  // Compares with undefined, so a kept amount of 0 stays in the result: that payment was returned
  // in full.
  return new Map(ofRows.flatMap(([key, kept]) => (kept === undefined ? [] : [[key, kept] as const])));
}

/** By the rule of the charts and the budget. */
function splitsOfBank(mcId: number): Map<string, CategoryAmount[]> {
  // The largest part comes first. The payment's amount is taken without its sign.
  const rows = sql<SplitRow>(`
    SELECT transfer_id AS id, part.category, part.amount_cents AS cents, abs(t.amount) AS amount,
      t.currency, t.category AS bookedAs, t.category_source AS categorySource
    FROM category_allocations part JOIN bank_transactions t USING (managed_client_id, transfer_id)
    WHERE managed_client_id = ? ORDER BY part.amount_cents DESC
  `).all(mcId);
  const splits = Map.groupBy(rows, ({ id }) => id);
  return new Map(
    [...splits].map(([id, split]) => {
      // The payment's columns are equal on all of its parts, so the first row will do. A group has
      // at least one row, and the defaults are there for the types.
      const { amount = 0, currency = null, bookedAs = null, categorySource = null } = split[0] ?? {};
      return [id, categoryParts({ category: bookedAs || 'Other', categorySource, amount, currency }, split)];
    }),
  );
}

/** How far the banks' data reach, where the document would seem to say more: a past period's until a day, else until a time. */
function dataUntil(asked: StatementRequest, banks: readonly number[], isPastStatement: boolean): string | undefined {
  // The bank that answered longest ago decides, since a document over several banks is no newer
  // than its oldest data.
  const answered = oldestBankAnswered(banks);
  if (!answered) return undefined;
  if (isPastStatement) {
    // For a period that ends on 31 May, an answer on 31 May gives that day, and an answer on 1
    // June gives undefined, as the period was then over.
    const lastDay = bankDay(answered) ?? '';
    // Later on its last day, the period may have had more.
    return lastDay <= text(asked.to) ? lastDay : undefined;
  }
  const paidSince = banks.flatMap((mcId) => readBeforePayment(mcId) ?? []);
  // A VAT document whose last day is still to come covers days that no bank can have reported yet.
  const isRunning = printsVat(asked) && isDay(asked.to) && asked.to > localDay();
  // Any one of three things makes the data worth dating: money was paid since they were read, the
  // period is still running, or the oldest answer is not from today.
  const isBehind = paidSince.length > 0 || isRunning || localDay(Date.parse(answered)) < localDay();
  // The stamps are compared as text, and the earliest is told.
  return isBehind ? [answered, ...paidSince].sort()[0] : undefined;
}

/**
 * Returns a list so that flatMap drops a bank that has no known day of answer.
 */
function leftBank(mcId: number): NonNullable<StatementRequest['leftBanks']> {
  const day = bankDay(bankAnsweredAt(mcId));
  return day ? [{ name: bankName(reportedKind(getOrThrow(mcId))), dataUntil: day }] : [];
}

type Accounts = NonNullable<StatementRequest['accounts']>;

/** The accounts with what they held at the end of a past day. */
function accountsAt(day: string, mcId: number, accounts: Accounts, banks: readonly number[]): Accounts {
  // Each stored account is marked with its bank, because the request's accounts don't say which
  // bank's payments have to be undone.
  const held = banks.flatMap((bank) => (loadWalletAccounts(bank) ?? []).map((account) => ({ ...account, mcId: bank })));
  return accounts.map((account) => {
    const { number, currency, balance } = account;
    // Without a number the account can't be matched with its payments, so its past balance is
    // unknown. An unknown balance stays null and isn't taken for 0.
    if (balance === null || !number) return { ...account, balance: null };
    // Pockets in different currencies can share a number, so both must match.
    const stored = held.find((each) => each.number === number && each.currency === currency);
    const known = { number, currency, amount: balance, settled: stored?.settled };
    // Works back from the balance in the request. An account that isn't stored is taken to be at
    // the request's own bank.
    return { ...account, balance: balanceAtEndOf(stored?.mcId ?? mcId, known, day) };
  });
}

/** With those that held money then and were closed since, each beside its bank's others. */
function withClosed(day: string, accounts: Accounts, banks: readonly number[], ofCompany: boolean): Accounts {
  const closed = banks.flatMap((mcId) => {
    // Must be the same name that company-statement.ts gives its accounts, or a closed account
    // would form a group of its own. For a single bank it is undefined, as on that request's
    // accounts.
    const bank = ofCompany ? bankName(reportedKind(getOrThrow(mcId))) : undefined;
    return accountsClosedSince(mcId, day).map((account) => ({ ...account, bank }));
  });
  // Groups appear in the order of their first account, and open accounts go in before closed ones.
  // Accounts of banks A and B with one closed at A come out as A, closed A, B.
  return [...Map.groupBy([...accounts, ...closed], ({ bank }) => bank).values()].flat();
}

/**
 * What the banks have booked, with the accounts as they stood at the end of a past period: what a bank holds now would
 * contradict the rows. Where a bank has not answered since, the document says how far its data reach.
 */
export function asBooked(asked: StatementRequest): StatementRequest {
  const { managedClientId: mcId, to, accounts } = asked;
  const isStatement = isOneOf(documentKind(asked), ['bank', 'company_statement']);
  // Set only for a statement whose last day is before today. A period that ends today isn't past,
  // so its balances stay as the bank gives them now.
  const pastDay = isStatement && isDay(to) && to < localDay() ? to : null;
  const banks = isCompany(asked) ? entityMcIds(mcId) : [mcId];
  // Banks that ended before the period are kept out of the common date and listed with a day of
  // their own. Otherwise one bank that was left long ago would make all balances look old.
  const left = endedBanks(banks, text(asked.from));
  const telling = banks.filter((bank) => !left.includes(bank));
  const request = {
    ...asked,
    dataUntil: dataUntil(asked, telling, pastDay !== null),
    leftBanks: left.flatMap(leftBank),
  };
  // Other documents keep their rows and balances untouched and gain just the dates.
  if (!isStatement) return request;
  // Payments without funds are left out of every statement. Those on hold are left out of a past
  // period alone, since their money was not yet booked at its end.
  const isBooked = (txn: StatementTransaction) =>
    !isUnfunded(txn.state) && !(pastDay && isOnHold(bankOf(asked, txn), txn));
  const transactions = asked.transactions.filter(isBooked);
  // The rows are filtered even where there are no accounts to work back.
  if (!accounts?.length || !pastDay) return { ...request, transactions };
  // The balances are worked back first. Closed accounts come with their past balance from
  // accountsClosedSince and must not go through accountsAt.
  const held = withClosed(pastDay, accountsAt(pastDay, mcId, accounts, banks), banks, isCompany(asked));
  // Tells the printed document that the balances are those of the period's last day.
  return { ...request, transactions, accounts: held, balancesAt: pastDay };
}

/**
 * Null means that the document has no VAT part, as when the period lacks a start or an end.
 */
function loadVat(request: StatementRequest): StatementData['vat'] {
  const { managedClientId, from, to, cashBook } = request;
  if (!from || !to) return null;
  if (cashBook) {
    // A cash book counts by its posted expenses and their receipts, not by bank payments. An
    // expense without a document stays in with null.
    const spent = cashBook.moves.filter((move) => move.kind === 'expense' && move.state === 'posted');
    const receipts = spent.map(({ id, doc, date }) => ({ move: id, doc: doc ?? null, date }));
    return cashVatSummary(managedClientId, receipts);
  }
  // Also where the document names no banks, the rows may be those of all of them.
  const directions = request.transactions.map((txn) => {
    const mcId = txn.bankMc ?? managedClientId;
    // Payments of the request's own bank are keyed by the bare id, others by bank and id. With
    // bare ids for all, the later of two equal ones would replace the direction of the first.
    return [mcId === managedClientId ? text(txn.id) : txnKey(mcId, txn.id), txn.direction] as const;
  });
  return vatSummary(managedClientId, from, to, Object.fromEntries(directions));
}

/** Every other document is about one payment, one payslip or the accounts themselves. */
function printsVat(request: StatementRequest): boolean {
  // Decides three things at once in this module: whether documents are judged, and whether a
  // running period dates the bank data, so a kind added here gets both.
  return isOneOf(documentKind(request), ['bank', 'company_statement', 'vat', 'vat_return']);
}

/**
 * Needs filings in the summary, so a VAT return whose summary couldn't be read goes on without a
 * worksheet.
 */
function worksheetOf(
  { docType, vatReturnCountry }: StatementRequest,
  vat: StatementData['vat'],
): VatReturnWorksheet | null {
  return docType === 'vat_return' && vat?.filings ? buildVatReturn(vat.filings, text(vatReturnCountry)) : null;
}

async function signingOf({
  managedClientId,
  accountHolder,
}: StatementRequest): Promise<Pick<StatementData, 'signer' | 'delegation' | 'notCertified'>> {
  const holder = text(accountHolder?.name).trim();
  // A blank holder name asks for no certificate, and a failure to get one counts as having none.
  // Either way the document is signed with the installation's own key.
  const certified = holder ? await certifiedSigner(managedClientId, holder).catch(() => null) : null;
  // The certified values are spread last, so they replace the installation's signer and the null
  // delegation. Spreading null adds nothing.
  return { signer: INSTALLATION_SIGNER, delegation: null, ...certified };
}

/**
 * The separate reads are guarded one by one, so a failed one leaves its own part empty. The
 * request should already have been through asBooked where rows on hold must not count, as nothing
 * is filtered here.
 */
export async function gatherExportData(request: StatementRequest): Promise<StatementData> {
  const { managedClientId, from, to } = request;
  const signing = await signingOf(request);
  const docsByTransfer = loadOrNull('the documents', () => loadDocsByTransfer(request)) ?? new Map();
  // Gives other work a turn between the reads, which run without a pause once started.
  await nextTurn();
  // Judging comes before the VAT summary is read, so that the summary can use its results. A
  // period without both ends is not judged.
  if (from && to && printsVat(request))
    await attempt('[export] judging documents', () => judgeDocuments(managedClientId, from, to));
  const vat = loadOrNull('the VAT summary', () => loadVat(request));
  await nextTurn();
  // The amounts kept of returned payments are not behind loadOrNull: if they can't be read, the
  // whole gathering fails, where the other maps would be left empty. The time of issue is written
  // in local time for readers, and the time of signing in UTC.
  return {
    docsByTransfer,
    capabilityUrlByTransfer: firstHostedAddresses(docsByTransfer),
    linksByTransfer: loadOrNull('the attachments', () => byRow(request, linksOfBank)) ?? new Map(),
    partsByTransfer: loadOrNull('the splits', () => byRow(request, splitsOfBank)) ?? new Map(),
    complianceByTransfer: loadOrNull('the documentation states', () => loadCompliance(request)) ?? new Map(),
    returned: await loadReturned(request),
    vat,
    vatReturn: worksheetOf(request, vat),
    issuer: getIssuer(),
    logoB64: logoB64(),
    issuedAt: new Date(now()).toLocaleString('en-GB'),
    refClientId: managedClientId,
    ...(isCompany(request) && { ownTransfers: [...crossBankOwnTransfers(managedClientId, from, to)] }),
    signedAt: text(isoUtc(now())),
    ...signing,
  };
}
