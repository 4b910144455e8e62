/** Without blanks and in capitals, whether or not it is a valid IBAN. */
export function compactIban(written: string | null | undefined): string {
  return (written ?? '').replace(/\s+/g, '').toUpperCase();
}

/** An account as it compares. People type the dashes of a number that is no IBAN, and banks leave them out. */
export function compactAccount(written: string | null | undefined): string {
  return compactIban(written).replace(/[^A-Z0-9]/g, '');
}

/** The ISO 13616 check of a compact IBAN. It says nothing of the length. */
export function hasIbanChecksum(compact: string): boolean {
  let remainder = 0;
  for (const character of compact.slice(4) + compact.slice(0, 4)) {
    const value = Number.parseInt(character, 36);
    remainder = (remainder * (value < 10 ? 10 : 100) + value) % 97;
  }
  return remainder === 1;
}

/** The compact form of a valid IBAN of 15 to 34 characters; null for anything else. */
export function normalizeIban(value: unknown): string | null {
  if (typeof value !== 'string') return null;
  const compact = compactIban(value);
  return /^[A-Z]{2}\d{2}[A-Z0-9]{11,30}$/.test(compact) && hasIbanChecksum(compact) ? compact : null;
}

/** In groups of four, as it is printed. */
export function groupIban(written: string): string {
  return compactIban(written).replace(/(.{4})(?=.)/g, '$1 ');
}

/** Whether a compact text looks like an IBAN. The check digits are not verified. */
export function hasIbanShape(compact: string): boolean {
  return /^[A-Z]{2}\d{2}[A-Z0-9]{10,30}$/.test(compact);
}

export const MISTYPED_IBAN = 'The IBAN is mistyped: its check digits do not match.';

/** False for an account number that is no IBAN. */
export function isMistypedIban(compact: string): boolean {
  return hasIbanShape(compact) && !hasIbanChecksum(compact);
}

/** Enough of an account for its holder to recognise it. Null when there is none. */
export function maskIban(iban: string | null | undefined): string | null {
  const compact = (iban ?? '').replace(/\s/g, '');
  if (!compact) return null;
  return compact.length < 8 ? '••••' : `${compact.slice(0, 4)} •••• ${compact.slice(-4)}`;
}
