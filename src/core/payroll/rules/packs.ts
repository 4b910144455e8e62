/**
 * The schemes from which payslips are computed. A payslip names its pack's version, so a version never changes: a new
 * year's stands beside it, and one that mends a wrong figure takes its place.
 */
import { monthOf } from '#shared/days';
import type { Contract, PackLineInfo, PackParameter } from '#shared/payroll/records';
import { compareText } from '#shared/text';

/** A number, a text that reads as one, or "$" and the name of a parameter. Amounts are in major units. */
export type PackValue = number | string;

/**
 * Bands stand in rising order and the last has no limit. The line's kind decides what a rate
 * applies to. Croatia's are progressive, so a taxable 6000 bears 5000 × 23% + 1000 × 33% = 1480.
 * Malta's `flat-minus` puts the whole income at one band's rate and takes off `minus`.
 */
export interface PackBand {
  /** Null for no limit. */
  upTo: PackValue | null;
  /**
   * In percent, so 23 means 23%.
   */
  rate: PackValue;
  /**
   * Makes up for the lower rates of the bands beneath. It has to fit the limits, or the tax jumps
   * where a band begins: at Malta's 16,000 a year, 15% less 1800 and 25% less 3400 both give 600.
   * If a limit or a rate changes, the sums to subtract change with it.
   */
  minus?: PackValue;
}

/** Taken off a low base: whole up to `wholeUpTo`, then shrinking evenly to nothing at `endsAt`. */
export interface PackRelief {
  /**
   * With Croatia's figures of 300, 700 and 1300, a gross of 1000 lies halfway along the slope, so
   * 150 comes off and 15% is taken of 850, which is 127.50.
   */
  amount: PackValue;
  wholeUpTo: PackValue;
  /**
   * Has to lie above `wholeUpTo`, since the reduction shrinks over the distance between the two.
   */
  endsAt: PackValue;
}

/**
 * One row of the computation. Which of the optional fields it needs follows from its kind: a
 * percentage has a `rate`, a fixed sum or an allowance an `amount`, and a banded tax its
 * `brackets`.
 */
export interface PackLine extends PackLineInfo {
  /** The gross, what is still taxable, or the amount of an earlier line. "BASE" is the salary without any extras. */
  base: 'gross' | 'taxable' | { code: string };
  rate?: PackValue;
  amount?: PackValue;
  /**
   * The most of the base that the rate is applied to. With Croatia's cap of 11,958, a gross of
   * 15,000 bears 15% of 11,958 for pillar I, which is 1793.70.
   */
  baseCap?: PackValue;
  baseFloor?: PackValue;
  baseRelief?: PackRelief;
  brackets?: PackBand[];
  /**
   * 'taxable' takes the line's amount off what later lines with the base 'taxable' see. Such a
   * line must therefore stand before the tax that it lowers.
   */
  reduces: 'taxable' | 'none';
  /** False keeps a fixed amount or an allowance whole in a part month. */
  proRata?: boolean;
}

export type DayCount = 'calendar-days' | 'thirty-days';

/**
 * A scheme as plain data. `id` and `version` together name one pack, and packs that share an `id`
 * are versions of the same scheme.
 */
export interface RulePack {
  id: string;
  /**
   * Versions are put in order as text, so the month keeps its leading zero.
   */
  version: string;
  /** A country's code, or "INTL". */
  jurisdiction: string;
  title: string;
  summary: string;
  /**
   * `packBegunBy` compares only the month of this date, so a pack counts as begun for the whole
   * month in which it starts.
   */
  effectiveFrom: string;
  /**
   * Left out where the scheme has no end. `packBegunBy` does not look at it.
   */
  effectiveTo?: string;
  /** Set where a company takes the pack over into a later year. The figures are then the defaults of `params`. */
  year?: string;
  /** The figures that an earlier version gave in place of today's. A contract of its that holds one never chose it. */
  mended?: Record<string, Record<string, number>>;
  currency?: string;
  rounding: 'line-half-up';
  proRata: DayCount;
  dailyRate?: 'thirty' | 'calendar' | 'working-21.67';
  /**
   * The figures that "$" names in the lines refer to, each with its default. A contract may hold
   * its own figure under the same name, and `ownFigures` tells the two apart.
   */
  params?: Record<string, PackParameter>;
  /** Applied in this order. */
  lines: PackLine[];
  /**
   * A note that opens with "Template pack" is recognised by `isTemplateNote`, so its first words
   * are more than wording.
   */
  notes: string[];
  requiresVerification: boolean;
}

