/** Reads one bank row for VAT. The rules are tried from the surest evidence down, and the first that applies decides. */
import { unique } from '#shared/collections';
import { compactIban } from '#shared/iban';
import { joinPresent, plural } from '#shared/text';
import { isKeyOf, isOneOf } from '#shared/values';
import type { VatScope, VatType } from '#shared/vat-words';
import type { TxnFacts, TxnVatInput, TxnVatReading } from './record';
import { TYPE_RULES } from './type-rules';
import * as words from './words';

type Confidence = TxnVatReading['confidence'];

/**
 * A neutral row has isIn false just like money going out. Only byPerson may see such a row, since
 * byStructure settles it before any later rule reads isIn as a direction.
 */
interface Row extends TxnVatInput {
  isIn: boolean;
  text: string;
  counterparty: string | null;
  /** How the own-funds list names the counterparty. */
  ownFunds: { type: VatType; kind: string } | null;
}

/** Without a scope or a reason, the type's own holds. */
interface Verdict {
  type: VatType;
  confidence: Confidence;
  source: TxnVatReading['source'];
  signals: string[];
  scope?: VatScope;
  reason?: string;
}

/** The type when money comes in, and when it goes out if that differs. */
type ByDirection = readonly [moneyIn: VatType, moneyOut?: VatType];

/**
 * Keyed by the compliance rule of a row. A single entry serves both directions: 'ubo' gives
 * owner_withdrawal for money out, while 'group' gives intra_group either way.
 */
const OWN_FUNDS_TYPES = {
  owner: ['owner_funding', 'owner_withdrawal'],
  ubo: ['owner_funding', 'owner_withdrawal'],
  group: ['intra_group'],
  'intra-group': ['intra_group'],
  shareholder_loan: ['shareholder_loan'],
  director_loan: ['director_loan'],
  capital_contribution: ['capital_contribution'],
  intercompany_loan: ['intercompany_loan'],
  third_party_loan: ['loan'],
  retained_earnings: ['dividend'],
  other: ['own_funds'],
} satisfies Record<string, ByDirection>;

const CATEGORY_TYPES = {
  'Owner funding': ['owner_funding', 'owner_withdrawal'],
  'Shareholder loan': ['shareholder_loan'],
  'Banking fees': ['bank_fee'],
  FX: ['fx'],
  'Cash & ATM': ['cash_withdrawal'],
  Refunds: ['refund_received', 'refund_paid'],
  Insurance: ['insurance_claim', 'insurance_premium'],
} satisfies Record<string, ByDirection>;

const LOAN_TYPES = ['shareholder_loan', 'intercompany_loan', 'director_loan', 'loan'] as const;
/** Whoever means a recharge says that it is a purchase or a sale. */
const GROUP_FUNDING = 'Money between group companies that pays for no supply.';
const SPENDING_CATEGORY_SIGNAL = 'Money received under a spending category.';
/**
 * Cuts only the narrative that is handed back; the rules read the full text.
 */
const LONGEST_NARRATIVE = 300;

/**
 * The default in the pattern fills a missing second type with the first, so ['dividend'] yields
 * 'dividend' for money in and out.
 */
function typeFor([moneyIn, moneyOut = moneyIn]: ByDirection, isIn: boolean): VatType {
  return isIn ? moneyIn : moneyOut;
}

/**
 * A rule outside the table, such as 'internal' or 'own-bank', gives null, so it never puts the
 * counterparty on the own-funds list.
 */
export function ownFundsKind(kind: string | null | undefined, isIn: boolean): VatType | null {
  return isKeyOf(kind, OWN_FUNDS_TYPES) ? typeFor(OWN_FUNDS_TYPES[kind], isIn) : null;
}

function verdict(type: VatType, confidence: Confidence, source: Verdict['source'], ...signals: string[]): Verdict {
  return { type, confidence, source, signals };
}

/**
 * A person is whoever is named without a legal form. An unknown counterparty is not taken for one,
 * so callers decide separately what a missing name means.
 */
function isPerson(counterparty: string | null): boolean {
  return counterparty !== null && !words.LEGAL_FORM.test(counterparty);
}

/**
 * Runs first, so a person's choice stands even against a neutral direction or a linked document.
 * For intra_group the scope and reason are fixed here instead of coming from the type's defaults.
 */
function byPerson({ override }: Row): Verdict | null {
  if (!override) return null;
  const signal = joinPresent([`Set by ${override.by || 'a person'}`, override.reason], ': ');
  const said = verdict(override.type, 'certain', 'override', signal);
  return override.type === 'intra_group' ? { ...said, scope: 'outside', reason: GROUP_FUNDING } : said;
}

