/**
 * What the signed-in person may do in a company. Nothing here talks to the network.
 *
 * A company that the service never listed is not restricted. One that a sign-in brought to this Mac is open only to whoever
 * is signed in and has it too. A row that cannot be read is therefore never taken for a missing one: the checks refuse, and
 * the look-ups throw.
 */

import { log } from '#core/base/log';
import { listEntities } from '#core/store/companies';
import { companyUidOf } from '#core/store/managed-clients';
import { abilityWords, type NeededAbility, NOT_LISTED, recordWriteAbility, SIGNED_OUT } from '#shared/abilities';
import { SERVICE_NAME } from '#shared/addresses';
import { now } from '#shared/clock';
import { HOUR_MS } from '#shared/days';
import { errorText } from '#shared/errors';
import { parseJson, texts } from '#shared/values';
import {
  type AccessRow,
  type AccessState,
  type AccessVia,
  isListedForAnother,
  rowOfCompany,
  rowOfManagedClient,
  rowsOfPerson,
} from './access-rows';
import { NotAllowed } from './errors';
import { legacyKeysAllowed } from './one-sign-in';
import { currentPersonUid, sessionActive } from './session-store';

/** How long a grant holds without the service confirming it. */
const GRANT_FRESH_MS = 72 * HOUR_MS;

const ACCESS_UNREADABLE = 'Your access to this company could not be checked — try again in a moment.';

export interface AccessRecord {
  companyUid: string;
  /** The company's primary managed client; null while the company is not on this Mac. */
  managedClientId: number | null;
  companyName: string | null;
  companyType: string | null;
  membershipUid: string | null;
  role: string | null;
  title: string | null;
  abilities: string[];
  canAdmin: boolean;
  via: AccessVia;
  state: AccessState;
  bankKind: string | null;
  /** When the service last confirmed the grant. */
  grantedAt: string | null;
  frozenAt: string | null;
}

function toAccessRecord(row: AccessRow): AccessRecord {
  return {
    companyUid: row.company_uid,
    managedClientId: row.managed_client_id,
    companyName: row.company_name,
    companyType: row.company_type,
    membershipUid: row.membership_uid,
    role: row.role,
    title: row.title,
    abilities: texts(parseJson(row.abilities)),
    canAdmin: Boolean(row.can_admin),
    via: row.via === 'key' && !legacyKeysAllowed() ? 'godmode' : row.via,
    state: row.state,
    bankKind: row.bank_kind,
    grantedAt: row.granted_at,
    frozenAt: row.frozen_at,
  };
}

export function accessOf(mcId: number): AccessRecord | null {
  const personUid = currentPersonUid();
  const row = personUid ? rowOfManagedClient(personUid, mcId) : null;
  return row && toAccessRecord(row);
}

export function accessByUid(companyUid: string): AccessRecord | null {
  const row = rowOfCompany(companyUid);
  return row && row.person_uid === currentPersonUid() ? toAccessRecord(row) : null;
}

/** By company name. */
export function listAccess(): AccessRecord[] {
  const personUid = currentPersonUid();
  return personUid ? rowsOfPerson(personUid).map(toAccessRecord) : [];
}

function isLiveSignIn(access: AccessRecord | null): boolean {
  return access !== null && access.via !== 'key' && access.state !== 'frozen';
}

/** Whether the company's calls are signed as the person. */
export function personModeFor(mcId: number): boolean {
  return isLiveSignIn(accessOf(mcId)) && sessionActive();
}

/** Whether the company would be worked as the person, had the sign-in not ended. */
export function signInExpiredFor(mcId: number): boolean {
  return isLiveSignIn(accessOf(mcId)) && !sessionActive();
}

export function signedInAccount(mcId: number): boolean {
  const access = accessOf(mcId);
  return access !== null && access.via !== 'key';
}

/** Whoever is signed in, if anybody is: the launch passes judge every company's VAT by it. */
export function networkCompanyType(mcId: number): string | null {
  return accessOf(mcId)?.companyType ?? rowOfCompany(companyUidOf(mcId) ?? '')?.company_type ?? null;
}

export function isFrozen(mcId: number): boolean {
  return accessOf(mcId)?.state === 'frozen';
}

export function isInactive(mcId: number): boolean {
  const access = accessOf(mcId);
  return access !== null && access.state !== 'active';
}

/** Judges the company's access. It refuses what cannot be read, and what only somebody else's sign-in opens. */
function check<Verdict>(
  mcId: number,
  judge: (access: AccessRecord | null) => Verdict,
  refuse: (reason: string) => Verdict,
): Verdict {
  try {
    const access = accessOf(mcId);
    const personUid = currentPersonUid();
    if (!access && isListedForAnother(personUid, mcId)) return refuse(personUid ? NOT_LISTED : SIGNED_OUT);
    return judge(access);
  } catch (error) {
    log.warn(`[identity] mc=${mcId}: access not read — ${errorText(error, 120)}`);
    return refuse(ACCESS_UNREADABLE);
  }
}

