/** A company's identifying facts, each with the source that gave it. Where sources differ, their rank decides. */
import { defer } from '#core/base/background';
import { signals } from '#core/base/signals';
import { markDirtyLazy } from '#core/sharing/changed';
import { savedFields } from '#core/sharing/opened';
import { WHOLE_COMPANY } from '#core/sharing/typed-tables';
import { sql, transaction } from '#core/store/db';
import * as managed from '#core/store/managed-clients';
import { nowIso } from '#shared/clock';
import type { ProfileColumn } from '#shared/company/card/paths';
import { parseStamp } from '#shared/stamps';
import { clip } from '#shared/text';
import { isKeyOf, isRecord, type JsonRecord, parseJson, record, text, texts, trimmedOrNull } from '#shared/values';

/** In the order in which facts are applied and gaps are listed. */
const FACT_COLUMNS = [
  'legal_name',
  'registration_number',
  'incorporation_date',
  'registered_address',
  'billing_email',
  'phone',
  'website',
  'tax_country',
  'vat_number',
] as const satisfies ProfileColumn[];

const RANK = { document: 3, registry: 3, operator: 2, bank: 1, inferred: 0 };

export interface FactSource {
  /** One of the ranked sources, unless a later version wrote it. */
  source: string;
  at: string;
  evidence?: string[];
  confidence?: number;
}

export interface CompanyProfile {
  managedClientId: number;
  legalName: string | null;
  registrationNumber: string | null;
  incorporationDate: string | null;
  registeredAddress: string | null;
  billingEmail: string | null;
  phone: string | null;
  website: string | null;
  taxCountry: string | null;
  vatNumber: string | null;
  sources: Partial<Record<ProfileColumn, FactSource>>;
  enrichedAt: string | null;
  pushedAt: string | null;
  updatedAt: string | null;
}

export type Facts = Record<ProfileColumn, string | null>;

export interface FactChange {
  column: ProfileColumn;
  /** Null clears the fact and its source. */
  value: string | null;
  origin: FactSource;
}

export interface HolderFacts {
  companyName?: string | null;
  name?: string | null;
  address?: string | null;
  registrationNumber?: string | null;
  vatNumber?: string | null;
}

interface ProfileRow extends Facts {
  sources: string | null;
  enriched_at: string | null;
  pushed_at: string | null;
  updated_at: string | null;
}

/** The column that a field names, spelt `vat_number` or `vatNumber`. */
export function columnOf(field: string): ProfileColumn | null {
  const camelCase = (column: string) => column.replace(/_(.)/g, (_, letter: string) => letter.toUpperCase());
  return FACT_COLUMNS.find((column) => field === column || field === camelCase(column)) ?? null;
}

function readSources(stored: JsonRecord): CompanyProfile['sources'] {
  const sources: CompanyProfile['sources'] = {};
  for (const column of FACT_COLUMNS) {
    const entry = stored[column];
    if (!isRecord(entry)) continue;
    sources[column] = {
      source: text(entry.source),
      at: text(entry.at),
      ...(Array.isArray(entry.evidence) && { evidence: texts(entry.evidence) }),
      ...(typeof entry.confidence === 'number' && { confidence: entry.confidence }),
    };
  }
  return sources;
}

/** What is shown to whoever has no part in the company. */
export function blankProfile(mcId: number): CompanyProfile {
  return {
    managedClientId: mcId,
    legalName: null,
    registrationNumber: null,
    incorporationDate: null,
    registeredAddress: null,
    billingEmail: null,
    phone: null,
    website: null,
    taxCountry: null,
    vatNumber: null,
    sources: {},
    enrichedAt: null,
    pushedAt: null,
    updatedAt: null,
  };
}

export function storedProfile(mcId: number): CompanyProfile | null {
  const row = sql<ProfileRow>('SELECT * FROM company_profile WHERE managed_client_id = ?').get(mcId);
  if (!row) return null;
  return {
    managedClientId: mcId,
    legalName: row.legal_name,
    registrationNumber: row.registration_number,
    incorporationDate: row.incorporation_date,
    registeredAddress: row.registered_address,
    billingEmail: row.billing_email,
    phone: row.phone,
    website: row.website,
    taxCountry: row.tax_country,
    vatNumber: row.vat_number,
    sources: readSources(record(parseJson(row.sources))),
    enrichedAt: row.enriched_at,
    pushedAt: row.pushed_at,
    updatedAt: row.updated_at,
  };
}

/** Makes an empty row where there is none, but never for a managed client that is gone. */
function storedOrEmpty(mcId: number): CompanyProfile {
  const stored = storedProfile(mcId);
  if (stored) return stored;
  if (!managed.get(mcId)) throw new Error('Unknown managed client');
  sql('INSERT INTO company_profile (managed_client_id) VALUES (?)').run(mcId);
  return storedOrEmpty(mcId);
}

/** The first read starts the profile from the managed client's own settings. */
export function getCompanyProfile(mcId: number): CompanyProfile {
  const stored = storedProfile(mcId);
  if (stored) return stored;
  const client = managed.get(mcId);
  const settings = {
    legal_name: client?.legal_name,
    registration_number: client?.registration_number,
    vat_number: client?.vat_number,
    tax_country: client?.vat_country,
  };
  applyFacts(mcId, settings, { source: 'operator', at: nowIso() });
  return storedOrEmpty(mcId);
}

