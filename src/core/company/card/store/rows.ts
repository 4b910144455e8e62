/** The confirmed copy of each company's card, and whether the network service keeps cards at all. */
import { emit } from '#bridge/events';
import { personModeFor, signInExpiredFor } from '#core/identity/access';
import { companyUrl } from '#core/network/endpoint';
import { parseAccess } from '#core/payments/personal/parse';
import { primaryOf } from '#core/store/companies';
import { sql, uncounted } from '#core/store/db';
import { get } from '#core/store/managed-clients';
import { jsonSetting, textSetting } from '#core/store/settings';
import { now, nowIso } from '#shared/clock';
import { indexBy } from '#shared/collections';
import { normalizeCard } from '#shared/company/card/reading';
import type { CardConflict, CardMode, CompanyCard } from '#shared/company/card/records';
import { MINUTE_MS } from '#shared/days';
import { companyUidOf } from '#shared/managed-client';
import type { PersonalAccessRow } from '#shared/personal-account';
import { parseJson, records, text } from '#shared/values';

const ABSENT_MS = 30 * MINUTE_MS;
const MOST_CONFLICTS = 20;

interface CardRow {
  card: string;
  etag: string | null;
  /** 0 for a card from the sync log. */
  full: number;
  fetched_at: string | null;
  conflicts: string | null;
}

/** A company as the card knows it: by its primary managed client here, and by its uid at the service. */
export interface CardCompany {
  primary: number;
  uid: string;
}

const absentMark = () => textSetting('company-card:absent-until');
const accessSetting = (uid: string) => jsonSetting<unknown[]>(`company-card:access:${uid}`);

export function uidForAccount(mcId: number): string | null {
  return companyUidOf(get(primaryOf(mcId)));
}

/** Null for a company without a uid. */
export function cardCompany(mcId: number): CardCompany | null {
  const uid = uidForAccount(mcId);
  return uid ? { primary: primaryOf(mcId), uid } : null;
}

export function cardUrl(uid: string, rest = ''): string {
  return companyUrl(uid, `company-card${rest}`);
}

/** For a while, every company's changes go into its profile instead. */
export function markAbsent(): void {
  absentMark().set(new Date(now() + ABSENT_MS).toISOString());
}

export function markPresent(): void {
  absentMark().clear();
}

export function absentUntil(): number {
  return Date.parse(absentMark().get() ?? '') || 0;
}

export function rowOf(uid: string): CardRow | null {
  const query = 'SELECT card, etag, full, fetched_at, conflicts FROM company_cards WHERE company_uid = ?';
  return sql<CardRow>(query).get(uid) ?? null;
}

export function uidsWithCard(): string[] {
  return sql<string>('SELECT company_uid FROM company_cards').pluck().all();
}

/** Once the sign-in has expired, the card that was read still stands, though nobody can change it. */
export function cardMode(mcId: number): CardMode {
  const company = cardCompany(mcId);
  const hasSignIn = company && (personModeFor(company.primary) || signInExpiredFor(company.primary));
  if (!hasSignIn || absentUntil() > now()) return 'legacy';
  return rowOf(company.uid) ? 'live' : 'local';
}

export function confirmedCard(uid: string): CompanyCard | null {
  return normalizeCard(parseJson(rowOf(uid)?.card));
}

/** Whether a newer card was stored while the answer with this one was under way. */
export function isOvertaken(uid: string, { rev }: CompanyCard): boolean {
  return rev < (confirmedCard(uid)?.rev ?? 0);
}

/** `full` for a card that the service answered whole; that also counts as a read. */
export function storeCard(
  { primary, uid }: CardCompany,
  card: CompanyCard,
  { etag, full }: { etag: string | null; full: boolean },
): void {
  sql(`
    INSERT INTO company_cards (company_uid, managed_client_id, card, rev, etag, full, fetched_at, updated_at)
    VALUES (?, ?, ?, ?, ?, ?, ?, CURRENT_TIMESTAMP)
    ON CONFLICT (company_uid) DO UPDATE SET
      managed_client_id = excluded.managed_client_id, card = excluded.card, rev = excluded.rev, etag = excluded.etag,
      full = excluded.full, fetched_at = coalesce(excluded.fetched_at, fetched_at), updated_at = excluded.updated_at
  `).run(uid, primary, JSON.stringify(card), card.rev, etag, Number(full), full ? nowIso() : null);
}

export function markFetched(uid: string): void {
  uncounted(() => sql('UPDATE company_cards SET fetched_at = ? WHERE company_uid = ?').run(nowIso(), uid));
}

export function conflictsOf(uid: string): CardConflict[] {
  return records(parseJson(rowOf(uid)?.conflicts)).map(({ path, label, mine = null, theirs = null, at }) => ({
    path: text(path),
    label: text(label),
    mine,
    theirs,
    at: text(at),
  }));
}

/** A later conflict takes the place of an earlier one on the same path. */
export function setConflicts(uid: string, conflicts: readonly CardConflict[]): void {
  const kept = [...indexBy(conflicts, ({ path }) => path).values()].slice(-MOST_CONFLICTS);
  const stored = kept.length > 0 ? JSON.stringify(kept) : null;
  sql('UPDATE company_cards SET conflicts = ? WHERE company_uid = ?').run(stored, uid);
}

/** Keeps who can see a personal account. Anything but a list forgets it. */
export function keepAccess(uid: string, access: unknown): void {
  if (Array.isArray(access)) accessSetting(uid).set(access);
  else accessSetting(uid).clear();
}

export function accessOf(uid: string): PersonalAccessRow[] | null {
  const kept = accessSetting(uid).get();
  return kept && parseAccess(kept);
}

export function broadcast(primary: number): void {
  emit('companyCardChanged', primary);
  emit('companyProfileChanged', primary);
}
