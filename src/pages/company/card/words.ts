/** What the card says of itself, of a change and of its items. */
import { initialsOf } from '#pages/kit/avatar';
import type { ChipWords } from '#pages/kit/chip';
import { dayWord } from '#pages/kit/format';
import { ago } from '#pages/sync/time-words';
import { SERVICE_NAME } from '#shared/addresses';
import { isPersonalCard } from '#shared/company/card/paths';
import type {
  CardConflict,
  CardConnection,
  CardDocument,
  CardOp,
  CardRegistration,
  CardView,
  CompanyCard,
} from '#shared/company/card/records';
import { daysBetween, isDay, localDay } from '#shared/days';
import { isNamedByDigest } from '#shared/file-names';
import { joinPresent, plural } from '#shared/text';
import { isRecord, records, text } from '#shared/values';

/**
 * The limit itself still warns: 60 days left gives words, 61 gives none.
 */
const SOON_DAYS = 60;
const ACCOUNTS_SHOWN = 4;

export function cardTitle(card: CompanyCard): string {
  return isPersonalCard(card) ? 'Personal card' : 'Company card';
}

export function headWords(card: CompanyCard): { name: string; monogram: string; legalName: string | null } {
  const { display_name: displayName, legal_name: legalName } = card.identity;
  if (isPersonalCard(card)) {
    // An empty display name also falls back, and the monogram is then made from the placeholder.
    const name = displayName || 'Your name';
    return { name, monogram: initialsOf(name), legalName: null };
  }
  const name = displayName || legalName || 'Company';
  // A leading M/Y, S/Y or M/V does not count for the monogram: 'M/Y Aurora' gives 'A'.
  // Destructuring takes a whole code point, and the dot stands in when nothing is left after the
  // prefix.
  const [letter = '·'] = name.replace(/^(M\/Y|S\/Y|M\/V)\s*/i, '');
  // The legal name is passed on only when it adds something; if it already serves as the name, it
  // would be shown twice.
  return { name, monogram: letter.toUpperCase(), legalName: legalName && legalName !== name ? legalName : null };
}

export function verifiedWords(card: CompanyCard): ChipWords | null {
  const { status, source, verified_at: at } = card.verification;
  // Any other status is shown as it stands in a neutral chip, and without a status there is no
  // chip.
  if (status !== 'verified') return status ? { text: `Check: ${status}`, tone: 'neutral' } : null;
  const title = joinPresent(['Verified', source && `by ${source}`, at && `on ${dayWord(at)}`], ' ');
  return { text: isPersonalCard(card) ? 'ID checked' : 'Verified company', tone: 'ok', title };
}

/** How the card stands with the network service. What asks for no attention is neutral. */
export function syncWords({ mode, pending, uid, fetchedAt, card }: CardView): ChipWords {
  // The mode is judged before the count: 'legacy' never mentions pending changes, 'local' words
  // them as waiting on this Mac, and only in the remaining modes are they on their way.
  const changes = plural(pending, 'change');
  if (mode === 'legacy') {
    return {
      text: uid ? 'Saved on this Mac and sent with the company’s sync' : 'On this Mac only (no Tolvik UID yet)',
      tone: 'neutral',
      title: `${SERVICE_NAME} does not have the one company card yet: changes go the way they did before.`,
    };
  }
  if (mode === 'local') {
    return {
      text: pending > 0 ? `${changes} wait on this Mac` : `Not read from ${SERVICE_NAME} yet`,
      tone: 'warn',
      title: `Not read from ${SERVICE_NAME} yet — this is what this Mac holds; it is read again by itself.`,
    };
  }
  if (pending > 0) {
    const title = `Saved on this Mac; sent to ${SERVICE_NAME} as soon as it answers.`;
    return { text: `${changes} on their way`, tone: 'warn', title };
  }
  // A revision of 0 and a missing fetch time are left out.
  const parts = [`Synced with ${SERVICE_NAME}`, fetchedAt && ago(fetchedAt), card.rev > 0 && `rev ${card.rev}`];
  return { text: joinPresent(parts), tone: 'neutral' };
}

export function savedWords({ pending, mode }: Pick<CardView, 'pending' | 'mode'>, isOnline: boolean): string {
  // With nothing pending the answer is the same offline, as no change is left to send.
  if (pending === 0) return 'Saved';
  return mode === 'local' || !isOnline
    ? `Saved on this Mac — it goes to ${SERVICE_NAME} when you’re back online`
    : `Saved — sending to ${SERVICE_NAME}…`;
}

/**
 * The path must begin with what the change addresses: 'addresses.list[a1].country' is about an
 * item change in 'addresses.list', and about a set of 'addresses'. It does not work the other way:
 * a set of 'contact.phone' is not touched by a path 'contact'.
 */
