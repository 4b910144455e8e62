/** The owner's home: what the companies hold, what moved, and what waits for a decision. */
import { promptly, type Steps } from '#core/base/steps';
import { type BillBudget, billBudget } from '#core/budget/bill-check';
import { runningYear } from '#core/budget/running-year';
import { lastQuarter } from '#core/company/overview/needs';
import { isWagesPaper } from '#core/documents/rights';
import { invoiceCategory } from '#core/ledger/allocations';
import { paidBillReader } from '#core/payments/bills/filing/papers';
import { billState } from '#core/payments/bills/told';
import type { PaymentRow } from '#core/payments/records';
import { proposedOrder } from '#core/provisioning/bills/matching';
import { paymentRecordIdOf } from '#core/sharing/outbox/hooks/payments';
import { fromSnapshot, sql } from '#core/store/db';
import { guarded, guardedAnswer, guardedSteps } from '#core/store/guarded';
import { get } from '#core/store/managed-clients';
import { bankName } from '#shared/bank-kinds';
import { getOrCreate } from '#shared/collections';
import { addMonths, isDay, localDay, startOfMonth } from '#shared/days';
import { toCents } from '#shared/money';
import { maxIso } from '#shared/stamps';
import { homeExtraOf } from '../extras';
import { budgetLinesOf, budgetsToApprove } from '../reads/budget';
import { arrivalOf, bankAtOf, cashOf, homeCompanies } from '../reads/companies';
import { type Payee, type PayeeHistory, payeeHistories } from '../reads/payees';
import { askedOfOwner, waitingAtBank } from '../reads/payments';
import { ledgerFromOf, txnsIn } from '../reads/transactions';
import { vatOf } from '../reads/vat';
import type {
  ApprovalFacts,
  BankWait,
  BudgetLineUse,
  DaySpan,
  HomeCompany,
  HomeOptions,
  OwnerCompanyFacts,
  OwnerHomeFacts,
} from '../records';

/** A payment on which the owner decides, with the budget of its company. */
interface Asked {
  mcId: number;
  payment: PaymentRow;
  /** The day of its paper: what December owes is of that year, though it is decided in January. */
  owedOn: string;
  /**
   * Also the key under which payeeHistories returns its answer, so the same object has to be
   * carried along.
   */
  payee: Payee;
  /**
   * These are the lines of the budget year in which owedOn falls, not necessarily of the current
   * one.
   */
  budgets: readonly BudgetLineUse[];
}

/** What the ledger and the documents tell of it. */
interface Known {
  asked: Asked;
  /**
   * The key of this payment in the decide record that the home returns.
   */
  recordId: string;
  /**
   * The budget is missing here because it takes asynchronous reads, which ownerFacts makes after
   * the snapshot.
   */
  facts: Omit<ApprovalFacts, 'budget'>;
  /** What it is for. */
  category: string | null;
}

/**
 * The names match the column aliases in sourceOf. The status is null when the document has no VAT
 * determination.
 */
interface Source {
  number: string | null;
  status: string | null;
}

/**
 * The bank's kind comes from the payment's own managed client, since a company may have several
 * banks of different kinds.
 */
function bankWaitOf(payment: PaymentRow): BankWait {
  const bankKind = get(payment.managed_client_id)?.bank_kind ?? '';
  return {
    paymentId: payment.id,
    mcId: payment.managed_client_id,
    amount: payment.amount,
    currency: payment.currency,
    beneficiaryName: payment.beneficiary_name,
    reference: payment.reference,
    bankName: bankName(bankKind),
    bankKind,
    createdAt: maxIso(payment.created_at),
  };
}

