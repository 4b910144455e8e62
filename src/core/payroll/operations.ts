import { emit } from '#bridge/events';
import type { Operations, Sender } from '#bridge/operations';
import { perRun } from '#core/base/lifecycle';
import { catchUp } from '#core/company/rules/source';
import { assertCan, mayRead } from '#core/identity/access';
import { NotAllowed } from '#core/identity/errors';
import { fatesOf } from '#core/payments/earlier/cancelled';
import { companyPaymentRows } from '#core/payments/intents';
import { changed } from '#core/sharing/changed';
import { primaryOf } from '#core/store/companies';
import { getOrThrow } from '#core/store/managed-clients';
import { SerialQueues } from '#shared/async';
import { isPeriod } from '#shared/payroll/periods';
import type { ContractInput, EmployeeInput, PayItemInput, PayrollDraft, ProviderInput } from '#shared/payroll/records';
import { idOf, idOrNull, isKeyOf, record, text } from '#shared/values';
import { listContracts, removeContract, saveContract } from './contracts';
import { pickAndExtractContract } from './contracts/extract';
import { previewContract } from './contracts/preview';
import { listEmployees, removeEmployee, saveEmployee } from './employees';
import { numbersOf } from './fields';
import { readTyped, readTypedOnce, sendTyped } from './latest';
import { paidElsewhereRefusal, paidMeanwhileRefusal } from './left-to-pay';
import { followPayments } from './matched';
import type { Table } from './paid';
import { issuePayslip, openPayslip, payslipPayDraft } from './payslips';
import { getPayslip } from './payslips/store';
import { listProviders, removeProvider, saveProvider } from './providers';
import { dropRest, oweRest, PAY_DRAFTS } from './rest';
import { rulePackInfos, verifyRulePack } from './rules/verification';
import { approveRun, computeRun, listRuns, recomputeDrafts } from './runs';
import { listPayItems, removePayItem, savePayItem } from './runs/pay-items';
import { issueSettlement, openSettlement, settlementPayDraft } from './settlements';
import { getSettlement } from './settlements/store';

/** A company's writes take turns: a run computed during a print would delete the payslip that is being issued. */
const turns = perRun(() => new SerialQueues<number>());

const CANCELLED_WORDS = {
  paid: 'The bank paid this salary before its payment was cancelled — it shows as paid once you open Payroll again',
  on_its_way: 'The bank is still making this salary’s cancelled payment — wait until it has ended there',
  waiting: 'This salary’s cancelled payment still waits at its bank — delete it there first',
};

/** Payroll is kept under the company's primary managed client. */
export function companyOf(id: number): number {
  return primaryOf(idOf(id));
}

export function write<Result>(id: number, work: (mcId: number) => Result | Promise<Result>): Promise<Result> {
  const mcId = getOrThrow(companyOf(id)).id;
  return changed(mcId, 'payroll', () => turns().run(mcId, async () => work(mcId)));
}

async function writeTyped<Result>(id: number, work: (mcId: number) => Result): Promise<Result> {
  const result = await write(id, work);
  sendTyped(companyOf(id));
  return result;
}

/** For the terms from which a month's pay is computed. */
function writeTerms<Result>(id: number, work: (mcId: number) => Result): Promise<Result> {
  return writeTyped(id, (mcId) => {
    const result = work(mcId);
    recomputeDrafts(mcId);
    return result;
  });
}

/** Empty for a person who may not see pay. */
function listed<Item>(id: number, list: (mcId: number) => Item[]): Item[] {
  const mcId = companyOf(id);
  return mayRead(mcId, 'payroll.read') ? list(mcId) : [];
}

function readable(id: number): number {
  const mcId = companyOf(id);
  if (!mayRead(mcId, 'payroll.read'))
    throw new NotAllowed('Your role in this company doesn’t allow you to see payroll.');
  return mcId;
}

