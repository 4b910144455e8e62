/** The Contracts tab. */
import { FileSignature } from 'lucide';
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import { chip, wordsChip } from '#pages/kit/chip';
import { type Content, el } from '#pages/kit/el';
import { dayWord, ibanGrouped } from '#pages/kit/format';
import { stack } from '#pages/kit/layout';
import { confirmSheet } from '#pages/kit/sheets/ask';
import { emptyState } from '#pages/kit/states';
import { table } from '#pages/kit/table';
import { muted, truncated } from '#pages/kit/text';
import { contractStatus } from '#shared/payroll/people';
import type { Contract } from '#shared/payroll/records';
import { CONTRACT_STATUS, fmt, isUnverified, type Payroll, packById, packTitle, providerById } from '../panel/model';
import { type Panel, rowActions, tabHead, withDetail } from '../panel/parts';
import { asItStands, editContract, openContractForm, openEndContractForm } from './form';

/**
 * Nothing is stored here: the reading only fills the form, and a contract exists once that form is
 * saved. When no extraction comes back, no form opens and the tab stays as it is.
 */
async function readContract(panel: Panel): Promise<void> {
  const extraction = await bridge.payrollContractExtract(panel.mcId);
  if (extraction) openContractForm(panel, null, extraction);
}

/**
 * This skips the form and with it the gate of `gateOf`, so whether the terms suffice is decided by
 * the save call. If that call fails, the reread is not reached and the row keeps its draft
 * buttons.
 */
async function activate(panel: Panel, contract: Contract): Promise<void> {
  await bridge.payrollContractSave(panel.mcId, { ...(await asItStands(panel, contract)), status: 'active' });
  await panel.reread();
}

async function remove(panel: Panel, { id, employeeName }: Contract): Promise<void> {
  const isSure = await confirmSheet({
    title: `Delete the contract for ${employeeName}?`,
    message: 'The contract is deleted from this company. A contract with payslips can only be ended, never deleted.',
    confirmLabel: 'Delete',
    danger: true,
  });
  // Declining ends here, before any request. After a deletion the reread is what brings the table
  // up to date.
  if (!isSure) return;
  await bridge.payrollContractRemove(panel.mcId, id);
  await panel.reread();
}

function employeeCell({ employeeName, employeeIban, providerId }: Contract): HTMLElement {
  const title = 'The payslip can be issued; Pay cannot draft the transfer';
  // Three outcomes are possible. An IBAN is shown grouped; without one, a contract paid directly
  // gets the warning chip; and one with a provider gets nothing, since its pay goes through the
  // payroll company and the employee's own account is not needed for it.
  const account = employeeIban
    ? muted(truncated(ibanGrouped(employeeIban)))
    : !providerId && chip('No IBAN', 'warn', { title });
  return stack({ gap: 0 }, el('span', { class: 'pr-name' }, truncated(employeeName)), account);
}

/**
 * The whole text is repeated as the tooltip, so a long name can still be read where the cell shows
 * only part of it.
 */
function twoLines(text: string): HTMLElement {
  return el('span', { class: 'pr-two-lines', title: text }, text);
}

function packCell(payroll: Payroll, { rulePack }: Contract): Content {
  // This case must leave early, because the lookups below need a pack id.
  if (!rulePack) return chip('No rule pack', 'bad');
  const title = 'This pack cannot run until a named person records its rates — see Rule packs';
  // The flag stands under the pack's title and does not replace it, so the reader still sees which
  // pack needs its rates recorded.
  const flag = isUnverified(packById(payroll, rulePack)) && chip('Unverified', 'bad', { title });
  return stack({ gap: 1 }, twoLines(packTitle(payroll, rulePack)), flag);
}

function periodCell({ startDate, endDate }: Contract): HTMLElement {
  // A contract without an end date reads as its start followed by “→ open”.
  return withDetail(dayWord(startDate), ` → ${endDate ? dayWord(endDate) : 'open'}`);
}

/** One whose last day has passed may still be to pay, so nobody is led to delete it before having ended it. */
function actionsCell(panel: Panel, contract: Contract): HTMLElement {
  // The stored status decides here, while the Status column goes by `contractStatus`. A draft gets
  // Edit, Activate and Delete; an active contract gets Edit and End…; an ended one gets Edit and
  // Delete. Delete and End… thus never appear together.
  const { status } = contract;
  const size = 'small';
  return rowActions(
    button('Edit', { size, onClick: () => editContract(panel, contract) }),
    status === 'active' && button('End…', { size, onClick: () => openEndContractForm(panel, contract) }),
    status === 'draft' && button('Activate', { size, kind: 'primary', onClick: () => activate(panel, contract) }),
    status !== 'active' && button('Delete', { size, kind: 'caution', onClick: () => remove(panel, contract) }),
  );
}

function contractsTable(panel: Panel): HTMLElement {
  const { state } = panel;
  // The basis is shown with the amount because the same figure means different pay as net or
  // gross. Any basis other than `net` is labelled gross.
  const pay = ({ monthlyAmount, currency, basis }: Contract) =>
    withDetail(fmt(monthlyAmount, currency), basis === 'net' ? 'net agreed' : 'gross');
  // “Direct” is kept for contracts without a provider id. If there is an id but the state has no
  // such provider, the general “Payroll company” appears, so the row is not mistaken for direct
  // payment.
  const route = ({ providerId }: Contract) =>
    providerId ? twoLines(providerById(state, providerId)?.name ?? 'Payroll company') : 'Direct';
  return table({
    label: 'Contracts',
    rows: state.contracts,
    columns: [
      { title: 'Status', cell: (contract) => wordsChip(CONTRACT_STATUS[contractStatus(contract)]) },
      { title: 'Employee', grow: true, cell: employeeCell },
      { title: 'Role', wrap: true, cell: ({ role }) => role || '—' },
      { title: 'Monthly pay', numeric: true, cell: pay },
      { title: 'Period', cell: periodCell },
      { title: 'Paid via', wrap: true, cell: route },
      { title: 'Rule pack', wrap: true, cell: (contract) => packCell(state, contract) },
      { title: 'Actions', titleHidden: true, cell: (contract) => actionsCell(panel, contract) },
    ],
  });
}

/**
 * The head with both ways to add a contract is built before the branch and returned in either
 * case, so the first contract can be added from the empty tab.
 */
export function paintContracts(panel: Panel): Content {
  const head = tabHead(
    'The reader extracts the terms with a confidence per field; you confirm every field before anything is computed. A contract needs a rule pack to run.',
    button('Add contract from PDF…', {
      kind: 'primary',
      busyLabel: 'Reading the contract…',
      // The handler returns the promise of `readContract`, which lasts until the extraction has
      // been answered; `busyLabel` is the wording for that wait.
      onClick: () => readContract(panel),
    }),
    button('Add manually', { onClick: () => openContractForm(panel, null, null) }),
  );
  if (panel.state.contracts.length > 0)
    return [head, card({ flush: true, class: 'pr-contracts' }, contractsTable(panel))];
  const text =
    'Scan the employment contract as a PDF, or enter the terms by hand. Each confirmed contract creates an employee profile and joins the next pay run.';
  return [head, emptyState({ icon: FileSignature, title: 'No contracts yet', text })];
}
