/** How a check and its outcome are put. */
import type { ChipWords } from '#pages/kit/chip';
import { dayWord } from '#pages/kit/format';
import { SERVICE_NAME } from '#shared/addresses';
import type { Officer, ScreeningHit, Verification } from '#shared/company/verification';
import { hasDayShape, localDay } from '#shared/days';
import { joinPresent, plural } from '#shared/text';
import { isKeyOf } from '#shared/values';

export const ASKING = `Asking ${SERVICE_NAME}…`;
export const NOT_SET_UP = `Runs through Didit once Tolvik sets it up on ${SERVICE_NAME}`;
export const WAITING_FOR_SET_UP = 'Waiting for Tolvik to set Didit up';

/**
 * `stateWords` looks a state up here and treats one without an entry as 'waiting', so that entry
 * must stay.
 */
const STATE_CHIP = {
  approved: { text: 'Verified', tone: 'ok' },
  declined: { text: 'Declined', tone: 'warn' },
  expired: { text: 'Link expired', tone: 'neutral' },
  review: { text: 'In review', tone: 'warn' },
  waiting: { text: 'Waiting', tone: 'warn' },
} satisfies Record<string, ChipWords>;

/**
 * There is no entry to fall back on here: for other states `amlWords` shows the status itself.
 */
const AML_CHIP = {
  approved: { text: 'AML: clear', tone: 'ok' },
  review: { text: 'AML: to review', tone: 'warn' },
  declined: { text: 'AML: match', tone: 'bad' },
} satisfies Record<string, ChipWords>;

/** A day, or the local day of a moment. Empty without either; what reads as neither stays as it is. */
export function shortDate(stamp: string | null | undefined): string {
  if (!stamp) return '';
  // `Date.parse` may accept loose text, so a stamp must also begin with four digits and a dash to
  // count as a moment. In Rome, '2026-03-14T23:30:00Z' is then shown as 15 March, the local day.
  const isMoment = !hasDayShape(stamp) && /^\d{4}-/.test(stamp) && !Number.isNaN(Date.parse(stamp));
  return dayWord(isMoment ? localDay(Date.parse(stamp)) : stamp);
}

export function stateWords(check: Verification | null | undefined): ChipWords {
  if (!check) return { text: 'Not verified', tone: 'neutral' };
  const { state, status, decided_at: decidedAt } = check;
  const { text, tone } = STATE_CHIP[isKeyOf(state, STATE_CHIP) ? state : 'waiting'];
  // Only a decision has a day worth naming; for other states this is false and drops out of the
  // text.
  const day = (state === 'approved' || state === 'declined') && shortDate(decidedAt);
  return { text: joinPresent([text, day]), tone, title: status && `Didit: ${status}` };
}

function hitLine({ caption, kinds, match_score: score, review }: ScreeningHit): string {
  const who = joinPresent([caption || '—', kinds && kinds.length > 0 && `(${kinds.join(', ')})`], ' ');
  // The type is tested, not the truth of the value, so a score of 0 is still shown.
  return joinPresent([who, typeof score === 'number' && `match ${Math.round(score)}`, review]);
}

export function amlWords({ state, status, summary, decided_at: at, requested_by: by }: Verification): ChipWords {
  const hits = summary?.hits?.map(hitLine).join('\n') || 'Nothing on the sanctions, PEP and watchlists Didit screens.';
  // The title ends with a line of its own on the screening, which closes up when the day or the
  // person is missing.
  const title = `${hits}\n${joinPresent(['Screened', shortDate(at), by && `by ${by}`], ' ')}`;
  if (isKeyOf(state, AML_CHIP)) return { ...AML_CHIP[state], title };
  return { text: `AML: ${status ?? '—'}`, tone: 'neutral', title };
}

/** Whether a new check would have to be started. */
export function needsNewCheck(check: Verification | null | undefined): boolean {
  // A check that waits or is in review is still running, so it is continued and not started a
  // second time. An unknown state counts as running too.
  return !check || check.state === 'declined' || check.state === 'expired';
}

export function documentWords({ summary }: Verification): string {
  // A country without a document says too little, so the result is then empty.
  return summary?.person?.document ? joinPresent([summary.person.document, summary.person.country]) : '';
}

export function personDetails(check: Verification): string {
  const hits = check.summary?.aml_hits ?? 0;
  // Where the link was sent matters only until the check is approved. The matches are counted in
  // either case, and 0 is left out.
  return joinPresent([
    check.state !== 'approved' && check.sent_to && `link e-mailed to ${check.sent_to}`,
    documentWords(check),
    hits > 0 && `${plural(hits, 'AML match', 'AML matches')} to review`,
  ]);
}

export function shareWords({ share }: Officer): string {
  // A share of 0 is a known share and gives '0%'; only a missing one gives nothing.
  return typeof share === 'number' ? `${share}%` : '';
}

export function checkedPeople(check: Verification | null | undefined): string {
  // People are listed only once the check is approved; before that the list is empty, and so is
  // the sentence.
  const people = (check?.state === 'approved' && check.summary?.people) || [];
  const names = people.map((person) =>
    joinPresent([person.name, person.role && `(${joinPresent([person.role, shareWords(person)], ' ')})`], ' '),
  );
  return names.length > 0 ? `Owners and officers checked: ${names.join(', ')}.` : '';
}
