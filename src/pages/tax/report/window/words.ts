/** What the report says about recalculating and about reading documents again. */
import type { ReaderState } from '#core/ai-jobs/background-reader';
import type { RereadReport } from '#core/ai-jobs/reread/report';
import type { LongRereadResult, RereadResult, RereadStatus } from '#core/ai-jobs/reread/run';
import { capitalize, joinPresent, plural, pluralWord } from '#shared/text';
import { verdictWords } from '#shared/verdict-words';
import { dollars } from '#shared/written-money';
import { DASH, money } from '../../words';

/**
 * Shapes the wording only: `rereadRun` is sent no size, so this has to match what one run reads.
 * The two questions below write 60 out and must change with it.
 */
const BATCH_SIZE = 60;
/**
 * In units of the currency. Smaller differences, such as rounding noise, do not count as a change.
 */
const SMALLEST_CHANGE = 0.005;

/**
 * Both the label a run starts with and the words of its phase, so the text stays the same until
 * counts arrive.
 */
export const READING_AGAIN = 'Reading documents again';

const PHASES: Record<string, string> = {
  parsing: 'Parsing invoices',
  errors: 'Double-checking',
  checking: 'Fiscal check',
  computing: 'Computing…',
  reading: READING_AGAIN,
  done: 'Done',
};

/**
 * The record's type demands an entry for each `why`, so a new ending does not compile until it has
 * words. Null adds nothing to the outcome.
 */
const ENDINGS: Record<LongRereadResult['why'], string | null> = {
  done: null,
  stopped: 'stopped',
  cap: 'stopped at the spend cap',
  failures: 'stopped — more than 1 in 5 of a batch could not be read; open What changed and check before going on',
  'no-progress': 'stopped — nothing more could be read',
  busy: 'already reading',
};

export function progressWords(phase: string, current: number, total: number): string {
  // Gives “Reading documents again — 12 of 60” once a total is known. A phase without an entry is
  // shown under its raw name.
  return phase === 'reading' && total > 0 ? `${READING_AGAIN} — ${current} of ${total}` : (PHASES[phase] ?? phase);
}

export function recalculationWords(left: number): { label: string; hint: string } {
  return left > 0
    ? { label: `Continue — ${left} left`, hint: 'Stops at a batch limit to pace API usage — continue to keep going.' }
    : { label: 'Recalculate', hint: 'Runs the fiscal-invoice check + claimable VAT for this company.' };
}

/**
 * A label that is left out hides its button.
 */
interface RereadOffer {
  note: string;
  /** The labels of the buttons that read one batch, and all that is left. */
  next?: string;
  rest?: string;
}

function trailingSentences({ unreadable, older }: RereadStatus): string {
  // Each sentence brings its own leading space and the separator is empty, so the result can
  // follow a note directly or be nothing at all.
  return joinPresent(
    [
      unreadable > 0 && ` ${unreadable} could not be read (their earlier reading stays — open them to check).`,
      older > 0 &&
        ` ${older} ${pluralWord(older, 'was', 'were')} read by an earlier reader — marked “Older reading”; open one and press Read again, or Settings › Documents & AI › Re-check everything.`,
    ],
    '',
  );
}

function backgroundNote(
  { remaining, total }: RereadStatus,
  { spentUsd, capUsd, note, pausedUntil }: ReaderState,
): string {
  // The reader's own note goes before the pause; the pause is mentioned only when there is none.
  const standing = note ? ` ${capitalize(note)}.` : pausedUntil ? ' Paused for an hour.' : '';
  return `Reading in the background — ${remaining} of ${total} documents left here; ${dollars(spentUsd)} of ${dollars(capUsd)} this month.${standing}`;
}

function finishedNote({ read, total, unreadable, older, spentUsd }: RereadStatus): string {
  // Unreadable documents rule out “Every document”: with 60 read and 2 unreadable it says “60 of
  // 190”.
  const count = unreadable > 0 ? `${read} of ${total}` : `Every document (${total})`;
  // The current reader is not credited when some documents come from an earlier one, as the
  // trailing sentence then says.
  return `${count} read${older > 0 ? '' : ' by the current reader'}${spentUsd > 0 ? ` — ${dollars(spentUsd)} of AI reading` : ''}.`;
}

interface CompanyReader extends ReaderState {
  /** What the company's switch says; none when it cannot be switched. */
  toggle?: string;
}

/** The reader as it stands for one company, which may have it off while another has it on. */
export function readerOf(state: ReaderState, isOfCompany: (mcId: number) => boolean): CompanyReader {
  // The first match counts. Without one the shared state is returned as it is, with no `toggle`,
  // so the switch stays hidden.
  const company = state.companies.find(({ mcId }) => isOfCompany(mcId));
  if (!company) return state;
  const { auto, lockedByTolvik } = company;
  // The company's own `auto` replaces the shared one, and everything else, such as the month's
  // spending, stays shared. A locked company gets no switch.
  return { ...state, auto, toggle: lockedByTolvik ? undefined : auto ? 'Pause reading' : 'Read automatically' };
}