/**
 * Spreading an absent hint adds nothing, so the parameter then has no `hint` key at all.
 */
function percent(label: string, value: number, hint?: string): PackParameter {
  return { label, default: value, unit: '%', ...(hint && { hint }) };
}

function amount(label: string, value: number, hint?: string): PackParameter {
  return { label, default: value, unit: 'amount', ...(hint && { hint }) };
}

/**
 * Spread first into a pack, so that the pack's own fields win, as Croatia's and Malta's `version`
 * do. `as const` keeps texts such as 'line-half-up' as exact values, which the type of `RulePack`
 * asks for.
 */
const TEMPLATE_2026 = {
  version: '2026-01',
  effectiveFrom: '2026-01-01',
  effectiveTo: '2026-12-31',
  currency: 'EUR',
  rounding: 'line-half-up',
  proRata: 'calendar-days',
  requiresVerification: true,
} as const;

/**
 * No lines means nothing is withheld, so the net is the gross. It starts in 2000 and has no end,
 * so `packBegunBy` finds it begun for any month since then.
 */
const SEAFARER: RulePack = {
  id: 'seafarer-gross',
  version: '2026-01',
  jurisdiction: 'INTL',
  title: 'Seafarer employment agreement — gross pay, no statutory withholding',
  summary:
    'Yacht crew engaged under a Seafarer Employment Agreement: the agreed amount is paid without employer-side tax or social-security withholding. The crew member declares income in their country of residence.',
  effectiveFrom: '2000-01-01',
  rounding: 'line-half-up',
  proRata: 'calendar-days',
  dailyRate: 'thirty',
  lines: [],
  notes: [
    'No statutory deductions are applied under this scheme; the employee is responsible for declaring income in their country of tax residence.',
    'Employer obligations outside payroll (MLC 2006 financial security, repatriation, medical cover) are not part of this payslip.',
  ],
  requiresVerification: false,
};

const HR_CONTRIBUTION = { kind: 'percent', base: 'gross', ref: 'Zakon o doprinosima' } as const;
/**
 * Both pillars take the same capped gross as their base, and both lower the taxable amount, so
 * they must stand before the allowance and the tax.
 */
const HR_PENSION = { ...HR_CONTRIBUTION, side: 'employee', baseCap: '$pensionCap', reduces: 'taxable' } as const;
const HR_INCOME_TAX = { side: 'employee', base: 'taxable', ref: 'Zakon o porezu na dohodak' } as const;

/**
 * The order of the lines carries the computation. For a gross of 3000, the pillars take 450 and
 * 150, which leaves 2400 taxable; the allowance of 600 leaves 1800, and the tax at 23% is 414. The
 * employee gets 3000 − 600 − 414 = 1986. The allowance only lowers the tax base and is not
 * withheld. The employer pays 16.5% of the gross, 495, on top.
 */
