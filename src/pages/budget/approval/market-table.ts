/** Last year's approved figures beside the market's, for a year that is about to be started. */
import { muted } from '#pages/kit/text';
import type { Suggestion } from '#shared/budget/plan/facts';
import type { BudgetReport } from '#shared/budget/report/records';
import { sumBy } from '#shared/collections';
import { toCents } from '#shared/money';
import { plural } from '#shared/text';
import type { BudgetContext } from '../frame/context';
import { lineName, lineTable, type TableRow } from '../parts/line-table';
import { BUCKET_WORDS } from '../words/lines';
import { mx, screenMoney0, screenMoney2 } from '../words/money';
import { usesFuel } from './story-tables';

/**
 * The order here is the order of the groups in the table. A line in any other bucket gets no row.
 */
const BUCKETS = ['planned', 'operational'] as const;

/**
 * Amounts are in minor units. A null `market_minor` means that no figure is known, which is not
 * the same as zero.
 */
export interface CompareRow {
  bucket: (typeof BUCKETS)[number];
  head: string;
  name: string;
  approved_minor: number;
  market_minor: number | null;
  band: NonNullable<Suggestion['band']> | null;
}

/** The market's cells are in whole units. */
export function compareRows(
  report: Pick<BudgetReport, 'lines'>,
  facts: BudgetContext['facts'],
  market: { cells: Readonly<Partial<Record<string, { typ: number }>>> } | null | undefined,
  seed: { rows: readonly { head: string; market_minor: number | null }[] } | null | undefined,
): CompareRow[] {
  // Going bucket by bucket keeps the rows of a group together, which `compareTable` needs for its
  // headings.
  return BUCKETS.flatMap((bucket) =>
    report.lines
      .filter((line) => line.bucket === bucket)
      .map((line) => {
        const head = line.head ?? '';
        const cell = market?.cells[head];
        // The first seed row with the same head serves as a fallback: it counts only where the
        // market has no cell for that head.
        const seeded = seed?.rows.find((row) => row.head === head)?.market_minor ?? null;
        // The market's typical figure is turned into minor units, the seed's already is in them: a
        // cell of 1,200 becomes 120,000 beside a seeded 120,000. The band is filled for lines that
        // use fuel and is null for the others.
        return {
          bucket,
          head,
          name: line.name,
          approved_minor: line.budget_minor,
          market_minor: cell ? toCents(cell.typ) : seeded,
          band: (usesFuel(line) && facts?.suggest[line.qzid]?.band) || null,
        };
      }),
  );
}

/**
 * Expects the rows grouped by bucket, as `compareRows` gives them.
 */
export function compareTable(rows: readonly CompareRow[], lastYear: number, ccy: string): HTMLElement {
  const drawn = rows.flatMap(({ bucket, head, name, approved_minor, market_minor, band }, index): TableRow[] => {
    const market = [
      market_minor === null ? '—' : screenMoney0(market_minor, ccy),
      band && muted(` band ${screenMoney0(band.low_minor, ccy)}–${screenMoney0(band.high_minor, ccy)}`),
    ];
    const cells = [lineName(name, head), mx(approved_minor, ccy), market];
    // A heading goes in where the bucket differs from the row before. The first row has none
    // before it, so it gets one too; ungrouped rows would repeat their headings.
    return rows[index - 1]?.bucket === bucket ? [cells] : [{ group: BUCKET_WORDS[bucket] }, cells];
  });
  // Only the approved column is summed, as market figures may be missing.
  const approved = sumBy(rows, (row) => row.approved_minor);
  return lineTable(
    ['Line', `${lastYear} approved`, 'Market typical'],
    [...drawn, { total: [plural(rows.length, 'line'), screenMoney2(approved, ccy)] }],
  );
}
