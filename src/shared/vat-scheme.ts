/**
 * Turns the code of a VAT scheme into its label; a null or undefined scheme reads "Unknown".
 */
const SCHEME_WORDS: Record<string, string> = {
  standard: 'Standard',
  reverse_charge: 'Reverse charge',
  exempt: 'VAT-exempt',
  zero_rated: 'Zero-rated',
  margin_scheme: 'Margin scheme',
  not_subject: 'Out of scope',
};

export function vatSchemeLabel(scheme: string | null | undefined): string {
  return SCHEME_WORDS[scheme ?? ''] ?? 'Unknown';
}