const CROATIA: RulePack = {
  ...TEMPLATE_2026,
  id: 'hr-2026',
  version: '2026-02',
  mended: { '2026-01': { lowRate: 23.6, highRate: 35.4, pensionCap: 11_052 } },
  jurisdiction: 'HR',
  title: 'Croatia — employment income (template, municipal rates as parameters)',
  summary:
    'Croatian employment: pillar I + II pension contributions (employee), personal allowance, two-band municipal income tax on the taxable base, employer health-insurance contribution. Municipal income-tax rates vary — set them for the employee’s municipality. Rates must be verified by your accountant before use.',
  params: {
    lowRate: percent('Municipal income tax — lower rate', 23, 'Set by the municipality (Zagreb 23%)'),
    highRate: percent('Municipal income tax — higher rate', 33, 'Set by the municipality (Zagreb 33%)'),
    bandLimit: amount('Monthly threshold between the two bands', 5000),
    personalAllowance: amount('Monthly personal allowance', 600),
    pillar1Rate: percent('Pension contribution — pillar I', 15),
    pillar2Rate: percent('Pension contribution — pillar II', 5),
    pensionCap: amount('Monthly pension contribution base cap', 11_958),
    reliefAmount: amount('Pillar I — monthly reduction of the base', 300, 'For low pay only; 0 where it is not due'),
    reliefWholeUpTo: amount('Pillar I — whole reduction up to a gross of', 700),
    reliefEndsAt: amount('Pillar I — no reduction from a gross of', 1300),
    healthRate: percent('Health insurance (employer)', 16.5),
  },
  lines: [
    {
      ...HR_PENSION,
      code: 'MIO_I',
      label: 'Pension contribution — pillar I (employee)',
      rate: '$pillar1Rate',
      baseRelief: { amount: '$reliefAmount', wholeUpTo: '$reliefWholeUpTo', endsAt: '$reliefEndsAt' },
    },
    { ...HR_PENSION, code: 'MIO_II', label: 'Pension contribution — pillar II (employee)', rate: '$pillar2Rate' },
    {
      ...HR_INCOME_TAX,
      code: 'ALLOWANCE',
      label: 'Personal allowance',
      kind: 'allowance',
      amount: '$personalAllowance',
      reduces: 'taxable',
    },
    {
      ...HR_INCOME_TAX,
      code: 'INCOME_TAX',
      label: 'Income tax (municipal rates)',
      kind: 'brackets',
      brackets: [
        { upTo: '$bandLimit', rate: '$lowRate' },
        { upTo: null, rate: '$highRate' },
      ],
      reduces: 'none',
    },
    {
      ...HR_CONTRIBUTION,
      code: 'HZZO',
      label: 'Health insurance (employer)',
      side: 'employer',
      rate: '$healthRate',
      reduces: 'none',
    },
  ],
  notes: [
    'Template pack: the statutory structure is encoded; the municipal income-tax rates, band threshold, personal allowance and contribution cap are parameters that MUST be confirmed with your accountant for the employee’s municipality and year.',
    'Taxable base = gross − pension contributions − personal allowance. Income tax is progressive on the taxable base at the municipal rates.',
  ],
};

/**
 * The sums come from `amount`. A `base` is still given because the type of a line demands one.
 */
const TARIFF = { kind: 'fixed', base: 'gross', reduces: 'none', ref: 'Provider tariff', proRata: false } as const;

/**
 * Shares the jurisdiction HR with Croatia's pack, which stands earlier in `RULE_PACKS` and so is
 * met first in a search by jurisdiction. For a gross of 4500 the employee has 217.72 withheld and
 * gets 4282.28, while the employer bears 217.72 + 30 + 6.48 = 254.20 on top.
 */
