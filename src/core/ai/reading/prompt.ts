/** What the reader tells the model. A change here is a new `READER_VERSION`. */
import { CLAUDE_CATEGORIES } from '#shared/categories';

/**
 * Sent as the system text with both asks of parseInvoiceFile, the full one and the one without
 * lines. The demand for a lone JSON object serves the step after it, where neededObjectIn has to
 * find an object in the answer before validate can run. The demand for null keeps a gap in the
 * document visible as a gap, instead of a plausible figure that validate could not tell from a
 * printed one.
 */
export const SYSTEM_PROMPT = `You are a meticulous accounting assistant. You extract the structured data of a financial document (an invoice, a receipt or a credit note) exactly as it appears. You never infer or invent a value: when a field is absent or illegible, you answer null. You answer with one JSON object that matches the requested schema and nothing else: no prose and no markdown fences.`;

/**
 * The notes after `//` are part of the text the model reads. Field names must stay in step with
 * what validate takes, since it drops a member it does not know. The number rule matters because
 * validate reads "12,5" as 12.5 but gives null for "1,234.56". The first-of-the-month rule matters
 * because nullableIsoDate gives null for "2026-02". Category names quoted in the rules must be
 * spelt as in CLAUDE_CATEGORIES, or the rules would contradict the offered list. A retry appends a
 * line after this text that overrides the demand for every line item.
 */
