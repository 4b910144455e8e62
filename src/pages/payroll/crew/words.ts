/** How a person stands on the crew's phone app, and how their certificates stand. */
import type { ChipWords } from '#pages/kit/chip';
import { dayWord } from '#pages/kit/format';
import { type CertificateView, type CrewProfile, certLabel, missingDefaults, withoutRenewed } from '#shared/crew';
import { daysBetween, isDay } from '#shared/days';
import { joinPresent, plural } from '#shared/text';

const RENEW_WITHIN_DAYS = 90;
const PENDING_HINT = 'Sent from Mossbinder — counts once a payroll person confirms it';

type Standing = Pick<CrewProfile, 'personUid' | 'linkedAt' | 'invitedAt' | 'invitedEmail' | 'source'>;
type Counted = Pick<CertificateView, 'type' | 'name' | 'status' | 'expiresOn'>;

export function certificateState(expiry: string | null, today: string): ChipWords {
  const day = expiry?.slice(0, 10);
  if (!isDay(day)) return { tone: 'neutral', text: 'No expiry on file' };
  const daysLeft = daysBetween(today, day);
  if (daysLeft < 0) return { tone: 'bad', text: `Expired ${plural(-daysLeft, 'day')} ago` };
  if (daysLeft > RENEW_WITHIN_DAYS) return { tone: 'ok', text: 'Valid' };
  return { tone: 'warn', text: daysLeft === 0 ? 'Expires today' : `Expires in ${plural(daysLeft, 'day')}` };
}

export function certificateChip(
  { status, expiresOn }: Pick<Counted, 'status' | 'expiresOn'>,
  today: string,
): ChipWords {
  if (status === 'pending') return { text: 'To confirm', tone: 'warn', title: PENDING_HINT };
  return status === 'rejected' ? { text: 'Rejected', tone: 'neutral' } : certificateState(expiresOn, today);
}

export function certificateDetail({ type, name, number, issuer }: CertificateView): string {
  return joinPresent([certLabel(type) !== name && certLabel(type), number, issuer]) || '—';
}

export function certificateDates({ issuedOn, expiresOn }: CertificateView): string {
  return joinPresent([issuedOn && `issued ${dayWord(issuedOn)}`, expiresOn && `expires ${dayWord(expiresOn)}`]);
}

export function certSummary(certificates: readonly Counted[], today: string): ChipWords[] {
  const byStatus = Object.groupBy(withoutRenewed(certificates, today), ({ status }) => status);
  const byTone = Object.groupBy(byStatus.confirmed ?? [], ({ expiresOn }) => certificateState(expiresOn, today).tone);
  const missing = missingDefaults(certificates);
  const counted = (words: ChipWords, items: unknown[] = []) =>
    items.length > 0 ? [{ ...words, text: `${items.length} ${words.text}` }] : [];
  return [
    ...counted({ text: 'expired', tone: 'bad' }, byTone.bad),
    ...counted({ text: `within ${RENEW_WITHIN_DAYS} days`, tone: 'warn' }, byTone.warn),
    ...counted({ text: 'valid', tone: 'ok' }, byTone.ok),
    ...counted({ text: 'without expiry', tone: 'neutral' }, byTone.neutral),
    ...counted({ text: 'to confirm', tone: 'warn', title: PENDING_HINT }, byStatus.pending),
    ...counted({ text: 'not on file', tone: 'neutral', title: missing.map(certLabel).join(', ') }, missing),
  ];
}

/** A profile that the service holds names the person, but never since when they are linked. */
export function isOnPhoneApp({ personUid, linkedAt, source }: Standing): boolean {
  return Boolean(personUid && (linkedAt || source === 'network'));
}

export function varnholtChip(person: Standing): ChipWords {
  if (isOnPhoneApp(person)) {
    const title = 'Signed in to Tolvik — their payslips, contract and certificates reach their phone';
    return { text: 'On Mossbinder', tone: 'ok', title };
  }
  if (person.invitedAt) {
    const title = `Invitation sent to ${person.invitedEmail ?? 'their e-mail'} — waiting for their first sign-in`;
    return { text: `Invited · ${dayWord(person.invitedAt)}`, tone: 'warn', title };
  }
  const title = 'Invite them to see their payslips and certificates on their phone';
  return { text: 'Not on Mossbinder', tone: 'neutral', title };
}
