/** The arithmetic of each kind of line that a pack can have. */
import { toCents } from '#shared/money';
import type { PackBand, PackLine, PackValue } from '../rules/packs';
import { centsText, payable, pctOf, proRate, roundHalfUpDiv } from './cents';
import { num } from './params';
import type { ComputationLine, CoveredDays, Params } from './records';

export interface Month extends CoveredDays {
  currency: string;
  params: Params;
}

/**
 * What a kind of line works out for itself; computeLine adds the rest and rounds the amount to
 * what can be paid.
 */
type Outcome = Pick<ComputationLine, 'amountCents'> & Partial<Pick<ComputationLine, 'ratePct' | 'detail'>>;

/** Resolves a value of the line; the field is named when it cannot. */
type Read = (value: PackValue | undefined, field: string) => number;

/**
 * A band without an upper limit takes in every base.
 */
function limitOf({ upTo }: PackBand, read: Read, field: string): number {
  return upTo === null ? Infinity : toCents(read(upTo, field));
}

/** One rate on the whole base, less the band's subtractive. */
function flatMinus({ code, brackets = [] }: PackLine, base: number, read: Read): Outcome {
  // Bands must be listed from the lowest up, since the first whose limit reaches the base wins; a
  // base equal to the limit still belongs to it. Above all limits the last band holds.
  const band = brackets.find((each) => limitOf(each, read, 'bands.upTo') >= base) ?? brackets.at(-1);
  if (!band) throw new Error(`Rule pack: ${code} has no bands`);
  const ratePct = read(band.rate, 'bands.rate');
  const minus = toCents(read(band.minus ?? 0, 'bands.minus'));
  const detail = `${centsText(base)} × ${ratePct}%${minus ? ` − ${centsText(minus)}` : ''}`;
  // 2000.00 at 25% is 500.00, less 283.33 makes 216.67. A subtractive larger than the tax gives
  // zero, not a refund.
  return { amountCents: Math.max(0, pctOf(base, ratePct) - minus), ratePct, detail };
}

/** Each band taxes its own slice of the base, and is rounded by itself. */
function progressive({ code, brackets = [] }: PackLine, base: number, read: Read): Outcome {
  if (brackets.length === 0) throw new Error(`Rule pack: ${code} has no brackets`);
  const slices: string[] = [];
  let amountCents = 0;
  let lower = 0;
  for (const band of brackets) {
    const limit = limitOf(band, read, 'brackets.upTo');
    // With a first limit of 5000, a base of 9008.40 splits into 5000.00 and 4008.40. At 23% and
    // 33% these give 1150.00 + 1322.77 = 2472.77.
    const width = Math.min(limit, base) - lower;
    lower = limit;
    if (width <= 0) continue;
    const rate = read(band.rate, 'brackets.rate');
    amountCents += pctOf(width, rate);
    slices.push(`${centsText(width)} @ ${rate}%`);
    if (limit >= base) break;
  }
  return { amountCents, detail: slices.join(' + ') };
}

/**
 * Follows the days worked unless the pack says false outright; a line that leaves proRata out is
 * shared by days.
 */
function monthlyCents(line: PackLine, { daysWorked, daysInPeriod }: Month, read: Read): number {
  const whole = toCents(read(line.amount, 'amount'));
  return line.proRata === false ? whole : proRate(whole, daysWorked, daysInPeriod);
}

function outcomeOf(line: PackLine, base: number, month: Month, read: Read): Outcome {
  switch (line.kind) {
    case 'percent': {
      const ratePct = read(line.rate, 'rate');
      return { amountCents: pctOf(base, ratePct), ratePct };
    }
    case 'fixed':
      return { amountCents: monthlyCents(line, month, read) };
    case 'allowance': {
      const amountCents = monthlyCents(line, month, read);
      // Keeps the allowance from exceeding what it is taken from: 600 against a base of 445
      // becomes 445.
      return amountCents > base ? { amountCents: base, detail: 'capped at base' } : { amountCents };
    }
    case 'flat-minus':
      return flatMinus(line, base, read);
    case 'brackets':
      return progressive(line, base, read);
  }
}

/** What a low base is spared, and never more than the whole. */
function reliefOf({ baseRelief }: PackLine, base: number, read: Read): number {
  if (!baseRelief) return 0;
  const { amount, wholeUpTo, endsAt } = baseRelief;
  const whole = toCents(read(amount, 'baseRelief.amount'));
  const from = toCents(read(wholeUpTo, 'baseRelief.wholeUpTo'));
  const to = toCents(read(endsAt, 'baseRelief.endsAt'));
  if (base >= to) return 0;
  // Between the two limits the relief shrinks evenly. If 300 is whole up to 700 and ends at 1300,
  // a base of 1000 is spared 150. The divisor cannot be zero here, as the base lies above one
  // limit and below the other.
  return Math.min(base, base <= from ? whole : roundHalfUpDiv(whole * (to - base), to - from));
}

/** `unlimited` is the line's base before its cap, floor and relief. */
export function computeLine(line: PackLine, unlimited: number, month: Month): ComputationLine {
  const { code, label, side, kind, ref, baseCap, baseFloor } = line;
  const read: Read = (value, field) => num(value, month.params, `${code}.${field}`);
  const capped = baseCap === undefined ? unlimited : Math.min(unlimited, toCents(read(baseCap, 'baseCap')));
  // The floor comes after the cap and so wins if the two conflict. Relief is taken off last and
  // may bring the base below the floor.
  const limited = baseFloor === undefined ? capped : Math.max(capped, toCents(read(baseFloor, 'baseFloor')));
  const relief = reliefOf(line, limited, read);
  const baseCents = limited - relief;
  const outcome = outcomeOf(line, baseCents, month, read);
  const { ratePct = null } = outcome;
  // Each line is rounded to a payable amount by itself, so the totals are sums of what the payslip
  // shows.
  const amountCents = payable(outcome.amountCents, month.currency);
  // A relief takes the place of the detail that the line's own kind gave.
  const detail = relief > 0 ? `${centsText(limited)} less a reduction of ${centsText(relief)}` : outcome.detail;
  // Totals add up earnings, employee and employer lines only, so under this side an allowance
  // lowers the tax without being withheld from the pay.
  const shownSide = kind === 'allowance' ? kind : side;
  return { code, label, side: shownSide, baseCents, ratePct, amountCents, ref, ...(detail && { detail }) };
}
