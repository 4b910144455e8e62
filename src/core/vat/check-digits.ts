/** The check digits of national tax numbers. Each test takes the digits alone, and is false for any other shape. */

function weightedSum(digits: string, weights: readonly number[]): number {
  return weights.reduce((sum, weight, position) => sum + weight * Number(digits[position]), 0);
}

/** The Croatian OIB: ISO 7064 MOD 11,10. */
export function oibValid(text: string): boolean {
  if (!/^\d{11}$/.test(text)) return false;
  let carry = 10;
  for (const digit of text.slice(0, 10)) {
    carry = (2 * ((Number(digit) + carry) % 10 || 10)) % 11;
  }
  return (11 - carry) % 10 === Number(text[10]);
}

/** The Italian partita IVA: Luhn. */
export function partitaIvaValid(text: string): boolean {
  if (!/^\d{11}$/.test(text)) return false;
  let sum = 0;
  for (const [position, digit] of [...text].entries()) {
    const weighted = Number(digit) * (position % 2 === 0 ? 1 : 2);
    sum += weighted > 9 ? weighted - 9 : weighted;
  }
  return sum % 10 === 0;
}

/** The Swiss UID. Eight digits whose check would be 10 are never issued. */
export function swissUidValid(text: string): boolean {
  return /^\d{9}$/.test(text) && weightedSum(text, [5, 4, 3, 2, 7, 6, 5, 4, 1]) % 11 === 0;
}

/** A British VAT number, in the old or the newer modulus-97 form. Three further digits name a branch. */
export function gbVatValid(text: string): boolean {
  if (!/^\d{9}(\d{3})?$/.test(text)) return false;
  const total = weightedSum(text, [8, 7, 6, 5, 4, 3, 2, 10, 1]);
  return total % 97 === 0 || (total + 55) % 97 === 0;
}
