/** The sheet in which one of the maker's administrators renews their 12 hours of access. */
import { KeyRound } from 'lucide';
import type { PasskeyCaps } from '#core/sign-in/passkeys/capabilities';
import type { StepUpResult } from '#core/sign-in/step-up';
import { orNull, orRefusal, refusalWords } from '#pages/kit/answers';
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { el } from '#pages/kit/el';
import { stack } from '#pages/kit/layout';
import { errorLine, sheetNote } from '#pages/kit/sheets/card';
import { muted } from '#pages/kit/text';
import { toast } from '#pages/kit/toast';
import { SERVICE_NAME } from '#shared/addresses';
import { CODE_LENGTH } from '../controls';
import { handoffLine, withLine } from '../handoff-line';
import { getStepUp, passkeyCapsOrNull } from '../identity';
import { sheet } from '../light-sheet';
import { clockTime } from '../times';
import { digitBoxes } from './digit-boxes';
import { noPasskeyWords, stepUpLead, takesCode } from './words';

/**
 * Both ways of proving identity hand their answer to this one object, so a passkey and a code
 * close the sheet, show a refusal and announce success alike.
 */
interface Renewal {
  hideError(): void;
  settle(answer: StepUpResult): void;
}

/**
 * The held status is used when there is one; otherwise the bridge is asked, alongside the passkey
 * capabilities. Either may come back null and the sheet still opens: without capabilities there is
 * no passkey button, and `takesCode(null)` is true, so the code is offered.
 */
export async function openStepUpSheet(): Promise<void> {
  const [stepUp, caps] = await Promise.all([getStepUp() ?? orNull(bridge.stepUpStatus()), passkeyCapsOrNull()]);
  const withPasskey = caps?.stepUp === 'ready';
  const error = errorLine();
  const renewal: Renewal = {
    hideError: () => error.show(null),
    // A refusal leaves the sheet open for another try. `opened` is declared further down, which
    // works because `settle` runs only from clicks, after the sheet exists.
    settle(answer) {
      if (!answer.ok) return error.show(refusalWords(answer));
      opened.close();
      toast(`Tolvik admin access renewed until ${clockTime(answer.until)} — syncing what waited`);
    },
  };
  // The cancel is sent even if no passkey request was started, since the sheet keeps no record of
  // one, and closing does not wait for its answer.
  const notNow = () => {
    void orNull(bridge.passkeyCancel());
    opened.close();
  };
  const byCode = takesCode(caps) ? codePart(withPasskey, renewal) : null;
  const body = [
    sheetNote(stepUpLead(stepUp, withPasskey)),
    withPasskey && passkeyPart(caps, renewal),
    caps?.stepUp === 'unavailable' && muted(noPasskeyWords(caps)),
    byCode?.node,
    error,
  ];
  const title = stepUp?.state === 'paused' && !withPasskey ? 'Enter your code' : 'Renew Tolvik admin access';
  const opened = sheet(title, 440, body, [button('Not now', { onClick: notNow }), byCode?.renew]);
}

function passkeyPart({ via }: PasskeyCaps, renewal: Renewal): HTMLElement {
  const inBrowser = via === 'handoff';
  const slot = el('div', { class: 'tca-slot' });
  const control = button(inBrowser ? 'Renew with a passkey in the browser' : 'Renew with a passkey', {
    kind: 'primary',
    size: 'large',
    icon: KeyRound,
    busyLabel: inBrowser ? 'Waiting for your browser…' : 'Waiting for your passkey…',
    // The old refusal goes first, so that it does not stand beside a new attempt. Only the browser
    // route puts a line in the slot while it waits.
    async onClick() {
      renewal.hideError();
      renewal.settle(await withLine(slot, inBrowser ? handoffLine() : null, orRefusal(bridge.passkeyStepUp())));
    },
  });
  const how = inBrowser
    ? `${SERVICE_NAME} opens in your browser: sign in there with your passkey, then choose Allow.`
    : 'Touch ID, or your iPhone nearby — no code to type.';
  return stack({ gap: 2 }, control, muted(how), slot);
}

/**
 * The two pieces come back separately because the boxes belong in the sheet's body and the button
 * in its row of actions.
 */
function codePart(isAlternative: boolean, renewal: Renewal): { node: HTMLElement; renew: HTMLButtonElement } {
  const renew = button('Renew for 12 hours', {
    kind: 'primary',
    disabled: true,
    busyLabel: 'Renewing…',
    // After a refusal the boxes are emptied and the button is disabled, so Enter cannot send again
    // until a full code is typed.
    async onClick() {
      const answer = await orRefusal(bridge.stepUpSubmit(boxes.code()));
      renewal.settle(answer);
      if (answer.ok) return;
      boxes.clear();
      renew.disabled = true;
    },
  });
  // A disabled or busy button takes no click, which is just the rule for sending the code.
  const submit = () => renew.click();
  const boxes = digitBoxes('Authenticator code', {
    onEnter: submit,
    // `disabled` must be set before `submit`: the last digit then enables the button and sends the
    // code at once, while a shorter code meets a disabled button.
    onChange() {
      renewal.hideError();
      renew.disabled = boxes.code().length < CODE_LENGTH;
      submit();
    },
  });
  const words = isAlternative
    ? 'Or the 6-digit code from your authenticator app.'
    : 'The 6-digit code from your authenticator app.';
  return { node: stack({ gap: 2 }, muted(words), boxes.node), renew };
}
