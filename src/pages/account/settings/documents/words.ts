/*
 * Turns the answers of the AI bridge calls into the sentences that the documents settings show.
 * The functions hold no state and call no bridge; they take an answer and give back text, or an
 * object with the texts of a sheet or a toast. For a re-check they are used in order: the obstacle
 * first, then the question, then the cap that goes with the run, and last the outcome. The
 * remaining functions word the reading set-up, the choice of models and the check of the model
 * list.
 */
import type { BridgeOperations } from '#bridge/page-bridge';
import type { DoorStatus } from '#core/ai/models';
import { SERVICE_NAME } from '#shared/addresses';
import { sumBy } from '#shared/collections';
import { joinPresent } from '#shared/text';
import { counted, dollars, formatCount } from '#shared/written-money';
import { fmtWhen } from '../../times';

export type ReaderState = Awaited<ReturnType<BridgeOperations['readerState']>>;
type OnceStatus = Awaited<ReturnType<BridgeOperations['aiOnceStatus']>>;
type Estimate = Awaited<ReturnType<BridgeOperations['aiRecheckEstimate']>>;
type RecheckResult = Awaited<ReturnType<BridgeOperations['aiRecheckRun']>>;

/**
 * The order counts, since the first pattern that matches gives the reason. "fetch failed: 503"
 * matches both the first and the last pattern and is told as unreachable, not as busy.
 */
const CHECK_FAILURES: [RegExp, string][] = [
  [
    /offline|refused|fetch failed|ENOTFOUND|ECONN|EAI_AGAIN|timed? ?out|unreachable|abort|network/i,
    'Anthropic could not be reached',
  ],
  [/\b40[13]\b|unauthori[sz]ed|forbidden|credential|token|assertion/i, 'Anthropic did not accept the connection'],
  [/\b(429|5\d\d)\b|busy|overload/i, 'Anthropic was busy'],
];

export function readingSetUpWords(federated: boolean, readThisMonth: number): string {
  const connects = federated ? ' Tolvik’s AI connects without a stored key.' : '';
  return `Nothing to type.${connects} This month: ${counted(readThisMonth, 'document')} read.`;
}

/**
 * A part that does not apply is passed as false. With `older` at 0 and `sharing` off, only the
 * count of processed items is left, and `note` follows as a sentence of its own.
 */
export function onceStatusWords({ processed, older, sharing, note }: OnceStatus): string {
  const counts = joinPresent([
    `${counted(processed, 'item')} processed`,
    older > 0 && `${formatCount(older)} an older reading`,
    sharing && `shared through ${SERVICE_NAME}`,
  ]);
  return note ? `${counts}. ${note}.` : `${counts}.`;
}

/** Why a re-check is not even offered; null when it can be. */
export function recheckObstacle({ setUp, count, overCap, capUsd, spentUsd }: Estimate): string | null {
  // Set-up is checked before the count and the count before the cap, so the person reads the most
  // basic obstacle first. An estimate that is not set up and also has a count of 0 gives only the
  // set-up sentence.
  if (!setUp) return 'Reading is set up by Tolvik — ask Tolvik to switch it on.';
  if (count === 0) return 'Nothing has been processed here yet — nothing to check again.';
  if (!overCap) return null;
  return `Tolvik’s monthly cap for this company (${dollars(capUsd ?? 0)}) would be crossed — it has used ${dollars(spentUsd)} so far.`;
}

export function recheckQuestion({ lines, count, usd, capUsd, spentUsd }: Estimate) {
  const parts = lines.map((line) => {
    // Older readings are named only where there are some, so a line without them ends after its
    // price.
    const older = line.older > 0 ? `, ${formatCount(line.older)} an older reading` : '';
    return `${formatCount(line.count)} ${line.words} (about ${dollars(line.usd)}${older})`;
  });
  // Only null means that there is no cap. A cap of 0 is still written out, which a plain
  // truthiness test would hide.
  const cap =
    capUsd === null ? '' : ` Tolvik’s monthly cap for this company: ${dollars(capUsd)}, ${dollars(spentUsd)} used.`;
  return {
    title: 'Re-check everything?',
    message: `${counted(count, 'item')} · about ${dollars(usd)} · one after the other · Stop any time. ${parts.join('; ')}.${cap}`,
    confirmLabel: `Re-check — about ${dollars(usd)}`,
  };
}

