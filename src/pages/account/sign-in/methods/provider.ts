/** Signing in with Google or Apple, in the system's browser. */
import type { SignInOptions } from '#core/sign-in/methods';
import type { Provider } from '#core/sign-in/methods/provider';
import { orNull, orRefusal } from '#pages/kit/answers';
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { until } from '#pages/kit/lifetime';
import { SERVICE_NAME } from '#shared/addresses';
import { capitalize } from '#shared/text';
import { providerMark } from '../../controls';
import { providerLine } from '../../handoff-line';
import { type FirstStep, settle } from '../passkey';
import { inBrowser, type SignInSheet } from '../steps';
import { NO_INTERNET_TO_SIGN_IN, thisMachine } from '../words';

const PROVIDERS: readonly Provider[] = ['google', 'apple'];

export function providerButtons(sheet: SignInSheet, from: FirstStep, ways: SignInOptions): HTMLButtonElement[] {
  // Shared by the buttons of both providers, so that a press on one is ignored while the other is
  // still waiting for the browser.
  let running = false;
  // If the sheet ends during a run, the core is told to give it up. Without a run there is nothing
  // to cancel.
  until(sheet.signal, () => running && void orNull(bridge.signinProviderCancel()));

  async function withProvider(purpose: Provider): Promise<void> {
    if (running) return;
    running = true;
    from.error.show(null);
    const lede = `${SERVICE_NAME} opened in your browser. Continue with ${capitalize(purpose)} there — and enter your code if your account asks for one — then choose Allow for ${thisMachine()}.`;
    // The call starts before the waiting step is put up, and `inBrowser` gets its promise to wait
    // on.
    const call = orRefusal(bridge.signinProvider(purpose), NO_INTERNET_TO_SIGN_IN);
    const answer = await inBrowser(sheet, lede, providerLine(purpose), call);
    // Cleared before `settle`. If settling ends the sheet, the listener above must not cancel a
    // sign-in that is already over.
    running = false;
    settle(sheet, from, answer);
  }

  // Buttons follow the order of `PROVIDERS`, and a provider the service does not offer gets none.
  // The list may be empty, which `otherWays` relies on when it hides its block.
  return PROVIDERS.filter((purpose) => ways[purpose]).map((purpose) => {
    const control = button(capitalize(purpose), { size: 'large', onClick: () => withProvider(purpose) });
    control.prepend(providerMark(purpose));
    return control;
  });
}
