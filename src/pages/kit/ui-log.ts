import { now } from '#shared/clock';
import { MINUTE_MS } from '#shared/days';
import { bridge } from './bridge';

const MAX_KEYS = 200;
const MAX_LENGTH = 300;

/** When each line was last sent. */
const said = new Map<string, number>();

/** Writes a warning to the core's log; the same line at most once a minute. Tags are lower-case words. */
export function uiLog(tag: string, message: string, company?: number | null): void {
  const key = [tag, company ?? '', message].join('|');
  const last = said.get(key);
  if (last !== undefined && now() - last < MINUTE_MS) return;
  said.set(key, now());
  if (said.size > MAX_KEYS) said.clear();
  try {
    bridge.rendererLog('warn', tag, message.slice(0, MAX_LENGTH), company ?? undefined);
  } catch {
    // There is nowhere left to report that the log cannot be reached.
  }
}