/** An estimate is rough, so the run may spend somewhat more before it stops. */
export function recheckCap(estimatedUsd: number): number {
  // Adds 30 percent and half a dollar, then rounds up to whole dollars. An estimate of 10 gives
  // 13.5 and so 14; an estimate of 0 still gives 1.
  return Math.ceil(estimatedUsd * 1.3 + 0.5);
}

/** `cap` is what the person agreed to spend; `over-cap` is the maker's own, before anything ran. */
export function recheckOutcome({ lines, why, spentUsd }: RecheckResult): { message: string; warning?: string } {
  // Counts what was really done over all lines, so a run that ended early reports its true number
  // and not the estimated one.
  const count = sumBy(lines, ({ done }) => done);
  const items = counted(count, 'item');
  switch (why) {
    case 'done':
      return { message: `Checked again: ${items}, ${dollars(spentUsd)}` };
    case 'stopped':
      return { message: `Stopped after ${items}` };
    // Only this case and `over-cap` carry a warning. The message goes into a passing toast, while
    // the warning stays on the card.
    case 'cap':
      return {
        message: `Stopped at the cap after ${items}`,
        warning: `Stopped after ${items}: ${dollars(spentUsd)} is spent, the most that this run may cost.`,
      };
    case 'over-cap':
      return {
        message: 'Tolvik’s cap for this company would be crossed',
        warning: 'Tolvik’s monthly cap for this company would be crossed.',
      };
    case 'busy':
      return { message: 'A re-check is already running' };
    // Catches every reason without a case of its own, so an unfamiliar one still tells how many
    // items were done.
    default:
      return { message: `Stopped: ${items} done` };
  }
}

export function modelSourceWords({
  source,
  updatedBy,
  updatedAt,
}: Pick<DoorStatus, 'source' | 'updatedBy' | 'updatedAt'>): string {
  if (source !== 'tolvik') {
    return 'Tolvik’s built-in choice. When a model is retired or busy, the next in line answers — nothing stops.';
  }
  // The name is left out when it is missing or is just the maker's own in any letter case, which
  // would repeat the sentence's own words. "Anna" becomes " (Anna)".
  const by = updatedBy && updatedBy.toLowerCase() !== 'tolvik' ? ` (${updatedBy})` : '';
  return `${joinPresent([`Models chosen by Tolvik${by}`, fmtWhen(updatedAt)])}. When one is retired or busy, the next in line answers.`;
}

export function modelSwitchWords({ at, label, from, to, why }: DoorStatus['switches'][number]): string {
  return `${fmtWhen(at)} · ${label}: ${to} instead of ${from} — ${why}.`;
}

export function modelsCheckWords({ at, ok, error, models }: DoorStatus['check']): string {
  // Without a time no check has been made yet, so `ok` and `error` are not looked at.
  if (!at) return 'Anthropic’s list of models is checked once a day.';
  if (ok) return `Anthropic’s list of models checked ${fmtWhen(at)} (${models}).`;
  const reason = error ? ` (${modelsCheckReason(error)})` : '';
  return `Anthropic’s list could not be checked ${fmtWhen(at)}${reason} — the last one is kept.`;
}

export function modelsCheckReason(raw: string): string {
  // The raw error text never reaches the person: either a pattern supplies the words or this
  // general sentence does.
  return CHECK_FAILURES.find(([pattern]) => pattern.test(raw))?.[1] ?? 'Anthropic did not answer';
}
