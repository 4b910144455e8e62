/** A company's rules and its reserve. The rules are those of its record, which "me" sends too; the reserve lies in its log. */
import { spreadEven } from '#shared/budget/engine/spreads';
import { CADENCES, RULE_DEFAULTS } from '#shared/company/rules';
import { isKeyOf, isOneOf, type JsonRecord, record, text } from '#shared/values';
import { hashHex } from '../crypto';
import type { Company } from '../directory';
import type { CompanyCall, Network } from '../network';
import { refuse } from '../refusals';

/**
 * Refuses text, fractions, negative numbers and anything above the largest integer that a number
 * holds exactly.
 */
const isCount = (value: unknown): value is number => Number.isSafeInteger(value) && Number(value) >= 0;
const isAccount = (value: unknown) => text(value).startsWith('qz:');

/**
 * The keys are also the list of what may be set. Limits are inclusive: 90 lead days pass and 91 do
 * not. A floor may be null, the other values may not.
 */
const CASH_VALUES = {
  floor_minor: (value: unknown) => value === null || isCount(value),
  cadence: (value: unknown) => isOneOf(value, CADENCES),
  lead_days: (value: unknown) => isCount(value) && value <= 90,
  terms_days: (value: unknown) => isCount(value) && value <= 365,
  apa_accounts: (value: unknown) => Array.isArray(value) && value.every(isAccount),
  apa_in_operating: (value: unknown) => typeof value === 'boolean',
  charter_income: (value: unknown) => isOneOf(value, ['operating', 'elsewhere']),
};

/** What the company has set, flat. */
function rulesSetBy({ rules }: Company): JsonRecord {
  // The entries of `budget` are lifted to the top, while the other three stay under their own
  // names and win over an entry of the same name. Undefined values are dropped, because the
  // defaults are found by which keys are absent.
  const { budget, cover, parts, cash } = rules ?? {};
  const set = Object.entries({ ...record(budget), cover, parts, cash });
  return Object.fromEntries(set.filter(([, value]) => value !== undefined));
}

export function budgetRuleRoutes(
  network: Network,
  requirePilot: (call: CompanyCall) => void,
  setRules: (companyUid: string, rules: JsonRecord) => void,
): void {
  function change(path: string, handler: (call: CompanyCall) => JsonRecord): void {
    network.companyRoute('POST', path, 'member', (call) => {
      requirePilot(call);
      return call.can('people.admin') ? handler(call) : refuse(403, 2915, '');
    });
  }

  network.companyRoute('GET', 'budget/rules', 'member', (call) => {
    requirePilot(call);
    const rules = rulesSetBy(call.company);
    return { rules, defaults: Object.keys(RULE_DEFAULTS).filter((key) => !(key in rules)) };
  });

  // One unknown key or bad value refuses the whole change. Sound values are laid over those
  // already set, so sending only `lead_days` leaves the cadence alone. The answer is read from the
  // same `company` object, so `setRules` has to update that object for the change to show.
  change('budget/rules', ({ company, body }) => {
    const cash = record(body.cash);
    const isSound = Object.entries(cash).every(([key, value]) => isKeyOf(key, CASH_VALUES) && CASH_VALUES[key](value));
    if (!isSound) refuse(422, 2916, '');
    setRules(company.uid, { ...company.rules, cash: { ...record(company.rules?.cash), ...cash } });
    return { rules: rulesSetBy(company) };
  });

  change('budget/reserve', ({ company, person, body: { target_annual_minor: target, account } }) => {
    if (!isCount(target)) refuse(422, 2873, 'The target is a whole amount of 0 or more.');
    if (account !== undefined && !isAccount(account)) refuse(422, 2873, 'That is not an account.');
    // The id depends on the company alone, so each change writes to the same record and a company
    // has one reserve.
    const object = `qz:rec:${hashHex(`reserve|qz:entity:${company.uid}`)}`;
    const held = network.log.states(company.uid, 'rec.reserve').get(object);
    // What is held is kept, apart from the fields set after it. Leaving `account` out keeps the
    // earlier one.
    const state = {
      v: 1,
      ...held,
      target_annual_minor: target,
      monthly_minor: spreadEven(target)[0],
      account: account ?? held?.account ?? null,
    };
    network.log.write(company.uid, { type: 'rec.reserve', object, state, personUid: person.uid });
    return { reserve: state };
  });
}
