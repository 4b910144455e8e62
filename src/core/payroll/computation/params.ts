/** The numbers behind a pack's lines: its parameters, with the contract's own values in place of the defaults. */
import { round2 } from '#shared/money';
import { numberOrNull } from '#shared/values';
import type { PackValue, RulePack } from '../rules/packs';
import type { Params } from './records';

const MALTA_ANNUAL = ['band0', 'band1', 'band2', 'minus1', 'minus2', 'minus3'];

export function resolveParams(pack: RulePack, overrides: Params): Params {
  return Object.fromEntries(
    Object.entries(pack.params ?? {}).map(([name, parameter]) => [
      name,
      numberOrNull(overrides[name]) ?? parameter.default,
    ]),
  );
}

/** Malta's law speaks of years and weeks, and a payslip of a month. */
export function derivedParams(pack: RulePack, params: Params): Params {
  if (pack.id !== 'mt-2026') return params;
  const given = (name: string) => num(`$${name}`, params, pack.id);
  const monthly = MALTA_ANNUAL.map((name) => [`${name}Monthly`, round2(given(name) / 12)]);
  const rate = given('ssRateEmployee');
  const ssBaseCapMonthly = rate === 0 ? Infinity : round2((given('ssWeeklyCap') * 52) / 12 / (rate / 100));
  return { ...params, ...Object.fromEntries(monthly), ssBaseCapMonthly };
}

/** `what` names the line and its field, for the sentence about a defect. */
export function num(value: PackValue | undefined, params: Params, what: string): number {
  if (value === undefined) throw new Error(`Rule pack: missing value for ${what}`);
  if (typeof value === 'number') return value;
  if (value.startsWith('$')) {
    const parameter = params[value.slice(1)];
    if (typeof parameter !== 'number') throw new Error(`Rule pack: unknown parameter ${value} for ${what}`);
    return parameter;
  }
  const written = numberOrNull(value);
  if (written === null) throw new Error(`Rule pack: bad value "${value}" for ${what}`);
  return written;
}
