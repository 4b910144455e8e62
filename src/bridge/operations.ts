/**
 * Every operation that the pages can call. A feature writes its own table and lists it here.
 */

import { aiOperations } from '#core/ai/operations';
import { aiJobOperations } from '#core/ai-jobs/operations';
import { appOperations } from '#core/app/operations';
import { hostingOperations } from '#core/archive/hosting/operations';
import { keyringOperations } from '#core/archive/keyring/operations';
import { archiveOperations } from '#core/archive/operations';
import { askOperations } from '#core/ask/operations';
import { bankAccessOperations } from '#core/bank/access/operations';
import { bankCardOperations } from '#core/bank/operations/cards';
import { bankConnectionOperations } from '#core/bank/operations/connections';
import { bankConnectorOperations } from '#core/bank/operations/connectors';
import { bankReadOperations } from '#core/bank/operations/reads';
import { bankSignInOperations } from '#core/bank/operations/sign-in';
import { revolutOperations } from '#core/bank/revolut/operations';
import { budgetOperations } from '#core/budget/operations';
import { planOperations } from '#core/budget/plan-operations';
import { serviceReportOperations } from '#core/budget/service-reports/operations';
import { cashBookOperations } from '#core/cash/book/operations';
import { cashForecastOperations } from '#core/cash/forecast/operations';
import { companyCardOperations } from '#core/company/card/operations';
import { companyOperations } from '#core/company/operations';
import { companyProfileOperations } from '#core/company/profile/operations';
import { rosterOperations } from '#core/company/roster/operations';
import { rulesOperations } from '#core/company/rules/operations';
import { verificationOperations } from '#core/company/verifications/operations';
import { documentOperations } from '#core/documents/operations';
import { homeOperations } from '#core/homes/operations';
import type { HomeFactsOf, HomeKind, HomeOptions } from '#core/homes/records';
import { dextOperations } from '#core/import/dext/operations';
import { importOperations } from '#core/import/operations';
import { invoicingOperations } from '#core/invoicing/operations';
import { counterpartyOperations } from '#core/ledger/counterparties/operations';
import { ledgerOperations } from '#core/ledger/operations';
import { networkOperations } from '#core/network/operations';
import { billOperations } from '#core/payments/bills/operations';
import { issuedInvoiceOperations } from '#core/payments/issued-invoices/operations';
import { paymentOperations } from '#core/payments/operations';
import { personalOperations } from '#core/payments/personal/operations';
import { payreqOperations } from '#core/payments/requests/operations';
import { toPayOperations } from '#core/payments/to-pay/operations';
import { crewOperations } from '#core/payroll/crew/operations';
import { payrollOperations } from '#core/payroll/operations';
import { provisioningMemberOperations } from '#core/provisioning/member-operations';
import { provisioningReadOperations } from '#core/provisioning/read-operations';
import { provisioningWorkflowOperations } from '#core/provisioning/workflow-operations';
import { reconcileOperations } from '#core/reconcile/operations';
import { recordOperations } from '#core/sharing/records/operations';
import { signInOperations } from '#core/sign-in/operations';
import { statementOperations } from '#core/statements/operations';
import { networkLedgerOperations } from '#core/sync/older-road/operations';
import { syncOperations } from '#core/sync/operations';
import { refreshOperations } from '#core/sync/refresh/operations';
import { vaultOperations } from '#core/sync/vault/operations';
import { vatOperations } from '#core/vat/operations';
import { vatSummaryOperations } from '#core/vat/summary/operations';
import { maintenanceOperations } from '#core/vessel/maintenance/operations';
import { vesselOperations } from '#core/vessel/operations';
import type { PageWindow } from '#host/host';

/** The window whose page made the call. */
export type Sender = PageWindow;

/**
 * A feature's table, checked with `satisfies Operations`. The parameter types say what a page
 * should send; a page may send anything, so a handler still converts what it takes.
 */
export type Operations = Record<string, (sender: Sender, ...args: never[]) => unknown>;

/** One line for each feature's table. */
export function operationTables() {
  // A feature's operations count only once its table stands here: `Handlers` takes its type from
  // this list, and the tests that send junk and stray pages walk it. `as const` keeps the list a
  // tuple, so that each table's own type survives to be read with `[number]`; it also makes the
  // list readonly, which is why the tests hold it as `readonly Operations[]`. The array is built
  // anew at each call, but the tables in it are the same objects. They are read when the function
  // is called and not when this module loads.
  return [
    appOperations,
    vatOperations,
    aiOperations,
    aiJobOperations,
    documentOperations,
    dextOperations,
    importOperations,
    vatSummaryOperations,
    rosterOperations,
    recordOperations,
    vaultOperations,
    syncOperations,
    ledgerOperations,
    counterpartyOperations,
    reconcileOperations,
    networkLedgerOperations,
    paymentOperations,
    personalOperations,
    billOperations,
    toPayOperations,
    payreqOperations,
    issuedInvoiceOperations,
    invoicingOperations,
    bankSignInOperations,
    bankConnectionOperations,
    bankConnectorOperations,
    revolutOperations,
    bankAccessOperations,
    bankReadOperations,
    bankCardOperations,
    signInOperations,
    keyringOperations,
    companyOperations,
    companyCardOperations,
    rulesOperations,
    verificationOperations,
    companyProfileOperations,
    vesselOperations,
    maintenanceOperations,
    serviceReportOperations,
    networkOperations,
    refreshOperations,
    archiveOperations,
    hostingOperations,
    statementOperations,
    payrollOperations,
    crewOperations,
    cashBookOperations,
    cashForecastOperations,
    budgetOperations,
    planOperations,
    provisioningReadOperations,
    provisioningWorkflowOperations,
    provisioningMemberOperations,
    askOperations,
    homeOperations,
  ] as const;
}

/**
 * Turns a union into an intersection. The first condition is applied to each member of the union
 * by itself and makes a function that takes that member; a single parameter type that suits all
 * those functions must then be all the members at once. So `{ a: F } | { b: G }` becomes `{ a: F }
 * & { b: G }`, and both `a` and `b` can be reached. On the plain union TypeScript would allow only
 * names that all the tables share. `extends unknown` is always true and stands there just to split
 * the union, so it must not be simplified away.
 */
type Intersection<Union> = (Union extends unknown ? (each: Union) => void : never) extends (all: infer All) => void
  ? All
  : never;

/** All the tables as one record of handlers. */
export type Handlers = Intersection<ReturnType<typeof operationTables>[number]>;

/** As a page calls them. Their answer follows from an argument, which the handlers' types cannot tell. */
export interface OperationsByArgument {
  /**
   * `Kind` is inferred from the first argument, so a page that passes one particular kind gets
   * that kind's facts and need not narrow a union of them all. A page that passes a variable of
   * several kinds gets the union of their facts. The window that asks is not a parameter here,
   * because a page does not send it, whereas a handler takes it first. This is a type alone: it
   * converts and checks nothing at run time, so the handler must itself return the facts that
   * belong to the kind it was given.
   */
  roleHomeFacts<Kind extends HomeKind>(kind: Kind, options?: HomeOptions): Promise<HomeFactsOf[Kind]>;
}
