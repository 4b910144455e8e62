/** What the payroll panel holds, and the words that all its tabs share. */
import type { ListedPayment } from '#core/payments/records';
import type { ChipWords } from '#pages/kit/chip';
import { fmtMoney } from '#pages/kit/format';
import { contractStatus } from '#shared/payroll/people';
import { periodLabel } from '#shared/payroll/periods';
import type {
  Contract,
  ContractStatus,
  Employee,
  IssueState,
  PayRun,
  Payslip,
  Provider,
  RulePackInfo,
} from '#shared/payroll/records';
import { compareText, joinPresent, plural } from '#shared/text';
import { formatNumber } from '#shared/written-money';

export interface Payroll {
  contracts: Contract[];
  /** The newest period first. */
  runs: PayRun[];
  packs: RulePackInfo[];
  employees: Employee[];
  providers: Provider[];
}

export type TabId = 'contracts' | 'runs' | 'employees' | 'providers' | 'packs';

/**
 * Spreading this copies the references, not the arrays, so every state built from it shares these
 * five. Replace a list; never push into it.
 */
export const NO_PAYROLL: Payroll = { contracts: [], runs: [], packs: [], employees: [], providers: [] };

export const CONTRACT_STATUS: Record<ContractStatus, ChipWords> = {
  draft: { text: 'Draft', tone: 'warn' },
  active: { text: 'Active', tone: 'ok' },
  ended: { text: 'Ended', tone: 'neutral' },
};

/**
 * Issued has the warning tone because such a slip may still wait for its transfer; see toBePaid.
 */
export const SLIP_STATUS: Record<IssueState['status'], ChipWords> = {
  computed: { text: 'Computed', tone: 'neutral' },
  issued: { text: 'Issued', tone: 'warn' },
  paid: { text: 'Paid', tone: 'ok' },
};

/**
 * Without a currency the bare number is written, as in the lines of lineList.
 */
export function fmt(amount: number, currency?: string): string {
  return currency ? fmtMoney(amount, currency) : formatNumber(amount);
}

export function packById({ packs }: Payroll, id: string | null): RulePackInfo | undefined {
  return packs.find((pack) => pack.id === id);
}

/**
 * Falls back on the id, so a contract naming a pack that is not in the list still shows something.
 */
export function packTitle(payroll: Payroll, id: string): string {
  return packById(payroll, id)?.title ?? id;
}

export function providerById({ providers }: Payroll, id: number | null): Provider | undefined {
  return providers.find((provider) => provider.id === id);
}

/**
 * A pack that was not found counts as verified here, so a caller that must tell the two apart has
 * to check for undefined itself.
 */
export function isUnverified(pack: RulePackInfo | undefined): boolean {
  return Boolean(pack?.requiresVerification && !pack.verified);
}

/** How many contracts that have not ended name the pack. */
export function usesOfPack({ contracts }: Payroll, { id }: RulePackInfo): number {
  // Drafts count as well as active contracts. This reads the stored status, whereas
  // activeContracts asks contractStatus.
  return contracts.filter(({ rulePack, status }) => rulePack === id && status !== 'ended').length;
}

export function activeContracts({ contracts }: Payroll): number {
  return contracts.filter((contract) => contractStatus(contract) === 'active').length;
}

/**
 * An empty list gives a count of undefined rather than 0, and the rule packs are passed no list
 * and so have no count. Keep them last: tabRow hangs its warning dot on the last tab.
 */
export function tabsOf(payroll: Payroll, seesPay: boolean): { value: TabId; label: string; count?: number }[] {
  const tab = (value: TabId, label: string, listed: unknown[] = []) => ({
    value,
    label,
    count: listed.length || undefined,
  });
  if (!seesPay) return [tab('employees', 'People')];
  return [
    tab('contracts', 'Contracts', payroll.contracts),
    tab('runs', 'Pay runs', payroll.runs),
    tab('employees', 'People', payroll.employees),
    tab('providers', 'Payroll companies', payroll.providers),
    tab('packs', 'Rule packs'),
  ];
}

export function packsWarning(payroll: Payroll): string | null {
  // Unverified packs that no running or draft contract names are left out: with 3 unverified and 1
  // of them in use, the warning speaks of 1.
  const { length } = payroll.packs.filter((pack) => isUnverified(pack) && usesOfPack(payroll, pack) > 0);
  return length > 0 ? `${plural(length, 'rule pack')} in use still unverified` : null;
}

export function astrayText({ amount, currency, beneficiaryName, otherAccount }: ListedPayment): string {
  return `${fmtMoney(amount, currency)} to ${beneficiaryName} has not left yet. ${otherAccount}.`;
}

export function statusLine(payroll: Payroll): string {
  // Relies on the runs being sorted with the newest first. With no runs, last is undefined and the
  // line has just the count of contracts.
  const [last] = payroll.runs;
  const lastRun = last && `last run ${periodLabel(last.period)} · ${last.status}`;
  return joinPresent([plural(activeContracts(payroll), 'active contract'), lastRun]);
}

/** A payslip that is paid by a transfer of its own, and not with a payroll company's statement. */
export function isDirect({ providerId, settlementId }: Payslip): boolean {
  return !providerId && !settlementId;
}

/** The salaries that wait for their transfer, as they are listed. */
export function toBePaid({ runs }: Pick<Payroll, 'runs'>): Payslip[] {
  // A computed slip is not issued yet and a paid one is done, so only issued ones remain. findRoom
  // uses the length of this list and the currency of its first entry.
  return runs.flatMap(({ payslips }) => payslips.filter((each) => each.status === 'issued' && isDirect(each)));
}

/** The runs with this one in place of its earlier self. */
export function withRun(runs: readonly PayRun[], run: PayRun): PayRun[] {
  // Sorts a new array, so the given one keeps its order. Periods are compared as text, in
  // descending order. A run whose id is not in the list is simply added, and since sorting is
  // stable, it stands before others of the same period.
  return [run, ...runs.filter(({ id }) => id !== run.id)].sort((one, other) => compareText(other.period, one.period));
}
