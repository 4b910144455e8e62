/** A first budget, which planned by category, as a plan with lines. */
import { countBy, sum } from '#shared/collections';
import type { CompanyKind } from '#shared/company-kind';
import { isKeyOf } from '#shared/values';
import { spreadEven } from '../engine/spreads';
import { BETA_HEAD, bucketOf, type HeadCode } from '../heads';
import { lineBody, newPlanBody } from './bodies';
import type { LineRow, PlanRow } from './records';

const SUNDRIES = 'O10';

export interface BetaLine {
  category: string;
  annualCents: number;
  monthlyCents?: readonly number[] | null;
  note?: string | null;
}

export interface BetaPlan {
  fiscalYear: number;
  startMonth?: number | null;
  currency?: string | null;
  updatedAt?: string | null;
  lines: readonly BetaLine[];
}

/** The ids that the first budget's records had, which the migrated plan keeps. */
export interface BetaIds {
  plan: string;
  line(category: string): string;
}

/** Another device may have planned for a category that is not known here. One such line must not take the year away. */
function betaHead(category: string): HeadCode {
  return (isKeyOf(category, BETA_HEAD) && BETA_HEAD[category]) || SUNDRIES;
}

/** A budget that was in use counts as approved, since nobody could approve a first budget. */
export function migrateBeta(beta: BetaPlan, ids: BetaIds, kind: CompanyKind, currentFy: number) {
  const wasInUse = beta.fiscalYear <= currentFy && beta.lines.some((line) => line.annualCents > 0);
  const lines = beta.lines.map(({ category, annualCents, monthlyCents }) => {
    const head = kind === 'vessel' ? betaHead(category) : null;
    const figures = monthlyCents?.length
      ? { method: 'monthly' as const, annual_minor: sum(monthlyCents) }
      : { method: 'monthly_fixed' as const, annual_minor: annualCents };
    return { id: ids.line(category), category, bucket: bucketOf(head, kind), head, ...figures };
  });
  const state = wasInUse ? { status: 'approved' as const, version: 1 } : { status: 'draft' as const, version: 0 };
  return { plan: ids.plan, ...state, lines };
}

export function betaAsV2(
  beta: BetaPlan,
  ids: BetaIds,
  kind: CompanyKind,
  currentFy: number,
): { plan: PlanRow; lines: LineRow[] } {
  const { plan, status, version, lines } = migrateBeta(beta, ids, kind, currentFy);
  const { fiscalYear: fiscal_year, startMonth: start_month, currency } = beta;
  const isApproved = status === 'approved';
  const linesPerHead = countBy(lines.map((line) => line.head));
  return {
    plan: {
      qzid: plan,
      rev: 0,
      body: {
        ...newPlanBody({ fiscal_year, start_month, currency, kind }),
        status,
        version,
        approved_version: isApproved ? 1 : null,
        approved: isApproved ? { by: 'migration', at: beta.updatedAt ?? '', version: 1 } : null,
      },
    },
    lines: lines.map(({ id, category, head, method, annual_minor }, index) => {
      const source = beta.lines[index];
      const body = lineBody({
        plan,
        fiscal_year,
        kind,
        head,
        method,
        category,
        name: linesPerHead.get(head) === 1 ? null : category,
        annual_minor,
        monthly_minor: source?.monthlyCents?.length === 12 ? source.monthlyCents : spreadEven(annual_minor),
        source: 'beta',
        extra: { note: source?.note ?? null },
      });
      return { qzid: id, rev: 0, body };
    }),
  };
}
