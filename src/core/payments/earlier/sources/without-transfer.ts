/** What was paid without a transfer: from a cash box or, as an imported export or To Pay says, in another way. */
import type { LoggedMove } from '#core/cash/book/logged-moves';
import { expensesOf, spentOn } from '#core/cash/book/spent';
import { documentsOfFiles } from '#core/documents/consolidate/identity';
import { isWagesPaper } from '#core/documents/rights';
import { type DocumentRow, documentRow } from '#core/documents/rows';
import { orderOf, orderSupplierReader } from '#core/provisioning/store/records';
import { primaryOf } from '#core/store/companies';
import { shaOfDocQzid } from '#shared/doc-qzid';
import { fromMinor } from '#shared/money';
import { normInvoiceNo } from '#shared/papers/invoice-numbers';
import { joinPresent } from '#shared/text';
import { isKeyOf, parseJson, record, text } from '#shared/values';
import { billsOfDocuments } from '../../bills/filing/papers';
import { isOpenProforma } from '../../bills/filing/proformas';
import { billsPaidOutside, isBillPaid } from '../../bills/told';
import { isOfAnother } from '../other-papers/matched';
import type { Wanted } from '../owed';
import type { EarlierPayment } from '../payment';
import { isSameSum } from '../same-invoice';
import { type Sent, sentFor } from '../sent';

/** How an export says that an invoice was paid without a transfer. */
const PAID_WITH = { cash: 'in cash', own: 'with somebody’s own money', card: 'by card' };

/** Whether an imported export or To Pay says that a document was paid, though no transfer is known. */
export function otherwisePaid(document: DocumentRow): EarlierPayment[] {
  const { id, managed_client_id: mcId, invoice_number: number, total, currency, parsed_json } = document;
  const paidWith = record(record(parseJson(parsed_json)).import).paid_with;
  const primary = primaryOf(mcId);
  const bill = billsOfDocuments(primary).get(id);
  // Somebody may have scanned a payslip, and marked that bill as paid.
  const isScanPaid = () =>
    isWagesPaper(document) && billsPaidOutside(primary).some(({ invoiceNumber }) => invoiceNumber === number);
  const isPaidBill = bill ? isBillPaid(primary, bill) : isScanPaid();
  const how = isKeyOf(paidWith, PAID_WITH) ? PAID_WITH[paidWith] : isPaidBill ? 'as a bill in To Pay' : null;
  // People mark bills as paid later, and an export names no day.
  return how && total && currency
    ? [{ id: `document ${id}`, standing: 'paid', amount: total, currency, day: null, how }]
    : [];
}

/**
 * A till's slip says that its purchase was paid. The crew also buy with their own money, of which no bank tells. When that is paid back,
 * the slip itself is what is paid, and says nothing.
 */
function paidAtTill(paper: DocumentRow, { paperType }: Wanted): EarlierPayment[] {
  const { id, document_type: type, total, currency, issue_date: day } = paper;
  if (type !== 'receipt' || paperType === type || !total || !currency) return [];
  return [{ id: `document ${id}`, standing: 'paid', amount: total, currency, day, how: 'according to a receipt' }];
}

/**
 * The same for the purchase's other papers, where no payment is matched to them: copies, corrections, the till's slip, and the pro forma
 * until its first invoice has come. A paper of another day counts only if its number differs. Otherwise it may be another month's invoice
 * under one contract.
 */
export function otherPapersPaid(owed: Wanted): EarlierPayment[] {
  const papers = owed.copies.flatMap(({ id }) => documentRow(id) ?? []).filter((paper) => !paper.linked_transfer_id);
  return papers.flatMap((paper) => {
    const isDeposit = paper.document_type === 'proforma';
    const isOfNumber = () => normInvoiceNo(paper.invoice_number) === normInvoiceNo(owed.invoiceNumber);
    const isOfIt = () => (isDeposit ? isOpenProforma(paper, owed) : paper.issue_date === owed.issued || !isOfNumber());
    const said = otherwisePaid(paper);
    return (said.length > 0 ? said : paidAtTill(paper, owed)).flatMap((paid) => {
      const how = joinPresent([paid.how, isDeposit && 'on a pro forma'], ' ');
      return isOfIt() ? { ...paid, how, words: paper.invoice_number, isDeposit, isMerelyAlike: true } : [];
    });
  });
}

function ofMove({ id, amountMinor, currency, date: day }: LoggedMove): EarlierPayment {
  return { id, standing: 'paid', amount: fromMinor(-amountMinor, currency), currency, day, how: PAID_WITH.cash };
}

/** By document, what the company's cash boxes have paid for it. */
export function paidInCash(
  documents: readonly Pick<DocumentRow, 'id' | 'managed_client_id'>[],
): Map<number, EarlierPayment[]> {
  const spent = spentOn(documents.map(({ id, managed_client_id }) => ({ id, managedClientId: managed_client_id })));
  return new Map([...spent].map(([document, moves]) => [document, moves.map(ofMove)]));
}

/** The document behind an id that is the same on every device. */
export function paperNamed(mcId: number, qzid: string | null): DocumentRow | null {
  const sha256 = shaOfDocQzid(text(qzid));
  const [paper] = sha256 ? documentsOfFiles(mcId, [sha256]) : [];
  return paper ? documentRow(paper.id) : null;
}

/**
 * What was spent in cash, if it is of the very sum. The slip or the order tells who got it. The slip doesn't show that it was for something
 * else, as the invoice may be of the same purchase.
 */
export function spentInCash(owed: Wanted): Sent[] {
  return expensesOf(primaryOf(owed.mcId)).flatMap((move) => {
    const spent = ofMove(move);
    if (!isSameSum(owed, spent)) return [];
    const paper = paperNamed(owed.mcId, move.doc);
    const order = move.order ? orderOf(owed.mcId, move.order) : null;
    const beneficiaryName = paper?.vendor_name ?? (order && orderSupplierReader(owed.mcId)(order.body));
    const says = { ...spent, beneficiaryName, reference: move.what };
    const copy = owed.copies.find(({ id }) => id === paper?.id);
    const left = paper && isOfAnother(paper.document_type, owed.paperType) ? 0 : spent.amount;
    return sentFor(owed, { ...spent, says, left, copy });
  });
}
