/** How a company's banks are grouped and named in overviews. */
import { BANKS, bankName } from './bank-kinds';
import { companyUidOf, type ManagedClient } from './managed-client';
import { collapseSpaces } from './text';

type Named = Pick<ManagedClient, 'label' | 'legal_name'>;
type Member = Named & Pick<ManagedClient, 'id' | 'tolvik_uid' | 'bank_kind'> & { entity_primary_id?: number | null };

export interface CompanyGroup<Client = ManagedClient> {
  key: string;
  uid: string | null;
  primary: Client;
  name: string;
  /** The primary first. `bank` is the name of the bank's line. */
  banks: { client: Client; bank: string; primary: boolean }[];
  multi: boolean;
}

const BUSINESS = / Business$/;

/** A bank's name at the end of a label, as in "Aurora Ltd · Wise (2)". */
const BANK_SUFFIX = bankSuffixPattern();

function bankSuffixPattern(): RegExp {
  const names = BANKS.flatMap((bank) => [
    bank.name,
    bank.name.replace(BUSINESS, ''),
    bank.label.replace(/ \(beta\)$/i, ''),
    bank.kind,
  ]);
  const longestFirst = [...new Set(names)].filter(Boolean).sort((a, b) => b.length - a.length);
  const alternatives = longestFirst.map((name) => RegExp.escape(name)).join('|');
  return new RegExp(`\\s[·\\-–—]\\s(?:${alternatives})(?:\\s\\(\\d+\\))?$`, 'i');
}

export function stripBankSuffix(label: string): string {
  const trimmed = label.trim();
  return trimmed.replace(BANK_SUFFIX, '').trim() || trimmed;
}

export function entityName(primary: Pick<ManagedClient, 'label'>): string {
  return stripBankSuffix(primary.label);
}

export function bankLineName(kind: string | null | undefined): string {
  return bankName(kind).replace(BUSINESS, '');
}

function comparable(name: string): string {
  return collapseSpaces(name.normalize('NFKC')).toLowerCase();
}

/** What a company is called, given its banks with the primary first. */
export function companyName(banks: readonly Named[]): string {
  const [first] = banks;
  if (!first) return '';
  if (banks.length === 1) return first.label.trim();
  const name = entityName(first);
  if (banks.every((bank) => comparable(entityName(bank)) === comparable(name))) return name;
  return banks.map((bank) => bank.legal_name?.trim()).find(Boolean) ?? name;
}

function groupKey(client: Member): string {
  const primaryId = client.entity_primary_id ?? null;
  return companyUidOf(client) ?? (primaryId === null ? `mc:${client.id}` : `co:${primaryId}`);
}

function primaryFirst<Client extends Member>(members: Client[]): Client[] {
  const byId = members.toSorted((a, b) => a.id - b.id);
  const primaryId = byId.find((member) => typeof member.entity_primary_id === 'number')?.entity_primary_id;
  return byId.sort((a, b) => Number(b.id === primaryId) - Number(a.id === primaryId));
}

/** Two connections of one bank are told apart by their own labels. */
function lineName(client: Member, members: readonly Member[]): string {
  const name = bankLineName(client.bank_kind);
  const shared = members.some((other) => other !== client && bankLineName(other.bank_kind) === name);
  return shared ? client.label : name;
}

/** One group per company, in the order in which the companies are first met. */
export function groupByCompany<Client extends Member>(clients: readonly Client[]): CompanyGroup<Client>[] {
  return [...Map.groupBy(clients, groupKey)].flatMap(([key, members]) => {
    const ordered = primaryFirst(members);
    const [primary] = ordered;
    if (!primary) return [];
    const banks = ordered.map((client) => ({ client, bank: lineName(client, ordered), primary: client === primary }));
    return { key, uid: companyUidOf(primary), primary, name: companyName(ordered), banks, multi: banks.length > 1 };
  });
}
