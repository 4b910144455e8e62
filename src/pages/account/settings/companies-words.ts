/*
 * Words a company's stored facts for its cards: activity, VAT deduction, payment limit, document
 * reading and members. The functions are pure and independent of each other, and take values that
 * may be missing or of an unknown kind. What a gap turns into differs from one to the next, and
 * the room relies on those differences.
 */
import type { CompanyRules } from '#core/ledger/company-rules';
import { roleWord } from '#shared/role-words';
import { isKeyOf, record, records, text } from '#shared/values';
import { dollars, moneyWord } from '#shared/written-money';

const ACTIVITY_WORDS = {
  commercial_charter: 'Commercial charter',
  private_use: 'Private use',
  mixed: 'Charter and private use',
  management_services: 'Management services',
  holding: 'Holding company',
  payroll_services: 'Payroll services',
  other_taxable: 'Other taxable business',
};

const DEDUCTION_WORDS = { full: 'In full', none: 'No', pro_rata: 'In part' };

export function activityWords(activity: string | null | undefined): string {
  // An activity without words of its own is shown as it came, while a missing one gives an empty
  // string.
  return isKeyOf(activity, ACTIVITY_WORDS) ? ACTIVITY_WORDS[activity] : (activity ?? '');
}

export function deductionWords({ deduction, proRataPct }: { deduction: string; proRataPct: number | null }): string {
  if (!isKeyOf(deduction, DEDUCTION_WORDS)) return '';
  // Compared with null so that a share of 0 still shows: 'pro_rata' with 40 gives "In part · 40
  // %".
  const share = deduction === 'pro_rata' && proRataPct !== null ? ` · ${proRataPct} %` : '';
  return `${DEDUCTION_WORDS[deduction]}${share}`;
}

export function limitWords(limit: CompanyRules['paymentLimit'] | undefined): string {
  if (!limit) return 'None — the bank’s own rules apply';
  const { amount, currency } = limit;
  return `${moneyWord(amount, currency)} per payment — a larger one is not sent from the apps`;
}

export function readingWords(reading: CompanyRules['reading'] | undefined): string {
  // Only an explicit `false` means on request; missing settings count as automatic and return
  // below without a word on a cap.
  const who = reading?.auto === false ? 'Reads a document when someone asks' : 'Reads new documents by itself';
  if (!reading) return who;
  const cap = reading.monthlyCapUsd;
  // Whole caps drop the decimals: 25 is written with none, 12.5 with two. A null cap means no
  // limit, not zero.
  return `${who} · ${cap === null ? 'no monthly cap' : `up to ${dollars(cap, Number.isInteger(cap) ? 0 : 2)} a month`}`;
}

/**
 * Takes the raw answer as unknown and goes through the `record` helpers at each level, so the
 * caller need not check its shape.
 */
export function activeMembers(people: unknown): { name: string; title: string }[] {
  return records(record(people).members)
    .filter(({ status }) => status === 'active')
    .map((member) => {
      const { name, emails } = record(member.person);
      // The name falls back to the first e-mail address and then to "Someone"; the title falls
      // back to the word for the role.
      return {
        name: text(name) || text(records(emails)[0]?.email) || 'Someone',
        title: text(member.title) || roleWord(text(member.role)),
      };
    });
}
