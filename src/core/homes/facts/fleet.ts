/** The manager's home: how each company of the fleet stands, and what it needs. */
import { bankLeaseState, holdsBank } from '#core/bank/lease/state';
import { eachInSteps, promptly, type Steps } from '#core/base/steps';
import { mayRead } from '#core/identity/access';
import { WITHOUT_DOCUMENT } from '#core/ledger/transaction-filter';
import type { TransactionRow } from '#core/ledger/transactions';
import type { PaymentRow } from '#core/payments/records';
import { fromSnapshot, sql } from '#core/store/db';
import { guarded, guardedSteps } from '#core/store/guarded';
import { localDay } from '#shared/days';
import { maxIso } from '#shared/stamps';
import { isOneOf, parseJson, record, textOrNull } from '#shared/values';
import { homeExtraOf } from '../extras';
import { addAmount } from '../extras/series';
import { budgetLinesOf } from '../reads/budget';
import { arrivalOf, bankAtOf, cashOf, homeCompanies } from '../reads/companies';
import { renewalsOf } from '../reads/papers';
import { type Payee, payeeHistories } from '../reads/payees';
import { approvedToSend, askedOfOwner, ownerSaidOf, stateOfAsked } from '../reads/payments';
import { payrollOf } from '../reads/payroll';
import { ROWS_PER_STEP } from '../reads/transactions';
import { lastVatOf } from '../reads/vat';
import type {
  BudgetLineUse,
  FleetCompanyFacts,
  FleetHomeFacts,
  HomeCompany,
  HomeOptions,
  WaitingForOwner,
} from '../records';

/**
 * Reaches renewalsOf as the horizon in days; the operator's home keeps a longer one of its own.
 */
const RENEWAL_DAYS = 30;

/**
 * The type argument of sql only asserts this shape, so it must list the same columns as the SELECT
 * in undocumentedOf.
 */
type UndocumentedRow = Pick<TransactionRow, 'date' | 'amount' | 'currency' | 'wallet_kind'>;

/** An approval of what the payment was before it changed does not decide on it. */
function isOwnersTurn(payment: PaymentRow): boolean {
  // These states end the owner's turn. Whatever else stateOfAsked returns keeps the payment on the
  // waiting list.
  return !isOneOf(stateOfAsked(payment), ['approved', 'declined', 'question']);
}

function holdersOf(ids: readonly number[]): Pick<FleetCompanyFacts, 'bankHolder' | 'holdsBank'> {
  // A bank whose lease cannot be read adds an empty list, so the company's other banks still
  // count.
  const leases = ids.flatMap((id) => guarded('the bank’s lease', () => bankLeaseState(id)) ?? []);
  // Of a free bank the service may name whoever held it last.
  const others = leases.filter(({ status, heldBy }) => status !== 'held' && heldBy?.active);
  // Of several banks held by others, the first label in the order of ids is shown. One held bank
  // is enough for holdsBank, and a failed read counts as not held.
  return {
    bankHolder: others.map(({ heldBy }) => heldBy?.userLabel).find(Boolean) ?? null,
    holdsBank: ids.some((id) => guarded('the bank’s lease', () => holdsBank(id))),
  };
}

/** The payments that lack a document. One whose document is still to be checked has it, and money received needs no receipt. */
function* undocumentedOf(ids: readonly number[]): Steps<FleetCompanyFacts['undocumented']> {
  const found: FleetCompanyFacts['undocumented'] = { count: 0, byCurrency: {}, cards: 0, oldest: null };
  // Outgoing amounts can be negative, so -40 and -60 add up to 100. A row without an amount still
  // raises the count, and one without a currency goes under EUR.
  const count = ({ date, amount, currency, wallet_kind }: UndocumentedRow) => {
    found.count += 1;
    addAmount(found.byCurrency, currency || 'EUR', Math.abs(amount ?? 0));
    if (wallet_kind === 'card') found.cards += 1;
    // ISO days sort as text, so comparing strings finds the earliest. An undated row is counted
    // but leaves oldest alone.
    if (date && (!found.oldest || date < found.oldest)) found.oldest = date;
  };
  // Banks whose transactions this person may not read add nothing, so a count of zero can also
  // mean no access.
  for (const id of ids.filter((bank) => mayRead(bank, 'txn.read'))) {
    const rows = sql<UndocumentedRow>(`
      SELECT date, amount, currency, wallet_kind FROM bank_transactions
      WHERE managed_client_id = ? AND direction = 'out' AND ${WITHOUT_DOCUMENT}
    `);
    // Rows are taken one by one from the iterator, with a pause after each batch, so a long ledger
    // is neither loaded whole nor counted in one go.
    yield* eachInSteps(rows.iterate(id), ROWS_PER_STEP, count);
  }
  return found;
}

