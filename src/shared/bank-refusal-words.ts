/** The words of the sheet that says why a bank was not added. They name no password or token. */
import { SERVICE_NAME } from './addresses';
import { joinPresent, joinWords } from './text';
import { isPresent } from './values';

/**
 * The title and the body both leave mismatch to their default branch. A kind added here without
 * its own case there would therefore read as a mismatch, and couldNotCheck would count it as
 * unanswered until it is listed in ANSWERED.
 */
export type BankRefusalKind =
  'offline' | 'unreachable' | 'unread' | 'other_company' | 'review' | 'unchecked' | 'mismatch';

/** A bank account that the ownership check refused, or could not check. */
export type BankRefusal = {
  kind: BankRefusalKind;
  /** The network service's reason codes. */
  reasons: string[];
  bankName: string;
  /**
   * Goes into the support details in brackets after the bank's name, as in "Wise (wise)".
   */
  bankKind: string;
  /** As the bank gave it. */
  holder: { name: string | null; registrationNumber: string | null };
  /** As the network service holds it. */
  company: { name: string; legalName: string | null; registrationNumber: string | null };
  /**
   * Null or empty shows as a dash in the support details.
   */
  companyUid: string | null;
  supportEmail: string;
  /** The time of the check. */
  at: string;
};

/**
 * Phrases rather than sentences, without a capital or full stop, because reviewLine joins them
 * after "That is because". Four of the codes also have a full sentence in MISMATCH_LINES, so a
 * change of wording concerns both places.
 */
const REASON_WORDS = new Map([
  ['ambiguous_name', `another company on ${SERVICE_NAME} has the same name`],
  ['partial_name', 'the bank gives the holder a longer name than the company’s'],
  ['conflict', 'the bank’s details point to more than one company'],
  ['no_evidence', 'the bank gave nothing to compare'],
  ['other_entity', 'the bank’s details are another holder’s'],
  ['name', 'the holder’s name is not the company’s'],
  ['registration', 'the registration number is not the company’s'],
  ['stored_holder', 'it is not the holder already kept for this bank connection'],
  ['other_company', 'the account is already connected to another company'],
]);

/** The most telling first. Each ends in a blank, so that the next sentence follows directly. */
const MISMATCH_LINES = [
  ['registration', 'The registration number is not the company’s. '],
  ['name', 'The holder’s name is not the company’s. '],
  ['stored_holder', 'It is not the holder already kept for this bank connection. '],
  ['other_entity', 'The bank’s details are another holder’s. '],
] as const;

/**
 * A null or empty number comes back as it is, without the label, so that joinPresent leaves it
 * out. "C 2" becomes "registration C 2".
 */
const registration = (number: string | null) => number && `registration ${number}`;

/**
 * The kinds that rest on a verdict. The wide element type lets includes take any kind, not just
 * these three.
 */
const ANSWERED: readonly BankRefusalKind[] = ['mismatch', 'other_company', 'review'];

/** Whether there is no verdict of the network service yet, so that the same login is worth another try. */
export function couldNotCheck(kind: BankRefusalKind): boolean {
  // Works by exclusion: offline, unreachable, unread and unchecked give true.
  return !ANSWERED.includes(kind);
}

/**
 * Null for a code that has no phrase here, which reviewLine then filters out.
 */
export function reasonWords(reason: string): string | null {
  return REASON_WORDS.get(reason) ?? null;
}

/**
 * The order of MISMATCH_LINES decides, not the order of the reasons passed in: for name and
 * registration, in either order, the answer is the registration sentence. Where no code matches it
 * is an empty text, which vanishes when the body is joined.
 */
export function reasonLine(reasons: readonly string[]): string {
  return MISMATCH_LINES.find(([reason]) => reasons.includes(reason))?.[1] ?? '';
}

/** Why the account waits for review: one sentence that ends in a blank, or nothing. */
export function reviewLine(reasons: readonly string[]): string {
  // The set drops repeated codes before the lookup, so no phrase is said twice. Codes without a
  // phrase fall out afterwards, so no_evidence with an unknown code leaves one phrase.
  const phrases = [...new Set(reasons)].map(reasonWords).filter(isPresent);
  // Counts the phrases and not the reasons: a list of nothing but unknown codes must not leave a
  // bare "That is because".
  return phrases.length > 0 ? `That is because ${joinWords(phrases)}. ` : '';
}

/**
 * Uses the company's short name throughout; the legal name appears in the mismatch body and in the
 * support details.
 */
