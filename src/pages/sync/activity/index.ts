/** The long work going on in this window, one entry for each kind of work. The status line shows the lead. */
import { listeners } from '#pages/kit/listeners';
import { after, type Cancel } from '#shared/clock';
import { maxBy } from '#shared/collections';
import { MINUTE_MS } from '#shared/days';

export const ACTIVITY_KEY = {
  bank: 'bank',
  vat: 'vat',
  reconcile: 'reconcile',
  netsync: 'netsync',
  dext: 'dext',
  docs: 'docs',
  publish: 'publish',
  sync: 'sync',
} as const;

/** Outlasts the gap between two progress reports of the core. */
const WATCHDOG_MS = 2 * MINUTE_MS;

interface Activity {
  label: string;
  current: number;
  /** 0 while the amount of work is not known. */
  total: number;
}

export interface LeadActivity extends Activity {
  key: string;
  /** How many others run beside it. */
  more: number;
}

const activities = new Map<string, Activity & { stopWatchdog: Cancel }>();
const watchers = listeners();

export const onActivityChange = watchers.add;

/** Starts or updates an activity. One that nobody updates or ends within `watchdogMs` ends by itself. */
export function setActivity(key: string, patch: Partial<Activity> = {}, watchdogMs = WATCHDOG_MS): void {
  const before = activities.get(key);
  before?.stopWatchdog();
  activities.set(key, {
    label: patch.label ?? before?.label ?? 'Working…',
    current: patch.current ?? before?.current ?? 0,
    total: patch.total ?? before?.total ?? 0,
    stopWatchdog: after(watchdogMs, () => endActivity(key)),
  });
  watchers.tell();
}

export function endActivity(key: string): void {
  activities.get(key)?.stopWatchdog();
  activities.delete(key);
  watchers.tell();
}

/** The activity with the most work left; the oldest when none knows how much that is. */
export function activityLead(except: readonly string[] = []): LeadActivity | null {
  const running = [...activities]
    .filter(([key]) => !except.includes(key))
    .map(([key, { label, current, total }]) => ({ key, label, current, total }));
  const measured = running.filter(({ total }) => total > 0);
  const lead = maxBy(measured, ({ current, total }) => total - current) ?? running[0];
  return lead ? { ...lead, more: running.length - 1 } : null;
}

export function leadWords({ label, more }: LeadActivity): string {
  return more > 0 ? `${label} · +${more} more` : label;
}
