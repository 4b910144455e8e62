/** Exact arithmetic for money. Products and shares are taken whole or as fractions, and rounded once, at the end. */

export type Whole = number | bigint;
export type Exact = Q | Whole | string;

const MAX_SAFE = BigInt(Number.MAX_SAFE_INTEGER);

/** A reduced fraction with its sign in the numerator. */
export class Q {
  readonly n: bigint;
  readonly d: bigint;

  constructor(n: bigint, d = 1n) {
    if (d === 0n) throw new RangeError('division by zero');
    const common = gcd(abs(n), abs(d)) * (d < 0n ? -1n : 1n);
    this.n = n / common;
    this.d = d / common;
  }

  add(other: Exact): Q {
    const { n, d } = q(other);
    return new Q(this.n * d + n * this.d, this.d * d);
  }

  sub(other: Exact): Q {
    const { n, d } = q(other);
    return new Q(this.n * d - n * this.d, this.d * d);
  }

  mul(other: Exact): Q {
    const { n, d } = q(other);
    return new Q(this.n * n, this.d * d);
  }

  div(other: Exact): Q {
    const { n, d } = q(other);
    return new Q(this.n * d, this.d * n);
  }

  cmp(other: Exact): number {
    const { n, d } = q(other);
    return compareBig(this.n * d, n * this.d);
  }

  floor(): bigint {
    return floorDiv(this.n, this.d);
  }

  /** Rounded half away from zero. */
  rhu(): number {
    return safe(rhuBig(this.n, this.d));
  }
}

/** Reads "-3/4" and "1.0850" too. A number counts as the decimal that it prints as, so 0.1 is exactly a tenth. */
export function q(value: Exact): Q {
  if (value instanceof Q) return value;
  if (typeof value === 'bigint' || Number.isInteger(value)) return new Q(BigInt(value));
  if (typeof value === 'number' && !Number.isFinite(value)) throw new RangeError(`not a finite number: ${value}`);

  const written = String(value).trim();
  const [, whole, over, decimals = ''] = /^([+-]?\d+)(?:\/(\d+)|\.(\d+))?$/.exec(written) ?? [];
  if (whole === undefined) throw new RangeError(`not a decimal: ${written}`);
  return new Q(BigInt(whole + decimals), over === undefined ? 10n ** BigInt(decimals.length) : BigInt(over));
}

/** The quotient, rounded half away from zero. */
export function rhu(numerator: Exact, denominator: Exact = 1): number {
  return q(numerator).div(denominator).rhu();
}

export function rhuBig(numerator: bigint, denominator: bigint): bigint {
  if (denominator === 0n) throw new RangeError('division by zero');
  const size = (2n * abs(numerator) + abs(denominator)) / (2n * abs(denominator));
  return numerator < 0n === denominator < 0n ? size : -size;
}

export function floorDiv(dividend: bigint, divisor: bigint): bigint {
  if (divisor === 0n) throw new RangeError('division by zero');
  const quotient = dividend / divisor;
  return dividend < 0n !== divisor < 0n && quotient * divisor !== dividend ? quotient - 1n : quotient;
}

/** Takes the sign of the divisor. */
export function floorMod(dividend: bigint, divisor: bigint): bigint {
  return dividend - floorDiv(dividend, divisor) * divisor;
}

export function ceilDiv(dividend: bigint, divisor: bigint): bigint {
  return -floorDiv(-dividend, divisor);
}

export function big(value: Whole): bigint {
  if (typeof value !== 'bigint' && !Number.isInteger(value)) throw new RangeError(`not an integer: ${value}`);
  return BigInt(value);
}

/** Figures travel as JSON, which would silently round a larger one. */
export function safe(value: bigint): number {
  if (abs(value) > MAX_SAFE) throw new RangeError(`beyond a safe integer: ${value}`);
  return Number(value);
}

export function sumBig(values: Iterable<Whole>): bigint {
  let total = 0n;
  for (const value of values) total += big(value);
  return total;
}

/** The sum of whole numbers; a fraction among them or a sum too large to be exact is an error. */
export function sumExact(values: Iterable<Whole>): number {
  return safe(sumBig(values));
}

/** A share of an amount, given in basis points. */
export function bpOf(amount: Whole, bp: Whole): number {
  return rhu(big(amount) * big(bp), 10_000);
}

/** Whether `part` is more than that share of `whole`, with no rounding. */
export function exceedsBp(part: Whole, whole: Whole, bp: Whole): boolean {
  return big(part) * 10_000n > big(whole) * big(bp);
}

export function compareBig(left: bigint, right: bigint): number {
  return Number(left > right) - Number(left < right);
}

function abs(value: bigint): bigint {
  return value < 0n ? -value : value;
}

function gcd(first: bigint, second: bigint): bigint {
  let [larger, rest] = [first, second];
  while (rest !== 0n) [larger, rest] = [rest, larger % rest];
  return larger;
}
