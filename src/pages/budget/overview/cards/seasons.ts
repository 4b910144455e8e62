/** Under a season filter: the season and the off-season beside the year, and why their projections do not add up. */
import { card, figure } from '#pages/kit/card';
import { fill } from '#pages/kit/el';
import { grid, stack } from '#pages/kit/layout';
import type { BudgetReport } from '#shared/budget/report/records';
import { say0250 } from '#shared/budget/words/screen-formats';
import { WORDS_0250 } from '#shared/budget/words/screen-table';
import { joinPresent } from '#shared/text';
import type { YearContext } from '../../frame/context';
import { whenRead, windowReports } from '../../frame/kept-reads';
import { spentTitle } from '../../lines/rows';
import { note, plainTable } from '../../parts/text';
import { mx, screenMoney0, screenMoney2 } from '../../words/money';
import { offWindowWords, seasonLabel, seasonList, seasonSpans } from '../../words/seasons';

/**
 * Shows both windows and the year as tiles, then puts the sum into words. The reports of all three
 * come from one read.
 */
export function notAddingCard(ctx: YearContext): HTMLElement {
  const isOff = ctx.season === 'off';
  // The window in view comes first, and the tiles, the sentence and the title all keep that order.
  const tokens = isOff ? (['off', 'season'] as const) : (['season', 'off'] as const);
  const money = (minor: number) => screenMoney0(minor, ctx.ccy());
  const body = stack({});
  whenRead(ctx, body, windowReports(ctx), (reports) => {
    const projected = (token: keyof typeof reports) => reports[token].totals.projected_minor;
    const tile = (label: string, minor: number) => figure({ label: `${label} · projected`, value: money(minor) });
    // Both amounts are rounded to whole units before they are added. With 10,040 and 20,040 in
    // minor units the sentence says 100 + 200 is 300; adding first would give 30,080, written as
    // 301.
    const [shown, other] = [projected(tokens[0]), projected(tokens[1])];
    // The sum of the amounts as they are written, so that the sentence adds up.
    const sum = (Math.round(shown / 100) + Math.round(other / 100)) * 100;
    fill(
      body,
      grid(
        { columns: 3 },
        tokens.map((token) => tile(seasonLabel(ctx, token), projected(token))),
        tile('The year', projected('all')),
      ),
      note(
        `${WORDS_0250.seasons.not_adding} ${money(shown)} + ${money(other)} is ${money(sum)}, not the year’s ${money(projected('all'))}. `,
        'Under a filter, a line that follows use (fuel, berths, provisions) takes all its months still to come into the window it is seen through.',
      ),
    );
  });
  // Must follow the same order as `tokens` above.
  const pair = isOff ? 'off-season and the season' : 'season and the off-season';
  return card({ title: `Why the ${pair} do not add up to the year` }, body);
}

/**
 * Unlike the card above, this keeps one fixed order whichever filter is on: season, off-season,
 * year.
 */
export function windowsTable(ctx: YearContext): HTMLElement {
  const ccy = ctx.ccy();
  const head = ['Window', 'Budget', spentTitle(ctx.report.plan.basis), 'Committed', 'Projected'];
  // Makes one row from a window's report. The cells must keep the order of `head`.
  const row = (name: string, { totals }: BudgetReport) => [
    name,
    screenMoney0(totals.budget_minor, ccy),
    mx(totals.spent_minor, ccy),
    mx(totals.committed_minor, ccy),
    screenMoney2(totals.projected_minor, ccy),
  ];
  const body = stack({});
  // The same read as in `notAddingCard`, so both cards describe the same three reports.
  whenRead(ctx, body, windowReports(ctx), ({ season, off, all }) => {
    const rows = [
      row(joinPresent([seasonLabel(ctx, 'season'), seasonSpans(seasonList(ctx))]), season),
      row(`Off-season · ${offWindowWords(ctx)}`, off),
      row('The year', all),
    ];
    // The year's own figure is the one to compare with and the one to print. The two windows must
    // sum to it exactly, in minor units.
    const spent = all.totals.spent_minor;
    // A bill from before the year, for a charter in it, is of no season.
    const addsUp = season.totals.spent_minor + off.totals.spent_minor === spent;
    // The index 2 is the row of the year. The sentence that the spent amounts add up is written
    // only when they do: 4,000 and 2,000 against 6,000 earn it, against 6,500 the table stands
    // alone.
    fill(body, plainTable(head, rows, [2]), addsUp && note(say0250('seasons.spent_adds', { paid_minor: spent }, ccy)));
  });
  return card({}, body);
}
