import type { SignInOptions } from '#core/sign-in/methods';
import type { PasskeyCaps } from '#core/sign-in/passkeys/capabilities';
import type { SignedIn } from '#core/sign-in/session';
import { orRefusal, refusalWords } from '#pages/kit/answers';
import { bridge } from '#pages/kit/bridge';
import { SERVICE_NAME } from '#shared/addresses';
import { handoffLine } from '../handoff-line';
import { passkeyCapsOrNull } from '../identity';
import { type ErrorBox, inBrowser, type SignInSheet } from './steps';
import { NO_INTERNET_TO_SIGN_IN, offersPasskey, passkeyNote } from './words';

const IN_BROWSER = `${SERVICE_NAME} opened in your browser. Sign in there with your passkey, then choose Allow for this computer. This window waits up to 5 minutes.`;

/** The step from which another way in starts, and to which its refusal comes back. */
export interface FirstStep {
  step: HTMLElement;
  error: ErrorBox;
  email: HTMLInputElement;
}

interface PasskeyWay {
  control: HTMLButtonElement;
  note: HTMLElement;
  /** The ways that the network service offers; null when it did not say. */
  ways: SignInOptions | null;
  setShown(shown: boolean): void;
}

/** Ends another way in: signed in, or back where it began. */
export function settle(sheet: SignInSheet, from: FirstStep, answer: SignedIn | { ok: false; error: string }): void {
  if (answer.ok) {
    sheet.finish({ outcome: 'signed-in', verified: answer });
    return;
  }
  from.error.show(refusalWords(answer));
  // Coming back from the browser's step, the button that was pressed has lost the focus.
  sheet.show(from.step, from.step.isConnected ? undefined : from.email);
}

/** Shows a form's passkey entry where it applies, and answers what pressing it does. */
export function passkeyWay(sheet: SignInSheet, from: FirstStep, way: PasskeyWay): () => Promise<void> {
  let via: PasskeyCaps['via'] = 'none';
  way.setShown(false);
  way.note.hidden = true;
  void passkeyCapsOrNull().then((caps) => {
    if (!caps || !offersPasskey(caps, way.ways)) return;
    via = caps.via;
    way.setShown(true);
    if (caps.signIn === 'unavailable') explainUnavailable(way, passkeyNote(caps));
  });
  return async () => {
    await withPasskey(sheet, from, via);
    if (sheet.signal.aborted) return;
    const caps = await passkeyCapsOrNull();
    if (!caps || caps.signIn === 'hidden') way.setShown(false);
  };
}

function explainUnavailable({ control, note }: PasskeyWay, why: string): void {
  control.disabled = true;
  control.title = `${why}.`;
  note.textContent = `${why}. Your email and password work as always.`;
  note.hidden = false;
}

async function withPasskey(sheet: SignInSheet, from: FirstStep, via: PasskeyCaps['via']): Promise<void> {
  from.error.show(null);
  const call = orRefusal(bridge.passkeySignIn(), NO_INTERNET_TO_SIGN_IN);
  const waiting = via === 'handoff' ? inBrowser(sheet, IN_BROWSER, handoffLine(undefined, 'note'), call) : call;
  settle(sheet, from, await waiting);
}
