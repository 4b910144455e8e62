/** The switch `budget_v2`, the companies on its pilot list, and the reference rates that they may read. */
import { dayRange, daysBetween, isDay, isoWeekday, utcDay } from '#shared/days';
import type { CompanyCall, Network } from '../network';
import { refuse } from '../refusals';

const LONGEST_RATES_WINDOW = 400;

/** Units to the euro, about which each day's rate swings. */
const MID_RATES = { USD: 1.1, GBP: 0.85 };

/** The table of a weekday, the same in every run. There is none on a weekend. */
export function rateTableOf(day: string): Record<string, string> | null {
  if (isoWeekday(day) > 5) return null;
  const swing = 1 + 0.02 * Math.sin(daysBetween('2020-01-01', day) / 30);
  return Object.fromEntries(Object.entries(MID_RATES).map(([currency, mid]) => [currency, (mid * swing).toFixed(4)]));
}

export function rateTables(from: string, to: string): Record<string, Record<string, string>> {
  return Object.fromEntries(
    dayRange(from, to).flatMap((day) => {
      const table = rateTableOf(day);
      return table ? [[day, table]] : [];
    }),
  );
}

export type BudgetPilot = ReturnType<typeof budgetPilot>;

export function budgetPilot(network: Network) {
  const companies = network.keep('budget-pilot', () => new Set<string>());

  function isOn(companyUid: string): boolean {
    return network.features.has('budget_v2') && companies.has(companyUid);
  }

  function requirePilot({ company }: CompanyCall): void {
    if (isOn(company.uid)) return;
    refuse(404, 2870, 'Budget v2 is not switched on for this company.');
  }

  network.companyRoute('GET', 'budget/rates', 'member', (call) => {
    requirePilot(call);
    const { from, to } = call.query;
    if (!isDay(from) || !isDay(to) || from > to || daysBetween(from, to) >= LONGEST_RATES_WINDOW) {
      refuse(422, 2889, `Ask for at most ${LONGEST_RATES_WINDOW} days.`);
    }
    const today = utcDay(network.now());
    const reachesAhead = to > today;
    const tables = rateTables(from, reachesAhead ? today : to);
    return { latest: Object.keys(tables).at(-1) ?? null, tables };
  });

  return {
    /** By uid. */
    companies,
    isOn,
    requirePilot,
    /** Turns the switch on for everyone, and puts these companies on the list. */
    turnOn(...companyUids: string[]): void {
      network.features.add('budget_v2');
      for (const uid of companyUids) companies.add(uid);
    },
  };
}
