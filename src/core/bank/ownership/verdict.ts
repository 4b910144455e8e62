/** Reads the network service's answer to a holder check. */
import type { Answer } from '#core/network/client';
import { type JsonRecord, oneOf, record, texts } from '#shared/values';
import { type PushStopKind, pushStopKind } from './standing';

export const GOOD_STANDINGS = ['match', 'unverified', 'unknown', 'forced'] as const;

export type GoodStanding = (typeof GOOD_STANDINGS)[number];

export type CheckReading =
  | { allow: true; standing: GoodStanding; basis: string[] }
  | { allow: false; kind: PushStopKind; reasons: string[]; company: JsonRecord; code: number | null };

/** The answer code that, with each status, says that the service does not check this connection. */
const NOT_CHECKED_CODES = new Map([
  [503, 2287],
  [403, 2283],
  [422, 2282],
]);

export function isNotCheckedHere({ status, code }: Answer): boolean {
  return status === 404 || NOT_CHECKED_CODES.get(status) === code;
}

/** Null when the answer holds no verdict. An older service gives a verdict without a decision. */
export function readCheck(data: unknown): CheckReading | null {
  const given = record(data);
  const { verdict, standing } = given;
  if (typeof verdict !== 'string') return null;
  // A decision outside this list counts as none, so the answer is then read by its verdict alone,
  // as from an older service.
  const decision = oneOf(given.decision, ['accept', 'review', 'refuse', 'unknown']);
  const code = typeof given.code === 'number' ? given.code : null;
  const reasons = texts(given.reasons);
  // A refusal that names no other company counts as a mismatch.
  const whose = reasons.includes('other_company') ? 'other_company' : 'mismatch';
  const allow = (found: GoodStanding): CheckReading => ({ allow: true, standing: found, basis: texts(given.basis) });
  const refuse = (kind: PushStopKind): CheckReading => ({
    allow: false,
    kind,
    reasons,
    company: record(given.company),
    code,
  });

  if (!decision) {
    if (verdict === 'mismatch') return refuse(whose);
    // A known verdict wins over the standing: 'match' with standing 'forced' reads as 'match', and
    // 'other' with 'forced' reads as 'forced'.
    return allow(oneOf(verdict, ['match', 'unverified', 'unknown']) ?? (standing === 'forced' ? 'forced' : 'unknown'));
  }
  // Of the codes, just 2281 changes the kind here. A refusal with 2290 stays a mismatch and
  // doesn't soften to a review.
  if (decision === 'refuse') return refuse(pushStopKind(code) === 'other_company' ? 'other_company' : whose);
  // Has to stand before the branches that allow, because a code outweighs even 'accept': 2291
  // gives 'unchecked', and a code without a kind, such as 2999, gives 'review'.
  if (code !== null) return refuse(pushStopKind(code) ?? 'review');
  // Without a code, 'review' and 'unknown' let the bank through, with the standing the service
  // gave or else 'unknown'.
  if (decision !== 'accept') return allow(oneOf(standing, GOOD_STANDINGS) ?? 'unknown');
  if (standing === 'forced' || given.assurance === 'forced') return allow('forced');
  return allow(verdict === 'unverified' ? 'unverified' : 'match');
}
