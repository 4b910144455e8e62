/** The page's copy of the person's seats, and the seats that open without a company. */
import { allAccess, effectiveAbilities } from '#pages/companies/access';
import { bridge } from '#pages/kit/bridge';
import { coalesced } from '#pages/kit/lifetime';
import { listeners } from '#pages/kit/listeners';
import { pageEdition } from '#pages/navigation/edition';
import { onRoute } from '#pages/navigation/routes';
import { setInvoicesSwitch, setSeatDepartments, setSettingsSwitch } from '#pages/navigation/tab-switches';
import type { Ability } from '#shared/abilities';
import { sumBy } from '#shared/collections';
import { MINUTE_MS } from '#shared/days';
import type { AppFlavor } from '#shared/edition';
import { APPROVALS_ABILITIES, type BadgeRow, type CompanySeat, type SeatsState } from '#shared/seats';

interface SeatedCompany {
  abilities: readonly string[];
  role: string | null;
  state: string;
  via: string | null;
  budgetV2: boolean;
}

export type TopSeats = Record<'approvals' | 'fleetbudget' | 'import', boolean>;

const IMPORT_ABILITIES: readonly Ability[] = ['prov.manage', 'budget.edit', 'maint.edit'];
const NO_BADGES: BadgeRow = { uid: '', approvals: 0, to_pay: 0, provisioning: 0, needs_you: 0 };

let seats: SeatsState | null = null;
const seatListeners = listeners();

export const onSeats = seatListeners.add;

/** Reads the seats again. Listeners hear only of a real change; a failed read keeps what was known. */
export const readSeats = coalesced(async () => {
  const read = await bridge.seatsState().catch(() => null);
  if (!read || JSON.stringify(read) === JSON.stringify(seats)) return;
  seats = read;
  seatListeners.tell();
});

/** Has the tab rules ask the seats, and keeps the seats fresh for the life of the page. */
export function initSeats(): void {
  setInvoicesSwitch((company) => seatIn(company)?.invoices === true);
  setSettingsSwitch(budgetV2For);
  setSeatDepartments((company) => {
    const seat = seatIn(company);
    return seat ? { dept: seat.dept, lead: seat.lead, budgetV2: seat.budgetV2 } : null;
  });
  bridge.onSeatsChanged(readSeats);
  bridge.onFeaturesChanged(readSeats);
  bridge.onBillsChanged(refreshSeatBadges);
  // Orders and moves are decided elsewhere too: on their own screens, and by colleagues.
  bridge.onBudgetChanged(refreshSeatBadges);
  bridge.onRecordsChanged((_company, kind) => {
    if (kind === 'membership' || kind === '*') void readSeats();
  });
  onRoute((route, previous) => {
    if (route.mcId !== previous.mcId || route.module === 'approvals') void readSeats();
  });
  setInterval(readSeats, MINUTE_MS);
}

export async function refreshSeatBadges(): Promise<void> {
  // Without new counts the kept ones stand, and the seats may still have changed.
  await bridge.badges(true).catch(() => null);
  await readSeats();
}

export function budgetV2For(company: number | null): boolean {
  return seatIn(company)?.budgetV2 === true;
}

export function budgetFleetOn(): boolean {
  return seats?.budgetFleet === true;
}

/** Null until the network service has served counts. */
export function badgesFor(company: number): BadgeRow | null {
  return seats?.badgesServed ? (seats.badges[company] ?? NO_BADGES) : null;
}

export function approvalsBadge(): number {
  return seats?.badgesServed ? approvalsTotal(Object.values(seats.badges)) : 0;
}

export function topSeats(): TopSeats {
  const app = pageEdition();
  if (app !== 'thistlecomb') return { approvals: false, fleetbudget: false, import: false };
  const companies = allAccess()
    .filter(({ managedClientId }) => managedClientId !== null)
    .map((grant) => ({ ...grant, abilities: effectiveAbilities(grant), budgetV2: budgetV2For(grant.managedClientId) }));
  return topLevelSeats(app, companies, { budgetFleet: budgetFleetOn() });
}

export function topLevelSeats(
  _app: AppFlavor,
  companies: readonly SeatedCompany[],
  flags: { budgetFleet: boolean },
): TopSeats {
  const live = companies.filter(({ state, via, budgetV2 }) => state === 'active' && via !== 'godmode' && budgetV2);
  const managed = live.filter(({ role }) => role === 'manager' || role === 'operator');
  const grantAny = (among: SeatedCompany[], wanted: readonly Ability[]) =>
    among.some(({ abilities }) => wanted.some((ability) => abilities.includes(ability)));
  return {
    approvals: grantAny(live, APPROVALS_ABILITIES),
    fleetbudget: flags.budgetFleet && grantAny(managed, ['budget.read']),
    import: grantAny(live, IMPORT_ABILITIES),
  };
}

function approvalsTotal(rows: readonly BadgeRow[]): number {
  return sumBy(rows, (row) => row.approvals);
}

function seatIn(company: number | null): CompanySeat | undefined {
  return company === null ? undefined : seats?.companies[company];
}