/**
 * Uses marks from the bank, matched transfers and payroll, not free wording, except to tell
 * interest from a fee. An 'inter-company' pair is not handled here: it waits for byRelation, after
 * the documents have been read.
 */
function byStructure({
  direction,
  pair,
  compliance,
  category,
  categorySource,
  payroll,
  txn,
  text,
}: Row): Verdict | null {
  const structural = (type: VatType, signal: string) => verdict(type, 'certain', 'structural', signal);
  // A category counts here only if its source is structural. 'Banking fees' set by hand leaves
  // this null, and the row can still reach byCategory, where it is 'strong' rather than 'certain'.
  const marked = categorySource === 'structural' ? category : null;
  // Must stay ahead of the other checks: once it has passed, "not in" can be read as "out" by all
  // the later rules.
  if (direction !== 'in' && direction !== 'out') {
    return {
      ...structural('own_transfer', 'No money moved (a neutral row).'),
      reason: 'No money moved: nothing to assess.',
    };
  }
  if (pair === 'own-bank' || compliance?.rule === 'own-bank') {
    return structural('own_transfer', 'Matched with the other side in another bank of the same company.');
  }
  if (marked === 'Internal transfer' || compliance?.rule === 'internal' || txn.sameProfile) {
    return structural('own_transfer', 'The bank marks it as a move between the holder’s own accounts.');
  }
  if (payroll === 'payslip') return verdict('payroll', 'certain', 'payroll', 'Paid by Tolvik Payroll for a payslip.');
  if (payroll === 'settlement') {
    return verdict(
      'payroll_settlement',
      'certain',
      'payroll',
      'Paid by Tolvik Payroll to a payroll provider for a settlement.',
    );
  }
  if (marked === 'Banking fees' || txn.feeName || /FEE/i.test(txn.type ?? '')) {
    // The same mark covers both charges, so the wording decides: a fee row that speaks of interest
    // becomes 'interest', any other 'bank_fee'.
    return structural(words.INTEREST.test(text) ? 'interest' : 'bank_fee', 'The bank’s own charge.');
  }
  if (marked === 'FX') return structural('fx', 'A conversion between the holder’s own currencies.');
  return marked === 'Cash & ATM' ? structural('cash_withdrawal', 'A cash withdrawal.') : null;
}

/**
 * Two facts set the type: whether the company issued a linked document, and which way the money
 * went. A credit note among them explains money that flows backwards; without one, a mismatch is
 * sent to review.
 */
function byDocuments({ documents, isIn, ownFunds }: Row): Verdict | null {
  if (documents.length === 0) return null;
  const kinds = unique(documents.map((document) => document.type.replace('_', ' ')));
  const linked = `${plural(documents.length, 'VAT document')} linked (${kinds.join(', ')}).`;
  // One document issued by the company is enough to treat the whole row as the company's own sale
  // or refund, even if others linked to it are a supplier's.
  const issued = documents.some((document) => document.issuedByCompany);
  const credited = documents.some((document) => document.type === 'credit_note');
  const issuer = documents.find((document) => document.issuedByGroup)?.issuedByGroup;
  // Issued and money in is a sale, issued and money out a refund paid. Not issued and money in is
  // a refund received, not issued and money out a purchase.
  const type = typeFor(issued ? ['sale', 'refund_paid'] : ['refund_received', 'purchase'], isIn);
  // Keeps the type worked out above but lowers the confidence and sets the scope to 'review', so a
  // doubtful link is still shown with its likeliest meaning.
  const doubtful = (signal: string, reason: string): Verdict => ({
    ...verdict(type, 'probable', 'document', linked, signal),
    scope: 'review',
    reason,
  });

  // Has to come before the mismatch check: here issued is false and isIn true, so that check would
  // also apply and ask about the link instead of naming the group company.
  if (!issued && isIn && issuer && !credited) {
    return {
      ...verdict(
        'intra_group',
        'strong',
        'document',
        linked,
        `The invoice was issued by ${issuer}, another company of the group.`,
      ),
      scope: 'outside',
      reason: `Payment of an invoice issued by ${issuer}, received in this company’s account: the sale — and its VAT — is ${issuer}’s; here it is money collected for it (to be passed on or settled within the group).`,
    };
  }
  // With no credit note, issued and isIn must agree. A supplier's invoice with money in gives
  // false against true, and so does not pass.
  if (!credited && issued !== isIn) {
    const invoice = issued ? 'An invoice the company issued' : 'A supplier’s invoice';
    return doubtful(
      'The document’s direction does not match the money’s — check the link.',
      `${invoice} is linked to money ${isIn ? 'received' : 'paid'}: a refund needs a credit note — check the link.`,
    );
  }
  // The document and the list contradict each other here. The types intra_group and own_funds are
  // let through, as they do not name a specific kind of funding that would rule out a supply.
  if (ownFunds && ownFunds.type !== 'intra_group' && ownFunds.type !== 'own_funds') {
    return doubtful(
      `The counterparty is on the own-funds list as ${ownFunds.kind}.`,
      `An invoice is linked, but the counterparty is on the own-funds list as ${ownFunds.kind} — is it a supply or the ${ownFunds.kind}?`,
    );
  }
  return verdict(type, 'strong', 'document', linked);
}

