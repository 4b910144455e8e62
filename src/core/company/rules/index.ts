/** A company's rules live at the network service. Only the cash rules and the reserve are changed from here. */
import { type Refusal, refusal } from '#core/base/refusal';
import { mayReadBudget } from '#core/budget/access';
import { knownTimeZone, serverReport } from '#core/budget/network/client';
import { runningYear } from '#core/budget/running-year';
import { yearAsItStands } from '#core/budget/service/report';
import { reserveOf } from '#core/budget/store';
import { accessOf } from '#core/identity/access';
import { walletQzids } from '#core/ledger/bank-ids';
import { walletAccounts } from '#core/ledger/wallets';
import { savedFrom } from '#core/sharing/opened';
import { entityMcIds, primaryOf } from '#core/store/companies';
import { companyUidOf, get } from '#core/store/managed-clients';
import { spreadEven } from '#shared/budget/engine/spreads';
import { nowIso } from '#shared/clock';
import {
  type AccountChoice,
  CASH_DEFAULTS,
  type CashRules,
  cashOf,
  type Reserve,
  RULE_DEFAULTS,
  type RulesAnswer,
  ruleNumber,
  transferDays,
  withDefaults,
} from '#shared/company/rules';
import { type JsonRecord, record, recordOrNull, text, textOrNull, texts } from '#shared/values';
import { dayOf } from '#shared/zones';
import { callSettings, catchUp, managesPeople, offline } from './source';

const NOT_AN_AMOUNT = 2873;

function choiceOf(company: string, qzid: string, account: JsonRecord): AccountChoice {
  const written = text(account.name ?? account.label ?? account.nickname ?? account.type ?? account.number);
  const currency = textOrNull(account.currency) || null;
  // Banks put the company before the name, and the currency after it.
  const isMarked = currency !== null && written.endsWith(` ${currency}`);
  const name = isMarked ? written.slice(0, -currency.length).replace(/[\s-]+$/, '') : written;
  return {
    qzid,
    label: `${name.startsWith(company) ? name : `${company} · ${name}`}${currency ? ` (${currency})` : ''}`,
    currency,
    apa: /\bapa\b/i.test(name),
  };
}

/** The accounts of all the company's banks, for choosing those of the reserve and of charterers' advances. */
export function accounts(mcId: number): AccountChoice[] {
  const primary = primaryOf(mcId);
  const company = accessOf(primary)?.companyName || get(primary)?.label || 'Company';
  return entityMcIds(primary).flatMap((bankId) => {
    const qzids = walletQzids(bankId)?.accounts ?? {};
    return walletAccounts(bankId).flatMap((account) => {
      const qzid = qzids[text(account.number).trim()];
      return qzid ? [choiceOf(company, qzid, record(account))] : [];
    });
  });
}

const todayOf = (primary: number) => dayOf(nowIso(), knownTimeZone(primary));

/** Null where this Mac has none that the person may see. Until the year has a plan, nothing tells what was moved in it. */
async function ownReserve(primary: number): Promise<JsonRecord | null> {
  const stored = reserveOf(primary);
  if (!stored || !mayReadBudget(primary)) return null;
  const own = await yearAsItStands(primary, runningYear(primary, todayOf(primary))).catch(() => null);
  if (own?.report.reserve) return { ...own.report.reserve };
  const { target_annual_minor, account } = stored.body;
  return { target_annual_minor, account, monthly_minor: spreadEven(target_annual_minor)[0] };
}

/** A report that cannot be had is one without a reserve. */
async function servedReserve(primary: number): Promise<JsonRecord> {
  const served = await serverReport(primary, runningYear(primary, todayOf(primary))).catch(() => null);
  return record(served?.ok ? served.report.reserve : null);
}

