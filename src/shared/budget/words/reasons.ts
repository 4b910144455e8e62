/** Why a line's year differs from the plan that it is compared with. */

import { rhu } from '#shared/budget/engine/exact';
import { capitalize } from '#shared/text';
import { isOneOf, isPositiveInteger, type JsonRecord, list, record, text, textOrNull } from '#shared/values';
import { headName, keyWords, say, word } from './fill';
import { componentFacts, componentsOf } from './how';
import type { WORDS } from './table';

export interface Reason {
  from: string;
  text: string;
  args: JsonRecord;
}

export interface ReasonContext {
  fiscal_year: number;
  /** What the payroll roster costs a year. */
  roster_minor?: number | null;
  /** The plan's own line name of each head. */
  names?: object | null;
  /** The plan compared with has no such line. */
  was_missing?: boolean;
  /** For a share: the sum of the other lines that it follows. */
  base_minor?: number | null;
  /** The words of the line's method. */
  how?: string | null;
}

type DriverChange = [kind: 'driver_litre' | 'driver_rate' | 'driver_qty' | 'driver_factor', facts: JsonRecord];

const SOURCES_WITHOUT_FACTS = ['last12', 'market', 'contract', 'job_plan', 'move'] as const;

export function said(
  key: keyof typeof WORDS.reason,
  args: JsonRecord = {},
  currency = 'EUR',
  from: string = key,
): Reason {
  return { from, text: say(`reason.${key}`, args, currency), args };
}

/** The first reason that fits, from the line's body now and the one compared with. */
export function reason(
  now: object | null | undefined,
  before: object | null | undefined,
  context: ReasonContext,
  currency = 'EUR',
): Reason {
  if (!now) return said('removed');
  const line = record(now);
  const note = textOrNull(line.note)?.trim();
  if (note) return said('note', { text: note });
  if (context.was_missing) return said('new');
  if (line.method === 'pct_of_lines') return shareReason(line, context, currency);
  if (line.source === 'payroll') return payrollReason(context, currency);
  if (line.method === 'driver') return driverReason(line, record(before), context, currency);
  if (line.source === 'last_year') return said('last_year', { fiscal_year: context.fiscal_year - 1 });
  return said(isOneOf(line.source, SOURCES_WITHOUT_FACTS) ? line.source : 'hand');
}

function shareReason(line: JsonRecord, context: ReasonContext, currency: string): Reason {
  const names = list(record(line.pct).heads).map((head) => headName(text(head), context.names));
  return said(
    'pct_of_lines',
    { names: names.join(word('how.names_join')), base_minor: context.base_minor ?? 0 },
    currency,
  );
}

function payrollReason({ roster_minor }: ReasonContext, currency: string): Reason {
  if (!isPositiveInteger(roster_minor)) return said('payroll_bare');
  return said('payroll', { roster_month_minor: rhu(roster_minor, 12) }, currency);
}

function driverReason(line: JsonRecord, before: JsonRecord, context: ReasonContext, currency: string): Reason {
  const changes = before.method === 'driver' ? driverDiffs(componentsOf(before), componentsOf(line)) : [];
  if (changes.length === 0)
    return said('driver_use', { fiscal_year: context.fiscal_year, how: context.how ?? '' }, currency, 'driver');
  return {
    from: 'driver',
    text: changes.map(([kind, facts]) => say(`reason.${kind}`, facts, currency)).join(word('reason.driver_join')),
    args: { changes: changes.map(([kind, facts]) => ({ kind, ...facts })) },
  };
}

/** What changed in the components that are in both lists. All fuel has one price, so its change is told once. */
export function driverDiffs(before: readonly object[], now: readonly object[]): DriverChange[] {
  const read = (component: object) => componentFacts(record(component));
  const earlier = before.map(read);
  const changes: DriverChange[] = [];
  for (const to of now.map(read)) {
    const from = earlier.find(({ key, sub }) => key === to.key && sub === to.sub);
    if (!from) continue;
    const name = to.sub ?? keyWords(to.key);
    if (from.rate_minor !== to.rate_minor) {
      const rates = { from_minor: from.rate_minor, to_minor: to.rate_minor };
      if (to.unit !== 'L') changes.push(['driver_rate', { key: capitalize(name), ...rates }]);
      else if (!changes.some(([kind]) => kind === 'driver_litre')) changes.push(['driver_litre', rates]);
    }
    if (from.qty !== to.qty) changes.push(['driver_qty', { key: name, from: from.qty, to: to.qty }]);
    if (from.factor_milli !== to.factor_milli) {
      changes.push([
        'driver_factor',
        { key: capitalize(name), from_milli: from.factor_milli, to_milli: to.factor_milli },
      ]);
    }
  }
  return changes;
}
