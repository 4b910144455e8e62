/** The sentences of a running year's Planned and Operational pages. */
import type { PlanBody, PlanProfile } from '#shared/budget/plan/records';
import type { BudgetReport, ReportLine, ReportPlan } from '#shared/budget/report/records';
import { joinPresent, joinWords } from '#shared/text';
import { isKeyOf, isOneOf } from '#shared/values';
import { asOfWords, fiscalMonthName } from '../../words/days';
import { mx, screenMoney2 } from '../../words/money';

/**
 * curveWords puts any of these four in words, while yachtWords does so for the first two and
 * passes other values through as stored.
 */
const PROGRAMMES = {
  med_single: 'Med one season',
  two_seasons: 'two seasons',
  caribbean: 'Caribbean',
  laid_up: 'laid up',
};

const YACHT_USES = { charter_and_owner: 'charter and owner yacht', charter_only: 'charter yacht' };

/** As of when, on which basis, and with or without VAT. */
export function asOf(ctx: { report: { plan: ReportPlan } }): string {
  // The first part is the moment. The VAT part is found by its text, so its place among the parts
  // may change.
  const parts = asOfWords(ctx, { bars: null }).split(' · ');
  return joinPresent([parts[0], `basis ${ctx.report.plan.basis}`, parts.find((part) => part.includes('VAT'))]);
}

export function curveWords(
  { start_month, profile }: Pick<ReportPlan, 'start_month' | 'profile'>,
  stored: Pick<PlanBody, 'phasing_bp' | 'phasing_from'> | undefined,
): string {
  const shares = stored?.phasing_bp ?? [];
  // With no stored curve these are infinities, as Math.max and Math.min give for no arguments. The
  // length check below returns before they are compared or worded.
  const [highest, lowest] = [Math.max(...shares), Math.min(...shares)];
  // Twelve equal shares of 100% differ by a hundredth.
  if (shares.length !== 12 || highest - lowest <= 1) return 'spread evenly';
  // Every month that ties for the wanted share is named. Index 0 is the plan's start month, so the
  // shares run in fiscal order.
  const monthsAt = (wanted: number) =>
    joinWords(shares.flatMap((share, index) => (share === wanted ? fiscalMonthName(start_month, index) : [])));
  // The profile's programme wins over the stored phasing_from. A value outside PROGRAMMES leaves
  // the lead empty.
  const programme = profile?.programme ?? stored?.phasing_from;
  const lead = isKeyOf(programme, PROGRAMMES) ? `${PROGRAMMES[programme]}: ` : '';
  return `by the year’s month curve (${lead}heavier in ${monthsAt(highest)}, lighter in ${monthsAt(lowest)})`;
}

function yachtWords({ band, use, programme }: PlanProfile): string {
  // A band such as 30-40m reads 30–40 m. One of another shape stays as it is stored.
  const size = band?.replace(/^(\d+)-(\d+)m?$/, '$1–$2 m');
  const yacht = joinPresent([size, isKeyOf(use, YACHT_USES) ? YACHT_USES[use] : 'private yacht'], ' ');
  return joinPresent(
    [yacht, isOneOf(programme, ['med_single', 'two_seasons']) ? PROGRAMMES[programme] : programme],
    ', ',
  );
}

export function operationalNote(report: BudgetReport, lines: readonly ReportLine[]): string {
  const { currency, profile } = report.plan;
  const cash = report.totals.unaccounted_minor;
  // The head comes from the first line of the whole report with these letters in its name, whereas
  // the market set below is sought in the lines passed in.
  const head = report.lines.find(({ name }) => /atm/i.test(name))?.head ?? 'O11';
  const amount = currency === 'EUR' ? screenMoney2(cash, currency) : mx(cash, currency);
  const set = lines.find(({ market }) => market?.set)?.market?.set;
  const sentences = [
    'Left = budget − paid − committed.',
    cash > 0 && `${head} ATM cash (${amount}) waits to be recorded and is kept apart.`,
    set && profile && `Market: the range for a ${yachtWords(profile)} (${set}).`,
  ];
  return joinPresent(sentences, ' ');
}
