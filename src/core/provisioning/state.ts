/** Whether provisioning is on for a company, who is looking, and what day it is on board. */

import { background } from '#core/base/background';
import { type Refusal, refusal } from '#core/base/refusal';
import { passesThrough } from '#core/budget/access';
import { knownTimeZone, timeZoneOf } from '#core/budget/network/client';
import { askPilot, pilotOn, pilotStale } from '#core/budget/network/pilot';
import { kindOf } from '#core/budget/store';
import { accessOf, hasRole, mayStillRead } from '#core/identity/access';
import { budgetParts } from '#core/identity/features';
import { currentPersonUid, loadSession } from '#core/identity/session-store';
import { rulesFor } from '#core/ledger/company-rules';
import { isOnline } from '#core/network/installation';
import { listEntities, primaryOf } from '#core/store/companies';
import { companyUidOf } from '#core/store/managed-clients';
import type { Ability } from '#shared/abilities';
import { withTimeout } from '#shared/async';
import { DEPARTMENTS } from '#shared/budget/heads';
import { nowIso } from '#shared/clock';
import { localDay as dayHere, dayParts, SECOND_MS } from '#shared/days';
import { coversOf } from '#shared/provisioning/order/routing';
import type { Viewer } from '#shared/provisioning/records';
import { localDay } from '#shared/provisioning/zoned-time';
import { oneOf } from '#shared/values';
import { provPilot, provPilotStale } from './client/pilot';
import { PROVISIONING_OFF, provCodeSentence } from './client/refusals';
import { askProvPilot, homeTimeZone } from './client/routes';
import { heardDepartment } from './heard';
import { everybodyOf, formerMembers, myDepartment } from './members';

const BRIEF_WAIT_MS = 2.5 * SECOND_MS;

const ABILITIES: readonly Ability[] = [
  'budget.read',
  'budget.edit',
  'prov.request',
  'prov.receive',
  'prov.manage',
  'prov.prefs',
  'purchases.approve',
  'txn.read',
  'apa.close',
  'receipts.add',
  'cash.keep',
];

/** They stay in the read-only copy of a company whose access was removed. */
const READING: readonly Ability[] = ['budget.read', 'txn.read'];

export type ProvState = ReturnType<typeof state>;

/** Not everybody here reads the budget, which tells it first. */
function toldZone(mcId: number): string | null {
  const primary = primaryOf(mcId);
  return knownTimeZone(primary) ?? homeTimeZone(primary).get();
}

export function zoneOf(mcId: number): string {
  return toldZone(mcId) ?? timeZoneOf(primaryOf(mcId));
}

export function todayOf(mcId: number): string {
  const zone = toldZone(mcId);
  return zone ? localDay(nowIso(), zone) : dayHere();
}

/** Null while it is on. Nothing is asked: the pilot lists are as they were last heard. */
export function whyOff(mcId: number): string | null {
  const { budgetV2, provisioning } = budgetParts();
  if (!budgetV2) return 'Budget v2 is not switched on yet';
  if (!provisioning) return 'Provisioning is not switched on yet';
  const kind = kindOf(mcId);
  if (kind === 'personal') return 'A personal account has no Provisioning';
  if (kind !== 'vessel') return 'Provisioning is for a vessel';
  if (!pilotOn(mcId)) return 'Budget v2 is not switched on for this company yet';
  if (rulesFor(primaryOf(mcId))?.parts?.provisioning === false) {
    return 'Provisioning is turned off for this yacht in its rules';
  }
  return provPilot(mcId)?.on ? null : provCodeSentence(PROVISIONING_OFF);
}

export function onFor(mcId: number): boolean {
  return whyOff(mcId) === null;
}

/** The refusal of a change while provisioning is off; null while it is on. */
export function offRefusal(mcId: number): Refusal | null {
  const why = whyOff(mcId);
  return why ? refusal(why, PROVISIONING_OFF) : null;
}

/** Freshens what the service last told, if it can do so at once. A late answer is kept for the next read. */
export async function askBriefly(mcId: number, ask: () => Promise<unknown>): Promise<void> {
  if (onFor(mcId) && isOnline()) await withTimeout(ask(), BRIEF_WAIT_MS, () => null);
}

export function whoOf(mcId: number): Viewer {
  const primary = primaryOf(mcId);
  const uid = currentPersonUid()?.toLowerCase() ?? null;
  const own = myDepartment(primary, uid);
  const { dept, lead } = own.dept ? own : (heardDepartment(primary) ?? own);
  const elevated = passesThrough(primary);
  return {
    uid,
    role: accessOf(primary)?.role ?? null,
    abilities: ABILITIES.filter(
      (ability) => hasRole(primary, ability) || (READING.includes(ability) && mayStillRead(primary, ability)),
    ),
    elevated,
    dept: oneOf(dept, DEPARTMENTS),
    lead,
    heirOf: hasRole(primary, 'prov.manage') && !elevated ? formerMembers(primary) : [],
  };
}

export function state(mcId: number) {
  const primary = primaryOf(mcId);
  const why = whyOff(primary);
  const today = todayOf(primary);
  const { uid: me, role, dept, lead, elevated, abilities } = whoOf(primary);
  const holds = (ability: Ability) => abilities.includes(ability);
  return {
    on: why === null,
    why,
    kind: kindOf(primary),
    uid: companyUidOf(primary),
    can: {
      request: holds('prov.request'),
      receive: holds('prov.receive'),
      manage: holds('prov.manage'),
      approve: holds('purchases.approve') && !elevated,
      budget: holds('budget.read') || holds('budget.edit'),
      prefs: holds('prov.prefs') && !elevated,
      apa: holds('apa.close'),
      txn: holds('txn.read'),
      maint: hasRole(primary, 'maint.edit'),
    },
    role,
    dept,
    lead,
    godmode: elevated,
    today,
    me,
    people: Object.fromEntries(everybodyOf(primary)),
    me_name: loadSession()?.person.name || null,
    time_zone: toldZone(primary),
    covers: coversOf({ cover: rulesFor(primary)?.cover ?? [], today }, me),
  };
}

async function askPilots(mcId: number): Promise<void> {
  if (pilotStale(mcId)) await askPilot(mcId, dayParts(todayOf(mcId)).year);
  if (kindOf(mcId) === 'vessel' && provPilotStale(mcId)) await askProvPilot(mcId);
}

/** The state, once the service has been asked for what is known too long. Only who has nothing to see yet waits it out. */
export async function stateNow(mcId: number): Promise<ProvState> {
  const asking = askPilots(mcId);
  await (onFor(mcId) ? withTimeout(asking, BRIEF_WAIT_MS, () => null) : asking);
  return state(mcId);
}

/** By primary managed client, for vessels only. A stale answer is asked for again, without waiting. */
export function switches(): Record<number, boolean> {
  if (!budgetParts().provisioning) return {};
  const vessels = listEntities()
    .map(({ id }) => primaryOf(id))
    .filter((id) => kindOf(id) === 'vessel');
  for (const id of vessels) if (provPilotStale(id)) background('[prov] pilot question', () => askProvPilot(id));
  return Object.fromEntries(vessels.map((id) => [id, onFor(id)]));
}