async function askedOf({ mcId, ids }: HomeCompany, time: number): Promise<Asked[]> {
  // Promises are kept, not results: all payments start before the first read ends, and those of
  // one running year then share a single read.
  const budgets = new Map<number, Promise<BudgetLineUse[]>>();
  const asked = askedOfOwner(ids).map(async (payment) => {
    // Without a readable paper the payment counts as owed today. An invoice of 2025-12-31 decided
    // in June 2026 is held against the 2025 budget.
    const owedOn = dayOfPaper(payment) ?? localDay(time);
    return {
      mcId,
      payment,
      owedOn,
      payee: { paymentId: payment.id, ids, iban: payment.beneficiary_iban, name: payment.beneficiary_name },
      budgets: await getOrCreate(budgets, runningYear(mcId, owedOn), () => budgetLinesOf(mcId, owedOn)),
    };
  });
  // The order of askedOfOwner is kept, and one failed budget read rejects the whole list.
  return Promise.all(asked);
}

/**
 * Gives null when there is no document, its row is gone, the read fails or the stored text is no
 * day; askedOf then supplies today.
 */
function dayOfPaper({ source_invoice_id: documentId }: PaymentRow): string | null {
  const query = sql<string | null>('SELECT issue_date FROM parsed_invoices WHERE id = ?').pluck();
  const day = documentId === null ? null : guarded('the invoice', () => query.get(documentId));
  return isDay(day) ? day : null;
}

/**
 * The left join keeps a document that has no VAT determination, so its invoice number is still
 * shown. Undefined means that the document itself is gone.
 */
function sourceOf(documentId: number): Source | undefined {
  return sql<Source>(`
    SELECT document.invoice_number AS number, vat.status FROM parsed_invoices AS document
    LEFT JOIN vat_determinations AS vat ON vat.invoice_id = document.id WHERE document.id = ?
  `).get(documentId);
}

function knownOf(asked: Asked, recordId: string, history: PayeeHistory | undefined): Known {
  const { source_invoice_id: documentId, beneficiary_iban: iban } = asked.payment;
  const source = documentId === null ? null : guarded('the invoice', () => sourceOf(documentId));
  const ofInvoice = documentId === null ? null : guarded('the invoice’s lines', () => invoiceCategory(documentId));
  // An invoice counts as checked only when a determination exists and its status is neither of
  // these two; a document without one is unchecked.
  const isChecked = Boolean(source?.status) && source?.status !== 'review' && source?.status !== 'not-read';
  // The invoice's own lines decide the category, and the payee's past category serves only where
  // they give none. A berth paid before as "Port & marina" is placed there without any invoice.
  return {
    asked,
    recordId,
    facts: { invoiceNumber: source?.number ?? null, invoiceChecked: isChecked, iban, ibanSeen: history?.ibanSeen ?? 0 },
    category: ofInvoice ?? history?.payeeCategory ?? null,
  };
}

function* whatIsKnown(all: readonly Asked[]): Steps<Known[]> {
  // Asked once for all payments, before the loop, as each payment then only looks up its own
  // payee.
  const histories = yield* payeeHistories(all.map(({ payee }) => payee));
  const known: Known[] = [];
  for (const asked of all) {
    const recordId = guarded('the payment’s record', () => paymentRecordIdOf(asked.payment));
    // The answer is keyed by record id, so a payment for which none can be found is left out of
    // the decisions.
    if (recordId) known.push(knownOf(asked, recordId, histories.get(asked.payee)));
    // Lets other work run between two payments, since the lookups for each are synchronous.
    yield;
  }
  return known;
}

/**
 * A budget by lines takes the payment where it would take its bill. What was approved is counted already: a bill, somebody's
 * wages, or the order that it most likely pays.
 */
async function placeInLines({ asked, facts, category }: Known): Promise<BillBudget | null> {
  const { mcId, payment, owedOn } = asked;
  // Finds the bill that this payment settles, if there is one; its state then tells whether the
  // cost is counted already.
  const id = paidBillReader(mcId)(payment);
  const isWages = isWagesPaper({ invoice_number: facts.invoiceNumber });
  const bill = {
    amountMinor: toCents(payment.amount),
    currency: payment.currency,
    date: owedOn,
    payee: payment.beneficiary_name,
  };
  // Wages count as approved without looking for a bill. With neither wages nor a bill the state
  // stays empty, and the proposed order is what can still show that the cost was counted.
  const state = isWages ? 'approved' : id && billState(mcId, id);
  return billBudget(mcId, { ...bill, category, id, state, order: await proposedOrder(mcId, bill) });
}

