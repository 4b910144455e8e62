/** What kind of company a company is, and how that is known. It is worked out again on every call. */
import { type NetworkKind, networkKindOf } from '#core/bank/ownership/banking';
import { kindDenyReason, networkCompanyType } from '#core/identity/access';
import { hasFeature } from '#core/identity/features';
import { getSingleton, saveRecord } from '#core/sharing/records/local';
import { get, list } from '#core/store/managed-clients';
import {
  type AccountProfile,
  asKind,
  type CompanyKind,
  type KindSuggestion,
  kindOfCompanyType,
} from '#shared/company-kind';
import { companyUidOf } from '#shared/managed-client';
import { record, text, textOrNull, texts } from '#shared/values';

const RECORD_KIND = 'account_profile';

const VESSEL_NAME = /\b(?:[ms]\/[yv]|[ms]\.y\.)\s|\b(?:yacht|vessel)\b/;
const HOLDING_NAME = /\bholdings?\b/;

export interface FullAccountProfile extends AccountProfile {
  role: string | null;
  /** The kind was set here and the service does not have it yet. */
  pending: boolean;
}

export interface ProfilePatch {
  entityType: CompanyKind;
  role?: string | null;
}

export function suggestionOf(raw: unknown): (KindSuggestion & { model: string }) | null {
  const given = record(raw);
  const entityType = asKind(given.entityType);
  if (!entityType) return null;
  return {
    entityType,
    confidence: typeof given.confidence === 'number' ? given.confidence : 0.5,
    reasons: texts(given.reasons),
    at: text(given.at),
    model: text(given.model),
  };
}

export function inferEntityType(label: string, legalName: string | null | undefined): CompanyKind | null {
  const names = `${label} ${legalName ?? ''}`.toLowerCase();
  if (VESSEL_NAME.test(names)) return 'vessel';
  return HOLDING_NAME.test(names) ? 'holding' : null;
}

/** The kind that somebody set on the network service. One that the service only guessed does not count. */
function kindSetOnNetwork(managedClientId: number): NetworkKind | null {
  const known = networkKindOf(companyUidOf(get(managedClientId)));
  return known?.value && known.source && known.source !== 'inferred' ? known : null;
}

/** The first source that knows a kind wins: the record, the network service, the AI's suggestion, the name. */
export function baseProfile(managedClientId: number): FullAccountProfile {
  const stored = getSingleton(managedClientId, RECORD_KIND);
  const suggestion = suggestionOf(stored?.body.suggestion);
  const base = { managedClientId, role: null, pending: false, suggestion };

  const set = asKind(stored?.body.entityType);
  if (stored && set)
    return { ...base, entityType: set, source: 'set', role: textOrNull(stored.body.role), pending: stored.pending };

  const known = kindSetOnNetwork(managedClientId)?.value ?? kindOfCompanyType(networkCompanyType(managedClientId));
  if (known) return { ...base, entityType: known, source: 'network' };

  const client = get(managedClientId);
  const inferred = suggestion?.entityType ?? inferEntityType(client?.label ?? '', client?.legal_name);
  return { ...base, entityType: inferred, source: inferred ? 'inferred' : null };
}

/** With who set the kind on the network service and when, if it is the same there. */
export function accountProfile(managedClientId: number): FullAccountProfile {
  const profile = baseProfile(managedClientId);
  const known = kindSetOnNetwork(managedClientId);
  return known && known.value === profile.entityType ? { ...profile, by: known.by, at: known.at } : profile;
}

/** With whether the person may change the kind, or why not. */
export function withChangeRights(profile: FullAccountProfile) {
  const changeBlocked = kindDenyReason(profile.managedClientId);
  return { ...profile, mayChange: changeBlocked === null, changeBlocked };
}

export function allAccountProfiles(): FullAccountProfile[] {
  return list().map(({ id }) => accountProfile(id));
}

export function setAccountProfile(managedClientId: number, patch: ProfilePatch): FullAccountProfile {
  const entityType = asKind(record(patch).entityType);
  if (!entityType) throw new Error('Choose vessel, shore-based, holding or personal.');
  const turnsPersonal = entityType === 'personal' && baseProfile(managedClientId).entityType !== 'personal';
  if (turnsPersonal && !hasFeature('personal_accounts')) throw new Error('Personal accounts aren’t switched on yet.');

  const old = getSingleton(managedClientId, RECORD_KIND)?.body ?? {};
  const body = {
    ...old,
    entityType,
    role: textOrNull(patch.role),
    // A paper proves only the kind that it was read for.
    provenBy: old.entityType === entityType ? old.provenBy : undefined,
  };
  saveRecord(managedClientId, RECORD_KIND, { body });
  return accountProfile(managedClientId);
}