/** For a payslip or a settlement that another device may have paid just now. */
async function payable(
  mcId: number,
  draftOf: (mcId: number) => PayrollDraft,
  refusalOf = paidMeanwhileRefusal,
): Promise<PayrollDraft> {
  await catchUp(mcId);
  const owed = draftOf(mcId);
  const refusal = refusalOf(mcId, owed.draft) ?? (await cancelledRefusal(mcId, owed.draft));
  if (refusal) throw new Error(refusal);
  return owed;
}

async function cancelledRefusal(mcId: number, { sourceInvoiceId }: PayrollDraft['draft']): Promise<string | null> {
  if (!sourceInvoiceId) return null;
  const cancelled = companyPaymentRows(mcId).filter(
    (row) => row.source_invoice_id === sourceInvoiceId && row.status === 'cancelled',
  );
  // Where its bank does not say, the payment sheet tells the person, who decides.
  for (const { state, error } of await fatesOf(cancelled)) {
    if (isKeyOf(state, CANCELLED_WORDS)) return `${CANCELLED_WORDS[state]}${error ? `: ${error}` : ''}`;
  }
  return null;
}

/** Answers what is left to pay, of which the person has to be told first; null once it is no longer owed. */
async function dropOwed(id: number, table: Table, owedId: number, told?: number | null): Promise<number | null> {
  assertCan(companyOf(id), 'payroll.run');
  // What was sent may be all of it, and yet leave it open: no bank has listed that, or it was for another sum.
  await payable(companyOf(id), (mcId) => PAY_DRAFTS[table](mcId, idOf(owedId)), paidElsewhereRefusal);
  return write(id, (mcId) => dropRest(mcId, table, idOf(owedId), told ?? null));
}

/**
 * Whoever closes a month's pay, or a part of it, is to have seen it as it is with all that was typed. It may have been computed
 * before this computer heard of a colleague's raise.
 */
async function close<Result>(
  id: number,
  runId: number | undefined,
  work: (mcId: number) => Result | Promise<Result>,
  hearColleagues = readTypedOnce,
): Promise<Result> {
  const mcId = companyOf(id);
  assertCan(mcId, 'payroll.run');
  const month = () => listRuns(mcId).find(({ id: each }) => each === runId);
  const figures = () => {
    const run = month();
    return JSON.stringify([run?.totals, run?.blocked, run?.settlements.map(({ total }) => total)]);
  };
  const seen = figures();
  // An approved month keeps its figures.
  if (month()?.status === 'draft') await hearColleagues(mcId);
  await write(mcId, recomputeDrafts);
  if (figures() !== seen) {
    emit('recordsChanged', mcId, '*');
    throw new Error('This month’s pay has changed since it was computed — look at it again first');
  }
  return write(mcId, work);
}

/** The log may have told of a payment before the vault tells of its payslip, which must not be offered again. */
function runsAsPaid(mcId: number) {
  followPayments(mcId);
  return listRuns(mcId);
}

