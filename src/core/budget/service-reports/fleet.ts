/** The fleet's budgets and their assumption sets, which the network service keeps for the person and not for a company. */
import { refusal } from '#core/base/refusal';
import { budgetParts } from '#core/identity/features';
import type {
  AppliedCompany,
  FleetAnswer,
  FleetAssumptions,
  PreviewedCompany,
  SetInput,
} from '#shared/budget/service-reports/fleet';
import { nowIso } from '#shared/clock';
import { isPositiveInteger, type JsonRecord, numberOrNull, record, text, texts } from '#shared/values';
import {
  FLEET_OFF,
  read,
  type ServiceRead,
  type ServiceWrite,
  startAnew,
  switchedOff,
  withMember,
  withWrittenMember,
  write,
  writeAnew,
} from './transport';

/**
 * A set's id goes into the path as it stands, so only hex digits and hyphens pass: a slash or a
 * question mark in it would make another path.
 */
const SET = /^[0-9a-fA-F-]{8,64}$/;
const UID = /^[0-9a-fA-F-]{36}$/;
const MAX_NAME = 191;
const ASSUMPTIONS = 'fleet/assumptions';
/**
 * The prices that a set can hold. `setBody` copies these keys alone, so a new price has to be
 * added here before it is sent.
 */
const VALUES = ['fuel_l_minor', 'berth_night_minor', 'crew_day_minor'] as const;

/** The fleet itself must have been read; what else could not be is null. */
export async function fleet(): Promise<ServiceRead<FleetAnswer>> {
  if (!budgetParts().budgetFleet) return switchedOff(FLEET_OFF);
  // The four reads run side by side. A refusal comes back as a value and doesn't reject, so one
  // refused part leaves the others' answers standing.
  const [yachts, approvals, cash, assumptions] = await Promise.all([
    read(null, 'fleet').then((answer) => withMember<FleetAnswer['fleet']>(answer, 'rows')),
    read(null, 'fleet/approvals').then((answer) => withMember<FleetAnswer['approvals']>(answer, 'companies')),
    read(null, 'fleet/cash').then((answer) => withMember<FleetAnswer['cash']>(answer, 'companies')),
    read(null, ASSUMPTIONS).then((answer) => withMember<FleetAssumptions>(answer, 'sets')),
  ]);
  if (!yachts.ok) return yachts;
  const data = {
    fleet: yachts.data,
    approvals: approvals.ok ? approvals.data : null,
    cash: cash.ok ? cash.data : null,
    assumptions: assumptions.ok ? assumptions.data : null,
  };
  // `at` and `offline` are those of the yachts' read alone, also when another part was kept from
  // earlier.
  return { ...yachts, data };
}

/**
 * `set` and `owner_company` are left out unless they are strings. A price that is no positive
 * integer is dropped without a refusal: { fuel_l_minor: 170, crew_day_minor: 0 } sends the fuel
 * price only.
 */
function setBody({ set, name, fiscal_year, currency, owner_company, values }: JsonRecord): JsonRecord {
  const given = record(values);
  return {
    ...(typeof set === 'string' && { set }),
    name: text(name).slice(0, MAX_NAME),
    fiscal_year: numberOrNull(fiscal_year),
    currency: text(currency) || 'EUR',
    ...(typeof owner_company === 'string' && { owner_company }),
    values: Object.fromEntries(VALUES.flatMap((key) => (isPositiveInteger(given[key]) ? [[key, given[key]]] : []))),
  };
}

/** Answers the saved set's next version. */
export async function setSave(input: SetInput): Promise<ServiceWrite<{ set: { set: string } }>> {
  if (!budgetParts().budgetFleet) return switchedOff(FLEET_OFF);
  const saved = await writeAnew(null, ASSUMPTIONS, setBody(record(input)));
  // Without this, an apply whose answer was lost would keep its turn, and applying the new version
  // to the same companies would repeat the old key.
  if (saved.ok) startAnew(null, applyPath(text(record(saved.data.set).set)));
  return withWrittenMember(saved, 'set');
}

/**
 * `setSave` and `setApply` must build the same path, because the turn is stored by it.
 */
function applyPath(set: string): string {
  return `${ASSUMPTIONS}/${set}/apply`;
}

/**
 * What isn't shaped like a uid is dropped in silence, and the rest is put in lower case.
 */
function uidsOf(companies: unknown): string[] {
  return texts(companies).flatMap((uid) => (UID.test(uid) ? uid.toLowerCase() : []));
}

/** Every preview is an action of its own, for a draft may have changed since the last. */
export async function setPreview(
  set: unknown,
  companies: unknown,
): Promise<ServiceWrite<{ companies: PreviewedCompany[] }>> {
  if (!SET.test(text(set))) return refusal('Not an assumption set');
  const body = { companies: uidsOf(companies) };
  // The time goes into the key only, not into the body that is sent.
  const answer = await write(null, `${ASSUMPTIONS}/${set}/preview`, body, { ...body, at: nowIso() });
  return withWrittenMember(answer, 'companies');
}

export async function setApply(
  set: unknown,
  companies: unknown,
): Promise<ServiceWrite<{ companies: AppliedCompany[] }>> {
  if (!SET.test(text(set))) return refusal('Not an assumption set');
  // After a lost answer the same companies give the same key, so trying again can't count as a
  // second apply.
  const answer = await writeAnew(null, applyPath(text(set)), { companies: uidsOf(companies) });
  return withWrittenMember(answer, 'companies');
}
