/*
 * Answers the bridge's calls about a company's rules, cash rules, reserve and accounts. Each call
 * first turns the page's id into the primary managed client with `memberCompany`, and without one
 * ends there: three with a refusal, the account list with an empty array. The two calls that
 * change something then need `managesPeople` before their body is read at all.
 */
import type { Operations, Sender } from '#bridge/operations';
import { refusal } from '#core/base/refusal';
import type { CashRules } from '#shared/company/rules';
import { isRecord, type JsonRecord, numberOrNull, record, textOrNull } from '#shared/values';
import { accounts, cashRules, type ReserveForm, reserve, rules } from '.';
import { codeRefusal, managesPeople, memberCompany, NOT_MEMBER, RULES_NEED_ADMIN } from './source';

/**
 * `||` turns an empty account text into null too, so "no account" has a single form.
 */
function reserveOf({ target_annual_minor: target, account }: JsonRecord): ReserveForm {
  return { target_annual_minor: numberOrNull(target), account: textOrNull(account) || null };
}

export const rulesOperations = {
  rules: async (_sender: Sender, id: number) => {
    const company = memberCompany(id);
    return company === null ? NOT_MEMBER : rules(company);
  },
  cashRules: async (_sender: Sender, id: number, cash: Partial<CashRules>) => {
    const company = memberCompany(id);
    if (company === null) return NOT_MEMBER;
    return managesPeople(company) ? cashRules(company, record(cash)) : codeRefusal(RULES_NEED_ADMIN);
  },
  reserve: async (
    _sender: Sender,
    id: number,
    body: Partial<ReserveForm> & { opened?: Partial<ReserveForm> | null },
  ) => {
    const company = memberCompany(id);
    if (company === null) return NOT_MEMBER;
    if (!managesPeople(company)) return refusal('The reserve is set by a person who manages people', RULES_NEED_ADMIN);
    // `opened` is split off so that it travels as a form of its own; when it is absent or no
    // record, null is passed instead of a form with two nulls.
    const { opened, ...typed } = record(body);
    return reserve(company, reserveOf(typed), isRecord(opened) ? reserveOf(opened) : null);
  },
  accounts: (_sender: Sender, id: number) => {
    const company = memberCompany(id);
    return company === null ? [] : accounts(company);
  },
} satisfies Operations;