export const payrollOperations = {
  /** As they hold in the month, which is this one unless it is given. */
  payrollRulePacks: (_sender: Sender, id: number, period?: string) =>
    rulePackInfos(companyOf(id), isPeriod(period) ? period : undefined),
  payrollVerifyPack: (
    _sender: Sender,
    id: number,
    packId: string,
    version: string,
    by: string,
    note?: string | null,
    figures?: Record<string, number>,
  ) =>
    writeTerms(id, (mcId) =>
      verifyRulePack(mcId, text(packId), text(version), { by, note, figures: numbersOf(figures) }),
    ),

  payrollEmployeesList: (_sender: Sender, id: number) => listed(id, listEmployees),
  payrollEmployeeSave: (_sender: Sender, id: number, employee: EmployeeInput) =>
    writeTyped(id, (mcId) => saveEmployee(mcId, record(employee))),
  payrollEmployeeRemove: (_sender: Sender, id: number, employeeId: number) =>
    writeTyped(id, (mcId) => removeEmployee(mcId, idOf(employeeId))),

  payrollProvidersList: (_sender: Sender, id: number) => listed(id, listProviders),
  payrollProviderSave: (_sender: Sender, id: number, provider: ProviderInput) =>
    writeTerms(id, (mcId) => saveProvider(mcId, record(provider))),
  payrollProviderRemove: (_sender: Sender, id: number, providerId: number) =>
    writeTerms(id, (mcId) => removeProvider(mcId, idOf(providerId))),

  payrollContractsList: (_sender: Sender, id: number) => listed(id, listContracts),
  payrollContractExtract(_sender: Sender, id: number) {
    const { id: mcId } = getOrThrow(companyOf(id));
    assertCan(mcId, 'payroll.run');
    return pickAndExtractContract(mcId);
  },
  payrollContractSave: (_sender: Sender, id: number, contract: ContractInput) =>
    writeTerms(id, (mcId) => saveContract(mcId, record(contract))),
  payrollContractRemove: (_sender: Sender, id: number, contractId: number) =>
    writeTerms(id, (mcId) => removeContract(mcId, idOf(contractId))),
  payrollPreview: (_sender: Sender, id: number, contract: ContractInput, period: string) =>
    previewContract(companyOf(id), record(contract), text(period)),

  payrollItemsList: (_sender: Sender, id: number, contractId: number, period: string) =>
    listed(id, (mcId) => listPayItems(mcId, idOf(contractId), text(period))),
  payrollItemSave: (_sender: Sender, id: number, item: PayItemInput) =>
    writeTyped(id, (mcId) => savePayItem(mcId, record(item))),
  payrollItemRemove: (_sender: Sender, id: number, itemId: number) =>
    writeTyped(id, (mcId) => removePayItem(mcId, idOf(itemId))),

  payrollRunsList: (_sender: Sender, id: number) => listed(id, runsAsPaid),
  /** With a contract, an approved month takes only its payslip. */
  payrollRunCompute: (_sender: Sender, id: number, period: string, contractId?: number | null) =>
    write(id, (mcId) => computeRun(mcId, period, idOrNull(contractId))),
  payrollRunApprove: (_sender: Sender, id: number, runId: number) =>
    close(id, idOf(runId), (mcId) => approveRun(mcId, idOf(runId)), readTyped),

  payrollPayslipIssue: (_sender: Sender, id: number, payslipId: number) =>
    close(id, getPayslip(companyOf(id), idOf(payslipId))?.runId, (mcId) => issuePayslip(mcId, idOf(payslipId))),
  payrollPayslipOpen: (_sender: Sender, id: number, payslipId: number) => openPayslip(readable(id), idOf(payslipId)),
  payrollPayslipPayDraft: (_sender: Sender, id: number, payslipId: number) =>
    payable(readable(id), (mcId) => payslipPayDraft(mcId, idOf(payslipId))),
  payrollPayslipDropRest: (_sender: Sender, id: number, payslipId: number, told?: number | null) =>
    dropOwed(id, 'payroll_payslips', payslipId, told),
  payrollPayslipOweRest: (_sender: Sender, id: number, payslipId: number) =>
    write(id, (mcId) => oweRest(mcId, 'payroll_payslips', idOf(payslipId))),

  payrollSettlementIssue: (_sender: Sender, id: number, settlementId: number) =>
    close(id, getSettlement(companyOf(id), idOf(settlementId))?.runId, (mcId) =>
      issueSettlement(mcId, idOf(settlementId)),
    ),
  payrollSettlementOpen: (_sender: Sender, id: number, settlementId: number) =>
    openSettlement(readable(id), idOf(settlementId)),
  payrollSettlementPayDraft: (_sender: Sender, id: number, settlementId: number) =>
    payable(readable(id), (mcId) => settlementPayDraft(mcId, idOf(settlementId))),
  payrollSettlementDropRest: (_sender: Sender, id: number, settlementId: number, told?: number | null) =>
    dropOwed(id, 'payroll_settlements', settlementId, told),
  payrollSettlementOweRest: (_sender: Sender, id: number, settlementId: number) =>
    write(id, (mcId) => oweRest(mcId, 'payroll_settlements', idOf(settlementId))),
} satisfies Operations;
