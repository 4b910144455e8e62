/** What a change that the service refused was, and why it was refused. */
import type { RefusedEntry } from '#core/sync/status/record';
import { SERVICE_NAME } from '#shared/addresses';
import { joinPresent } from '#shared/text';
import { isKeyOf } from '#shared/values';

/**
 * The keys are the type strings exactly as a refused entry carries them, so a renamed type needs
 * its key renamed too. Several types may share a phrase, as `rec.beneficiary` and
 * `saved_beneficiaries` both read “A payee”. Each phrase opens the title that `refusedTitle`
 * builds, so it starts with a capital and has no full stop. The table is left without a wider
 * type, so that `isKeyOf` can narrow to the keys it really has.
 */
const CHANGE_WORDS = {
  entity: 'The company’s details',
  person: 'A person’s details',
  device: 'A device',
  bank: 'A bank connection',
  account: 'A bank account',
  card: 'A card',
  txn: 'A bank line’s note',
  doc: 'A document',
  stmt: 'A statement',
  pay: 'A payment',
  'rec.note': 'A note',
  'rec.category': 'A category',
  'rec.approval': 'An approval',
  'rec.link': 'A document link',
  'rec.vat_decision': 'A VAT decision',
  'rec.supplier_rule': 'A supplier rule',
  'rec.budget': 'A budget',
  'rec.expense': 'An expense',
  'rec.crew_profile': 'A crew profile',
  'rec.crew_certificate': 'A crew certificate',
  'rec.account_profile': 'The company’s kind',
  'rec.relation': 'An ownership or management link',
  'rec.vessel_particulars': 'The yacht’s particulars',
  'rec.asset': 'An asset',
  'rec.dashboard_layout': 'A home layout',
  'rec.upload': 'A file sent to the operator',
  'rec.payroll_run': 'A payroll run',
  'rec.payroll_person': 'A payroll person',
  'rec.beneficiary': 'A payee',
  'rec.company_rules': 'The company’s rules',
  'rec.membership': 'A team member',
  vessel: 'The yacht',
  'vessel.position': 'A position of the yacht',
  'lookup.vies': 'A VAT number check',
  'lookup.place': 'A place name',
  'ai.read': 'An AI reading',
  bill: 'A bill in To Pay',
  'cash.box': 'A cash box',
  'cash.move': 'A cash book entry',
  'cash.count': 'A cash count',
  'rec.payreq': 'A payment request',
  'rec.budget_line': 'A budget line',
  'rec.budget_version': 'A budget version',
  'rec.budget_move': 'A budget move',
  'rec.period': 'A trip or charter',
  'apa.charter': 'A charter’s APA',
  'apa.statement': 'An APA statement',
  'rec.alloc': 'Where money lands in the budget',
  'rec.reserve': 'The refit and survey reserve',
  'rec.cashcall': 'A cash call',
  'rec.assumptions': 'A set of fleet assumptions',
  'rec.equipment': 'A piece of equipment',
  'rec.meter': 'An hour-meter reading',
  'rec.maint': 'A maintenance job',
  'prov.item': 'A catalogue item',
  'prov.location': 'A stores place',
  'prov.supplier': 'A supplier',
  'prov.order': 'An order',
  'prov.quote': 'A quote',
  'prov.receipt': 'A delivery received',
  'prov.move': 'A stock movement',
  'prov.count': 'A stock count',
  'prov.prefs': 'A guest preference sheet',
  'prov.allergens': 'A trip’s allergies',
  'doc.figures': 'A document’s figures',
  company_settings: 'The company’s accountant',
  company_profile: 'The company’s details',
  company_documents: 'A company paper',
  own_counterparties: 'An own account',
  saved_beneficiaries: 'A payee',
  vat_profiles: 'The VAT profile',
  vat_txn_overrides: 'A payment’s VAT',
  vat_doc_overrides: 'A document’s VAT',
  payroll_employees: 'An employee',
  payroll_providers: 'A payroll company',
  payroll_contracts: 'An employment contract',
  payroll_pay_items: 'A pay item',
  payroll_payslips: 'A payslip',
  payroll_certificates: 'A crew certificate',
};

/**
 * Keyed by the refusal code of the entry. Each sentence is shown alone in place of the service's
 * own error text, so it has to hold both the cause and what becomes of the change or what to do
 * next. A code that is not listed gives undefined when the code runs, whatever the declared type
 * says, and `refusedReason` relies on that to go on to its next choice.
 */
const REFUSAL_WORDS: Record<number, string> = {
  2096: `${SERVICE_NAME} asks for your authenticator code first — nothing is lost`,
  2170: 'This Mac’s signature did not match the change — sign in to Tolvik again, then send it again',
  2171: 'This Mac’s signature was not recognised — sign in to Tolvik again, then send it again',
  2172: `${SERVICE_NAME} does not know this Mac yet — sign in to Tolvik again, then send it again`,
  2173: 'Changed on another device meanwhile — this Mac shows that version now; send yours again over it, or let it go',
  2174: `${SERVICE_NAME} already holds another version of this — nothing is lost`,
  2175: `${SERVICE_NAME} already has a later step of this — the later one is kept`,
  2176: 'Only the Mac connected to the bank can share this',
  2177: 'Too large to share — it stays on this Mac',
  2178: 'Too much to send at once — send it again',
  2179: 'Your role in this company does not allow this — ask a manager',
  2180: `${SERVICE_NAME} does not take this kind of change yet — nothing is lost`,
  2181: `${SERVICE_NAME} knows newer kinds of change — update the app; nothing is lost`,
  2288: 'An AI reading Tolvik could not share yet — nothing is lost',
};

/**
 * The key check comes before the lookup, so a type that has no entry here reads “A change” instead
 * of undefined.
 */
export function changeWords(type: string): string {
  return isKeyOf(type, CHANGE_WORDS) ? CHANGE_WORDS[type] : 'A change';
}

/**
 * Goes from the general to the particular: the kind of change, its name, then the company. A
 * missing name or company is dropped by `joinPresent`, and because `changeWords` gives some phrase
 * for any type, the title is not left empty.
 */
export function refusedTitle({ type, name, company }: Pick<RefusedEntry, 'type' | 'name' | 'company'>): string {
  return joinPresent([changeWords(type), name, company]);
}

/**
 * Takes the first answer that is not empty: the sentence for the code, then the service's own
 * error without its outer spaces, then the general words. Code 2177 gives “Too large to share…”
 * even when an error text came with it. An unlisted code with the error “ quota ” gives “quota”,
 * and an error of spaces alone trims to nothing and so ends in the general words.
 */
export function refusedReason({ code, error }: Pick<RefusedEntry, 'code' | 'error'>): string {
  return (code && REFUSAL_WORDS[code]) || error?.trim() || `${SERVICE_NAME} did not accept it`;
}
