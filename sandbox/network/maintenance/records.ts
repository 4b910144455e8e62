/** What the log holds of a yacht's maintenance. */
import { randomBytes } from 'node:crypto';
import type { MaintJob } from '#shared/vessel/maintenance';

export type EquipmentBody = { name: string; system: string; confirmed: boolean };

export type MeterBody = { equipment: string; on: string; hours: number };

export type JobBody = Pick<
  MaintJob,
  | 'name'
  | 'status'
  | 'deferred_to'
  | 'in_plan'
  | 'where'
  | 'group'
  | 'head'
  | 'every'
  | 'last_done'
  | 'estimate'
  | 'quotes'
> & {
  short?: string;
  equipment?: string | null;
  planned_on?: string | null;
  /** Beside those that name the job themselves. */
  orders?: string[];
  done?: { on: string; actual_minor: number; notes?: string | null; photos?: string[] };
};

export function newRecordId(): string {
  return `qz:rec:${randomBytes(16).toString('hex')}`;
}

/** A job of the plan that is not booked yet. */
export function jobBody(name: string, estimateMinor: number, more: Partial<JobBody> = {}): JobBody {
  const estimate = { current_minor: estimateMinor, items: [] };
  return {
    name,
    status: 'open',
    in_plan: true,
    group: 'machinery',
    head: 'P09',
    every: {},
    estimate,
    quotes: [],
    ...more,
  };
}
