/*
 * Builds the card of the bank login sheet and repaints it from a `LoginState`. All parts, for the
 * form, the saved login and the code, are in the card from the start, and `paint` shows those of
 * the current step and hides the rest. Clicks and Enter go out through the given actions, which
 * are expected to change the state and call `paint` again. What is typed or ticked is not in that
 * state: the caller reads it from the returned controls.
 */
import { KeyRound } from 'lucide';
import { banner } from '#pages/kit/banner';
import { wordMark } from '#pages/kit/brand';
import { type Action, button, linkButton, setButtonLabel } from '#pages/kit/button';
import { checkbox } from '#pages/kit/choice';
import { el, fill } from '#pages/kit/el';
import { codeInput, field, textInput } from '#pages/kit/field';
import { row, stack } from '#pages/kit/layout';
import { errorLine, sheetNote } from '#pages/kit/sheets/card';
import { SERVICE_NAME } from '#shared/addresses';
import { joinPresent } from '#shared/text';
import { connectCard } from '../parts';
import { TAKE_OVER } from '../take-over';
import { type LoginState, loginWords, moveNote, REMEMBER_ON_NETWORK, savedNote } from './model';

/**
 * A record over fixed names, so a control whose handler is left out fails the type check.
 */
type LoginActions = Record<
  | 'submit'
  | 'cancel'
  | 'back'
  | 'useForm'
  | 'useOwnWindow'
  | 'forgetKeychain'
  | 'forgetNetwork'
  | 'move'
  | 'keepOnMac'
  | 'takeOver',
  Action
>;

/**
 * Taken from what the function returns, so a control added there reaches the sheet's code without
 * a second list to maintain.
 */
export type LoginView = ReturnType<typeof loginView>;

/** Every control is made once, so that what was typed outlasts each change of step. */
export function loginView(bank: string, company: string | null | undefined, actions: LoginActions) {
  const submit = () => void actions.submit();
  const fields = loginFields(submit);
  const { username, password, code, rememberHere, rememberOnNetwork } = fields;
  // An empty holder around the mark, so that `nameInLogo` can put a bank's name in its place after
  // the card is built.
  const logo = el('span', {}, wordMark());
  const subtitle = sheetNote();
  const saved = banner({ icon: KeyRound, text: savedNote(bank) });
  const moveWords = el('div');
  const moveButtons = row(
    {},
    button('Not now', { onClick: actions.keepOnMac }),
    button('Move with Touch ID', { onClick: actions.move }),
  );
  const move = banner({ icon: KeyRound, text: stack({ gap: 2 }, moveWords, moveButtons) });
  const credentials = stack(
    {},
    field('Username', username),
    field('Password', password),
    rememberHere,
    rememberOnNetwork,
  );
  const codeStep = field('Verification code', code);
  const error = errorLine();
  const takeOver = row({}, button(TAKE_OVER, { onClick: actions.takeOver }));
  const cancel = button('Cancel', { onClick: actions.cancel });
  const primary = button('Connect', { kind: 'primary', onClick: submit });
  // `Object.values` hands these to the card in this order, and `paint` uses the same object to
  // disable them, so a new link is covered by both. `ownWindow` has no label yet because its words
  // depend on the state.
  const links = {
    back: linkButton('‹ Back', actions.back),
    useForm: linkButton('Use a different login', actions.useForm),
    ownWindow: linkButton('', () => void actions.useOwnWindow()),
    forgetKeychain: linkButton('Forget saved login', actions.forgetKeychain),
    forgetNetwork: linkButton(`Forget my login on ${SERVICE_NAME}`, actions.forgetNetwork),
  };
  const card = connectCard({
    logo,
    title: joinPresent([`Connect ${bank}`, company]),
    subtitle,
    body: [saved, move, credentials, codeStep, error, takeOver],
    buttons: [cancel, primary],
    links: Object.values(links),
    width: 440,
  });

  // Sets every label and every hidden flag on each call, without looking at what was shown before.
  // The first call must come before the card is seen, as until then nothing is hidden.
  function paint(state: LoginState): void {
    const words = loginWords(state);
    // The code step outranks the mode: `saved` with `otp` gives `otp`, so the banner about the
    // saved login is hidden while the code is typed.
    const part = state.step === 'otp' ? 'otp' : state.mode;
    subtitle.textContent = words.subtitle;
    password.placeholder = words.passwordHint;
    // A null here empties the text, so no old username is left in the hidden banner.
    moveWords.textContent = state.movable && moveNote(bank, state.movable);
    setButtonLabel(primary, words.primary);
    setButtonLabel(cancel, words.cancel);
    setButtonLabel(links.ownWindow, words.ownWindow);
    // The takeover button is not in this list; a call to the bank clears `offersTakeover` when it
    // starts, which hides it.
    for (const control of [cancel, primary, ...Object.values(links)]) control.disabled = state.busy !== null;
    for (const element of [credentials, links.ownWindow]) element.hidden = part !== 'form';
    for (const element of [saved, links.useForm, links.forgetNetwork]) element.hidden = part !== 'saved';
    for (const element of [codeStep, links.back]) element.hidden = part !== 'otp';
    // The form alone is not enough for these two: one needs a login in the Keychain, the other a
    // username that can move.
    links.forgetKeychain.hidden = part !== 'form' || !state.hasKeychainLogin;
    move.hidden = part !== 'form' || state.movable === null;
    // Just one of the two checkboxes shows, depending on whether the network service may keep the
    // login.
    rememberHere.hidden = state.networkKeeps;
    rememberOnNetwork.hidden = !state.networkKeeps;
    takeOver.hidden = !state.offersTakeover;
    error.show(state.error);
  }

  return { ...fields, card, primary, paint, nameInLogo: (name: string) => fill(logo, name) };
}

/**
 * Enter in each text field submits, the code field included, so the step in the state must decide
 * what is sent. The code field takes six characters at most.
 */
function loginFields(onEnter: () => void) {
  return {
    username: textInput({ placeholder: 'Username / email', onEnter, attributes: { spellcheck: 'false' } }),
    password: textInput({ type: 'password', onEnter }),
    code: codeInput({ maxLength: 6, onEnter }),
    rememberHere: checkbox('Remember on this device (saved securely in your Keychain)'),
    rememberOnNetwork: checkbox('Remember this bank login with Tolvik', { hint: REMEMBER_ON_NETWORK }),
  };
}
