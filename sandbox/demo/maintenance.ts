/** Aurelia's machinery, and one job of each kind. */
import { type JobBody, jobBody, newRecordId } from '#sandbox/network/maintenance/records';
import type { Sandbox } from '#sandbox/sandbox';
import { addMonths, dayParts, localDay } from '#shared/days';
import { DEMO_COMPANIES, DEMO_PEOPLE } from './people';
import { daysAgo } from './provisioning/yacht';

/**
 * Fills Aurelia's maintenance books with equipment, meter readings and jobs that are scheduled,
 * deferred, done or without a given status. Equipment is stored first because jobs refer to it by
 * the id that storing returns. The generator's service also looks up an order for its parts, so
 * the provisioning orders must be seeded before this runs. All dates are relative to today.
 */
export function seedMaintenance({ network }: Sandbox): string[] {
  const books = network.provisioning.of(DEMO_COMPANIES.aurelia.uid, DEMO_PEOPLE.captain.uid);
  const { year } = dayParts(localDay());
  // ISO days sort as text, so this picks the later of the two. On 5 January, 11 days ago would be
  // 25 December; the result is 1 January, which keeps finished jobs in this year.
  const thisYear = (days: number) => [daysAgo(days), `${year}-01-01`].sort()[1] ?? localDay();

  function unit(name: string, system: string, hours = 0, hoursADay = 0): string {
    const equipment = books.put('rec.equipment', newRecordId(), { name, system, confirmed: hours > 0 }).qzid;
    for (const days of hours > 0 ? [400, 200, 30, 1] : []) {
      // Counts back from yesterday's reading. Generator 1 at 8 hours a day has 11,420 − 399 × 8 =
      // 8,228 hours 400 days ago. A unit without hours gets no readings and is not confirmed.
      books.put('rec.meter', newRecordId(), { equipment, on: daysAgo(days), hours: hours - (days - 1) * hoursADay });
    }
    return equipment;
  }

  function job(name: string, estimateMinor: number, more: Partial<JobBody>): void {
    books.put('rec.maint', newRecordId(), jobBody(name, estimateMinor, more));
  }

  const generator = unit('Generator 1', 'power', 11_420, 8);
  unit('Generator 2', 'power', 9_860, 6);
  const engine = unit('Port main engine', 'propulsion', 4_180, 2);
  unit('Starboard main engine', 'propulsion', 4_176, 2);
  unit('Watermaker', 'water');

  // If there is no such order, the estimate falls to the 57,000 of labour and the job links to
  // none.
  const kit = books.all('prov.order').find(({ body }) => body.for?.label === 'Generator 1 service');
  const items = [
    { what: `Parts kit · ${kit?.body.number}`, minor: kit?.body.est_minor ?? 0 },
    { what: 'Labour · 6 hours', minor: 57_000 },
  ];
  // Last done at 11,000 hours, so the next is due at 11,500. At 11,420 now and 8 hours a day, that
  // is ten days off, well before the 12 months are up.
  job('Generator 1, 500-hour service', 0, {
    short: 'Generator 1 service',
    status: 'scheduled',
    equipment: generator,
    every: { hours: 500, months: 12 },
    last_done: { hours: 11_000, on: daysAgo(53) },
    estimate: { current_minor: 57_000 + (kit?.body.est_minor ?? 0), items },
    orders: kit ? [kit.qzid] : [],
  });
  // Due at 3,830 + 400 = 4,230 hours, 50 more than the meter shows, or 25 days at 2 hours a day.
  job('Port main engine, oil and filters', 184_000, {
    short: 'Port engine oil',
    equipment: engine,
    every: { hours: 400 },
    last_done: { hours: 3_830, on: daysAgo(176) },
  });
  job('Life rafts, annual inspection', 620_000, {
    short: 'Life rafts',
    status: 'scheduled',
    group: 'safety',
    where: 'Antibes',
    every: { months: 12 },
    last_done: { on: addMonths(daysAgo(-40), -12) },
  });
  job('Teak deck, recaulking', 3_800_000, {
    short: 'Teak deck',
    status: 'deferred',
    group: 'hull',
    deferred_to: `${year + 1}`,
  });
  // Cost 315,000 more than estimated, which is 21 per cent over.
  job('Stabiliser overhaul', 1_500_000, { status: 'done', done: { on: thisYear(11), actual_minor: 1_815_000 } });
  job('Passerelle hydraulic hose', 0, {
    status: 'done',
    in_plan: false,
    done: { on: thisYear(35), actual_minor: 74_000 },
  });
  return [];
}
