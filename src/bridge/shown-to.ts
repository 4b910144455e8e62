/**
 * Who is answered what a Mac keeps of a company. Colleagues can share one, and it then holds more than each of them may
 * see. Whoever lacks the ability gets the answer of a Mac that holds none of it, so no screen has to know.
 */
import { mayStillRead } from '#core/identity/access';
import type { NeededAbility } from '#shared/abilities';
import { idOf } from '#shared/values';

/** Whoever pays must choose an account, and see what has been paid already, also where the company shows them nothing else. */
const PAYING = ['payments.draft', 'payments.execute', 'payments.approve'] as const;

/** One of the abilities is enough. Each operation takes a managed client first. */
const SHOWN_TO: readonly { abilities: readonly NeededAbility[]; operations: readonly string[] }[] = [
  { abilities: ['bank.hold'], operations: ['bankCredentialsStatus'] },
  {
    abilities: ['bank.read'],
    operations: [
      'bankEntityOverview',
      'bankFundingInstructions',
      'bankStoredAccounts',
      'bankStoredCards',
      'bankWalletStats',
      'statementsAccounts',
    ],
  },
  {
    abilities: ['bank.read', ...PAYING],
    operations: ['bankAccounts', 'bankCardBalance', 'bankCards', 'paymentSources'],
  },
  {
    abilities: ['txn.read'],
    operations: [
      'bankAccountTransactions',
      'bankAllTransactions',
      'bankCardTransactions',
      'bankCombinedTransactions',
      'bankCounterpartyHistory',
      'bankStoredDays',
      'bankStoredTransactions',
      'bankTransactionDetail',
      'bankTransactions',
      'cashAtm',
      'complianceDocLabels',
      'complianceGet',
      'complianceOverride',
      'complianceRecompute',
      'complianceSummaries',
      'complianceSummary',
      'counterpartiesList',
      'counterpartyEnrich',
      'counterpartyFor',
      'counterpartyResolveRow',
      'internalTransferFor',
      'invoiceVatSummary',
      'reconcileQueue',
      'rereadReport',
      'rereadReportCsv',
      'taxesBuildPack',
      'vatLineAnswers',
      'vatRunPrepare',
      'vatRuns',
    ],
  },
  {
    abilities: ['txn.read', ...PAYING],
    operations: ['approvalsList', 'beneficiariesList', 'overviewNeeds', 'paymentEarlier', 'paymentList'],
  },
  {
    abilities: ['txn.read', 'docs.read'],
    operations: [
      'bankDownloadAttachment',
      'bankTransferAttachments',
      'docLinksForTransfer',
      'linksList',
      'linksOpenBankAttachment',
    ],
  },
  // For everybody in the company: the crew find their receipts among the invoices.
  {
    abilities: ['member'],
    operations: [
      'bankSyncHistory',
      'dashboardSummary',
      'invoiceBriefs',
      'invoiceList',
      'invoiceNewestBriefs',
      'provState',
      'recordsList',
      'vatProfileGet',
      'vesselDay',
      'vesselPhoto',
      'vesselProfile',
      'vesselTrack',
      'vesselWhereAt',
    ],
  },
  { abilities: ['docs.read', 'docs.add', ...PAYING], operations: ['toPayOrders'] },
  { abilities: ['payments.request'], operations: ['payreqAttachables'] },
  { abilities: ['txn.read', 'docs.add'], operations: ['notesCounts', 'notesList'] },
  // The news tells suppliers and sums.
  { abilities: ['txn.read', 'docs.read', 'docs.add'], operations: ['networkEvents'] },
  { abilities: ['budget.read'], operations: ['cashcalls'] },
  // Whoever edits a plan saves it whole, and must not start from an empty one.
  { abilities: ['budget.read', 'budget.edit'], operations: ['budgetGetPlan', 'budgetReport', 'budgetSuggest'] },
  {
    abilities: ['txn.read', 'cash.keep'],
    operations: ['cashBook', 'cashBookPdf', 'cashCounts', 'cashLinkedLines', 'cashMoves'],
  },
];

const NEEDED = new Map(
  SHOWN_TO.flatMap(({ abilities, operations }) => operations.map((name) => [name, abilities] as const)),
);

/** The arguments, naming no company where the person may not read what the operation answers. */
export function argumentsShown(operation: string, args: readonly unknown[]): readonly unknown[] {
  const abilities = NEEDED.get(operation);
  const isShown = !abilities || abilities.some((ability) => mayStillRead(idOf(args[0]), ability));
  return isShown ? args : [0, ...args.slice(1)];
}
