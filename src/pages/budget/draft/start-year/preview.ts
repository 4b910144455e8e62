/** The draft as it will be made, on the page beside the third step. */
import type { SeedResult } from '#core/budget/seeding/records';
import { banner } from '#pages/kit/banner';
import type { Content } from '#pages/kit/el';
import { strong } from '#pages/kit/text';
import { headNamesOf } from '#shared/budget/report/changes';
import { how, howFacts } from '#shared/budget/words/how';
import type { BudgetContext } from '../../frame/context';
import { type PlanningRow, planningHeader, planningTable } from '../../lines/planning';
import { asOfLine } from '../../parts/text';

/**
 * Draws from ctx.preview alone and gives null while there is none. The totals in the header are
 * those of the whole draft, whereas the table holds one bucket's lines.
 */
export function previewView(ctx: BudgetContext): Content {
  const { preview, fy } = ctx;
  if (!preview) return null;
  const isYacht = ctx.st.kind === 'vessel';
  // Any view other than the operational one falls back to the planned tab. What is no vessel has
  // no such split and uses 'single'.
  const tab = ctx.view === 'operational' ? 'operational' : 'planned';
  const bucket = isYacht ? tab : 'single';
  const { plan, totals, previous } = preview;
  const lastYear = previous && {
    fy: previous.fiscal_year,
    budget: previous.budget_minor,
    outturn: previous.outturn_minor,
  };
  const text = [
    strong(`Step 3 · the ${fy} draft as it will be made. `),
    'Nothing is saved until “Make the draft”; every line can be changed after.',
  ];
  return [
    asOfLine(ctx),
    banner({ tone: 'busy', text }),
    planningHeader({
      ccy: plan.body.currency,
      fy,
      status: 'draft',
      isVessel: isYacht,
      planned: totals.planned_minor,
      operational: totals.operational_minor,
      total: totals.total_minor,
      hasBegun: fy <= ctx.st.currentFy,
      previous: lastYear,
    }),
    planningTable(ctx, bucket, rowsOf(preview, bucket)),
  ];
}

function rowsOf({ plan, lines, rows }: SeedResult, bucket: string): PlanningRow[] {
  // Built from the whole draft before the filter, so that the wording of a line has the names from
  // outside its own bucket to draw on.
  const names = headNamesOf(lines);
  // The 'single' bucket takes every line but those of the reserve and the APA. A yacht's tab needs
  // an exact match, so her reserve and APA lines appear in neither tab.
  return lines
    .filter(({ body }) => (bucket === 'single' ? !['reserve', 'apa'].includes(body.bucket) : body.bucket === bucket))
    .map(({ qzid, body }) => {
      // The seeding's row is matched to its line by qzid. A line may have none: its outturn,
      // market figure and flag are then null, and its origin falls back to the source in its own
      // body.
      const row = rows.find(({ line }) => line === qzid);
      return {
        qzid,
        name: body.name,
        head: body.head,
        how: how(howFacts(body, plan.body, plan.body.fiscal_year, {}, names), plan.body.currency),
        // What the spending comes to in a year is the draft’s own figure, and what was budgeted is no outturn either.
        outturn: row?.outturn?.from === 'plan' ? row.outturn.minor : null,
        market: row?.market_minor ?? null,
        draft: body.annual_minor,
        from: row?.from ?? body.source ?? null,
        flag: row?.flag ?? null,
      };
    });
}
