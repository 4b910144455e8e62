/** The tabs that a company shows to the signed-in person. */

import { Landmark } from 'lucide';
import { pageEdition } from '#pages/navigation/edition';
import { getKindModule, getModule, type ModuleDefinition } from '#pages/navigation/modules';
import { budgetDeptOf, isPartOn, type SeatDepartment, seatDepartmentOf } from '#pages/navigation/tab-switches';
import { unique } from '#shared/collections';
import { asKind } from '#shared/company-kind';
import type { AppFlavor } from '#shared/edition';
import { isOneOf } from '#shared/values';
import { personalTabsOf } from '../personal-state';
import {
  BY_TYPE,
  LANTERNWICK,
  LANTERNWICK_NEUTRAL,
  LANTERNWICK_PERSONAL,
  NEUTRAL,
  OFF_WHEN_FROZEN,
  QUENDRILL,
  SEAT_NEEDS,
  SERVER_TAB_IDS,
  type TabId,
} from './tables';

/** A company's type as it is stored: it may be missing, or a kind that a later version added. */
type CompanyType = string | null | undefined;

/** What a person may do in one company. */
export interface AccessGate extends Partial<SeatDepartment> {
  abilities: readonly string[];
  frozen: boolean;
}

const WITH_TO_PAY: Partial<Record<TabId, TabId>> = { payments: 'topay', documents: 'records' };
const WITHOUT_TO_PAY: Partial<Record<TabId, TabId>> = { topay: 'payments', records: 'documents' };

/** Banking has a panel of its own, so its tab needs no module. */
const BANK_STAND_BY: ModuleDefinition = { id: 'bank', title: 'Bank', group: 'Money', icon: Landmark, mount() {} };

export function modulesFor(type: CompanyType, gate: AccessGate | null, company: number | null): ModuleDefinition[] {
  const app = pageEdition();
  const seat = gateFor(gate, company);
  return withParts(defaultTabs(app, type, company), company, app)
    .filter((id) => (id !== 'voyage' || type === 'vessel') && seatAllows(id, seat, OFF_WHEN_FROZEN))
    .flatMap((id) => moduleFor(id, type) ?? (id === 'bank' ? BANK_STAND_BY : []));
}

/** The module as a company of this type knows it. */
export function moduleFor(id: string, type: CompanyType): ModuleDefinition | undefined {
  const kind = asKind(type);
  const module = (kind && getKindModule(kind, id)) ?? getModule(id);
  if (!module) return undefined;
  if (id === 'cash') return { ...module, title: cashTitle(type) };
  if (id === 'company' && kind === 'vessel') return { ...module, title: 'The yacht' };
  if (id === 'company' && kind === 'personal') return { ...module, title: 'My card' };
  return module;
}

export function cashTitle(type: CompanyType): string {
  return !type || type === 'vessel' ? 'Cash onboard' : 'Cash book';
}

/** The sub-tabs of Banking among a company's tabs. They are drawn only when there are two. */
export function bankingSubTabs(ids: readonly string[]): ('bank' | 'cash')[] {
  return (['bank', 'cash'] as const).filter((id) => ids.includes(id));
}

export function defaultTabs(app: AppFlavor, type: CompanyType, company: number | null): TabId[] {
  const kind = asKind(type);
  const viewOnly = app === 'lanternwick';
  if (type && !kind) return [...(viewOnly ? LANTERNWICK_NEUTRAL : NEUTRAL)];
  if (kind === 'personal') return viewOnly ? [...LANTERNWICK_PERSONAL] : personalBaseTabs(personalTabsOf(company));
  if (viewOnly) return [...LANTERNWICK];
  return [...(app === 'quendrill' ? QUENDRILL : BY_TYPE[kind ?? 'vessel'])];
}

/** A personal account's tabs from the network service's list, before the part switches apply. */
export function personalBaseTabs(served: readonly unknown[] | null): TabId[] {
  const ids = (served ?? [])
    .filter((id) => isOneOf(id, SERVER_TAB_IDS))
    .filter((id) => id !== 'cash')
    .map((id) => WITHOUT_TO_PAY[id] ?? id);
  return ids.length > 0 ? unique<TabId>(['dashboard', ...ids]) : [...BY_TYPE.personal];
}

/** Applies a company's switched-on parts to a default list. */
export function withParts(ids: readonly TabId[], company: number | null, app: AppFlavor = pageEdition()): TabId[] {
  const viewOnly = app === 'lanternwick';
  const tabs = isPartOn('toPay', company) ? withToPay(ids) : [...ids];
  const add = (id: TabId, place: number) => {
    if (!tabs.includes(id)) tabs.splice(place, 0, id);
  };
  const before = (id: TabId) => (tabs.includes(id) ? tabs.indexOf(id) : undefined);
  const after = (id: TabId) => (tabs.includes(id) ? tabs.indexOf(id) + 1 : undefined);

  if (isPartOn('cash', company)) add('cash', after('bank') ?? 1);
  if (viewOnly && isPartOn('budgetV2', company)) add('budget', before('statements') ?? tabs.length);
  if (viewOnly) add('provisioning', after('topay') ?? after('payments') ?? tabs.length);
  return tabs.filter((id) => {
    if (id === 'provisioning') return isPartOn(id, company);
    return id === 'invoices' || id === 'settings' ? !viewOnly && isPartOn(id, company) : true;
  });
}

/** To Pay takes the place of Payments, Records that of Documents, and To Pay comes first of the two. */
function withToPay(ids: readonly TabId[]): TabId[] {
  const tabs = ids.map((id) => WITH_TO_PAY[id] ?? id);
  const records = tabs.indexOf('records');
  return unique(records < 0 ? tabs : tabs.toSpliced(records, 0, 'topay'));
}

/** Completes a gate with the person's department. */
export function gateFor(gate: AccessGate | null, company: number | null): AccessGate | null {
  return gate && gate.dept === undefined ? { ...gate, ...seatDepartmentOf(company) } : gate;
}

/** No gate means no restriction. A head of department has the budget's tab for that department's lines. */
export function seatAllows(tab: TabId, gate: AccessGate | null, offWhenFrozen: readonly TabId[]): boolean {
  if (!gate) return true;
  if (gate.frozen && offWhenFrozen.includes(tab)) return false;
  if (tab === 'budget' && budgetDeptOf(gate.abilities, gate)) return true;
  return SEAT_NEEDS[tab]?.some((ability) => gate.abilities.includes(ability)) ?? true;
}
