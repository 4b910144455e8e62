/** The full-window dialog through which a person signs this Mac in. Every step is an operation of the core. */
import './sign-in.css';
import type { JoinOffer } from '#core/sign-in/device-group/join';
import type { SignInOptions } from '#core/sign-in/methods';
import { orNull, orRefusal, refusalWords } from '#pages/kit/answers';
import { avatar } from '#pages/kit/avatar';
import { wordMark } from '#pages/kit/brand';
import { bridge } from '#pages/kit/bridge';
import { linkButton } from '#pages/kit/button';
import { el } from '#pages/kit/el';
import { delay } from '#pages/kit/lifetime';
import { listeners } from '#pages/kit/listeners';
import { strong } from '#pages/kit/text';
import { pageEdition } from '#pages/navigation/edition';
import { SERVICE_NAME } from '#shared/addresses';
import { withTimeout } from '#shared/async';
import { openCover } from '../cover';
import { buildLegacy, buildV2 } from './forms';
import {
  errorBox,
  heading,
  links,
  offlineLink,
  primary,
  reasonBanner,
  type SheetOptions,
  type SignInResult,
  type SignInSheet,
  step,
} from './steps';
import { APP_TITLES, continueName, continueSentence, thisMachine } from './words';

/**
 * These waits, in milliseconds, bound how long the first screen can be held up. When one runs out
 * the answer counts as null, just as a failed call does.
 */
const JOIN_OFFER_WAIT_MS = 1500;
const OPTIONS_WAIT_MS = 4000;
const SAY_CONNECTING_AFTER_MS = 700;

/**
 * The result of the sheet now open, or null when there is none.
 */
let open: Promise<SignInResult> | null = null;

/** While a sheet is open, a second call shares its result. */
export function showSignIn(options: SheetOptions = {}): Promise<SignInResult> {
  // The options of a second call are ignored while a sheet is open: the sheet keeps those it was
  // opened with.
  open ??= new Promise((resolve) => {
    const sheet = openSignInSheet(options, (result) => {
      // Cleared before the promise resolves, so a caller that reacts to the result by asking again
      // gets a new sheet, not the finished one.
      open = null;
      resolve(result);
    });
    void begin(sheet);
  });
  return open;
}

export function appName(): string {
  return APP_TITLES[pageEdition()];
}

/** The sign-in that another of the maker's apps holds on this Mac, if it answers in time. */
export function joinOfferInTime(): Promise<JoinOffer | null> {
  return withTimeout(orNull(bridge.sessionJoinOffer()), JOIN_OFFER_WAIT_MS, () => null);
}

function signInOptions(): Promise<SignInOptions | null> {
  return withTimeout(orNull(bridge.signinOptions()), OPTIONS_WAIT_MS, () => null);
}

/**
 * Builds the window and the handle through which every step acts on it. Once the signal has fired,
 * show and finish do nothing, so a late answer to a request cannot bring a step back or report a
 * second result.
 */
function openSignInSheet(options: SheetOptions, onResult: (result: SignInResult) => void): SignInSheet {
  const main = el('div', { class: 'tcs-main' });
  const card = el('div', { class: 'tcs-card' }, main);
  const foot = el('div', { class: 'tcs-foot' });
  const brand = wordMark({ edition: appName(), size: 20 });
  const { signal, close } = openCover('Sign in to Tolvik', 'tc-signin', brand, card, foot);
  const stepListeners = listeners<[step: HTMLElement]>();
  return {
    options,
    card,
    foot,
    signal,
    onStep: stepListeners.add,
    show(next, focus) {
      if (signal.aborted) return;
      // A step that is already up stays attached, since putting it in again would lose its focus.
      // The focus and the listeners below are still served.
      if (main.firstChild !== next) main.replaceChildren(next);
      // Must follow the replacement: an element outside the document cannot take the focus.
      focus?.focus();
      stepListeners.tell(next);
    },
    finish(result) {
      if (signal.aborted) return;
      // Closing comes first, so the cover is already being taken down when the caller hears the
      // result.
      close();
      onResult(result);
    },
  };
}

/**
 * An offer to join goes first; without one within its wait, the ways of the network service decide
 * the screen.
 */
async function begin(sheet: SignInSheet): Promise<void> {
  showStatusLine(sheet);
  const offer = await joinOfferInTime();
  if (offer) buildContinue(sheet, offer);
  else await chooseScreen(sheet);
}

/**
 * Starts empty and is returned, so that the caller can add words later; as a status region it has
 * them read out when they appear.
 */
function showStatusLine(sheet: SignInSheet): HTMLElement {
  const line = el('div', { class: 'tcs-waiting', role: 'status' });
  sheet.show(line);
  return line;
}

/** A service that cannot say which ways it offers gets the plain form. */
async function chooseScreen(sheet: SignInSheet): Promise<void> {
  const line = showStatusLine(sheet);
  // A quick answer shows no words at all. If the service stays silent, they appear after 700 ms
  // and stand until the wait ends at 4000 ms. Once another step is up, they land in a line no
  // longer on the page.
  delay(sheet.signal, SAY_CONNECTING_AFTER_MS, () => line.append(`Connecting to ${SERVICE_NAME}…`));
  // The plain form also receives showWays, so the service can be asked again from there; an answer
  // builds the other form and yields true.
  if (!(await showWays(sheet))) buildLegacy(sheet, () => showWays(sheet));
}

/**
 * Answers whether the service named its ways. False leaves the present step untouched.
 */
async function showWays(sheet: SignInSheet): Promise<boolean> {
  const ways = await signInOptions();
  if (ways) buildV2(sheet, ways);
  return ways !== null;
}

function buildContinue(sheet: SignInSheet, offer: JoinOffer): void {
  const error = errorBox(sheet);
  // A refusal stays on this step with its reason, so the person can try again or choose another
  // account.
  const join = async () => {
    error.show(null);
    const answer = await orRefusal(bridge.sessionJoin());
    if (answer.ok) sheet.finish({ outcome: 'signed-in', verified: answer });
    else error.show(refusalWords(answer));
  };
  const touchId = primary('Continue with Touch ID', join, { busyLabel: 'Waiting for Touch ID…' });
  const offered = step(
    reasonBanner(sheet),
    avatar(offer.name || offer.email || '', { size: 56 }),
    heading(`Continue as ${continueName(offer)}`, continueSentence(offer, pageEdition(), thisMachine())),
    offer.email && strong(offer.email),
    error,
    touchId,
    links(
      linkButton('Use another account', () => chooseScreen(sheet)),
      offlineLink(sheet),
    ),
  );
  sheet.show(offered, touchId);
}
