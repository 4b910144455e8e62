/** Small budget records for tests of the pure rules. */
import { twelve } from '#shared/budget/engine/spreads';
import { lineBody } from '#shared/budget/plan/bodies';
import type { LineBody, LineRow } from '#shared/budget/plan/records';

/** A yacht's line of 1,000.00 a month in 2026, whose id is its head. */
export function lineRow(head: string, changes: Partial<LineBody> = {}): LineRow {
  const body = lineBody({
    plan: 'plan',
    fiscal_year: 2026,
    kind: 'vessel',
    head,
    method: 'monthly',
    annual_minor: 1_200_000,
    monthly_minor: twelve(100_000),
  });
  return { qzid: head, rev: 1, body: { ...body, ...changes } };
}