const PROVIDER_FIXED: RulePack = {
  ...TEMPLATE_2026,
  id: 'provider-fixed-2026',
  jurisdiction: 'HR',
  title: 'Payroll company — fixed statutory items per employee (template)',
  summary:
    'Crew employed through a payroll company that itemises fixed monthly amounts per employee: social security (employee share withheld, employer share on top), A1/S1 issuance and a parental contribution. Amounts are parameters — set them from the provider’s tariff and verify.',
  dailyRate: 'thirty',
  params: {
    ssEmployee: amount('Social security — employee share (monthly)', 217.72),
    ssEmployer: amount('Social security — employer share (monthly)', 217.72),
    a1Issuance: amount('A1/S1 certificate issuance (monthly)', 30),
    parental: amount('Paternity / maternity contribution (monthly)', 6.48),
  },
  lines: [
    { ...TARIFF, code: 'SS_EMP', label: 'Social security (employee)', side: 'employee', amount: '$ssEmployee' },
    { ...TARIFF, code: 'SS_ER', label: 'Social security (employer)', side: 'employer', amount: '$ssEmployer' },
    { ...TARIFF, code: 'A1S1', label: 'A1/S1 certificate issuance', side: 'employer', amount: '$a1Issuance' },
    { ...TARIFF, code: 'PARENTAL', label: 'Paternity / maternity contribution', side: 'employer', amount: '$parental' },
  ],
  notes: [
    'Template pack for a payroll-company arrangement: the fixed statutory items are the provider’s tariff and MUST be verified against the current agreement and invoice.',
    'The provider’s own fees (per-employee fee, management fee, accountant fees) are not payslip lines — they appear on the consolidated settlement to the provider.',
  ],
};

/** Only basic pay bears it: no allowance, bonus or overtime. */
const MT_CLASS_1 = {
  kind: 'percent',
  base: { code: 'BASE' },
  baseCap: '$ssBaseCapMonthly',
  reduces: 'none',
  ref: 'Social Security Act (Cap. 318), Class 1',
} as const;

/** Its parameters that end in "Monthly" come from `derivedParams`. */
const MALTA: RulePack = {
  ...TEMPLATE_2026,
  id: 'mt-2026',
  version: '2026-02',
  mended: { '2026-01': { minus2: 3200, minus3: 9200, ssWeeklyCap: 55.42 } },
  jurisdiction: 'MT',
  title: 'Malta — employment income, single computation (template)',
  summary:
    'Maltese employment: FSS income tax at the single-computation bands applied monthly (1/12), Class 1 social security at a percentage of basic pay up to a weekly ceiling (employee and employer), employer Maternity Fund contribution. Bands, rates and ceilings are parameters — verify with the company’s Maltese accountant before use.',
  dailyRate: 'calendar',
  params: {
    band0: amount('FSS 0% band — annual income up to', 12_000),
    band1: amount('FSS 15% band — annual income up to', 16_000),
    band2: amount('FSS 25% band — annual income up to', 60_000),
    rate1: percent('FSS rate — second band', 15),
    rate2: percent('FSS rate — third band', 25),
    rate3: percent('FSS rate — top band', 35),
    minus1: amount('FSS subtractive — second band (annual)', 1800),
    minus2: amount('FSS subtractive — third band (annual)', 3400),
    minus3: amount('FSS subtractive — top band (annual)', 9400),
    ssRateEmployee: percent('Class 1 social security — employee share', 10),
    ssRateEmployer: percent('Class 1 social security — employer share', 10),
    ssWeeklyCap: amount(
      'Class 1 weekly contribution ceiling (per share)',
      55.93,
      'Persons born from 1962; the monthly cap is ×52 ÷ 12',
    ),
    maternityRate: percent('Maternity Fund contribution (employer)', 0.3),
  },
  lines: [
    {
      ...MT_CLASS_1,
      code: 'SSC_EMP',
      label: 'Social security Class 1 (employee)',
      side: 'employee',
      rate: '$ssRateEmployee',
    },
    {
      code: 'FSS',
      label: 'Income tax — FSS, single computation (monthly)',
      side: 'employee',
      kind: 'flat-minus',
      base: 'gross',
      brackets: [
        { upTo: '$band0Monthly', rate: 0 },
        { upTo: '$band1Monthly', rate: '$rate1', minus: '$minus1Monthly' },
        { upTo: '$band2Monthly', rate: '$rate2', minus: '$minus2Monthly' },
        { upTo: null, rate: '$rate3', minus: '$minus3Monthly' },
      ],
      reduces: 'none',
      ref: 'Income Tax Act (Cap. 123), FSS single computation',
    },
    {
      ...MT_CLASS_1,
      code: 'SSC_ER',
      label: 'Social security Class 1 (employer)',
      side: 'employer',
      rate: '$ssRateEmployer',
    },
    {
      ...MT_CLASS_1,
      code: 'MATERNITY',
      label: 'Maternity Fund contribution (employer)',
      side: 'employer',
      rate: '$maternityRate',
      ref: 'Maternity Leave Trust Fund regulations',
    },
  ],
  notes: [
    'Template pack for Malta: the FSS bands and rates, the Class 1 ceiling and the Maternity Fund rate are parameters that MUST be confirmed with the company’s Maltese accountant for the tax year, the employee’s computation status (single / married / parent) and birth-year class.',
    'FSS is applied monthly as 1/12 of the annual single-computation table (rate × income − subtractive) — the employer deduction method for a steady salary; a year-end reconciliation may apply.',
    'Seafarers engaged on Malta-flagged yachts may be exempt from Maltese income tax and social security — use the seafarer scheme when the contract says so.',
  ],
};