function reserveNow(primary: number, figures: JsonRecord): Reserve | null {
  const target = ruleNumber(figures.target_annual_minor);
  if (target === null) return null;
  const account = textOrNull(figures.account);
  const moved = ruleNumber(figures.moved_minor);
  const { last, next } = transferDays(todayOf(primary));
  return {
    target_annual_minor: target,
    monthly_minor: ruleNumber(figures.monthly_minor) ?? 0,
    moved_minor: moved,
    balance_minor: ruleNumber(figures.balance_minor),
    account,
    account_label: accounts(primary).find(({ qzid }) => qzid === account)?.label ?? null,
    last_on: moved && target > 0 ? last : null,
    next_on: target > 0 ? next : null,
  };
}

export async function rules(mcId: number): Promise<{ ok: true; answer: RulesAnswer } | Refusal> {
  const primary = primaryOf(mcId);
  const [read, own] = await Promise.all([
    callSettings(primary, 'GET', 'budget/rules', { unanswered: offline('the rules are read there') }),
    ownReserve(primary),
  ]);
  if (!read.ok) return read;
  const set = record(read.data.rules);
  const merged = withDefaults(set);
  const vat = record(merged.vat);
  const { defaults } = read.data;
  const answer: RulesAnswer = {
    rules: merged,
    cash: cashOf(set),
    defaults: Array.isArray(defaults) ? texts(defaults) : Object.keys(RULE_DEFAULTS).filter((key) => !(key in set)),
    reserve: reserveNow(primary, own ?? (await servedReserve(primary))),
    vat: {
      kind: text(vat.kind) || RULE_DEFAULTS.vat.kind,
      reclaim_bp: ruleNumber(vat.reclaim_bp) ?? RULE_DEFAULTS.vat.reclaim_bp,
      source: text(vat.source) || RULE_DEFAULTS.vat.source,
    },
    parts: {
      provisioning: record(merged.parts).provisioning !== false,
      market_for_owners: merged.market_for_owners !== false,
    },
    canEdit: managesPeople(primary),
    company: accessOf(primary)?.companyName || 'Company',
    currency: text(merged.currency) || RULE_DEFAULTS.currency,
    at: nowIso(),
  };
  return { ok: true, answer };
}

/** Sends only the rules that are given. It is the service that judges their values. */
export async function cashRules(mcId: number, given: JsonRecord): Promise<{ ok: true; cash: CashRules } | Refusal> {
  const present = Object.keys(CASH_DEFAULTS).filter((key) => given[key] !== undefined);
  const body = { cash: Object.fromEntries(present.map((key) => [key, given[key]])) };
  const sent = await callSettings(mcId, 'POST', 'budget/rules', { body });
  if (!sent.ok) return sent;
  const answered = recordOrNull(sent.data.rules) ?? sent.data;
  return { ok: true, cash: cashOf(Object.keys(record(answered.cash)).length > 0 ? answered : body) };
}

export interface ReserveForm {
  target_annual_minor: number | null;
  account: string | null;
}

/** What others have changed while the form was open stays. */
function reserveToSend(mcId: number, typed: ReserveForm, opened: ReserveForm | null): JsonRecord {
  const stored = reserveOf(mcId);
  const now = stored && { target_annual_minor: stored.body.target_annual_minor, account: stored.body.account ?? null };
  const thing = { companyUid: companyUidOf(mcId), kind: 'rec.reserve', object: stored?.qzid ?? '' };
  return savedFrom(thing, { opened: opened && { ...opened }, typed: { ...typed }, now });
}

export async function reserve(
  mcId: number,
  typed: ReserveForm,
  opened: ReserveForm | null = null,
): Promise<{ ok: true; reserve: JsonRecord } | Refusal> {
  const given = typed.target_annual_minor;
  if (given === null || !Number.isSafeInteger(given) || given < 0) {
    return refusal('Write the amount a year in euros', NOT_AN_AMOUNT);
  }
  const { target_annual_minor: target, account } = reserveToSend(mcId, typed, opened);
  const body = { target_annual_minor: target, ...(account ? { account } : {}) };
  const sent = await callSettings(mcId, 'POST', 'budget/reserve', { body });
  if (!sent.ok) return sent;
  await catchUp(primaryOf(mcId));
  return { ok: true, reserve: record(sent.data.reserve) };
}
