import { billCodeSentence } from '#shared/bills/words';

/** How sure the service is that an account belongs to the company that names it. */
export type Assurance = 'strong' | 'published' | 'none';

/** The codes that the core reads, or uses for refusals of its own. */
export const PAYREQ_CODES = { off: 2700, roleRefused: 2709, invalid: 2712, unknownRequest: 2713 } as const;

/** Said whatever the service's message is. */
const FIXED_SENTENCES: Record<number, string> = {
  2700: 'QR pay is not on for this company yet',
  2701: 'This Tolvik code is not known, or it has expired',
  2702: 'This payment request was cancelled',
  2703: 'This request is already with another payer',
  2704: 'You can’t take payments into that company’s To Pay',
  2705: 'Say how much',
  2708: 'Too many requests for now — try again in a little while',
  2713: 'This payment request is not this company’s',
  2714: 'A manager or an owner sets the QR limit',
};

/** Said when the service has no message of its own, which would be more exact. */
const FALLBACK_SENTENCES: Record<number, string> = {
  2706: 'Publish your receiving account on Tolvik first (Pay by UID) — a request needs it. You find it in Bank, under “Account holder”',
  2707: 'Above the company’s QR limit — a manager or an owner approves it first',
  2709: 'Your role in this company does not ask for payments — ask a manager',
  2710: 'The payee of a Tolvik payment request comes from Tolvik — it can’t be changed',
  2711: 'This request can’t do that now',
  2712: 'Something in the request is not right',
  2715: 'This invoice can’t be requested by QR',
};

export function assuranceWords(assurance: Assurance, name: string): string {
  if (assurance === 'strong') return 'Tolvik-verified';
  if (assurance === 'published') return `Published by ${name}, not verified by Tolvik`;
  return 'Not payable by QR — publish the receiving account on Tolvik first';
}

/** The sentence for a refused call: by its answer code, else by its HTTP status as for a bill. */
export function payreqCodeSentence(code: number | null, status: number, message?: string | null): string {
  const fixed = FIXED_SENTENCES[code ?? 0];
  if (fixed) return fixed;
  const fallback = FALLBACK_SENTENCES[code ?? 0];
  return fallback ? message?.trim() || fallback : billCodeSentence(null, status, message);
}