/** What the year's line comes to once this is paid. A budget by category has a line for each. */
async function budgetUseOf(known: Known): Promise<ApprovalFacts['budget']> {
  const { payment, budgets } = known.asked;
  // A single line with a state marks the whole budget as one by lines; budgets by category carry
  // none.
  const isByLines = budgets.some(({ state }) => state);
  // If the placing fails there is no check either, so nothing is added for the payment.
  const placed = isByLines ? await guardedAnswer('the budget’s line', () => placeInLines(known)) : null;
  // Two lines may have one name.
  const isIt = (each: BudgetLineUse) =>
    isByLines ? each.line === placed?.line?.qzid : each.category === known.category;
  // A line without a yearly amount is passed over, because the share below divides by it.
  const line = budgets.find((each) => isIt(each) && each.annualCents > 0);
  if (!line) return null;
  // For a budget by category, a payment in another currency adds nothing; it is not converted.
  const paidInIt = payment.currency === line.currency ? toCents(payment.amount) : 0;
  // By lines, the check has already left out what was approved before, so adding the full amount
  // here would count it twice.
  const adds = isByLines ? (placed?.check?.adds_minor ?? 0) : paidInIt;
  // With 40,000 cents for the year, 10,000 spent and a payment of 100 EUR, this gives (10,000 +
  // 10,000) / 40,000 = 0.5. Above 1 the line is overspent.
  return { category: line.category, used: (line.actualCents + adds) / line.annualCents };
}

function* companyFacts(company: HomeCompany, ranges: readonly DaySpan[], time: number): Steps<OwnerCompanyFacts> {
  const { mcId, label, ids } = company;
  const cash = cashOf(ids);
  const extra = yield* guardedSteps('the extras', () => homeExtraOf(company, cash, time, null));
  // The bank's freshness is measured from the first day of last month: on 15 June that is 1 May.
  // Unreadable budgets count as none to approve.
  return {
    mcId,
    label,
    ...arrivalOf(mcId),
    cash,
    bankAt: bankAtOf(ids, addMonths(startOfMonth(localDay(time)), -1)),
    ledgerFrom: ledgerFromOf(ids),
    txns: yield* txnsIn(company, ranges),
    vat: yield* vatOf(company, lastQuarter(time), { glance: true }),
    bankWaits: waitingAtBank(ids).map(bankWaitOf),
    budgetWaits: guarded('the budgets', () => budgetsToApprove(mcId)) ?? 0,
    ...(extra && { extra }),
  };
}

/**
 * One generator reads companies and payments, so both come from the same snapshot and the figures
 * agree with each other.
 */
function* gather(covered: readonly HomeCompany[], asked: readonly Asked[], ranges: readonly DaySpan[], time: number) {
  const companies: OwnerCompanyFacts[] = [];
  for (const company of covered) companies.push(yield* companyFacts(company, ranges, time));
  return { companies, known: yield* whatIsKnown(asked) };
}

export async function ownerFacts({ mcIds, ranges = [] }: HomeOptions, time: number): Promise<OwnerHomeFacts> {
  const covered = homeCompanies(mcIds);
  const asked: Asked[] = [];
  // Must precede the snapshot, since the budgets are awaited and the generator cannot wait for
  // them.
  for (const company of covered) asked.push(...(await askedOf(company, time)));
  const { companies, known } = await promptly(fromSnapshot(gather(covered, asked, ranges, time)));
  const decide: OwnerHomeFacts['decide'] = {};
  // Runs after the snapshot, one payment at a time, for the same reason. Keys are added in the
  // order of the payments.
  for (const each of known) decide[each.recordId] = { ...each.facts, budget: await budgetUseOf(each) };
  return {
    generatedAt: new Date(time).toISOString(),
    companies,
    decide,
    updatedAt: maxIso(...covered.map(({ ids }) => bankAtOf(ids))),
  };
}
