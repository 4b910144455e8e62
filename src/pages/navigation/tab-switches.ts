/** What the features tell the tab rules about a company. A part is off until its feature says otherwise. */

type PartSwitch = (company: number | null) => boolean;

type Part = 'toPay' | 'cash' | 'budgetV2' | 'provisioning' | 'invoices' | 'settings';

export interface SeatDepartment {
  dept: string | null;
  lead: boolean;
  budgetV2: boolean;
}

const switches: Partial<Record<Part, PartSwitch>> = {};
let departments: (company: number | null) => SeatDepartment | null = () => null;

function setterOf(part: Part): (isOn: PartSwitch) => void {
  return (isOn) => {
    switches[part] = isOn;
  };
}

export const setToPaySwitch = setterOf('toPay');
export const setCashSwitch = setterOf('cash');
export const setBudgetV2Switch = setterOf('budgetV2');
export const setProvisioningSwitch = setterOf('provisioning');
export const setInvoicesSwitch = setterOf('invoices');
export const setSettingsSwitch = setterOf('settings');

export function isPartOn(part: Part, company: number | null): boolean {
  return switches[part]?.(company) ?? false;
}

export function setSeatDepartments(read: typeof departments): void {
  departments = read;
}

export function seatDepartmentOf(company: number | null): SeatDepartment | null {
  return departments(company);
}

/** The department whose budget a person sees as its head, with or without an ability for the whole budget. */
export function budgetDeptOf(abilities: readonly string[], seat: Partial<SeatDepartment> | null): string | null {
  const provisions = abilities.some((ability) => ability.startsWith('prov.'));
  return (provisions && seat?.budgetV2 && seat.lead && seat.dept) || null;
}