function byOwnFundsList({ ownFunds, text }: Row): Verdict | null {
  if (!ownFunds) return null;
  const { type, kind } = ownFunds;
  const signal =
    kind === 'intra-group'
      ? 'The counterparty account is another company of the group.'
      : `The counterparty is on the own-funds list as ${kind}.`;
  // Interest on a listed loan is split from the principal only when the text speaks of interest
  // and not of a loan. If it names both, the row keeps the loan type of the list.
  if (isOneOf(type, LOAN_TYPES) && words.INTEREST.test(text) && !words.LOAN.test(text)) {
    return verdict('interest', 'strong', 'own-funds-list', signal, 'The payment says interest.');
  }
  return verdict(type, 'certain', type === 'intra_group' ? 'group' : 'own-funds-list', signal);
}

/**
 * A person's own-funds mark gets this general type only when byOwnFundsList found no specific
 * kind, because that rule runs earlier. Wording alone is the weakest of the three and stays
 * 'probable'.
 */
function byRelation({ compliance, pair, text }: Row): Verdict | null {
  if (compliance?.status === 'exempt_own_funds' && compliance.source === 'manual') {
    return verdict('own_funds', 'certain', 'override', 'Marked by a person as own funds.');
  }
  if (pair === 'inter-company') {
    return verdict('intra_group', 'certain', 'group', 'Matched with the other side in another company’s bank.');
  }
  return words.GROUP.test(text)
    ? verdict('intra_group', 'probable', 'words', 'Says intra-company / intercompany.')
    : null;
}

/**
 * Any one of three signs is enough: a known state account, an authority's name or the tax payment
 * model. What the text says then picks the type, customs before VAT, and direction settles the
 * rest: plain money out is tax_payment, plain money in a 'probable' vat_refund.
 */
function byTaxAuthority({ txn, text, isIn }: Row): Verdict | null {
  const stateAccount = words.TAX_ACCOUNTS.has(compactIban(txn.partnerAccount));
  if (!stateAccount && !words.TAX_AUTHORITY.test(text) && !words.TAX_MODEL.test(text)) return null;
  const signal = stateAccount ? 'Paid to the state budget account.' : 'Names a tax authority.';
  if (words.CUSTOMS.test(text)) return verdict('customs', 'strong', 'words', signal);
  if (words.VAT_WORD.test(text)) return verdict(isIn ? 'vat_refund' : 'vat_payment', 'strong', 'words', signal);
  if (!isIn) return verdict('tax_payment', 'strong', 'words', signal);
  return {
    ...verdict('vat_refund', 'probable', 'words', signal),
    reason: 'Money from a tax authority: a tax or VAT refund — not a supply.',
  };
}

/**
 * A text that names both a shareholder and a director gives shareholder_loan, as that test comes
 * first.
 */
function loanTypeOf(text: string): VatType {
  if (words.SHAREHOLDER.test(text)) return 'shareholder_loan';
  return words.DIRECTOR.test(text) ? 'director_loan' : 'loan';
}

/** A shop's name tells nothing of the purpose: "Pret A Manger" lends no money, and "Café de la Place" is no "place", or salary. */
function purposeOf({ text, txn: { merchant } }: Row): string {
  // With a merchant the whole text comes back in lower case, so patterns tested on it must match
  // lower case. The space left in place of the name keeps the words on either side from joining.
  return merchant ? text.toLowerCase().replaceAll(merchant.toLowerCase(), ' ') : text;
}