/**
 * A payment without an IBAN is not flagged as the first to its payee, since nothing could be
 * looked up for it. Where the request has no usable time, the payment's creation stands in for
 * askedAt.
 */
function waitingPayment(payment: PaymentRow, ibanSeen: number): WaitingForOwner {
  const request = record(parseJson(payment.approval_request_json));
  return {
    amount: payment.amount,
    currency: payment.currency,
    beneficiaryName: payment.beneficiary_name,
    reference: payment.reference,
    askedAt: maxIso(textOrNull(request.at)) ?? maxIso(payment.created_at),
    askNote: textOrNull(request.note),
    firstToPayee: Boolean(payment.beneficiary_iban?.trim()) && ibanSeen === 0,
  };
}

/** By the company's primary managed client. */
function* waitingByCompany(companies: readonly HomeCompany[]): Steps<Map<number, WaitingForOwner[]>> {
  // The payments of all companies go into one list, so that payeeHistories runs once and not per
  // company.
  const waiting = companies.flatMap(({ mcId, ids }) =>
    askedOfOwner(ids)
      .filter(isOwnersTurn)
      .map((payment) => {
        // This very object is the key under which the history is found below, so a copy would find
        // nothing. Only ibanSeen is used here, hence no name.
        const payee: Payee = { paymentId: payment.id, ids, iban: payment.beneficiary_iban, name: null };
        return { mcId, payment, payee };
      }),
  );
  const histories = yield* payeeHistories(waiting.map(({ payee }) => payee));
  const byCompany = Map.groupBy(waiting, ({ mcId }) => mcId);
  // A company with nothing waiting has no entry, which is why fleetFacts falls back to an empty
  // list.
  return new Map(
    [...byCompany].map(([mcId, payments]) => [
      mcId,
      payments.map(({ payment, payee }) => waitingPayment(payment, histories.get(payee)?.ibanSeen ?? 0)),
    ]),
  );
}

function* companyFacts(
  company: HomeCompany,
  given: Pick<FleetCompanyFacts, 'budgets' | 'waitingOwner'>,
  time: number,
  since: number | null,
): Steps<FleetCompanyFacts> {
  const { mcId, label, uid, ids } = company;
  const cash = cashOf(ids);
  // A failure here yields nothing and becomes the zero figures below, so the rest of the company's
  // facts survive.
  const undocumented = yield* guardedSteps('the payments without documents', () => undocumentedOf(ids));
  const extra = yield* guardedSteps('the extras', () => homeExtraOf(company, cash, time, since));
  // The key extra is left out altogether when the extras gave nothing.
  return {
    mcId,
    label,
    ...arrivalOf(mcId),
    companyUid: uid,
    cash,
    bankAt: bankAtOf(ids, localDay(time)),
    ...holdersOf(ids),
    ...given,
    ownerSaid: [...approvedToSend(ids), ...ownerSaidOf(ids)],
    undocumented: undocumented ?? { count: 0, byCurrency: {}, cards: 0, oldest: null },
    renewals: renewalsOf(ids, time, RENEWAL_DAYS),
    payroll: payrollOf(ids, time),
    vat: yield* lastVatOf(company, time),
    ...(extra && { extra }),
  };
}

export async function fleetFacts({ mcIds, since }: HomeOptions, time: number): Promise<FleetHomeFacts> {
  const covered = homeCompanies(mcIds);
  const budgets = new Map<number, BudgetLineUse[]>();
  // Budgets are awaited before the snapshot begins, because the generator below is synchronous and
  // cannot await.
  for (const { mcId } of covered) budgets.set(mcId, await budgetLinesOf(mcId, localDay(time)));
  return promptly(
    fromSnapshot(
      (function* () {
        const waiting = yield* waitingByCompany(covered);
        const companies: FleetCompanyFacts[] = [];
        for (const company of covered) {
          const given = { budgets: budgets.get(company.mcId) ?? [], waitingOwner: waiting.get(company.mcId) ?? [] };
          // A missing since becomes null, while text that is no date becomes NaN and is passed on
          // as such.
          companies.push(yield* companyFacts(company, given, time, since ? Date.parse(since) : null));
        }
        return { generatedAt: new Date(time).toISOString(), companies };
      })(),
    ),
  );
}
