/** A hand-off that the person finishes on the service's page in the system browser. */

import { host } from '#core/base/host';
import { refusal } from '#core/base/refusal';
import type { DeviceKey } from '#core/identity/device-key';
import { type CancelableRefusal, canceled, SIGN_IN_CODES, UNUSABLE_ANSWER } from '#core/identity/sign-in-words';
import type { Answer } from '#core/network/client';
import { sleepUnlessAborted } from '#shared/async';
import { now } from '#shared/clock';
import { SECOND_MS } from '#shared/days';
import { record } from '#shared/values';
import { HANDOFF_MAX_MS, lifeOf, onSite, type Poll, pollHandoff, validCode } from './handoff';

const HANDOFF_POLL_MS = 2 * SECOND_MS;

type EndState = 'done' | 'canceled' | 'failed' | 'denied' | 'expired';

export interface HandoffProgress {
  state: 'starting' | 'waiting' | EndState;
  url: string | null;
  expiresAt: string | null;
  message: string | null;
}

export type HandoffResult = { ok: true; data: unknown } | CancelableRefusal;

/** What tells one kind of hand-off from another. */
export interface HandoffFlow {
  key: DeviceKey;
  /** Asks the service for the hand-off. Null when no answer came. */
  start(): Promise<Answer | null>;
  report(progress: HandoffProgress): void;
  words: {
    offline: string;
    /** The person is known and has yet to choose Allow. */
    confirming: string;
    denied: string;
    elsewhere: string;
    refusedStart(answer: Answer): string;
    refusedPoll(answer: Answer): string;
  };
}

interface Run {
  stop: AbortController;
  url: string | null;
}

interface Ending {
  state: EndState;
  result: HandoffResult;
}

function ending(state: EndState, words: string, code: number | null = null): Ending {
  return { state, result: refusal(words, code) };
}

/** False when the browser could not be asked. */
export function openInBrowser(url: string): Promise<boolean> {
  return host()
    .shell.openExternal(url)
    .then(
      () => true,
      () => false,
    );
}

/** Null while the hand-off goes on. */
function endingOf(poll: Poll, { words }: HandoffFlow): Ending | null {
  switch (poll.outcome) {
    case 'allowed':
      return { state: 'done', result: { ok: true, data: poll.answer.data } };
    case 'refused':
      return ending('denied', words.denied, SIGN_IN_CODES.handoffRefused);
    case 'expired':
      return ending(
        'expired',
        'The browser sign-in expired or was already used — start again.',
        SIGN_IN_CODES.handoffExpired,
      );
    case 'elsewhere':
      return ending('failed', words.elsewhere, SIGN_IN_CODES.otherDevice);
    case 'failed':
      return ending('failed', words.refusedPoll(poll.answer), poll.answer.code);
    default:
      return null;
  }
}

/** Null when the run was canceled. */
async function follow(flow: HandoffFlow, run: Run): Promise<Ending | null> {
  const { signal } = run.stop;
  const answer = await flow.start();
  if (signal.aborted) return null;
  if (!answer) return ending('failed', flow.words.offline);
  if (answer.status !== 200 || !answer.data) return ending('failed', flow.words.refusedStart(answer), answer.code);
  const { code, url, expires_in } = record(answer.data);
  if (!validCode(code) || !onSite(url)) return ending('failed', UNUSABLE_ANSWER);

  run.url = url;
  const deadline = now() + lifeOf(expires_in, HANDOFF_MAX_MS);
  const reportWaiting = (message: string | null) =>
    flow.report({ state: 'waiting', url, expiresAt: new Date(deadline).toISOString(), message });
  reportWaiting(null);
  if (!(await openInBrowser(url))) reportWaiting(`Open this page in your browser: ${url}`);

  let toldToAllow = false;
  while (await sleepUnlessAborted(HANDOFF_POLL_MS, signal)) {
    if (now() >= deadline) {
      return ending(
        'expired',
        'The browser sign-in expired after 5 minutes — start again.',
        SIGN_IN_CODES.handoffExpired,
      );
    }
    const poll = await pollHandoff(code, flow.key);
    if (signal.aborted) break;
    const end = endingOf(poll, flow);
    if (end) return end;
    if (poll.outcome === 'confirming' && !toldToAllow) reportWaiting(flow.words.confirming);
    toldToAllow ||= poll.outcome === 'confirming';
  }
  return null;
}

/** Answers null once the run is canceled, without waiting for a service that does not answer. */
function whenCanceled({ stop }: Run): Promise<null> {
  return new Promise((resolve) => stop.signal.addEventListener('abort', () => resolve(null), { once: true }));
}

/** Holds at most one hand-off: a new one cancels the old. */
export class HandoffSlot {
  #current: Run | null = null;

  /** Answers when the hand-off has ended. */
  async run(flow: HandoffFlow): Promise<HandoffResult> {
    this.cancel();
    const run: Run = { stop: new AbortController(), url: null };
    this.#current = run;
    flow.report({ state: 'starting', url: null, expiresAt: null, message: null });
    const end = await Promise.race([follow(flow, run), whenCanceled(run)]);
    const { state, result }: Ending = end ?? { state: 'canceled', result: canceled() };
    if (this.#current === run) this.#current = null;
    flow.report({ state, url: run.url, expiresAt: null, message: (!result.ok && result.error) || null });
    return result;
  }

  cancel(): void {
    this.#current?.stop.abort();
  }

  /** Whether the page was opened again. */
  async reopen(): Promise<boolean> {
    const url = this.#current?.url;
    return url ? openInBrowser(url) : false;
  }
}
