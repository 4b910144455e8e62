/** What the homes of a fleet and of a day read alike about their companies. */
import type { FleetCompanyFacts, HomeOptions, TodayCompanyFacts, VatGlance } from '#core/homes/records';
import { now } from '#shared/clock';
import type { HomeContext } from '../registry';
import { type HomeMoney, homeMoney } from '../rules/money';
import { type SetupRow, settingUp, setupRows } from '../rules/set-up';
import { arrived, isArriving } from './arrivals';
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
  setup: HomeSetup;
}

/** While every company is new, its steps are shown. */
interface HomeSetup {
  rows: SetupRow[];
  /** They take the place of what the home would tell. */
  isOn: boolean;
  /** Work waits already, and they stand beside it. */
  isBeside: boolean;
}

/**
 * Null when the facts could not be read. Some companies never connect a bank: `isAtWork` tells by what else one is no longer
 * new, and its home has something to tell.
 */
export async function readHome<Company extends FleetCompanyFacts | TodayCompanyFacts>(
  { app, mcIds }: Pick<HomeContext, 'app' | 'mcIds'>,
  read: (options: HomeOptions) => Promise<{ companies: Company[] }>,
  isAtWork: (company: Company, at: number) => boolean,
): Promise<HomeReading<Company> | null> {
  const at = now();
  const since = lastSeen(app);
  const [facts, person] = await Promise.all([read({ mcIds, ...(since && { since }) }).catch(() => null), personName()]);
  if (!facts) return null;
  const { companies } = facts;
  const extras = companies.map(({ extra }) => extra);
  const isWorking = companies.some((company) => company.extra?.series.historyFrom === null && isAtWork(company, at));
  const isNew = !companies.some(isArriving) && settingUp(extras, at);
  const ready = companies.flatMap(({ mcId, label, extra }) => (extra ? { mcId, label, setup: extra.setup } : []));
  return {
    at,
    person,
    since,
    companies,
    money: homeMoney(arrived(companies)),
    setup: { rows: setupRows(ready), isOn: isNew && !isWorking, isBeside: isNew && isWorking },
  };
}
