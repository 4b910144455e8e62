/** A yacht's maintenance plan as the network service answers it. Money is in minor units, quantities in thousandths. */
import { dueSince } from '../written-days';

/** What is typed beyond them would be cut off. */
export const MAX_NOTES = 2000;
export const MAX_MESSAGE = 1000;

export interface JobOrder {
  order: string;
  number: string | null;
  state: string;
  eta: string | null;
  received: boolean;
  amount_minor: number;
  lines: {
    item: string | null;
    text: string;
    qty_milli: number;
    unit: string | null;
    price_minor: number | null;
    amount_minor: number;
  }[];
}

export interface MaintJob {
  job: string;
  name: string;
  short: string;
  /** Among others "scheduled", "deferred" and "done". */
  status: string;
  /** A year, or words. */
  deferred_to?: string | null;
  in_plan: boolean;
  where?: string | null;
  group: string;
  group_label: string;
  line: string | null;
  head: string;
  every: { hours?: number | null; months?: number | null };
  every_words: string | null;
  /** `on` is the earlier of the day by date and the day on which the hours are expected to run out. */
  next_due: { on: string | null; hours_left: number | null; due_by_date: string | null; hours_a_day: number | null };
  last_done?: { hours?: number | null; on?: string | null } | null;
  equipment?: { name: string; meter: { last: number; read_on: string } | null } | null;
  estimate: { current_minor: number; items: { what: string; minor: number }[] };
  /** The first is the job's parts kit. */
  orders: JobOrder[];
  quotes: { supplier: string }[];
  done?: { on: string; actual_minor: number } | null;
  actual_minor?: number | null;
  difference_minor?: number | null;
}

export interface JobsAnswer {
  jobs: MaintJob[];
  due: { count: number; within_days?: number };
  as_of?: string;
  booked: { minor: number; jobs: { job: string; name: string; on: string | null; estimate_minor: number }[] };
}

export interface EquipmentUnit {
  name: string;
  /** Among others "power" and "propulsion". */
  system: string;
  confirmed: boolean;
  run: { fiscal_year: number; hours: number } | null;
  readings: { on: string; hours: number }[];
  next_job: { name: string; hours_left: number | null } | null;
}

interface Budgeted {
  budget_minor: number;
  left_minor: number;
}

export interface MaintSupplier {
  supplier: string;
  name: string;
  types?: string[];
  ports?: string[];
  email?: string | null;
}

export interface CriticalItem {
  item: string;
  name: string;
  on_hand_milli: number | null;
  par?: { min_milli?: number | null } | null;
  on_order?: { order: string; number: string | null; eta: string | null }[];
}

/** Only the jobs must have been read. */
export interface MaintenanceAnswer {
  jobs: JobsAnswer;
  equipment: { equipment: EquipmentUnit[] } | null;
  departments: (Budgeted & { dept: string; lines: (Budgeted & { line: string; head: string | null })[] })[] | null;
  suppliers: MaintSupplier[] | null;
  critical: CriticalItem[] | null;
  currency: string;
}

type Due = Pick<MaintJob['next_due'], 'on' | 'hours_left'> & Partial<MaintJob['next_due']>;

/** "Overdue since 5 Mar", or null. While hours are left, the day on which they should run out is an estimate, and makes no job late. */
export function overdueWords({ on, hours_left, due_by_date = null }: Due): string | null {
  const day = (hours_left ?? 0) > 0 ? due_by_date : (on ?? due_by_date);
  return day && dueSince(day);
}
