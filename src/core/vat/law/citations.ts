/** The provision that an answer rests on, with one sentence on what it provides. */
export interface Citation {
  /**
   * The full reference as a person reads it, with the act in front: `cite` is given "Dir.
   * 2006/112/EC art. 44", not "art. 44" alone. Code that needs a plain string, such as the
   * fallback for deductions, takes this field by itself.
   */
  ref: string;
  /**
   * Absent where only the act as a whole is named, as for `dir2008_9` and `dir86_560`, so whoever
   * shows a citation must cope without it.
   */
  text?: string;
}

/** The VAT Directive. */
export const DIR = 'Dir. 2006/112/EC';

/**
 * Keeps the order of reference first and sentence second, so that an entry without a sentence
 * needs one argument only.
 */
export function cite(ref: string, text?: string): Citation {
  // Without a sentence the key is left out altogether rather than set to undefined, so a check for
  // its presence and a check of its value agree.
  return text === undefined ? { ref } : { ref, text };
}

/**
 * The keys are what other code refers to, so a renamed key must be changed there too, while a
 * sentence can be reworded here alone. The objects are built once and shared by whoever reads
 * them. `as const` stops an entry from being replaced at compile time, but not a write to its
 * `ref` or `text`, which every later reader would see.
 */
export const C = {
  art31: cite(`${DIR} arts. 31–32`, 'Goods are taxed where they are when supplied.'),
  art44: cite(`${DIR} art. 44`, 'Services to a business are taxed where the business customer is established.'),
  art45: cite(`${DIR} art. 45`, 'Services to a private person are taxed where the supplier is established.'),
  art47: cite(
    `${DIR} art. 47`,
    'Services connected with immovable property (berths, marinas, hotels) are taxed where the property is.',
  ),
  art48: cite(`${DIR} art. 48`, 'Passenger transport is taxed where it takes place.'),
  art53: cite(`${DIR} art. 53`, 'Admission to events is taxed where the event takes place.'),
  art55: cite(`${DIR} art. 55`, 'Restaurant and catering services are taxed where they are physically carried out.'),
  art56: cite(
    `${DIR} art. 56`,
    'Short-term hire of a means of transport is taxed where it is put at the customer’s disposal (up to 90 days for vessels, 30 for others).',
  ),
  art13: cite(
    `${DIR} art. 13`,
    'Public bodies acting as public authorities are not taxable persons: their dues carry no VAT.',
  ),
  art79: cite(`${DIR} art. 79(c)`, 'What a client repays at cost is no part of the price, and carries no VAT.'),
  art135: cite(
    `${DIR} art. 135(1)`,
    'Insurance and financial services are exempt — no VAT is charged, none is deducted.',
  ),
  art138: cite(
    `${DIR} arts. 138, 20, 40, 200`,
    'Goods sent to a business in another member state are exempt there; the buyer accounts for the VAT in the member state of arrival.',
  ),
  art146: cite(`${DIR} art. 146`, 'Exports of goods out of the EU are exempt.'),
  art148: cite(
    `${DIR} art. 148`,
    'Supplies of goods and services for vessels used for navigation on the high seas carrying passengers for reward or for commercial activities are exempt.',
  ),
  art168: cite(`${DIR} art. 168`, 'A taxable person deducts the VAT on what it buys for its taxed transactions.'),
  art168e: cite(`${DIR} arts. 168(e), 178(e)`, 'Import VAT is deducted on the import document.'),
  art173: cite(
    `${DIR} arts. 173–175`,
    'A business with taxed and exempt (or non-business) activities deducts a pro-rata share.',
  ),
  art176: cite(`${DIR} art. 176`, 'Member states may exclude the deduction of VAT on certain expenses (national law).'),
  art178a: cite(`${DIR} arts. 178(a), 226`, 'Deducting VAT requires a VAT invoice with the required details.'),
  art196: cite(
    `${DIR} art. 196`,
    'Reverse charge: the business customer owes the VAT on services from a supplier established elsewhere.',
  ),
  art220a: cite(`${DIR} arts. 220a, 226b`, 'A simplified invoice is allowed only up to the member state’s limit.'),
  art262: cite(
    `${DIR} art. 262`,
    'Supplies to businesses in other member states go in the recapitulative statement (EC sales list).',
  ),
  genius: cite(
    'CJEU C-342/87 Genius Holding',
    'VAT invoiced but not legally due cannot be deducted; the supplier must correct the invoice.',
  ),
  dir2008_9: cite('Dir. 2008/9/EC'),
  dir86_560: cite('Dir. 86/560/EEC'),
} as const;