const no = () => false;
const why = (reason: string) => reason;

function holds(access: AccessRecord, ability: NeededAbility): boolean {
  return ability === 'member' || access.abilities.includes(ability);
}

/** Whether data of that ability may be shown. */
export function mayRead(mcId: number, ability: NeededAbility): boolean {
  return check(mcId, (access) => access?.via !== 'member' || (access.state !== 'frozen' && holds(access, ability)), no);
}

/** `mayRead` for the figures that also stay in the read-only copy of a company whose access was removed. */
export function mayStillRead(mcId: number, ability: NeededAbility): boolean {
  return check(mcId, (access) => access?.via !== 'member' || holds(access, ability), no);
}

/** With `lasting`, only what neither a sign-in nor a connection would change. */
function refusalOf(
  access: AccessRecord | null,
  ability: NeededAbility,
  { lasting = false }: { lasting?: boolean } = {},
): string | null {
  if (!access || access.via === 'key') return null;
  const name = access.companyName || 'this company';
  if (access.state === 'frozen')
    return `Your access to ${name} was removed on ${SERVICE_NAME} — this is a read-only copy.`;
  if (access.via === 'godmode' && !holds(access, ability)) {
    return `You can view ${name} as Tolvik support; acting needs a role in the company.`;
  }
  if (!lasting && !sessionActive()) return `Sign in again to ${SERVICE_NAME} to make changes.`;
  if (!holds(access, ability)) {
    return `Your role in ${name} doesn’t allow you to ${abilityWords(ability)}. Ask a manager to change your role.`;
  }
  const fresh = now() - Date.parse(access.grantedAt ?? '') <= GRANT_FRESH_MS;
  if (lasting || fresh) return null;
  return `${SERVICE_NAME} hasn’t confirmed your access to ${name} for over 3 days — connect to the internet once, then try again.`;
}

/** Why the person may not act; null when they may. */
export function denyReason(mcId: number, ability: NeededAbility): string | null {
  return check(mcId, (access) => refusalOf(access, ability), why);
}

/** Whoever only lacks the right is told who has it. */
function kindRefusalOf(access: AccessRecord | null): string | null {
  const refusal = refusalOf(access, 'people.admin');
  const lacksRight = access && access.state !== 'frozen' && sessionActive() && !holds(access, 'people.admin');
  if (!refusal || !lacksRight) return refusal;
  const name = access.companyName || 'the company';
  return `Only ${name}’s Owners and Managers, or Tolvik, can change what kind of company it is.`;
}

/** Why the person may not change what kind of company it is; null when they may. */
export function kindDenyReason(mcId: number): string | null {
  return check(mcId, kindRefusalOf, why);
}

export function canAct(mcId: number, ability: NeededAbility): boolean {
  return denyReason(mcId, ability) === null;
}

export function assertCan(mcId: number, ability: NeededAbility): void {
  const refusal = denyReason(mcId, ability);
  if (refusal) throw new NotAllowed(refusal);
}

/** `denyReason` for the work that `hasRole` judges. */
export function roleRefusal(mcId: number, ability: NeededAbility): string | null {
  return check(mcId, (access) => refusalOf(access, ability, { lasting: true }), why);
}

/** As `canAct`, for everyday work that goes on offline and after the sign-in has expired. */
export function hasRole(mcId: number, ability: NeededAbility): boolean {
  return roleRefusal(mcId, ability) === null;
}

/** As `assertCan`, for the same work as `hasRole`. */
export function assertRole(mcId: number, ability: NeededAbility): void {
  const refusal = roleRefusal(mcId, ability);
  if (refusal) throw new NotAllowed(refusal);
}

/** As `assertRole`, for what `mayStillRead` lets the person see. */
export function assertReader(mcId: number, ability: NeededAbility): void {
  if (!mayStillRead(mcId, ability)) assertRole(mcId, ability);
}

/** As `assertRole`, for what holds for every company on this Mac: the person must have one to decide for. */
export function assertRoleSomewhere(ability: NeededAbility): void {
  const [first, ...others] = listEntities();
  if (first && !others.some(({ id }) => hasRole(id, ability))) assertRole(first.id, ability);
}

/**
 * Why the person may not hold the company's banks; null when they may. The service is asked as nobody once a sign-in has
 * expired, and for a colleague's company, so it would not object.
 */
export function holdRefusal(mcId: number): string | null {
  return personModeFor(mcId) ? denyReason(mcId, 'bank.hold') : roleRefusal(mcId, 'bank.hold');
}

export function mayWriteRecord(mcId: number, kind: string): boolean {
  return canAct(mcId, recordWriteAbility(kind));
}
