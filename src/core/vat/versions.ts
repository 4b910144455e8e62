/** Results are stored with the tag of the rules that made them, so raising a tag has them all computed again. */

/** The law tables: territories, rates, refund routes and deduction rules. */
export const VAT_LAW_VERSION = 'tolvik-vat-law/5';

/** The engine, with its word lists. */
export const VAT_ENGINE_VERSION = 'tolvik-vat-engine/23';

/** The checks that decide whether a document is a valid VAT invoice. */
export const FISCAL_RULES_VERSION = 'tolvik-fiscal-rules/15';