/** Whether a pack's note asks for the check that somebody then records. */
export function isTemplateNote(note: string): boolean {
  // The match is exact, capitals included. A template's note that is reworded at its start is no
  // longer recognised.
  return note.startsWith('Template pack');
}

/** In the order in which they are shown, and searched for a contract's jurisdiction. */
export const RULE_PACKS: readonly RulePack[] = [SEAFARER, CROATIA, PROVIDER_FIXED, MALTA];

/**
 * Oldest first, which both lookups by `findLast` below rely on. `filter` makes a new array, so the
 * sort leaves the order of `RULE_PACKS` alone. An unknown or null id gives an empty list.
 */
function versionsOf(id: string | null): RulePack[] {
  return RULE_PACKS.filter((pack) => pack.id === id).sort((one, other) => compareText(one.version, other.version));
}

/** Without a version, the newest. */
export function getRulePack(id: string | null, version?: string | null): RulePack | null {
  // A version that is asked for but has no pack gives null and not the newest. So '2026-01' of
  // hr-2026 finds nothing here, as that pack now stands as '2026-02'.
  return versionsOf(id).findLast((pack) => !version || pack.version === version) ?? null;
}

/** The newest version that had begun by the month's end. It may have ended since. */
export function packBegunBy(id: string | null, period: string): RulePack | null {
  // A month before the first version began gets the oldest one: for hr-2026, '2026-06' finds a
  // version that has begun and '2025-12' falls back to the first. Null is left for an id without
  // packs.
  const versions = versionsOf(id);
  return versions.findLast((pack) => monthOf(pack.effectiveFrom) <= period) ?? versions[0] ?? null;
}

/** What a contract sets for itself. A figure that was only its version's own follows the law when that changes. */
export function ownFigures(
  { rulePack, ruleVersion }: Pick<Contract, 'rulePack' | 'ruleVersion'>,
  held: Record<string, number>,
): Record<string, number> {
  // A contract without a version matches no pack, so there is nothing to compare with and all its
  // figures count as its own.
  const version = ruleVersion ?? '';
  // A version that was replaced is found through the `mended` of the pack that took its place.
  const pack = versionsOf(rulePack).find((each) => each.version === version || each.mended?.[version]);
  // The replaced version's own figure goes before today's default. For hr-2026 at '2026-01' the
  // usual `lowRate` is 23.6, while `pillar1Rate`, which was not mended, is today's 15.
  const usual = (name: string) => pack?.mended?.[version]?.[name] ?? pack?.params?.[name]?.default;
  // So a `lowRate` of 23.6 held under '2026-01' is dropped and follows the pack, while 23 held
  // there is kept as a choice. Under '2026-02' it is the other way round. A name that the pack
  // does not know has no usual figure and is kept.
  return Object.fromEntries(Object.entries(held).filter(([name, figure]) => figure !== usual(name)));
}
