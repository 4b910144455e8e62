/** The signed-in person's seats in every company, as the core reports them to the pages. */
import type { Ability } from './abilities';

/** Any of these makes a person an approver. */
export const APPROVALS_ABILITIES: readonly Ability[] = [
  'purchases.approve',
  'payments.approve',
  'budget.edit',
  'budget.approve',
  'prov.request',
  'prov.manage',
];

export interface CompanySeat {
  dept: string | null;
  lead: boolean;
  budgetV2: boolean;
  invoices: boolean;
}

export interface BadgeRow {
  uid: string;
  approvals: number;
  to_pay: number;
  provisioning: number;
  needs_you: number;
}

/** Both maps are keyed by the company's primary managed client. */
export interface SeatsState {
  companies: Record<number, CompanySeat>;
  budgetFleet: boolean;
  badgesServed: boolean;
  badges: Record<number, BadgeRow>;
  badgesAt: number | null;
}