/**
 * The order of the tests decides between words that occur together: "loan" and "interest" in one
 * purpose give a loan, "dividend" and "loan" a dividend. Customs, harbour-master and claim words
 * are sought in the full text, the funding words in the purpose without the shop's name.
 */
function byWordsOfNoSupply(row: Row): Verdict | null {
  const { text, isIn, counterparty, counterpartyIsEmployee, compliance } = row;
  const strong = (type: VatType, signal: string) => verdict(type, 'strong', 'words', signal);
  const probable = (type: VatType, signal: string) => verdict(type, 'probable', 'words', signal);
  if (words.CUSTOMS.test(text)) return strong('customs', 'Names customs.');
  if (!isIn && words.HARBOUR_MASTER.test(text)) return probable('public_fee', 'A harbour-master / authority fee.');

  if (isIn && compliance?.rule === 'charterers-money') return strong('apa', 'Noted as a charterer’s advance.');
  const purpose = purposeOf(row);
  if (words.CAPITAL.test(purpose)) return strong('capital_contribution', 'Says capital.');
  if (words.DIVIDEND.test(purpose)) return strong('dividend', 'Says dividend.');
  if (words.LOAN.test(purpose)) return probable(loanTypeOf(text), 'Says loan.');
  if (words.INTEREST.test(purpose)) return probable('interest', 'Says interest.');
  if (words.APA.test(purpose)) return strong('apa', 'Says APA (charter provisioning allowance).');
  if (words.DEPOSIT.test(purpose)) return probable('deposit', 'Says deposit.');
  // Money in ends here, claim or not, so the payroll tests below see only money going out.
  if (isIn) return words.CLAIM.test(text) ? probable('insurance_claim', 'Says insurance claim / indemnity.') : null;
  // Comes after the funding words, so a dividend or loan paid to an employee is not read as pay.
  if (counterpartyIsEmployee) return strong('payroll', 'Paid to one of the company’s employees.');
  return words.SALARY.test(purpose) && isPerson(counterparty)
    ? probable('payroll', 'Says salary, paid to a person.')
    : null;
}

/**
 * An expense claim means different things by direction: paid out it is a purchase, received it is
 * a refund.
 */
function byWordsOfSupply({ text, isIn }: Row): Verdict | null {
  const expenseClaim = words.EXPENSE_CLAIM.test(text);
  if (expenseClaim && !isIn) {
    return {
      ...verdict('purchase', 'probable', 'words', 'Says reimbursement (expenses repaid).'),
      reason:
        'Expenses someone paid for the company, repaid to them: the receipts of those expenses are the company’s purchases — their VAT is assessed (and deducted) from those receipts.',
    };
  }
  // Wording about VAT blocks the refund reading, so the row passes on to the invoice test and then
  // to its category.
  if ((expenseClaim || words.REFUND.test(text)) && !words.VAT_WORD.test(text)) {
    return verdict(isIn ? 'refund_received' : 'refund_paid', 'probable', 'words', 'Says refund / reimbursement.');
  }
  // False for money out, which then returns null: an invoice number on a payment does not by
  // itself make a sale. The matched text is quoted in the signal.
  const cited = isIn && words.INVOICE_REF.exec(text)?.[0];
  if (!cited) return null;
  return {
    ...verdict('sale', 'probable', 'words', `Cites an invoice (“${cited}”).`),
    reason:
      'Money received against an invoice number: payment for a supply the company made — its issued invoice carries the VAT.',
  };
}

/**
 * Used only once all of RULES have passed. Null is returned for no category, for 'Other' and for
 * money in under 'Payroll & crew', and byDirectionAlone then decides.
 */
