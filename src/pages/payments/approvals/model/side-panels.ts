/** Beside the inbox: who decides what, told to each role as it concerns them. */

import type { InboxCompany, InboxRules } from '#core/payments/inbox/records';
import { money0 } from '#shared/written-money';
import { isHod } from './words';

/**
 * Amounts are in minor units, so with two decimals the captain's order limit is 15,000 and the
 * move limit 1,000. These rules replace a missing rules object as a whole and do not fill in
 * single fields.
 */
export const DEFAULT_RULES: InboxRules = { captain_minor: 1_500_000, move_captain_minor: 100_000, cover: [] };

const COVER = 'For set dates a first officer or relief captain can approve with the captain’s limits';
const NOT_YET = 'Setting cover comes later.';

export interface RulesPanel {
  title: string;
  lead?: string;
  text?: string;
  rows: { label: string; value: string; sub?: string }[];
}

/**
 * Each period is written as "name · from–to", with "Cover" for an empty name. With no periods the
 * joined text is empty, and the lead falls back to "No cover set".
 */
function coverPanel({ cover }: InboxRules, text: string): RulesPanel {
  const periods = cover.map(({ name, from, to }) => `${name || 'Cover'} · ${from}–${to}`);
  return { title: 'Cover', lead: periods.join('; ') || 'No cover set', text, rows: [] };
}

/** They explain the first company's rules. */
export function sidePanels([company]: readonly InboxCompany[]): RulesPanel[] {
  // An empty inbox has no company to explain, so it gets no panels at all.
  if (!company) return [];
  const rules = company.rules ?? DEFAULT_RULES;
  const [orderLimit, moveLimit] = [money0(rules.captain_minor), money0(rules.move_captain_minor)];
  const moves = 'Moves between lines';

  // This test comes before the role, so a head of department sees only how their own asks are
  // decided and never the cover panel.
  if (isHod(company)) {
    const rows = [
      {
        label: 'Orders',
        value: 'the captain decides them',
        sub: `Captain limit ${orderLimit} · over plan with a reason or a move`,
      },
      { label: moves, value: 'you ask the captain', sub: `Captain limit ${moveLimit} · above it the manager decides` },
    ];
    return [{ title: 'How your asks are decided', rows }];
  }
  if (company.role === 'captain') {
    // Kept apart from the other rows because it is spread in only for a captain who holds the
    // payments.approve ability.
    const bills = {
      label: 'Bills in To Pay',
      value: 'you approve',
      sub: 'approving never pays: paying is a second act',
    };
    const rows = [
      { label: 'Orders the owner pays', value: `up to ${orderLimit}`, sub: 'over plan: with a reason or a move' },
      { label: 'Charter APA orders', value: 'up to the APA left' },
      { label: moves, value: `up to ${moveLimit}`, sub: 'moves above it go to the manager' },
      ...(company.abilities.includes('payments.approve') ? [bills] : []),
    ];
    return [coverPanel(rules, `${COVER}; you keep them too. ${NOT_YET}`), { title: 'Your limits · captain', rows }];
  }
  // Whoever is neither a head of department nor a captain ends here, whatever their role, so the
  // rows speak of others instead of "you".
  const rows = [
    { label: moves, value: `Captain limit ${moveLimit}`, sub: 'above it the manager decides' },
    {
      label: 'Bills in To Pay',
      value: 'the people who approve payments',
      sub: 'approving never pays: Pay… with your payment key is a second act',
    },
    { label: 'Orders', value: `Captain limit ${orderLimit}`, sub: 'above it the manager decides' },
    { label: 'Budgets', value: 'the owner approves the budget' },
  ];
  return [coverPanel(rules, `${COVER}. ${NOT_YET}`), { title: `Who decides what · ${company.name}`, rows }];
}
