/** The live line that is shown while the person finishes something in the browser. */
import type { HandoffProgress } from '#core/sign-in/methods/browser-handoff';
import type { Provider } from '#core/sign-in/methods/provider';
import { bridge } from '#pages/kit/bridge';
import { linkButton } from '#pages/kit/button';
import { el } from '#pages/kit/el';
import { repeat, until } from '#pages/kit/lifetime';
import { now } from '#shared/clock';
import { SECOND_MS } from '#shared/days';
import { passkeyHandoffWords, providerHandoffWords } from './sign-in/words';

/**
 * Whoever takes a line must call stop: removing the node alone ends neither the repainting nor the
 * listening. withLine does both.
 */
export interface LiveLine {
  node: HTMLElement;
  stop(): void;
}

interface Handoff {
  /**
   * Returns the function that ends the listening.
   */
  follow(onProgress: (progress: HandoffProgress) => void): () => void;
  /** Null leaves the words as they are. */
  words(progress: HandoffProgress | null, at: number): string | null;
  reopen(): Promise<unknown>;
  cancel(): Promise<unknown>;
}

type Look = 'muted' | 'note';

export function handoffLine(onCancel?: () => void, look: Look = 'muted'): LiveLine {
  return liveLine(look, {
    follow: (onProgress) => bridge.onPasskeyHandoff(onProgress),
    words: passkeyHandoffWords,
    reopen: () => bridge.passkeyReopen(),
    // The callback runs only once the cancelling has succeeded, not at the click.
    cancel: () => bridge.passkeyCancel().then(onCancel),
  });
}

export function providerLine(purpose: Provider): LiveLine {
  return liveLine('note', {
    // Progress for another provider is dropped, so a line for Google does not show what happens
    // with Apple.
    follow: (onProgress) => bridge.onSigninHandoff((progress) => progress.purpose === purpose && onProgress(progress)),
    words: providerHandoffWords,
    reopen: () => bridge.signinProviderReopen(),
    cancel: () => bridge.signinProviderCancel(),
  });
}

/** Shows a line in a slot for as long as a call takes. */
export async function withLine<Answer>(
  slot: HTMLElement,
  line: LiveLine | null,
  call: Promise<Answer>,
): Promise<Answer> {
  if (line) slot.replaceChildren(line.node);
  try {
    // The await is needed: returning the bare promise would run the finally block at once and take
    // the line away while the call is still going on.
    return await call;
  } finally {
    line?.stop();
    line?.node.remove();
  }
}

/**
 * Builds the line from what differs between the two kinds of handoff. It repaints when progress
 * arrives and every second, because the words also depend on the time.
 */
function liveLine(look: Look, handoff: Handoff): LiveLine {
  const life = new AbortController();
  const words = el('div');
  const reopen = el('span', {}, linkButton('Open the page again', handoff.reopen), ' · ');
  const actions = el('div', {}, reopen, linkButton('Cancel', handoff.cancel));
  let latest: HandoffProgress | null = null;

  const paint = () => {
    words.textContent = handoff.words(latest, now()) ?? words.textContent;
    // There is no page to open again before progress has brought its address. The separator sits
    // in the same span and hides with the link.
    reopen.hidden = !latest?.url;
  };
  const hear = (progress: HandoffProgress) => {
    latest = progress;
    paint();
  };
  // Ties the end of the listening to the same signal as the repeating, so one abort stops both.
  until(life.signal, handoff.follow(hear));
  repeat(life.signal, SECOND_MS, paint);
  // Gives the line its first words before any progress has arrived.
  paint();
  const node = el('div', { class: 'tca-handoff', 'data-look': look, role: 'status' }, words, actions);
  return { node, stop: () => life.abort() };
}