function byCategory({ category, categorySource, isIn, counterparty, text }: Row): Verdict | null {
  if (!category || category === 'Other') return null;
  const manual = categorySource === 'manual';
  const filed = (type: VatType, ...signals: string[]) =>
    verdict(type, manual ? 'strong' : 'probable', 'category', ...signals);
  if (isKeyOf(category, CATEGORY_TYPES)) return filed(typeFor(CATEGORY_TYPES[category], isIn));
  if (category === 'Payroll & crew') {
    if (isIn) return null;
    // A missing counterparty counts as payroll here, since a category already points to it;
    // byWordsOfNoSupply, with only the word for salary, demands a named person.
    return !counterparty || isPerson(counterparty)
      ? filed('payroll')
      : filed('purchase', 'Paid to a company: crew services are a supply.');
  }
  if (category === 'Taxes & duties') return verdict(isIn ? 'vat_refund' : 'tax_payment', 'probable', 'category');
  if (category === 'Internal transfer') {
    // A category set by hand is accepted as it is. One from elsewhere keeps the type but goes to
    // review, because byStructure found no mark from the bank.
    const transfer = verdict('own_transfer', 'probable', 'category');
    const reason = 'Taken as an own transfer, but the bank does not mark it as one — confirm, or set what it is.';
    return manual ? transfer : { ...transfer, scope: 'review', reason };
  }
  // Must precede the general rule for money out, which would make a tip passed on to the crew a
  // purchase.
  if (!isIn && category === 'Charter & revenue' && words.GRATUITY.test(text)) {
    return { ...filed('payroll'), reason: 'Guests gave it to the crew: the company is supplied nothing.' };
  }
  if (!isIn) return filed('purchase');
  if (category === 'Charter & revenue') return filed('sale');
  return {
    ...verdict('refund_received', 'probable', 'category', SPENDING_CATEGORY_SIGNAL),
    scope: 'review',
    reason:
      'Money received under a spending category — a supplier’s refund (it needs a credit note) or something else: say which.',
  };
}

/**
 * Never returns null, so every row ends with a verdict.
 */
function byDirectionAlone({ isIn, category }: Row): Verdict {
  if (!isIn) {
    return {
      ...verdict('purchase', 'probable', 'fallback', 'A payment to a third party.'),
      reason:
        'Taken as a payment for goods or services (nothing says otherwise): its VAT is assessed from the supplier’s invoice.',
    };
  }
  return {
    ...verdict('unknown', 'probable', 'fallback'),
    signals: category && category !== 'Other' ? [SPENDING_CATEGORY_SIGNAL] : [],
    reason:
      'Money received whose nature is not known: a sale needs the company’s invoice (and VAT may be due on it); funding needs its agreement — say which.',
  };
}

/**
 * The order is part of the meaning. As byDocuments precedes byOwnFundsList, an invoice linked to a
 * listed lender is put to review instead of being settled as a loan. A rule passes a row on by
 * returning null.
 */
const RULES = [
  byPerson,
  byStructure,
  byDocuments,
  byOwnFundsList,
  byRelation,
  byTaxAuthority,
  byWordsOfNoSupply,
  byWordsOfSupply,
];

function verdictOf(row: Row): Verdict {
  for (const rule of RULES) {
    const found = rule(row);
    if (found) return found;
  }
  const found = byCategory(row) ?? byDirectionAlone(row);
  const setBy = row.categorySource === 'manual' ? 'set by a person' : 'the reader’s';
  // Put first, ahead of the signals that follow from it. Changing the array in place is harmless,
  // as each verdict builds its own. Rows settled by RULES do not get this line.
  if (row.category) found.signals.unshift(`Category “${row.category}” (${setBy}).`);
  return found;
}

/**
 * Takes the bank's own fields first and only then a name found in the narrative. Blank results
 * become null, which isPerson relies on.
 */
function counterpartyOf({ partnerName, merchant, narrative }: TxnFacts): string | null {
  return (partnerName ?? merchant)?.trim() || words.NAMED.exec(narrative?.trim() ?? '')?.[1]?.trim() || null;
}

export function classifyTxnVat(input: TxnVatInput): TxnVatReading {
  const { mcId, transferId, date, amount, currency, direction, txn } = input;
  const isIn = direction === 'in';
  const kind = input.compliance?.rule ?? '';
  const ownFundsType = ownFundsKind(kind, isIn);
  const counterparty = counterpartyOf(txn);
  const { type, scope, confidence, source, reason, signals } = verdictOf({
    ...input,
    isIn,
    text: joinPresent([txn.narrative, txn.reference, txn.typeLabel, txn.partnerName, txn.merchant]),
    counterparty,
    ownFunds: ownFundsType && { type: ownFundsType, kind: kind.replaceAll('_', ' ') },
  });
  // The verdict's own scope and reason win over these defaults, whereas the evidence and the
  // citation depend on the type alone.
  const defaults = TYPE_RULES[type];
  return {
    mcId,
    transferId,
    date,
    amount,
    currency,
    direction,
    counterparty,
    narrative: joinPresent([txn.narrative, txn.reference]).slice(0, LONGEST_NARRATIVE) || null,
    type,
    scope: scope ?? defaults.scope,
    confidence,
    source,
    evidenceNeeded: defaults.evidence ?? null,
    documented: input.documents.length > 0,
    reason: reason ?? defaults.reason,
    cite: defaults.cite ?? null,
    signals,
  };
}