export function refusalTitle({ kind, bankName, holder, company }: BankRefusal): string {
  switch (kind) {
    case 'offline':
      return `Connect to the internet to add this bank to ${company.name}`;
    case 'unreachable':
      return 'Tolvik could not check this bank just now';
    case 'unread':
      return `${bankName} did not answer, so Tolvik could not check this account`;
    case 'other_company':
      return 'This bank account is already connected to another company';
    case 'review':
      return `Waiting for Tolvik to confirm this bank belongs to ${company.name}`;
    case 'unchecked':
      return `Sign in to ${bankName} again so ${SERVICE_NAME} can check whose account this is`;
    // Reached by mismatch, the one kind without a case above.
    default: {
      // Null, empty and blank names all end up falsy here, so the title never says that the
      // account belongs to nobody.
      const holderName = holder.name?.trim();
      // Worded to follow both "This bank account" and "it", so the two titles share one ending.
      const refused = `can’t be added to ${company.name} on ${SERVICE_NAME}`;
      if (!holderName) return `This bank account ${refused}`;
      return `This bank account belongs to ${holderName}, not ${company.name} — it ${refused}`;
    }
  }
}

export function refusalBody(refusal: BankRefusal): string {
  const { kind, reasons, company, supportEmail } = refusal;
  // Shared by the unreachable and unread cases, where the same attempt may succeed later.
  const tryAgain = `Try again in a moment; if it keeps happening, write to ${supportEmail}.`;
  switch (kind) {
    case 'offline':
      return `Tolvik checks that a bank account belongs to the company before it is added, and that needs ${SERVICE_NAME}. Nothing was signed in and nothing was kept. Connect to the internet and press Connect again.`;
    case 'unreachable':
      return `${SERVICE_NAME} did not answer the check, so the bank was not added and nothing from it was kept. ${tryAgain}`;
    case 'unread':
      return `Tolvik checks that a bank account belongs to ${company.name} from the bank’s first answer after the sign-in, and that answer did not come. The bank was not added and nothing from it was kept. ${tryAgain}`;
    case 'other_company':
      return `Only Tolvik can move it — write to ${supportEmail}. Nothing from this account was kept.`;
    case 'review':
      // No blank stands between reviewLine and the next word, because its sentence brings its own
      // and an empty answer needs none.
      return `Tolvik needs to confirm this bank account belongs to ${company.name} before its data is added. ${reviewLine(reasons)}Tolvik has been told — nothing from this account goes to ${company.name} until then. Write to ${supportEmail} if it is urgent.`;
    case 'unchecked':
      return `${SERVICE_NAME} has not checked whose bank account this is yet, so nothing from it was sent to ${company.name}. Sign in to the bank again and Tolvik checks it from the bank’s first answer. If it keeps happening, write to ${supportEmail}.`;
    default:
      return mismatchBody(refusal);
  }
}

/**
 * The parts are joined with nothing between them, so each one except the last must end in a blank.
 * A part that is empty then leaves no double space.
 */
function mismatchBody({ holder, company, reasons }: BankRefusal): string {
  // Empty when the bank gave neither name nor number, which drops the sentence about the holder
  // below.
  const atBank = joinPresent([holder.name?.trim(), registration(holder.registrationNumber)]);
  // An empty legal name falls back to the short name as well, which a test for null alone would
  // not do.
  const onNetwork = joinPresent([company.legalName || company.name, registration(company.registrationNumber)]);
  return [
    atBank && `The bank says its holder is ${atBank}. `,
    `${company.name} on ${SERVICE_NAME} is ${onNetwork}. `,
    reasonLine(reasons),
    'Tolvik only adds a bank to the company that holds it, so nothing from this account was kept.',
  ].join('');
}

/** What to do about a mismatch. No other kind has steps. */
export function refusalSteps({ kind, company }: BankRefusal): string[] {
  if (kind !== 'mismatch') return [];
  return [
    `Sign in with the bank login that belongs to ${company.name}.`,
    `If you should have access, ask an Owner or Manager of ${company.name} to add you (People) — their bank login may already be on ${SERVICE_NAME}.`,
    'If the company’s name or registration number here is out of date, an Owner or Manager corrects it in the company card, under Identity. Then try again.',
  ];
}

/** Six lines that the person can send to support as they are. */
export function refusalDetails({
  kind,
  reasons,
  bankName,
  bankKind,
  holder,
  company,
  companyUid,
  at,
}: BankRefusal): string {
  // Falsy when there is no legal name or it equals the short one, so joinPresent skips it. Aurelia
  // with the legal name Aurelia Ltd gives both; Aurelia twice gives one.
  const legalName = company.legalName && company.legalName !== company.name && `legal name ${company.legalName}`;
  // Missing values become dashes instead of vanishing, which keeps the number and order of lines
  // fixed. The reasons stay as raw codes here, so even a code without words reaches support.
  return [
    `Bank: ${bankName} (${bankKind})`,
    `Holder as the bank gave it: ${joinPresent([holder.name || '—', registration(holder.registrationNumber)])}`,
    `Company: ${joinPresent([company.name, legalName, registration(company.registrationNumber)])}`,
    `Company UID: ${companyUid || '—'}`,
    `Result: ${kind}${reasons.length > 0 ? ` (${reasons.join(', ')})` : ''}`,
    `Time: ${at}`,
  ].join('\n');
}