/**
 * The first case that fits wins: nothing left, read in the background, nothing read yet, partly
 * read. The background case has to come before the last two, or buttons would be offered for
 * documents that are being read anyway.
 */
export function rereadOffer(status: RereadStatus, reader: ReaderState | null): RereadOffer {
  const { remaining, total, read, measured, spentUsd } = status;
  const trailing = trailingSentences(status);
  const estimate = dollars(status.estimateUsd);
  if (remaining <= 0) return { note: finishedNote(status) + trailing };
  if (reader?.auto) return { note: backgroundNote(status, reader) + trailing };
  // Before the pilot a single button is offered, since `runReread` would turn either one into the
  // pilot.
  if (read === 0) {
    return {
      note: `${plural(remaining, 'document was', 'documents were')} read by the older reader — read ${pluralWord(remaining, 'it', 'them')} again for exact VAT checks and categories (≈ ${estimate} of AI reading, ${plural(Math.ceil(remaining / BATCH_SIZE), 'batch', 'batches')} of ${BATCH_SIZE}).`,
      next: `Read ${remaining} again`,
    };
  }
  const basis = measured ? ` at what the first ${read} cost (${dollars(spentUsd)})` : '';
  // 130 remaining give “Next 60” and “Read the rest — 130”. 45 give “Next 45” alone, because that
  // batch already takes them all.
  return {
    note: `${remaining} of ${total} documents still to read again — ≈ ${estimate}${basis}.${trailing}`,
    next: `Next ${Math.min(BATCH_SIZE, remaining)}`,
    rest: remaining > BATCH_SIZE ? `Read the rest — ${remaining}` : undefined,
  };
}

/** A quarter above the estimate and a dollar more, in whole dollars. */
export function spendCap(estimateUsd: number): number {
  // 4.20 becomes 6.25 and then 7. The added dollar leaves room even when the estimate is 0.
  return Math.ceil(estimateUsd * 1.25 + 1);
}

export function pilotQuestion({ remaining, estimateUsd }: RereadStatus) {
  return {
    title: `Read ${plural(remaining, 'document')} again?`,
    message: `Claude reads each document again — about ${dollars(estimateUsd)} of AI reading in all. The first 60 are a pilot: you see what changed and what they cost before anything more is read. What each document said before is kept.`,
    confirmLabel: 'Read the first 60',
  };
}

export function restQuestion({ remaining, estimateUsd, measured, read }: RereadStatus) {
  // `runReread` computes the cap it sends with the same function from the same status, so the
  // figure agreed to is the one that applies.
  const cap = dollars(spendCap(estimateUsd));
  return {
    title: `Read the remaining ${plural(remaining, 'document')}?`,
    message: `About ${dollars(estimateUsd)}${measured ? `, at what the first ${read} cost` : ''}. It reads 60 at a time until done, and stops by itself at ${cap}, or if more than 1 in 5 of a batch cannot be read. Stop at any time.`,
    confirmLabel: `Read the rest — up to ${cap}`,
  };
}

export function rereadOutcome(result: RereadResult | LongRereadResult): string {
  const { read, failed, missing, remaining, stopped } = result;
  // `why` tells a long result from a single batch; only the long one names its cost.
  const long = 'why' in result ? result : null;
  const counts = joinPresent([
    `${read} read again`,
    failed > 0 && `${failed} could not be read`,
    missing > 0 && `${missing} not on this Mac`,
    long && dollars(long.spentUsd),
  ]);
  const ending = long ? ENDINGS[long.why] : stopped && 'stopped';
  // The ending is tied to the counts by a dash, and what is left follows as an item of its own:
  // “50 read again · 2 could not be read — stopped · 9 left”.
  return joinPresent([joinPresent([counts, ending], ' — '), remaining > 0 && `${remaining} left`]);
}

export function verdictMoves(verdicts: RereadReport['verdicts']): string {
  const moves = verdicts.map(({ from, to, count }) =>
    from === to ? `${verdictWords(to)}: ${count} unchanged` : `${verdictChange(from, to)}: ${count}`,
  );
  // The fallback is for an empty list; documents that kept their verdict are still counted as
  // unchanged.
  return joinPresent(moves) || 'Nothing changed.';
}

export function verdictChange(before: string, after: string): string {
  return before === after ? verdictWords(after) : `${verdictWords(before)} → ${verdictWords(after)}`;
}

export function amountChange(before: number | null, after: number | null, currency: string | null): string {
  const shown = (amount: number | null) => (amount === null ? DASH : money(amount, currency));
  // Null means that there is no amount. One null side is a change whatever the other holds, and
  // two are none; only two numbers are measured against the threshold.
  const differs = before === null || after === null ? before !== after : Math.abs(before - after) >= SMALLEST_CHANGE;
  return differs ? `${shown(before)} → ${shown(after)}` : shown(after);
}
