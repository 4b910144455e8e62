/** What the maker has set for each company and for this device, as the last "me" answer of the network service told it. */

import { rememberNetworkModels } from '#core/ai/models';
import { rememberMeBanking } from '#core/bank/ownership/banking';
import { perRun } from '#core/base/lifecycle';
import { log } from '#core/base/log';
import { denyReason } from '#core/identity/access';
import { parseIssuer, saveIssuer } from '#core/identity/statement-keys/issuer';
import { db, sql, transaction } from '#core/store/db';
import * as managed from '#core/store/managed-clients';
import type { BankMoney } from '#shared/bank-records';
import { errorText } from '#shared/errors';
import { companyUidOf } from '#shared/managed-client';
import { isRecord, isUuid, type JsonRecord, numberOrNull, record, records, text } from '#shared/values';
import { moneyWord } from '#shared/written-money';

export interface CompanyRules {
  /** The most that one payment may be. Payments in any other currency are refused. */
  paymentLimit: BankMoney | null;
  /** Whether documents may be read without being asked, and what that may cost in a month. */
  reading: { auto: boolean; monthlyCapUsd: number | null } | null;
  /** Limits and tolerances that overlay the budget's defaults. This and the rest are kept as the service sent them. */
  budget?: JsonRecord;
  /** Who decides for whom, and when: `{ person, for, from, to }`. */
  cover?: JsonRecord[];
  /** The parts of the product that the company has switched off, such as `provisioning: false`. */
  parts?: JsonRecord;
  cash?: JsonRecord;
}

/** An amount that is the limit but for floating-point noise still goes out. */
const LIMIT_TOLERANCE = 1e-9;

const ensureTable = perRun(() =>
  db().exec(`
    CREATE TABLE IF NOT EXISTS company_rules (
      company_uid TEXT PRIMARY KEY,
      rules TEXT NOT NULL,
      updated_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP
    )
  `),
);

function parseLimit(raw: unknown): CompanyRules['paymentLimit'] {
  const amount = numberOrNull(record(raw).amount);
  const currency = text(record(raw).currency).trim().toUpperCase();
  return amount !== null && amount >= 0 && /^[A-Z]{3}$/.test(currency) ? { amount, currency } : null;
}

function parseReading(raw: unknown): CompanyRules['reading'] {
  const { auto, monthly_cap_usd: cap } = record(raw);
  if (typeof auto !== 'boolean') return null;
  return { auto, monthlyCapUsd: typeof cap === 'number' && Number.isFinite(cap) && cap >= 0 ? cap : null };
}

/** A malformed rule is dropped; the others stay. */
export function parseRules(raw: unknown): CompanyRules | null {
  if (!isRecord(raw)) return null;
  const { budget, cover, parts, cash } = raw;
  return {
    paymentLimit: parseLimit(raw.payment_limit),
    reading: parseReading(raw.reading),
    ...(isRecord(budget) && { budget }),
    ...(Array.isArray(cover) && { cover: cover.filter(isRecord) }),
    ...(isRecord(parts) && { parts }),
    ...(isRecord(cash) && { cash }),
  };
}

/** By company uid. A membership's rules come before those of a company that is open to an administrator. */
export function rulesFromMe(me: unknown): Map<string, CompanyRules | null> {
  const asMember = records(record(me).memberships).map((membership) => {
    const company = record(membership.company);
    return { uid: company.uid, rules: membership.rules ?? company.rules };
  });
  const byCompany = new Map<string, CompanyRules | null>();
  for (const { uid, rules } of [...asMember, ...records(record(me).godmode_companies)]) {
    if (isUuid(uid) && !byCompany.get(uid.toLowerCase())) byCompany.set(uid.toLowerCase(), parseRules(rules));
  }
  return byCompany;
}

function replaceRules(byCompany: Map<string, CompanyRules | null>): void {
  ensureTable();
  transaction(() => {
    sql('DELETE FROM company_rules').run();
    const insert = sql('INSERT INTO company_rules (company_uid, rules, updated_at) VALUES (?, ?, CURRENT_TIMESTAMP)');
    for (const [uid, rules] of byCompany) {
      if (rules) insert.run(uid, JSON.stringify(rules));
    }
  });
}

function orWarn(warning: string, step: () => void): void {
  try {
    step();
  } catch (error) {
    log.warn(`${warning}: ${errorText(error, 120)}`);
  }
}

/** Throws only when the rules cannot be written; those of the answer before then stay. */
export function rememberMe(me: unknown): void {
  if (!isRecord(me)) return;
  orWarn('[rules] issuer not saved', () => saveIssuer(parseIssuer(me.tolvik_issuer)));
  orWarn('[rules] AI models not kept', () => rememberNetworkModels(me.ai));
  orWarn('[rules] banking facts not kept', () => rememberMeBanking(me));
  const byCompany = rulesFromMe(me);
  // An answer without any company ends nobody's access, so the limits on what they pay stay as well.
  if (byCompany.size > 0) replaceRules(byCompany);
}

/** Null when the managed client's company has no rules, or none that can be read. */
export function rulesFor(mcId: number): CompanyRules | null {
  try {
    ensureTable();
    const uid = companyUidOf(managed.get(mcId));
    const stored = sql<string>('SELECT rules FROM company_rules WHERE company_uid = ?').pluck().get(uid);
    if (!stored) return null;
    const rules: Partial<CompanyRules> = JSON.parse(stored);
    return { paymentLimit: null, reading: null, ...rules };
  } catch {
    return null;
  }
}

/** Why the company's limit stops this payment; null when it may go out. */
export function paymentLimitRefusal(mcId: number, amount: number, currency: string | null | undefined): string | null {
  const limit = rulesFor(mcId)?.paymentLimit;
  if (!limit) return null;
  const company = managed.get(mcId)?.label || 'this company';
  const code = text(currency).trim().toUpperCase();
  if (code !== limit.currency) {
    return `Tolvik set ${company}’s payment limit in ${limit.currency}, and this payment is in ${code || 'another currency'} — it cannot go out from here. Ask Tolvik to set a limit for ${code || 'it'}.`;
  }
  if (Number(amount) <= limit.amount + LIMIT_TOLERANCE) return null;
  return `This payment is above ${company}’s limit of ${moneyWord(limit.amount, limit.currency)} per payment, set by Tolvik. Ask Tolvik or your manager to raise it.`;
}

/** Why this person may not send this payment: their rights come first, then the company's limit. */
export function paymentRefusal(mcId: number, payment: { amount: number; currency?: string | null }): string | null {
  return denyReason(mcId, 'payments.execute') ?? paymentLimitRefusal(mcId, payment.amount, payment.currency);
}
