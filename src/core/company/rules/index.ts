/** A company's rules live at the network service. Only the cash rules and the reserve are changed from here. */
import { knownTimeZone, serverReport } from '#core/budget/network/client';
import { report } from '#core/budget/service/report';
import { accessOf } from '#core/identity/access';
import { walletQzids } from '#core/ledger/bank-ids';
import { walletAccounts } from '#core/ledger/wallets';
import { entityMcIds, primaryOf } from '#core/store/companies';
import { get } from '#core/store/managed-clients';
import { dayOf } from '#shared/budget/words/formats';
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
import { dayParts } from '#shared/days';
import { type JsonRecord, record, recordOrNull, text, textOrNull, texts } from '#shared/values';
import { callSettings, catchUp, managesPeople, offline, type Refusal, refusal } from './source';

const NOT_AN_AMOUNT = 2873;

function choiceOf(company: string, qzid: string, account: JsonRecord): AccountChoice {
  const written = text(account.name ?? account.label ?? account.nickname ?? account.type ?? account.number);
  const name = written.replace(/\s+-\s+[A-Z]{3}$/, '');
  const currency = textOrNull(account.currency) || null;
  return {
    qzid,
    label: `${company} · ${name}${currency ? ` (${currency})` : ''}`,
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

/** This Mac's own report comes first. A report that cannot be had is one without a reserve. */
async function reserveFigures(primary: number, year: number): Promise<JsonRecord> {
  const local = await report(primary, year).catch(() => null);
  if (local?.reserve) return local.reserve;
  const served = await serverReport(primary, year).catch(() => null);
  return record(served?.ok ? served.report.reserve : null);
}

async function reserveNow(primary: number): Promise<Reserve | null> {
  const today = dayOf(nowIso(), knownTimeZone(primary));
  const figures = await reserveFigures(primary, dayParts(today).year);
  const target = ruleNumber(figures.target_annual_minor);
  if (target === null) return null;
  const account = textOrNull(figures.account);
  const { last, next } = transferDays(today);
  return {
    target_annual_minor: target,
    monthly_minor: ruleNumber(figures.monthly_minor) ?? 0,
    moved_minor: ruleNumber(figures.moved_minor) ?? 0,
    balance_minor: ruleNumber(figures.balance_minor) ?? 0,
    account,
    account_label: accounts(primary).find(({ qzid }) => qzid === account)?.label ?? null,
    last_on: last,
    next_on: next,
  };
}

export async function rules(mcId: number): Promise<{ ok: true; answer: RulesAnswer } | Refusal> {
  const primary = primaryOf(mcId);
  const read = await callSettings(primary, 'GET', 'budget/rules', { unanswered: offline('the rules are read there') });
  if (!read.ok) return read;
  const set = record(read.data.rules);
  const merged = withDefaults(set);
  const vat = record(merged.vat);
  const { defaults } = read.data;
  const answer: RulesAnswer = {
    rules: merged,
    cash: cashOf(set),
    defaults: Array.isArray(defaults) ? texts(defaults) : Object.keys(RULE_DEFAULTS).filter((key) => !(key in set)),
    reserve: await reserveNow(primary),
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

export async function reserve(
  mcId: number,
  { target_annual_minor: target, account }: { target_annual_minor: number | null; account: string | null },
): Promise<{ ok: true; reserve: JsonRecord } | Refusal> {
  if (target === null || !Number.isSafeInteger(target) || target < 0) {
    return refusal('Write the amount a year in euros', NOT_AN_AMOUNT);
  }
  const body = { target_annual_minor: target, ...(account && { account }) };
  const sent = await callSettings(mcId, 'POST', 'budget/reserve', { body });
  if (!sent.ok) return sent;
  await catchUp(primaryOf(mcId));
  return { ok: true, reserve: record(sent.data.reserve) };
}
