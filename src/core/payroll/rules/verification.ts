/** A pack with statutory rates is a template until a named person records, for the company, that they checked it. */
import { sql } from '#core/store/db';
import type { PackVerification, RulePackInfo } from '#shared/payroll/records';
import { trimmedOrNull } from '#shared/values';
import { getRulePack, RULE_PACKS } from './packs';

export function verificationFor(mcId: number, packId: string, version: string): PackVerification | null {
  const find = sql<PackVerification>(
    `SELECT verified_by AS "by", verified_at AS at, note FROM payroll_rule_verifications
     WHERE managed_client_id = ? AND rule_pack = ? AND rule_version = ?`,
  );
  return find.get(mcId, packId, version) ?? null;
}

export function rulePackInfos(mcId: number): RulePackInfo[] {
  return RULE_PACKS.map((pack) => ({
    id: pack.id,
    version: pack.version,
    jurisdiction: pack.jurisdiction,
    title: pack.title,
    summary: pack.summary,
    currency: pack.currency ?? null,
    requiresVerification: pack.requiresVerification,
    params: pack.params ?? {},
    lines: pack.lines.map(({ code, label, side, kind, ref }) => ({ code, label, side, kind, ref })),
    notes: pack.notes,
    verified: verificationFor(mcId, pack.id, pack.version),
  }));
}

export function verifyRulePack(
  mcId: number,
  packId: string,
  version: string,
  verifiedBy: string,
  note?: string | null,
): RulePackInfo[] {
  const by = trimmedOrNull(verifiedBy);
  if (!by) throw new Error('Record who verified the rates (name / firm)');
  const pack = getRulePack(packId, version);
  if (!pack) throw new Error('Unknown rule pack');
  sql(
    `INSERT INTO payroll_rule_verifications (managed_client_id, rule_pack, rule_version, verified_by, note, verified_at)
     VALUES (?, ?, ?, ?, ?, CURRENT_TIMESTAMP)
     ON CONFLICT DO UPDATE SET verified_by = excluded.verified_by, note = excluded.note, verified_at = excluded.verified_at`,
  ).run(mcId, pack.id, pack.version, by, trimmedOrNull(note));
  return rulePackInfos(mcId);
}
