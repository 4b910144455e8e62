/** Who owns or manages whom. A link is a shared record of kind `relation`, held by the company that owns or manages. */
import { normalizeCompanyUid } from '../managed-client';
import { type JsonRecord, oneOf, textOrNull, texts } from '../values';

export const LINK_KINDS = ['owns', 'manages'] as const;

export type LinkKind = (typeof LINK_KINDS)[number];

export interface Link {
  kind: LinkKind;
  /** The target's managed client on the Mac that wrote the link. It means nothing on other Macs. */
  toMc: number | null;
  toUid: string | null;
  toLabel: string | null;
  /** The share that is owned, in basis points. */
  shareBp: number | null;
  /** The keys of the management roles. */
  roles: string[];
}

export interface LinkRecord {
  /** The holder. */
  managedClientId: number;
  body: JsonRecord;
  pending?: boolean;
  /** Null for a record that has never come from the network service. */
  receivedAt?: string | null;
}

export interface LinkTarget {
  id: number;
  uid: string | null;
  label: string;
}

/** Null for a body that is no link. */
export function relOf(body: JsonRecord): Link | null {
  const kind = oneOf(body.kind, LINK_KINDS);
  if (!kind) return null;
  return {
    kind,
    toMc: typeof body.toMc === 'number' ? body.toMc : null,
    toUid: textOrNull(body.toUid) || null,
    toLabel: textOrNull(body.toLabel) || null,
    shareBp: typeof body.shareBp === 'number' ? body.shareBp : null,
    roles: texts(body.roles),
  };
}

export function companyWithUid<Company extends LinkTarget>(
  companies: readonly Company[],
  uid: string | null,
): Company | null {
  const wanted = normalizeCompanyUid(uid);
  return (wanted && companies.find((company) => normalizeCompanyUid(company.uid) === wanted)) || null;
}

/**
 * The company on this Mac that a link points to. A uid decides alone. Another Mac's `toMc` would name an unrelated
 * company here, so it counts only in a link written here, or when the name agrees too.
 */
export function resolve<Company extends LinkTarget>(stored: LinkRecord, companies: readonly Company[]): Company | null {
  const link = relOf(stored.body);
  if (!link) return null;
  if (link.toUid) return companyWithUid(companies, link.toUid);
  const isWrittenHere = stored.pending || !stored.receivedAt;
  return companies.find(({ id, label }) => id === link.toMc && (isWrittenHere || label === link.toLabel)) ?? null;
}