function isAbout(path: string, ops: readonly CardOp[]): boolean {
  return ops.some((op) => path.startsWith(op.kind === 'set' ? op.path : op.list));
}

/** The words of the view's refusal, when that is about one of these changes. */
export function refusalOf({ refusal }: Pick<CardView, 'refusal'>, ops: readonly CardOp[]): string | null {
  return refusal?.paths.some((path) => isAbout(path, ops)) ? refusal.words : null;
}

export function conflictWords({ label }: CardConflict): string {
  return `${label} was changed elsewhere while you edited it`;
}

/** The conflict that one of these changes has met, and so was not saved. Those of `before` are older. */
export function conflictOf(
  { conflicts }: Pick<CardView, 'conflicts'>,
  ops: readonly CardOp[],
  before: readonly CardConflict[],
): CardConflict | undefined {
  // Path and time together identify a conflict, not the object, so one that was read again in a
  // newer view is still recognised as old.
  const isOld = ({ path, at }: CardConflict) => before.some((old) => old.path === path && old.at === at);
  return conflicts.find((conflict) => isAbout(conflict.path, ops) && !isOld(conflict));
}

export function isPending({ pendingPaths }: Pick<CardView, 'pendingPaths'>, path: string): boolean {
  // A pending path marks itself and its parents, not what lies beneath it: 'contact.phone' marks
  // 'contact', but 'contact' does not mark 'contact.phone'. The dot or bracket must follow at
  // once, so that 'contact.phone' does not mark 'cont'.
  return pendingPaths.some((one) => one === path || one.startsWith(`${path}.`) || one.startsWith(`${path}[`));
}

/** One side of a conflict. */
export function valueWords(value: unknown): string {
  const values = isRecord(value) ? Object.values(value) : [value];
  // `typeof null` is 'object' too, so null and nested values become blank alike, while 0 and false
  // keep their text.
  const words = values.map((one) => (typeof one === 'object' ? '' : String(one ?? '')));
  // Blanks are dropped before the cut, so that they use up none of the three places.
  return words.filter(Boolean).slice(0, 3).join(', ') || 'empty';
}

export function expiryWords(day: string | null, at: number): ChipWords | null {
  if (!isDay(day)) return null;
  // Whole calendar days are compared, with `at` turned into its local day first, so the hour plays
  // no part. On 15 June, 14 August is 60 days away and still warns; 15 August is 61 away and does
  // not.
  const left = daysBetween(localDay(at), day);
  if (left < 0) return { text: 'Expired', tone: 'bad' };
  if (left > SOON_DAYS) return null;
  return { text: left === 0 ? 'Expires today' : `Expires in ${plural(left, 'day')}`, tone: 'warn' };
}

export function documentDetails(paper: CardDocument): string {
  const { document_number: number, issue_date: issued, expiry_date: expires, filename } = paper;
  // Each missing part drops out. A filename that is only a digest is left out as well, since it
  // would tell the reader nothing.
  return joinPresent([
    number && `No. ${number}`,
    issued && `issued ${dayWord(issued)}`,
    expires && `expires ${dayWord(expires)}`,
    !isNamedByDigest(filename ?? '') && filename,
  ]);
}

/** "FR FR43884213760". */
export function registrationName({ country, vat_number: vat, tax_number: taxNumber }: CardRegistration): string {
  // The VAT number goes before the tax number, which is used only when the first is missing or
  // empty.
  return joinPresent([country, vat || taxNumber], ' ');
}

export function registrationWords(registration: CardRegistration): { number: string; details: string } {
  const { vat_number: vat, tax_number: taxNumber, valid_from: from, valid_to: to } = registration;
  const taxWords = taxNumber && `Tax no. ${taxNumber}`;
  // One known end is enough for a period: without a start it opens with '…', and without an end it
  // runs to 'now'.
  const validity = (from || to) && `${from ? dayWord(from) : '…'} – ${to ? dayWord(to) : 'now'}`;
  return {
    number: vat ? `VAT ${vat}` : taxWords || 'No number yet',
    details: joinPresent([vat && taxWords, registration.tax_scheme, registration.local_legal_name, validity]),
  };
}

export function connectionDetails({ bank }: CompanyCard, connection: CardConnection): string {
  // Accounts are kept under the uid of their connection, and a connection without one finds its
  // accounts under 'legacy'. An account shows its IBAN, or else its account number.
  const accounts = records(bank?.receiving_accounts[connection.connection_uid ?? 'legacy'])
    .slice(0, ACCOUNTS_SHOWN)
    .map((account) => joinPresent([text(account.iban) || text(account.account_number), text(account.currency)], ' '));
  return joinPresent([connection.holder_name, ...accounts]);
}
