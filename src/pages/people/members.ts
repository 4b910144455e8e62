/** A company's people as the network service lists them. Nothing of the list is kept on this Mac. */
import { roleDefaults } from '#shared/abilities';
import { type JsonRecord, record, records, text, textOrNull, texts } from '#shared/values';

/**
 * One ability turned on or off for a single person, beside what the role gives.
 */
export interface Switch {
  ability: string;
  allow: boolean;
}

export interface Member {
  /**
   * Tells memberships apart even while the person's uid is null; restorersOf leaves somebody out
   * of the possible givers by it.
   */
  membershipUid: string;
  role: string;
  title: string | null;
  status: string;
  /** As the service gives them, since its defaults may differ from ours; else the role's. */
  abilities: string[];
  /**
   * As stored, so one that agrees with the role may be among them; differing sorts those out.
   */
  switches: Switch[];
  since: string | null;
  lastSeenAt: string | null;
  devices: { label: string; app: string }[];
  changedBy: string | null;
  updatedAt: string | null;
  /** The uid is null until the person's first sign-in. */
  person: { uid: string | null; name: string; emails: { email: string; confirmed: boolean }[] };
}

export interface Invitation {
  email: string;
  role: string | null;
  title: string | null;
  createdAt: string | null;
}

export interface PeopleList {
  members: Member[];
  invitations: Invitation[];
  canAdmin: boolean;
}

/**
 * An empty string becomes null too, so callers can test for absence with ?? or plain truth.
 */
function given(value: unknown): string | null {
  return textOrNull(value) || null;
}

/**
 * An empty abilities array is kept and means no abilities. The role's defaults step in when the
 * value is no array at all, as when the field is missing.
 */
export function memberOf(listed: JsonRecord): Member {
  const { uid, name, emails } = record(listed.person);
  const role = text(listed.role);
  return {
    membershipUid: text(listed.membership_uid),
    role,
    title: given(listed.title),
    status: text(listed.status),
    abilities: Array.isArray(listed.abilities) ? texts(listed.abilities) : roleDefaults(role),
    switches: records(listed.switches).map(({ ability, allow }) => ({ ability: text(ability), allow: Boolean(allow) })),
    since: given(listed.since),
    lastSeenAt: given(listed.last_seen_at),
    devices: records(listed.devices).map(({ label, app }) => ({ label: text(label), app: text(app) })),
    changedBy: given(listed.changed_by),
    updatedAt: given(listed.updated_at),
    person: {
      uid: given(uid),
      name: text(name),
      emails: records(emails).map(({ email, confirmed }) => ({ email: text(email), confirmed: confirmed === true })),
    },
  };
}

/**
 * Serves this company's list and those the person card reads from other companies. Admin rights
 * need a literal true, so a missing can_admin, 1 or "true" all give false.
 */
export function peopleListOf(data: unknown): PeopleList {
  const { members, invitations, can_admin } = record(data);
  return {
    members: records(members).map(memberOf),
    invitations: records(invitations).map(({ email, role, title, created_at }) => ({
      email: text(email),
      role: given(role),
      title: given(title),
      createdAt: given(created_at),
    })),
    canAdmin: can_admin === true,
  };
}