const USER_PROMPT = `Extract the fields below from the attached document and return them as one JSON object. Use null for any field that is absent, illegible or uncertain.

Schema:
{
  "vendor": {  // the issuer (the supplier)
    "name": string | null,  // legal name
    "address": string | null,  // the full postal address on one line
    "countryCode": string | null,  // ISO 3166-1, two upper-case letters
    "taxIds": [{ "scheme": "VAT" | "EORI" | "OIB" | "TIN" | "company" | "other", "value": string }],  // every tax or registration number printed for the supplier, as printed; an EORI number goes under "EORI" even when it contains the VAT number
    "vatId": string | null,  // the VAT, GST or tax id as printed; when no VAT number is printed, the national tax number (for example the Croatian OIB)
    "email": string | null,
    "iban": string | null,  // only when printed
    "bic": string | null,  // only when printed
    "bankName": string | null  // the beneficiary bank's name, only when printed
  },
  "buyer": {  // the customer or bill-to party
    "name": string | null,
    "address": string | null,
    "countryCode": string | null,
    "taxIds": [{ "scheme": "VAT" | "EORI" | "OIB" | "TIN" | "company" | "other", "value": string }],
    "vatId": string | null,
    "email": null,  // an address only when it is prominently printed
    "iban": null,
    "bic": null,
    "bankName": null
  },
  "invoiceNumber": string | null,  // as printed
  "supplyDate": "YYYY-MM-DD" | null,  // the date of supply or delivery, when printed apart from the issue date
  "exemptionNotes": [string],  // each statement that a part is free of VAT, copied word for word, with its legal reference when printed
  "fiscalCodes": { "jir": string | null, "zki": string | null, "mark": string | null } | null,  // the Croatian fiscalisation codes JIR and ZKI, and the invoice mark such as "R-1" or "R-2"
  "issueDate": "YYYY-MM-DD" | null,
  "dueDate": "YYYY-MM-DD" | null,
  "currency": string | null,  // ISO 4217 code
  "subtotal": number | null,  // the total before VAT (the sum of the taxable bases)
  "vatAmount": number | null,  // VAT over all rates
  "vatRate": number | null,  // a percent (22 for 22 %, never 0.22); with several rates, the one with the largest base
  "vatLines": [{ "rate": number, "taxable": number, "tax": number }],  // one entry per VAT bracket printed, a 0 % or exempt base included
  "vatScheme": "standard" | "reverse_charge" | "exempt" | "zero_rated" | "margin_scheme" | "not_subject" | "unknown",
  "placeOfSupplyCountry": string | null,  // two letters, only when stated apart (for example for the one-stop shop)
  "total": number | null,  // the grand total to pay
  "lineItems": [  // every line, in printed order
    {
      "description": string,
      "quantity": number | null,
      "unitPrice": number | null,
      "total": number | null,  // the line amount as printed
      "vatRate": number | null,  // 0 for a VAT-free line
      "vatAmount": number | null,
      "exempt": boolean | null,
      "exemptionReason": string | null,  // the printed wording
      "category": string | null  // what the line pays for, exactly one of: %CATEGORIES%
    }
  ],
  "paymentTerms": string | null,  // such as "Net 30"
  "paymentReference": string | null,  // a structured reference, an OCR number or an RF creditor reference
  "paymentNarrative": string | null,  // one line saying what the payment is for, written as a bank payment reference: based on the lines or the service described, with the invoice number, plain text without line breaks, under 120 characters
  "documentType": "invoice" | "proforma" | "receipt" | "credit_note" | "delivery_note" | "contract" | "statement" | "other" | "unknown",
  "confidence": number,  // from 0 to 1
  "rawText": null  // leave it null
}

Rules:
- Dates: convert any printed form to YYYY-MM-DD. When only the month and year are shown, use the first of that month.
- Numbers: plain decimals with a point as the decimal separator, without thousands separators or currency signs.
- VAT id: letters and digits with the country prefix, spaces and points removed. When the prefix is a known country and no postal country is printed, the vendor's countryCode follows the prefix.
- vatScheme: "reverse_charge" when the document says reverse charge (in Italian "Inversione contabile") or shows 0 % VAT with an intra-community or Art. 196 note; "zero_rated" for 0 % exports outside those schemes; "exempt" for exempt supplies (financial, medical, educational); "standard" whenever a non-zero VAT amount appears; "unknown" only when nothing can be made out.
- vatLines: one entry per rate when a multi-rate VAT summary is printed. For a single rate the list may stay empty, because vatRate and vatAmount cover it.
- A line's category is the purpose of the line, never the supplier's trade. An item passed on at cost keeps the category of what it is. Use "Other" only when nothing fits.
  - fuel, diesel, gasoil, bunkering, "gorivo", "tax free fuel": "Fuel & bunkering"
  - berth, mooring, marina, port dues, port booking, anchorage, garbage or waste at the port, "vez": "Berthing & port"
  - clearance, harbour master, port police, customs formalities, agency or management fee, ship agent: "Agency & management"
  - spare parts, repairs, servicing, shipyard: "Maintenance & repairs"
  - food or consumables for the vessel: "Provisions & supplies"
  - crew wages: "Payroll & crew"
  - taxes, tourist or sojourn tax, duties: "Taxes & duties"
  - insurance: "Insurance"
  - flights, taxis, transfers: "Travel & transport"
  - restaurants: "Food & dining"
  - legal, accounting, consulting: "Professional services"
  - software: "Subscriptions & software"
  - phone, internet, electricity, water: "Utilities & telecom"
- documentType: a POS slip or till receipt is "receipt". A credit note or refund is "credit_note". A pro-forma invoice, order confirmation, quote or payment request issued before the supply (often titled "Proforma", "Pro-forma", "Predračun", "Ponuda", "Order confirmation" or "Payment request", or saying that it is not a tax invoice) is "proforma", even when it otherwise looks like an invoice. A delivery note or packing slip is "delivery_note", a signed agreement "contract", an account statement "statement". Anything else that is recognisable but not classifiable is "other".
- confidence: your honest self-assessment, from the document's legibility and completeness.
- Return only the JSON object, without commentary and without code fences.`;

/**
 * Takes nothing from the document, so each call gives the same text for the same categories.
 * parseInvoiceFile relies on this when an answer is cut: it asks again with this prompt plus one
 * more instruction, and the rest of the request stays equal.
 */
export function userPrompt(): string {
  // The quotes mark where each name begins and ends, so that a name of several words, such as
  // "Fuel & bunkering", stays one choice in the comma-separated list. They also match the way the
  // rules of the prompt quote their categories.
  const offered = CLAUDE_CATEGORIES.map((category) => JSON.stringify(category)).join(', ');
  // With a string as the pattern, only the first placeholder is replaced; a second one added to
  // the template would reach the model as it stands. The replacement is a string too, so a
  // category name containing `$&` or `$$` would not be inserted literally.
  return USER_PROMPT.replace('%CATEGORIES%', offered);
}
