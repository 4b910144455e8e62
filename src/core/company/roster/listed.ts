/** The companies in the service's "me" answer, read into one shape. */
import { isBankKindShape } from '#shared/bank-kinds';
import { isUuid, type JsonRecord, record, records, textOrNull, texts } from '#shared/values';

export interface ListedCompany {
  /** In lower case. */
  uid: string;
  name: string | null;
  type: string | null;
  bankKind: string | null;
  /** As the service sent them. */
  connections: JsonRecord[];
  abilities: string[];
  canAdmin: boolean;
  /** Null for a company of the administrators' pass-through. */
  membership: { uid: string | null; role: string | null; title: string | null } | null;
}

function listed(company: JsonRecord, grant: JsonRecord, membership: ListedCompany['membership']): ListedCompany[] {
  if (!isUuid(company.uid)) return [];
  return [
    {
      uid: company.uid.toLowerCase(),
      name: textOrNull(company.name),
      type: textOrNull(company.type),
      bankKind: isBankKindShape(grant.bank_kind) ? grant.bank_kind : null,
      connections: records(grant.bank_connections),
      abilities: texts(grant.abilities),
      canAdmin: Boolean(grant.can_admin),
      membership,
    },
  ];
}

export function listedMemberships(me: JsonRecord): ListedCompany[] {
  return records(me.memberships).flatMap((grant) =>
    listed(record(grant.company), grant, {
      uid: textOrNull(grant.membership_uid),
      role: textOrNull(grant.role),
      title: textOrNull(grant.title),
    }),
  );
}

export function listedAdminCompanies(me: JsonRecord): ListedCompany[] {
  return me.godmode === true ? records(me.godmode_companies).flatMap((company) => listed(company, company, null)) : [];
}
