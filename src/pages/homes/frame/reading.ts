/** What the homes of a fleet and of a day read alike about their companies. */
import type { FleetCompanyFacts, HomeOptions, TodayCompanyFacts, VatGlance } from '#core/homes/records';
import { now } from '#shared/clock';
import type { HomeContext } from '../registry';
import { type HomeMoney, homeMoney } from '../rules/money';
import { type SetupRow, settingUp, setupRows } from '../rules/set-up';
import { vatInScope } from '../rules/vat';
import { isArriving } from './arrivals';
import { personName } from './people';
import { lastSeen } from './since';

/** Without VAT when its quarter lies before the bank's history. */
export type InScope<Company> = Omit<Company, 'vat'> & { vat: VatGlance | null };

export interface HomeReading<Company> {
  at: number;
  person: string | null;
  since: string | null;
  companies: InScope<Company>[];
  money: HomeMoney;
  /** Open while every company is new. */
  setup: { rows: SetupRow[]; isOn: boolean };
}

/** Null when the facts could not be read. */
export async function readHome<Company extends FleetCompanyFacts | TodayCompanyFacts>(
  { app, mcIds }: Pick<HomeContext, 'app' | 'mcIds'>,
  read: (options: HomeOptions) => Promise<{ companies: Company[] }>,
): Promise<HomeReading<Company> | null> {
  const at = now();
  const since = lastSeen(app);
  const [facts, person] = await Promise.all([read({ mcIds, ...(since && { since }) }).catch(() => null), personName()]);
  if (!facts) return null;
  const companies = facts.companies.map((company) => ({ ...company, vat: vatInScope(company.vat, company.extra) }));
  const extras = companies.map(({ extra }) => extra);
  const ready = companies.flatMap(({ mcId, label, extra }) => (extra ? { mcId, label, setup: extra.setup } : []));
  return {
    at,
    person,
    since,
    companies,
    money: homeMoney(companies),
    setup: { rows: setupRows(ready), isOn: !companies.some(isArriving) && settingUp(extras, at) },
  };
}