export function factsOf(profile: CompanyProfile): Facts {
  return {
    legal_name: profile.legalName,
    registration_number: profile.registrationNumber,
    incorporation_date: profile.incorporationDate,
    registered_address: profile.registeredAddress,
    billing_email: profile.billingEmail,
    phone: profile.phone,
    website: profile.website,
    tax_country: profile.taxCountry,
    vat_number: profile.vatNumber,
  };
}

export function gapsOf(profile: CompanyProfile): ProfileColumn[] {
  const facts = factsOf(profile);
  return FACT_COLUMNS.filter((column) => !facts[column]?.trim());
}

function write(profile: CompanyProfile, changes: FactChange[]): ProfileColumn[] {
  if (changes.length === 0) return [];
  const facts = factsOf(profile);
  const sources = { ...profile.sources };
  for (const { column, value, origin } of changes) {
    facts[column] = value;
    sources[column] = value === null ? undefined : origin;
  }
  sql(`
    UPDATE company_profile SET ${FACT_COLUMNS.map((column) => `${column} = @${column}`).join(', ')},
      sources = @sources, rev = rev + 1, updated_at = CURRENT_TIMESTAMP
    WHERE managed_client_id = @mcId
  `).run({ ...facts, sources: JSON.stringify(sources), mcId: profile.managedClientId });
  return changes.map(({ column }) => column);
}

/** A source's newer offer always replaces its own. Between two sources of one rank, the later one stays. */
function outranks(held: FactSource | undefined, offered: FactSource): boolean {
  if (!held || !isKeyOf(held.source, RANK) || !isKeyOf(offered.source, RANK)) return false;
  if (RANK[held.source] !== RANK[offered.source]) return RANK[held.source] > RANK[offered.source];
  return held.source !== offered.source && parseStamp(held.at) > parseStamp(offered.at);
}

/** The facts that stand, by their sources, against those of another device's copy of the profile. */
export function columnsThatOutrank(held: JsonRecord, offered: JsonRecord): ProfileColumn[] {
  const [ours, theirs] = [held, offered].map(readSources);
  return FACT_COLUMNS.filter((column) => theirs?.[column] && outranks(ours?.[column], theirs[column]));
}

/** Offers facts under the ranking, and answers the columns that changed. An offer never clears a fact. */
export function applyFacts(
  mcId: number,
  offered: Partial<Record<ProfileColumn, unknown>>,
  origin: FactSource,
): ProfileColumn[] {
  const profile = storedOrEmpty(mcId);
  const held = factsOf(profile);
  const changes = FACT_COLUMNS.flatMap((column) => {
    const value = trimmedOrNull(offered[column]);
    const source = profile.sources[column];
    const isKnown = held[column] === value && source?.source === origin.source;
    return value === null || isKnown || (held[column] && outranks(source, origin)) ? [] : { column, value, origin };
  });
  return write(profile, changes);
}

/** Writes past the ranking. A value that is there already keeps its source, so that repeating this changes nothing. */
export function overwriteFacts(mcId: number, changes: FactChange[]): ProfileColumn[] {
  const profile = getCompanyProfile(mcId);
  const held = factsOf(profile);
  const differing = changes.filter(({ column, value }) => trimmedOrNull(held[column]) !== trimmedOrNull(value));
  return write(profile, differing);
}

export function seedFromHolderIdentity(mcId: number, identity: HolderFacts): ProfileColumn[] {
  const { companyName, name, address, registrationNumber, vatNumber } = record(identity);
  const facts = {
    legal_name: trimmedOrNull(companyName) ?? name,
    registered_address: address,
    registration_number: registrationNumber,
    vat_number: vatNumber,
  };
  return applyFacts(mcId, facts, { source: 'bank', at: nowIso() });
}

/** What to write of a typed fact. Where others have changed it since the person was shown it as `opened`, theirs stands. */
function typedFact(profile: CompanyProfile, { column, value, origin }: FactChange, opened: unknown): FactChange[] {
  const { sources } = profile;
  const now = { [column]: factsOf(profile)[column], sources };
  const saved = savedFields(
    { companyUid: managed.companyUidOf(profile.managedClientId), kind: 'company_profile', object: WHOLE_COMPANY },
    {
      opened:
        opened === undefined
          ? undefined
          : { [column]: trimmedOrNull(opened), sources: { ...sources, [column]: undefined } },
      typed: { [column]: value, sources: { ...sources, [column]: origin } },
      now,
    },
  );
  return trimmedOrNull(saved[column]) === value ? [{ column, value, origin }] : [];
}

/** A person's edit, which wins over every source. */
export function setCompanyField(mcId: number, field: string, value: unknown, opened?: unknown): CompanyProfile {
  const column = columnOf(field);
  if (!column) throw new Error(`Unknown company field: ${clip(field, 60)}`);
  const origin = { source: 'operator', at: nowIso() };
  transaction(() => {
    const profile = getCompanyProfile(mcId);
    write(profile, typedFact(profile, { column, value: trimmedOrNull(value), origin }, opened));
  });
  markProfileDirty(mcId);
  return getCompanyProfile(mcId);
}

export function stampEnriched(mcId: number): void {
  sql('UPDATE company_profile SET enriched_at = CURRENT_TIMESTAMP WHERE managed_client_id = ?').run(mcId);
}

export function stampPushed(mcId: number): void {
  sql('UPDATE company_profile SET pushed_at = CURRENT_TIMESTAMP WHERE managed_client_id = ?').run(mcId);
}

/** The profile or its documents changed: the company is synced soon, and its card fills its own gaps. */
export function markProfileDirty(mcId: number): void {
  markDirtyLazy(mcId, 'company-profile');
  defer('[company] noting a change of the profile', () => signals().profileChanged(mcId));
}
