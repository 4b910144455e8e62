/** Log lines sent by the pages: checked, cleaned of personal data and limited in rate. */

import { perRun } from '#core/base/lifecycle';
import { log } from '#core/base/log';
import { now } from '#shared/clock';
import { MINUTE_MS } from '#shared/days';
import { clip } from '#shared/text';
import { isPositiveInteger } from '#shared/values';

const TAG = /^[a-z][a-z0-9-]{1,31}$/;
const EMAIL_LOCAL_PART = /(?<![\p{L}\p{N}._%+'-])[\p{L}\p{N}._%+'-]+(?=@[\p{L}\p{N}-]+\.[\p{L}\p{N}])/gu;
const LINES_PER_TAG = 6;
const MAX_MESSAGE_LENGTH = 160;

type Verdict = 'ok' | 'first-drop' | 'drop';

const gate = perRun(() => createRateLimiter());

export function rendererLog(level: unknown, tag: unknown, message: unknown, mcId?: unknown): void {
  const line = rendererLogLine(tag, message, mcId);
  if (line === null) return;
  // Only a line that passed the checks reaches the limiter, so refused lines use up none of the
  // allowance.
  const verdict = gate()(String(tag));
  if (verdict === 'ok') log[level === 'warn' ? 'warn' : 'info'](line);
  if (verdict === 'first-drop') log.info(`[ui] [${tag}] more lines this minute — not written`);
}

/** Null when the line is refused. */
export function rendererLogLine(tag: unknown, message: unknown, mcId?: unknown): string | null {
  if (typeof tag !== 'string' || !TAG.test(tag) || typeof message !== 'string') return null;
  // Cleaning comes before clipping, because a cut through an address or a long number could leave
  // a piece that the patterns no longer match.
  const cleaned = clean(message);
  if (!cleaned) return null;
  const client = isPositiveInteger(mcId) ? `mc=${mcId}: ` : '';
  return `[ui] [${tag}] ${client}${clip(cleaned, MAX_MESSAGE_LENGTH)}`;
}

/** Answers "first-drop" once for each tag and minute, so that the log can say that lines are missing. */
export function createRateLimiter({ inAll = 30 } = {}): (tag: string) => Verdict {
  const newWindow = () => ({ start: now(), total: 0, byTag: new Map<string, number>(), told: new Set<string>() });
  let current = newWindow();
  return (tag) => {
    // The window is fixed, not sliding: the first call a minute or more after its start replaces
    // all counts at once.
    if (now() - current.start >= MINUTE_MS) current = newWindow();
    const accepted = current.byTag.get(tag) ?? 0;
    if (accepted < LINES_PER_TAG && current.total < inAll) {
      current.byTag.set(tag, accepted + 1);
      current.total += 1;
      return 'ok';
    }
    if (current.told.has(tag)) return 'drop';
    current.told.add(tag);
    return 'first-drop';
  };
}

/**
 * Line breaks become spaces first, which keeps an entry on one line. Runs of nine or more digits
 * keep two at each end, so 1234567890 becomes 12…90. Spaces are collapsed last, since the earlier
 * steps can leave several together.
 */
function clean(message: string): string {
  return message
    .replace(/[\r\n\t]+/g, ' ')
    .replace(EMAIL_LOCAL_PART, '***')
    .replace(/(https?:\/\/[^\s?#]*)[?#]\S*/gi, '$1?…')
    .replace(/\d{9,}/g, (digits) => `${digits.slice(0, 2)}…${digits.slice(-2)}`)
    .replace(/ {2,}/g, ' ')
    .trim();
}
