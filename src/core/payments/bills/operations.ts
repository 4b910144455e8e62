/*
 * Answers the bill and To Pay requests that come over the bridge. The exported handlers turn
 * loosely typed arguments into ids, texts and records, then hand them to the modules that read,
 * file or pay. Where a handler works on the company as a whole, its id is first resolved to the
 * primary one; adding files, paying and fetching a document pass the given id on. Bills are read
 * anew for each request, and what this Mac knows of the payee and of earlier payments is laid over
 * the answer.
 */
import type { Operations, Sender } from '#bridge/operations';
import { background } from '#core/base/background';
import { host } from '#core/base/host';
import { assertRole } from '#core/identity/access';
import { primaryOf } from '#core/store/companies';
import { accountCaution } from '#shared/bills/cautions';
import type { BillAction } from '#shared/bills/vocabulary';
import { unique } from '#shared/collections';
import { idOf, isPositiveInteger, type JsonRecord, list, record, text, textOrNull, texts } from '#shared/values';
import { billCautions } from '../inbox/companies';
import { accountsOfPayees } from '../payee-accounts';
import { orderBook } from '../to-pay/facts/orders';
import { type BillsQuery, getBill, listBills, mailAddress } from './client';
import { askablePeople } from './client/people';
import { toPayOn } from './client/remembered';
import { probeCompanies, refreshSummary, type SummaryRow, summaryRows } from './client/summary';
import { payBillFromMac, takeStep } from './confirmed';
import { BILL_MIME } from './file-rules';
import { type AddOptions, addFiles, billDocument } from './files';
import { tryFilingBillDocument } from './filing/documents';
import { moneyBackReader, owedAgainWords } from './money-back';
import type { PayInput } from './pay';

function company(id: unknown): number {
  return primaryOf(idOf(id));
}

/**
 * Rebuilds the input field by field, so anything beyond these six fields is dropped. With no input
 * at all the method becomes "bank" and no account is named, which refusalToPay then turns down. A
 * bankMc that is not a positive whole number becomes null, and payingBank falls back to the
 * primary company.
 */
function payInputOf({ method, fromAccount, bankMc, when, proofPath, told }: JsonRecord): PayInput {
  return {
    method: text(method) || 'bank',
    fromAccount: text(fromAccount),
    bankMc: isPositiveInteger(bankMc) ? bankMc : null,
    when: text(when),
    proofPath: textOrNull(proofPath),
    told: texts(told),
  };
}

function pickFiles(parent: Sender, title: string): Promise<string[]> {
  // File dialogs take extensions without the leading dot, so ".pdf" has to become "pdf".
  const extensions = [...BILL_MIME.keys()].map((extension) => extension.slice(1));
  return host().dialogs.openFiles({ parent, title, multiple: true, filters: [{ name: 'Bills', extensions }] });
}

/**
 * The answer is not ok both when the bill can't be read and when filing gives no document;
 * invoiceId is null in either case.
 */
async function toRecords(mcId: number, bill: string): Promise<{ ok: boolean; invoiceId: number | null }> {
  const read = await getBill(mcId, bill);
  const invoiceId = read.ok ? await tryFilingBillDocument(mcId, read.bill) : null;
  return { ok: invoiceId !== null, invoiceId };
}

async function shownBill(primary: number, id: string) {
  const read = await getBill(primary, id);
  // A failed read goes back unchanged, so the caller can still tell its error.
  if (!read.ok) return read;
  const { name: payee, iban } = read.bill.payee;
  const accountsBefore = accountsOfPayees(primary)(payee ?? '');
  const account = accountCaution({ payee, iban, accountsBefore });
  return {
    ...read,
    moneyBack: moneyBackReader(primary)(read.bill),
    owedAgain: owedAgainWords(primary, read.bill.bill),
    accountCaution: account,
  };
}

async function shownBills(primary: number, query: BillsQuery) {
  const read = await listBills(primary, query);
  if (!read.ok) return read;
  // The reader is made once for the whole list. Rows say only whether money came back, while
  // shownBill gives the words.
  const moneyBackOf = moneyBackReader(primary);
  return { ...read, bills: read.bills.map((row) => ({ ...row, cameBack: moneyBackOf(row) !== null })) };
}

/** What whoever pays the bill is told first. */
async function cautionsAgainst(primary: number, id: string): Promise<string[]> {
  const read = await getBill(primary, id);
  // The result is a bare list, and an empty one would read as a bill without cautions, so a failed
  // read has to throw.
  if (!read.ok) throw new Error(read.error);
  return billCautions(primary, read.bill, await orderBook(primary));
}

async function summary(mcIds: number[], refresh: boolean): Promise<SummaryRow[]> {
  if (refresh) return refreshSummary(mcIds, true);
  // Without a refresh the answer doesn't wait for the probe, so what that finds can show only in a
  // later request.
  background('[bills] summary', () => probeCompanies(mcIds));
  return summaryRows(mcIds);
}

/** The window waits for these at launch, and the counts take longer. */
function switches(mcIds: number[]): Pick<SummaryRow, 'mcId' | 'on'>[] {
  background('[bills] switches', () => probeCompanies(mcIds));
  return mcIds.map((mcId) => ({ mcId, on: toPayOn(mcId) }));
}

export const billOperations = {
  billsList: (_sender: Sender, id: number, query?: BillsQuery) => shownBills(company(id), query ?? {}),
  billGet: (_sender: Sender, id: number, bill: string) => shownBill(company(id), text(bill)),
  billCautions: (_sender: Sender, id: number, bill: string) => cautionsAgainst(company(id), text(bill)),
  billAddFiles: (_sender: Sender, id: number, paths: string[], options?: AddOptions) =>
    addFiles(idOf(id), texts(paths), { channel: text(options?.channel), note: text(options?.note) }),
  billAct: (_sender: Sender, id: number, bill: string, action: BillAction, body?: JsonRecord) =>
    takeStep(company(id), text(bill), text(action), record(body)),
  billPay: (_sender: Sender, id: number, bill: string, input?: PayInput) =>
    payBillFromMac(idOf(id), text(bill), payInputOf(record(input))),
  billDocument: (_sender: Sender, id: number, bill: string, sha256: string) =>
    billDocument(idOf(id), text(bill), text(sha256)),
  // Only a literal true rotates the address; 1 or "true" does not.
  billsMailAddress: (_sender: Sender, id: number, rotate?: boolean) => mailAddress(company(id), rotate === true),
  billPeople: (_sender: Sender, id: number) => askablePeople(company(id)),
  billPickFiles: (sender: Sender, title?: string) => pickFiles(sender, text(title) || 'Add a bill'),
  billToRecords(_sender: Sender, id: number, bill: string) {
    // The role is checked before the bill is read or anything is filed.
    assertRole(company(id), 'receipts.add');
    return toRecords(company(id), text(bill));
  },
  // Ids are resolved before duplicates are dropped: if 7 and 8 both belong to primary 7, the list
  // becomes [7] and the company is counted once.
  toPaySummary: (_sender: Sender, ids: number[], refresh?: boolean) =>
    summary(unique(list(ids).map(company)), Boolean(refresh)),
  toPaySwitches: (_sender: Sender, ids: number[]) => switches(unique(list(ids).map(company))),
} satisfies Operations;
