/**
 * A pack with statutory rates is a template until a named person records, for the company, that they checked it. Its
 * figures hold for its year. A later year takes them over, and waits until somebody has confirmed or corrected them.
 */
import { sql } from '#core/store/db';
import { localDay, monthOf } from '#shared/days';
import { isPeriod } from '#shared/payroll/periods';
import type { PackVerification, RulePackInfo } from '#shared/payroll/records';
import { parseJson, trimmedOrNull } from '#shared/values';
import { resolveParams } from '../computation/params';
import { numbersOf } from '../fields';
import { getRulePack, packBegunBy, RULE_PACKS, type RulePack } from './packs';

type Figures = Record<string, number>;

export function verificationFor(mcId: number, packId: string, version: string): PackVerification | null {
  const find = sql<PackVerification>(
    `SELECT verified_by AS "by", verified_at AS at, note FROM payroll_rule_verifications
     WHERE managed_client_id = ? AND rule_pack = ? AND rule_version = ?`,
  );
  return find.get(mcId, packId, version) ?? null;
}

/** Those confirmed for the year or, until then, for the latest one before it. */
function figuresOf(mcId: number, { id, version }: RulePack, year: string): Figures {
  const latest = sql<string>(
    `SELECT figures_json FROM payroll_rule_verifications
     WHERE managed_client_id = ? AND rule_pack = ? AND rule_version BETWEEN ? AND ? AND figures_json NOTNULL
     ORDER BY rule_version DESC LIMIT 1`,
  );
  return numbersOf(parseJson(latest.pluck().get(mcId, id, version, year) ?? null));
}

function withFigures({ params = {} }: RulePack, figures: Figures): RulePack['params'] {
  return Object.fromEntries(
    Object.entries(params).map(([name, param]) => [name, { ...param, default: figures[name] ?? param.default }]),
  );
}

/** The pack as the company computes the month with it. In a year that it was not made for, its version is the year. */
export function packOfMonth(mcId: number, id: string | null, period: string): RulePack | null {
  const pack = packBegunBy(id, period);
  if (!pack?.effectiveTo || monthOf(pack.effectiveTo) >= period) return pack;
  const year = period.slice(0, 4);
  const params = withFigures(pack, figuresOf(mcId, pack, year));
  return { ...pack, version: year, year, effectiveFrom: `${year}-01-01`, effectiveTo: `${year}-12-31`, params };
}

export function rulePackInfos(mcId: number, period = monthOf(localDay())): RulePackInfo[] {
  const ids = new Set(RULE_PACKS.map(({ id }) => id));
  return [...ids].flatMap((id) => {
    const pack = packOfMonth(mcId, id, period);
    if (!pack) return [];
    return {
      id,
      version: pack.version,
      year: pack.year ?? null,
      jurisdiction: pack.jurisdiction,
      title: pack.title,
      summary: pack.summary,
      currency: pack.currency ?? null,
      requiresVerification: pack.requiresVerification,
      params: pack.params ?? {},
      lines: pack.lines.map(({ code, label, side, kind, ref }) => ({ code, label, side, kind, ref })),
      notes: pack.notes,
      verified: verificationFor(mcId, id, pack.version),
    };
  });
}

interface Verifying {
  by: string;
  note?: string | null;
  /** For a year that the pack was not made for. What is left out stays as it was. */
  figures?: Figures;
}

/** A version of the build's, or a year that it was not made for. */
export function packNamed(mcId: number, id: string, version: string): RulePack | null {
  const january = `${version}-01`;
  const taken = isPeriod(january) ? packOfMonth(mcId, id, january) : null;
  return taken?.year ? taken : getRulePack(id, version);
}

/** Answers the packs of the year whose figures were verified. */
export function verifyRulePack(
  mcId: number,
  packId: string,
  version: string,
  { by, note, figures = {} }: Verifying,
): RulePackInfo[] {
  const verifiedBy = trimmedOrNull(by);
  if (!verifiedBy) throw new Error('Record who verified the rates (name / firm)');
  const pack = packNamed(mcId, packId, version);
  if (!pack) throw new Error('Unknown rule pack');
  if (Object.values(figures).some((figure) => figure < 0)) throw new Error('A figure cannot be below zero');
  const confirmed = pack.year ? JSON.stringify(resolveParams(pack, figures)) : null;
  sql(
    `INSERT INTO payroll_rule_verifications
       (managed_client_id, rule_pack, rule_version, verified_by, note, figures_json, verified_at)
     VALUES (?, ?, ?, ?, ?, ?, CURRENT_TIMESTAMP)
     ON CONFLICT DO UPDATE SET verified_by = excluded.verified_by, note = excluded.note,
       figures_json = excluded.figures_json, verified_at = excluded.verified_at`,
  ).run(mcId, pack.id, pack.version, verifiedBy, trimmedOrNull(note), confirmed);
  return rulePackInfos(mcId, pack.effectiveTo && monthOf(pack.effectiveTo));
}
